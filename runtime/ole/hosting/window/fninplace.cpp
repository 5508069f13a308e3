// The object that has its menus and tools in the frame, and the keys and clicks of custom controls.
#include "ole/fninplace.h"

#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/procedures/fnkeys.h"
#include "host/toolbars/fntool.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "ole/fnolewindow.h"
#include "ole/hosting/window/fnolesite.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

// It lies in the class extension of a window object.
struct ActiveControl {
    WsWindow window = 0;
};

Counted<KXROICONTROL> control_in(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl ? FN_OleControlOf(*ctl) : nullptr;
}

// That of a window object, and for any other window that of the session.
WsWindow active_control(COB_THIS* ctx, WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (ctl && ctl->is(classes::window))
        return ctl->state<ActiveControl>().window;
    return ctx->taskinfo ? ctx->taskinfo->in_place_control : 0;
}

void show_toolbars(WsWindow window, bool show) {
    if (const FN_TOOLBARREF toolbars = FN_ToolBarFromWindow(FN_OleFrameWindow(window)))
        FN_ToolBarShowAll(*toolbars, show);
}

KXROI_BORDER border_of(FN_OLE_HOST host) {
    return host == FN_OLE_HOST::Frame ? KXROI_BORDER::Frame : KXROI_BORDER::Document;
}

// The first question follows at once, and the others after a pause, so that a busy object can finish its
// work.
void retry_later(WsWindow control, WsWindow window, uint32_t awaited) {
    constexpr uint32_t TIMER = FN_WM_OLE_RETRY_DEACTIVATE, PAUSE_MS = 100;
    struct Retry {
        WsWindow window = 0;
        uint32_t awaited = 0;
    };
    const FN_CTLREF ctl = FN_ActObjFromHwnd(control);
    if (!ctl)
        return;
    if (!std::exchange(ctl->state<Retry>(), {window, awaited}).awaited) {
        ws_post(control, FN_WM_OLE_RETRY_DEACTIVATE, window, awaited);
        return;
    }
    ws_timer_set(control, TIMER, PAUSE_MS, [](WsWindow timed, uint32_t, uint32_t id, uint32_t) {
        ws_timer_kill(timed, id);
        if (const FN_CTLREF waiting = FN_ActObjFromHwnd(timed))
            ws_post(timed, FN_WM_OLE_RETRY_DEACTIVATE, waiting->state<Retry>().window,
                    waiting->state<Retry>().awaited);
    });
}

} // namespace

// --- The active object -------------------------------------------------------------------------------------

void FN_OleSetInPlaceActive(FN_CTLDATA& ctl, bool active) {
    const WsWindow window = ctl.hwnd;
    const auto note = [=](WsWindow& noted) {
        noted = active ? window : noted == window ? 0 : noted;
    };
    if (!window || !ctl.context->taskinfo)
        return;
    // Only one object at a time can have the frame.
    if (const WsWindow other = ctl.context->taskinfo->in_place_control; active && other != window)
        KXROI_ControlInPlaceDeactivate(control_in(other).get());
    note(ctl.context->taskinfo->in_place_control);
    FN_CTLREF holder = FN_NearestControl(ws_parent(window));
    while (holder && !holder->is(classes::window))
        holder = FN_NearestControl(ws_parent(holder->hwnd));
    if (holder)
        note(holder->state<ActiveControl>().window);

    auto& state = ctl.state<FN_OLE_STATE>();
    state.document_border = {};
    const bool had_frame_space = std::exchange(state.frame_border, {}) != WsRect{};
    show_toolbars(window, !active);
    if (const FN_CTLREF frame = had_frame_space ? FN_ActObjFromHwnd(FN_OleFrameWindow(window)) : nullptr)
        FN_FrameResized(*frame);
}

// A refusal comes after the object has given the frame back, so the control is noted again.
bool FN_OleDeactivateInPlace(COB_THIS* ctx, WsWindow window, uint32_t retry) {
    const WsWindow active = active_control(ctx, window);
    const bool is_concerned =
        !window || ctx->plugin_mode || FN_OleDocumentWindow(active) == FN_OleDocumentWindow(window);
    const Counted<KXROICONTROL> control = is_concerned ? control_in(active) : nullptr;
    if (!control)
        return true;
    const WsWindow frame = FN_OleFrameWindow(active);
    const bool is_refused =
        KXROI_CodeOf(KXROI_ControlInPlaceDeactivate(control.get())) == roi::cannot_deactivate;
    if (const FN_CTLREF given = FN_ActObjFromHwnd(window); given && given->is(classes::window))
        given->state<ActiveControl>().window = is_refused ? active : 0;
    if (WsWindow& noted = ctx->taskinfo->in_place_control; !noted || noted == active)
        noted = is_refused ? active : 0;
    if (is_refused && retry)
        retry_later(active, window, retry);
    ws_draw_menu_bar(frame);
    return !is_refused;
}

void FN_OleWindowHidden(COB_THIS* ctx, WsWindow window) {
    if (const WsWindow active = active_control(ctx, 0); active == window || ws_is_descendant(active, window))
        FN_OleDeactivateInPlace(ctx, window);
}

// Rowboards have no objects that could be active.
bool FN_RowboardOleDeactivate(COB_THIS*, WsWindow) {
    return true;
}

void FN_RowboardOleNotify(FN_CTLDATA&, uint16_t) {}

