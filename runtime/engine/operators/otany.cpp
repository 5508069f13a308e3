// Arithmetic and logic on values of any type.
#include "engine/operators/otany.h"

#include "core/arrays/otarray.h"
#include "core/values/ottext.h"
#include "engine/operators/otanynumber.h"
#include "kx_trace.h"
#include "numbers/errors.h"

const OT_TYPE_MATRIX ot_common_types = [] {
    OT_TYPE_MATRIX table{};
    for (uint16_t left = 0; left < OB_VALUE_TYPES; left++) {
        for (uint16_t right = 0; right < OB_VALUE_TYPES; right++) {
            if (ot_is_number(left) && ot_is_number(right))
                table[left][right] = static_cast<uint8_t>(ot_math_type_convert(left, right));
        }
    }
    return table;
}();

namespace {

// --- Results -----------------------------------------------------------------------------------------------

bool is_slot(const COB_THIS* ctx, const OBDATA* node) {
    const auto address = reinterpret_cast<uintptr_t>(node);
    return address >= reinterpret_cast<uintptr_t>(ctx->stack_base) &&
           address < reinterpret_cast<uintptr_t>(ctx->stack_top);
}

template <OB_VALUE_TYPE TYPE>
uint32_t put_number(COB_THIS* ctx, OBDATA* result, const OT_NUMBER<TYPE>& number, bool null) {
    if constexpr (sf_is_in_room(TYPE)) {
        if (!is_slot(ctx, result)) [[unlikely]] {
            ot_put_value(result, reinterpret_cast<uint64_t>(&number), OB_NEW_POINTER | null, TYPE);
            return ot_dup_node_data(ctx, result) ? 1 : rt_error(ctx, errors::out_of_memory);
        }
        void* room = std::memcpy(reinterpret_cast<OB_VALUE_SLOT*>(result)->room, &number, sizeof number);
        ot_put_value(result, reinterpret_cast<uint64_t>(room), OB_NEW_POINTER | null, TYPE);
    } else {
        OB_VALUE_SLOT slot;
        sf_set_number<TYPE>(&slot, number, null);
        ot_put_value(result, slot.node.value, slot.node.flags, TYPE);
    }
    return 1;
}

// --- Two numbers -------------------------------------------------------------------------------------------

// Where the rules on ANY aren't those of the typed opcodes.
template <OT_OPERATOR OP, class Number>
OT_RESULT<Number> compute(const Number& a, const Number& b) {
    if constexpr (OP == OT_POWER && std::is_integral_v<Number>) {
        return {ot_truncate_to<Number>(std::pow(static_cast<double>(a), static_cast<double>(b)))};
    } else {
        const OT_RESULT<Number> result = ot_compute<OP>(a, b);
        if (OP == OT_MOD && ot_is_decimal<Number>)
            return {result.value};
        const bool has_no_value = OP == OT_MOD || (OP == OT_POWER && std::is_same_v<Number, float>);
        return result.error && has_no_value ? OT_RESULT<Number>{OT_ZERO<Number>, result.error} : result;
    }
}

template <OT_OPERATOR OP, OB_VALUE_TYPE COMMON>
uint32_t operate_in(COB_THIS* ctx, OBDATA* result, const OBDATA* left, const OBDATA* right) {
    constexpr OB_VALUE_TYPE TYPE = OP == OT_DIV && std::is_integral_v<OT_NUMBER<COMMON>> ? OB_DOUBLE : COMMON;
    if ((left->flags | right->flags) & OB_NULL)
        return put_number<TYPE>(ctx, result, OT_ZERO<OT_NUMBER<TYPE>>, true);
    const auto [value, error] = compute<OP>(ot_any_number<TYPE>(ctx, left), ot_any_number<TYPE>(ctx, right));
    const uint32_t status = put_number<TYPE>(ctx, result, value, OP == OT_MOD && error);
    return error ? rt_error(ctx, error) : status;
}

// --- Joins -------------------------------------------------------------------------------------------------

template <class Data>
const Data* data_or(COB_THIS* ctx, const OBDATA* node, const Data* empty) {
    const void* data = ot_node_data(ctx, node);
    return data ? static_cast<const Data*>(data) : empty;
}

void* joined(COB_THIS* ctx, const OBDATA* left, const OBDATA* right) {
    static constexpr OB_BLOB NO_BYTES = {};
    if (left->type == OB_STRING)
        return ot_string_cat(ctx, data_or(ctx, left, u""), data_or(ctx, right, u""));
    return ot_binary_cat(ctx, data_or(ctx, left, &NO_BYTES), data_or(ctx, right, &NO_BYTES));
}

uint32_t join(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    const uint16_t type = left->type;
    const bool null = left->is_null() || right->is_null();
    void* data = null ? nullptr : joined(ctx, left, right);
    for (OBDATA* operand : {left, right}) {
        ot_free_val_ptr(ctx, operand);
        operand->flags |= OB_NULL;
    }
    ot_put_value(result, reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | !data, type);
    return data || null ? 1
                        : rt_error(ctx, type == OB_STRING ? errors::text_too_long : errors::out_of_memory);
}

template <OT_OPERATOR OP>
uint32_t operate(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if ((left->flags | right->flags) & OB_IS_ARRAY)
        return rt_error(ctx, errors::any_is_array);
    if (const uint16_t common = ot_common_type(left, right)) {
        return ot_with_common_type(
            common, [&]<OB_VALUE_TYPE TYPE>() { return operate_in<OP, TYPE>(ctx, result, left, right); });
    }
    if (OP == OT_ADD && left->type == right->type && (left->type == OB_STRING || left->type == OB_BINARY))
        return join(ctx, result, left, right);
    return OP == OT_MOD || OP == OT_MIN || OP == OT_MAX ? 1 : ot_any_unfit_pair(ctx, left, right);
}

// --- One number --------------------------------------------------------------------------------------------

template <class Rule>
uint32_t apply(COB_THIS* ctx, OBDATA* result, const OBDATA* operand, Rule rule) {
    if (operand->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (!ot_is_number(operand->type))
        return ot_any_unfit_operand(ctx, operand);
    return ot_with_number_type(operand->type, [&]<OB_VALUE_TYPE TYPE>() {
        const bool null = operand->is_null();
        const auto number = ot_any_number<TYPE>(ctx, operand);
        return put_number<TYPE>(ctx, result, null ? number : rule(number), null);
    });
}

template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t step_in(COB_THIS* ctx, OBDATA* node) {
    const auto [value, error] = ot_compute<OP>(ot_any_number<TYPE>(ctx, node), ot_cast<TYPE, OB_INT>(1));
    if (error) {
        if (const uint32_t status = rt_error(ctx, error); status != 1)
            return status;
    }
    if constexpr (sf_is_in_room(TYPE)) {
        if (node->storage() != OB_KIND_POINTER || !node->data || node->flags & OB_BORROWED)
            return put_number<TYPE>(ctx, node, value, false);
        std::memcpy(node->data, &value, sizeof value);
    } else {
        node->value = sf_value_word(value);
    }
    return 1;
}

template <OT_OPERATOR OP>
uint32_t step(COB_THIS* ctx, OBDATA* node) {
    if (node->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (node->is_null())
        return 1;
    if (!ot_is_number(node->type))
        return ot_any_unfit_operand(ctx, node);
    return ot_with_number_type(node->type,
                               [&]<OB_VALUE_TYPE TYPE>() { return step_in<OP, TYPE>(ctx, node); });
}

bool is_true(const OBDATA* node) {
    return static_cast<uint16_t>(node->value);
}

} // namespace

uint32_t ot_add_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_ADD>(ctx, result, left, right);
}
uint32_t ot_sub_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_SUB>(ctx, result, left, right);
}
uint32_t ot_mul_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MULT>(ctx, result, left, right);
}
uint32_t ot_div_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_DIV>(ctx, result, left, right);
}
uint32_t ot_pow_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_POWER>(ctx, result, left, right);
}
uint32_t ot_mod_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MOD>(ctx, result, left, right);
}
uint32_t ot_min_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MIN>(ctx, result, left, right);
}
uint32_t ot_max_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MAX>(ctx, result, left, right);
}

