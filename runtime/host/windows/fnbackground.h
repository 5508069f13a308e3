// What windows and user objects paint behind their controls, and the pointer over it.
#pragma once

#include "host/descriptors/fnctldata.h"

// Both are false when there is no brush to erase with. The second gives a simple drop-down its parent's.
KX_API bool FN_WndEraseBkgnd(FN_CTLDATA& ctl, WsDc dc);
bool FN_CtlEraseBkgnd(WsWindow window, WsDc dc);

void FN_PaintIconic(WsWindow window, WsDc dc);

// The answer to WM_SETCURSOR; false leaves it to default processing.
bool FN_WindowSetCursor(WsWindow window, intptr_t lparam);

// Draws the container's drawing objects. Its painting ends with that.
void FN_PaintDrawObjects(WsWindow container, WsDc dc);

// The answer to FN_WM_PAINT_BACKGROUND: draws what lies behind a control into a DC that counts from the
// control's client area.
void FN_PaintBehindControl(WsWindow container, WsWindow control, WsDc dc);

// True when anything behind the control can be seen through it, and so must be painted again after a change.
bool FN_ShowsBackdrop(const FN_CTLDATA& ctl);

// Paints such a control again, and what shows the same through it. Others stay as they are.
void FN_RefreshBackdrop(FN_CTLDATA& ctl);

// The answer to FN_WM_REDRAWN: tells the controls that lie over that one. It never reaches downwards, which
// is why the repainting comes to an end.
void FN_RefreshControlsAbove(WsWindow container, WsWindow control);
