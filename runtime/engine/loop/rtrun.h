// One run of a block, as the two copies of the loop share it.
//
// All that a run needs is in its record, and none of it in the loop's own variables but what can be had again
// from there. So a loop may begin the run of a called script, go on in that, and come back to the caller's
// when it has ended, without calling itself.
#pragma once

#include "engine/errors/rttry.h"
#include "engine/loop/rtprogram.h"

struct RT_RUN {
    RT_RUN* outer;
    const RT_PROGRAM* program;
    // The first of the run's slots on the stack, so that whoever looks for what the stack holds sees it too.
    OB_VALUE_SLOT* scratch;

    // What the caller had.
    uint32_t pc;
    OB_CLASS_KEY exec_class;
    OB_PCODE_BLOCK* block;
    RT_TRY_RECORD* try_stack;
    RT_GOSUB_RECORD* gosub_stack;
    OB_OBJECT* saved_exception; // a root holder
};

constexpr uint32_t RT_RUN_TASK_SLOT = 0; // has the thread's innermost run

enum class RT_FLOW { GoesOn, Ended, Failed };

// False, with an error raised and nothing to end, when the block can't be run.
bool rt_begin_run(COB_THIS* ctx, RT_RUN* run, const OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block);
int32_t rt_end_run(COB_THIS* ctx, RT_RUN* run, RT_FLOW flow);

// What a handler's result and the context say together. An exception is dispatched, which can move the pc.
RT_FLOW rt_settle_instruction(COB_THIS* ctx, const RT_RUN* run, uint32_t result);
inline bool rt_simply_goes_on(const COB_THIS* ctx, uint32_t result) {
    return result && !ctx->pending_exception &&
           !(ctx->return_flag | ctx->stop.load(std::memory_order_relaxed));
}

// Runs the instruction at the context's pc by its handler.
inline RT_FLOW rt_run_instruction(COB_THIS* ctx, const RT_RUN* run) {
    const uint16_t* word = ctx->pcode_block->code + ctx->pc / 2;
    ctx->pc += 2 + 2 * rt_semfun_args_index(word[0]);
    const uint32_t result = rt_semfun_table[word[0]](ctx, word + 1, run->scratch);
    return rt_simply_goes_on(ctx, result) ? RT_FLOW::GoesOn : rt_settle_instruction(ctx, run, result);
}

// From the context's pc to the block's end.
RT_FLOW rt_run_fast(COB_THIS* ctx, const RT_RUN* run);
RT_FLOW rt_run_slow(COB_THIS* ctx, const RT_RUN* run);
bool rt_reports_instructions(const COB_THIS* ctx);
