// What the files of this folder share: the toolbars of a window object.
#pragma once

#include "host/descriptors/fnwndinfo.h"
#include "host/toolbars/fntool.h"

// The records in which a window's menu is shown. A dockable sheet that has bars of its own has its frame's
// record first, and its own behind it.
std::vector<FN_TOOLBARREF> FN_ToolBarRecordsOf(FN_CTLDATA& window);

// One of the window's bars, by its slot. The group is null when there is none.
struct FN_WINDOW_BAR {
    FN_TOOLBARREF record;
    FN_TOOLGROUPREF group;
};
FN_WINDOW_BAR FN_ToolBarOfSlot(FN_CTLDATA& window, int32_t slot);

// Makes items of the window's menu items, and the groups that they need.
void FN_ToolBarGroupsFromMenu(fn_toolbar& record, FN_CTLDATA& window);
void FN_ToolBarDestroyEmptyGroups(fn_toolbar& record, WsWindow window);

// Making a group activates its set. This gives the bars back to the active sheet, and has them take its look.
void FN_ToolBarFollowActiveSheet(fn_toolbar& record);

// Brings the place of a first bar to the fields of all windows that share it. The second also fires
// `toolbarmoved`.
void FN_ToolBarStorePlacement(const fn_toolbar& record, const fn_toolgroup& group);
void FN_ToolBarNotifyPlacement(fn_toolbar& record, uint16_t id);

// The places of floating toolbars are in units.
WsRect FN_ToolBarGetFloatPos(const fn_toolgroup& group);
WsRect FN_ToolBarFloatRectOf(const FN_FIELDS& window);
WsRect FN_ToolBarToPixels(const WsRect& units);
void FN_ToolBarSetFloatPos(fn_toolbar& record, uint16_t id, const WsRect& units);
