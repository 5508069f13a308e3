// The debugger's view of the calls in progress, and where the run is.
#include "classes/calls/obframe.h"

#include "classes/calls/obrtstack.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obgrptab.h"

#include <tuple>
#include <type_traits>

namespace {

// What a step down changes, but for the current instance. The frames stay where they are, below those of any
// calls that are made from the view.
auto view_of(COB_THIS* ctx) {
    return std::tie(ctx->curr_frame, ctx->curr_routine, ctx->call_depth, ctx->curr_group, ctx->args,
                    ctx->exec_class, ctx->pc, ctx->pcode_block, ctx->return_flag, ctx->line_index,
                    ctx->debug_line, ctx->reported_line);
}

template <class... Fields>
std::tuple<Fields...> values_of(const std::tuple<Fields&...>& fields) {
    return fields;
}

} // namespace

struct OB_SAVED_VIEW {
    OB_SAVED_VIEW* older;
    decltype(values_of(view_of(nullptr))) values;
    OB_RTINST_FRAME* instance; // set aside as by a call: there the collector sees it
    ShrListNode* group_place;
    void* group; // which the place had: calls made from the view use it too
};
static_assert(std::is_trivially_destructible_v<OB_SAVED_VIEW>);

// Sets the view aside; false without memory.
static bool save(COB_THIS* ctx) {
    void* block = shr_subpool_alloc(ctx->heap, sizeof(OB_SAVED_VIEW), ctx->session_subpool);
    if (!block || !ob_set_curr_rtinst_and_return(ctx, nullptr)) {
        shr_subpool_free(ctx->heap, block);
        return false;
    }
    OB_SAVED_VIEW*& newest = ctx->rtinst_stack->saved_views;
    ShrListNode* group_place = ctx->group_stack->cursor;
    newest = new (block) OB_SAVED_VIEW{newest, values_of(view_of(ctx)), ob_leave_rtinst_frame(ctx),
                                       group_place, group_place->element};
    return true;
}

uint32_t ob_dbg_pop_call_stack(COB_THIS* ctx) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    if (!frame || !ctx->group_stack || !ctx->group_stack->cursor || !save(ctx))
        return 0;
    ob_leave_rtinst_frame(ctx);
    ob_pop_current_group(ctx);
    ctx->curr_frame = frame->caller;
    ctx->curr_routine = frame->open_routine;
    if (ctx->call_depth)
        --ctx->call_depth;
    ctx->args = {};
    ctx->exec_class = frame->exec_class;
    ctx->pc = frame->pc;
    ctx->pcode_block = frame->pcode_block;
    ctx->debug_line = frame->debug_line;
    ctx->reported_line = frame->reported_line;
    rt_get_current_line(ctx); // sets the line index
    return 1;
}

uint32_t ob_dbg_push_call_stack(COB_THIS* ctx) {
    OB_SAVED_VIEW* saved = ctx->rtinst_stack ? ctx->rtinst_stack->saved_views : nullptr;
    if (!saved)
        return 0;
    ctx->rtinst_stack->saved_views = saved->older;
    view_of(ctx) = saved->values;
    ctx->rtinst_stack->top = saved->instance;
    ob_unset_curr_rtinst_and_return(ctx);
    ctx->call_return = nullptr;
    saved->group_place->element = saved->group;
    ctx->group_stack->cursor = saved->group_place;
    shr_subpool_free(ctx->heap, saved);
    return 1;
}

uint32_t ob_dbg_pop_call_stack_ntimes(COB_THIS* ctx, uint32_t count) {
    while (count > 0 && ob_dbg_pop_call_stack(ctx))
        --count;
    return count == 0;
}

void ob_dbg_push_call_stack_ntimes(COB_THIS* ctx, uint32_t count) {
    while (count > 0 && ob_dbg_push_call_stack(ctx))
        --count;
}

OB_STACK_LOCATION* ob_get_current_stack_location(COB_THIS* ctx) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    auto* location = frame ? shr_new_record<OB_STACK_LOCATION>(ctx->heap, ctx->session_subpool) : nullptr;
    if (!location)
        return nullptr;
    const OB_GROUP* group = ob_group_data(ctx, frame->group);
    const OB_TYPE_DESCRIPT* type = group ? ob_declared_descriptor(group, frame->handle) : nullptr;
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, frame->module) : nullptr;
    location->group = frame->group;
    location->handle = frame->handle;
    location->vtable_id = prototype ? prototype->vtable_id : OB_NO_ID;
    location->line = rt_get_current_line(ctx);
    location->context = ctx;
    return location;
}
