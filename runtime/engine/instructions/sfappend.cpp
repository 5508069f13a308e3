/*
 * Appends a text or blob to the variable that holds it, without building a joined copy first. Both
 * entry points find the target's slot below the other operands, get its cell from cell_of and hand
 * both to append. That first checks that no other slot on the stack relies on the old data, then
 * grows the cell and pops the slots. A 0 comes back before anything is popped, so the ordinary
 * instructions still find their operands.
 */
#include "engine/instructions/sfappend.h"

#include "classes/calls/obstackindex.h"
#include "classes/instances/obobjloc.h"
#include "core/values/otassign.h"
#include "core/values/ottext.h"
#include "engine/instructions/sfnumber.h"

#include <algorithm>

namespace {

enum Operand { DROP, ASSIGN, MODE };

// Null when somebody is to hear of the store.
OBDATA* cell_of(const OBDATA& target, uint16_t mode) {
    if (mode == SF_DIRECT || !target.value || sf_leads_to_cell(target))
        return target.cell;
    const OB_REFPAK* packet = target.packet;
    if (packet->kind == OB_REFPAK_CELL)
        return packet->cell;
    OB_OBJECT_LOCAL* instance = packet->kind == OB_REFPAK_FIELD ? ob_as_local(packet->instance) : nullptr;
    return instance ? instance->quietField(static_cast<const OB_MEMBER_REFPAK*>(packet)->field) : nullptr;
}

bool owns_data(const OBDATA& cell, uint16_t type) {
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;
    return cell.type == type && (cell.flags & SHAPE) == (OB_NEW_POINTER & SHAPE) && cell.data;
}

// A blob of fixed length doesn't grow.
bool extend(COB_THIS* ctx, OBDATA* cell, const OB_VALUE_SLOT* suffix) {
    if (cell->type == OB_STRING)
        return ot_append_text(ctx, &cell->text, sf_text(ctx, suffix));
    const auto* bytes = sf_data<OB_BLOB>(ctx, suffix);
    return bytes && !cell->declared && ot_append_blob(ctx, &cell->blob, bytes);
}

uint32_t append(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* target, OBDATA* cell) {
    OB_VALUE_SLOT* suffix = sf_slot(ctx);
    const auto borrows = [&](const OB_VALUE_SLOT& slot) {
        return slot.node.data == cell->data;
    };
    // The order matters: extend comes last because it can replace the cell's data, which a slot
    // that shares the pointer would go on using. With s += s the suffix itself is such a slot, so
    // the ordinary instructions do that join.
    if (!owns_data(*cell, operands[ASSIGN] == SM_ASSIGN_STRING ? OB_STRING : OB_BINARY) ||
        suffix->node.is_null() || borrows(*suffix) ||
        std::any_of(ob_search_stacks(ctx, cell->data).slot, target, borrows) || !extend(ctx, cell, suffix))
        return 0;
    if (operands[DROP] == SM_FREE_POP)
        ot_free_val_ptr(ctx, &suffix->node);
    sf_let_go(ctx, target);
    ctx->stack_top = target;
    if (operands[MODE] == SF_ENDING_PACKET && target->node.slot.flags & OB_SLOT_OWNS_PACKET)
        ot_free_refpak(ctx, target->node.packet);
    return 1;
}

} // namespace

uint32_t sf_append_to_target(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* target = sf_slot(ctx, 2);
    OBDATA* cell = cell_of(target->node, operands[MODE]);
    return cell && append(ctx, operands, target, cell);
}

uint32_t sf_append_to_itself(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* target = sf_slot(ctx, 3);
    OBDATA* cell = cell_of(target->node, operands[MODE]);
    // In s = s + x the left slot shares its data with the target's cell. In t = s + x it doesn't,
    // and the join has to run.
    const OBDATA& left = target[1].node;
    return cell && left.data == cell->data && !left.is_null() && append(ctx, operands, target, cell);
}
