// Calls of scripts that the fast copy of the loop makes without leaving itself.
//
// Such a call begins *unseen*: it has its variables and its slots, but the context still is the caller's.
// That will do as long as only steps run, since they raise nothing and call nobody who could look at the
// context. Before a handler runs, all unseen calls are *entered*, by the functions that every call goes
// through and with the same outcome. One that returns unseen has cost neither that nor the way back.
//
// Only *plain* scripts are called so: those whose variables can be made and ended without anybody noticing.
// While a call is unseen, a text that its argument only borrows is lent on to the parameter, a local text
// that is still empty has no block, and an instance is held by whoever had it before, or by the call that has
// made it or got it as a result. Entering gives the variables what is theirs.
//
// Steps work on numbers, texts, dates and times, references, and parameters that are arrays, by reference or
// of type ANY. All other variables are *late*: they get their values when the call is entered. Until then
// they look like constants, on which every step gives up, and their arguments wait in their slots. A local
// ANY ends to be late when a number or text is assigned to it, and a local structure that is mere data when a
// step has given up on it: the call makes it then, and is entered only if that doesn't help.
#pragma once

#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "core/values/otcells.h"
#include "engine/loop/rtcallee.h"
#include "engine/loop/rtrun.h"

#include <algorithm>

// Where operands lie, and the groups in which their classes are read.
struct RT_BASE_TABLE {
    uint8_t* address[RT_BASES];
    uint16_t group[RT_BASES];
};

inline void rt_set_bases(RT_BASE_TABLE* bases, const OB_ROUTINE_ENTRY* routine, uint16_t group,
                         const RT_PROGRAM* program) {
    bases->address[RT_LOCALS] = reinterpret_cast<uint8_t*>(routine->variables.lookup->entries);
    bases->group[RT_LOCALS] = group;
    bases->address[RT_LITERALS] = reinterpret_cast<uint8_t*>(const_cast<OB_VALUE_SLOT*>(program->literals));
    bases->group[RT_LITERALS] = OB_NO_GROUP;
}

// False when the instance, which the block is to run for, hasn't the fields that the steps work on.
inline bool rt_set_fields(RT_BASE_TABLE* bases, OB_OBJECT* running, const RT_PROGRAM* program) {
    if (!program->fields)
        return true;
    OB_OBJECT_LOCAL* instance = ob_as_local(running);
    if (!instance || !instance->field(program->fields - 1))
        return false;
    bases->address[RT_FIELDS] = reinterpret_cast<uint8_t*>(instance->field(0));
    bases->group[RT_FIELDS] = instance->runtimeClass()->group->id;
    return true;
}

// What a parameter by reference leads to.
inline void rt_set_reference(RT_BASE_TABLE* bases, uint32_t parameter, OBDATA* cell, uint16_t group) {
    bases->address[RT_REFERRED + parameter] = reinterpret_cast<uint8_t*>(cell);
    bases->group[RT_REFERRED + parameter] = group;
}
// Does that for all parameters of a block that has its variables, as far as the translation uses them. True
// if some lead to fields: they have to be found again after whatever may have destroyed an instance.
bool rt_find_references(RT_BASE_TABLE* bases, const RT_PROGRAM& program);

// A block that the loop runs: the one it was given, or an RT_INNER_CALL.
struct RT_ACTIVATION {
    RT_BASE_TABLE bases;
    bool is_entered;
    bool refers_to_fields; // through its parameters
    RT_ACTIVATION* caller; // null for the block that the loop was given
    const RT_RUN* run;
    OB_VALUE_SLOT* first_borrower; // null until it has been asked for

    OB_VALUE_SLOT* slots() const { return reinterpret_cast<OB_VALUE_SLOT*>(bases.address[RT_SLOTS]); }
};

// Behind it lie its copy of the routine, and the room of the wide values among its variables while it is
// unseen.
struct RT_INNER_CALL : RT_ACTIVATION {
    const RT_STEP* step; // of the caller
    OB_OBJECT* instance; // a root holder once the call is entered
    OB_GROUP* group;
    RT_INNER_CALL* next; // among the callee's spare ones; while calls are being entered, the one that it made
    RT_CALLEE* callee;   // who gets the record back, if `era` still is that of the session's call sites
    uint32_t era;
    bool has_data;  // that may have to be freed
    bool has_nulls; // among its numbers, which the next call mustn't find. Then it has_data, too.
    // The instances that an unseen call holds, so many of them. Its variables refer to them, or one is
    // `instance`, which the call constructs, or which only the caller's slot has.
    OB_OBJECT* held[RT_HELD_INSTANCES];
    uint32_t held_count;
    OB_REFPAK packets[RT_MARKED_ARGUMENTS]; // that the caller's steps have made for the parameters

    // Once it is entered.
    OB_CLASS_KEY called; // these three for the recording
    uint32_t vtable_id;
    uint32_t serial;
    RT_RUN own_run;
    OB_CALL_RECORD record;