bool FN_OleInPlaceContains(COB_THIS* ctx, WsPoint on_screen) {
    const WsWindow active = active_control(ctx, 0);
    return KXROI_ControlPointInIPWindow(control_in(active).get(),
                                        ws_screen_to_client(FN_OleDocumentWindow(active), on_screen));
}

WsWindow FN_OleFocusTarget(WsWindow control) {
    const Counted<KXROICONTROL> ole = control_in(control);
    const WsWindow document = ole && !ole->IsOCX() ? ole->InPlaceWindow() : 0;
    return document ? document : control;
}

void FN_OleSetFocusTo(WsWindow window) {
    if (ws_send(window, WM_GETDLGCODE) & DLGC_HASSETSEL)
        ws_send(window, EM_SETSEL, 0, -1);
    ws_set_focus(window);
}

void FN_OleWindowActivated(COB_THIS* ctx, WsWindow window, FN_OLE_HOST host, bool active) {
    const WsWindow control = active_control(ctx, host == FN_OLE_HOST::Frame ? 0 : window);
    if (!ws_is_descendant(control, window))
        return;
    if (host == FN_OLE_HOST::Document && active)
        ctx->taskinfo->in_place_control = control;
    KXROI_ControlInPlaceWindowActivated(control_in(control).get(), border_of(host), active);
    if (host == FN_OLE_HOST::Document)
        show_toolbars(window, !active);
}

void FN_OleResizeBorder(COB_THIS* ctx, FN_OLE_HOST host) {
    if (const Counted<KXROICONTROL> control = control_in(active_control(ctx, 0)))
        KXROI_ControlInPlaceResizeBorder(control.get(), border_of(host),
                                         control->Site()->GetBorder(border_of(host)));
}

// --- Keys and clicks ---------------------------------------------------------------------------------------

namespace {

FN_CTLREF custom_control_at(WsWindow window) {
    FN_CTLREF ctl = FN_NearestControl(window);
    return ctl && ctl->is(classes::olecustomcontrol) ? ctl : nullptr;
}

void leave(FN_CTLDATA& custom) {
    KXROI_ControlUIDeactivate(FN_OleControlOf(custom).get());
    FN_OleControlNoteFocus(custom, false);
}

// The windows of the active object itself have no descriptors, and a click in them changes nothing.
void follow_click(COB_THIS* ctx, WsWindow clicked, const FN_CTLREF& target) {
    const FN_CTLREF before = custom_control_at(ws_focus());
    if (before && before != target)
        leave(*before);
    const FN_CTLREF own = target ? target : FN_ActObjFromHwnd(clicked);
    if (own && !own->is(classes::window) && own->hwnd != active_control(ctx, 0))
        FN_OleDeactivateInPlace(ctx, clicked);
    if (target && target != before && FN_OleControlOf(*target) &&
        FN_OleControlOf(*target)->IsOKToSetFocus()) {
        ws_set_focus(clicked);
        FN_OleControlNoteFocus(*target, true);
    }
}

std::optional<uint32_t> event_of_click(uint32_t message) {
    switch (message) {
    case WM_LBUTTONUP: return events::kxm_bnclicked;
    case WM_LBUTTONDBLCLK: return events::kxm_bndoubleclicked;
    case WM_RBUTTONDOWN: return events::kxm_rbuttondown;
    case WM_RBUTTONUP: return events::kxm_rbuttonup;
    default: return std::nullopt;
    }
}

} // namespace

// What reaches a control's own window is left to its procedure, which fires the same events and knows the tab
// ring.
bool FN_OlePreTranslateMessage(COB_THIS* ctx, const WsMessage& message) {
    constexpr uint32_t GIVE_UP_FOCUS = 0x055A;
    const uint32_t number = message.number;
    const bool is_input = (number >= WM_KEYFIRST && number <= WM_KEYLAST) ||
                          (number >= WM_MOUSEFIRST && number <= WM_MOUSELAST);
    if (!is_input && number != GIVE_UP_FOCUS)
        return false;
    const FN_CTLREF custom = custom_control_at(message.window);
    if (custom && is_input && KXROI_ControlInPlaceTranslateAccel(FN_OleControlOf(*custom).get(), message))
        return true;
    if (number == WM_LBUTTONDOWN)
        follow_click(ctx, message.window, custom);
    if (!custom) {
        const FN_CTLREF host = FN_NearestControl(message.window);
        return host && host->is(classes::olecontrol, classes::inkedit, classes::inkpicture) &&
               host->hwnd != message.window && FN_KeyOut(*host, message);
    }
    if (number == GIVE_UP_FOCUS) {
        leave(*custom);
        return true;
    }
    if (message.window == custom->hwnd)
        return false;
    if (const auto event = event_of_click(number))
        FN_CtlTriggerEvent(*custom, *event, message.wparam, message.lparam);
    if (number != WM_KEYDOWN || message.wparam != VK_TAB)
        return FN_KeyOut(*custom, message);
    if (ws_send(message.window, WM_GETDLGCODE) & DLGC_WANTTAB)
        return false;
    const WsWindow next = FN_NextTabStop(*custom, ws_key_is_down(VK_SHIFT));
    if (next && next != custom->hwnd)
        leave(*custom);
    if (custom->alive())
        FN_CtlKeyDown(*custom, message);
    return true;
}
