// The session at the other end of a connection, and the way of its replies into this one's queue.
#pragma once

#include "distrib/manager/smicommon.h"
#include "distrib/obremotesession.h"

#include <set>

class DKX_Connection;

// It belongs to a connection object for the time of one link. Its proxies may hold it longer.
class DKX_REMOTE_SESSION final : public OB_IREMOTE_SESSION {
public:
    DKX_REMOTE_SESSION(DKX_Connection& connection, uint32_t id) : connection_(connection), id_(id) {}

    uint32_t getSessionId() override { return id_; }
    int32_t createInstance(const char16_t* class_name, OB_OBJECT** out) override;
    Counted<OB_IMARSHALING> createMarshaler(OB_LOCAL_SESSION& caller) override;
    int32_t postRequest(OB_REQUEST& request) override;
    void callCompleted() override;
    void markUsed() override;

    void cut() { connection_.cut(); } // on any thread; nothing is sent from now on
    void disconnectObjects();         // cuts it, and ends its proxies

private:
    SMI_BACK_POINTER<DKX_Connection> connection_;
    const uint32_t id_;
};

class DKX_REPLY_REQUEST final : public OB_REPLY_REQUEST {
public:
    // Without a message it tells that none will come.
    DKX_REPLY_REQUEST(uint32_t answered, SMI_MESSAGE* message)
        : OB_REPLY_REQUEST(answered, message ? KX_OK : OB_NO_REPLY), message_(message) {}

    static Counted<SMI_MESSAGE> messageOf(OB_REQUEST* reply); // or null

private:
    const Counted<SMI_MESSAGE> message_;
};

// A session may wait for several connections, and for other sessions. So the handler knows which waits are
// its own: a peer can answer no others, and the end of a link ends no others.
class DKX_SESSION_REPLY_HANDLER final : public KX_COUNTED<SMI_IREPLY_HANDLER> {
public:
    explicit DKX_SESSION_REPLY_HANDLER(OB_LOCAL_SESSION& session) : session_(&session) {}

    // For a request whose sender has told the session's queue himself, and waits there. False once the peer
    // is to be asked nothing more.
    bool adoptWait(uint32_t sequence_number);
    void endWaits(); // for good: the peer is asked nothing more

    void beginWait(uint32_t sequence_number) override;
    void forgetWait(uint32_t sequence_number) override;
    int32_t deliverReply(uint32_t sequence_number, bool more_replies, SMI_MESSAGE& reply) override;
    int32_t waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) override;
    void cancelAll() override;

private:
    bool take(uint32_t sequence_number);

    const Counted<OB_LOCAL_SESSION> session_;
    std::mutex lock_;
    std::set<uint32_t> awaited_;
    bool is_over_ = false;
};
