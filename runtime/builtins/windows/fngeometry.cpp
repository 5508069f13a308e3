// Where windows and controls are, and how large. Scripts give and get layout units.
#include "controls/drawn/fndrawobj.h"
#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnunits.h"
#include "host/events/fnstore.h"
#include "host/toolbars/fntoolbar.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnolesettings.h"
#include "uis/uis_dock.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

bool is_docking_client(const FN_CTLDATA& ctl) {
    return ctl.is(classes::mdiclient) && FN_IsOfKind(ws_parent(ctl.hwnd), FN_WNDKIND::DockingFrame);
}

// --- Place and size ----------------------------------------------------------------------------------------

int16_t move(FN_CTLDATA& ctl, int16_t x, int16_t y) {
    const WsPoint place = {fn_pixels_across(x), fn_pixels_down(y)};
    if (FN_IsDrawObject(ctl)) {
        FN_DrawObjMove(ctl, place, true);
    } else if (is_docking_client(ctl)) {
        uis_dock_move(ws_parent(ctl.hwnd), place);
    } else if (ws_is_maximized(ctl.hwnd)) {
        return -1;
    } else if (ws_is_minimized(ctl.hwnd)) { // It will come back there.
        ws_set_normal_rect(ctl.hwnd, WsRect::at(place, ws_normal_rect(ctl.hwnd).size()));
        FN_CtlStorePixels(ctl, fields::window::x, place.x, place.y);
    } else {
        ws_set_window_pos(ctl.hwnd, WS_TO_TOP, WsRect::at(place, {}),
                          SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    }
    return 1;
}

void fit_contents(FN_CTLDATA& ctl) {
    if (ctl.is(classes::picture, classes::picturehyperlink, classes::picturebutton, classes::animation))
        FN_OwnerInit(ctl);
    else if (ctl.is(classes::olecustomcontrol))
        KXROI_ControlSetResizeFlag(ctl, true);
}

void resize_window(FN_CTLDATA& ctl, WsSize size) {
    const WsWindow parent = ws_parent(ctl.hwnd);
    const bool repainted = FN_IsOfKind(parent, FN_WNDKIND::DockableSheet) && uis_dock_resize_child(parent);
    ws_set_window_pos(ctl.hwnd, WS_TO_TOP, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    if (!ctl.alive() || ctl.is(classes::window))
        return;
    fit_contents(ctl);
    ws_invalidate(ctl.hwnd);
    if (!repainted)
        FN_CtlRedrawNotify(ctl.hwnd);
}

int16_t resize(FN_CTLDATA& ctl, int16_t width, int16_t height) {
    if (FN_IsDropDown(ctl)) { // Its window is only as high as its field, and can't tell the size afterwards.
        ctl.fields().set_integer(fields::dropdownlistbox::width, width);
        ctl.fields().set_integer(fields::dropdownlistbox::height, height);
    }
    const WsSize size = {fn_pixels_across(width), fn_pixels_down(height)};
    if (FN_IsDrawObject(ctl))
        FN_DrawObjResize(ctl, size, true);
    else if (is_docking_client(ctl))
        uis_dock_resize(ws_parent(ctl.hwnd), size);
    else if (ws_is_maximized(ctl.hwnd) || ws_is_minimized(ctl.hwnd))
        return -1;
    else if (ws_window_rect(ctl.hwnd).size() != size)
        resize_window(ctl, size);
    return 1;
}

// --- Rank --------------------------------------------------------------------------------------------------

bool may_be_topmost(FN_CTLDATA& ctl) {
    const FN_WNDINFO* info = FN_WindowInfo(ctl);
    return info && info->kind != FN_WNDKIND::Child && info->kind != FN_WNDKIND::Sheet;
}

int16_t set_position(FN_CTLDATA& ctl, enums::setpostype position, std::optional<OB_OBJECT*> other) {
    const FN_CTLREF sibling = FN_ActObjFromInstance(ctl.context, other.value_or(nullptr));
    switch (position) {
    case enums::setpostype::totop: return fn_status(FN_CtlRank(ctl, WS_TO_TOP));
    case enums::setpostype::tobottom: return fn_status(FN_CtlRank(ctl, WS_TO_BOTTOM));
    case enums::setpostype::behind:
        return fn_status(sibling && sibling->hwnd && FN_CtlRank(ctl, sibling->hwnd));
    case enums::setpostype::topmost: return fn_status(may_be_topmost(ctl) && FN_CtlRank(ctl, WS_TO_TOPMOST));
    case enums::setpostype::notopmost:
        return fn_status(may_be_topmost(ctl) && FN_CtlRank(ctl, WS_TO_NOT_TOPMOST));
    }
    return -1;
}

// --- Questions ---------------------------------------------------------------------------------------------

// In a mirrored window it counts from the right edge, as all its coordinates do.
WsPoint pointer_in(const FN_CTLDATA& ctl) {
    return ws_screen_to_client(ctl.hwnd, ws_pointer_position());
}

// What a frame's toolbars leave of its client area. Any other window's client area is given on the screen.
WsRect workspace(const FN_CTLDATA& window) {
    const WsRect client = ws_client_rect(window.hwnd);
    if (!FN_ToolBarIsFrameBar(window))
        return WsRect::at(ws_client_to_screen(window.hwnd, {}), client.size());
    const WsRect bars = FN_ToolBarDockThickness(window);
    return {bars.left, bars.top, client.right - bars.right, client.bottom - bars.bottom};
}

} // namespace

uint32_t fnMove(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, move);
}

uint32_t fnResize(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, resize);
}

uint32_t fnSetPosition(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_position);
}

uint32_t fnPointerX(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) { return fn_units_across(pointer_in(ctl).x); });
}

uint32_t fnPointerY(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) { return fn_units_down(pointer_in(ctl).y); });
}

uint32_t fnWorkSpaceX(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& window) { return fn_units_across(workspace(window).left); });
}

uint32_t fnWorkSpaceY(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& window) { return fn_units_down(workspace(window).top); });
}

uint32_t fnWorkSpaceWidth(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx,
                           [](FN_CTLDATA& window) { return fn_units_across(workspace(window).width()); });
}

uint32_t fnWorkSpaceHeight(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& window) { return fn_units_down(workspace(window).height()); });
}
