// The session service, which both ends of a connection run. The link's thread reads each request; what needs
// a script goes on to the session's thread.
//
// A server's end makes a session for its client, and serves nothing more until the application's
// connectionbegin event has let him in. A client's end has the session of its Connection object, and serves
// only requests for the objects that it has passed. Each end serves only the objects that its peer was given.
#pragma once

#include "distrib/obsession.h"
#include "distrib/protocol/dkxproto.h"

class DKX_Connection;

class DKX_SESSION_SERVICE final : public DKX_WITH_JOURNAL<KX_COUNTED<SMI_ISERVICE>> {
public:
    static void registerFactory();                                 // for the connections made from now on
    static Counted<DKX_SESSION_SERVICE> of(SMI_ICONNECTION& link); // null once that is closed

    explicit DKX_SESSION_SERVICE(SMI_ICONNECTION& link);

    int32_t processRequest(SMI_MESSAGE& message) override;
    void connectionLost(bool is_client, SMI_LINK_END how) override;
    void shutdown(const char16_t* client_id) override;
    bool canCloseIdle(uint32_t timeout_ms) override;

    // False when it has one, or is closing. Replies go to that session's queue from now on.
    bool attachSession(OB_LOCAL_SESSION& session);
    // On a client's end, for each new link. With the local driver the client is his own server.
    void beginLink(bool is_local);
    void expectEnd() { is_end_expected_ = true; } // the client ends the link, and needs no news of that

private:
    // A request as it has come. Its handler answers it, or gives a failure and leaves that in `error`.
    struct Request {
        Counted<SMI_MESSAGE> message; // null for a DISCONNECT that comes from this end
        std::optional<SMI_MESSAGE_ITER> body;
        DKX_REQUEST_CODE code = DKX_DISCONNECT;
        Counted<OB_REMOTE_REFERENCE> target;
        SMI_ERROR error;

        int32_t check() { return dkx_check(*body, &error); }
    };
    class DKX_SESSION_SERVICE_REQUEST;
    class DKX_POSTED_ERROR;

    ~DKX_SESSION_SERVICE() override;

    Counted<OB_LOCAL_SESSION> session();
    uint32_t sessionId();
    Counted<DKX_Connection> connection(); // on the session's thread
    bool isAdmitted() const { return privilege_ == DKX_USER || privilege_ == DKX_ADMINISTRATOR; }
    bool isBusy();
    Counted<SMI_MESSAGE> newReply(const Request& request, DKX_REPLY_CODE code);
    int32_t send(SMI_MESSAGE& message);
    void sendErrorReply(const Request& request);

    // --- On the link's thread (dkxservice.cpp) ---

    int32_t dispatch(Request& request);
    int32_t dispatchOnClient(Request& request);
    int32_t onCreateSession(Request& request);
    int32_t onWebRequest(Request& request);
    int32_t enqueue(Request& request);
    int32_t post(Request& request, std::u16string_view client_id);
    void postDisconnect(std::u16string_view client_id);
    void postError(int32_t error);

    // --- Administration, also on that thread (dkxadmin.cpp) ---

    int32_t administer(Request& request);
    int32_t onGetConnectionInfo(Request& request);
    int32_t onGetSessionInfo(Request& request);
    int32_t onStopConnect(Request& request);
    int32_t onStopServer(Request& request);
    std::optional<DKX_CONNECTION_INFO> buildConnectionInfo();

    // --- On the session's thread (dkxserving.cpp) ---

    void execute(COB_THIS* ctx, Request& request);
    void abandon(Request& request);
    int32_t runConnectionBegin(COB_THIS* ctx, Request& request);
    int32_t onDisconnect(COB_THIS* ctx, Request& request);
    int32_t onCreateInstance(COB_THIS* ctx, Request& request);
    int32_t onObjectRequest(Request& request);
    void endLink();
    void serveRest(COB_THIS* ctx);
    void closeSession();

    std::atomic<bool> is_accepting_ = true;
    std::atomic<bool> is_forced_ = false;
    std::atomic<bool> is_cut_off_ = false; // The client has died, or was sent away during a call.
    std::atomic<bool> is_local_ = false;
    std::atomic<bool> serves_web_ = false;
    std::atomic<bool> is_end_expected_ = false;
    std::atomic<uint8_t> privilege_ = DKX_REFUSED; // a client's end has none
    std::atomic<uint32_t> link_number_ = 0;        // of a client, who may connect again
    std::atomic<uint32_t> at_work_ = 0;            // requests that the session has and hasn't finished

    bool has_had_session_ = false; // for the link's thread

    // Under the link's lock.
    Counted<OB_LOCAL_SESSION> session_;
    DKX_CONNECTION_INFO info_;

    // What is set before the session's thread gets its first request, and is that thread's:
    DKX_LOGIN login_;
    uint32_t client_session_id_ = OB_NO_SESSION;
    Counted<DKX_Connection> server_;
    enum class Stage { Serving, Deciding, EndsWhenDecided, Ended } stage_ = Stage::Serving;
};

// The application's events; without a script for the first one everybody is let in. They are for the work of
// ob_work_for, which takes what they leave uncaught.
uint8_t dkx_connection_begin(COB_THIS* ctx, const DKX_LOGIN& login);
void dkx_connection_end(COB_THIS* ctx, const DKX_LOGIN& login);

constexpr char16_t DKX_WITHHELD[] = u"<withheld>"; // stands in journals for what may be a secret
