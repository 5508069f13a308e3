// The window system of a process and of its sessions, as the object manager calls it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

struct OsModule;

uint32_t FN_DllAttach(OsModule* module);
uint32_t FN_DllDetach(OsModule* module);

// The session's window state, with the module of the application's executable (which may be null). It ends
// with the session at the latest.
void FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t flag);
void FN_Uninit(COB_THIS* ctx);
OsModule* FN_GetExeInstance(COB_THIS* ctx);
KX_API uint32_t FN_RtSuspended(COB_THIS* ctx); // 1: no events are fired
KX_API void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend);
// Stops the running scripts and closes the session's windows; with the flag, without their events.
KX_API void FN_RtTerminate(COB_THIS* ctx, uint32_t flag);

using FN_DISPATCH_HANDLER = uint32_t (*)(COB_THIS* ctx);
FN_DISPATCH_HANDLER ob_set_windows_dispatch_handler(COB_THIS* ctx, FN_DISPATCH_HANDLER handler);

// After a store through a packet: brings the new value into the live control of a system object.
int32_t FN_FieldUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
int32_t FN_FieldItemUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
