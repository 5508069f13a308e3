// The opcodes on ANY: its operators, and its conversions to declared types.
//
// The text, blob, date or array of an ANY value on the stack is the stack's own, so whatever these opcodes
// use up they free, after an error too.
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "core/values/ottext.h"
#include "engine/instructions/sfvalue.h"
#include "engine/loop/rtinstancecells.h"
#include "numbers/errors.h"

namespace {

// --- Operators ---------------------------------------------------------------------------------------------

// Takes the operand out of its slot, which is a null ANY until an operator writes its result there.
OBDATA take_operand(OB_VALUE_SLOT* slot) {
    const OBDATA operand = slot->node;
    sf_set(slot, nullptr, OB_NEW_WORD | OB_NULL, OB_ANY);
    return operand;
}

// An operator that had neither a result nor an exception leaves its first operand as the result.
void end_operand(COB_THIS* ctx, OB_VALUE_SLOT* slot, OBDATA* operand) {
    if (slot->node.type == OB_ANY && !ctx->pending_exception) [[unlikely]]
        slot->node = *operand;
    else
        sf_release_value(ctx, operand);
}

template <auto OPERATOR>
uint32_t binary(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, 2);
    for (OB_VALUE_SLOT* operand : {slot, slot + 1}) // a call's result is meant in the group that gave it
        ob_name_enum_class(&operand->node, operand->node.slot.group);
    OBDATA left = take_operand(slot);
    OBDATA* right = &slot[1].node;
    const uint32_t status = OPERATOR(ctx, &slot->node, &left, right);
    end_operand(ctx, slot, &left);
    sf_release_value(ctx, right);
    sf_pop(ctx);
    return status == 1;
}

template <auto OPERATOR>
uint32_t unary(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    OBDATA operand = take_operand(slot);
    const uint32_t status = OPERATOR(ctx, &slot->node, &operand);
    end_operand(ctx, slot, &operand);
    return status == 1;
}

// --- Conversions to built-in types -------------------------------------------------------------------------

void replace(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint64_t value, uint16_t flags, uint16_t type,
             uint16_t group = OB_NO_GROUP) {
    sf_release_value(ctx, &slot->node);
    sf_set(slot, value, flags, type, group);
}

// Code that goes on after the error takes the slot for the declared type: it finds a null there.
uint32_t refuse(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint16_t target) {
    const OBDATA& node = slot->node;
    const uint32_t status = node.is_array()        ? rt_error(ctx, errors::any_is_array)
                            : node.type == OB_VOID ? rt_error(ctx, errors::no_return_value)
                                                   : rt_any_conversion_error(ctx, node.type, target);
    replace(ctx, slot, 0, ob_with_storage(OB_DEFINED | OB_NULL, ob_type_info(target).storage), target);
    ot_with_type<OB_DOUBLE, OB_LONGLONG, OB_DEC>(target, [slot]<OB_VALUE_TYPE TYPE>() {
        sf_set_number<TYPE>(slot, OT_ZERO<OT_NUMBER<TYPE>>, true);
        return 1u;
    });
    return status;
}

bool is_single(const OBDATA& node, uint16_t type) {
    return node.type == type && !node.is_array();
}

template <OB_VALUE_TYPE TYPE>
uint32_t to_number(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const OBDATA* node = &slot->node;
    if (node->is_array() || !ot_is_number(node->type))
        return refuse(ctx, slot, TYPE);
    const double real = TYPE == OB_DEC && !node->is_null() ? ot_any_number<OB_DOUBLE>(ctx, node) : 0;
    sf_set_number<TYPE>(slot, ot_any_number<TYPE>(ctx, node), node->is_null());
    return TYPE != OB_DEC || sf_check_decimal(ctx, slot, real);
}

template <OB_VALUE_TYPE TYPE>
uint32_t to_same(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    return is_single(slot->node, TYPE) ? 1 : refuse(ctx, slot, TYPE);
}

// `data` is null for a null value, and without memory.
uint32_t replace_by_data(COB_THIS* ctx, OB_VALUE_SLOT* slot, const void* data, uint16_t type) {
    const bool failed = !data && !slot->node.is_null();
    replace(ctx, slot, reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | !data, type);
    return failed ? rt_error(ctx, errors::out_of_memory) : 1;
}

uint32_t to_string(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const OBDATA& node = slot->node;
    if (is_single(node, OB_STRING))
        return 1;
    if (node.type != OB_CHAR)
        return refuse(ctx, slot, OB_STRING);
    return replace_by_data(ctx, slot, node.is_null() ? nullptr : ot_get_string_value(ctx, &node), OB_STRING);
}

uint32_t to_character(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const OBDATA& node = slot->node;
    if (is_single(node, OB_CHAR))
        return 1;
    if (!is_single(node, OB_STRING))
        return refuse(ctx, slot, OB_CHAR);
    replace(ctx, slot, node.is_null() ? 0 : ot_get_char_value(ctx, &node), OB_NEW_WORD | node.is_null(),
            OB_CHAR);
    return 1;
}

uint32_t to_blob(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    OBDATA& node = slot->node;
    if (is_single(node, OB_BINARY))
        return 1;
    if (node.type != (node.is_array() ? OB_BYTE : OB_STRING))
        return refuse(ctx, slot, OB_BINARY);
    return replace_by_data(ctx, slot, ot_any_to_binary(ctx, &node), OB_BINARY);
}

// --- Conversions to classes --------------------------------------------------------------------------------

uint16_t current_group(const COB_THIS* ctx) {
    return ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
}

// `status` is what raising the error answered.
uint32_t refused(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint16_t flags, uint16_t handle, uint32_t status) {
    replace(ctx, slot, 0, flags | OB_NULL, handle, current_group(ctx));
    return status;
}

