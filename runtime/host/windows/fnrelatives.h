// The windows round a window: its frame, its sheets, its descendants and its tooltip.
#pragma once

#include "host/descriptors/fnwndinfo.h"

// The nearest window object above a window; 0 when there is none.
WsWindow FN_FindFrameWindow(WsWindow window);

// The descriptor of the nearest window that has one, from the given one upwards: a drop-down list's for its
// edit. Null when there is none.
FN_CTLREF FN_NearestControl(WsWindow window);

// The frame of a sheet of either kind; null for any other window.
FN_CTLREF FN_SheetFrame(FN_CTLDATA& sheet);

// Both give 0 for a window that is no frame.
WsWindow FN_FrameClient(WsWindow frame);
WsWindow FN_ActiveSheet(WsWindow frame);

// Children get the message after their own descendants. True when any of them answered other than 0.
bool FN_SendToDescendants(WsWindow window, const WsMessage& message);
void FN_SendToSheets(WsWindow client, const WsMessage& message);

// The tooltip of a window object, which its controls share. It is made on first use.
WsWindow FN_GetTooltipWindow(WsWindow window);

// Gives the control a tip there, or changes its text. An empty text removes it.
void FN_CtlSetTip(FN_CTLDATA& ctl, const std::u16string& text);
