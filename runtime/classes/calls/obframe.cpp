/*
 * Keeps three stacks for a session: routine calls, the current instance with its return slot, and
 * the current group. A push saves what the context said and a pop puts it back, so the two must be
 * paired and nested. Calls form a list with the newest first, while instance frames lie in linked
 * blocks and groups in a list with a cursor; these two reuse their places after a pop. A call's
 * result thus outlives its frame, in a place that the next push takes over, unless a KeptResult
 * holds it back.
 */
#include "classes/calls/obframe.h"

#include "classes/calls/obstackindex.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obroutlist.h"
#include "core/context/obcurent.h"
#include "engine/calls/rtroutine.h"
#include "engine/debugger/rtdbging.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <utility>

// --- Routine frames ----------------------------------------------------------------------------------------

namespace {

// The cast works because the node is the first member of OB_CALL_RECORD, so both have the same
// address. The node must stay first.
OB_CALL_RECORD* newest_call(const COB_THIS* ctx) {
    const ShrList* calls = ctx->routines_in_use;
    return calls ? reinterpret_cast<OB_CALL_RECORD*>(calls->first) : nullptr;
}

// The record brings its own node, so linking it can't fail. In an empty list the new node becomes
// the last one too; otherwise the former first node gets it as its predecessor.
void add_call(ShrList* calls, OB_CALL_RECORD* call) {
    call->node = {nullptr, calls->first, &call->frame};
    (calls->first ? calls->first->previous : calls->last) = &call->node;
    calls->first = &call->node;
    ++calls->count;
}

// The list must not be empty. end_newest_call has looked up the newest call before it comes here.
void remove_newest_call(ShrList* calls) {
    ShrListNode* next = calls->first->next;
    (next ? next->previous : calls->last) = nullptr;
    calls->first = next;
    // The cursor could stand on the node that goes away.
    calls->cursor = nullptr;
    --calls->count;
}

// Instances that only the call's variables hold end here, while it still is the call in progress.
void end_newest_call(COB_THIS* ctx) {
    OB_CALL_RECORD* call = newest_call(ctx);
    ob_free_routine_copy(ctx, call->frame.routine);
    remove_newest_call(ctx->routines_in_use);
    // Both are read from the record, so they must be restored before its block is freed. The other
    // saved values, such as `pc` and `exec_class`, aren't put back here.
    ctx->curr_frame = call->frame.caller;
    ctx->curr_routine = call->frame.open_routine;
    if (call->is_own_block)
        shr_subpool_free(ctx->heap, call);
}

} // namespace

// Needs the list of calls to exist and the frame's routine to be set: the routine's code stands in
// when no code is running. The counterpart, end_newest_call, leaves `call_depth` to its callers.
void ob_push_call_record(COB_THIS* ctx, OB_CALL_RECORD* call) {
    OB_ROUTINE_FRAME& frame = call->frame;
    frame.caller = ctx->curr_frame;
    frame.open_routine = ctx->curr_routine;
    frame.exec_class = ctx->exec_class;
    frame.pc = ctx->pc;
    frame.pcode_block = ctx->pcode_block ? ctx->pcode_block : frame.routine->pcode;
    frame.debug_line = ctx->debug_line;
    frame.reported_line = ctx->reported_line;
    add_call(ctx->routines_in_use, call);
    ctx->curr_frame = &frame;
    ++ctx->call_depth;
}

OB_ROUTINE_ENTRY* ob_push_routine(COB_THIS* ctx, const OB_ROUTINE_ENTRY* routine, ShrSubpool subpool,
                                  uint16_t group, uint16_t handle, uint16_t module, uint32_t kind,
                                  uint32_t argument_count) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_push_routine");
    kx_log(ctx, OB_LOG_DECLARATIONS, u"Pushing Group_id = %d, Class_id = %04x, Mod_id = %d\n", group, handle,
           module);
    if (!ctx->routines_in_use)
        ctx->routines_in_use = shr_list_create(ctx->heap, ctx->session_subpool);
    // The record and the routine's copy share one block, with the copy right behind the record.
    // Freeing the record therefore frees the copy's memory too.
    void* block =
        shr_subpool_alloc(ctx->heap, sizeof(OB_CALL_RECORD) + ob_routine_copy_size(routine), subpool);
    // Nothing has been pushed at this point, so a failure of either allocation leaves the calls as
    // they were.
    if (!block || !ctx->routines_in_use) {
        shr_subpool_free(ctx->heap, block);
        return nullptr;
    }

    auto* call = static_cast<OB_CALL_RECORD*>(block);
    OB_ROUTINE_ENTRY* copy = ob_copy_routine_entry(routine, call + 1, subpool);
    call->frame.routine = copy;
    call->frame.group = group;
    call->frame.handle = handle;
    call->frame.module = module;
    call->frame.kind = kind;
    call->frame.argument_count = argument_count;
    call->is_own_block = true;
    ob_push_call_record(ctx, call);
    // Only now, so that the collector sees the instances that some variables start with.
    ob_init_global_vars(ctx, ob_group_data(ctx, group), &copy->variables, copy, argument_count);
    return copy;
}

