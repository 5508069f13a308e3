// The type to which an operator's numbers are brought before it computes them. The compiler asks for declared
// types, and the operators on ANY for those that they find when the script runs, so that an expression gives
// the same either way.
#pragma once

#include "kx_types.h"

#include <algorithm>
#include <iterator>

enum OT_OPERATOR {
    OT_ADD,
    OT_SUB,
    OT_MULT,
    OT_DIV,
    OT_POWER,
    OT_MOD,
    OT_MIN,
    OT_MAX,
    // with one operand:
    OT_NEGATE,
    OT_ABS,
    OT_CEILING,

    OT_COMPARE,
};

// Where a type stands among those of numbers, from the narrowest to the widest; beyond them when it is none.
constexpr OB_VALUE_TYPE OT_NUMBER_TYPES[] = {OB_BYTE,   OB_INT,      OB_UINT, OB_LONG,  OB_ULONG,
                                             OB_HANDLE, OB_LONGLONG, OB_DEC,  OB_FLOAT, OB_DOUBLE};
constexpr size_t ot_number_rank(uint16_t type) {
    return std::ranges::find(OT_NUMBER_TYPES, type) - OT_NUMBER_TYPES;
}

// OB_VOID unless both are numbers. Of a single operand the type is given twice.
//
// Numbers meet in the wider type, and at least in LONG. Another one is taken where an opcode has no form for
// that, and where the result would lose its fraction or its sign: so integers are divided as doubles, and
// only sums and products of a ULONG and a negative number wrap.
constexpr uint16_t ot_operand_type(OT_OPERATOR op, uint16_t a, uint16_t b) {
    const auto is_signed = [](uint16_t type) {
        return type == OB_INT || type == OB_LONG;
    };
    const size_t highest = std::max({ot_number_rank(a), ot_number_rank(b), ot_number_rank(OB_LONG)});
    if (highest == std::size(OT_NUMBER_TYPES))
        return OB_VOID;
    const OB_VALUE_TYPE common = OT_NUMBER_TYPES[highest];
    const bool is_integer = highest <= ot_number_rank(OB_LONGLONG);
    const bool loses_sign = common == OB_ULONG && (is_signed(a) || is_signed(b));
    switch (op) {
    case OT_ADD:
    case OT_SUB: return common;
    case OT_DIV: return is_integer ? OB_DOUBLE : common;
    case OT_POWER:
        if (common == OB_LONG || common == OB_ULONG)
            return OB_DOUBLE;
        [[fallthrough]];
    case OT_MULT:
    case OT_NEGATE: return common == OB_HANDLE ? OB_LONGLONG : common;
    case OT_COMPARE: return loses_sign ? OB_LONGLONG : common;
    case OT_ABS: // the lowest integer of a type has no opposite in it
        if (common == OB_HANDLE || common == OB_LONGLONG)
            return OB_DEC;
        if (a == OB_LONG || common == OB_ULONG)
            return OB_LONGLONG;
        break;
    case OT_MOD:
    case OT_MIN:
    case OT_MAX:
    case OT_CEILING:
        if (loses_sign || common == OB_HANDLE)
            return OB_LONGLONG;
        break;
    }
    return common == OB_FLOAT ? OB_DOUBLE : common;
}
