// The controls that the engine draws itself, or that host another engine: each moment of their life goes to
// the routine of their class. Other classes are left alone.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

// Loads what the control shows, and again whenever that changes.
KX_API void FN_OwnerInit(FN_CTLDATA& ctl);
void FN_OwnerFree(FN_CTLDATA& ctl);

// Fits the image of a picture control to the size that the control now has.
void FN_OwnerResize(FN_CTLDATA& ctl);

// Draws the control, or one of its items, into the item's rectangle. False when it is not the engine's to
// draw.
KX_API bool FN_OwnerDraw(FN_CTLDATA& ctl, const WsDrawItem& item);

// The answers of a container to WM_DRAWITEM, WM_MEASUREITEM and WM_DELETEITEM, for controls and menus alike.
// False leaves the message to default processing.
bool FN_WindowDrawItem(WsWindow window, const WsDrawItem& item);
bool FN_WindowMeasureItem(WsWindow window, WsMeasureItem& item);
bool FN_WindowDeleteItem(WsWindow window, const WsDeleteItem& item);

// Gives the control a tip in the tooltip of its window, or changes its text. An empty text removes it.
void FN_CtlSetTip(FN_CTLDATA& ctl, const std::u16string& text);

// --- For the window procedures -----------------------------------------------------------------------------

// For WM_MOUSEMOVE and WM_MOUSELEAVE of a command or picture button. It asks for the latter by itself.
void FN_ButtonSetHot(FN_CTLDATA& ctl, bool hot);

// Adds the coloured border after default processing of WM_NCPAINT.
KX_API void FN_StaticTextNCPaint(FN_CTLDATA& ctl);