// Without a call in the list the level is still left. Null comes back when no frame remains.
OB_ROUTINE_ENTRY* ob_pop_routine(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_pop_routine");
    if (const OB_CALL_RECORD* call = newest_call(ctx)) {
        kx_log(ctx, OB_LOG_DECLARATIONS, u"Popping Group_id = %d, Class_id = %04x, Mod_id = %d\n",
               call->frame.group, call->frame.handle, call->frame.module);
        end_newest_call(ctx);
    }
    // This goes before rt_leave_level, while `call_depth` still is the level of the call that
    // ended.
    if (ctx->watchpoints)
        rt_release_level_watchpoints(ctx, ctx->call_depth);
    rt_leave_level(ctx);
    return ctx->curr_frame ? ctx->curr_frame->routine : nullptr;
}

void ob_free_routine_frames(COB_THIS* ctx) {
    // The count is larger than the number of steps there can be, so the debugger's view is back at
    // the top before the frames below it are freed.
    ob_dbg_push_call_stack_ntimes(ctx, UINT32_MAX);
    while (newest_call(ctx)) {
        end_newest_call(ctx);
        if (ctx->watchpoints)
            rt_release_level_watchpoints(ctx, ctx->call_depth);
        // The level isn't left through rt_leave_level as in ob_pop_routine, so the depth is
        // counted down here, and not past 0.
        if (ctx->call_depth)
            --ctx->call_depth;
    }
}

// --- Instances and return slots ----------------------------------------------------------------------------

// Room for more frames behind the last one; null without memory.
static OB_RTINST_FRAME* add_frames(COB_THIS* ctx, OB_RTINST_STACK* stack, uint32_t number) {
    auto* block = shr_new_record<OB_RTINST_BLOCK>(ctx->heap, ctx->session_subpool);
    if (!block)
        return nullptr;
    block->older = stack->blocks;
    stack->blocks = block;
    // The last frame isn't linked here. When it is about to be used, ob_set_curr_rtinst_and_return
    // ties the next block to it.
    for (uint32_t i = 0; i + 1 < std::size(block->frames); ++i)
        block->frames[i].next = &block->frames[i + 1];
    // Numbers run on from block to block: if the last frame so far has number 7, the new block
    // starts with 8.
    for (OB_RTINST_FRAME& frame : block->frames)
        frame.number = number++;
    return block->frames;
}

static OB_RTINST_STACK* ob_create_rtinst_stack(COB_THIS* ctx) {
    auto* stack = shr_new_record<OB_RTINST_STACK>(ctx->heap, ctx->session_subpool);
    if (!stack)
        return nullptr;
    stack->first = stack->unused = add_frames(ctx, stack, 0);
    // The context hasn't been given the stack yet, so the next call simply tries again.
    if (!stack->first) {
        shr_subpool_free(ctx->heap, stack);
        return nullptr;
    }
    return ctx->rtinst_stack = stack;
}

OB_VALUE_SLOT* ob_set_curr_rtinst_and_return(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_RTINST_STACK* stack = ctx->rtinst_stack ? ctx->rtinst_stack : ob_create_rtinst_stack(ctx);
    if (!stack)
        return nullptr;
    OB_RTINST_FRAME* frame = stack->unused;
    // The successor is made before the frame is taken, so `unused` points to a frame at all times,
    // which KeptResult relies on. Without memory the function returns before the context has
    // changed.
    if (!frame->next)
        frame->next = add_frames(ctx, stack, frame->number + 1);
    if (!frame->next)
        return nullptr;
    stack->unused = frame->next;

    frame->below = stack->top;
    frame->stack_top = ctx->stack_top;
    frame->instance = ctx->curr_instance;
    frame->native_frame = ctx->native_frame;
    frame->native_count = ctx->native_call_kind;
    frame->result.node = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
    frame->result.node.slot = {OB_NO_GROUP, 0, 0};
    stack->top = frame;
    ctx->curr_instance = instance;
    ctx->native_frame = nullptr;
    ctx->native_call_kind = 0;
    // The last result may have been in this very frame, whose slot has just been reset.
    ctx->call_return = nullptr;
    return ctx->return_value = &frame->result;
}