uint32_t ot_neg_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply(ctx, result, operand, [](const auto& number) { return ot_negate(number); });
}
uint32_t ot_abs_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply(ctx, result, operand, [](const auto& number) { return ot_abs(number); });
}
uint32_t ot_ceiling_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply(ctx, result, operand, [](const auto& number) { return ot_ceiling(number); });
}

uint32_t ot_incr_any(COB_THIS* ctx, OBDATA* value) {
    return step<OT_ADD>(ctx, value);
}
uint32_t ot_decr_any(COB_THIS* ctx, OBDATA* value) {
    return step<OT_SUB>(ctx, value);
}

// --- Logic -------------------------------------------------------------------------------------------------

uint32_t ot_and_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if (left->is_array() || right->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (left->type != OB_BOOL || right->type != OB_BOOL)
        return ot_any_unfit_pair(ctx, left, right);
    return ot_put_truth(result, is_true(left) && is_true(right), left->is_null() || right->is_null());
}

uint32_t ot_or_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if (left->is_array() || right->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (left->type != OB_BOOL || right->type != OB_BOOL)
        return ot_any_unfit_operand(ctx, left->type != OB_BOOL ? left : right);
    return ot_put_truth(result, is_true(left) || is_true(right), left->is_null() || right->is_null());
}

uint32_t ot_not_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    if (operand->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (operand->type != OB_BOOL)
        return ot_any_unfit_operand(ctx, operand);
    return ot_put_truth(result, !is_true(operand), operand->is_null());
}

// --- Copies ------------------------------------------------------------------------------------------------

uint32_t ot_duplicate_any(COB_THIS* ctx, OBDATA* value) {
    if (value->is_array()) {
        if (value->storage() != OB_KIND_POINTER || !value->array)
            return 1;
        value->array = ot_copy_array(ctx, value->array);
        value->flags = static_cast<uint16_t>((value->flags & ~(OB_REFERENCE | OB_BORROWED)) | !value->array);
        return 1;
    }
    if (value->is_null())
        return 1;
    switch (value->type) {
    case OB_STRING:
    case OB_BINARY:
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        value->flags &= ~OB_REFERENCE;
        if (!ot_dup_node_data(ctx, value))
            rt_error(ctx, errors::out_of_memory);
        break;
    case OB_VOID:
    case OB_BASIC: kx_internal_error(ctx, u"Invalid type in ot_duplicate_any"); break;
    }
    return 1;
}
