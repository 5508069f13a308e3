// A client's end of the protocol. Each failure goes to the error event of its Connection object, which may
// let it pass or have the request tried again.
#pragma once

#include "distrib/connections/dkxconn.h"

#include <functional>

class DKX_ConnectionClient final : public DKX_Connection {
public:
    explicit DKX_ConnectionClient(OB_Connection& context);

    int32_t connect() override;
    // It always ends unconnected, and so do its proxies; but while calls are in flight that is put off until
    // the session serves its queue after the last of them.
    int32_t disconnectServer(DKX_NOTICE notice) override;
    void shutdown() override;
    int32_t createInstance(const char16_t* class_name, const char16_t* declared, OB_OBJECT** out) override;
    int32_t createInstanceFromProxy(OB_OBJECT* instance) override;

    void replyDone() override;
    int32_t handleError(int32_t failure, const SMI_ERROR& error, OB_MARSHALED* result) override;
    void markUsed() override;

    // --- Administration ---

    int32_t stopConnection(const char16_t* name);
    int32_t stopServer();
    int32_t getConnectionInfo(std::vector<DKX_CONNECTION_INFO>* out);
    int32_t getSessionInfo(); // no server has an answer to it

private:
    class DeferredDisconnect;
    using Attempt = std::function<int32_t(SMI_ERROR& error)>;
    using Read = std::function<void(SMI_MESSAGE_ITER& body)>;

    Counted<SMI_MESSAGE> newRequest(DKX_REQUEST_CODE code); // with the client id
    int32_t persist(const Attempt& attempt);
    int32_t exchange(SMI_MESSAGE& request, DKX_REPLY_CODE expected, SMI_ERROR& error, const Read& read = {});
    int32_t openSession(Counted<SMI_MESSAGE>& request, SMI_ERROR& error);
    void finishDisconnect();
    int32_t createRemoteInstance(const char16_t* class_name, const char16_t* declared, OB_OBJECT** out);
    int32_t createLocalInstance(const char16_t* class_name, OB_OBJECT** out);

    struct Administration;
    int32_t administer(const Administration& kind, SMI_MESSAGE& request, const Read& read = {});

    const Counted<OB_Connection> context_;
    bool is_local_ = false; // with the driver "Local", which leads to no other session
    uint8_t privilege_ = DKX_REFUSED;
    std::optional<DKX_NOTICE> pending_disconnect_;
};
