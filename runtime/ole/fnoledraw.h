// Both OLE controls, as the owner-draw dispatch calls them.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

void FN_OleControlCreate(FN_CTLDATA& ctl);
void FN_OleControlShow(FN_CTLDATA& ctl, const WsDrawItem& item);

// It frees the binary state too.
void FN_OleControlDestroy(FN_CTLDATA& ctl);
