/*
 * Takes the requests that arrive on a connection, checks their headers, and either answers them on
 * the link's thread or queues them for the thread of the attached session. processRequest picks
 * the handler by whether the link has a listener; enqueue and post wrap what needs the session in
 * a queued request, which comes back through execute or abandon. The end of a link takes the same
 * queue: as a DISCONNECT without a message on a server's end, as a DKX_POSTED_ERROR on a client's.
 * The two threads share atomic flags, and the session and its connection record under the link's
 * lock.
 */
#include "distrib/protocol/dkxservice.h"

#include "distrib/connections/dkxconn.h"
#include "distrib/protocol/dkxsession.h"
#include "distrib/protocol/dkxweb.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"

namespace {

constexpr uint32_t OBJECTS = SMI_JOURNAL_OBJECT_LIFE | SMI_JOURNAL_OBJECT_CALLS;

class DKX_SESSION_SERVICE_FACTORY final : public KX_COUNTED<SMI_ISERVICE_FACTORY> {
    Counted<SMI_ISERVICE> createService(SMI_ICONNECTION& link) override {
        return new DKX_SESSION_SERVICE(link);
    }
};

// Relies on the codes 4 to 9 being consecutive in DKX_REQUEST_TABLE, and on each of these bodies
// having an object id behind the client id, which enqueue reads.
bool is_for_object(uint8_t code) {
    return code >= DKX_DELETE_INSTANCE && code <= DKX_SET_PROPERTY;
}

} // namespace

// --- What goes to the session's thread ---------------------------------------------------------------------

class DKX_SESSION_SERVICE::DKX_SESSION_SERVICE_REQUEST final : public OB_REQUEST {
public:
    DKX_SESSION_SERVICE_REQUEST(DKX_SESSION_SERVICE& service, const Request& request)
        : OB_REQUEST(kind_of(service, request)), service_(&service), request_(request) {
        // Counts from here to the destructor, so at_work_ covers requests that still wait in the
        // queue as well as the one that runs. isBusy and shutdown depend on that.
        ++service_->at_work_;
    }
    ~DKX_SESSION_SERVICE_REQUEST() override { --service_->at_work_; }

    int32_t execute(COB_THIS* ctx) override {
        service_->execute(ctx, request_);
        return KX_OK;
    }
    // A request that is dropped unserved still gets an error reply if it came in a message, and
    // abandon closes the session when it was to begin or end it.
    int32_t abort(COB_THIS*) override {
        service_->abandon(request_);
        return KX_OK;
    }
    void cancel(COB_THIS* ctx) override { abort(ctx); }

private:
    // What a client was cut off from can still be completed by the calls that wait. So his end comes behind
    // them.
    static Kind kind_of(const DKX_SESSION_SERVICE& service, const Request& request) {
        // Without a message the DISCONNECT comes from this end. The flag is read once, when the
        // request is made, so is_cut_off_ must be set before the post.
        const bool is_cut_off = request.code == DKX_DISCONNECT && !request.message && service.is_cut_off_;
        if (request.code == DKX_INVOKE_ASYNC || is_cut_off)
            return REMOTE;
        return request.code == DKX_RELEASE_INSTANCE ? RELEASE : SYNCHRONOUS;
    }

    const Counted<DKX_SESSION_SERVICE> service_;
    // A copy of its own, and not const: execute moves the target out of it and leaves failures in
    // its error.
    Request request_;
};

// Tells a client's Connection object of the end of its link, unless it has left that link meanwhile.
class DKX_SESSION_SERVICE::DKX_POSTED_ERROR final : public OB_REQUEST {
public:
    // The link's number is taken when the notice is made. If link 3 ends and the client has begun
    // link 4 before the notice runs, 3 differs from 4 and the new link is left alone.
    DKX_POSTED_ERROR(DKX_SESSION_SERVICE& service, int32_t error)
        : service_(&service), link_number_(service.link_number_), error_(error) {}

