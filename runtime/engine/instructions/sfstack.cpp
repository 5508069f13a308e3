// The instructions that drop and move slots, jump, and end the routine or the application.
#include "core/context/obcurent.h"
#include "core/context/otcontrol.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/sfarray.h"
#include "engine/instructions/sfvalue.h"
#include "engine/loop/rtengine.h"
#include "numbers/errors.h"
#include "shr/services/shr_service.h"

// It has the shape of a handler, so that it can stand in the table. Operands::run calls it with
// null for the operands and the scratch slot, so it must read neither.
uint32_t sf_refuse(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    rt_error(ctx, errors::internal);
    return 0;
}

namespace {

// --- Slots -------------------------------------------------------------------------------------------------

template <bool FREE>
uint32_t drop(COB_THIS* ctx, const uint16_t* = nullptr, OB_VALUE_SLOT* = nullptr) {
    // Popping only lowers the top; the slot can still be read and freed until something is pushed
    // over it.
    OB_VALUE_SLOT* slot = sf_pop(ctx);
    if (FREE)
        ot_free_val_ptr(ctx, &slot->node);
    return 1;
}

uint32_t push_result(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT* scratch) {
    ot_slot_copy(sf_push(ctx), scratch);
    sf_clear(scratch); // the result has one owner, and a call that fails leaves none
    return 1;
}

// The first flag is for the topmost slot, the second for the one below. SM_POP_FREE is thus
// <false, true>: the upper slot is just dropped, and the value of the lower one is freed.
template <bool FREE_UPPER, bool FREE_LOWER>
uint32_t replace_two(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    drop<FREE_UPPER>(ctx);
    drop<FREE_LOWER>(ctx);
    return push_result(ctx, operands, scratch);
}

uint32_t replace_many(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    // Nothing is freed here, so this is only for slots that own no data.
    ctx->stack_top -= operands[0];
    return push_result(ctx, operands, scratch);
}

uint32_t free_node(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // The slot is emptied where it lies, and the stack keeps its height.
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    if (slot->node.is_object())
        rt_discard_if_unheld(ctx, slot);
    else
        ot_free_out_node(ctx, &slot->node);
    return 1;
}

uint32_t free_packet(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    rt_discard_slot(ctx, sf_slot(ctx, operands[0]));
    return 1;
}

uint32_t free_invocation_arguments(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    OBDATA& arguments = sf_slot(ctx, operands[0])->node;
    const uint32_t reference = sf_long_operand(operands + 1);
    // Only an array that the slot owns may be freed here. An empty value passes, and is then
    // handed on without modes.
    if (arguments.value && (!sf_array(arguments) || arguments.flags & OB_BORROWED))
        return sf_refuse(ctx, operands, scratch);
    const uint8_t* modes = nullptr;
    if (reference != OB_NO_CONST && arguments.array) {
        const uint32_t count = arguments.array->used();
        modes = ob_find_const(ctx, ctx->curr_group, reference);
        // The modes are read as 16-bit words, one for each argument, so the reference must be even
        // and both their first and last byte must be found. With 3 arguments at 40 they take bytes
        // 40 to 45, and 45 is checked. Without arguments there is no last byte to look for.
        if (!modes || reference % 2 ||
            (count && !ob_find_const(ctx, ctx->curr_group, reference + 2 * count - 1)))
            return sf_refuse(ctx, operands, scratch);
    }
    return ot_free_inv_meth_args(ctx, &arguments.array, reinterpret_cast<const uint16_t*>(modes));
}

bool lies_in_room(const OBDATA& node) {
    return sf_is_in_room(static_cast<OB_VALUE_TYPE>(node.type)) && !node.is_array();
}

// target, operand -> target, its value, operand
uint32_t insert_target_value(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OBDATA& target = sf_slot(ctx, 2)->node;
    const OBDATA* cell =
        target.is_packet() && target.packet ? ot_packet_cell(ctx, target.packet) : target.cell;
    OB_VALUE_SLOT* value = sf_slot(ctx);
    // Depth counts from 1 at the top, so the target is slot 2. The operand moves to the free slot
    // above the top before its old place is overwritten.
    ot_slot_copy(value + 1, value);
    if (!cell)
        sf_clear(value);
    else if (lies_in_room(*cell))
        sf_set_value<OB_ANY>(ctx, value, *cell, target.slot.group);
    else
        sf_set_borrowed(ctx, value, *cell, target.slot.group);
    // The top rises only now, because sf_set_value may pop its slot and push a copy in its place.
    // Raised earlier, it would pop the moved operand instead.
    sf_push(ctx);
    return 1;
}

uint32_t discard_value(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    rt_discard_slot(ctx, sf_pop(ctx));
    return 1;
}

// --- Control -----------------------------------------------------------------------------------------------

uint32_t jump(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    ctx->pc = operands[0];
    return 1;
}

uint32_t jump_true(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OBDATA& condition = sf_pop(ctx)->node;
    // Null never jumps here, but does in jump_false, so it counts as false in both. Only the low
    // 16 bits are compared: a 2 would make neither of them jump.
    if (!condition.is_null() && static_cast<uint16_t>(condition.value) == 1)
        ctx->pc = operands[0];
    return 1;
}

uint32_t jump_false(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OBDATA& condition = sf_pop(ctx)->node;
    if (condition.is_null() || static_cast<uint16_t>(condition.value) == 0)
        ctx->pc = operands[0];
    return 1;
}

uint32_t end_routine(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    // The handler itself succeeds; the flag is what marks the routine as ended.
    ctx->return_flag = 1;
    return 1;
}

uint32_t store_return_value(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // With 0 there is no value on the stack, so no slot may be popped.
    if (operands[0]) {
        ot_set_return_from_slot(ctx, sf_slot(ctx), sf_slot(ctx)->node.slot.group);
        sf_pop(ctx);
    } else {
        ot_no_return_val(ctx);
    }
    return 1;
}

bool is_serving() {
    ShrComponentService* server = shr_get_component_service(SHR_SERVICE_STATE);
    // Without a service the state is taken as 0, which isn't among those that count as serving.
    const int32_t state = server ? server->state() : 0;
    return state == 1 || state == 2 || state == 3 || state == 5;
}

uint32_t halt(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // A component has no right to end the process that serves it: the script gets an error, and
    // stop isn't set here.
    if (is_serving()) {
        rt_error(ctx, errors::halt_in_component);
        return 1;
    }
    // The operand is turned round: 0 is passed as true, anything else as false.
    ot_halt(ctx, operands[0] == 0);
    ctx->stop = 1; // In the application's close event that is all: the event ends.
    return 0;
}

uint32_t do_nothing(COB_THIS*, const uint16_t*, OB_VALUE_SLOT*) {
    return 1;
}

} // namespace

void sf_enter_stack_handlers(RT_HANDLERS& table) {
    table[SM_PUSH_RESULT] = push_result;
    table[SM_POP] = drop<false>;
    table[SM_FREE] = drop<true>;
    table[SM_POP_POP] = replace_two<false, false>;
    table[SM_POP_FREE] = replace_two<false, true>;
    table[SM_FREE_POP] = replace_two<true, false>;
    table[SM_FREE_FREE] = replace_two<true, true>;
    table[SM_POP_N_TIMES] = replace_many;
    table[SM_FREE_NODE_N] = free_node;
    table[SM_FREE_REF_PAK_N] = free_packet;
    table[SM_FREE_INV_METH_ARGS] = free_invocation_arguments;
    table[SM_DUP_STACKED_LVALUE] = insert_target_value;
    table[SM_LVALUE_EXPR] = discard_value;
    table[SM_JUMP] = jump;
    table[SM_JUMPTRUE] = jump_true;
    table[SM_JUMPFALSE] = jump_false;
    table[SM_RETURN] = end_routine;
    table[SM_STORE_RETURN_VAL] = store_return_value;
    table[SM_HALT] = halt;
    table[SM_BREAKPOINT] = do_nothing;
}
