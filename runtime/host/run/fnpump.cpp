#include "host/run/fnpump.h"

#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/run/fnidle.h"
#include "numbers/errors.h"
#include "ole/fnolewindow.h"
#include "shr/files/shr_profile.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"

#include <algorithm>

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
    WsMessage message;
    *out = {ws_peek(&message, WsPeek::Remove)};
    if (out->got_message) {
        const bool quits = message.number == WM_QUIT;
        if (quits)
            quit_code_ = static_cast<int32_t>(message.wparam);
        if (quits || (polls_ && is_for_thread(message, WM_USER)))
            out->exit = true;
        else if (!is_for_thread(message, FN_WM_POSTED_ROUTINE))
            FN_DeliverMessage(ctx, message);
    }
    out->exit |= takeExit();
    return KX_OK;
}

// The end of the last window ends all loops, unless a script has opened another one since.
bool RT_StandardDispatchHandler::takeExit() {
    FN_TASKINFO* task = session_ ? session_->taskinfo : nullptr;
    if (!task)
        return false;
    if (task->pending_exits) {
        --task->pending_exits;
        return true;
    }
    task->exit_loop = task->exit_loop && !FN_ActObjCountWindows(session_);
    has_lost_last_window_ |= task->exit_loop;
    return task->exit_loop;
}

// --- For scripts -------------------------------------------------------------------------------------------

namespace {

// Scripts may yield inside calls that another script's Yield serves. Only the outermost one serves what is
// posted meanwhile, or a call that posts itself and yields would fill the stack.
class YieldLevel {
    static constexpr uint32_t DEEPEST = 16;

public:
    explicit YieldLevel(COB_THIS* ctx)
        : task_(ctx->taskinfo), depth_(task_ ? ++task_->yields : 1),
          requests_(ctx->request_queue && depth_ < DEEPEST ? ctx->request_queue->requestCount() : 0,
                    depth_ == 1 ? OB_WITHIN_YIELD : OB_WITHIN_INNER_YIELD) {}
    ~YieldLevel() {
        if (task_)
            --task_->yields;
    }
    YieldLevel(const YieldLevel&) = delete;
    YieldLevel& operator=(const YieldLevel&) = delete;

    OB_POSTED_WORK& requests() { return requests_; }

    // A timer whose script takes longer than its interval would do the same, so its second tick waits for the
    // next loop or Yield.
    bool takes(const WsMessage& message) {
        if (message.number != WM_TIMER)
            return true;
        if (std::ranges::find(ticked_, std::pair(message.window, message.wparam)) != ticked_.end() ||
            depth_ >= DEEPEST)
            return false;
        ticked_.emplace_back(message.window, message.wparam);
        return true;
    }

private:
    std::vector<std::pair<WsWindow, uintptr_t>> ticked_;
    FN_TASKINFO* const task_;
    const uint32_t depth_;
    OB_POSTED_WORK requests_;
};

// False when there was none to take, or when the thread is to quit: its loops must hear of that too.
bool dispatch_waiting_message(COB_THIS* ctx, YieldLevel& level) {
    WsMessage message;
    if (!ws_peek(&message, WsPeek::Keep) || !level.takes(message) || !ws_peek(&message, WsPeek::Remove))
        return false;
    if (message.number == WM_QUIT) {
        rt_error(ctx, errors::closed_during_yield);
        ws_post_quit(static_cast<int32_t>(message.wparam));
        return false;
    }
    FN_DeliverMessage(ctx, message);
    return true;
}

} // namespace

// It does the work of a message loop, except that it leaves alone what is to end the loops round the script.
uint32_t fnYield(COB_THIS* ctx, uint32_t) {
    constexpr uint32_t TAKES_MESSAGES = 0x1; // in `flags`
    static const bool single =
        shr_profile_get_int(settings::single_yield, 0); // what the messages post is left for later
    const bool takes_messages = ctx->dispatch_handler || ctx->flags & TAKES_MESSAGES;
    YieldLevel level(ctx);
    const WaitingScope waiting(ctx);
    bool ran = false;
    bool took_message = false;
    bool served_request = false;
    while (!ctx->pending_exception) {
        const bool is_messages_turn = std::exchange(served_request, false);
        const bool has_request = ctx->request_queue && ctx->request_queue->hasRequests(OB_DISPATCH_ALL) &&
                                 level.requests().may_go_on() && !(single && took_message);
        if (takes_messages && (is_messages_turn || !has_request) && dispatch_waiting_message(ctx, level)) {
            took_message = true;
        } else if (has_request && !ctx->pending_exception) {
            uint32_t more;
            ob_execute_single_message(ctx, 0, 0, &more);
            level.requests().note_served();
            served_request = true;
        } else {
            break;
        }
        ran = true;
    }
    return fn_return(ctx, ran);
}
