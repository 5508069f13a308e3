// The service manager as its own connections and listeners know it. All others use smi.h.
#pragma once

#include "distrib/manager/smicommon.h"

#include <map>

class SMI_CONNECTION;
class SMI_LISTENER;

class SMI_SERVICE_MANAGER final : public KX_COUNTED<SMI_ISERVICE_MANAGER> {
public:
    static SMI_SERVICE_MANAGER& instance();

    void lock() override { lock_.lock(); }
    void unlock() override { lock_.unlock(); }
    int32_t registerDriver(const char16_t* name, SMI_CONNECTION_ENTRY connection,
                           SMI_LISTENER_ENTRY listener) override;
    int32_t registerDriverModule(const char16_t* name, const char16_t* module) override;
    void registerServiceFactory(uint8_t id, SMI_ISERVICE_FACTORY* factory) override;
    Counted<SMI_ISERVICE_FACTORY> getServiceFactory(uint8_t id) override;
    Counted<SMI_ICONNECTION> createConnection() override;
    SMI_ILISTENER* createListener() override;
    void releaseListener(SMI_ILISTENER* listener) override;
    uint32_t getTickCount() override;

    Counted<SMI_CONNECTION> newConnection();
    void removeConnection(SMI_CONNECTION* connection);
    void removeListener(SMI_LISTENER* listener);
    void sendClientsAway();
    void endAllLinks();

    // A failure has been recorded on the owner.
    int32_t createDriverConnection(const std::optional<std::u16string>& name, SMI_ICOMMON& owner,
                                   Counted<SMI_IDRIVER_CONNECTION>* out);
    int32_t createDriverListener(const std::optional<std::u16string>& name, SMI_ICOMMON& owner,
                                 Counted<SMI_IDRIVER_LISTENER>* out);

    void advanceClock(uint32_t ms); // lets that time pass at once, for tests of time-outs

private:
    struct Driver {
        std::u16string name;
        SMI_CONNECTION_ENTRY connection = nullptr;
        SMI_LISTENER_ENTRY listener = nullptr;
        std::u16string module_name = {}; // until the module has been loaded
    };

    SMI_SERVICE_MANAGER();
    ~SMI_SERVICE_MANAGER() override;

    int32_t add(Driver driver);
    Driver* find(const std::u16string& name);
    Driver resolve(std::u16string name);
    std::vector<Counted<SMI_LISTENER>> listeners();
    std::vector<Counted<SMI_CONNECTION>> connections();

    std::atomic<uint32_t> clock_offset_ = 0;

    std::recursive_mutex lock_; // for what follows
    std::vector<Driver> drivers_;
    std::map<uint8_t, Counted<SMI_ISERVICE_FACTORY>> factories_;
    std::vector<Counted<SMI_LISTENER>> lent_listeners_; // until they are given back
    // All listeners and connections that live; they leave in their destructors.
    std::vector<SMI_LISTENER*> listeners_;
    std::vector<SMI_CONNECTION*> connections_;
};
