// Ink edits and Ink pictures, as the owner-draw dispatch, the procedures and the updaters call them.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

// Gives the control's window its component, and the component all settings. The component outlives a
// window that is made anew.
void FN_InkInit(FN_CTLDATA& ctl);

// False while the control has no component with a window.
bool FN_InkDraw(FN_CTLDATA& ctl, const WsDrawItem& item);

void FN_InkResize(FN_CTLDATA& ctl);

// Hands one field, as the descriptor has it, to the component.
void FN_InkApplyField(FN_CTLDATA& ctl, uint32_t field);
