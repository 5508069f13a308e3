// What bar windows call to open drop-downs and their context menu, and to serve their tips.
#pragma once

#include "host/toolbars/fntool.h"

// A record without a session opens nothing itself, and sends this WM_NOTIFY with FN_TOOLCODE::DropDown.
struct FN_TOOL_DROP_NOTIFY {
    WsNotify head;
    WsWindow set_id;
    uint16_t group;
    uint16_t item;
    WsRect item_rect; // on the screen
    FN_TOOLSIDE side;
};

void FN_ToolItemDropDown(fn_toolbar& record, const FN_TOOLGROUPREF& group, const FN_TOOLITEMREF& item);
void FN_ToolBarCloseDropDown(fn_toolbar& record); // only while it has the focus
bool FN_ToolBarUserControl(const fn_toolbar& record);

void FN_ToolBarForward(const WsMessage& message); // from a bar window to the record's `notify`

// A tool's id is its item's `serial`, or the window of a control that shows itself.
void FN_ToolBarTipNotify(WsWindow bar, const WsNotify& notification);

// For WM_RBUTTONDOWN. The group is the one in whose zone the pointer is, or 0.
void FN_ToolBarContextMenu(fn_toolbar& record, const WsMessage& press, uint16_t group);
void FN_ToolBarMenuCommand(WsWindow bar, uint16_t command);
void FN_ToolBarMenuSelect(WsWindow bar, uint16_t highlighted);
