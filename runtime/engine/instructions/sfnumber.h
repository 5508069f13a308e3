// Typed values in the slots of the evaluation stack: what the handlers of operators have in common.
#pragma once

#include "core/values/otquery.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/sfhandler.h"
#include "engine/operators/otoperator.h"
#include "numbers/errors.h"

// The numeric types: X(name in opcodes, type code).
#define SF_INTEGER_TYPES(X)                                                                                  \
    X(INT, OB_INT)                                                                                           \
    X(UINT, OB_UINT) X(BYTE, OB_BYTE) X(LONG, OB_LONG) X(ULONG, OB_ULONG) X(LONGLONG, OB_LONGLONG)
#define SF_FRACTION_TYPES(X) X(FLOAT, OB_FLOAT) X(DOUBLE, OB_DOUBLE) X(DEC, OB_DEC)
#define SF_NUMBER_TYPES(X) SF_INTEGER_TYPES(X) SF_FRACTION_TYPES(X) X(LONGPTR, OB_HANDLE)

// Whether the type's values lie in a slot's room, and in a block of their own when a variable holds them.
constexpr bool sf_is_in_room(OB_VALUE_TYPE type) {
    return type == OB_DOUBLE || type == OB_LONGLONG || type == OB_DEC;
}

// Whether the type's values are whole numbers, truth values or characters that lie in their cells.
constexpr bool sf_is_word(uint16_t type) {
    return type == OB_INT || type == OB_LONG || type == OB_BOOL || type == OB_CHAR || type == OB_UINT ||
           type == OB_ULONG || type == OB_BYTE;
}

// The value word of a number that lies in its cell.
template <class Number>
constexpr uint64_t sf_value_word(Number number) {
    if constexpr (std::is_same_v<Number, float>)
        return std::bit_cast<uint32_t>(number);
    else
        return static_cast<std::make_unsigned_t<Number>>(number);
}

// Whatever the null bit says.
template <OB_VALUE_TYPE TYPE>
OT_NUMBER<TYPE> sf_number(const OB_VALUE_SLOT* slot) {
    if constexpr (sf_is_in_room(TYPE)) {
        OT_NUMBER<TYPE> number;
        std::memcpy(&number, slot->room, sizeof number);
        return number;
    } else {
        return ot_read_number<TYPE>(nullptr, &slot->node);
    }
}

template <OB_VALUE_TYPE TYPE>
void sf_set_number(OB_VALUE_SLOT* slot, const OT_NUMBER<TYPE>& number, bool null) {
    if constexpr (sf_is_in_room(TYPE)) {
        sf_set_in_room(slot, number, null, TYPE);
    } else {
        constexpr uint16_t flags = TYPE == OB_FLOAT     ? OB_NEW_REAL
                                   : TYPE == OB_HANDLE  ? OB_NEW_HANDLE
                                   : sizeof number == 4 ? OB_NEW_LONG
                                                        : OB_NEW_WORD;
        sf_set(slot, sf_value_word(number), flags | null, TYPE);
    }
}

inline void sf_set_truth(OB_VALUE_SLOT* slot, bool truth, bool null) {
    sf_set(slot, uint64_t{truth}, OB_NEW_WORD | null, OB_BOOL);
}

inline bool sf_either_null(const OB_VALUE_SLOT* a, const OB_VALUE_SLOT* b) {
    return ot_either_null(a->node, b->node);
}

// Whether the slot is a single text, blob, or date or time of any kind. Only the run can tell it of some
// slots.
template <class Data>
bool sf_holds(const OB_VALUE_SLOT* slot) {
    const uint16_t type = slot->node.type;
    const bool is_of_type = std::is_same_v<Data, char16_t>  ? type == OB_STRING
                            : std::is_same_v<Data, OB_BLOB> ? type == OB_BINARY
                                                            : type >= OB_DATE && type <= OB_DATETIME;
    return is_of_type && !slot->node.is_array();
}

// The data behind the slot, also in the running group's constants; null when there is none of that kind.
template <class Data>
const Data* sf_data(COB_THIS* ctx, const OB_VALUE_SLOT* slot) {
    const bool has_data = sf_holds<Data>(slot) && !slot->node.is_null();
    return has_data ? static_cast<const Data*>(ot_node_data(ctx, &slot->node)) : nullptr;
}

template <OB_VALUE_TYPE TYPE>
using SF_DATA = std::conditional_t<TYPE == OB_STRING, char16_t,
                                   std::conditional_t<TYPE == OB_BINARY, OB_BLOB, ShrDateTime>>;

// Empty for a slot without text.
inline const char16_t* sf_text(COB_THIS* ctx, const OB_VALUE_SLOT* slot) {
    const auto* text = sf_data<char16_t>(ctx, slot);
    return text ? text : u"";
}

// Gives the slot a block just made, and the handler its result: unless the value is null, no block means that
// the memory has run out.
inline uint32_t sf_set_new_data(COB_THIS* ctx, OB_VALUE_SLOT* slot, const void* block, bool null,
                                uint16_t type) {
    sf_set(slot, block, OB_NEW_POINTER | !block, type);
    return block || null ? 1 : rt_error(ctx, errors::out_of_memory);
}

// The handler that puts a function of the topmost number in its place, whether that is null or not.
template <OB_VALUE_TYPE TYPE, auto FUNCTION>
uint32_t sf_apply(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const bool null = slot->node.is_null();
    const bool is_cleared = null && TYPE == OB_DEC;
    sf_set_number<TYPE>(slot, is_cleared ? OT_ZERO<OT_NUMBER<TYPE>> : FUNCTION(sf_number<TYPE>(slot)), null);
    return 1;
}

// The handler of an operator on the two topmost numbers. With a null operand nothing is raised, and the null
// result keeps the left value, unless it is an integer's sum, difference or product, or a decimal.
template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t sf_operate(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OB_VALUE_SLOT* right = sf_pop(ctx);
    OB_VALUE_SLOT* left = sf_slot(ctx);
    const bool null = sf_either_null(left, right);
    constexpr bool wraps = std::is_integral_v<OT_NUMBER<TYPE>> && OP <= OT_MULT;
    if (null && !wraps) {
        constexpr bool is_cleared = TYPE == OB_DEC && OP <= OT_POWER;
        sf_set_number<TYPE>(left, is_cleared ? OT_ZERO<OT_NUMBER<TYPE>> : sf_number<TYPE>(left), true);
        return 1;
    }
    const auto [value, error] = ot_compute<OP>(sf_number<TYPE>(left), sf_number<TYPE>(right));
    sf_set_number<TYPE>(left, value, null);
    return error ? rt_error(ctx, error) : 1;
}

// The slot's decimal was made from `real`.
inline uint32_t sf_check_decimal(COB_THIS* ctx, const OB_VALUE_SLOT* slot, double real) {
    return ot_has_size_of(sf_number<OB_DEC>(slot), real) ? 1 : rt_error(ctx, errors::real_overflow);
}
