// The Idle event of an application: fired after each stretch without user input, once a script has asked for
// it. The message pump and the window procedures note the input.
#pragma once

#include "ws/ws_message.h"

struct COB_THIS;
struct FN_TASKINFO;

bool FN_StopIdleTimer(FN_TASKINFO& task); // false when there was none

void FN_RecordActivityTime(COB_THIS* ctx); // there was input

// True for a mouse move at which the pointer has moved or a button is down: no other is input. The first is
// the message pump's, and the second that of window procedures; each remembers a point of its own.
bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move);
bool FN_IsRealCtlMouseMove(COB_THIS* ctx, const WsMessage& move);