    int32_t execute(COB_THIS* ctx) override {
        const Counted<DKX_Connection> connection = service_->connection();
        if (!connection || !connection->isConnected() || link_number_ != service_->link_number_)
            return KX_OK;
        rt_nested(ctx, [&] {
            connection->disconnectServer(DKX_NOTICE::None);
            SMI_ERROR error;
            error.setError(error_);
            connection->handleError(error_, error, nullptr);
        });
        return KX_OK;
    }

private:
    const Counted<DKX_SESSION_SERVICE> service_;
    const uint32_t link_number_;
    const int32_t error_;
};

// --- Its life ----------------------------------------------------------------------------------------------

void DKX_SESSION_SERVICE::registerFactory() {
    SMI_ISERVICE_MANAGER& manager = smi_service_manager();
    // The lock makes the test and the registration one step, so a second call, also from another
    // thread, leaves the first factory in place.
    const std::lock_guard guard(manager);
    if (!manager.getServiceFactory(DKX_SERVICE))
        manager.registerServiceFactory(DKX_SERVICE, Counted(new DKX_SESSION_SERVICE_FACTORY).get());
}

Counted<DKX_SESSION_SERVICE> DKX_SESSION_SERVICE::of(SMI_ICONNECTION& link) {
    // The temporary that getService returns lives until the result has its own count. A service of
    // another type gives null.
    return dynamic_cast<DKX_SESSION_SERVICE*>(link.getService(DKX_SERVICE).get());
}

DKX_SESSION_SERVICE::DKX_SESSION_SERVICE(SMI_ICONNECTION& link)
    : DKX_WITH_JOURNAL(u"DKX_SESSION_SERVICE", &link) {}

// Defined here because the header only declares DKX_Connection, while server_ needs the whole
// class to release one.
DKX_SESSION_SERVICE::~DKX_SESSION_SERVICE() = default;

bool DKX_SESSION_SERVICE::attachSession(OB_LOCAL_SESSION& session) {
    // onCreateSession calls this with the same lock already held, so the link's lock has to be one
    // that a thread can take twice.
    const std::lock_guard guard(*link);
    const int32_t result = session_ ? SMI_HAS_SESSION : is_accepting_ ? KX_OK : SMI_SERVER_REFUSES;
    if (result >= 0) {
        session_ = &session;
        link->setReplyHandler(*Counted(new DKX_SESSION_REPLY_HANDLER(session)));
        info_.connect_time = shr_datetime_now();
    }
    journal(OBJECTS, errors::journal_use_session, session.getSessionId(), smi_outcome(result), result);
    return result >= 0;
}

void DKX_SESSION_SERVICE::beginLink(bool is_local) {
    is_local_ = is_local;
    ++link_number_;
    is_end_expected_ = false;
    // Raised last, so that a request which gets past the test in processRequest finds the other
    // flags already set for the new link.
    is_accepting_ = true;
}

// Gives a counted copy, which stays usable after closeSession has emptied the field on the other
// thread.
Counted<OB_LOCAL_SESSION> DKX_SESSION_SERVICE::session() {
    const std::lock_guard guard(*link);
    return session_;
}

uint32_t DKX_SESSION_SERVICE::sessionId() {
    const Counted<OB_LOCAL_SESSION> attached = session();
    return attached ? attached->getSessionId() : 0;
}

// The cast relies on the link's context being a DKX_Connection whenever there is one. Callers must
// test for null.
Counted<DKX_Connection> DKX_SESSION_SERVICE::connection() {
    const std::lock_guard guard(*link);
    return Counted<DKX_Connection>::tryHold(static_cast<DKX_Connection*>(link->getContext()));
}

bool DKX_SESSION_SERVICE::isBusy() {
    const Counted<OB_LOCAL_SESSION> attached = session();
    return at_work_ || serves_web_ || (attached && attached->queue().hasRequests(OB_DISPATCH_ALL));
}

bool DKX_SESSION_SERVICE::canCloseIdle(uint32_t) {
    return !isBusy();
}

// --- The end of the link -----------------------------------------------------------------------------------

