// How a window object ends: it is asked, it is told, and after its window's last message all that it had is
// freed.
#include "classes/instances/obcreate.h"
#include "engine/calls/rtroutine.h"
#include "h/obhost.h"
#include "host/creation/fncontrol.h"
#include "host/dde/fndde.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/menus/fnmenu.h"
#include "host/toolbars/fntoolbar.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fninplace.h"
#include "ws/ws_input.h"
#include "ws/ws_menu.h"
#include "ws/ws_screen.h"

#include <algorithm>
#include <ranges>

namespace {

using enum FN_WNDKIND;

// --- Asking ------------------------------------------------------------------------------------------------

// Nobody can keep a session that ends, so all are asked then.
bool counts(bool refusal) {
    return refusal && !ws_session_has_ended();
}

// A window that has ended while it was asked has refused nothing.
bool refuses(WsWindow window) {
    return counts(!ws_send(window, WM_QUERYENDSESSION)) && ws_is_window(window);
}

bool a_rowboard_refuses(WsWindow container) {
    return std::ranges::any_of(ws_children(container), [](WsWindow child) {
        const FN_CTLREF ctl = FN_ActObjFromHwnd(child);
        if (ctl && ctl->is(classes::userobject))
            return a_rowboard_refuses(child);
        const bool has_engine = ws_window_word(child, 0);
        return ctl && ctl->kind == FN_CTLKIND::Rowboard && has_engine && refuses(child);
    });
}

bool a_child_window_refuses(FN_CTLDATA& window) {
    return std::ranges::any_of(FN_CollectWindows(window.context, window.hwnd), [&](WsWindow owned) {
        return (ws_is_descendant(owned, window.hwnd) || uis_dock_get_manager(owned) == window.hwnd) &&
               refuses(owned);
    });
}

// A response window that ends without having been closed gives no answer, and whoever has opened it must not
// take the parameter that he gave it for one. Its close event can still give an answer.
void withdraw_parameter(FN_CTLDATA& window) {
    if (FN_WindowInfo(window)->kind == Response)
        FN_MessageClearParms(window.context);
}

// --- Telling -----------------------------------------------------------------------------------------------

// Only a top-level window takes what it owns with it when it is destroyed.
void close_owned_windows(FN_CTLDATA& owner) {
    const bool is_child = ws_style(owner.hwnd) & WS_CHILD;
    for (const WsWindow owned : FN_CollectWindows(owner.context, owner.hwnd)) {
        FN_WindowClosing(owned);
        if (is_child && !(ws_style(owned) & WS_CHILD))
            ws_destroy_window(owned);
    }
}

// --- Freeing -----------------------------------------------------------------------------------------------

void dispatch_waiting(WsWindow window, uint32_t number) {
    for (WsMessage message; window && ws_peek(&message, WsPeek::Remove, {window, number, number});)
        ws_dispatch(message);
}

template <class Member>
bool another_window_has(FN_CTLDATA& window, Member FN_WNDINFO::*member) {
    return std::ranges::any_of(FN_CollectWindows(window.context), [&](WsWindow each) {
        const FN_WNDINFO* other = FN_ActObjWindowInfo(each);
        return each != window.hwnd && other && other->*member == FN_WindowInfo(window)->*member;
    });
}

// The frame goes on showing a sheet's menu when it has none to show instead.
void take_menu_from_frame(WsMenu menu, FN_CTLDATA& frame) {
    FN_WNDINFO& info = *FN_WindowInfo(frame);
    if (ws_window_menu(frame.hwnd) == menu && !info.destroying)
        ws_set_window_menu(frame.hwnd, info.menu);
}

// Frames and sheets share menus and shortcuts, which end with the last window that has them. The bar that a
// window shows ends with that window by itself.
void free_menu(FN_CTLDATA& window) {
    const FN_CTLREF frame = FN_SheetFrame(window);
    const WsWindow shower = FN_WindowInfo(window)->is_sheet() ? window.owner : window.hwnd;
    dispatch_waiting(FN_FrameClient(shower), WM_MDISETMENU);
    dispatch_waiting(shower, FN_WM_DESTROY_MENU_BAR);
    dispatch_waiting(shower, FN_WM_DESTROY_MENU);

    FN_WNDINFO& info = *FN_WindowInfo(window);
    if (info.menu && !another_window_has(window, &FN_WNDINFO::menu)) {
        if (frame)
            take_menu_from_frame(info.menu, *frame);
        if (ws_window_menu(shower) != info.menu)
            ws_destroy_menu(info.menu);
    }
    if (info.accelerators && !another_window_has(window, &FN_WNDINFO::accelerators))
        ws_destroy_accelerators(info.accelerators);
    info.menu = info.window_list_menu = info.accelerators = 0;
}

} // namespace

