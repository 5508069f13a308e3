// Scripts that speak to the window system itself: messages, timers, keys, the pointer and the clipboard.
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rowboard/fnrowboard.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_clipboard.h"
#include "ws/ws_input.h"
#include "ws/ws_posted_text.h"
#include "ws/ws_screen.h"

#include <cmath>

namespace {

// --- Messages ----------------------------------------------------------------------------------------------

// It is 0 when the number names nobody.
WsWindow receiver_of(FnLongPtr handle) {
    const auto window = static_cast<WsWindow>(handle);
    const bool fits = window == static_cast<intptr_t>(handle);
    return fits && (window == WS_BROADCAST || ws_is_window(window)) ? window : 0;
}

int32_t send(FnLongPtr handle, int16_t number, FnLongPtr word, FnValue parameter) {
    const WsWindow window = receiver_of(handle);
    if (!window)
        return -1;
    const auto send_with = [&](intptr_t lparam) {
        return static_cast<int32_t>(
            ws_send(window, static_cast<uint16_t>(number), static_cast<uintptr_t>(word), lparam));
    };
    if (parameter.type() != OB_STRING)
        return send_with(static_cast<intptr_t>(parameter.as<FnLongPtr>()));
    std::u16string text(parameter.as<FnText>()); // The receiver may write into it.
    return send_with(ws_address(text));
}

bool post(FnLongPtr handle, int16_t signed_number, FnLongPtr word, FnValue parameter) {
    const WsWindow window = receiver_of(handle);
    const auto number = static_cast<uint16_t>(signed_number);
    const auto wparam = static_cast<uintptr_t>(word);
    if (!window)
        return false;
    if (parameter.type() == OB_STRING)
        return ws_post_text(window, number, wparam, parameter.as<FnText>());
    return ws_post(window, number, wparam, static_cast<intptr_t>(parameter.as<FnLongPtr>()));
}

// It gives the answer to the message whose event is running.
int16_t set_action_code(COB_THIS* ctx, FnThis self, int32_t code) {
    const uint16_t type = ob_get_obinst_system_class(ctx, self.instance);
    if (type == classes::rowboard || type == classes::rowboardchild || type == classes::datastore) {
        const WsWindow rowboard = FN_RBGetHandle(ctx, self.instance);
        return fn_status(rowboard && FN_RBSetActionCode(ctx, rowboard, code));
    }
    if (!ctx->taskinfo || !ctx->taskinfo->application)
        return -1;
    const FN_FIELDS message = {ctx, ctx->taskinfo->message};
    message.set_flag(fields::message::processed, true);
    message.set_long(fields::message::returnvalue, code);
    return 1;
}

int16_t set_timer(COB_THIS* ctx, float seconds, std::optional<OB_OBJECT*> window) {
    constexpr uint32_t SCRIPT_TIMER = 1;
    const FN_CTLREF ctl = window ? FN_ActObjFromInstance(ctx, *window)
                                 : FN_ActObjFindByHwnd(ctx, ctx->taskinfo ? ctx->taskinfo->event_window : 0);
    if (!ctl || !ctl->hwnd)
        return -1;
    const double ms = std::min<double>(std::round(seconds * 1000.0), UINT32_MAX);
    return fn_status(ms > 0 ? ws_timer_set(ctl->hwnd, SCRIPT_TIMER, static_cast<uint32_t>(ms)) != 0
                            : ws_timer_kill(ctl->hwnd, SCRIPT_TIMER));
}

// --- The pointer -------------------------------------------------------------------------------------------

WsCursor stock_cursor(enums::pointer kind) {
    constexpr WsStockCursor BY_KIND[] = {IDC_ARROW,    IDC_CROSS,  IDC_IBEAM,       IDC_SIZENESW, IDC_SIZENS,
                                         IDC_SIZENWSE, IDC_SIZEWE, IDC_UPARROW,     IDC_WAIT,     IDC_ARROW,
                                         IDC_SIZEALL,  IDC_NO,     IDC_APPSTARTING, IDC_HELP,     IDC_HAND};
    const auto index = static_cast<size_t>(kind);
    return ws_stock_cursor(index < std::size(BY_KIND) ? BY_KIND[index] : IDC_ARROW);
}

void show_named_cursor(COB_THIS* ctx, FN_TASKINFO& task, FnText name) {
    FN_RESOURCE cursor = FN_ResCreateCursor(ctx, std::u16string(name));
    ws_set_cursor(cursor ? WsCursor{cursor} : ws_stock_cursor(IDC_ARROW));
    task.named_cursor = std::make_shared<FN_RESOURCE>(std::move(cursor));
}

// It gives the kind that the last call has set. A cursor that was set by its name counts as the arrow.
enums::pointer set_pointer(COB_THIS* ctx, FnValue which) {
    FN_TASKINFO* task = ctx->taskinfo;
    if (!task)
        return enums::pointer::arrow;
    const bool named = which.type() == OB_STRING;
    const enums::pointer kind = named ? enums::pointer::arrow : which.as<enums::pointer>();
    if (named)
        show_named_cursor(ctx, *task, which.as<FnText>());
    else
        ws_set_cursor(stock_cursor(kind));
    return enums::pointer{std::exchange(task->pointer_kind, static_cast<uint16_t>(kind))};
}

} // namespace

uint32_t fnSend(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"Send", send);
}

uint32_t fnPost(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"Post", post);
}

uint32_t fnSetActionCode(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, set_action_code);
}

uint32_t fnTimer(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, set_timer);
}

uint32_t fnSetPointer(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, set_pointer);
}

// The key is a `keycode` or its number.
uint32_t fnKeyDown(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](enums::keycode key) { return ws_key_is_down(static_cast<uint32_t>(key)); });
}

uint32_t fnClipboardSys(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](std::optional<FnText> text) {
        std::u16string previous = ws_clipboard_text();
        if (text)
            ws_set_clipboard_text(*text);
        return previous;
    });
}

uint32_t fnBeep(COB_THIS* ctx, uint32_t) {
    constexpr int16_t MOST = 10;
    return fn_call(ctx, [](int16_t count) -> int16_t {
        for (int16_t beep = 0; beep < count && beep < MOST; ++beep)
            ws_beep();
        return 1;
    });
}