// Takes the frame off the stack but not back into use: that is up to the caller, by way of
// `unused`. With no frame on the stack, the empty one clears the same fields of the context.
OB_RTINST_FRAME* ob_leave_rtinst_frame(COB_THIS* ctx) {
    static constexpr OB_RTINST_FRAME NOTHING = {};
    OB_RTINST_FRAME* top = ctx->rtinst_stack ? ctx->rtinst_stack->top : nullptr;
    const OB_RTINST_FRAME& left = top ? *top : NOTHING;
    ctx->curr_instance = left.instance;
    ctx->native_frame = left.native_frame;
    ctx->native_call_kind = left.native_count;
    ctx->return_value = left.below ? &left.below->result : nullptr;
    if (top)
        ctx->rtinst_stack->top = top->below;
    return top;
}

OB_VALUE_SLOT* ob_unset_curr_rtinst_and_return(COB_THIS* ctx) {
    // Must come first, since leaving the frame sets `return_value` to the slot of the frame below.
    ctx->call_return = ctx->return_value;
    if (OB_RTINST_FRAME* frame = ob_leave_rtinst_frame(ctx)) {
        ctx->rtinst_stack->unused = frame;
        // With a limit of 8, leaving frame 7 shortens the index and leaving frame 8 doesn't.
        if (frame->number < ctx->rtinst_stack->index_limit) [[unlikely]]
            ob_shorten_stack_index(ctx->rtinst_stack);
    }
    return ctx->return_value;
}

// The last result lies in the first unused frame, which the next call would overwrite. Moving
// `unused` on by one makes that call take the following frame.
KeptResult::KeptResult(COB_THIS* ctx) : ctx_(ctx), result_(ctx->call_return) {
    OB_RTINST_STACK* stack = ctx->rtinst_stack;
    if (stack && result_ == &stack->unused->result)
        frame_ = std::exchange(stack->unused, stack->unused->next);
}

KeptResult::~KeptResult() {
    // The frames are gone, and the result with them, so the old pointer must not be put back.
    if (!ctx_->rtinst_stack)
        return;
    // Calls made in the meantime must have returned by now, or their frames would be handed out
    // again.
    if (frame_)
        ctx_->rtinst_stack->unused = frame_;
    ctx_->call_return = result_;
}

void ob_free_rtinst_stack(COB_THIS* ctx) {
    OB_RTINST_STACK* stack = std::exchange(ctx->rtinst_stack, nullptr);
    if (!stack)
        return;
    ob_free_stack_index(stack);
    while (OB_RTINST_BLOCK* block = stack->blocks) {
        // The link is read before the block that holds it is freed.
        stack->blocks = block->older;
        shr_subpool_free(ctx->heap, block);
    }
    shr_subpool_free(ctx->heap, stack);
    ctx->return_value = ctx->call_return = nullptr;
}

// --- Groups ------------------------------------------------------------------------------------------------
// The list's cursor stands on the id of the group that was current before the present one. The nodes behind
// it are kept for the next groups, so that a call allocates none.

static void set_aside(COB_THIS* ctx, const OB_GROUP* group) {
    if (!ctx->group_stack)
        ctx->group_stack = shr_list_create(ctx->heap, ctx->session_subpool);
    ShrList* groups = ctx->group_stack;
    if (!groups)
        return;
    // Without a cursor nothing is set aside, so the first node is next, even if it still has an id
    // from an earlier call.
    ShrListNode* place = groups->cursor ? groups->cursor->next : groups->first;
    if (!place && shr_list_add(groups, nullptr))
        place = groups->last;
    if (place) {
        place->element = reinterpret_cast<void*>(uintptr_t{group ? group->id : OB_NO_GROUP});
        groups->cursor = place;
    }
}

void ob_push_current_group(COB_THIS* ctx, OB_GROUP* group) {
    // With nothing current and nothing set aside there is nothing to save, as a pop without a
    // cursor gives null anyway. Push A, then B: A's id is set aside for B. The first pop brings A
    // back and the second leaves none.
    const bool is_first = !ctx->curr_group && !(ctx->group_stack && ctx->group_stack->cursor);
    if (!is_first)
        set_aside(ctx, ctx->curr_group);
    ctx->curr_group = group;
}

void ob_pop_current_group(COB_THIS* ctx) {
    const ShrListNode* top = ctx->group_stack ? ctx->group_stack->cursor : nullptr;
    ctx->curr_group = nullptr;
    if (top) {
        // At the first node this makes the cursor null, which marks the list as empty though its
        // nodes remain.
        ctx->group_stack->cursor = top->previous;
        ctx->curr_group =
            ob_group_data(ctx, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(top->element)));
    }
}
