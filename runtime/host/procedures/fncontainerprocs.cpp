// The procedures of tabs, user objects and MDI clients. What the controls in a tab or a user object report
// goes up to the window, which fires the events.
#include "controls/drag/fndrag.h"
#include "controls/drawn/fndrawobj.h"
#include "controls/tabs/fntab.h"
#include "controls/toolbars/fntoolbar.h"
#include "host/creation/fncontrol.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnprocedures.h"
#include "host/procedures/fnroad.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "numbers/fields.h"
#include "ole/fninplace.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"

namespace {

// --- Tabs --------------------------------------------------------------------------------------------------

void paint_behind_page(const FN_CTLMESSAGE& message) {
    const WsSavedDc saved(message.dc());
    ws_offset_viewport_origin(message.dc(), ws_client_screen_rect(message.window).origin() -
                                                ws_client_screen_rect(message.lparam).origin());
    message.as(WM_PRINTCLIENT, message.dc(), PRF_CLIENT | PRF_ERASEBKGND).pass_on();
}

void show_first_page(FN_CTLDATA& tab) {
    FN_TabResize(tab);
    const int32_t selected = tab.data<FN_TABINFO>().selected_tab;
    if (selected > 0 && selected == tab.fields().integer(fields::tab::selectedtab))
        FN_TabSetCurSel(tab, selected - 1);
}

FN_ANSWER tab_way(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_SIZE: {
        FN_CtlStoreSize(ctl, fields::dragobject::width);
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (ctl.alive())
            FN_TabResize(ctl);
        return answer;
    }
    case WM_DRAWITEM:
    case WM_MEASUREITEM:
    case WM_NOTIFY:
    case WM_COMMAND:
    case WM_HSCROLL:
    case WM_VSCROLL: return FN_UnlessZero(message.send_to_parent());
    case WM_KEYDOWN: return ws_focus() == ctl.hwnd ? std::nullopt : FN_ANSWER(message.send_to_parent());
    case WM_LBUTTONDOWN: // The tab that is dragged is chosen first.
        if (FN_CtlDragAuto(ctl))
            message.pass_on();
        break;
    case FN_WM_TAB_INIT: show_first_page(ctl); break;
    case FN_WM_PAINT_BACKGROUND: paint_behind_page(message); break;
    }
    return std::nullopt;
}

// --- User objects ------------------------------------------------------------------------------------------

intptr_t click_on_background(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (FN_CtlCommonMessage(message))
        return 0;
    if (message.number == WM_LBUTTONUP) {
        FN_RowboardOleDeactivate(ctl.context, ctl.hwnd);
        FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);
        FN_CtlTriggerEvent(ctl, events::kxm_lbuttonclk, message.wparam, message.lparam);
    } else {
        FN_CloseDropDowns(ctl.hwnd);
    }
    return FN_CtlDefaultPath(message);
}

void paint_drawing_objects(const FN_CTLMESSAGE& message) {
    std::optional<WsPaint> painting;
    FN_PaintDrawObjects(message.window, message.dc() ? message.dc() : painting.emplace(message.window).dc());
}

FN_ANSWER custom_user_object(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (message.asks_for_colors())
        return FN_UnlessZero(FN_CtlColorMessage(0, message.lparam, message.dc()));
    switch (message.number) {
    case WM_SYSKEYDOWN:
    case WM_COMMAND:
    case WM_NOTIFY: return message.send_to_parent();
    case WM_DRAWITEM: return FN_UnlessZero(message.send_to_parent() != 0);
    case WM_KEYDOWN: return FN_CtlKeyDown(ctl, message) ? 1 : FN_CtlDefaultPath(message);
    case WM_HSCROLL:
    case WM_VSCROLL:
        if (message.lparam)
            return message.send_to_parent();
        FN_WindowScroll(ctl.hwnd, message.number == WM_HSCROLL ? WsBar::Horizontal : WsBar::Vertical,
                        message.wparam);
        break;
    case WM_SIZE: FN_SetScrollRanges(ctl.hwnd); break;
    case WM_SHOWWINDOW:
        if (!message.wparam)
            FN_OleWindowHidden(ctl.context, ctl.hwnd);
        if (!ctl.alive())
            return 0;
        // A page's `visible` is that of its tab, and not whether it is the one in front.
        return ctl.state<FN_USER_OBJECT_STATE>().is_tab_page ? FN_ANSWER(FN_CtlDefaultPath(message))
                                                             : std::nullopt;
    case WM_PAINT:
        if (ctl.transparency < 1)
            paint_drawing_objects(message);
        break;
    case WM_PRINTCLIENT: FN_PaintDrawObjects(ctl.hwnd, message.dc()); break;
    case WM_LBUTTONDOWN:
    case WM_NCLBUTTONDOWN:
    case WM_LBUTTONUP: return click_on_background(message);
    case FN_WM_PAINT_BACKGROUND: FN_PaintBehindControl(ctl.hwnd, message.lparam, message.dc()); break;
    case FN_WM_REDRAWN: FN_RefreshControlsAbove(ctl.hwnd, message.wparam); break;
    }
    return std::nullopt;
}

