#include "distrib/connections/dkxclient.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "distrib/connections/oberrorevent.h"
#include "distrib/obproxy.h"
#include "distrib/protocol/dkxservice.h"
#include "distrib/protocol/dkxsession.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtroutine.h"
#include "numbers/fields.h"
#include "os/os_socket.h"
#include "shr/text/shr_text.h"

namespace {

// The numbers with which the texts of the errors end.
constexpr int32_t CONNECTED_TWICE = 0x42A;
constexpr int32_t NO_LOCAL_CLASS = 0x53C;

constexpr size_t MAX_COMPUTER_NAME = 16;
constexpr size_t MAX_USER_NAME = 31;

Counted<SMI_ICONNECTION> new_link() {
    DKX_SESSION_SERVICE::registerFactory();
    return smi_service_manager().createConnection();
}

std::u16string identity(const std::string& name, size_t limit) {
    return name.empty() ? u"<unknown>" : shr_from_utf8(name).substr(0, limit);
}

const char16_t* text_or_null(const std::optional<std::u16string>& text) {
    return text ? text->c_str() : nullptr;
}

// Writes an operation's line before and after it. The values stand between the connection and the outcome.
template <class Work, class... Values>
int32_t with_journal(const DKX_Connection& connection, uint32_t message, Work work, Values... values) {
    connection.journal(SMI_JOURNAL_OBJECT_CALLS, message, connection.id, values..., SMI_BEGUN, 0);
    const int32_t result = work();
    connection.journal(SMI_JOURNAL_CONNECTION, message, connection.id, values..., smi_outcome(result),
                       result);
    return result;
}

} // namespace

DKX_ConnectionClient::DKX_ConnectionClient(OB_Connection& context)
    : DKX_Connection(*context.session, new_link()), context_(&context) {
    link->shareObjects(this, context.error, context.properties, *context.journal);
    DKX_SESSION_SERVICE::of(*link)->attachSession(*session);
}

void DKX_ConnectionClient::markUsed() {
    if (context_->instance)
        context_->instance->markUsed();
}

// --- Failures ----------------------------------------------------------------------------------------------

// A script that leaves the action as it is has the error raised, also that of an operation that only returns
// its number otherwise.
int32_t DKX_ConnectionClient::handleError(int32_t failure, const SMI_ERROR& error, OB_MARSHALED* result) {
    using Action = enums::exceptionaction;
    COB_THIS* ctx = session->getContext();
    const OB_ERROR_EVENT event(ctx, context_->instance.get());
    if (!event.isScripted())
        return DKX_Connection::handleError(failure, error, result);
    record(error);

    SMI_ERROR unfit;
    const Counted<DKX_REMOTE_SESSION> asked = remote_;
    const std::optional<Action> action =
        event.fire(error.getErrorNumber(), error.getErrorText(), {ctx, &unfit}, result);
    if (ctx->pending_exception || ctx->stop)
        return failure;
    // An object has gone with its link, and isn't behind the one that the event has opened.
    const bool can_send_again = !result || !remote_ || remote_ == asked;
    switch (action.value_or(Action::exceptionfail)) {
    case Action::exceptionretry:
        if (can_send_again)
            return OB_SEND_AGAIN;
        raise(error);
        return failure;
    case Action::exceptionignore: return DKX_IGNORED;
    case Action::exceptionsubstitutereturnvalue: return result ? KX_OK : DKX_IGNORED;
    default:
        if (action || result)
            raise(error);
        return failure;
    }
}

// Makes the attempt until it succeeds, or the error event wants no other.
int32_t DKX_ConnectionClient::persist(const Attempt& attempt) {
    for (;;) {
        SMI_ERROR error;
        const int32_t result = attempt(error);
        if (result >= 0)
            return setError(result);
        if (const int32_t handled = handleError(result, error, nullptr); handled != OB_SEND_AGAIN)
            return handled;
    }
}

// --- Requests ----------------------------------------------------------------------------------------------

Counted<SMI_MESSAGE> DKX_ConnectionClient::newRequest(DKX_REQUEST_CODE code) {
    const Counted<SMI_MESSAGE> request = dkx_new_request(*link, code);
    dkx_write_client_id(*request, session->getContext());
    return request;
}

