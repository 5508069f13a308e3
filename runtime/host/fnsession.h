// The window system of a process and of its sessions, as the object manager calls it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

struct OsModule;

uint32_t FN_DllAttach(OsModule* module);
uint32_t FN_DllDetach(OsModule* module);
void FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t flag);
OsModule* FN_GetExeInstance(COB_THIS* ctx);
KX_API uint32_t FN_RtSuspended(COB_THIS* ctx);
KX_API void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend);
KX_API void FN_RtTerminate(COB_THIS* ctx, uint32_t flag); // closes the session's windows

using FN_DISPATCH_HANDLER = uint32_t (*)(COB_THIS* ctx);
FN_DISPATCH_HANDLER ob_set_windows_dispatch_handler(COB_THIS* ctx, FN_DISPATCH_HANDLER handler);

// After a store through a packet: brings the new value into the live control of a system object.
int32_t FN_FieldUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
int32_t FN_FieldItemUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
