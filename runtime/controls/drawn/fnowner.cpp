#include "controls/drawn/fnowner.h"

#include "controls/drawn/fnanimation.h"
#include "controls/drawn/fnpainters.h"
#include "controls/drawn/fnpicture.h"
#include "controls/menus/fnmenu.h"
#include "host/creation/fncontrol.h"
#include "host/run/fnsession.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "ole/fnink.h"
#include "ole/fnoledraw.h"
#include "rowboard/fngraph.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/ws_menu.h"
#include "ws/ws_position.h"

using namespace classes;

namespace {

bool is_picture_list(const FN_CTLREF& ctl) {
    return ctl && ctl->is(picturelistbox, dropdownpicturelistbox);
}

} // namespace

// clang-format off
void FN_OwnerInit(FN_CTLDATA& ctl) {
    switch (ctl.classId) {
    case graph: return FN_GraphCreate(ctl);
    case olecontrol: case olecustomcontrol: return FN_OleControlCreate(ctl);
    case picture: case picturehyperlink: case picturebutton: return FN_PictureLoad(ctl);
    case animation: return FN_AnimationInit(ctl);
    case inkedit: case inkpicture: return FN_InkInit(ctl);
    }
}

void FN_OwnerFree(FN_CTLDATA& ctl) {
    switch (ctl.classId) {
    case graph: return FN_GraphDestroy(ctl);
    case olecontrol: case olecustomcontrol: return FN_OleControlDestroy(ctl);
    case picture: case picturehyperlink: case picturebutton: return FN_PictureFree(ctl);
    case animation: return FN_AnimationRelease(ctl);
    }
}

bool FN_OwnerDraw(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const bool looks_alike_when_pressed =
        ctl.is(graph, olecontrol, olecustomcontrol, picture, picturehyperlink, statictext, statichyperlink);
    if (looks_alike_when_pressed && item.action & ODA_SELECT)
        return false;
    const WsSavedDc saved(item.dc);
    switch (ctl.classId) {
    case graph: FN_GraphDraw(ctl, item); break;
    case olecontrol: case olecustomcontrol: FN_OleControlShow(ctl, item); break;
    case picture: case picturehyperlink: FN_DrawPicture(ctl, item); break;
    case commandbutton: case picturebutton: FN_DrawButton(ctl, item); break;
    case statictext: case statichyperlink: FN_DrawStaticText(ctl, item); break;
    case picturelistbox: case dropdownpicturelistbox: FN_DrawListItem(ctl, item); break;
    case animation: break;
    case inkedit: case inkpicture: return FN_InkDraw(ctl, item);
    default:
        if (!ctl.is(userobject) || !FN_IsNativeUserObject(ctl))
            return false;
        ctl.send(WM_DRAWITEM, 0, &item);
    }
    return true;
}
// clang-format on

void FN_OwnerResize(FN_CTLDATA& ctl) {
    FN_OwnerInit(ctl);
}

bool FN_WindowDrawItem(WsWindow window, const WsDrawItem& item) {
    if (item.type == ODT_MENU)
        return (!item.control_id || ws_is_menu(item.source)) && FN_MenuDrawItem(window, item);
    const FN_CTLREF ctl = FN_ActObjFromHwnd(item.source);
    return ctl && FN_OwnerDraw(*ctl, item);
}

bool FN_WindowMeasureItem(WsWindow window, WsMeasureItem& item) {
    if (item.type == ODT_MENU)
        return FN_MenuMeasureItem(window, item);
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
