// The beginning and the end of a block's run, and what an exception does to it.
#include "engine/loop/rtengine.h"

#include "classes/calls/obframe.h"
#include "core/context/kxthread.h"
#include "core/values/otdeferred.h"
#include "engine/calls/rtargs.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtrun.h"
#include "kx_group.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "os/os_thread.h"

#include <utility>

namespace {

constexpr uint32_t NO_LINE = 0xFFFF;

// Sessions that get here at once each make a translation; the first one's stays.
[[gnu::noinline]] const RT_PROGRAM* prepare(COB_THIS* ctx, OB_PCODE_BLOCK* block) try {
    const bool has_locals = ctx->curr_routine && ctx->mode != OB_MODE_MINIMUM;
    auto verified = rt_verify(block, has_locals ? &ctx->curr_routine->variables : nullptr);
    RT_PROGRAM* program = verified ? rt_translate(ctx, block, std::move(*verified)) : nullptr;
    if (!program) {
        rt_error(ctx, verified ? errors::out_of_memory : errors::internal);
        return nullptr;
    }
    void* first = nullptr;
    if (std::atomic_ref(block->prepared).compare_exchange_strong(first, program))
        return program;
    shr_subpool_free(ctx->heap, program);
    return static_cast<const RT_PROGRAM*>(first);
} catch (const std::bad_alloc&) {
    rt_error(ctx, errors::out_of_memory);
    return nullptr;
}

const RT_PROGRAM* program_of(COB_THIS* ctx, OB_PCODE_BLOCK* block) {
    const void* prepared = std::atomic_ref(block->prepared).load(std::memory_order_acquire);
    return prepared ? static_cast<const RT_PROGRAM*>(prepared) : prepare(ctx, block);
}

bool needs_slow_copy(const COB_THIS* ctx, const RT_PROGRAM* program) {
    const bool has_locals =
        ctx->curr_frame && ctx->curr_routine && ctx->curr_routine->variables.lookup->used >= program->locals;
    return !has_locals || ctx->mode == OB_MODE_MINIMUM || ctx->mode == OB_MODE_EVALUATE ||
           rt_is_debugged(ctx) ||
           ((ctx->records_activities || shr_log_wanted(ctx->log)) && rt_reports_instructions(ctx));
}

uint32_t depth_of(const COB_THIS* ctx, const OB_VALUE_SLOT* slot) {
    return static_cast<uint32_t>(slot - ctx->stack_base);
}

// --- Exceptions --------------------------------------------------------------------------------------------

// The rest of the expression, from the pc on, won't run. Its slots are the caller's to cut.
void give_up_expression(COB_THIS* ctx, const RT_RUN* run) {
    for (uint32_t entered = run->program->place(ctx->pc).embedded; entered; --entered)
        ob_pop_current_group(ctx);
    rt_discard_slot(ctx, run->scratch);
}

// An exception in finally code ends that code with its statement, and takes the place of the one that was on
// its way through them. That one may run its destructor.
void leave_finally_code(COB_THIS* ctx, const RT_RUN* run) {
    while (ctx->try_stack != run->try_stack && ctx->try_stack->state == RT_IN_FINALLY) {
        ctx->saved_exception = std::exchange(ctx->pending_exception, nullptr);
        while (ctx->gosub_stack != run->gosub_stack && ctx->gosub_stack->statement == ctx->try_stack)
            ob_pop_gosub(ctx);
        ob_pop_exception(ctx); // makes it pending again
    }
}

// False when the exception leaves the block. It stays pending while temporaries end, and so prevails over
// those of their destructors.
bool rt_dispatch_exception(COB_THIS* ctx, const RT_RUN* run) {
    give_up_expression(ctx, run);
    leave_finally_code(ctx, run);
    RT_TRY_RECORD* statement = ctx->try_stack;
    if (statement == run->try_stack) {
        if (ctx->return_value)
            ot_set_return_null(ctx, OB_ANY);
        return false;
    }
    const bool in_try = statement->state == RT_IN_TRY;
    statement->state = in_try ? RT_IN_CATCH : RT_IN_FINALLY;
    rt_cut_eval_stack(ctx, statement->depth);
    ctx->pc = in_try ? statement->catch_location : statement->finally_location;
    kx_log(ctx, OB_LOG_CALLS, in_try ? u"Jumping to Catch block.\n" : u"Jumping to Finally block.\n");
    ctx->saved_exception = std::exchange(ctx->pending_exception, nullptr);
    return true;
}

// An exception that is still saved becomes pending, unless the block has failed or another one is leaving it.
void drop_records(COB_THIS* ctx, const RT_RUN* run, RT_FLOW flow) {
    OB_OBJECT* const pending = ctx->pending_exception;
    while (ctx->gosub_stack != run->gosub_stack)
        ob_pop_gosub(ctx);
    while (ctx->try_stack != run->try_stack)
        ob_pop_exception(ctx);
    if (pending || flow == RT_FLOW::Failed)
        ctx->pending_exception = pending;
}

// What a block leaves that ends well, such as the value of an expression, moves down over the scratch slot.
void leave_extra_slots(COB_THIS* ctx, const RT_RUN* run, RT_FLOW flow) {
    if (flow == RT_FLOW::Ended)
        kx_log(ctx, OB_LOG_CALLS, u"stack size changed during a routine call\n");
    if (flow == RT_FLOW::Failed || ctx->pending_exception)
        rt_cut_eval_stack(ctx, depth_of(ctx, run->scratch + 1));
    for (OB_VALUE_SLOT* slot = run->scratch; slot + 1 < ctx->stack_top; ++slot)
        ot_slot_copy(slot, slot + 1);
}

} // namespace

