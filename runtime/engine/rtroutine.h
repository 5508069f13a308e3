// Running routines: by instance and event, by name, or a block of code just opened.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

void rt_init(COB_THIS* ctx);
void rt_start_run(COB_THIS* ctx);
void rt_free_dll_modules(COB_THIS* ctx);
KX_API void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance);

// The evaluation stack starts without room. Growing makes room for `slots` more above its top and moves
// nothing; false when there is no memory, or the calls are nested too deeply.
void ot_init_eval_stack(COB_THIS* ctx);
void ot_free_eval_stack(COB_THIS* ctx);
bool rt_grow_eval_stack(COB_THIS* ctx, uint32_t slots);

struct RT_CALL {
    OB_CLASS_KEY as; // the class whose version of the routine is meant; 0: the instance's own
    OB_OBJECT* instance;
};
// 0 when the routine ran, 1 when it can't be opened, 2 when it failed, 4 when the arguments don't fit.
KX_API uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                              uint32_t routine, uint32_t is_event, uint32_t error_terminates);
KX_API uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call,
                                    OBDATA* arguments, uint32_t count, uint32_t is_event,
                                    uint32_t error_terminates);

// Runs the block of the routine instance that the caller opened: 0, OB_ENDED_BY_ERROR or OB_ENDED_BY_STOP.
int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block);
uint32_t rt_get_current_line(COB_THIS* ctx); // of `pc`; 0 when the code has no lines
void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level);
