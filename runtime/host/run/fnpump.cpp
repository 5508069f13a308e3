#include "host/run/fnpump.h"

#include "engine/calls/fncall.h"
#include "host/procedures/fnactivity.h"
#include "host/run/fntask.h"
#include "numbers/errors.h"
#include "ole/fnolewindow.h"
#include "shr/files/shr_profile.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"

namespace {

bool is_user_activity(COB_THIS* ctx, const WsMessage& message) {
    if (!message.window)
        return false;
    if (message.number == WM_MOUSEMOVE)
        return FN_IsRealMouseMove(ctx, message);
    return (message.number >= WM_KEYFIRST && message.number <= WM_KEYLAST) ||
           (message.number >= WM_MOUSEFIRST && message.number <= WM_MOUSELAST);
}

// True when OLE or a table of accelerators has taken the message.
bool is_intercepted(COB_THIS* ctx, const WsMessage& message) {
    const FN_TASKINFO& task = *ctx->taskinfo;
    return FN_OlePreTranslateMessage(ctx, message) ||
           (task.active_window && task.accelerators &&
            ws_translate_accelerator(task.active_window, task.accelerators, message)) ||
           (task.mdi_client && ws_translate_mdi_accelerator(task.mdi_client, message));
}

bool is_for_thread(const WsMessage& message, uint32_t number) {
    return !message.window && message.number == number;
}

bool take_loop_exit(FN_TASKINFO& task) {
    if (!task.pending_exits)
        return std::exchange(task.exit_loop, false);
    --task.pending_exits;
    return true;
}

} // namespace

// A minimum runtime has no task.
void FN_DeliverMessage(COB_THIS* ctx, const WsMessage& message) {
    const auto note_depth = [ctx](std::optional<uint32_t> depth) {
        return ctx->taskinfo ? std::exchange(ctx->taskinfo->delivery_depth, depth) : std::nullopt;
    };
    if (ctx->taskinfo && is_user_activity(ctx, message))
        FN_RecordActivityTime(ctx);
    const std::optional<uint32_t> outer = note_depth(ctx->call_depth);
    if (!ctx->taskinfo || !is_intercepted(ctx, message)) {
        ws_translate(message);
        ws_dispatch(message);
    }
    note_depth(outer);
}

RT_StandardDispatchHandler::RT_StandardDispatchHandler(COB_THIS* ctx, bool polls) : polls_(polls) {
    outer_ = ob_set_windows_dispatch_handler(ctx, this);
}

RT_StandardDispatchHandler::~RT_StandardDispatchHandler() {
    if (session_)
        ob_set_windows_dispatch_handler(session_, outer_);
}

int32_t RT_StandardDispatchHandler::pumpOne(Pumped* out) {
    COB_THIS* ctx = session_;
    FN_TASKINFO* task = ctx->taskinfo;
    WsMessage message;
    *out = {ws_peek(&message, WsPeek::Remove)};
    if (out->got_message) {
        if (message.number == WM_QUIT || (polls_ && is_for_thread(message, WM_USER)))
            out->exit = true;
        else if (!is_for_thread(message, FN_WM_POSTED_ROUTINE))
            FN_DeliverMessage(ctx, message);
    }
    if (task && take_loop_exit(*task))
        out->exit = true;
    return KX_OK;
}

// --- For scripts -------------------------------------------------------------------------------------------

// False when there was none.
static bool dispatch_waiting_messages(COB_THIS* ctx) {
    bool any = false;
    for (WsMessage message; ws_peek(&message, WsPeek::Remove); any = true) {
        if (message.number == WM_QUIT) {
            rt_error(ctx, errors::closed_during_yield);
            ws_post_quit(static_cast<int32_t>(message.wparam));
            break;
        }
        FN_DeliverMessage(ctx, message);
    }
    return any;
}

uint32_t fnYield(COB_THIS* ctx, uint32_t) {
    constexpr uint32_t TAKES_MESSAGES = 0x1; // in `flags`
    static const bool single =
        shr_profile_get_int({u"kx", u"YieldSingle"}, 0); // stop when the requests are done
    bool ran = false;
    uint32_t more = 1;
    while ((more || !single) && ctx->request_queue && !ctx->pending_exception &&
           ob_execute_single_message(ctx, 0, 1, &more) != OB_NOTHING_DISPATCHED)
        ran = true;
    if (ctx->flags & TAKES_MESSAGES && !ctx->pending_exception)
        ran |= dispatch_waiting_messages(ctx);
    return fn_return(ctx, ran);
}
