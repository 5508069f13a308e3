// The graph control, as the owner-draw dispatch calls it. Without the row engine it is an empty window.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

void FN_GraphCreate(FN_CTLDATA& ctl);
void FN_GraphDraw(FN_CTLDATA& ctl, const WsDrawItem& item);
void FN_GraphDestroy(FN_CTLDATA& ctl);
