// What the language's operators make of values that aren't null: the rules alone, without cells, contexts or
// the raising of errors. The typed opcodes, the operators on ANY and the built-in functions share them.
//
// Numbers are the C++ types of OT_NUMBER. Integers wrap in their own width. A real or double at or above the
// type's largest finite value has overflowed.
#pragma once

#include "core/values/otnumber.h"
#include "engine/operators/otoperandtype.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_moment_parts.h"

#include <cmath>
#include <limits>
#include <tuple>

template <class Number>
constexpr bool ot_is_decimal = std::is_same_v<Number, ShrDecimal>;

// What stands in a null number, and in the result of an operation that has none.
template <class Number>
constexpr Number OT_ZERO{};
template <>
inline constexpr ShrDecimal OT_ZERO<ShrDecimal> = SHR_DEC_NULL;

// --- Conversions -------------------------------------------------------------------------------------------

// As ot_truncate, for 32 bits: what doesn't fit gives 0x80000000.
constexpr int32_t ot_truncate_32(double value) {
    return value > -0x1p31 - 1 && value < 0x1p31 ? static_cast<int32_t>(value) : INT32_MIN;
}

// Reals reach LONG and the narrower integers through 32 bits, the others through 64.
template <class Integer>
constexpr Integer ot_truncate_to(double value) {
    if constexpr (sizeof(Integer) < sizeof(int32_t) || std::is_same_v<Integer, int32_t>)
        return static_cast<Integer>(ot_truncate_32(value));
    else
        return static_cast<Integer>(ot_truncate(value));
}

// The conversion that compiled code asks for. A ULONG enters a LONGPTR with its sign, as a LONG does, so that
// the same 32 bits are the same handle in both.
template <OB_VALUE_TYPE TO, OB_VALUE_TYPE FROM>
OT_NUMBER<TO> ot_cast(const OT_NUMBER<FROM>& value) {
    if constexpr (std::is_floating_point_v<OT_NUMBER<FROM>> && std::is_integral_v<OT_NUMBER<TO>>)
        return ot_truncate_to<OT_NUMBER<TO>>(value);
    else if constexpr (FROM == OB_ULONG && TO == OB_HANDLE)
        return static_cast<int32_t>(value);
    else
        return ot_convert_number<OT_NUMBER<TO>>(value);
}

// --- Two operands ------------------------------------------------------------------------------------------

// With an error, the value is the one that the script goes on with when the error is ignored.
template <class Number>
struct OT_RESULT {
    Number value;
    uint32_t error = 0;
};

// Sum, difference or product with no test at all.
template <OT_OPERATOR OP, class Number>
constexpr Number ot_unchecked(Number a, Number b) {
    static_assert(OP == OT_ADD || OP == OT_SUB || OP == OT_MULT);
    using Ring = std::conditional_t<std::is_integral_v<Number>, uint64_t, Number>;
    const auto x = static_cast<Ring>(a), y = static_cast<Ring>(b);
    return static_cast<Number>(OP == OT_ADD ? x + y : OP == OT_SUB ? x - y : x * y);
}

template <class Real>
constexpr bool ot_overflows(double value) {
    return __builtin_fabs(value) >= std::numeric_limits<Real>::max();
}

// Exponents beyond 32 bits don't count as whole.
constexpr bool ot_is_fractional_power(double base, double exponent) {
    return base < 0 && exponent != ot_truncate_32(exponent);
}

// Integers have no quotient: they are divided as doubles. Their power is rounded half away from zero.
template <OT_OPERATOR OP, std::integral Integer>
OT_RESULT<Integer> ot_compute(Integer a, Integer b) {
    if constexpr (OP == OT_POWER) {
        const double power = std::pow(static_cast<double>(a), static_cast<double>(b));
        return {ot_truncate_to<Integer>(std::round(power))};
    } else if constexpr (OP == OT_MOD) {
        if (b == 0)
            return {a, errors::division_by_zero};
        const bool may_trap = std::is_signed_v<Integer> && b == static_cast<Integer>(-1);
        return {static_cast<Integer>(may_trap ? 0 : a % b)};
    } else if constexpr (OP == OT_MIN || OP == OT_MAX) {
        return {(OP == OT_MIN ? a < b : a > b) ? a : b};
    } else {
        return {ot_unchecked<OP>(a, b)};
    }
}

// Results are tested before they are rounded to single precision, only quotients afterwards.
template <OT_OPERATOR OP, std::floating_point Real>
OT_RESULT<Real> ot_compute(Real a, Real b) {
    const auto tested = [](double value) {
        return OT_RESULT<Real>{static_cast<Real>(value),
                               ot_overflows<Real>(value) ? errors::real_overflow : 0};
    };
    if constexpr (OP == OT_DIV) {
        return b == 0 ? OT_RESULT<Real>{0, errors::division_by_zero} : tested(a / b);
    } else if constexpr (OP == OT_POWER) {
        return ot_is_fractional_power(a, b) ? OT_RESULT<Real>{0, errors::fractional_power}
               : b == 2                     ? tested(double{a} * double{a}) // exactly rounded, and quick
                                            : tested(std::pow(double{a}, double{b}));
    } else if constexpr (OP == OT_MOD) {
        return b == 0 ? OT_RESULT<Real>{a, errors::division_by_zero} : OT_RESULT<Real>{std::fmod(a, b)};
    } else if constexpr (OP == OT_MIN || OP == OT_MAX) {
        return {(OP == OT_MIN ? a < b : a > b) ? a : b};
    } else {
        return tested(ot_unchecked<OP, double>(a, b));
    }
}

