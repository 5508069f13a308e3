// The procedures of bar windows. A window's creation parameter and its user data are its record.
#include "host/toolbars/popups/fntoolpopups.h"
#include "ws/ws_control.h"

namespace {

// Laying out can run scripts, so it is over before the painting begins.
void lay_out(fn_toolbar& record, WsWindow bar) {
    FN_ToolBarSize(record, FN_TOOLLAYOUT_PENDING);
    FN_ToolBarLayOutIfDue(record, bar);
}

std::optional<intptr_t> serve(fn_toolbar& record, const WsMessage& message) {
    const WsWindow bar = message.window;
    switch (message.number) {
    case WM_PAINT:
        lay_out(record, bar);
        FN_ToolBarPaint(bar, WsPaint(bar).dc());
        return 0;
    case WM_PRINTCLIENT:
        lay_out(record, bar);
        FN_ToolBarPaint(bar, message.wparam);
        return 0;
    case WM_SYSCOLORCHANGE: ws_invalidate(bar); break; // Colours are asked for when they are drawn.

    case WM_DRAWITEM:
    case WM_MEASUREITEM: FN_ToolBarForward(message); return 1;
    case WM_NOTIFY:
        if (const auto* notice = ws_record<WsNotify>(message.lparam))
            FN_ToolBarTipNotify(bar, *notice);
        return 0;
    case WM_COMMAND:
        if (message.lparam)
            FN_ToolBarForward(message);
        else
            FN_ToolBarMenuCommand(bar, ws_low(message.wparam));
        return 0;
    case WM_MENUSELECT: FN_ToolBarMenuSelect(bar, ws_low(message.wparam)); break;

    case WM_MOUSEMOVE: ws_track_mouse_leave(bar); [[fallthrough]];
    case WM_MOUSELEAVE:
    case WM_TIMER:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDOWN: FN_ToolBarMouse(message); return 0;
    case WM_CANCELMODE:
    case WM_CAPTURECHANGED: FN_ToolBarCancelMode(bar); break;

    case WM_DESTROY:
        FN_ToolBarCancelMode(bar);
        for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(record, bar))
            group->window = 0;
        ws_set_user_data(bar, 0);
        break;
    }
    return std::nullopt;
}

intptr_t FN_ToolBarFixedWnd(WsWindow bar, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number == WM_CREATE) {
        // The bars mirror their rows themselves, and need the mouse where they paint.
        ws_set_ex_style(bar, ws_ex_style(bar) & ~WS_EX_LAYOUTRTL);
        if (const auto* creation = ws_record<WsCreation>(lparam))
            ws_set_user_data(bar, reinterpret_cast<uintptr_t>(creation->parameter));
        return 0;
    }
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    const auto answer = record ? serve(*record, {bar, number, wparam, lparam}) : std::nullopt;
    return answer ? *answer : ws_default_proc(bar, number, wparam, lparam);
}

intptr_t FN_ToolBarFloatWnd(WsWindow bar, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    const auto answer =
        record ? FN_ToolBarFloatMessage(*record, {bar, number, wparam, lparam}) : std::nullopt;
    return answer ? *answer : FN_ToolBarFixedWnd(bar, number, wparam, lparam);
}

constexpr uint32_t CLASS_STYLE = CS_HREDRAW | CS_VREDRAW | CS_DBLCLKS;
const WsBuiltinClass fixed_class(FN_FIXED_BAR_CLASS, FN_ToolBarFixedWnd, CLASS_STYLE);
const WsBuiltinClass float_class(FN_FLOAT_BAR_CLASS, FN_ToolBarFloatWnd, CLASS_STYLE);

} // namespace
