// What follows the active window and the active sheet: the shortcuts, the frame's menu and toolbars, and
// which windows the user can work in.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/toolbars/fntoolbar.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fninplace.h"
#include "ws/dialogs/ws_dialog.h"

#include <algorithm>

namespace {

// The switch is posted, since a sheet is often activated from inside the menu that is to go.
void show_menu_of(FN_CTLDATA& chosen, FN_CTLDATA& sheet, WsWindow client) {
    const FN_WNDINFO& shown = *FN_WindowInfo(chosen);
    if (&chosen != &sheet && shown.menu == FN_WindowInfo(sheet)->menu)
        ws_post(client, WM_MDIREFRESHMENU);
    else
        ws_post(client, WM_MDISETMENU, shown.menu, shown.window_list_menu);
    ws_post(ws_parent(client), FN_WM_DESTROY_MENU_BAR);
}

// True for the response window itself, and for what it or one of these has opened over it.
bool belongs_to(WsWindow window, WsWindow response) {
    while (window && window != response)
        window = ws_parent(window);
    return window;
}

// The response window that still keeps the user from the others when one has closed, or 0.
WsWindow response_window_below(COB_THIS* ctx, WsWindow closing) {
    WsWindow latest = 0;
    for (const FN_CTLREF& ctl : FN_ActObjListClass(ctx, classes::window)) {
        const FN_WNDINFO& info = *FN_WindowInfo(*ctl);
        if (info.kind == FN_WNDKIND::Response && !info.destroying && ctl->hwnd != closing &&
            ws_is_visible(ctl->hwnd))
            latest = ctl->hwnd;
    }
    return latest;
}

// A message box can still wait beneath a response window that a timer has opened.
void enable_dialogs_below(WsWindow window, WsWindow next_response, bool enable) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    const FN_WNDINFO* next = FN_ActObjWindowInfo(next_response);
    for (const WsWindow dialog : info ? info->dialogs_below : std::vector<WsWindow>()) {
        if (!next || !std::ranges::count(next->dialogs_below, dialog))
            enable ? ws_enable_after(window, dialog) : ws_enable_window(dialog, false);
    }
}

} // namespace

void FN_WindowActivated(FN_CTLDATA& window) {
    if (!window.alive())
        return;
    FN_TASKINFO& task = *window.context->taskinfo;
    const FN_WNDINFO& info = *FN_WindowInfo(window);
    task.active_window = window.hwnd;
    if (!info.is_sheet() || !FN_IsHosted(window.hwnd))
        task.mdi_client = FN_FrameClient(window.hwnd);
    const FN_WNDINFO* sheet = FN_ActObjWindowInfo(FN_ActiveSheet(window.hwnd));
    task.accelerators = sheet ? sheet->accelerators : info.accelerators;
}

void FN_SheetActivate(FN_CTLDATA& sheet, WsWindow activated) {
    COB_THIS* ctx = sheet.context;
    const WsWindow window = sheet.hwnd;
    const bool wins = activated == window;
    if (!wins)
        FN_OleWindowActivated(ctx, window, FN_OLE_HOST::Document, false);

    const FN_CTLREF frame = FN_SheetFrame(sheet); // A host's frame has no descriptor.
    FN_CTLDATA* chosen = wins ? &sheet : activated ? nullptr : frame.get();
    if (chosen) {
        show_menu_of(*chosen, sheet, frame ? FN_FrameClient(frame->hwnd) : ws_parent(window));
        ctx->taskinfo->accelerators = FN_WindowInfo(*chosen)->accelerators;
        if (frame)
            FN_ToolBarFollowSheet(*frame, *chosen); // It may run the frame's resize event.
    }
    if (wins)
        FN_OleWindowActivated(ctx, window, FN_OLE_HOST::Document, true);
}

void FN_EnableOtherWindows(COB_THIS* ctx, WsWindow window, bool enable) {
    const WsWindow below = enable ? response_window_below(ctx, window) : 0;
    for (const FN_CTLREF& other : FN_ActObjListClass(ctx, classes::window)) {
        if (!other->instance || belongs_to(other->hwnd, window) ||
            FN_WindowInfo(*other)->kind == FN_WNDKIND::Sheet || (below && !belongs_to(other->hwnd, below)))
            continue;
        if (!enable)
            ws_enable_window(other->hwnd, false);
        else if (other->fields().flag(fields::window::enabled))
            ws_enable_after(window, other->hwnd);
    }
    enable_dialogs_below(window, below, enable);
    if (below)
        return;
    ws_enable_window(ctx->taskinfo->helper_window, enable);
}

void FN_ModalDisableOthers(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    if (info && info->kind == FN_WNDKIND::Response)
        FN_EnableOtherWindows(FN_ActObjContext(window), window, false);
}
