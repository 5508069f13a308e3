/*
 * Ends instances of mere data at once and frees what they own field by field. The checks come
 * first and change nothing: ob_can_end_at_once looks at the log, the instance's ties and the
 * stacks, and ob_end_data adds the holders and the class. They lean towards yes when asked whether
 * something may still refer to the instance, since a needless yes only costs the ordinary way,
 * while a wrong no would leave a slot with a freed value. The freeing then goes down through
 * arrays and parts, with end, free_value and free_array calling each other.
 */
#include "classes/instances/obdataend.h"

#include "classes/calls/obrtstack.h"
#include "classes/instances/obspares.h"
#include "classes/instances/obtraits.h"
#include "core/arrays/obarray.h"
#include "core/values/otcells.h"
#include "engine/calls/rtroutine.h"
#include "engine/loop/rtinstancecells.h"
#include "kx_log.h"

namespace {

// The structure in the field. An instance to which it only refers is none of its own.
OB_OBJECT_LOCAL* part_in(const OBDATA& field) {
    const bool has_part = ob_names_class(field.type) && !field.is_array() && !field.is_packet() &&
                          ob_subkind(field.flags) & OB_CLASS_AUTOMATIC;
    return has_part ? ob_as_local(field.instance) : nullptr;
}

bool may_have_result(OB_OBJECT_LOCAL* instance, const OB_VALUE_SLOT& result) {
    return ob_names_class(result.node.type) && ob_may_have(instance, result.node);
}

// Whether the cell may be one of the instance's, or of what it has.
bool may_have_cell(OB_OBJECT_LOCAL* instance, const OBDATA* cell) {
    // field(i) gives null behind the last field, which ends the loop.
    for (uint32_t i = 0; const OBDATA* field = instance->field(i); ++i) {
        const bool has_parts = field->storage() == OB_KIND_POINTER && field->data && !field->is_packet();
        // An array is a yes without a search, as the cell might be one of its elements.
        if (field == cell || (has_parts && field->is_array()))
            return true;
        OB_OBJECT_LOCAL* part = has_parts ? part_in(*field) : nullptr;
        if (part && may_have_cell(part, cell))
            return true;
    }
    return false;
}

// Whether the slot has borrowed a value, has something of the instance, or is about to assign to a cell of
// it.
bool may_refer(const OBDATA& node, OB_OBJECT_LOCAL* instance) {
    if (node.is_packet()) {
        // A packet that the slot doesn't own is not followed. In one that it owns, only a plain
        // cell can be compared, so other kinds count as a yes.
        const OB_REFPAK* packet = node.slot.flags & OB_SLOT_OWNS_PACKET ? node.packet : nullptr;
        return packet && (packet->kind != OB_REFPAK_CELL || may_have_cell(instance, packet->cell));
    }
    if (node.slot.flags & OB_SLOT_LVALUE)
        return may_have_cell(instance, node.cell);
    return (node.flags & OB_BORROWED || ob_names_class(node.type)) && ob_may_have(instance, node);
}

// The same for all slots and results. Among many the ordinary way finds each value by their index.
bool stacks_may_refer(const COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    constexpr ptrdiff_t FEW_SLOTS = 256;
    constexpr uint32_t FEW_FRAMES = 64;
    const OB_RTINST_STACK* stack = ctx->rtinst_stack;
    // Beyond the limits the answer is yes without a look: 256 slots are still searched, 257 are
    // not.
    if (ctx->stack_top - ctx->stack_base > FEW_SLOTS || (stack && stack->unused->number > FEW_FRAMES) ||
        instance == ctx->curr_instance || instance == ctx->pending_exception ||
        instance == ctx->saved_exception ||
        (ctx->return_value && may_have_result(instance, *ctx->return_value)) ||
        (ctx->call_return && may_have_result(instance, *ctx->call_return)))
        return true;
    for (const OB_RTINST_FRAME* frame = stack ? stack->first : nullptr; stack && frame != stack->unused;
         frame = frame->next) {
        if (frame->instance == instance || may_have_result(instance, frame->result))
            return true;
    }
    // It is mostly one of the last that does.
    for (const OB_VALUE_SLOT* slot = ctx->stack_top; slot != ctx->stack_base;) {
        // stack_top lies one behind the last slot in use, so the step down comes before the
        // access.
        const OBDATA& node = (--slot)->node;
        const bool is_mere_number =
            !(node.flags & OB_BORROWED) && !node.slot.flags && !ob_names_class(node.type);
        if (!is_mere_number && may_refer(node, instance))
            return true;
    }
    return false;
}

// A parent or an underlying object ties the instance to others, and then it has to end the
// ordinary way.
bool ends_silently(OB_OBJECT_LOCAL* instance) {
    return !instance->parent() && !instance->underlying_object;
}

void end(COB_THIS* ctx, OB_OBJECT_LOCAL* instance);
void free_value(COB_THIS* ctx, OBDATA* cell);

void free_array(COB_THIS* ctx, OB_NARRAY* array) {
    // Only values that the array owns and that aren't mere words need freeing one by one; for the
    // rest it is enough to free the array.
    for (uint32_t i = 0; array->owns_values && !ob_has_word_elements(array) && i < array->used(); ++i)
        free_value(ctx, ob_narray_cell(array, i));
    ob_narray_free(ctx, array);
}

// Of a field, or an element of one.
void free_value(COB_THIS* ctx, OBDATA* cell) {
    if (cell->storage() != OB_KIND_POINTER || !cell->data)
        return;
    // Such a cell may have something that isn't its own, so its block must not be freed directly.
    if (cell->flags & (OB_REFERENCE | OB_BORROWED | OB_NULL))
        return ot_free_out_node(ctx, cell);
    // The cell is cleared before the array goes, so that it doesn't point to freed elements in the
    // meantime.
    if (cell->is_array())
        return free_array(ctx, std::exchange(cell->array, nullptr));
    if (!ob_names_class(cell->type))
        return ob_free_block(ctx, cell);
    OB_OBJECT_LOCAL* part = ob_as_local(cell->instance);
    // The part may take the short way only if it meets the same demands as an instance that ends
    // here.
    if (!part || !ob_is_mere_value(part->runtimeClass()) || !ends_silently(part) ||
        !ob_class_traits(ctx, part->runtimeClass()).is_data)
        return ot_free_out_node(ctx, cell);
    // The cell gives up its hold first. If others still hold the part it lives on, and only with a
    // count of 0 does it end.
    part->removeReference(&cell->instance);
    if (!part->holderCount())
        end(ctx, part);
}

// A short block stays for the next instance.
bool can_stay(const OBDATA& field) {
    // Whoever fills the instance next has to reckon with such a block: initializeFields frees it
    // before it overwrites the cell.
    constexpr size_t SHORT_BLOCK = 64;
    constexpr uint16_t SHAPE = OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED | OB_NULL;
    return (field.flags & SHAPE) == (OB_NEW_POINTER & SHAPE) && field.type < OB_VALUE_TYPES &&
           field.type != OB_BINARY && field.data && shr_block_size(field.data) <= SHORT_BLOCK;
}

// Weak holders read null from now on.
void end(COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    // Holders are cleared before anything is freed, and the instance leaves its group's list while
    // its class can still be asked for. recycle() comes last, as the instance may be given out
    // again after it.
    instance->releaseHolders();
    ob_remove_from_instance_list(ctx, instance->runtimeClass()->group, instance);
    for (OBDATA& field : instance->allFields()) {
        if (!can_stay(field))
            free_value(ctx, &field);
    }
    instance->recycle();
}

} // namespace

