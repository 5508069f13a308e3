// What counts as the user's activity, and so puts off the application's Idle event.
#pragma once

#include "host/descriptors/fnctldata.h"

// True for a mouse move at which the pointer has moved or a button is down. The first is the message pump's,
// and the second that of window procedures; each remembers a point of its own.
bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move);
bool FN_IsRealCtlMouseMove(COB_THIS* ctx, const WsMessage& move);

void FN_RecordActivityTime(COB_THIS* ctx);
