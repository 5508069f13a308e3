// Slots made from the cells of fields and array elements, and the end of what a slot owns.
#pragma once

#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "engine/calls/rtargs.h"
#include "engine/instructions/sfpush.h"
#include "engine/operators/otany.h"
#include "engine/operators/otanynumber.h"
#include "groups/loading/obgrptab.h"

// The cell's value as it is; its data stays the cell's. A constant is looked up in the group.
inline void sf_set_borrowed(COB_THIS* ctx, OB_VALUE_SLOT* slot, const OBDATA& cell, uint16_t group) {
    sf_load(slot, &cell, group);
    if (cell.storage() == OB_KIND_CONSTANT) [[unlikely]]
        ot_deref_const_node(ctx, ob_group_data(ctx, group), &slot->node);
}

// The cell's value as an opcode with that suffix reads it: without one (OB_VOID) borrowed, as DOUBLE,
// LONGLONG or DEC in the slot's room, as ANY with data of its own. The slot is the topmost one.
template <OB_VALUE_TYPE AS>
void sf_set_value(COB_THIS* ctx, OB_VALUE_SLOT* slot, const OBDATA& cell, uint16_t group) {
    sf_set_borrowed(ctx, slot, cell, group);
    if constexpr (sf_is_in_room(AS)) {
        sf_set_number<AS>(slot, ot_any_number<AS>(ctx, &slot->node), slot->node.is_null());
    } else if (AS == OB_ANY && (slot->node.storage() == OB_KIND_POINTER || slot->node.is_null())) {
        const OBDATA borrowed = sf_pop(ctx)->node;
        ot_push_value_copy(ctx, &borrowed, group, false);
    }
}

// What stands for a value that couldn't be read.
template <OB_VALUE_TYPE AS>
void sf_set_missing(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint16_t group) {
    const auto flags = static_cast<uint16_t>((slot->node.flags & ~OB_IS_ARRAY) | OB_NULL);
    sf_set_value<AS>(ctx, slot, ob_node(nullptr, flags, slot->node.type), group);
}

// The slot owns the packet. 1, or 0 without one.
inline uint32_t sf_set_packet(OB_VALUE_SLOT* slot, OB_REFPAK* packet) {
    if (!packet)
        return 0;
    sf_set(slot, packet, (packet->flags & ~OB_REFERENCE) | OB_REF_PACKET, packet->type, packet->group);
    slot->node.slot.flags = OB_SLOT_LVALUE | OB_SLOT_OWNS_PACKET;
    return 1;
}

// The slot gets the packet, which leads to a cell, in its own room. In an unseen call the cell may have
// borrowed its text, but not once the call is entered.
inline void sf_refer(OB_VALUE_SLOT* slot, OB_REFPAK packet) {
    packet.flags &= ~OB_BORROWED;
    sf_set_packet(slot, new (slot->room) OB_REFPAK(packet));
}

// Frees the text, blob, date or array of a value, unless it is borrowed. Slots hold no instances, so one that
// nobody else holds, as a call gives it, ends here: its destructor can run.
inline void sf_release_value(COB_THIS* ctx, OBDATA* node) {
    if (node->is_array())
        return ot_free_array(ctx, node);
    if (node->storage() != OB_KIND_POINTER || ot_is_number(node->type))
        return;
    OB_OBJECT* instance = node->is_object() ? node->instance : nullptr;
    ot_free_val_ptr(ctx, node);
    if (instance && !instance->holderCount()) [[unlikely]]
        ob_clear_instance_ref(ctx, &instance);
}
