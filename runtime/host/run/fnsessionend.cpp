#include "host/run/fnsessionend.h"

#include "core/context/obcontext.h"
#include "h/rtdb.h"
#include "host/descriptors/fntask.h"
#include "ws/ws_screen.h"

void FN_SESSION_END::watch(COB_THIS* ctx) {
    const std::lock_guard guard(lock_);
    ctx_ = ctx;
    if (has_come_)
        endRun();
}

void FN_SESSION_END::leave() {
    std::unique_lock guard(lock_);
    COB_THIS* ctx = std::exchange(ctx_, nullptr);
    is_ending_ = true;
    guard.unlock();
    if (!std::exchange(has_stopped_, false))
        return;
    ob_mgr_restart(ctx);
    rtdb_roll_back_all(ctx);
    ctx->taskinfo->is_cut_off = false;
}

void FN_SESSION_END::hear() {
    const std::lock_guard guard(lock_);
    has_come_ = true;
    if (ctx_)
        endRun();
    else if (is_ending_)
        ws_end_session();
}

// Without a message loop nobody else could end the scripts. What they have begun is taken back while they
// end, unless one has said `halt` and so ended by itself.
void FN_SESSION_END::endRun() {
    if (!ctx_->taskinfo->loop_nesting) {
        ctx_->taskinfo->is_cut_off = true;
        has_stopped_ = !ctx_->stop.exchange(1);
        if (!has_stopped_)
            ctx_->taskinfo->is_cut_off = false;
    }
    ws_end_session();
}
