/*
 * Runs further applications in the process, each in a session that a thread of its own serves.
 * FN_RunHelperApp first looks for a listed helper of the same name with a visible window. Failing
 * that, it creates a session, activates it and queues a request that fires the open event on the
 * new thread. The list is shared under a mutex, and FN_TerminateHelperApps empties it and closes
 * the sessions it held.
 */
#include "api/kxhosts.h"

#include "distrib/obsession.h"
#include "host/descriptors/fntask.h"
#include "host/run/fnrun.h"
#include "os/os_thread.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

#include <mutex>

namespace {

// Carries the open event to the helper's thread. It owns a copy of the argument, because the
// caller's text may be gone by the time the request is executed.
class FN_APP_OPEN_CALL final : public OB_REQUEST {
public:
    explicit FN_APP_OPEN_CALL(std::u16string argument) : argument_(std::move(argument)) {}

    int32_t execute(COB_THIS* ctx) override {
        FN_AppFireOpen(ctx, argument_);
        return KX_OK;
    }

private:
    const std::u16string argument_;
};

struct Helper {
    std::u16string name;
    Counted<OB_LOCAL_SESSION> session;
    uint32_t thread;
};

// Nothing waits, and nothing is sent, under its lock.
class HelperList {
public:
    void add(Helper helper) {
        constexpr size_t MOST = 10;
        const std::scoped_lock guard(lock_);
        if (helpers_.size() < MOST)
            helpers_.push_back(std::move(helper));
    }

    // With a copy the caller can ask the window layer without holding the lock, and the counted
    // references keep the sessions meanwhile.
    std::vector<Helper> copy() {
        const std::scoped_lock guard(lock_);
        return helpers_;
    }

    // The entries pass to one caller, so two that terminate at the same time can't both close a
    // helper.
    std::vector<Helper> take_all() {
        const std::scoped_lock guard(lock_);
        return std::exchange(helpers_, {});
    }

private:
    std::mutex lock_;
    std::vector<Helper> helpers_;
};

HelperList& helpers() {
    static auto& all = *new HelperList; // Sessions may outlive the process's statics.
    return all;
}

// The window layer is asked, since the helper's own records are for its thread alone.
bool bring_to_front(const Helper& helper) {
    const std::vector<WsWindow> windows = ws_thread_windows(helper.thread);
    const auto shown = std::ranges::find_if(windows, ws_is_visible);
    // A helper without a visible window counts as not found, so another of that name is started.
    return shown != windows.end() && ws_bring_to_top(*shown);
}

} // namespace

COB_THIS* FN_RunHelperApp(OsModule* instance, const char16_t* application, const char16_t* const* libraries,
                          uint32_t count, uint32_t machine_code, const char16_t* argument, COB_THIS* sharing,
                          FN_HELPER_STATUS* status) {
    const OB_SESSION_SETTINGS settings = {
        application ? application : u"", {libraries, libraries + count}, machine_code};
    *status = FN_HELPER_RUNS;
    for (const Helper& helper : helpers().copy()) {
        if (helper.name == settings.application && bring_to_front(helper))
            return helper.session->getContext();
    }

    *status = FN_HELPER_NO_RUNTIME;
    Counted<OB_LOCAL_SESSION> session;
    if (ob_create_local_session(instance, settings, sharing, &session) < 0)
        return nullptr;
    COB_THIS* ctx = session->getContext();
    FN_RunSetHelperWindow(ctx, ws_active_window());
    shr_heap_set_label(ctx->heap, u"HelperApplication");
    // The helper window and the heap's label are set before this, as the session belongs to its
    // own thread afterwards.
    if (session->activate() < 0) {
        session->close();
        return nullptr;
    }
    os_thread_set_awaited(ctx->owner_thread, false); // Applications that the caller runs end before it.
    helpers().add({settings.application, session, ctx->owner_thread});
    session->queue().add(new FN_APP_OPEN_CALL(argument ? argument : u""));
    *status = FN_HELPER_RUNS;
    return ctx;
}

void FN_TerminateHelperApps() {
    for (const Helper& helper : helpers().take_all()) {
        // FN_RunHelperApp had switched this off. It must be on again before the close, so that the
        // thread is awaited while it ends its session.
        os_thread_set_awaited(helper.thread, true);
        helper.session->close();
    }
}

WsWindow FN_RunSetHelperWindow(COB_THIS* ctx, WsWindow window) {
    ctx->taskinfo->helper_window = window;
    return window;
}
