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

struct RT_CALL {
    OB_CLASS_KEY as; // the class whose version of the routine is meant; 0: the instance's own
    OB_OBJECT* instance;
};
// 0 when the routine ran, 1 when it can't be opened, 2 when it failed, 4 when the arguments don't fit. The
// routine's result is in `call_return`.
KX_API uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                              uint32_t routine, uint32_t is_event, uint32_t error_terminates);
KX_API uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call,
                                    OBDATA* arguments, uint32_t count, uint32_t is_event,
                                    uint32_t error_terminates);

// Runs the block of the routine instance that the caller opened: 0, OB_ENDED_BY_ERROR or OB_ENDED_BY_STOP. An
// uncaught exception is pending afterwards, with a result of 0.
int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block);
// Who calls a routine runs its block through this pointer, so that tests can put functions of their own in
// the place of compiled scripts.
using RT_RUN_BLOCK = decltype(&rt_run_pcode);
extern RT_RUN_BLOCK rt_run_block;

void ot_dbg_funccall(COB_THIS* ctx, const char16_t* text, const OB_GROUP* group, uint16_t handle,
                     const char16_t* name); // a line in the trace
// The class that a name means where `handle` creates an instance of it: also one nested in the creating class
// or its ancestors. Without any the out handle is OB_NO_CLASS.
void ot_find_new_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                       OB_GROUP** out_group, uint16_t* out_handle);
uint32_t rt_get_current_line(COB_THIS* ctx); // of `pc`; 0 when the code has no lines
void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level);
