// Events and messages that wait for the running script to end. TriggerEvent, PostEvent and their kin for the
// pages of a tab are built here too.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"
#include "ws/ws_message.h"

// Sends the message from the request queue of the window's session. A window without an object gets a post.
bool FN_PostToWindowThread(WsWindow window, uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0);

// The answer to FN_WM_POSTED_EVENT: runs a posted call ahead of its turn, as rtRoutineExec. Anything but the
// address of a call that waits on this thread gives RT_FAILED.
KX_API uint32_t fnHandleTriggerEventMsg(intptr_t call);