void DKX_SESSION_SERVICE::connectionLost(bool is_client, SMI_LINK_END how) {
    journal(OBJECTS, errors::journal_being_disconnected, id);
    if (is_client)
        return postError(SMI_CONNECTION_LOST);
    // Must come before postDisconnect, since the queued request chooses its kind by this flag. A
    // cut-off client's open work is rolled back unless a script is still running.
    if (how == SMI_LINK_END::Broken)
        is_cut_off_ = true;
    postDisconnect(u"");
}

// An administrator may send somebody away because he doesn't answer a call, for which others wait too.
void DKX_SESSION_SERVICE::shutdown(const char16_t* client_id) {
    // Set before the post, because onDisconnect reads it to decide whether the client is sent
    // DKX_WAS_FORCED_DISCONNECT.
    is_forced_ = true;
    if (at_work_)
        is_cut_off_ = true;
    journal(OBJECTS, errors::journal_forced_disconnect, id);
    postDisconnect(client_id ? client_id : u"");
    // The session test also guards the cast, as attachSession installs that handler along with the
    // session. The waits end after the post, so a script that wakes finds the disconnect already
    // queued.
    if (client_id && session())
        static_cast<DKX_SESSION_REPLY_HANDLER&>(*link->getReplyHandler()).endWaits();
}

// No session is attached once the flag has dropped. Without a session there is nobody else to close the link.
void DKX_SESSION_SERVICE::postDisconnect(std::u16string_view client_id) {
    // Closing the link makes it drop its service, so this count keeps the object alive until the
    // method returns.
    const Counted held(this);
    is_accepting_ = false;
    // A default Request is a DISCONNECT with no message, which nobody waits to have answered. The
    // post fails when no session is attached.
    if (Request request; post(request, client_id) < 0)
        link->close();
}

// The client hears of the first end alone: a server that has sent him away closes the link too.
void DKX_SESSION_SERVICE::postError(int32_t error) {
    if (is_end_expected_)
        return;
    // Made before the flag drops, so that it bears the number of the link that has ended and not
    // of one begun since.
    const Counted<OB_REQUEST> request = new DKX_POSTED_ERROR(*this, error);
    // The exchange lets one caller through for each link. After a forced disconnect has posted its
    // error, the loss of the connection finds false here and posts nothing.
    if (const Counted<OB_LOCAL_SESSION> attached = session(); is_accepting_.exchange(false) && attached)
        attached->postRequest(*request);
}

// --- Replies -----------------------------------------------------------------------------------------------

Counted<SMI_MESSAGE> DKX_SESSION_SERVICE::newReply(const Request& request, DKX_REPLY_CODE code) {
    return dkx_new_reply(*link, code, request.message->getSequenceNumber());
}

// A reply that can't be sent needs no second one, so the handler has succeeded.
int32_t DKX_SESSION_SERVICE::send(SMI_MESSAGE& message) {
    link->sendMessage(message, SMI_SEND::Asynchronous);
    return KX_OK;
}

void DKX_SESSION_SERVICE::sendErrorReply(const Request& request) {
    dkx_journal_error(link->getJournal(), link->getId(), request.error);
    // A DISCONNECT from this end has nobody to answer, and its failure goes to the journal alone.
    if (request.message)
        dkx_send_error(*link, request.message->getSequenceNumber(), request.error.getRuntimeError());
}

// --- Requests ----------------------------------------------------------------------------------------------

