// What the kernel needs of the application host: the session's window state, the names of the system events,
// its request queue and its services.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"
#include "kx_provider.h"

class OB_REQUEST;
struct OsModule;

// --- The window state --------------------------------------------------------------------------------------

// Makes the session's window state (host/descriptors/fntask.h), which ends with the session at the latest.
// The module is that of the application's executable, and may be null.
KX_API FN_TASKINFO* FN_Init(COB_THIS* ctx, OsModule* executable, uint32_t minimal);

// A session without window state can be asked too.
KX_API OsModule* FN_GetExeInstance(COB_THIS* ctx);
KX_API uint32_t FN_RtRespCnt(COB_THIS* ctx);   // the number of response windows
KX_API uint32_t FN_RtSuspended(COB_THIS* ctx); // 1: no events are fired
bool FN_RtInServer(COB_THIS* ctx);             // the session works for a component server
KX_API void FN_RtSuspend(COB_THIS* ctx, uint32_t suspend);
// Stops the running scripts and closes the session's windows; with the flag, without their events.
KX_API void FN_RtTerminate(COB_THIS* ctx, uint32_t flag);

// After a store through a packet the live control of a system object gets the new value.
KX_API int32_t FN_FieldUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);
KX_API int32_t FN_FieldItemUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);

// Tells the user of an error that nobody caught.
KX_API uint32_t rt_show_message(const char16_t* text, const char16_t* caption, bool system_modal);

// Closes the window of a window object that is about to be destroyed, and hides a control.
void FN_ObjectEnds(COB_THIS* ctx, OB_OBJECT* instance);

// --- System events -----------------------------------------------------------------------------------------
// They are what windows and controls can tell a script. Classes declare their event routines under these
// names; the numbers are those that virtual tables and libraries know.

constexpr uint32_t FN_NO_EVENT = 0xFFFFFFFF;

KX_API uint32_t FN_SysEvtSrch(const char16_t* name);  // FN_NO_EVENT when there is none of that name
KX_API const char16_t* FN_SysEvtName(uint32_t event); // null beyond the last one

// With an index of FN_EVENT_ITSELF gives the number of arguments, and the return type as `type`; else the
// type and name of an argument and whether it is passed by reference. 0 for what isn't there, 1 otherwise.
constexpr uint32_t FN_EVENT_ITSELF = 0xFFFFFFFF;
KX_API uint32_t FN_LookupEventDecl(uint32_t event, uint32_t* count, uint16_t* type, const char16_t** name,
                                   uint32_t* by_reference, uint32_t index);

// --- Requests ----------------------------------------------------------------------------------------------

// A session has a queue from its creation to the end of its run, and again for the next one.
void ob_provide_request_queue(COB_THIS* ctx);
void ob_end_request_queue(COB_THIS* ctx); // what it holds is cancelled

// Without a queue there is nothing to cancel or to mark.
void ob_cancel_requests(COB_THIS* ctx);
void ob_mark_pending_requests(COB_THIS* ctx); // marks their instances for the collector

// The queue takes a reference; a request that is refused and has no other one is gone. See
// OB_REQUEST_QUEUE::add for the results. Other threads must know that the session lives, or hold its queue.
KX_API int32_t ob_add_request(COB_THIS* ctx, OB_REQUEST* request);

// --- Services ----------------------------------------------------------------------------------------------

OB_ICONTEXT* ob_create_default_context(); // the caller releases it; null without memory