bool FN_WindowCloseQuery(FN_CTLDATA& window, const WsMessage& message) {
    bool& is_asked = FN_WindowInfo(window)->in_close_query;
    const bool was_asked = std::exchange(is_asked, true);
    const bool script_refuses =
        counts(FN_WndFireMessageEvent(window, message, events::kxm_closequery).value_or(0));
    is_asked = was_asked;
    if (!window.alive())
        return false;
    return script_refuses || a_rowboard_refuses(window.hwnd) ||
           (window.alive() && a_child_window_refuses(window));
}

bool FN_WindowClose(FN_CTLDATA& window) {
    static const uint32_t document_closes = ws_register_message(u"OCM_ActiveXDocClose");
    const WsWindow handle = window.hwnd;
    if (!FN_RowboardOleDeactivate(window.context, handle) ||
        !FN_OleDeactivateInPlace(window.context, handle, WM_CLOSE))
        return false;
    FN_SendToDescendants(handle, {0, document_closes});
    if (refuses(handle))
        return false;
    if (const std::optional<WsAnimation> animation = FN_WindowAnimation(window, FN_ANIMATION::Close))
        ws_animate_window(handle, *animation);
    FN_WindowClosing(handle);
    return true;
}

void FN_WindowClosing(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    FN_WNDINFO* info = ctl ? FN_WindowInfo(*ctl) : nullptr;
    if (!info || std::exchange(info->destroying, true))
        return;
    FN_CtlTriggerEvent(*ctl, events::kxm_close);
    if (ctl->alive())
        close_owned_windows(*ctl);
    if (!ctl->alive())
        return;

    ws_destroy_window(std::exchange(info->tooltip, 0));
    FN_DdeTerminateAll(*ctl);
    if (info->kind == Response)
        FN_EnableOtherWindows(ctl->context, window, true);
    // A popup that closes by a timer takes the keys from nobody who works in another window.
    if (ws_active_window() == window && ws_can_focus(ws_owner(window)))
        ws_bring_to_top(ws_owner(window));
    if (info->kind == Child)
        FN_RefocusActiveWindow(*ctl);
    FN_OleDeactivateInPlace(ctl->context, window);
}

// A control's window stays until that of its parent goes, since one of its events may be running.
static void hide_for_good(FN_CTLDATA& ctl) {
    if (!(ws_style(ctl.hwnd) & WS_VISIBLE))
        return;
    ctl.fields().set_flag(fields::graphicobject::visible, false);
    FN_FieldUpdate(ctl.context, ctl.instance.get(), fields::graphicobject::visible, 0);
}

// Where a control's window has gone already, it has had its destructor event too. A DataStore gets it from
// its class's destroy script.
static void end_control(FN_CTLDATA& ctl) {
    if (!ws_is_window(ctl.hwnd) || ctl.is(classes::datastore))
        return;
    if (ctl.closeOpened) {
        ctl.closeOpened(ctl);
        return;
    }
    FN_FireEventTree(ctl.hwnd, events::kxm_destructor);
    if (ctl.alive())
        hide_for_good(ctl);
}