int32_t DKX_SESSION_SERVICE::processRequest(SMI_MESSAGE& message) {
    // A handler may lead to the closing of the link, which would otherwise release the service
    // during the call.
    const Counted held(this);
    Request request = {&message, message.createIterator(), {}, {}, {}};
    const DKX_HEADER header = dkx_read_header(*request.body);
    // The enumeration has a fixed underlying type, so any byte is a valid value, and unknown codes
    // reach the refusals of the dispatchers.
    request.code = DKX_REQUEST_CODE{header.code};
    int32_t status = request.body->status();
    // The reader's status is tested first: after a failed read the version is 0xFF and would pass
    // for a wrong version.
    if (status < 0)
        status = request.error.setErrorV(SMI_BAD_FORMAT, status, __LINE__);
    else if (header.version)
        status = request.error.setErrorV(SMI_BAD_VERSION, header.version, __LINE__);
    if (link->getJournal().isOn(OBJECTS))
        journal(OBJECTS, errors::journal_handle_request, sessionId(), dkx_request_name(header.code),
                header.code, header.version, smi_outcome(status), status);

    // This refusal replaces an earlier error, so a link that is closing gives the same answer to
    // good and malformed requests.
    if (!is_accepting_)
        status = request.error.setErrorV(SMI_SERVER_REFUSES, u"", __LINE__);
    if (status >= 0) {
        const ShrDateTime now = shr_datetime_now();
        const std::lock_guard guard(*link);
        info_.last_call_time = now;
        // Adds 1 or 0, so the count stays at 2147483647 instead of overflowing.
        info_.call_count += info_.call_count < INT32_MAX;
    }
    // Only a server's link has a listener. A handler that returns a failure must not have
    // answered, since the error reply is sent here.
    if (status < 0 || (link->getListener() ? dispatch(request) : dispatchOnClient(request)) < 0)
        sendErrorReply(request);
    // Tells the caller to expect no more, even if the request failed or is merely queued.
    return header.code == DKX_DISCONNECT || header.code == DKX_EXEC_WEB_KX ? DKX_LAST_REQUEST : KX_OK;
}

int32_t DKX_SESSION_SERVICE::dispatch(Request& request) {
    switch (request.code) {
    case DKX_CONNECT_SESSION:
        return request.error.setErrorV(session() ? SMI_HAS_SESSION : SMI_NO_SESSION, __LINE__);
    case DKX_CREATE_SESSION: return onCreateSession(request);
    case DKX_DISCONNECT:
    case DKX_CREATE_INSTANCE: return enqueue(request);
    case DKX_GET_CONNECTION_INFO:
    case DKX_GET_SESSION_INFO:
    case DKX_STOP_CONNECT:
    case DKX_STOP_SERVER: return administer(request);
    case DKX_EXEC_WEB_KX: return onWebRequest(request);
    default:
        // LOOKUP_FUNCTION, CHECK_DOWNCAST, WAS_FORCED_DISCONNECT and unknown codes end in this
        // error.
        return is_for_object(request.code) ? enqueue(request)
                                           : request.error.setErrorV(SMI_INTERNAL, __LINE__);
    }
}

int32_t DKX_SESSION_SERVICE::dispatchOnClient(Request& request) {
    // A client creates objects for its peer only with the local driver, where the same end is also
    // the server.
    if (is_for_object(request.code) || (request.code == DKX_CREATE_INSTANCE && is_local_))
        return enqueue(request);
    if (request.code != DKX_WAS_FORCED_DISCONNECT)
        return request.error.setErrorV(SMI_INTERNAL, __LINE__);
    journal(SMI_JOURNAL_CALLS, errors::journal_forced_disconnect, sessionId());
    postError(SMI_DISCONNECTED_BY_SERVER);
    return KX_OK;
}

// The object is looked up now, so that a posted call keeps it when the release that follows overtakes it.
int32_t DKX_SESSION_SERVICE::enqueue(Request& request) {
    const Counted<OB_LOCAL_SESSION> attached = session();
    if (!attached)
        return request.error.setErrorV(SMI_NO_SESSION, __LINE__);
    const std::u16string client_id = dkx_read_text(*request.body);
    const uint32_t object_id = is_for_object(request.code) ? request.body->readULong() : 0;
    // One check covers both reads. The reader then stands behind them and travels with the
    // request, so that onCreateInstance can go on with the class name.
    if (const int32_t status = request.check(); status < 0)
        return status;
    if (is_for_object(request.code)) {
        request.target = attached->findReference(object_id);
        // An object that the session knows but this link was not given gets the same answer as one
        // that doesn't exist.
        if (!request.target || !link->hasObject(*request.target))
            return request.error.setErrorV(SMI_NO_SUCH_INSTANCE, __LINE__);
    }
    return post(request, client_id);
}

