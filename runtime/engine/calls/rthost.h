// What hosts need beside rtRoutineExec: routines found and described, arguments by reference, new objects,
// and the frame around a call that arrives while a script of the same context is waiting.
//
// A class is named by an RT_CALL, as for running its routines; routines are numbered by their slots.
#pragma once

#include "classes/calls/obframe.h"
#include "core/context/kxthread.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"

#include <optional>

// --- Routines ----------------------------------------------------------------------------------------------

// 1, or 0 with OB_NO_ID.
KX_API uint32_t rtRoutineSearch(COB_THIS* ctx, const RT_CALL* call, const char16_t* name, OBDATA* arguments,
                                uint32_t count, uint32_t is_event, uint16_t* routine);
// Of the class's slots: all, those of functions and those of events. 0 when there is no such class.
KX_API uint32_t rtRoutineCount(COB_THIS* ctx, const RT_CALL* call, uint16_t* slots, uint16_t* functions,
                               uint16_t* events);

// Names and bounds are the group's; the three arrays stay until rtRoutineInfoFree.
struct RT_ROUTINE_INFO {
    uint16_t group; // that defines the routine, and in which its types are read
    const char16_t* name;
    const char16_t* alias;
    const char16_t* library;
    uint16_t return_type;
    int32_t argument_count; // without a variable list
    uint32_t is_event;
    uint32_t access;
    OBDATA* arguments; // types and ways of passing, without values
    const char16_t** argument_names;
    uint32_t has_variable_list;
    const OB_ARRAYDEF** array_bounds; // one for each argument that is an array
    const char16_t* system_event;
};
KX_API uint32_t rtRoutineInfo(COB_THIS* ctx, const RT_CALL* call, uint32_t routine, RT_ROUTINE_INFO* info);
KX_API void rtRoutineInfoFree(COB_THIS* ctx, RT_ROUTINE_INFO* info);
// Tells whether the instance's routine has arguments of these types, and not only such that take their
// values.
bool rt_declares_exactly(COB_THIS* ctx, OB_OBJECT* instance, uint32_t routine,
                         std::span<const uint16_t> types);
// Makes the info's arguments null ones to call with, those by reference with variables of their own.
KX_API uint32_t rtInitializeInfoForCall(COB_THIS* ctx, RT_ROUTINE_INFO* info);
KX_API uint32_t rtCleanupInfoAfterCall(COB_THIS* ctx, RT_ROUTINE_INFO* info);

// A packet that leads to the variable, whose class is read in the group; 0 without memory.
KX_API uint32_t rtReferenceArgCreate(COB_THIS* ctx, OBDATA* out, OBDATA* variable,
                                     uint16_t group = OB_NO_GROUP);
KX_API uint32_t rtReferenceArgFree(COB_THIS* ctx, OBDATA* argument);

// --- Calls that arrive in the midst of others --------------------------------------------------------------

// It holds instances, so it stays where it is.
struct RT_HOST_FRAME {
    RT_THREAD_BINDING binding;
    std::optional<ErrorPolicyScope> errors;
    std::optional<OuterException> pending;
    OB_OBJECT* saved_exception; // a root holder
    std::optional<ArgumentScope> arguments;
    std::optional<KeptResult> result;
    uint32_t stack_depth;
    uint32_t release_skip;
};
// Between the two the thread works for the context, on a level of its own. The end does that level's work,
// which can run scripts, and then leaves everything as the beginning found it. What is uncaught until then
// has the policy given.
KX_API void rt_host_call_begin(COB_THIS* ctx, RT_HOST_FRAME* frame,
                               RT_ERROR_POLICY errors = RT_ERRORS_TO_APPLICATION);
KX_API void rt_host_call_end(COB_THIS* ctx, RT_HOST_FRAME* frame);
