// Ink edits and Ink pictures, as the owner-draw dispatch calls them.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

void FN_InkInit(FN_CTLDATA& ctl);

// False while the control has no host with a window.
bool FN_InkDraw(FN_CTLDATA& ctl, const WsDrawItem& item);
