/*
 * Routes a control's loading, freeing and drawing to the routines that FN_ClassOf finds for its
 * class, and does nothing for a moment whose routine is null. The window functions turn a
 * container's message into its control, by handle or by child id, and pass on drawing or claim the
 * message. Tips are kept in the tooltip window of the control's frame.
 */
#include "controls/drawn/fnowner.h"

#include "controls/menus/fnmenu.h"
#include "host/descriptors/fnctlclass.h"
#include "host/run/fnsession.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/draw/ws_dc.h"
#include "ws/ws_menu.h"
#include "ws/ws_position.h"

using namespace classes;

namespace {

bool is_picture_list(const FN_CTLREF& ctl) {
    return ctl && ctl->is(picturelistbox, dropdownpicturelistbox);
}

} // namespace

void FN_OwnerInit(FN_CTLDATA& ctl) {
    if (const auto load = FN_ClassOf(ctl).load)
        load(ctl);
}

void FN_OwnerFree(FN_CTLDATA& ctl) {
    if (const auto unload = FN_ClassOf(ctl).unload)
        unload(ctl);
}

// FN_DrawPicture, for one, narrows the clip region and selects a pen, so the DC is saved before a
// painter runs.
bool FN_OwnerDraw(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const auto draw = FN_ClassOf(ctl).draw;
    const WsSavedDc saved(item.dc);
    return draw && draw(ctl, item);
}

void FN_OwnerResize(FN_CTLDATA& ctl) {
    FN_OwnerInit(ctl);
}

bool FN_WindowDrawItem(WsWindow window, const WsDrawItem& item) {
    if (item.type == ODT_MENU)
        return (!item.control_id || ws_is_menu(item.source)) && FN_MenuDrawItem(window, item);
    // Menus are dealt with above because their source is a menu handle, not a window that could be
    // looked up.
    const FN_CTLREF ctl = FN_ActObjFromHwnd(item.source);
    return ctl && FN_OwnerDraw(*ctl, item);
}

bool FN_WindowMeasureItem(WsWindow window, WsMeasureItem& item) {
    if (item.type == ODT_MENU)
        return FN_MenuMeasureItem(window, item);
    // WM_MEASUREITEM brings no window handle, so the control is found by its id. Nothing is
    // written to the item.
    return is_picture_list(FN_ActObjFromHwnd(ws_child_by_id(window, item.control_id)));
}

bool FN_WindowDeleteItem(WsWindow, const WsDeleteItem& item) {
    return is_picture_list(FN_ActObjFromHwnd(item.source));
}

void FN_CtlSetTip(FN_CTLDATA& ctl, const std::u16string& text) {
    if (!FN_RtActive(ctl.context))
        return;
    const WsWindow frame = FN_FindFrameWindow(ctl.hwnd);
    // The component of an Ink picture covers it.
    const WsWindow touched = ctl.is(inkpicture) ? ws_first_child(ctl.hwnd) : ctl.hwnd;
    // TTF_IDISHWND makes the touched window the tool's id, so updating and deleting need the same
    // frame and window as adding.
    const WsToolInfo tool = {TTF_IDISHWND | TTF_SUBCLASS, frame, touched, ws_client_rect(ctl.hwnd),
                             text.c_str()};
    if (text.empty()) {
        if (const FN_WNDINFO* info = FN_ActObjWindowInfo(frame))
            ws_send(info->tooltip, TTM_DELTOOL, 0, ws_address(&tool));
        return;
    }
    const WsWindow tips = FN_GetTooltipWindow(frame);
    if (!ws_send(tips, TTM_UPDATETIPTEXT, 0, ws_address(&tool))) // It changes a tip that is being shown, too.
        ws_send(tips, TTM_ADDTOOL, 0, ws_address(&tool));
}