// A slot can be out of date, so that what it has is only compared.
bool ob_may_have(OB_OBJECT_LOCAL* instance, const OBDATA& value) {
    // Without a value the answer is no, and for the instance itself it is yes.
    if (!value.value || value.instance == instance)
        return value.value;
    for (const OBDATA& field : instance->allFields()) {
        if (field.storage() != OB_KIND_POINTER || !field.data)
            continue;
        OB_OBJECT_LOCAL* part = part_in(field);
        // A field that merely refers to another instance doesn't own it, so an equal pointer there
        // is no match.
        const bool is_own = part || !ob_names_class(field.type);
        if (field.is_array() || (is_own && field.data == value.data) || (part && ob_may_have(part, value)))
            return true;
    }
    return false;
}

bool ob_can_end_at_once(COB_THIS* ctx, OB_OBJECT* instance, bool is_on_no_stack) {
    const bool is_noticed =
        ctx->code_kind == RT_MACHINE_CODE || ctx->records_activities || shr_log_wanted(ctx->log);
    OB_OBJECT_LOCAL* local = ob_as_local(instance);
    // The search of the stacks is the dearest test and comes last; is_on_no_stack leaves it out.
    return local && !is_noticed && ends_silently(local) && (is_on_no_stack || !stacks_may_refer(ctx, local));
}

void ob_end_at_once(COB_THIS* ctx, OB_OBJECT* instance) {
    // Checks nothing itself: ob_can_end_at_once must have said yes, and no holder may be left that
    // still needs the instance.
    end(ctx, ob_as_local(instance));
}

bool ob_end_data(COB_THIS* ctx, OB_OBJECT* instance, bool is_on_no_stack) {
    if (instance->holderCount() || !rt_ends_quietly(ctx, instance) ||
        !ob_can_end_at_once(ctx, instance, is_on_no_stack))
        return false;
    ob_end_at_once(ctx, instance);
    return true;
}
