// What is seen of windows and controls, and which of them has the focus.
#include "controls/drawn/fndrawobj.h"
#include "controls/drawn/fnpicture.h"
#include "controls/tabs/fntab.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnunits.h"
#include "host/menus/fnmenu.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnolesettings.h"
#include "uis/uis_dock.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// --- Showing and hiding ------------------------------------------------------------------------------------

uint32_t show_command(const FN_CTLDATA& ctl) {
    // Only windows carry a windowstate, so other controls get the plain command. A window whose
    // field says minimized or maximized is shown in that state again.
    if (!ctl.is(classes::window))
        return SW_SHOW;
    switch (ctl.fields().choice<enums::windowstate>(fields::window::windowstate)) {
    case enums::windowstate::minimized: return SW_SHOWMINIMIZED;
    case enums::windowstate::maximized: return SW_SHOWMAXIMIZED;
    default: return SW_SHOW;
    }
}

// Keeps the visible field and what is on the screen in step. The field is written before anything
// is shown or hidden, for tab pages as well as for controls with windows of their own.
void show_window(FN_CTLDATA& ctl, bool visible) {
    const uint32_t command = visible ? show_command(ctl) : SW_HIDE;
    ctl.fields().set_flag(fields::graphicobject::visible, visible);
    if (visible)
        FN_CtlComeForward(ctl);
    // A tab page gets no show command of its own: the tab is told which field has changed, and the
    // command worked out above stays unused.
    if (ctl.state<FN_USER_OBJECT_STATE>().is_tab_page) {
        FN_TabUpdatePage(ctl, fields::graphicobject::visible);
    } else {
        ws_show_window(ctl.hwnd, command);
        FN_CtlRedrawNotify(ctl.hwnd);
    }
}

bool show_or_hide(COB_THIS* ctx, OB_OBJECT* object, bool visible) {
    // An instance without a control behind it is treated as a menu.
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, object);
    if (!ctl)
        return FN_MenuShowOrHide(ctx, object, visible);
    // Both kinds are refused before the visible field is touched, so it keeps its value.
    if (FN_IsOfKind(ctl->hwnd, FN_WNDKIND::Sheet) ||
        (ctl->is(classes::olecustomcontrol) && KXROI_ControlGetInvisibleAtRuntime(*ctl)))
        return false;
    if (!FN_IsDrawObject(*ctl))
        show_window(*ctl, visible);
    else if (visible)
        FN_DrawObjShow(*ctl, true);
    else
        FN_DrawObjHide(*ctl, true);
    return true;
}

int16_t set_redraw(FN_CTLDATA& ctl, bool on) {
    if (!(ws_style(ctl.hwnd) & WS_VISIBLE))
        return -1;
    ctl.send(WM_SETREDRAW, on);
    // With drawing off, changes leave the screen stale. Turning it on therefore invalidates the
    // control with its frame and children, and RDW_UPDATENOW has them painted before the call
    // returns.
    if (on)
        ws_redraw_window(ctl.hwnd, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN | RDW_UPDATENOW | RDW_FRAME);
    return 1;
}

// --- The focus ---------------------------------------------------------------------------------------------

// Nobody types into a sheet that lies behind another one: it comes to the front with its control.
void bring_sheet_forward(WsWindow window, const FN_CTLDATA& ctl) {
    const FN_CTLREF sheet = FN_ActObjFromHwnd(window);
    const FN_CTLREF frame = sheet ? FN_SheetFrame(*sheet) : nullptr;
    // Nothing to do for a window that is no sheet of a frame, or for the sheet that is active
    // already.
    if (!frame || FN_ActiveSheet(frame->hwnd) == window)
        return;
    // The control is remembered before the sheet is activated, because the message is handled in
    // full before ws_send returns.
    FN_SetRememberedControl(ctl.hwnd);
    ws_send(ws_parent(window), WM_MDIACTIVATE, window);
}

