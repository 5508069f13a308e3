/*
 * Finds the windows related to a given one by walking the window tree and by asking the window
 * information kept in descriptors. Frames and sheets are told apart by that information, so a
 * foreign window gives 0 or null. The tooltip code at the end builds on this: a control's tip
 * belongs to the window object above it, whose information holds the one tooltip window.
 */
#include "host/windows/fnrelatives.h"

#include "host/descriptors/fnactobj.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "uis/uis_dock.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

WsWindow FN_FindFrameWindow(WsWindow window) {
    // The search starts with the parent, so a window object gets the one above it and never
    // itself.
    do
        window = ws_parent(window);
    while (window && !ws_class_name(window).starts_with(u"FNWN"));
    return window;
}

FN_CTLREF FN_NearestControl(WsWindow window) {
    for (; window; window = ws_parent(window)) {
        if (FN_CTLREF ctl = FN_ActObjFromHwnd(window))
            return ctl;
    }
    return nullptr;
}

FN_CTLREF FN_SheetFrame(FN_CTLDATA& sheet) {
    const FN_WNDINFO* info = FN_WindowInfo(sheet);
    // The owner of a sheet is its frame, but other windows have owners as well, so the kind is
    // tested first.
    return info && info->is_sheet() ? FN_ActObjFromHwnd(sheet.owner) : nullptr;
}

WsWindow FN_FrameClient(WsWindow frame) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(frame);
    if (!info || !info->is_frame())
        return 0;
    return ws_child_by_id(frame, FN_MDI_CLIENT_ID);
}

WsWindow FN_ActiveSheet(WsWindow frame) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(frame);
    // The docking library keeps track of its own active sheet, so WM_MDIGETACTIVE is sent for
    // other frames only.
    if (info && info->kind == FN_WNDKIND::DockingFrame)
        return uis_dock_get_active(frame);
    return ws_send(FN_FrameClient(frame), WM_MDIGETACTIVE);
}

bool FN_SendToDescendants(WsWindow window, const WsMessage& message) {
    if (!window) // That would be the screen.
        return false;
    bool answered = false;
    for (const WsWindow child : ws_children(window)) {
        // The |= doesn't stop at the first answer, so each child is reached even after one has
        // answered.
        answered |= FN_SendToDescendants(child, message);
        answered |= ws_send(child, message.number, message.wparam, message.lparam) != 0;
    }
    return answered;
}

void FN_SendToSheets(WsWindow client, const WsMessage& message) {
    if (!client)
        return;
    for (const WsWindow sheet : ws_children(client))
        ws_send(sheet, message.number, message.wparam, message.lparam);
}

WsWindow FN_GetTooltipWindow(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    FN_WNDINFO* info = ctl ? FN_WindowInfo(*ctl) : nullptr;
    if (info && !info->tooltip) {
        info->tooltip = ws_create_window(
            {.class_name = WS_TOOLTIP_CLASS, .style = WS_POPUP | TTS_ALWAYSTIP, .parent = window});
        // A maximum width lets the tooltip break a text into lines. Without one, line breaks in
        // the text would have no effect.
        ws_send(info->tooltip, TTM_SETMAXTIPWIDTH, 0, ws_work_area(window).width());
    }
    return info ? info->tooltip : 0;
}

void FN_CtlSetTip(FN_CTLDATA& ctl, const std::u16string& text) {
    if (!FN_RtActive(ctl.context))
        return;
    const WsWindow frame = FN_FindFrameWindow(ctl.hwnd);
    // The component of an Ink picture covers it.
    const WsWindow touched = ctl.is(classes::inkpicture) ? ws_first_child(ctl.hwnd) : ctl.hwnd;
    // TTF_IDISHWND makes the frame and the touched window together the tool's identity, so the
    // same pair finds it again for a change or a removal. TTF_SUBCLASS lets the tooltip see the
    // mouse messages without their being relayed.
    const WsToolInfo tool = {TTF_IDISHWND | TTF_SUBCLASS, frame, touched, ws_client_rect(ctl.hwnd),
                             text.c_str()};
    if (text.empty()) {
        // The tooltip is read directly here, since FN_GetTooltipWindow would create one just to
        // remove a tip from it.
        if (const FN_WNDINFO* info = FN_ActObjWindowInfo(frame))
            ws_send(info->tooltip, TTM_DELTOOL, 0, ws_address(&tool));
        return;
    }
    const WsWindow tips = FN_GetTooltipWindow(frame);
    if (!ws_send(tips, TTM_UPDATETIPTEXT, 0, ws_address(&tool))) // It changes a tip that is being shown, too.
        ws_send(tips, TTM_ADDTOOL, 0, ws_address(&tool));
}
