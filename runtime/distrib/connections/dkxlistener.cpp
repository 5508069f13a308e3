/*
 * Lets an application accept remote clients, either through a listener object or through the one
 * listener of the process that script functions start and stop. The object drives a listener of
 * the service manager, and an atomic flag decides whether a start or stop is due. The script
 * functions share their listener under a lock: a start renews it unless it is listening, sets its
 * properties and then listens. When the owner's context ends, the listener is taken out under the
 * lock and stopped outside it.
 */
#include "distrib/connections/dkxlistener.h"

#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "distrib/protocol/dkxservice.h"
#include "shr/text/shr_text.h"

// The numbers with which the texts of the errors end.
constexpr int32_t STARTED_TWICE = 0x6B2;
constexpr int32_t STARTED_LOCALLY = 0x67E;
constexpr int32_t STOPPED_TWICE = 0x6D3;

DKX_LISTENER::DKX_LISTENER(OB_LOCAL_SESSION& session)
    : DKX_CONTEXT(u"DKX_LISTENER", smi_service_manager().createListener()), session_(&session) {
    DKX_SESSION_SERVICE::registerFactory();
}

// The connections that are open hold the manager's listener, which would go on accepting others.
DKX_LISTENER::~DKX_LISTENER() {
    // Cleared first, so that the manager's listener has no way back to this object while it stops.
    link->setContext(nullptr);
    link->stopListening();
    smi_service_manager().releaseListener(link.get());
}

// The flag is set first, because the first client may be an administrator who stops the server.
int32_t DKX_LISTENER::startListening() {
    // Of two starts at the same time, the exchange lets one through. The other gets the error and
    // leaves the flag set for the first.
    if (is_listening_.exchange(true))
        return setErrorV(SMI_ALREADY_LISTENING, STARTED_TWICE);
    const auto setting = [&](const char16_t* name) {
        return getProperty(name).value_or(u"");
    };
    const std::optional<std::u16string> driver = getProperty(SMI_DRIVER_NAME);
    // A missing driver and the driver Local are refused before the link is asked to listen.
    const int32_t result = !driver ? setError(KX_FAIL)
                           : shr_names_equal(*driver, u"Local")
                               ? setErrorV(SMI_NOT_FOR_LOCAL_DRIVER, STARTED_LOCALLY)
                               : link->startListening(idle_timeout_);
    // This also undoes the flag after a refusal, so another start can follow once the driver is
    // set.
    if (result < 0)
        is_listening_ = false;
    journal(SMI_JOURNAL_CONNECTION, errors::journal_server_start, id, setting(SMI_APPLICATION_NAME).c_str(),
            setting(SMI_LOCATION).c_str(), setting(SMI_DRIVER_NAME).c_str(), smi_outcome(result), result);
    dkx_journal_memory(link->getJournal(), 0, session_->getContext());
    return result;
}

// Whoever waits for the flag finds all clients on their way out.
int32_t DKX_LISTENER::stopListening() {
    if (!is_listening_)
        return setErrorV(SMI_NOT_LISTENING, STOPPED_TWICE);
    journal(SMI_JOURNAL_OBJECT_CALLS, errors::journal_server_stop, id, SMI_BEGUN, 0);
    // No new client may come in once the open connections are being closed, or it would be missed.
    link->stopListening();
    link->closeAllConnections();
    is_listening_ = false;
    journal(SMI_JOURNAL_CONNECTION, errors::journal_server_stop, id, smi_outcome(KX_OK), KX_OK);
    return KX_OK;
}

DKX_LISTENER* dkx_create_listener(COB_THIS* ctx) {
    OB_LOCAL_SESSION* session = ob_get_local_session(ctx);
    return session ? Counted(new DKX_LISTENER(*session)).detach() : nullptr;
}

// --- For scripts -------------------------------------------------------------------------------------------

namespace {

std::mutex server_lock;           // for what follows
DKX_LISTENER* server = nullptr;   // with one reference
COB_THIS* server_owner = nullptr; // the context that has started it

Counted<DKX_LISTENER> script_server() {
    // The result takes its reference while the lock is held, so the listener stays alive for the
    // caller even if another thread replaces it.
    const std::lock_guard guard(server_lock);
    return server;
}

void end_hook(COB_THIS* ctx, void*) {
    dkx_end_server(ctx);
}

// The caller has the lock.
void renew_server(COB_THIS* ctx) {
    // The old listener loses the reference that `server` had, at the end of this statement.
    Counted<DKX_LISTENER>::adopt(std::exchange(server, dkx_create_listener(ctx)));
    // Restarts from the same context add no second hook.
    if (std::exchange(server_owner, ctx) != ctx)
        ob_at_context_end(ctx, end_hook, nullptr);
}

} // namespace

void dkx_end_server(COB_THIS* ctx) {
    std::unique_lock guard(server_lock);
    if (server_owner != ctx)
        return;
    server_owner = nullptr;
    const auto ended = Counted<DKX_LISTENER>::adopt(std::exchange(server, nullptr));
    // Stopping happens without the lock, so other threads can still ask for the server meanwhile.
    guard.unlock();
    if (ended->isListening())
        ended->stopListening();
}

int32_t DKXStartServer(const char16_t* driver, const char16_t* location, const char16_t* application,
                       const char16_t* options, const char16_t* journal, uint32_t idle_timeout_ms) {
    const std::lock_guard guard(server_lock);
    // A server that is listening keeps its properties, and `startListening` below then refuses.
    if (!server || !server->isListening()) {
        renew_server(rt_get_current_this());
        server->putProperty(SMI_DRIVER_NAME, driver);
        server->putProperty(SMI_LOCATION, location);
        server->putProperty(SMI_APPLICATION_NAME, application);
        server->setProperty(SMI_OPTIONS, options);
        server->openJournal(journal ? journal : u"");
        server->setIdleTimeout(idle_timeout_ms);
    }
    return server->startListening() < 0 ? server->getErrorNumber() : 0;
}

int32_t DKXStopServer() {
    const Counted<DKX_LISTENER> listener = script_server();
    if (listener && listener->stopListening() >= 0)
        return 0;
    // There may be no listener to ask, so the number comes from an error made here.
    SMI_ERROR error;
    error.setErrorV(SMI_NOT_LISTENING, STOPPED_TWICE);
    return error.getErrorNumber();
}

int32_t DKXIsServerListening() {
    const Counted<DKX_LISTENER> listener = script_server();
    return listener && listener->isListening();
}
