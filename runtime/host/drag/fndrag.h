// Drag and drop between the controls and windows of a session. The source holds the capture, and its
// procedure passes the mouse on to here. Whatever is under the pointer hears of entering, moving, leaving and
// the drop.
#pragma once

#include "host/descriptors/fnctldata.h"

// While the control is being dragged, the cursor becomes its drag icon.
void FN_DragIconChanged(FN_CTLDATA& ctl);

// Ends a drag without any event. False when there is none.
bool FN_DragAbort(COB_THIS* ctx);

// --- For the procedures of controls. Points are in the control's client area. -----------------------------

bool FN_CtlDragAuto(const FN_CTLDATA& ctl);             // A press on it begins a drag, or one is under way.
bool FN_DragBegin(FN_CTLDATA& ctl, WsPoint point);      // False while another is under way.
bool FN_DragMove(const FN_CTLDATA& ctl, WsPoint point); // True when the move was a drag's.
bool FN_DragEnd(COB_THIS* ctx);                         // It drops; false when there is nothing to drop.
void FN_DragCheckCapture(COB_THIS* ctx);

// --- For the events. Both hold until that of the drop has returned. ----------------------------------------

FN_CTLREF FN_DragSource(COB_THIS* ctx);   // The control that is being dragged, or null.
WsPoint FN_DragStartPoint(COB_THIS* ctx); // on the screen
