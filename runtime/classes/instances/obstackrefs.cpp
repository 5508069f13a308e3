// The instances that the session's stacks refer to.
#include "classes/calls/obframe.h"

#include "classes/calls/obstackindex.h"
#include "classes/instances/obobjloc.h"
#include "groups/loading/obcollect.h"
#include "kx_log.h"

#include <span>

// --- The runtime-instance stack ----------------------------------------------------------------------------

namespace {

// Calls `visit` for each word that holds the current instance, now or when a call has returned. This and the
// next look at the frames from `from` on.
template <class Visit>
void for_each_instance(COB_THIS* ctx, OB_RTINST_FRAME* from, Visit visit) {
    // The visitor gets the word itself, not a copy, so that it can clear it. `from` must be a
    // frame that leads to `unused`, as the loop stops nowhere else.
    visit(ctx->curr_instance);
    if (const OB_RTINST_STACK* stack = ctx->rtinst_stack) {
        for (OB_RTINST_FRAME* frame = from; frame != stack->unused; frame = frame->next)
            visit(frame->instance);
    }
}

// Calls `visit` for each result and for the cells of compiled code, until it returns true; tells whether it
// did.
template <class Visit>
bool any_cell(COB_THIS* ctx, OB_RTINST_FRAME* from, Visit visit) {
    // A null `first` counts as no cells, and void cells are passed over. The results below are
    // visited even when they are void.
    const auto any_native_cell = [&](OBDATA* first, uint32_t count) {
        for (OBDATA& cell : std::span(first, first ? count : 0)) {
            if (cell.type != OB_VOID && visit(&cell))
                return true;
        }
        return false;
    };
    // The running call's cells lie in the context, with native_call_kind as their number; those of
    // the calls that wait lie in their frames.
    if (any_native_cell(ctx->native_frame, ctx->native_call_kind) ||
        (ctx->call_return && visit(&ctx->call_return->node)))
        return true;
    if (const OB_RTINST_STACK* stack = ctx->rtinst_stack) {
        for (OB_RTINST_FRAME* frame = from; frame != stack->unused; frame = frame->next) {
            if (visit(&frame->result.node) || any_native_cell(frame->native_frame, frame->native_count))
                return true;
        }
    }
    return false;
}

} // namespace

void ob_forget_rtinst_in_stack(COB_THIS* ctx, OB_OBJECT* instance) {
    // Frames before the one that the search yields aren't visited. From there on every word is
    // looked at, since several can hold the same instance.
    OB_RTINST_FRAME* const from = ob_search_stacks(ctx, instance).frame;
    for_each_instance(ctx, from, [&](OB_OBJECT*& word) {
        if (word == instance)
            word = nullptr;
    });
    any_cell(ctx, from, [&](OBDATA* cell) {
        if (cell->instance == instance)
            cell->instance = nullptr;
        // False keeps the walk going; true would leave later cells with the address of an ended
        // instance.
        return false;
    });
}

uint32_t ob_is_rtinst_in_stack(COB_THIS* ctx, const OB_OBJECT* instance) {
    OB_RTINST_FRAME* const from = ob_search_stacks(ctx, instance).frame;
    bool found = false;
    for_each_instance(ctx, from, [&](const OB_OBJECT* held) { found |= held == instance; });
    // The cells are searched only when no current-instance word matched, and that search stops at
    // the first hit.
    return found || any_cell(ctx, from, [&](const OBDATA* cell) { return cell->instance == instance; });
}

// --- For the collector -------------------------------------------------------------------------------------

void ob_mark_references_in_rtinst_stack(COB_THIS* ctx) {
    // Unlike the two functions above, the collector starts at the very first frame: an instance
    // whose holder it missed would count as unused.
    OB_RTINST_FRAME* const from = ctx->rtinst_stack ? ctx->rtinst_stack->first : nullptr;
    for_each_instance(ctx, from, [](OB_OBJECT* instance) {
        if (instance)
            instance->markUsed();
    });
    any_cell(ctx, from, [&](const OBDATA* cell) {
        ob_mark_value_references(ctx, cell);
        return false;
    });
}

// A slot with a variable's address leads to the variable, if that can refer to instances.
static const OBDATA* value_of(const OB_VALUE_SLOT& slot) {
    // The slot of an integer variable's address is returned as it is, while that of an array
    // variable gives the variable's own cell. The result can be null, which the caller checks.
    const OBDATA& node = slot.node;
    const bool leads_on =
        node.slot.flags & OB_SLOT_LVALUE && !node.is_packet() && (node.is_array() || node.is_object());
    return leads_on ? node.cell : &node;
}

void ob_mark_object_references_in_stacks(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_COLLECTOR, "ob_mark_object_references_in_stacks");
    ob_mark_references_in_rtinst_stack(ctx);
    if (ctx->return_value)
        ob_mark_value_references(ctx, &ctx->return_value->node);
    // `stack_top` is the first free slot and isn't looked at.
    for (const OB_VALUE_SLOT* slot = ctx->stack_base; slot < ctx->stack_top; ++slot) {
        if (const OBDATA* value = value_of(*slot))
            ob_mark_value_references(ctx, value);
    }
    // The variables of every routine that is still running count as holders, not just those of the
    // innermost one.
    const ShrListNode* call = ctx->routines_in_use ? ctx->routines_in_use->first : nullptr;
    for (; call; call = call->next) {
        const OB_LOOKUP* variables = static_cast<OB_ROUTINE_FRAME*>(call->element)->routine->variables.lookup;
        for (const OB_LOOKUP_ENTRY& variable : std::span(variables->entries, variables->used)) {
            // The flags are masked first, as they carry other bits too. Variables with any other
            // kind of reference are passed over here.
            const uint16_t reference = variable.node.flags & OB_REFERENCE;
            if (variable.is_defined() && (reference == OB_REF_PLAIN || reference == OB_REF_READONLY))
                ob_mark_value_references(ctx, &variable.node);
        }
    }
}

void ob_mark_routine_groups_used(COB_THIS* ctx, OB_GROUP* group) {
    const ShrListNode* call = ctx->routines_in_use ? ctx->routines_in_use->first : nullptr;
    // Groups are compared by id, and the first running call that matches is enough. Without one
    // the group is left unmarked by this function.
    while (call && static_cast<OB_ROUTINE_FRAME*>(call->element)->group != group->id)
        call = call->next;
    if (call)
        ob_mark_group_used(ctx, group);
}
