#include "host/run/fnsessionend.h"

#include "core/context/obcontext.h"
#include "engine/calls/rtroutine.h"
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
    // If an event or a destructor has run since, that was done before it, and what is there now is its work.
    const bool has_half_done = ctx->stop == RT_CUT_OFF;
    ob_mgr_restart(ctx);
    if (has_half_done)
        rtdb_roll_back_all(ctx);
}

void FN_SESSION_END::hear() {
    const std::lock_guard guard(lock_);
    has_come_ = true;
    if (ctx_)
        endRun();
    else if (is_ending_)
        ws_end_session();
}

// Without a message loop nobody else could end the scripts, unless one has said `halt` already.
void FN_SESSION_END::endRun() {
    uint32_t stop = 0;
    if (!ctx_->taskinfo->loop_nesting)
        has_stopped_ = ctx_->stop.compare_exchange_strong(stop, RT_CUT_OFF);
    ws_end_session();
}
