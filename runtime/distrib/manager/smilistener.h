// A listener as the manager and its connections know it. What it promises to all others stands in smi.h.
#pragma once

#include "distrib/manager/smicommon.h"

class SMI_CONNECTION;
class SMI_SERVICE_MANAGER;

class SMI_LISTENER final : public SMI_COMMON<SMI_ILISTENER> {
public:
    explicit SMI_LISTENER(SMI_SERVICE_MANAGER& manager);

    int32_t startListening(uint32_t idle_timeout_ms) override;
    int32_t stopListening() override;
    void closeAllConnections() override;
    SMI_CONNECTION_ITER createConnectionIterator() override;
    Counted<SMI_ICONNECTION> findConnection(uint32_t id) override;
    int32_t createSession(Counted<OB_LOCAL_SESSION>* session) override;

    uint32_t getIdleTimeout() const { return idle_timeout_ms_; } // OS_FOREVER when idle peers may stay
    void removeConnection(SMI_CONNECTION* connection);
    void clockMoved();

private:
    class Shift;

    ~SMI_LISTENER() override;

    int32_t listen(const SMI_ADDRESS& address, uint32_t idle_timeout_ms);
    bool hasRoomForStranger();
    bool openConnection(SMI_IDRIVER_CONNECTION& driver, const Shift& shift);
    uint32_t shutDownIdleConnections(uint32_t timeout_ms);
    std::vector<Counted<SMI_CONNECTION>> connections();

    SMI_SERVICE_MANAGER& manager_;
    std::atomic<uint32_t> idle_timeout_ms_ = OS_FOREVER;

    // The lock guards all that follows. Driver and shift are null while it doesn't listen.
    Counted<SMI_IDRIVER_LISTENER> driver_;
    Counted<Shift> shift_;
    std::vector<SMI_CONNECTION*> connections_; // they hold the listener, and leave in their destructors
};