// A result whose digits before the point don't fit a decimal is an overflow.
template <OT_OPERATOR OP>
OT_RESULT<ShrDecimal> ot_compute(const ShrDecimal& a, const ShrDecimal& b) {
    OT_RESULT<ShrDecimal> result = {SHR_DEC_NULL};
    if constexpr (OP == OT_MIN || OP == OT_MAX) {
        result.value = OP == OT_MIN ? shr_dec_min(a, b) : shr_dec_max(a, b);
    } else if constexpr (OP == OT_POWER) {
        if (ot_is_fractional_power(shr_dec_to_double(a), shr_dec_to_double(b)))
            result.error = errors::fractional_power;
        else if (!shr_dec_power(&result.value, a, b))
            result.error = shr_dec_is_zero(a) ? errors::division_by_zero : errors::real_overflow;
    } else {
        constexpr auto operation = OP == OT_ADD    ? shr_dec_add
                                   : OP == OT_SUB  ? shr_dec_subtract
                                   : OP == OT_MULT ? shr_dec_multiply
                                   : OP == OT_DIV  ? shr_dec_divide
                                                   : shr_dec_mod;
        if (!operation(&result.value, a, b))
            result.error = shr_dec_is_zero(b) ? errors::division_by_zero : errors::real_overflow;
    }
    return result;
}

// --- One operand -------------------------------------------------------------------------------------------

template <class Number>
Number ot_negate(const Number& value) {
    if constexpr (ot_is_decimal<Number>)
        return shr_dec_negate(value);
    else if constexpr (std::is_integral_v<Number>)
        return ot_unchecked<OT_SUB>(Number{}, value);
    else
        return -value;
}

// The lowest integer stays what it is.
template <class Number>
Number ot_abs(const Number& value) {
    if constexpr (ot_is_decimal<Number>)
        return shr_dec_abs(value);
    else if constexpr (std::is_integral_v<Number>)
        return value > 0 ? value : ot_negate(value);
    else
        return std::fabs(value);
}

template <class Number>
Number ot_ceiling(const Number& value) {
    if constexpr (ot_is_decimal<Number>) {
        ShrDecimal whole = value;
        shr_dec_truncate(&whole, 0);
        // A number that has a fraction has room for one more.
        if (shr_dec_compare(whole, value) < 0)
            std::ignore = shr_dec_add(&whole, whole, shr_dec_from_longlong(1));
        return whole;
    } else if constexpr (std::is_integral_v<Number>) {
        return value;
    } else {
        return std::ceil(value);
    }
}

// --- Comparisons -------------------------------------------------------------------------------------------

enum OT_RELATION { OT_EQ, OT_NE, OT_GT, OT_LT, OT_GE, OT_LE };

// For numbers, and for the sign of a difference against 0. With a NaN only OT_NE holds.
template <OT_RELATION RELATION, class Number>
constexpr bool ot_holds(const Number& a, const Number& b) {
    if constexpr (ot_is_decimal<Number>) {
        return ot_holds<RELATION>(shr_dec_compare(a, b), 0);
    } else {
        switch (RELATION) {
        case OT_EQ: return a == b;
        case OT_NE: return a != b;
        case OT_GT: return a > b;
        case OT_LT: return a < b;
        case OT_GE: return a >= b;
        case OT_LE: return a <= b;
        }
    }
}

// Only the same units collate as equal, so equality needs no collation. A missing text is the empty one.
template <OT_RELATION RELATION>
bool ot_texts_hold(const char16_t* a, const char16_t* b) {
    constexpr auto compare = RELATION == OT_EQ || RELATION == OT_NE ? shr_compare_units : shr_collate;
    return ot_holds<RELATION>(compare(a ? a : u"", b ? b : u""), 0);
}

template <OT_RELATION RELATION>
bool ot_characters_hold(char16_t a, char16_t b) {
    const char16_t left[] = {a, 0}, right[] = {b, 0};
    return ot_texts_hold<RELATION>(left, right);
}

// A missing blob is the empty one.
inline bool ot_blobs_equal(const OB_BLOB* a, const OB_BLOB* b) {
    const uint32_t size = a ? a->size : 0;
    return size == (b ? b->size : 0) && (size == 0 || std::memcmp(a->bytes(), b->bytes(), size) == 0);
}

// The sign of a - b for a DATE, TIME or DATETIME.
inline int32_t ot_compare_moments(uint16_t type, const ShrDateTime& a, const ShrDateTime& b) {
    const int32_t days = type == OB_TIME ? 0 : shr_date_compare(a, b);
    if (days || type == OB_DATE)
        return days;
    const int32_t seconds = shr_second_of_day(a) - shr_second_of_day(b);
    return seconds ? seconds : shr_time_compare_fraction(a, b);
}
