// What the handlers of pushes share with the fast copy of the loop.
#pragma once

#include "core/values/otcells.h"
#include "engine/instructions/sfhandler.h"
#include "shr/values/shr_moment_parts.h"

#include <type_traits>

// The slot borrows the cell's data, and is marked so.
inline void sf_load(OB_VALUE_SLOT* slot, const OBDATA* cell, uint16_t group) {
    constexpr uint32_t POINTER = OB_NEW_POINTER & OB_STORAGE;
    uint32_t form; // the flags, and above them the type
    __builtin_memcpy(&form, &cell->flags, sizeof form);
    const bool is_instance = ob_is_class_type(static_cast<uint16_t>(form >> 16)) && !(form & OB_IS_ARRAY);
    if ((form & OB_STORAGE) == POINTER && !is_instance)
        form |= OB_BORROWED;
    const uint64_t rest = form | uint64_t{group} << 32; // as sf_set
    slot->node.value = cell->value;
    __builtin_memcpy(&slot->node.flags, &rest, sizeof rest);
}

inline void sf_load_lvalue(OB_VALUE_SLOT* slot, OBDATA* cell, uint16_t group) {
    sf_set(slot, cell, cell->flags, cell->type, group);
    slot->node.slot.flags = OB_SLOT_LVALUE;
}

// A date, a time or a very short text in the slot's room. It is marked as another's, since whoever keeps it
// has to copy it.
template <class Data>
void sf_lend_room(OB_VALUE_SLOT* slot, const Data& data, uint16_t type) {
    static_assert(sizeof data <= sizeof slot->room);
    if constexpr (std::is_same_v<Data, ShrDateTime>)
        shr_datetime_store(slot->room, data);
    else
        __builtin_memcpy(slot->room, &data, sizeof data);
    sf_set(slot, slot->room, OB_NEW_POINTER | OB_BORROWED, type);
}

// The literal in the pool of the open routine or of the current group; null unless it lies there whole.
const void* sf_find_literal(const COB_THIS* ctx, uint32_t reference, uint16_t type);

// The number of a field of the running instance, if the class whose routine this is has it. It is the same
// for heirs then. Else OB_NO_ID.
uint32_t sf_own_field(COB_THIS* ctx, uint32_t reference);

// As ot_slot_copy, but quick for a slot that was just written: the processor waits before it reads in one
// piece what it has stored in several.
inline void sf_move(OB_VALUE_SLOT* to, const OB_VALUE_SLOT* from) {
    if (ot_in_own_room(&from->node))
        ot_slot_copy(to, from);
    else
        sf_set(to, from->node.value, from->node.flags, from->node.type, from->node.slot.group);
}
