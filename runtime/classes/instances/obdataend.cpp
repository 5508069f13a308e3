#include "classes/instances/obdataend.h"

#include "classes/calls/obrtstack.h"
#include "classes/instances/obtraits.h"
#include "core/values/otcells.h"
#include "engine/loop/rtinstancecells.h"
#include "numbers/slots.h"

namespace {

// The structure in the field. An instance to which it only refers is none of its own.
OB_OBJECT_LOCAL* part_in(const OBDATA& field) {
    const bool has_part = ob_names_class(field.type) && !field.is_array() && !field.is_packet() &&
                          ob_subkind(field.flags) & OB_CLASS_AUTOMATIC;
    return has_part ? ob_as_local(field.instance) : nullptr;
}

// Whether the value may be the instance or something that it has. A slot can be out of date, so that what it
// has is only compared.
bool may_have(OB_OBJECT_LOCAL* instance, const OBDATA& value) {
    if (!value.value || value.instance == instance)
        return value.value;
    for (uint32_t i = 0; const OBDATA* field = instance->field(i); ++i) {
        if (field->storage() != OB_KIND_POINTER || !field->data)
            continue;
        OB_OBJECT_LOCAL* part = part_in(*field);
        const bool is_own = part || !ob_names_class(field->type);
        if (field->is_array() || (is_own && field->data == value.data) || (part && may_have(part, value)))
            return true;
    }
    return false;
}
bool may_have_result(OB_OBJECT_LOCAL* instance, const OB_VALUE_SLOT& result) {
    return ob_names_class(result.node.type) && may_have(instance, result.node);
}

// Whether the cell may be one of the instance's, or of what it has.
bool may_have_cell(OB_OBJECT_LOCAL* instance, const OBDATA* cell) {
    for (uint32_t i = 0; const OBDATA* field = instance->field(i); ++i) {
        const bool has_parts = field->storage() == OB_KIND_POINTER && field->data && !field->is_packet();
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
        const OB_REFPAK* packet = node.slot.flags & OB_SLOT_OWNS_PACKET ? node.packet : nullptr;
        return packet && (packet->kind != OB_REFPAK_CELL || may_have_cell(instance, packet->cell));
    }
    if (node.slot.flags & OB_SLOT_LVALUE)
        return may_have_cell(instance, node.cell);
    return (node.flags & OB_BORROWED || ob_names_class(node.type)) && may_have(instance, node);
}

// The same for all slots and results. Among many the ordinary way finds each value by their index.
bool stacks_may_refer(const COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    constexpr ptrdiff_t FEW_SLOTS = 256;
    constexpr uint32_t FEW_FRAMES = 64;
    const OB_RTINST_STACK* stack = ctx->rtinst_stack;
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
        const OBDATA& node = (--slot)->node;
        const bool is_mere_number =
            !(node.flags & OB_BORROWED) && !node.slot.flags && !ob_names_class(node.type);
        if (!is_mere_number && may_refer(node, instance))
            return true;
    }
    return false;
}

bool ends_silently(COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    OB_OBJECT* parent = nullptr;
    instance->getParent(&parent);
    return !parent && !instance->underlying_object &&
           instance->runtimeClass()->ignoresEvent(ctx, slots::korvobject::on_destroy);
}

bool is_data(COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    OB_RUNTIME_CLASS* type = instance->runtimeClass();
    return ob_is_mere_value(type) && ob_class_traits(ctx, type).is_data && ends_silently(ctx, instance);
}

void end(COB_THIS* ctx, OB_OBJECT_LOCAL* instance);

void end_field(COB_THIS* ctx, OBDATA* field) {
    if (field->storage() != OB_KIND_POINTER || !field->data)
        return;
    const bool is_plain = !field->is_array() && !(field->flags & (OB_REFERENCE | OB_BORROWED | OB_NULL));
    OB_OBJECT_LOCAL* part = is_plain && ob_names_class(field->type) ? ob_as_local(field->instance) : nullptr;
    if (part && is_data(ctx, part)) {
        part->removeReference(&field->instance);
        if (!part->holderCount())
            end(ctx, part);
    } else if (is_plain && !ob_is_class_type(field->type)) {
        shr_subpool_free(ctx->heap, field->data);
    } else {
        ot_free_out_node(ctx, field);
    }
}

// Weak holders read null from now on.
void end(COB_THIS* ctx, OB_OBJECT_LOCAL* instance) {
    instance->releaseHolders();
    ob_remove_from_instance_list(ctx, instance->runtimeClass()->group, instance);
    for (uint32_t i = 0; OBDATA* field = instance->field(i); ++i)
        end_field(ctx, field);
    delete instance;
}

} // namespace

bool ob_end_data(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_OBJECT_LOCAL* local = ob_as_local(instance);
    if (!local || local->holderCount() || !ends_silently(ctx, local) || !rt_ends_quietly(ctx, local) ||
        stacks_may_refer(ctx, local))
        return false;
    end(ctx, local);
    return true;
}
