// What a session keeps of the calls in progress: routine frames, the current instance and return slot of each
// call, and the groups whose code runs.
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
    OB_OBJECT* instance;
    OB_CLASS_KEY exec_class; // this and what follows: the caller's, at the time of the call
    uint32_t pc;
    OB_PCODE_BLOCK* pcode_block;
    uint32_t words[2];
    uint32_t line;
    uint32_t debug_line;
    uint32_t traced_line;
};

OB_ROUTINE_ENTRY* ob_push_routine(COB_THIS* ctx, const OB_ROUTINE_ENTRY* routine, ShrSubpool subpool,
                                  uint16_t group, uint16_t handle, uint16_t module, uint32_t kind,
                                  uint32_t argument_count);
// Returning to call level 0, or to the innermost level mark, can run scripts and the collector.
OB_ROUTINE_ENTRY* ob_pop_routine(COB_THIS* ctx);
OB_ROUTINE_ENTRY* ob_find_routine_frame(COB_THIS* ctx, uint32_t group, uint32_t handle, uint32_t module);

// Slots and frames don't move while the stack grows.
KX_API OB_VALUE_SLOT* ob_set_curr_rtinst_and_return(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OB_VALUE_SLOT* ob_unset_curr_rtinst_and_return(COB_THIS* ctx);
void ob_free_rtinst_stack(COB_THIS* ctx);
void ob_forget_rtinst_in_stack(COB_THIS* ctx, OB_OBJECT* instance);
uint32_t ob_is_rtinst_in_stack(COB_THIS* ctx, const OB_OBJECT* instance);

KX_API void ob_push_current_group(COB_THIS* ctx, OB_GROUP* group);
KX_API void ob_pop_current_group(COB_THIS* ctx);

// Moves the debugger's view of the calls down and up again; each step down must be matched before the run
// goes on.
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

void ob_mark_object_references_in_stacks(COB_THIS* ctx);
void ob_mark_references_in_rtinst_stack(COB_THIS* ctx);
void ob_mark_routine_groups_used(COB_THIS* ctx, OB_GROUP* group);