int32_t DKX_ConnectionClient::exchange(SMI_MESSAGE& request, DKX_REPLY_CODE expected, SMI_ERROR& error,
                                       const Read& read) {
    Counted<SMI_MESSAGE> reply;
    const Counted<DKX_REMOTE_SESSION> asked = remote_;
    beginCall();
    int32_t status = link->sendMessage(request, SMI_SEND::Synchronous);
    if (status >= 0)
        status = link->waitReply(request.getSequenceNumber(), &reply);
    if (remote_ == asked) // else a script has connected anew meanwhile
        replyDone();
    if (status < 0)
        return dkx_link_failure(*link, status, &error);
    if (!reply->isWideText())
        return error.setError(SMI_CHARACTER_SETS_DIFFER);

    SMI_MESSAGE_ITER body = reply->createIterator();
    if (const int32_t code = dkx_open_reply(*reply, body, &error); code != expected)
        return code < 0 ? code : error.setErrorV(SMI_INTERNAL, __LINE__);
    if (read)
        read(body);
    return dkx_check(body, &error);
}

// --- Connecting --------------------------------------------------------------------------------------------

// No reply comes over a lost link any more, so its end needn't wait for the calls in flight.
int32_t DKX_ConnectionClient::connect() {
    if (isConnected() && !link->isLinkUp()) {
        calls_in_flight_ = 0;
        disconnectServer(DKX_NOTICE::None);
    }
    finishDisconnect();
    const auto setting = [&](const char16_t* name) {
        return getProperty(name).value_or(u"");
    };
    Counted<SMI_MESSAGE> request;
    const auto attempt = [&](SMI_ERROR& error) {
        if (isConnected())
            return error.setErrorV(SMI_ALREADY_CONNECTED, CONNECTED_TWICE);
        is_local_ = shr_names_equal(setting(SMI_DRIVER_NAME), u"Local");
        if (const int32_t status = link->connect(); status < 0)
            return dkx_link_failure(*link, status, &error);
        DKX_SESSION_SERVICE::of(*link)->beginLink(is_local_);
        const int32_t status = openSession(request, error);
        if (status < 0)
            link->disconnect();
        return status;
    };
    return with_journal(
        *this, errors::journal_connect_to_server, [&] { return persist(attempt); },
        setting(SMI_APPLICATION_NAME).c_str(), setting(SMI_LOCATION).c_str(),
        setting(SMI_DRIVER_NAME).c_str());
}

// The request is written once, for all attempts.
int32_t DKX_ConnectionClient::openSession(Counted<SMI_MESSAGE>& request, SMI_ERROR& error) {
    uint32_t server_session = OB_NO_SESSION;
    privilege_ = is_local_ ? DKX_USER : DKX_REFUSED;
    if (!is_local_) {
        if (!request) {
            request = newRequest(DKX_CREATE_SESSION);
            request->writeString(identity(os_computer_name(), MAX_COMPUTER_NAME).c_str());
            request->writeString(identity(os_own_user_name(), MAX_USER_NAME).c_str());
            for (const char16_t* name : {SMI_USER_ID, SMI_PASSWORD, SMI_CONNECT_STRING})
                request->writeString(text_or_null(getProperty(name)));
            request->writeULong(session->getSessionId());
        }
        const int32_t status = exchange(*request, DKX_SESSION, error, [&](SMI_MESSAGE_ITER& body) {
            server_session = body.readULong();
            privilege_ = body.readByte();
        });
        if (status < 0)
            return status;
    }
    if (privilege_ == DKX_REFUSED)
        return error.setErrorV(SMI_REJECTED, getProperty(SMI_USER_ID).value_or(u"").c_str());
    remote_ = new DKX_REMOTE_SESSION(*this, server_session);
    return KX_OK;
}

// --- Disconnecting -----------------------------------------------------------------------------------------

// The last call ends before its proxy has read the reply, and so can't end the proxies itself.
class DKX_ConnectionClient::DeferredDisconnect final : public OB_REQUEST {
public:
    explicit DeferredDisconnect(DKX_ConnectionClient& client) : client_(&client) {}

