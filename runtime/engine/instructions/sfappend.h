// `s += x` and `s = s + x` where the text or blob lies, so that it is built in linear time. Each stands for
// the instructions from the join to the assignment, and `operands` are those from the one that drops the two
// texts. 1 when it has done their work, 0 with nothing changed when they must do it.
#pragma once

#include "engine/instructions/sfhandler.h"

// The fast copy of the loop may put such an l-value in the place of a packet that nobody would hear of.
inline bool sf_leads_to_cell(const OBDATA& target) {
    return target.slot.flags & OB_SLOT_LVALUE && !target.is_packet();
}

uint32_t sf_append_to_target(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*); // target, x
uint32_t sf_append_to_itself(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*); // target, its text, x
