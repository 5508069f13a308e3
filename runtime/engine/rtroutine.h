// Running routines: by instance and event, by name, or a block of code just opened.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

void rt_init(COB_THIS* ctx);
void rt_start_run(COB_THIS* ctx);
void ot_init_eval_stack(COB_THIS* ctx);
void ot_free_eval_stack(COB_THIS* ctx);
void rt_free_dll_modules(COB_THIS* ctx);
KX_API void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance);

struct RT_CALL {
    OB_CLASS_KEY as; // the class whose version of the routine is meant; 0: the instance's own
    OB_OBJECT* instance;
};
KX_API uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                              uint32_t event_id, uint32_t flag, uint32_t error_terminates);
KX_API uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call,
                                    OBDATA* arguments, uint32_t count, uint32_t flag,
                                    uint32_t error_terminates);

// Runs the block of the routine instance that the caller opened: 0, OB_ENDED_BY_ERROR or OB_ENDED_BY_STOP.
int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block);
uint32_t rt_get_current_line(COB_THIS* ctx);
void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level);
