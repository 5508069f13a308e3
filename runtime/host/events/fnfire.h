// Firing: running the routine of an instance for a system event, with the arguments that the event has.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

constexpr uint32_t FN_STANDARD_EVENT = 0xFFFF; // in place of a system event: the routine has no arguments

// As rtRoutineExec; also RT_FAILED without an instance. The routine's result is the caller's to free.
KX_API uint32_t FN_FireEvent(COB_THIS* ctx, OB_OBJECT* instance, uintptr_t wparam, uintptr_t lparam,
                             uint32_t event, uint32_t vtable_id);
// A standard event. RT_FAILED too while events are suspended; 1 when the class doesn't have it.
KX_API uint32_t FN_TriggerEventByVtableId(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id);

// For the next event, in the global message object.
void FN_SetMessageParameters(COB_THIS* ctx, uintptr_t wparam, uintptr_t lparam);