// A window that isn't shown yet, or that a dialog keeps disabled, gives the control the focus later.
int16_t set_focus(FN_CTLDATA& ctl) {
    // A window stands for itself, any other control for the window that owns it. Only the latter
    // can be put off until its window can take the focus.
    const WsWindow window = ctl.is(classes::window) ? ctl.hwnd : ctl.owner;
    if (window != ctl.hwnd && !ws_can_focus(window))
        FN_SetRememberedControl(ctl.hwnd);
    else if (FN_IsOfKind(ctl.hwnd, FN_WNDKIND::DockableSheet))
        uis_dock_set_focus(ctl.hwnd);
    else {
        bring_sheet_forward(window, ctl);
        if (!ctl.alive()) // The sheet can have closed itself, and others have the focus now.
            return FN_FAILED;
        ws_set_focus(ctl.hwnd);
    }
    // The focus may have landed in a part of the control, which counts as success. So does an
    // invisible window: its control is only remembered, and the focus is not there yet.
    return fn_status(ws_focus_is_within(ctl.hwnd) || !ws_is_visible(window));
}

// The focus may lie in a part of a control.
std::optional<FnObject<classes::graphicobject>> focused_object(COB_THIS* ctx) {
    // Climbs from the focused window through its parents and stops at the first one that is a
    // control in this context.
    for (WsWindow window = ws_focus(); window; window = ws_parent(window)) {
        if (const FN_CTLREF ctl = FN_ActObjFindByHwnd(ctx, window))
            return {{ctl->instance.get()}};
    }
    return std::nullopt;
}

// A sheet lies in the frame's client area, which is a control.
FnObject<classes::window> parent_window(FN_CTLDATA& window) {
    const FN_CTLREF parent = FN_WindowInfo(window)->is_sheet()
                                 ? FN_SheetFrame(window)
                                 : FN_ActObjFindByHwnd(window.context, ws_parent(window.hwnd));
    return {parent ? parent->instance.get() : nullptr};
}

// --- Pictures ----------------------------------------------------------------------------------------------

// It leaves an image of the control on its parent, until that is painted again.
int16_t draw(FN_CTLDATA& ctl, int16_t x, int16_t y) {
    // The units become pixels in the parent's client area, since the device context below is the
    // parent's and not the control's.
    const WsPoint place = {fn_pixels_across(x), fn_pixels_down(y)};
    const WsOwned dc = ws_client_dc(ws_parent(ctl.hwnd));
    FN_OwnerDraw(ctl, {.dc = dc, .rect = WsRect::at(place, ws_client_rect(ctl.hwnd).size())});
    return 1;
}

int16_t set_picture(FN_CTLDATA& ctl, FnBytes bytes) {
    // With original_size an empty size is passed and the control later takes the size of the
    // image. Otherwise the image is made for the control's present client area.
    const bool original_size = ctl.data<FN_PICTURE_DATA>().original_size;
    std::optional<WsPicture> image =
        WsPicture::for_screen(ws_bytes_of(bytes), original_size ? WsSize{} : ws_client_rect(ctl.hwnd).size());
    // Bytes that give no picture leave the old image in place.
    if (!image)
        return -1;
    // Read now, because the image is moved into the control's state before the size is needed.
    const WsSize size = image->size();
    FN_OwnerFree(ctl);
    ctl.state<FN_PICTURE_STATE>().image = std::move(image);
    // Only the size changes: the two flags make the call ignore the position and WS_TO_TOP.
    if (original_size)
        ws_set_window_pos(ctl.hwnd, WS_TO_TOP, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER);
    ws_invalidate(ctl.hwnd, WsErase::No);
    FN_CtlRedrawNotify(ctl.hwnd);
    return 1;
}

} // namespace

uint32_t fnShow(COB_THIS* ctx, uint32_t) {
    // Takes any instance and not just a control, because show_or_hide also serves menus.
    return fn_call(ctx, [ctx](FnThis self) { return fn_status(show_or_hide(ctx, self.instance, true)); });
}

uint32_t fnHide(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [ctx](FnThis self) { return fn_status(show_or_hide(ctx, self.instance, false)); });
}

uint32_t fnSetRedraw(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_redraw);
}

uint32_t fnSetMicroHelp(COB_THIS* ctx, uint32_t) {
    return fn_call_control(
        ctx, [](FN_CTLDATA& window, FnText text) { return fn_status(FN_SetMicroHelp(window.hwnd, text)); });
}

uint32_t fnSetFocus(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_focus);
}

uint32_t fnGetFocus(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, focused_object);
}

uint32_t fnParentWindow(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, parent_window);
}

uint32_t fnDraw(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, draw);
}

uint32_t fnSetPicture(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_picture);
}
