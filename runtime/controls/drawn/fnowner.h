// The controls that the engine draws itself, or that host another engine. Other classes are left alone.
#pragma once

#include "host/descriptors/fnctldata.h"

// Loads what the control shows, and again whenever that changes.
void FN_OwnerInit(FN_CTLDATA& ctl);

void FN_OwnerFree(FN_CTLDATA& ctl);

// The answers of a container to WM_DRAWITEM, WM_MEASUREITEM and WM_DELETEITEM, for controls and menus alike.
// False leaves the message to default processing.
bool FN_WindowDrawItem(WsWindow window, const struct WsDrawItem& item);
bool FN_WindowMeasureItem(WsWindow window, struct WsMeasureItem& item);
bool FN_WindowDeleteItem(WsWindow window, const struct WsDeleteItem& item);