uint32_t raise_unfit(COB_THIS* ctx, const OBDATA& node, uint16_t handle) {
    if (node.type == OB_VOID)
        return rt_error(ctx, errors::no_return_value);
    return ot_any_not_convertible(ctx, ctx->curr_group, node.type, ctx->curr_group, handle);
}

uint32_t to_enumerated(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const OBDATA& node = slot->node;
    const uint16_t handle = operands[1];
    if (node.is_array())
        return refused(ctx, slot, OB_NEW_ENUM, handle, rt_error(ctx, errors::any_is_array));
    if (!ob_is_class_type(node.type) || node.storage() == OB_KIND_POINTER)
        return refused(ctx, slot, OB_NEW_ENUM, handle, raise_unfit(ctx, node, handle));

    const uint16_t meant_in = node.slot.group == OB_NO_GROUP ? current_group(ctx) : node.slot.group;
    const OB_CLASS_KEY actual = ob_enum_class(node, meant_in);
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(actual));
    if (ob_find_type_ancestor(ctx, group, ob_key_type(actual), ctx->curr_group, handle) != 1)
        return refused(ctx, slot, OB_NEW_ENUM, handle,
                       ot_any_not_convertible(ctx, group, ob_key_type(actual), ctx->curr_group, handle));
    sf_set(slot, sf_number<OB_UINT>(slot), node.flags, handle, current_group(ctx));
    return 1;
}

uint32_t array_to_object(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint16_t handle) {
    OBDATA array = slot->node;
    if (array.array && array.array->dimensions != 1)
        return refused(ctx, slot, OB_NEW_POINTER, handle,
                       _rt_formatted_error(ctx, errors::array_to_object_dimensions, array.array->dimensions));
    OB_OBJECT* instance = ot_convert_array_to_object(ctx, array.array, handle);
    // The slot has the instance before the array goes, which can run scripts.
    sf_set(slot, instance, OB_NEW_POINTER | (array.is_null() || !instance), handle, current_group(ctx));
    ot_free_array(ctx, &array);
    return instance != nullptr;
}

uint32_t to_object(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    OBDATA& node = slot->node;
    const uint16_t handle = operands[1];
    if (node.is_array())
        return array_to_object(ctx, slot, handle);
    if (!ob_is_class_type(node.type) || node.storage() != OB_KIND_POINTER)
        return refused(ctx, slot, OB_NEW_POINTER, handle, raise_unfit(ctx, node, handle));
    if (node.is_null() || !node.instance)
        return 1;

    if (rt_is_known_as(ctx, ctx->curr_group, handle, node.instance))
        return 1;
    OB_GROUP* group;
    const uint16_t actual = ob_get_obinst_class(ctx, node.instance, &group);
    if (ob_find_type_ancestor(ctx, ctx->curr_group, handle, group, actual) != 1)
        return refused(ctx, slot, OB_NEW_POINTER, handle,
                       ot_any_not_convertible(ctx, group, actual, ctx->curr_group, handle));
    if (ob_is_rtinst_autoinstantiate(ctx, node.instance))
        node.instance = ob_copy_rtinst(ctx, node.instance);
    return node.instance ? 1 : rt_error(ctx, errors::out_of_memory);
}

} // namespace

void sf_enter_any_handlers(RT_HANDLERS& table) {
    table[SM_ADD_ANY] = binary<ot_add_any>;
    table[SM_SUB_ANY] = binary<ot_sub_any>;
    table[SM_MULT_ANY] = binary<ot_mul_any>;
    table[SM_DIV_ANY] = binary<ot_div_any>;
    table[SM_POWER_ANY] = binary<ot_pow_any>;
    table[SM_MOD_ANY] = binary<ot_mod_any>;
    table[SM_MIN_ANY] = binary<ot_min_any>;
    table[SM_MAX_ANY] = binary<ot_max_any>;
    table[SM_AND_ANY] = binary<ot_and_any>;
    table[SM_OR_ANY] = binary<ot_or_any>;
    table[SM_EQ_ANY] = binary<ot_eq_any>;
    table[SM_NE_ANY] = binary<ot_ne_any>;
    table[SM_GT_ANY] = binary<ot_gt_any>;
    table[SM_LT_ANY] = binary<ot_lt_any>;
    table[SM_GE_ANY] = binary<ot_ge_any>;
    table[SM_LE_ANY] = binary<ot_le_any>;
    table[SM_NEGATE_ANY] = unary<ot_neg_any>;
    table[SM_ABS_ANY] = unary<ot_abs_any>;
    table[SM_CEILING_ANY] = unary<ot_ceiling_any>;
    table[SM_NOT_ANY] = unary<ot_not_any>;

#define ENTER(name, type) table[SM_CNV_ANY_TO_##name] = to_number<type>;
    SF_NUMBER_TYPES(ENTER)
#undef ENTER
    table[SM_CNV_ANY_TO_BOOL] = to_same<OB_BOOL>;
    table[SM_CNV_ANY_TO_DATE] = to_same<OB_DATE>;
    table[SM_CNV_ANY_TO_TIME] = to_same<OB_TIME>;
    table[SM_CNV_ANY_TO_DATETIME] = to_same<OB_DATETIME>;
    table[SM_CNV_ANY_TO_HANDLE] = to_same<OB_HANDLE>;
    table[SM_CNV_ANY_TO_STRING] = to_string;
    table[SM_CNV_ANY_TO_CHAR] = to_character;
    table[SM_CNV_ANY_TO_BINARY] = to_blob;
    table[SM_CNV_ANY_TO_ENUM] = to_enumerated;
    table[SM_CNV_ANY_TO_OBJECT] = to_object;
}
