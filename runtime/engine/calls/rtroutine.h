// Running one routine, whatever implements it, and the call levels. Runtime classes, call opcodes and hosts
// all come here.
//
// The arguments stay in the caller's cells. A routine takes the data of those passed by value and clears
// their cells; what it leaves is the caller's to free. The result is in `call_return` afterwards.
#pragma once

#include "classes/instances/obrtclass.h"
#include "engine/loop/rtengine.h"

// --- Routines ----------------------------------------------------------------------------------------------

constexpr uint32_t RT_MACHINE_CODE = 1;                                   // the context's `code_kind`
enum RT_CALL_KIND : uint32_t { RT_FUNCTION_CALL = 1, RT_EVENT_CALL = 2 }; // the kind of a routine's frame

// What stands in a slot of a class.
struct RT_ROUTINE {
    OB_RUNTIME_CLASS* called; // the class whose slot it is
    uint32_t vtable_id;
    OB_GROUP* group; // the class that defines it
    OB_TYPE_DESCRIPT* type;
    OB_PROTO_ENTRY* entry;

    const OB_PROTOTYPE& prototype() const { return *entry->prototype; }
    const char16_t* name() const; // without an event's "+"
    OB_CLASS_KEY called_key() const { return ob_class_key(called->group->id, called->handle); }
    bool is_script() const { return prototype().kind() <= OB_ROUTINE_SCRIPT_EVENT; }
    bool lacks_script() const;
};
bool rt_routine_in_slot(COB_THIS* ctx, OB_RUNTIME_CLASS* called, uint32_t vtable_id, RT_ROUTINE* out);

// With the result of an invocation. Only scripts and built-in functions can have their arguments in slots;
// others may be copies of so many slots on top of the stack, which hold nothing when the routine ends.
int32_t rt_run_routine(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                       const RT_ARGUMENTS& arguments, uint32_t copied_slots = 0);
// The same for a class compiled to machine code; OB_NO_SCRIPT when the slot has no function.
int32_t rt_call_native(COB_THIS* ctx, OB_RUNTIME_CLASS* called, uint32_t vtable_id, OB_OBJECT* instance,
                       const RT_ARGUMENTS& arguments);

// Parts of that, for the loop's own calls (rtactivation.h). Between the first two the instance is current,
// and held through the word even if the routine drops the last reference to it; false without memory.
bool rt_begin_call(COB_THIS* ctx, OB_OBJECT** instance);
void rt_end_call(COB_THIS* ctx, OB_OBJECT** instance);
void rt_close_script(COB_THIS* ctx, uint32_t stack_depth, uint32_t stacked_arguments); // after its block

enum RT_EXEC_RESULT : uint32_t {
    RT_RAN = 0,
    RT_NOT_OPENED = 1, // of an event: it has no script, which is no failure
    RT_FAILED = 2,     // also when it left an exception, be that dealt with by now
    RT_UNFIT_ARGUMENTS = 4,
};
// Either of the above on a call level of its own, for those who call from outside a script.
RT_EXEC_RESULT rt_execute_routine(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                                  const RT_ARGUMENTS& arguments);

void rt_skip_call(COB_THIS* ctx, uint16_t type); // a call that runs nothing has a null of the type as result

// Runs the block of an expression. Its value goes to `out` and is the caller's, wide numbers as new blocks;
// the result is its slot, just above the top of the stack, or null after a failure.
KX_API OB_VALUE_SLOT* ot_eval_expr(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type,
                                   OB_PCODE_BLOCK* block, OBDATA* out);
bool rt_move_out_of_room(COB_THIS* ctx, OB_VALUE_SLOT* slot); // into a new block; without memory it is null

void ot_dbg_funccall(COB_THIS* ctx, const char16_t* text, const OB_GROUP* group, uint16_t handle,
                     const char16_t* name); // a line in the log

// --- Levels ------------------------------------------------------------------------------------------------

// The one place that lowers the call level. Returning to level 0, or to the innermost level mark, can run
// scripts and the collector.
KX_API void rt_leave_level(COB_THIS* ctx);

// A host's work on a level of its own, so that what is due at the end of the outermost script waits for all
// of it.
template <class Work>
void rt_nested(COB_THIS* ctx, Work work) {
    ++ctx->call_depth;
    work();
    rt_leave_level(ctx);
}

// A level whose end runs nothing: what is due waits for the end of the level around it.
class DepthGuard {
public:
    explicit DepthGuard(COB_THIS* ctx) : ctx_(ctx) { ++ctx->call_depth; }
    ~DepthGuard() { ctx_->call_depth -= ctx_->call_depth != 0; } // the run may have been ended meanwhile
    DepthGuard(const DepthGuard&) = delete;
    DepthGuard& operator=(const DepthGuard&) = delete;

private:
    COB_THIS* ctx_;
};

// The context's `stop` when no script has said so: what they have left half done is still to be taken back.
constexpr uint32_t RT_CUT_OFF = 2;

// While it lives, scripts run although the run is being stopped or its events are suspended. What they set
// themselves stays.
class UnstoppedScope {
public:
    explicit UnstoppedScope(COB_THIS* ctx);
    ~UnstoppedScope();
    UnstoppedScope(const UnstoppedScope&) = delete;
    UnstoppedScope& operator=(const UnstoppedScope&) = delete;

private:
    COB_THIS* ctx_;
    uint32_t stop_;
    bool suspended_;
};

// --- Calls from outside a script ---------------------------------------------------------------------------

struct RT_CALL {
    OB_CLASS_KEY as;        // the class whose version of the routine is meant; 0: the instance's own
    OB_OBJECT* instance;    // null for a routine of the class alone
    bool host_call = false; // an uncaught error is the host's affair, not the SystemError event's
};
// They give an RT_EXEC_RESULT. The data of arguments passed by value is taken in any case and their cells are
// cleared; with `prepare` they are converted to the declared types and ways of passing. An exception that is
// pending waits until the call is over, and is the one that remains.
KX_API uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                              uint32_t routine, uint32_t is_event, uint32_t prepare);
KX_API uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call,
                                    OBDATA* arguments, uint32_t count, uint32_t is_event, uint32_t prepare);
