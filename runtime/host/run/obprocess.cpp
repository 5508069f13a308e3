#include "host/run/obprocess.h"

#include "distrib/manager/smi.h"
#include "groups/loading/obliblist.h"
#include "host/requests/obshared.h"
#include "host/run/fnruntime.h"
#include "host/run/fnsession.h"
#include "os/os_socket.h"
#include "os/os_thread.h"
#include "ws/ws_message.h"

#include <ranges>

void OB_PROCESS::SetModuleInstance(OsModule* instance) {
    const std::lock_guard guard(lock_);
    instance_ = instance;
}

int32_t OB_PROCESS::RegisterMainSession(COB_THIS* ctx) {
    const std::lock_guard guard(lock_);
    if (main_)
        return KX_FAIL;
    main_ = ob_get_local_session(ctx);
    main_settings_ = {FN_ApplicationName(ctx), ob_library_names(ctx), ctx->code_kind};
    instance_ = FN_GetExeInstance(ctx);
    return main_ ? KX_OK : KX_FAIL;
}

// --- Further sessions --------------------------------------------------------------------------------------

// One that comes too late for a shutdown would keep its thread for ever.
int32_t OB_PROCESS::create(const OB_SESSION_SETTINGS& settings, OB_LOCAL_SESSION* host,
                           Counted<OB_LOCAL_SESSION>* out) {
    std::unique_lock guard(lock_);
    OsModule* instance = instance_;
    guard.unlock();
    Counted<OB_LOCAL_SESSION> session;
    if (ob_create_local_session(instance, settings, host ? host->getContext() : nullptr, &session) < 0)
        return KX_FAIL;
    guard.lock();
    if (host && host != main_.get()) {
        guard.unlock();
        session->close();
        return KX_FAIL;
    }
    sessions_.push_back(*out = session);
    return KX_OK;
}

int32_t OB_PROCESS::CreateSessionLikeMain(Counted<OB_LOCAL_SESSION>* out,
                                          std::optional<std::vector<std::u16string>> libraries,
                                          FN_WORKS_FOR works_for) {
    std::unique_lock guard(lock_);
    const Counted<OB_LOCAL_SESSION> main = main_;
    OB_SESSION_SETTINGS settings = main_settings_;
    guard.unlock();
    if (libraries)
        settings.libraries = std::move(*libraries);
    settings.works_for = works_for;
    return main && main->getContext() ? create(settings, main.get(), out) : KX_FAIL;
}

int32_t OB_PROCESS::CreateSession(const OB_SESSION_SETTINGS& settings, Counted<OB_LOCAL_SESSION>* out) {
    return create(settings, nullptr, out);
}

void OB_PROCESS::RemoveSession(OB_LOCAL_SESSION* session) {
    const std::lock_guard guard(lock_);
    std::erase(sessions_, Counted(session));
}

// --- The end -----------------------------------------------------------------------------------------------

Counted<OB_LOCAL_SESSION> OB_PROCESS::takeFirst() {
    const std::lock_guard guard(lock_);
    if (sessions_.empty())
        return nullptr;
    Counted<OB_LOCAL_SESSION> first = std::move(sessions_.front());
    sessions_.erase(sessions_.begin());
    return first;
}

namespace {

// It comes when the session has served what waited before, and no script of it is at work.
class AllServed final : public OB_REQUEST {
public:
    AllServed() : OB_REQUEST(REMOTE) {}

    int32_t execute(COB_THIS*) override {
        done.set();
        return KX_OK;
    }
    void cancel(COB_THIS*) override { done.set(); }

    OsEvent done;
};

// Objects that end with the main session's references may say so to those in other sessions, which can't
// hear it once they are closing. The later session mostly knows the earlier one, so it comes first. One that
// waits for something else doesn't hold up the end for long.
void await_farewells(std::vector<Counted<OB_LOCAL_SESSION>> sessions) {
    constexpr uint32_t LONGEST_WAIT_MS = 1000;
    const OsDeadline deadline(LONGEST_WAIT_MS);
    for (const Counted<OB_LOCAL_SESSION>& session : sessions | std::views::reverse) {
        const Counted last(new AllServed);
        if (session->queue().add(last.get()) >= 0)
            ws_wait(&last->done, WsWake::OnEvent, deadline.remaining());
    }
}

} // namespace

std::vector<Counted<OB_LOCAL_SESSION>> OB_PROCESS::sessions() {
    const std::lock_guard guard(lock_);
    return sessions_;
}

// What a client's session has had of his has gone with the link, which shared objects can't see.
void OB_PROCESS::SendClientsAway() {
    smi_send_clients_away();
    for (const Counted<OB_LOCAL_SESSION>& session : sessions()) {
        if (session->worksForClient())
            session->withdrawObjects();
    }
}

// Sessions go in the order of their creation. Their proxies end with them, on their own threads.
void OB_PROCESS::Shutdown() {
    std::unique_lock guard(lock_);
    const Counted<OB_LOCAL_SESSION> main = std::move(main_);
    main_settings_ = {};
    instance_ = nullptr;
    guard.unlock();

    if (main) {
        main->releaseObjects();
        await_farewells(sessions()); // some of them to servers
    }
    smi_end_all_links();
    while (const Counted<OB_LOCAL_SESSION> session = takeFirst())
        session->close();
    os_threads_join_all();
    if (main) // A host may run the next application in it.
        main->shareObjectsAgain();
}

// --- The one of the process --------------------------------------------------------------------------------

static std::atomic<OB_PROCESS*> manager = nullptr;

OB_PROCESS& ob_process_mgr() {
    OB_PROCESS* published = manager;
    if (published)
        return *published;
    auto made = std::make_unique<OB_PROCESS>();
    return manager.compare_exchange_strong(published, made.get()) ? *made.release() : *published;
}

int32_t ob_destroy_process_mgr() {
    ob_process_mgr().Shutdown();
    return KX_OK;
}

// The main session serves no more calls, so the clients' last events mustn't wait for it in shared objects.
void ob_end_other_sessions(COB_THIS* ctx) {
    if (OB_LOCAL_SESSION* main = ob_find_local_session(ctx))
        main->withdrawObjects();
    ob_process_mgr().SendClientsAway();
    ob_clear_shared_objects(ctx);
    ob_process_mgr().Shutdown();
}

uint32_t FN_ProcessRegisterMain(COB_THIS* ctx) {
    ctx->owner_thread = os_thread_id();
    return ob_process_mgr().RegisterMainSession(ctx) >= 0;
}

void FN_ProcessMgrDelete() {
    delete manager.exchange(nullptr);
}