RT_FLOW rt_settle_instruction(COB_THIS* ctx, const RT_RUN* run, uint32_t result) {
    if (!result && !ctx->pending_exception && !ctx->stop)
        rt_error(ctx, errors::internal); // No script ends in silence.
    if (ctx->pending_exception) {
        if (!rt_dispatch_exception(ctx, run))
            return RT_FLOW::Ended;
        result = 1;
    }
    if (result && !ctx->stop)
        return ctx->return_flag ? RT_FLOW::Ended : RT_FLOW::GoesOn;
    give_up_expression(ctx, run);
    return RT_FLOW::Failed;
}

// --- Runs --------------------------------------------------------------------------------------------------

bool rt_begin_run(COB_THIS* ctx, RT_RUN* run, const OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block) {
    run->program = program_of(ctx, block);
    if (!run->program)
        return false;
    const uint32_t slots = 1 + run->program->max_stack;
    if (rt_stack_depth(ctx) + slots > ctx->stack_capacity && !rt_grow_eval_stack(ctx, slots)) [[unlikely]] {
        rt_error(ctx, errors::out_of_memory);
        return false;
    }
    run->scratch = sf_push(ctx);
    sf_clear(run->scratch);

    const OB_CLASS_KEY running = ob_class_key(ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP,
                                              descriptor ? descriptor->decl->handle : OB_NO_CLASS);
    run->outer = std::exchange(ctx->run, run);
    run->pc = std::exchange(ctx->pc, 0);
    run->exec_class = std::exchange(ctx->exec_class, running);
    run->block = std::exchange(ctx->pcode_block, block);
    run->try_stack = ctx->try_stack;
    run->gosub_stack = ctx->gosub_stack;
    run->saved_exception = nullptr;
    if (ctx->saved_exception) [[unlikely]]
        rt_park_saved_exception(ctx, &run->saved_exception);
    ctx->debug_line = ctx->reported_line = NO_LINE;
    ctx->line_index = 0;
    ctx->pending_jump = -1;
    ctx->return_flag = 0;
    return true;
}

int32_t rt_end_run(COB_THIS* ctx, RT_RUN* run, RT_FLOW flow) {
    ctx->return_flag = 0;
    if (ctx->try_stack != run->try_stack || ctx->gosub_stack != run->gosub_stack) [[unlikely]]
        drop_records(ctx, run, flow);
    if (ctx->stack_top != run->scratch + 1) [[unlikely]]
        leave_extra_slots(ctx, run, flow);
    --ctx->stack_top;
    if (run->saved_exception) [[unlikely]]
        rt_unpark_saved_exception(ctx, &run->saved_exception);
    ctx->run = run->outer;
    ctx->pc = run->pc;
    ctx->exec_class = run->exec_class;
    ctx->pcode_block = run->block;
    ctx->reported_line = NO_LINE; // The caller's next line may have the number of this block's last one.
    if (ctx->deferred) [[unlikely]]
        ot_release_deferred(ctx);
    return flow == RT_FLOW::Failed ? OB_ENDED_BY_ERROR : KX_OK;
}

int32_t rt_run_pcode(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, OB_PCODE_BLOCK* block) {
    if (ctx->stop)
        return OB_ENDED_BY_STOP;
    if (os_stack_is_low()) [[unlikely]] {
        // The routine is the current one already, so the error stands in its first line, not in the caller's.
        const uint32_t pc = std::exchange(ctx->pc, 0);
        OB_PCODE_BLOCK* caller = std::exchange(ctx->pcode_block, block);
        rt_error(ctx, errors::out_of_memory);
        ctx->pc = pc;
        ctx->pcode_block = caller;
        return OB_ENDED_BY_ERROR;
    }
    RT_RUN run;
    if (!rt_begin_run(ctx, &run, descriptor, block))
        return OB_ENDED_BY_ERROR;
    rt_set_current_task_info(RT_RUN_TASK_SLOT, &run);
    const RT_FLOW flow = needs_slow_copy(ctx, run.program) ? rt_run_slow(ctx, &run) : rt_run_fast(ctx, &run);
    rt_set_current_task_info(RT_RUN_TASK_SLOT, nullptr);
    return rt_end_run(ctx, &run, flow);
}
