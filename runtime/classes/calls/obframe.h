// What a session keeps of the calls in progress: routine frames, the current instance and return slot of each
// call, and the groups whose code runs.
//
// The debugger can move its view of the calls down. The context then says what it said when the caller made
// the call, and expressions may be evaluated there, calls included; all that lies above stays as it is.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

struct OB_ROUTINE_FRAME {
    OB_ROUTINE_ENTRY* routine; // the call's own copy
    uint16_t group;
    uint16_t handle;
    uint16_t module;
    uint32_t kind;
    uint32_t argument_count;

    // The caller, as the call found it.
    OB_ROUTINE_FRAME* caller;
    OB_ROUTINE_ENTRY* open_routine;
    OB_CLASS_KEY exec_class;
    uint32_t pc;
    OB_PCODE_BLOCK* pcode_block; // the routine's own when no code was running
    uint32_t debug_line;
    uint32_t reported_line;
};

// A frame with its node in the session's list of them.
struct OB_CALL_RECORD {
    ShrListNode node;
    OB_ROUTINE_FRAME frame;
    bool is_own_block; // which goes with the call
};

// --- Routine frames ----------------------------------------------------------------------------------------

// The first `argument_count` variables are the caller's to fill: they have no initial values. Null without
// memory. Making the other variables can run scripts.
OB_ROUTINE_ENTRY* ob_push_routine(COB_THIS* ctx, const OB_ROUTINE_ENTRY* routine, ShrSubpool subpool,
                                  uint16_t group, uint16_t handle, uint16_t module, uint32_t kind,
                                  uint32_t argument_count);
// The same for a record of the caller's, whose frame tells of the routine and whose variables are made, while
// another call is in progress.
void ob_push_call_record(COB_THIS* ctx, OB_CALL_RECORD* call);
// Reopens the routine that was open when the call was made. Returns that of the frame now on top. Returning
// to call level 0, or to the innermost level mark, can run scripts and the collector.
OB_ROUTINE_ENTRY* ob_pop_routine(COB_THIS* ctx);
void ob_free_routine_frames(COB_THIS* ctx); // of a run that was stopped

// --- Instances and return slots ----------------------------------------------------------------------------

// Slots and frames don't move while the stack grows. The call's result stays in its slot until the next call
// begins. Whoever takes it clears its value word, since until then the collector follows it. Null, with
// nothing pushed, without memory.
KX_API OB_VALUE_SLOT* ob_set_curr_rtinst_and_return(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OB_VALUE_SLOT* ob_unset_curr_rtinst_and_return(COB_THIS* ctx);

// While it lives, other calls leave the last call's result alone: those of destructors, for instance.
class KeptResult {
public:
    explicit KeptResult(COB_THIS* ctx);
    ~KeptResult();
    KeptResult(const KeptResult&) = delete;
    KeptResult& operator=(const KeptResult&) = delete;

private:
    COB_THIS* ctx_;
    OB_VALUE_SLOT* result_;
    struct OB_RTINST_FRAME* frame_ = nullptr; // that has it, in use again meanwhile
};

void ob_free_rtinst_stack(COB_THIS* ctx);
void ob_forget_rtinst_in_stack(COB_THIS* ctx, OB_OBJECT* instance);
uint32_t ob_is_rtinst_in_stack(COB_THIS* ctx, const OB_OBJECT* instance);

// --- Groups ------------------------------------------------------------------------------------------------

KX_API void ob_push_current_group(COB_THIS* ctx, OB_GROUP* group);
KX_API void ob_pop_current_group(COB_THIS* ctx);

// --- The debugger's view -----------------------------------------------------------------------------------

// Each step down must be matched before the run goes on. 1, or 0 when there weren't so many calls.
KX_API uint32_t ob_dbg_pop_call_stack(COB_THIS* ctx);
KX_API uint32_t ob_dbg_push_call_stack(COB_THIS* ctx);
KX_API uint32_t ob_dbg_pop_call_stack_ntimes(COB_THIS* ctx, uint32_t count);
KX_API void ob_dbg_push_call_stack_ntimes(COB_THIS* ctx, uint32_t count);

struct OB_STACK_LOCATION {
    uint16_t group;
    uint16_t handle;
    uint16_t vtable_id;
    uint32_t line;
    uint32_t zero;
    COB_THIS* context;
};
KX_API OB_STACK_LOCATION* ob_get_current_stack_location(COB_THIS* ctx); // the caller's, null without frames

// --- For the collector -------------------------------------------------------------------------------------

// All that the stacks refer to, whatever the call level.
void ob_mark_object_references_in_stacks(COB_THIS* ctx);
void ob_mark_references_in_rtinst_stack(COB_THIS* ctx);
void ob_mark_routine_groups_used(COB_THIS* ctx, OB_GROUP* group);
