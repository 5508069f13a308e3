// Values known while compiling, and the operators on them. What would be an error at run time is left to it:
// the functions then answer nothing.
#pragma once

#include "compiler/cm_errors.h"

#include <optional>
#include <variant>

namespace cm {

enum class Operator : uint8_t {
    Add,
    Subtract,
    Multiply,
    Divide,
    Power,
    Equal,
    Unequal,
    Greater,
    Less,
    GreaterOrEqual,
    LessOrEqual,
    And,
    Or,
    Not,
    Negate,
};

struct OperatorNames {
    TextView symbol;
    std::string_view opcode; // the stem of its opcodes' names
};
const OperatorNames& names_of(Operator op);

constexpr bool is_arithmetic(Operator op) {
    return op <= Operator::Power;
}
constexpr bool is_comparison(Operator op) {
    return op >= Operator::Equal && op <= Operator::LessOrEqual;
}

bool is_integer_type(uint16_t type);
bool is_number_type(uint16_t type);

struct Constant {
    // Integers also hold truth values, characters and enumerated values.
    using Null = std::monostate;
    using Value = std::variant<Null, int64_t, double, ShrDecimal, Text, ShrDateTime>;

    uint16_t type = OB_ANY;
    Value value;

    bool is_null() const { return std::holds_alternative<Null>(value); }
    int64_t integer() const { return std::get<int64_t>(value); }
    double real() const { return std::get<double>(value); }
    const ShrDecimal& decimal() const { return std::get<ShrDecimal>(value); }
    const Text& text() const { return std::get<Text>(value); }
    const ShrDateTime& moment() const { return std::get<ShrDateTime>(value); }
};

Constant whole_number(int64_t value); // a long when it fits one
Constant truth(bool value);

std::optional<Constant> read_number(const Text& text);
std::optional<Constant> read_date(TextView text); // year-month-day
std::optional<Constant> read_time(TextView text); // hour:minute[:second[.fraction]]

std::optional<Constant> fold_conversion(const Constant& from, uint16_t type);
std::optional<Constant> fold(Operator op, const Constant& operand);
std::optional<Constant> fold(Operator op, const Constant& left, const Constant& right); // of one type
// Whether integers have wrapped. Who goes below 0 with an unsigned type wants that.
bool has_overflown(Operator op, const Constant& left, const Constant& right, const Constant& result);

} // namespace cm