int32_t DKX_SESSION_SERVICE::post(Request& request, std::u16string_view client_id) {
    const Counted<OB_REQUEST> queued = new DKX_SESSION_SERVICE_REQUEST(*this, request);
    // The queued copy now has the request's hold on the object, so once it is posted this thread
    // no longer keeps the object alive.
    request.target = nullptr;
    // The id names the sender's logical thread, by which a call that comes back is matched to the
    // one that waits for it.
    queued->setIdFromText(client_id);
    const Counted<OB_LOCAL_SESSION> attached = session();
    return attached && attached->postRequest(*queued) >= 0 ? KX_OK
                                                           : request.error.setError(SMI_REQUEST_ABORTED);
}

// The reply is sent when the session's thread has asked the application.
int32_t DKX_SESSION_SERVICE::onCreateSession(Request& request) {
    SMI_MESSAGE_ITER& body = *request.body;
    const std::u16string client_id = dkx_read_text(body);
    const std::u16string computer = dkx_read_text(body);
    const std::u16string user = dkx_read_text(body);
    // The reads depend on their order, which holds because a braced list is evaluated from left to
    // right. As arguments of a function they could run in any order.
    const DKX_LOGIN login = {dkx_read_text(body), dkx_read_text(body), dkx_read_text(body)};
    const uint32_t client_session_id = body.readULong();
    const auto tell = [&](uint32_t categories, uint32_t session_id, const char16_t* outcome, int32_t status) {
        // Neither the password nor the connect string goes into the journal.
        journal(categories, errors::journal_client_connect, link->getId(), user.c_str(), computer.c_str(),
                login.user_id.c_str(), DKX_WITHHELD, session_id, outcome, status);
    };
    tell(SMI_JOURNAL_CALLS, OB_NO_SESSION, SMI_BEGUN, 0);

    Counted<OB_LOCAL_SESSION> made;
    // A session is made only if the body was well formed and this connection has had none before;
    // otherwise `made` stays null.
    int32_t status = body.status() < 0  ? request.check()
                     : has_had_session_ ? SMI_HAS_SESSION
                                        : link->getListener()->createSession(&made);
    if (status >= 0) {
        const std::lock_guard guard(*link);
        // Stays set if the attachment then fails, so each connection has one try at most.
        has_had_session_ = true;
        login_ = login;
        client_session_id_ = client_session_id;
        // Link 7 is named "Connection:7".
        info_.client_id = shr_format(u"Connection:%d", link->getId());
        info_.location = computer;
        info_.user_id = user;
        info_.connect_user_id = login.user_id;
        info_.connect_string = login.connect_string;
        // Can still fail here, because the other thread may have begun to close the link since
        // processRequest tested is_accepting_.
        status = attachSession(*made) ? KX_OK : SMI_SERVER_REFUSES;
    }
    if (status >= 0) {
        // Has to precede the post: the session's thread may admit the client at once, and Asking
        // would then overwrite Admitted.
        link->setPeer(SMI_PEER::Asking);
        status = post(request, client_id);
    } else if (made) {
        made->close();
    }
    tell(SMI_JOURNAL_CONNECTION, status < 0 ? OB_NO_SESSION : made->getSessionId(), smi_outcome(status),
         status);
    // The client learns only that no session was created; the exact cause is in the journal entry
    // above.
    return status < 0 ? request.error.setErrorV(SMI_SESSION_NOT_CREATED, u"dkxsess", __LINE__) : KX_OK;
}

// A gateway has its connection for one request.
int32_t DKX_SESSION_SERVICE::onWebRequest(Request& request) {
    if (has_had_session_)
        return request.error.setErrorV(SMI_HAS_SESSION, __LINE__);
    // Later requests on this connection are refused, and serves_web_ makes it count as busy, so
    // that it isn't closed as idle during the work.
    is_accepting_ = false;
    serves_web_ = true;
    link->setPeer(SMI_PEER::Asking);
    dkx_web_exec_request(*link, *request.message, *request.body);
    return KX_OK;
}