    OB_LOOKUP_ENTRY* variables() const {
        return reinterpret_cast<OB_LOOKUP_ENTRY*>(bases.address[RT_LOCALS]);
    }
    bool can_hold_another() const { return held_count < RT_HELD_INSTANCES; }
    bool holds(const OB_OBJECT* instance) const {
        return std::find(held, held + held_count, instance) != held + held_count;
    }
};

// A number that is of just the parameter's type, and isn't null. Else false.
[[gnu::always_inline]] inline bool rt_take_number(OBDATA* parameter, const OBDATA& argument) {
    constexpr uint32_t FORM =
        0xFFFF0000 | OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED; // and the type
    uint32_t wanted, given;
    __builtin_memcpy(&wanted, &parameter->flags, sizeof wanted);
    __builtin_memcpy(&given, &argument.flags, sizeof given);
    if ((wanted ^ given) & FORM) [[unlikely]]
        return false;
    if (parameter->type != OB_DOUBLE) [[likely]]
        parameter->value = argument.value;
    else if (argument.number) [[likely]]
        *parameter->number = *argument.number;
    else
        return false;
    return true;
}

// Gives the variables of a call their first values, whatever the callee's are. False, with no change to the
// arguments, unless they are of just their parameters' types and none is null.
bool rt_set_variables(RT_INNER_CALL* call, OB_VALUE_SLOT* arguments);
// The same for the variables that are no parameters.
void rt_clear_locals(const RT_INNER_CALL* call);
// Of the arguments that the caller's step hasn't copied, copies those that can't be lent to the callee. False
// without memory.
bool rt_copy_unlent(COB_THIS* ctx, const RT_CALLEE& callee, const RT_ACTIVATION* caller, const RT_STEP* step);
// Among the slots of its callers, which don't change while the block runs, the first that may have data of
// some variable. Its own slots when there is none.
OB_VALUE_SLOT* rt_find_first_borrower(const COB_THIS* ctx, RT_ACTIVATION* block);

// Whether somebody holds the instance on which the routine is called, or the call can do so, beside what it
// holds of its arguments.
inline bool rt_can_take_receiver(const RT_CALLEE& callee, const OB_OBJECT* instance) {
    return instance->holderCount() || callee.parameters < RT_HELD_INSTANCES;
}
// Lets an unseen call that can hold another instance do so, since a variable of it is the only one to have
// it.
void rt_hold_in_call(RT_INNER_CALL* call, OB_OBJECT* instance);
// The same for an instance that is about to lose its last holder, in all unseen calls whose variables refer
// to it. False if one of them can't hold it, or if some parameter may refer to one of its fields.
bool rt_keep_for_variables(RT_ACTIVATION* innermost, OB_OBJECT* instance);
// Whether an unseen call that gives this result, or none, can end without a script.
bool rt_can_end_unseen(COB_THIS* ctx, const RT_INNER_CALL* call, const OB_OBJECT* result);
// Whether the text ends with the unseen call, as an argument or perhaps as a part of what the call has.
bool rt_ends_text(const RT_INNER_CALL* call, const char16_t* text, bool is_part);
// Frees the data that an unseen call has, and its caller's temporaries.
void rt_free_variables(COB_THIS* ctx, RT_INNER_CALL* call, const OB_OBJECT* result);

// Gives the call of a create event its new instance, which lies in the slot below that of the call's result.
// False with nothing changed without memory.
bool rt_construct_in(COB_THIS* ctx, RT_INNER_CALL* call, OB_RUNTIME_CLASS* type);
// Makes the local structures of an unseen call that can be made there. False if there was nothing to make.
bool rt_make_local_structures(COB_THIS* ctx, const RT_INNER_CALL* call);

RT_INNER_CALL* rt_new_inner_call(COB_THIS* ctx, RT_CALLEE* callee); // from the plain allocator, or null

// Enters the unseen calls up to that one, and gives it back. Without memory it raises the error and gives the
// caller of the one that couldn't be entered, whose call has failed.
RT_ACTIVATION* rt_enter_calls(COB_THIS* ctx, RT_ACTIVATION* innermost);
// Runs the handler of a COMPUTES step, with the slots up to `top`, while calls are unseen. False with nothing
// changed when it would raise an error.
bool rt_compute_unseen(COB_THIS* ctx, const RT_STEP* step, OB_VALUE_SLOT* top);
// Ends an entered call, and answers as the functions of rtcall.h do.
uint32_t rt_leave_call(COB_THIS* ctx, RT_INNER_CALL* call, RT_FLOW flow);
// The same at a return statement, with the instance that is returned if it is one. Frees the caller's
// temporaries too. False when the call has failed in the end.
bool rt_return_from_call(COB_THIS* ctx, RT_INNER_CALL* call, OB_OBJECT* result);