// The window that is reporting something to its parent, or 0. A key that it doesn't use is reported too.
WsWindow reporter(const FN_CTLMESSAGE& message) {
    if (message.asks_for_colors())
        return message.lparam;
    switch (message.number) {
    case WM_COMMAND:
    case WM_HSCROLL:
    case WM_VSCROLL: return message.lparam;
    case WM_NOTIFY: return ws_take<WsNotify>(message.lparam, [](auto& head) { return head.from; });
    case WM_DRAWITEM: return ws_take<WsDrawItem>(message.lparam, [](auto& item) { return item.source; });
    case WM_KEYDOWN:
    case WM_SYSCHAR:
    case WM_SYSKEYDOWN: return ws_is_descendant(ws_focus(), message.window) ? ws_focus() : message.window;
    default: return 0;
    }
}

// The window is that of a module or library, which hears nothing of the engine's controls on it.
FN_ANSWER external_user_object(const FN_CTLMESSAGE& message) {
    if (message.number == WM_SHOWWINDOW)
        return custom_user_object(message);
    const FN_CTLREF control = FN_NearestControl(reporter(message));
    if (!control)
        return std::nullopt;
    if (control.get() == &message.ctl)
        return FN_KeyOut(message.ctl, message) ? FN_ANSWER(0) : std::nullopt;
    return message.asks_for_colors() ? custom_user_object(message) : FN_ANSWER(message.send_to_parent());
}

// --- MDI clients -------------------------------------------------------------------------------------------

// It has no events. The window layer itself activates the next sheet when one goes, and builds the list of
// sheets anew with every WM_MDISETMENU.
FN_ANSWER mdi_client(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    // clang-format off
    case WM_LBUTTONDOWN: case WM_RBUTTONDOWN: case WM_MBUTTONDOWN:
    case WM_NCLBUTTONDOWN: case WM_NCRBUTTONDOWN: case WM_NCMBUTTONDOWN: // clang-format on
        if (const FN_CTLREF frame = FN_ActObjFromHwnd(ctl.owner))
            FN_ToolBarClosePopup(*frame);
        break;
    case WM_MOVE: FN_CtlStorePosition(ctl, fields::mdiclient::x); break;
    case WM_SIZE: FN_CtlStoreSize(ctl, fields::mdiclient::width); break;
    case WM_ERASEBKGND:
        if (FN_WndEraseBkgnd(ctl, message.dc()))
            return 1;
        break;
    }
    const intptr_t answer = message.pass_on();
    if (const WsWindow active = message.number == WM_MDINEXT ? ctl.send(WM_MDIGETACTIVE) : 0)
        ws_redraw_window(active, RDW_INVALIDATE | RDW_ERASE | RDW_UPDATENOW);
    return answer;
}

} // namespace

// clang-format off
FN_CONTROL_PROCEDURE(FN_MDIClientWnd, .own_way = mdi_client)
FN_CONTROL_PROCEDURE(FN_TabControlWnd, .own_way = tab_way, .fading = FN_FADING::WithChildren,
                     .erasing = FN_ERASING::WithBackdrop)
FN_CONTROL_PROCEDURE(FN_UserCustomWnd, .own_way = custom_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .fading = FN_FADING::WithChildren, .erasing = FN_ERASING::ByEngine)
FN_CONTROL_PROCEDURE(FN_UserExternalWnd, .own_way = external_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .takes_shared_step = false)
FN_CONTROL_PROCEDURE(FN_UserVBXWnd, .own_way = external_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .erasing = FN_ERASING::ByEngine, .takes_shared_step = false)
// clang-format on
