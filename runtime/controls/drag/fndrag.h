// Drag and drop between controls.
#pragma once

#include "host/descriptors/fnctldata.h"

// Removes all that shows of a drag under way. False when there is none.
bool FN_DragCleanup(WsWindow window);

// While a drag is under way, its cursor becomes the control's drag icon.
void FN_DragIconChanged(FN_CTLDATA& ctl);

// --- For the procedures of controls. Points are in the control's client area. -----------------------------

bool FN_CtlDragAuto(const FN_CTLDATA& ctl); // A press on it begins a drag, or one is under way.
void FN_DragBegin(const FN_CTLDATA& ctl, WsPoint point);
bool FN_DragMove(const FN_CTLDATA& ctl, WsPoint point); // True when the move was a drag's.
void FN_DragEnd(const FN_CTLDATA& ctl);
void FN_DragAbort(const FN_CTLDATA& ctl);
void FN_DragCheckCapture(const FN_CTLDATA& ctl);

FN_CTLREF FN_DragSource(COB_THIS* ctx); // The control that is being dragged, or null.
