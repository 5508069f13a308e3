// The opcodes that call routines, and bring their results into the scratch slot.
#include "classes/calls/obframe.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtcall.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/sfhandler.h"
#include "engine/instructions/sfpush.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

#include <cmath>
#include <limits>

namespace {

// --- Results -----------------------------------------------------------------------------------------------

template <class Real>
bool overflows(Real value) {
    // The largest finite value already counts as an overflow, as do both infinities; a NaN
    // compares false and passes.
    return std::abs(value) >= std::numeric_limits<Real>::max();
}

// Takes every result that take_number doesn't: strings, arrays, small numbers, and any result of a
// call opcode with no type of its own. When the routine left nothing to take, the scratch slot
// gets a defined 0 of type OB_VOID, not a null, and the call still succeeds.
uint32_t take_plain(COB_THIS* ctx, OB_VALUE_SLOT* scratch) {
    uint16_t group;
    OB_VALUE_SLOT* result = ot_take_return_val(ctx, &group);
    if (!result) {
        sf_set(scratch, uint64_t{0}, OB_DEFINED, OB_VOID);
        return 1;
    }
    OBDATA& node = result->node;
    const bool fails = node.type == OB_FLOAT && !node.is_null() && !node.is_array() && overflows(node.real());
    // On an overflow the scratch slot keeps what it held; the result is dropped below all the
    // same.
    if (!fails)
        sf_move(scratch, result);
    // The scratch slot has the data now, so clearing the value word keeps the result slot from
    // owning it too.
    node.value = 0;
    return fails ? rt_error(ctx, errors::real_overflow) : 1;
}

// The taker writes the number through its pointer and returns the slot it came from, if there was
// one. `number` has no initial value and is tested for overflow before null is considered, so a
// taker has to write it even when it returns no slot.
template <class Number>
uint32_t take_number(COB_THIS* ctx, OB_VALUE_SLOT* scratch, uint16_t type,
                     OB_VALUE_SLOT* (*take)(COB_THIS*, Number*, uint16_t*)) {
    Number number;
    uint16_t group;
    OB_VALUE_SLOT* result = take(ctx, &number, &group);
    // A slot of another type than the one asked for counts as null; nothing is converted here.
    const bool null = !result || result->node.is_null() || result->node.type != type;
    // Cleared before the overflow check, so that the early return leaves no value word behind
    // either.
    if (result)
        result->node.value = 0;
    if constexpr (std::is_same_v<Number, double>) {
        if (overflows(number))
            return rt_error(ctx, errors::real_overflow);
    }
    sf_set_in_room(scratch, number, null, type);
    return 1;
}

} // namespace

// For OB_ANY the type is settled at run time: if ot_get_return_type reports OB_DOUBLE, the number
// ends in the scratch slot's room just as for the typed opcode. Arrays skip this, because their
// type is that of the elements and take_number would read them as one number; they go to
// take_plain whole.
uint32_t sf_take_result(COB_THIS* ctx, OB_VALUE_SLOT* scratch, uint16_t as) {
    if (as == OB_ANY && ctx->call_return && !ctx->call_return->node.is_array())
        as = ot_get_return_type(ctx);
    switch (as) {
    case OB_DOUBLE: return take_number(ctx, scratch, as, ot_take_return_double);
    case OB_LONGLONG: return take_number(ctx, scratch, as, ot_take_return_longlong);
    case OB_DEC: return take_number(ctx, scratch, as, ot_take_return_dec);
    default: return take_plain(ctx, scratch);
    }
}

