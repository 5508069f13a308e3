// The window system of a process and of its sessions, as the object manager calls it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

struct OsModule;

uint32_t FN_DllAttach(OsModule* module);
uint32_t FN_DllDetach(OsModule* module);
KX_API uint32_t FN_MinimumVersion(OsModule* executable); // 1: every system that loads the engine will do

// The session's window state (host/fntask.h), with the module of the application's executable, which may be
// null. It ends with the session at the latest.
KX_API FN_TASKINFO* FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t minimal);
KX_API void FN_Uninit(COB_THIS* ctx);

// These take a session without window state too.
KX_API OsModule* FN_GetExeInstance(COB_THIS* ctx);
KX_API OB_OBJECT* FN_GetApplicationObInst(COB_THIS* ctx);
KX_API uint32_t FN_RtActive(COB_THIS* ctx);    // 1 while the application object is there
KX_API uint32_t FN_RtRespCnt(COB_THIS* ctx);   // of response windows
KX_API uint32_t FN_RtSuspended(COB_THIS* ctx); // 1: no events are fired
KX_API void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend);
// Stops the running scripts and closes the session's windows; with the flag, without their events.
KX_API void FN_RtTerminate(COB_THIS* ctx, uint32_t flag);

// After a store through a packet: brings the new value into the live control of a system object.
int32_t FN_FieldUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
int32_t FN_FieldItemUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
