// What a client may ask about the server itself. The link's thread answers, also while the session is at
// work.
#include "distrib/connections/dkxlistener.h"
#include "distrib/protocol/dkxservice.h"
#include "shr/values/shr_scan.h"

namespace {

const char16_t* shown(bool truth) {
    return truth ? u"TRUE" : u"FALSE";
}

// The name is "Connection:" and a number.
Counted<SMI_ICONNECTION> find_connection(SMI_ILISTENER& listener, std::u16string_view name) {
    // "Connection:12" gives 12, the number behind the first colon. A name without a colon finds
    // nothing, which onStopConnect answers with SMI_NO_CONNECTION.
    const size_t colon = name.find(u':');
    if (colon == name.npos)
        return nullptr;
    return listener.findConnection(static_cast<uint32_t>(shr_text_to_longlong(name.substr(colon + 1))));
}

// The context is read and held under the listener's own lock, so it can't change between the two
// steps. An empty result means that there is nothing to stop, and onStopServer answers
// SMI_NOT_LISTENING.
Counted<DKX_LISTENER> owner_of(SMI_ILISTENER& listener) {
    const std::lock_guard guard(listener);
    return Counted<DKX_LISTENER>::tryHold(static_cast<DKX_LISTENER*>(listener.getContext()));
}

} // namespace

// Whatever code isn't named in the switch ends in onStopServer, so the caller must pass nothing
// but the codes of administration.
int32_t DKX_SESSION_SERVICE::administer(Request& request) {
    if (!isAdmitted())
        return request.error.setErrorV(SMI_NO_SESSION, __LINE__);
    switch (request.code) {
    case DKX_GET_CONNECTION_INFO: return onGetConnectionInfo(request);
    case DKX_GET_SESSION_INFO: return onGetSessionInfo(request);
    case DKX_STOP_CONNECT: return onStopConnect(request);
    default: return onStopServer(request);
    }
}

// Another connection's service calls this too when an administrator asks for all, hence the lock
// and the copy as result. A service without a session gives no record. Whether it is busy is found
// out anew at each call.
std::optional<DKX_CONNECTION_INFO> DKX_SESSION_SERVICE::buildConnectionInfo() {
    const std::lock_guard guard(*link);
    info_.is_busy = isBusy();
    return session_ ? std::optional(info_) : std::nullopt;
}

// The asker's own record is the first. Only an administrator gets the others.
int32_t DKX_SESSION_SERVICE::onGetConnectionInfo(Request& request) {
    const bool wants_all = request.body->readBool();
    journal(SMI_JOURNAL_CALLS, errors::journal_connection_info, sessionId(), shown(wants_all), SMI_BEGUN, 0);
    const int32_t status = request.check();
    if (status >= 0) {
        std::vector<DKX_CONNECTION_INFO> records;
        const auto add = [&](DKX_SESSION_SERVICE& service) {
            if (std::optional<DKX_CONNECTION_INFO> record = service.buildConnectionInfo())
                records.push_back(std::move(*record));
        };
        add(*this);
        if (wants_all && privilege_ == DKX_ADMINISTRATOR) {
            for (const Counted<SMI_ICONNECTION>& other : link->getListener()->createConnectionIterator()) {
                // The asker is passed over here because his record is in the list already. A
                // connection that has no service of this kind is left out as well.
                if (const Counted<DKX_SESSION_SERVICE> service = of(*other); service && service.get() != this)
                    add(*service);
            }
        }
        // A user who asks for all without being an administrator gets no error, just a list with
        // his own record.
        const Counted<SMI_MESSAGE> reply = newReply(request, DKX_CONNECTIONS);
        dkx_write_connections(*reply, records);
        send(*reply);
    }
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_connection_info, sessionId(), shown(wants_all),
            smi_outcome(status), status);
    return status;
}

// The protocol has no reply for it, and the asker must not wait for ever.
int32_t DKX_SESSION_SERVICE::onGetSessionInfo(Request& request) {
    const bool wants_all = request.body->readBool();
    const int32_t status = request.check();
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_session_info, sessionId(), shown(wants_all),
            smi_outcome(status), status);
    return status < 0 ? status : request.error.setErrorV(SMI_INTERNAL, __LINE__);
}

// The reply goes first, since an administrator may stop his own connection.
int32_t DKX_SESSION_SERVICE::onStopConnect(Request& request) {
    // The two texts must be read in this order, as they lie in the body: first the client's id,
    // then the connection's name.
    const std::u16string client_id = dkx_read_text(*request.body);
    const std::u16string name = dkx_read_text(*request.body);
    // Taken before anything is stopped, because the last journal entry needs it and the connection
    // that goes down may be this one.
    const uint32_t session_id = sessionId();
    journal(SMI_JOURNAL_CALLS, errors::journal_stop_connection, session_id, name.c_str(), SMI_BEGUN, 0);
    int32_t status = request.check();
    // A request that is already bad keeps its own error; the privilege is looked at only when the
    // body was in order.
    if (status >= 0 && privilege_ != DKX_ADMINISTRATOR)
        status = request.error.setErrorV(SMI_ADMINISTRATOR_NEEDED, __LINE__);
    if (status >= 0) {
        // The counted reference holds the connection until shutdownServices has returned.
        if (const Counted<SMI_ICONNECTION> other = find_connection(*link->getListener(), name)) {
            send(*newReply(request, DKX_DONE));
            other->shutdownServices(client_id.c_str());
        } else {
            status = request.error.setErrorV(SMI_NO_CONNECTION, name.c_str());
        }
    }
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_stop_connection, session_id, name.c_str(),
            smi_outcome(status), status);
    return status;
}

int32_t DKX_SESSION_SERVICE::onStopServer(Request& request) {
    // The text isn't used, but it must be read for the flag behind it to be reached.
    dkx_read_text(*request.body);
    const bool force = request.body->readBool();
    const uint32_t session_id = sessionId();
    journal(SMI_JOURNAL_CALLS, errors::journal_stop_server, session_id, shown(force), SMI_BEGUN, 0);
    int32_t status = request.check();
    if (status >= 0 && privilege_ != DKX_ADMINISTRATOR)
        status = request.error.setErrorV(SMI_ADMINISTRATOR_NEEDED, __LINE__);
    if (status >= 0) {
        // The listener is held for as long as it takes to stop it. The reply is sent before that,
        // as in onStopConnect, while the link is still there to carry it.
        if (const Counted<DKX_LISTENER> listener = owner_of(*link->getListener())) {
            send(*newReply(request, DKX_DONE));
            listener->stopListening();
        } else {
            status = request.error.setErrorV(SMI_NOT_LISTENING, __LINE__);
        }
    }
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_stop_server, session_id, shown(force),
            smi_outcome(status), status);
    return status;
}