    int32_t execute(COB_THIS* ctx) override {
        rt_nested(ctx, [&] { client_->finishDisconnect(); });
        return KX_OK;
    }

private:
    const Counted<DKX_ConnectionClient> client_;
};

void DKX_ConnectionClient::replyDone() {
    DKX_Connection::replyDone();
    if (calls_in_flight_ == 0 && pending_disconnect_)
        session->queue().add(new DeferredDisconnect(*this));
}

void DKX_ConnectionClient::finishDisconnect() {
    if (pending_disconnect_)
        disconnectServer(*pending_disconnect_);
}

// At the end of the run the server sees only that the link is closed.
void DKX_ConnectionClient::shutdown() {
    context_->shutdown();
    if (isConnected())
        disconnectServer(session->getContext() ? DKX_NOTICE::ToServer : DKX_NOTICE::None);
}

// A server that has answered closes the link itself. The link's end clears its error, which is kept for the
// script.
int32_t DKX_ConnectionClient::disconnectServer(DKX_NOTICE notice) {
    if (calls_in_flight_) {
        pending_disconnect_ = std::min(notice, pending_disconnect_.value_or(notice));
        return setError(KX_OK);
    }
    pending_disconnect_.reset();
    return with_journal(*this, errors::journal_disconnect_server, [&] {
        const Counted<DKX_REMOTE_SESSION> ended = remote_;
        if (ended) {
            ended->disconnectObjects();
            link->removeAllObjects();
            session->releaseUnreferenced();
        }
        if (const Counted<DKX_SESSION_SERVICE> service = DKX_SESSION_SERVICE::of(*link))
            service->expectEnd();
        const Counted<SMI_MESSAGE> request =
            notice == DKX_NOTICE::ToServer && !is_local_ ? newRequest(DKX_DISCONNECT) : nullptr;
        const int32_t result = persist([&](SMI_ERROR& error) {
            return !isConnected() ? error.setError(SMI_NOT_CONNECTED)
                   : request      ? exchange(*request, DKX_DONE, error)
                                  : KX_OK;
        });
        if (ended && remote_ == ended) { // else the error event has connected anew
            const SMI_ERROR error = link->getError();
            remote_ = nullptr;
            pending_disconnect_.reset();
            if (request && result == KX_OK)
                link->waitForDisconnect();
            else
                link->disconnect();
            link->getError() = error;
        }
        return result;
    });
}

// --- Objects -----------------------------------------------------------------------------------------------

int32_t DKX_ConnectionClient::createInstance(const char16_t* class_name, const char16_t* declared,
                                             OB_OBJECT** out) {
    *out = nullptr;
    return isConnected() && is_local_ ? createLocalInstance(class_name, out)
                                      : createRemoteInstance(class_name, declared, out);
}

int32_t DKX_ConnectionClient::createLocalInstance(const char16_t* class_name, OB_OBJECT** out) {
    journal(SMI_JOURNAL_OBJECT_CALLS, errors::journal_create_object, OB_NO_SESSION, class_name, -1, SMI_BEGUN,
            0);
    if (session->createInstance(class_name, out) >= 0)
        return setError(KX_OK);
    rt_take_error(session->getContext());
    return setErrorV(SMI_NO_CLASS, class_name, NO_LOCAL_CLASS);
}

int32_t DKX_ConnectionClient::createRemoteInstance(const char16_t* class_name, const char16_t* declared,
                                                   OB_OBJECT** out) {
    uint32_t object_id = UINT32_MAX;
    const auto tell = [&](uint32_t categories, const char16_t* outcome, int32_t result) {
        journal(categories, errors::journal_create_object, remote_ ? remote_->getSessionId() : OB_NO_SESSION,
                class_name, object_id, outcome, result);
    };
    tell(SMI_JOURNAL_OBJECT_CALLS, SMI_BEGUN, 0);
    const Counted<SMI_MESSAGE> request = newRequest(DKX_CREATE_INSTANCE);
    request->writeString(class_name);
    const int32_t result = persist([&](SMI_ERROR& error) {
        if (!isConnected())
            return error.setError(SMI_NOT_CONNECTED);
        const int32_t status = exchange(*request, DKX_OBJECT, error,
                                        [&](SMI_MESSAGE_ITER& body) { object_id = body.readULong(); });
        if (status >= 0 && OB_OBJECT_REMOTE::create(session->getContext(), *remote_, object_id, class_name,
                                                    declared ? declared : u"", out) < 0)
            return error.setErrorV(SMI_NO_CLASS, class_name, __LINE__);
        return status;
    });
    tell(SMI_JOURNAL_OBJECT_LIFE, smi_outcome(result), result);
    return result;
}

