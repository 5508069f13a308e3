// `s += x` and `s = s + x` where the text or blob lies, so that it is built in linear time. Each stands for
// the instructions from the join to the assignment, and `operands` are those from the one that drops the two
// texts. 1 when it has done their work, 0 with nothing changed when they must do it.
#pragma once

#include "core/context/objapi.h"
#include "engine/instructions/sfhandler.h"

// The fast copy of the loop may put such an l-value in the place of a packet that nobody would hear of.
inline bool sf_leads_to_cell(const OBDATA& target) {
    return target.slot.flags & OB_SLOT_LVALUE && !target.is_packet();
}

// The room of such a slot can have a root holder of the instance whose field it is.
constexpr uint8_t SF_SLOT_HOLDS_INSTANCE = 4;
inline OB_OBJECT** sf_held_instance(OB_VALUE_SLOT* slot) {
    return reinterpret_cast<OB_OBJECT**>(slot->room);
}
// Before the slot is dropped. The instance may end.
inline void sf_let_go(COB_THIS* ctx, OB_VALUE_SLOT* slot) {
    if (slot->node.slot.flags & SF_SLOT_HOLDS_INSTANCE) [[unlikely]]
        ob_clear_instance_ref(ctx, sf_held_instance(slot));
}

// How an assignment's target lies in its slot.
enum SF_TARGET_MODE : uint16_t { SF_DIRECT = 0, SF_THROUGH_PACKET = 1, SF_ENDING_PACKET = 2 };

uint32_t sf_append_to_target(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*); // target, x
uint32_t sf_append_to_itself(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*); // target, its text, x