namespace {

// --- Calls -------------------------------------------------------------------------------------------------

template <OB_VALUE_TYPE AS>
uint32_t sf_dotfunccall(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    // The steps depend on each other from left to right: no result is taken unless the call
    // succeeded. The first two operand words form one number, low word first: 5 and 1 give 65541.
    return ctx->mode != OB_MODE_MINIMUM &&
           ot_process_dotfunccall(ctx, sf_long_operand(operands), operands[2], operands[3]) &&
           sf_take_result(ctx, scratch, AS);
}

// The first operand is an id in the running class's table of routine names, which leads to the class.
uint32_t sf_push_func_class(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_GROUP* group = ctx->sys_group;
    uint32_t id = classes::systemfunctions;
    OB_TYPE_DESCRIPT* type;
    // For system functions the id pushed is the class constant, and the first operand isn't read.
    if (operands[1] == classes::systemfunctions) {
        type = ob_declared_descriptor(group, classes::systemfunctions);
    } else {
        // Reset first, so that an error found here after the lookup comes from the lookup.
        ctx->last_error = OB_ERROR_NONE;
        group = ob_group_data(ctx, ob_key_group(ctx->exec_class));
        type = ob_get_class_entry(ctx, &group, ob_key_type(ctx->exec_class));
        id = operands[0];
        // The group, the type and the id go in by address, so what is pushed below is what the
        // lookup made of them.
        if (ob_func_indirect(ctx, &group, &type, &id) != 1)
            type = nullptr;
    }
    // Its storage is that of a table's entry: nobody must take the descriptor for an instance.
    sf_set(sf_push(ctx), type, ob_with_storage(OB_DEFINED, OB_KIND_TABLE), static_cast<uint16_t>(id),
           type ? group->id : OB_NO_GROUP);
    // The slot is already pushed, with a null descriptor and no group, so the stack is equally
    // deep whether the lookup worked or not.
    if (!type)
        rt_report_call_failure(ctx, OB_NO_ROUTINE);
    return type != nullptr;
}

template <OB_VALUE_TYPE AS>
uint32_t sf_class_call(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    // The popped slot keeps its contents only until the next push, so the group and the descriptor
    // are read out as arguments before the routine runs.
    const OBDATA& owner = sf_pop(ctx)->node;
    // Catches the null descriptor that a failed sf_push_func_class leaves, and guards the cast
    // below: only table storage says that the data is a descriptor.
    if (owner.storage() != OB_KIND_TABLE || !owner.data) {
        rt_error(ctx, errors::no_such_function);
        return 0;
    }
    return ot_process_classcall(ctx, owner.slot.group, static_cast<const OB_TYPE_DESCRIPT*>(owner.data),
                                operands[0], operands[1], operands[2]) &&
           sf_take_result(ctx, scratch, AS);
}

uint32_t sf_eventcall(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    const LogScope log(ctx, OB_LOG_INVOKE, "sf_eventcall");
    return ot_process_eventcall(ctx, operands[0], operands[1], operands[2], sf_long_operand(operands + 3)) &&
           sf_take_result(ctx, scratch, OB_ANY);
}

// --- Code of other groups ----------------------------------------------------------------------------------

uint32_t sf_enter_embedded(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, ctx->curr_group, operands[0]);
    // Something is pushed even when the class isn't found, namely the current group again, so that
    // the pop in sf_exit_embedded has its counterpart.
    ob_push_current_group(ctx, type.group ? type.group : ctx->curr_group);
    return 1;
}

uint32_t sf_exit_embedded(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    ob_pop_current_group(ctx);
    return 1;
}

} // namespace

void sf_enter_call_handlers(RT_HANDLERS& table) {
    // OB_VOID isn't a case in sf_take_result, so these opcodes move the result slot whole,
    // whatever its type.
    table[SM_DOTFUNCCALL] = sf_dotfunccall<OB_VOID>;
    table[SM_DOTFUNCCALL_DOUBLE] = sf_dotfunccall<OB_DOUBLE>;
    table[SM_DOTFUNCCALL_LONGLONG] = sf_dotfunccall<OB_LONGLONG>;
    table[SM_DOTFUNCCALL_DEC] = sf_dotfunccall<OB_DEC>;
    table[SM_DOTFUNCCALL_ANY] = sf_dotfunccall<OB_ANY>;
    table[SM_PUSH_FUNC_CLASS] = sf_push_func_class;
    table[SM_CLASS_CALL] = sf_class_call<OB_VOID>;
    table[SM_CLASS_CALL_DOUBLE] = sf_class_call<OB_DOUBLE>;
    table[SM_CLASS_CALL_LONGLONG] = sf_class_call<OB_LONGLONG>;
    table[SM_CLASS_CALL_DEC] = sf_class_call<OB_DEC>;
    table[SM_CLASS_CALL_ANY] = sf_class_call<OB_ANY>;
    table[SM_EVENTCALL] = sf_eventcall;
    table[SM_ENTER_EMBEDDED] = sf_enter_embedded;
    table[SM_EXIT_EMBEDDED] = sf_exit_embedded;
}