int32_t DKX_ConnectionClient::createInstanceFromProxy(OB_OBJECT* instance) {
    COB_THIS* ctx = session->getContext();
    OB_OBJECT_LOCAL* local = ob_as_local(instance);
    const std::u16string remote_class(
        FnValue(ctx, local ? local->field(fields::nonvisualobject::proxyname) : nullptr).as<FnText>());
    const OB_FOREIGN_CLASS own_class(ctx, ob_get_obinst_class_hndl(ctx, instance));
    const WeakHolder alive = instance;
    OB_OBJECT* proxy = nullptr;
    const int32_t result = createRemoteInstance(remote_class.c_str(), own_class.name(), &proxy);
    if (!proxy || !alive)
        return result;
    if (static_cast<OB_OBJECT_REMOTE*>(proxy)->changeClass(own_class.name()) < 0)
        return setErrorV(SMI_NO_CLASS, own_class.name(), __LINE__);
    return instance->moveHolders(proxy);
}

// --- Administration ----------------------------------------------------------------------------------------

// The places are the numbers with which the texts of the refusals end.
struct DKX_ConnectionClient::Administration {
    DKX_REPLY_CODE reply;
    int32_t local_place;
    int32_t privilege_place = 0; // 0 when every client may ask
};

int32_t DKX_ConnectionClient::administer(const Administration& kind, SMI_MESSAGE& request, const Read& read) {
    return persist([&](SMI_ERROR& error) {
        if (!isConnected())
            return error.setError(SMI_NOT_CONNECTED);
        if (is_local_)
            return error.setErrorV(SMI_NOT_FOR_LOCAL_DRIVER, kind.local_place);
        if (kind.privilege_place && privilege_ != DKX_ADMINISTRATOR)
            return error.setErrorV(SMI_ADMINISTRATOR_NEEDED, kind.privilege_place);
        return exchange(request, kind.reply, error, read);
    });
}

int32_t DKX_ConnectionClient::stopConnection(const char16_t* name) {
    constexpr Administration KIND = {DKX_DONE, 0x289, 0x291};
    const Counted<SMI_MESSAGE> request = newRequest(DKX_STOP_CONNECT);
    request->writeString(name);
    request->writeBool(false);
    return with_journal(
        *this, errors::journal_disconnect_client, [&] { return administer(KIND, *request); }, name);
}

int32_t DKX_ConnectionClient::stopServer() {
    constexpr Administration KIND = {DKX_DONE, 0x2EE, 0x2F6};
    const Counted<SMI_MESSAGE> request = newRequest(DKX_STOP_SERVER);
    request->writeBool(false);
    return with_journal(*this, errors::journal_remote_stop_server,
                        [&] { return administer(KIND, *request); });
}

int32_t DKX_ConnectionClient::getConnectionInfo(std::vector<DKX_CONNECTION_INFO>* out) {
    constexpr Administration KIND = {DKX_CONNECTIONS, 0x355};
    const Counted<SMI_MESSAGE> request = dkx_new_request(*link, DKX_GET_CONNECTION_INFO);
    request->writeBool(true);
    const auto read = [&](SMI_MESSAGE_ITER& body) {
        if (auto records = dkx_read_connections(body); body.status() >= 0)
            *out = std::move(records);
    };
    return with_journal(*this, errors::journal_remote_connection_info,
                        [&] { return administer(KIND, *request, read); });
}

int32_t DKX_ConnectionClient::getSessionInfo() {
    constexpr Administration KIND = {DKX_DONE, 0x3B4};
    const Counted<SMI_MESSAGE> request = dkx_new_request(*link, DKX_GET_SESSION_INFO);
    request->writeBool(true);
    return with_journal(*this, errors::journal_remote_session_info,
                        [&] { return administer(KIND, *request); });
}
