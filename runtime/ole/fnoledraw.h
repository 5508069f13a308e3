// Both OLE controls, as the owner-draw dispatch calls them.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_records.h"

void FN_OleControlCreate(FN_CTLDATA& ctl);
void FN_OleControlShow(FN_CTLDATA& ctl, const WsDrawItem& item);

// The control is to get a new window, in which FN_OleControlCreate finds its object again.
void FN_OleControlLeaveWindow(FN_CTLDATA& ctl);

void FN_OleControlDestroy(FN_CTLDATA& ctl);