// Nobody could use the window any more, nor find it. It isn't asked, since nothing can keep the object.
void FN_ObjectEnds(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    if (!ctl)
        return;
    const FN_WNDINFO* info = FN_WindowInfo(*ctl);
    if (!info)
        return end_control(*ctl);
    if (info->destroying)
        return;
    withdraw_parameter(*ctl);
    FN_WindowClosing(ctl->hwnd);
    if (ctl->alive())
        FN_WndProc(ctl->hwnd, WM_CLOSE, 0, 0);
}

static void tell_of_end(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return;
    const std::vector<WsWindow> owned = FN_CollectWindows(ctl->context, window);
    if (!FN_WindowInfo(*ctl)->destroying) { // It hasn't heard of its end yet.
        withdraw_parameter(*ctl);
        FN_CtlTriggerEvent(*ctl, events::kxm_close);
    }
    std::ranges::for_each(owned, tell_of_end);
}

// All top-level windows get the message, and what a window owns hears of the end through it.
void FN_WindowEndSession(FN_CTLDATA& window) {
    const UnstoppedScope unstopped(window.context); // The end may have stopped the scripts.
    if (!FN_ActObjFromHwnd(window.owner))
        tell_of_end(window.hwnd);
}

bool FN_WindowOnNcDestroy(FN_CTLDATA& window) {
    COB_THIS* ctx = window.context;
    FN_TASKINFO& task = *ctx->taskinfo;
    const WsWindow handle = window.hwnd;
    const FN_WNDINFO last_state = *FN_WindowInfo(window);
    if (last_state.kind == Response && !last_state.destroying) // It has been destroyed from outside.
        FN_EnableOtherWindows(ctx, handle, true);
    free_menu(window);
    FN_ToolBarDetach(window);
    FN_WindowInfo(window)->destroying = true;
    if (!task.restart)
        ob_destroy_obinst(ctx, window.instance.get());
    free_menu(window); // The scripts that have just run may have given it another.

    const bool was_last = FN_WindowRelease(ctx, handle);
    const bool ends_its_loop = last_state.kind == Response;
    if (task.loop_nesting && last_state.open_complete && (was_last || ends_its_loop)) {
        task.pending_exits += ends_its_loop;
        task.exit_loop |= was_last;
        ws_post(0, WM_NULL);
    }
    return was_last;
}

bool FN_WindowRelease(COB_THIS* ctx, WsWindow window) {
    FN_MenuReleaseWindowItems(ctx, window);
    for (const FN_CTLREF& ctl : FN_ActObjListOwned(ctx, window)) {
        if (ctl->closeOpened && ctl->instance)
            ob_destroy_obinst(ctx, ctl->instance.get());
        FN_CtlRelease(ctl);
    }
    if (const FN_CTLREF own = FN_ActObjFindByHwnd(ctx, window))
        FN_CtlRelease(own);
    return !FN_ActObjCountWindows(ctx);
}

// --- All of them -------------------------------------------------------------------------------------------

void FN_CloseAllWindows(COB_THIS* ctx, bool silently) {
    uint32_t running = 0;
    ctx->stop.compare_exchange_strong(running, 1); // Scripts that were cut off stay so.
    if (FN_TASKINFO* task = ctx->taskinfo) {
        task->running &= !silently;
        task->suspended = silently;
    }
    const FN_CTLLIST windows = FN_ActObjListClass(ctx, classes::window);
    for (const FN_CTLREF& ctl : windows | std::views::reverse) {
        FN_WindowInfo(*ctl)->open_complete = true;
        ws_post(ctl->hwnd, WM_CLOSE);
    }
}

void FN_DestroyAllWindows(COB_THIS* ctx) {
    if (!ctx->taskinfo)
        return;
    const bool was_suspended = std::exchange(ctx->taskinfo->suspended, true);
    const std::vector<WsWindow> windows = FN_CollectWindows(ctx);
    for (const WsWindow window : windows | std::views::reverse)
        ws_destroy_window(window);
    for (const FN_CTLREF& ctl : FN_ActObjList(ctx)) {
        ws_destroy_window(ctl->hwnd);
        FN_CtlRelease(ctl);
    }
    ctx->taskinfo->suspended = was_suspended;
}
