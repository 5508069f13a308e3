/*
 * Reads literals from text and computes with them while compiling, so that the checker can replace
 * operations on constants by their results. An empty result means that the text has no such form
 * or that the operation is left to the running program. The two-sided fold chooses its arithmetic
 * by the left operand's type alone, so both operands must have been converted to one type before.
 * Integers are cut to the width of their type and may wrap, while reals out of range give no
 * constant. Whether an integer wrapped is found out separately, by has_overflown, from the
 * operands and the result.
 */
#include "compiler/checking/cm_constant.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>

namespace cm {
namespace {

// Indexed by the value of Operator, so the order must be the same as there. The minus sign appears
// twice, as subtraction and as negation.
constexpr OperatorNames OPERATORS[] = {
    {u"+", "ADD"}, {u"-", "SUB"},   {u"*", "MULT"}, {u"/", "DIV"},   {u"^", "POWER"},
    {u"=", "EQ"},  {u"<>", "NE"},   {u">", "GT"},   {u"<", "LT"},    {u">=", "GE"},
    {u"<=", "LE"}, {u"and", "AND"}, {u"or", "OR"},  {u"not", "NOT"}, {u"-", "NEGATE"},
};

// Keeps the low bits that the type has room for and reads them with its sign: 40000 as OB_INT
// gives -25536, and -1 as OB_UINT gives 65535. The types not named here keep all 64 bits.
Constant wrapped(uint16_t type, uint64_t bits) {
    switch (type) {
    case OB_BYTE: return {type, int64_t{static_cast<uint8_t>(bits)}};
    case OB_INT: return {type, int64_t{static_cast<int16_t>(bits)}};
    case OB_UINT: return {type, int64_t{static_cast<uint16_t>(bits)}};
    case OB_LONG: return {type, int64_t{static_cast<int32_t>(bits)}};
    case OB_ULONG: return {type, int64_t{static_cast<uint32_t>(bits)}};
    default: return {type, static_cast<int64_t>(bits)};
    }
}

std::optional<Constant> floating(uint16_t type, double value) {
    // Written as a negation so that NaN, for which each comparison is false, is refused along with
    // infinity. The largest finite value itself is refused too.
    if (!(std::fabs(value) < (type == OB_FLOAT ? FLT_MAX : DBL_MAX)))
        return std::nullopt;
    // A float is stored as a double but rounded to float precision first, so it equals what a
    // float variable would hold.
    return Constant{type, type == OB_FLOAT ? static_cast<float>(value) : value};
}

// Both types must be number types. From integers and decimals to integers the value wraps; a real
// that is too large gives nothing.
std::optional<Constant> convert_number(const Constant& from, uint16_t type) {
    const bool to_integer = is_integer_type(type);
    if (is_integer_type(from.type)) {
        if (type == OB_DEC)
            return Constant{type, shr_dec_from_longlong(from.integer())};
        return to_integer ? wrapped(type, from.integer())
                          : floating(type, static_cast<double>(from.integer()));
    }
    if (from.type == OB_DEC) {
        if (to_integer)
            return wrapped(type, shr_dec_to_longlong(from.decimal()));
        return floating(type, type == OB_FLOAT ? shr_dec_to_float(from.decimal())
                                               : shr_dec_to_double(from.decimal()));
    }
    if (type == OB_DEC) {
        const ShrDecimal decimal = from.type == OB_FLOAT ? shr_dec_from_float(static_cast<float>(from.real()))
                                                         : shr_dec_from_double(from.real());
        // A zero made from a number of 1 or more is taken as the sign of overflow. Below 1 a zero
        // can be the proper result of rounding, so it is accepted.
        const bool overflows = std::fabs(from.real()) >= 1 && shr_dec_to_double(decimal) == 0;
        return overflows ? std::nullopt : std::optional(Constant{type, decimal});
    }
    if (!to_integer)
        return floating(type, from.real());
    // Tested before the cast, which is undefined in C++ for a value out of range. All types but
    // OB_LONGLONG share the limit 2^31, so 3e9 isn't folded even for OB_ULONG.
    if (std::fabs(from.real()) >= (type == OB_LONGLONG ? 0x1p63 : 0x1p31))
        return std::nullopt;
    // The cast drops the fraction, and narrower types wrap after it: 70000.9 as OB_INT becomes
    // 70000 and then 4464.
    return wrapped(type, static_cast<int64_t>(from.real()));
}

// Takes a partial ordering so that integers, decimals and reals can share it. Operators that don't
// compare come here as the default of the callers and give nothing.
std::optional<Constant> fold_order(Operator op, std::partial_ordering order) {
    switch (op) {
    case Operator::Equal: return truth(order == 0);
    case Operator::Unequal: return truth(order != 0);
    case Operator::Greater: return truth(order > 0);
    case Operator::Less: return truth(order < 0);
    case Operator::GreaterOrEqual: return truth(order >= 0);
    case Operator::LessOrEqual: return truth(order <= 0);
    default: return std::nullopt;
    }
}

std::optional<Constant> fold_integers(Operator op, uint16_t type, int64_t a, int64_t b) {
    // Computed without a sign, because overflow of signed integers is undefined in C++, whereas
    // unsigned ones wrap.
    const auto left = static_cast<uint64_t>(a);
    switch (op) {
    case Operator::Add: return wrapped(type, left + b);
    case Operator::Subtract: return wrapped(type, left - b);
    case Operator::Multiply: return wrapped(type, left * b);
    case Operator::Power: {
        const double power = std::round(std::pow(static_cast<double>(a), static_cast<double>(b)));
        // From 2^53 on, a double no longer holds each whole number, so such a power isn't folded.
        // convert_number may still refuse a smaller one: 2 ^ 40 in OB_LONG is beyond its limit of
        // 2^31.
        return std::fabs(power) < 0x1p53 ? convert_number({OB_DOUBLE, power}, type) : std::nullopt;
    }
    case Operator::And: return truth(a && b);
    case Operator::Or: return truth(a || b);
    // Division of integers ends here too and isn't folded, as fold_order knows no such operator.
    default: return fold_order(op, a <=> b);
    }
}

// A number below 0 takes only whole exponents of 32 bits. Any other power is the running program's error.
bool has_power(double base, double exponent) {
    return base >= 0 || (std::fabs(exponent) < 0x1p31 && exponent == std::trunc(exponent));
}

std::optional<Constant> fold_reals(Operator op, uint16_t type, double a, double b) {
    switch (op) {
    case Operator::Add: return floating(type, a + b);
    case Operator::Subtract: return floating(type, a - b);
    case Operator::Multiply: return floating(type, a * b);
    // Dividing by zero is left to happen when the program runs.
    case Operator::Divide: return b == 0 ? std::nullopt : floating(type, a / b);
    case Operator::Power:
        return has_power(a, b) ? floating(type, b == 2 ? a * a : std::pow(a, b)) : std::nullopt;
    default: return fold_order(op, a <=> b);
    }
}

std::optional<Constant> fold_decimals(Operator op, const ShrDecimal& a, const ShrDecimal& b) {
    // Indexed by the operator like the table of names, so these must stay in the order add,
    // subtract, multiply, divide, power. The test for arithmetic below keeps other operators from
    // reading past the end.
    constexpr decltype(&shr_dec_add) ARITHMETIC[] = {shr_dec_add, shr_dec_subtract, shr_dec_multiply,
                                                     shr_dec_divide, shr_dec_power};
    if (!is_arithmetic(op))
        return fold_order(op, shr_dec_compare(a, b) <=> 0);
    if (op == Operator::Power && !has_power(shr_dec_to_double(a), shr_dec_to_double(b)))
        return std::nullopt;
    ShrDecimal result;
    // A decimal function that returns false has no usable result, so nothing is folded.
    if (!ARITHMETIC[static_cast<size_t>(op)](&result, a, b))
        return std::nullopt;
    return Constant{OB_DEC, result};
}

// The runs of digits between the separators, which come in that order; none when the text has anything else.
std::vector<TextView> split_digits(TextView text, TextView separators) {
    std::vector<TextView> parts;
    for (;;) {
        // A run has 1 to 6 digits. An empty one means two separators in a row or one at either
        // end, and the upper limit keeps value_of within 32 bits.
        const size_t end = std::min(text.find_first_not_of(u"0123456789"), text.size());
        if (end == 0 || end > 6)
            return {};
        parts.push_back(text.substr(0, end));
        if (end == text.size())
            return parts;
        // After n runs the separator n - 1 is due, so the first test stops a text that has more
        // runs than the separators allow. With "::." the text 12:30:05.25 gives 12, 30, 05 and 25.
        if (parts.size() > separators.size() || text[end] != separators[parts.size() - 1])
            return {};
        text.remove_prefix(end + 1);
    }
}

// Expects digits only, as split_digits delivers them. An empty run gives 0, on which read_time
// relies for parts that were left out.
uint32_t value_of(TextView digits) {
    uint32_t value = 0;
    for (const char16_t digit : digits)
        value = value * 10 + (digit - u'0');
    return value;
}

} // namespace

const OperatorNames& names_of(Operator op) {
    return OPERATORS[static_cast<size_t>(op)];
}

bool is_integer_type(uint16_t type) {
    return type == OB_BYTE || type == OB_INT || type == OB_UINT || type == OB_LONG || type == OB_ULONG ||
           type == OB_HANDLE || type == OB_LONGLONG;
}

bool is_number_type(uint16_t type) {
    return is_integer_type(type) || type == OB_DEC || type == OB_FLOAT || type == OB_DOUBLE;
}

// A number that survives the cast to 32 bits is an OB_LONG: 2147483647 still is, 2147483648 is an
// OB_LONGLONG.
Constant whole_number(int64_t value) {
    return {value == static_cast<int32_t>(value) ? OB_LONG : OB_LONGLONG, value};
}

Constant truth(bool value) {
    return {OB_BOOL, int64_t{value}};
}

// Tries the narrowest reading first: 12 is whole, 1.5 a decimal and 1e3 a double. A whole number
// too long for 64 bits falls through to the later readings.
std::optional<Constant> read_number(const Text& text) {
    const std::string digits(text.begin(), text.end());
    const auto reads_as = [&](auto& value) {
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
        // from_chars stops quietly at the first character that doesn't belong, so the end is
        // compared too; else 1.5 would read as the whole number 1.
        return error == std::errc() && end == digits.data() + digits.size();
    };
    if (int64_t whole; reads_as(whole))
        return whole_number(whole);
    if (ShrDecimal decimal; digits.find('e') == digits.npos && shr_dec_from_text(&decimal, text.c_str()))
        return Constant{OB_DEC, decimal};
    if (double real; reads_as(real))
        return Constant{OB_DOUBLE, real};
    return std::nullopt;
}

std::optional<Constant> read_date(TextView text) {
    const std::vector<TextView> parts = split_digits(text, u"--");
    // The year needs all four digits, while month and day may have one: 2024-2-5 is read.
    if (parts.size() != 3 || parts[0].size() != 4)
        return std::nullopt;
    const auto year = static_cast<int32_t>(value_of(parts[0]));
    const uint32_t month = value_of(parts[1]), day = value_of(parts[2]);
    if (!shr_date_is_valid(year, month, day))
        return std::nullopt;
    return Constant{OB_DATE, shr_datetime_set(year, month, day, 0, 0, 0, 0)};
}

std::optional<Constant> read_time(TextView text) {
    std::vector<TextView> parts = split_digits(text, u"::.");
    if (parts.size() < 2)
        return std::nullopt;
    // Hour and minute are required. The missing parts become empty, which makes the seconds and
    // the fraction 0.
    parts.resize(4);
    const uint32_t hour = value_of(parts[0]), minute = value_of(parts[1]), second = value_of(parts[2]);
    // The digits are a fraction of a second, so they are filled up on the right: .25 becomes
    // 250000 microseconds. The subtraction can't go below 0, since split_digits allows six digits
    // at most.
    const uint32_t microsecond = value_of(Text(parts[3]).append(6 - parts[3].size(), u'0'));
    if (!shr_time_is_valid(hour, minute, second, microsecond))
        return std::nullopt;
    return Constant{OB_TIME, shr_datetime_set(0, 0, 0, hour, minute, second, microsecond)};
}

std::optional<Constant> fold_conversion(const Constant& from, uint16_t type) {
    // A null converts to each type and stays null, so callers that need a real value must test for
    // it themselves.
    if (from.is_null() || from.type == type)
        return Constant{type, from.value};
    if (is_number_type(from.type) && is_number_type(type))
        return convert_number(from, type);
    // An empty text gives the character 0, and below the character 0 gives an empty text again, so
    // the two conversions agree.
    if (from.type == OB_STRING && type == OB_CHAR)
        return Constant{type, int64_t{from.text()[0]}};
    if (from.type == OB_CHAR && type == OB_STRING)
        return Constant{type, Text(from.integer() != 0, static_cast<char16_t>(from.integer()))};
    return std::nullopt;
}

std::optional<Constant> fold(Operator op, const Constant& operand) {
    if (operand.is_null())
        return std::nullopt;
    if (op == Operator::Not)
        return truth(!operand.integer());
    if (operand.type == OB_DEC)
        return Constant{OB_DEC, shr_dec_negate(operand.decimal())};
    // Subtracting from an unsigned 0 is defined for all values. The lowest OB_LONG, -2147483648,
    // wraps to itself.
    if (is_integer_type(operand.type))
        return wrapped(operand.type, 0 - static_cast<uint64_t>(operand.integer()));
    return Constant{operand.type, -operand.real()};
}

std::optional<Constant> fold(Operator op, const Constant& left, const Constant& right) {
    if (left.is_null() || right.is_null())
        return std::nullopt;
    // Booleans share the path of integers, which is how `and` and `or` get folded.
    if (is_integer_type(left.type) || left.type == OB_BOOL)
        return fold_integers(op, left.type, left.integer(), right.integer());
    if (left.type == OB_FLOAT || left.type == OB_DOUBLE)
        return fold_reals(op, left.type, left.real(), right.real());
    if (left.type == OB_DEC)
        return fold_decimals(op, left.decimal(), right.decimal());
    // Strings are joined but not compared here, so comparing two literal strings remains an
    // operation of the running program.
    if (left.type == OB_STRING && op == Operator::Add)
        return Constant{OB_STRING, left.text() + right.text()};
    return std::nullopt;
}

// Repeats the computation in decimals, which don't wrap, and compares. In OB_LONG, 2147483647 + 1
// is 2147483648 as a decimal but -2147483648 as the result, so it has overflown.
bool has_overflown(Operator op, const Constant& left, const Constant& right, const Constant& result) {
    if (!is_arithmetic(op) || !is_integer_type(result.type))
        return false;
    const auto decimal = [](const Constant& integer) {
        return shr_dec_from_longlong(integer.integer());
    };
    const std::optional<Constant> exact = fold_decimals(op, decimal(left), decimal(right));
    // What even a decimal can't give counts as too large.
    if (!exact)
        return true;
    // A result below 0 in OB_ULONG is taken as meant to wrap, as in 0 - 1, and isn't reported.
    const bool may_wrap = result.type == OB_ULONG && shr_dec_compare(exact->decimal(), {}) < 0;
    return !may_wrap && shr_dec_compare(exact->decimal(), decimal(result)) != 0;
}

} // namespace cm
