// The operators and functions of expressions.
#include "rbe/definition/rbe_expression.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cmath>

namespace rbe {
namespace {

using Arguments = std::span<const Value>;
using Result = std::optional<Value>;

// Holds the table of operators and functions that expressions can call, and the code behind its
// entries. find_function hands out an entry, and its apply gets the arguments as a span. An empty
// Result means arguments that don't fit, while a null value means that there is no answer. The
// bodies index their arguments directly, so the caller must keep to least and most and, where
// takes_nulls is false, hold nulls back. Truth is the integer 1 or 0, which is_true reads back.
Value truth(bool value) {
    return int64_t{value};
}

// A number in another numeric type. Texts don't count as numbers.
template <class Number>
std::optional<Number> number_as(Value value, DBI_TYPE type) {
    // db_convert changes the value in place, hence the copy. Number must be the alternative that
    // the type leads to, or std::get throws.
    if (!rb_is_number(type_of(value)) || !db_convert(value, type))
        return std::nullopt;
    return std::get<Number>(value);
}

bool is_real(const Value& value) {
    return std::holds_alternative<double>(value) || std::holds_alternative<float>(value);
}

// --- Arithmetic: integers that overflow become decimals, and what has no result is null --------------------

template <char16_t SIGN>
std::optional<int64_t> on_integers(int64_t a, int64_t b) {
    int64_t result = 0;
    // No result sends the caller on to decimals. Division goes there each time, so 7 / 2 isn't cut
    // to 3; a remainder stays here for a positive divisor, as in 7 mod 3 = 1.
    const bool fails = SIGN == u'+'   ? __builtin_add_overflow(a, b, &result)
                       : SIGN == u'-' ? __builtin_sub_overflow(a, b, &result)
                       : SIGN == u'*' ? __builtin_mul_overflow(a, b, &result)
                                      : SIGN == u'/' || b <= 0;
    return fails ? std::nullopt : std::optional(SIGN == u'%' ? a % b : result);
}

// Tries integers, then the joining of two texts, then doubles if either side is real, then
// decimals. A text beside a number fits none of them and gives nothing.
template <char16_t SIGN, auto ON_DECIMALS>
Result arithmetic(Arguments in) {
    const auto *left = std::get_if<int64_t>(&in[0]), *right = std::get_if<int64_t>(&in[1]);
    if (const std::optional<int64_t> whole = left && right ? on_integers<SIGN>(*left, *right) : std::nullopt)
        return *whole;
    if (SIGN == u'+' && type_of(in[0]) == RbType::String && type_of(in[1]) == RbType::String)
        return std::get<Text>(in[0]) + std::get<Text>(in[1]);
    if (is_real(in[0]) || is_real(in[1])) {
        const auto a = number_as<double>(in[0], DBI_DOUBLE), b = number_as<double>(in[1], DBI_DOUBLE);
        if (!a || !b)
            return std::nullopt;
        const double result = SIGN == u'+'   ? *a + *b
                              : SIGN == u'-' ? *a - *b
                              : SIGN == u'*' ? *a * *b
                              : SIGN == u'/' ? *a / *b
                                             : std::fmod(*a, *b);
        // Division by zero, or a result too large for a double, ends as infinite or NaN and so as
        // null.
        return std::isfinite(result) ? Value(result) : Value();
    }
    const auto a = number_as<ShrDecimal>(in[0], DBI_DECIMAL), b = number_as<ShrDecimal>(in[1], DBI_DECIMAL);
    if (!a || !b)
        return std::nullopt;
    ShrDecimal result;
    return ON_DECIMALS(&result, *a, *b) ? Value(result) : Value();
}

template <void (*CUT)(ShrDecimal*, uint32_t)>
Result to_places(Arguments in) {
    auto number = number_as<ShrDecimal>(in[0], DBI_DECIMAL);
    // Without a second argument the cut is at 0 places. The result is a decimal whatever numeric
    // type came in.
    const auto places = in.size() > 1 ? number_as<int64_t>(in[1], DBI_BYTE) : 0;
    if (!number || !places)
        return std::nullopt;
    CUT(&*number, static_cast<uint32_t>(*places));
    return *number;
}

// The next whole number in that direction.
template <int DIRECTION>
Result whole_number(Arguments in) {
    const Result cut = to_places<shr_dec_truncate>(in);
    // Truncating goes towards zero, so a step is due just when that went the wrong way. For int of
    // -2.5 the cut is -2 and compare is negative; times -1 that is above 0, so the result is -2 -
    // 1 = -3. For ceiling the product is below 0, and -2 stays.
    if (!cut || compare(in[0], *cut).value_or(0) * DIRECTION <= 0)
        return cut;
    const Value step[] = {*cut, int64_t{DIRECTION}};
    return arithmetic<u'+', shr_dec_add>(step);
}

Result absolute(Arguments in) {
    const Value from_zero[] = {int64_t{0}, in[0]};
    // What can't be compared with 0 goes to the subtraction too, which gives nothing for a text.
    // The lowest integer overflows there and goes on as a decimal.
    return compare(in[0], from_zero[0]).value_or(-1) < 0 ? arithmetic<u'-', shr_dec_subtract>(from_zero)
                                                         : in[0];
}

// --- Comparisons: a null makes each false ------------------------------------------------------------------

// A text beside a date or a time is read as one.
std::optional<int> order_of(const Value& a, const Value& b) {
    if (rb_is_moment(type_of(a)) && type_of(b) == RbType::String) {
        const Result moment = convert(b, type_of(a));
        return moment ? compare(a, *moment) : std::nullopt;
    }
    if (type_of(a) == RbType::String && rb_is_moment(type_of(b))) {
        // Swapped, the pair meets the branch above, so this recurses once; the sign is then turned
        // back.
        const std::optional<int> reversed = order_of(b, a);
        return reversed ? std::optional(-*reversed) : std::nullopt;
    }
    return compare(a, b);
}

template <class Relation>
Result comparison(Arguments in) {
    // Since a null must come out as false, the table marks these functions with takes_nulls;
    // otherwise Evaluator would answer null before they ran.
    if (is_null(in[0]) || is_null(in[1]))
        return truth(false);
    const std::optional<int> order = order_of(in[0], in[1]);
    return order ? Result(truth(Relation()(*order, 0))) : std::nullopt;
}

template <bool WANTED>
Result among(Arguments in) {
    if (is_null(in[0]))
        return truth(false);
    for (const Value& candidate : in.subspan(1)) {
        const std::optional<int> order = order_of(in[0], candidate);
        // 0 stands here both for a match and for a pair that can't be compared; order tells which.
        // Candidates after the first of either aren't looked at.
        if (order.value_or(0) == 0)
            return order ? Result(truth(WANTED)) : std::nullopt;
    }
    return truth(!WANTED);
}

// "%" stands for any characters, and "_" for one.
bool matches(TextView text, TextView pattern) {
    // Only the latest '%' is remembered, and it takes in one more character after each mismatch.
    // For 'aab' with '%ab', the first a fits, then a meets b, so the pattern restarts behind '%'
    // at the second a, and ab fits.
    size_t at = 0, part = 0, retry_at = 0, retry_part = TextView::npos;
    while (at < text.size()) {
        if (part < pattern.size() && pattern[part] == u'%') {
            retry_part = ++part;
            retry_at = at;
        } else if (part < pattern.size() && (pattern[part] == u'_' || pattern[part] == text[at])) {
            ++part;
            ++at;
        } else if (retry_part != TextView::npos) {
            part = retry_part;
            at = ++retry_at;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of(u'%', part) == TextView::npos;
}

// --- Functions whose parameters' types say what they take --------------------------------------------------

template <class T>
std::optional<T> argument_as(const Value& value) {
    if constexpr (std::is_same_v<T, int64_t>) {
        return number_as<int64_t>(value, DBI_LONG);
    } else if constexpr (std::is_same_v<T, TextView>) {
        // The view points into the argument, so a body must copy what it returns of it.
        const auto* text = std::get_if<Text>(&value);
        return text ? std::optional<TextView>(*text) : std::nullopt;
    } else {
        const auto* moment = std::get_if<ShrDateTime>(&value);
        return moment ? std::optional(unmarked(*moment)) : std::nullopt;
    }
}

// A count that is left out means all.
template <class... Parameters>
Result apply_typed(Value (*body)(Parameters...), Arguments in) {
    static const Value ALL = int64_t{INT32_MAX};
    size_t index = 0;
    const auto next = [&]() -> const Value& {
        return index < in.size() ? in[index++] : ALL;
    };
    // The braces matter: they fix the order from left to right, so that next hands each parameter
    // its own argument.
    const std::tuple<std::optional<Parameters>...> given{argument_as<Parameters>(next())...};
    return std::apply(
        [&](const auto&... each) { return (each && ...) ? Result(body(*each...)) : std::nullopt; }, given);
}

template <auto BODY>
Result typed(Arguments in) {
    return apply_typed(BODY, in);
}

// Keeps substr within the text, where a start past the end would throw: -1 becomes 0, and 9 for
// 'abc' becomes 3.
size_t within(TextView text, int64_t count) {
    return std::clamp<int64_t>(count, 0, text.size());
}

Value length(TextView text) {
    return static_cast<int64_t>(text.size());
}
Value left(TextView text, int64_t count) {
    return Text(text.substr(0, within(text, count)));
}
Value right(TextView text, int64_t count) {
    return Text(text.substr(text.size() - within(text, count)));
}
Value mid(TextView text, int64_t from, int64_t count) {
    // from counts from 1. mid of 'abcdef' from 3 without a count skips 2 and asks for INT32_MAX,
    // clamped to 4: 'cdef'. A from of 0 or less starts at the first character without shortening
    // the count.
    return left(text.substr(within(text, from - 1)), count);
}
Value position(TextView text, TextView part) {
    // find gives npos where there is no match, and adding 1 wraps that to 0. An empty part would
    // otherwise be found at 1.
    return part.empty() ? int64_t{0} : static_cast<int64_t>(text.find(part) + 1);
}
Value trim(TextView text) {
    return Text(trimmed(text));
}

template <char16_t (*CHANGE)(char16_t)>
Value recased(TextView text) {
    Text result(text);
    std::ranges::transform(result, result.begin(), CHANGE);
    return result;
}

template <bool WANTED>
Result like(Arguments in) {
    // like and not like are both false for a null, so one isn't simply the opposite of the other.
    if (is_null(in[0]) || is_null(in[1]))
        return truth(false);
    // The plus turns the lambda into a plain function pointer, from which apply_typed can deduce
    // the parameters.
    return apply_typed(
        +[](TextView text, TextView pattern) { return truth(matches(text, pattern) == WANTED); }, in);
}

template <auto PART>
Value part_of(ShrDateTime moment) {
    return int64_t{std::invoke(PART, moment)};
}

Value days_after(ShrDateTime from, ShrDateTime to) {
    return int64_t{shr_date_days_between(to, from)};
}

Value relative_date(ShrDateTime from, int64_t days) {
    ShrDateTime day;
    return shr_date_relative(&day, from, static_cast<int32_t>(days)) ? Value(marked(day, RbType::Date))
                                                                     : Value();
}

template <RbType TYPE>
Result present(Arguments) {
    return marked(shr_datetime_now(), TYPE);
}

// What can't be converted is null.
template <RbType TYPE>
Result converted(Arguments in) {
    return convert(in[0], TYPE).value_or(Value());
}

Result as_text(Arguments in) {
    const std::optional<TextView> format = in.size() > 1 ? argument_as<TextView>(in[1]) : u"";
    const auto through = [](const auto& compiled, auto apply, const auto& value) {
        return compiled ? Result(apply(*compiled, value)) : std::nullopt;
    };
    if (!format)
        return std::nullopt;
    // argument_as removes the mark, so the type is read from the argument itself. It picks the
    // format used when none is given: a date's has no time part, a time's no date part.
    if (const auto moment = argument_as<ShrDateTime>(in[0])) {
        const RbType type = type_of(in[0]);
        const TextView own = shr_own_format(type != RbType::Time, type != RbType::Date);
        return through(shr_format_compile_date(format->empty() ? own : *format), shr_format_apply_date,
                       moment);
    }
    if (format->empty())
        return to_text(in[0]);
    if (const auto text = argument_as<TextView>(in[0]))
        return through(shr_format_compile_text(*format), shr_format_apply_text, text);
    return through(shr_format_compile_number(*format), shr_format_apply_decimal,
                   number_as<ShrDecimal>(in[0], DBI_DECIMAL));
}

// Total fetches '+' and '/' from here by name and counts on finding them, so both entries must
// stay.
constexpr Function FUNCTIONS[] = {
    {u"+", 2, 2, arithmetic<u'+', shr_dec_add>},
    {u"-", 2, 2, arithmetic<u'-', shr_dec_subtract>},
    {u"*", 2, 2, arithmetic<u'*', shr_dec_multiply>},
    {u"/", 2, 2, arithmetic<u'/', shr_dec_divide>},
    {u"=", 2, 2, comparison<std::equal_to<>>, true},
    {u"<>", 2, 2, comparison<std::not_equal_to<>>, true},
    {u"<", 2, 2, comparison<std::less<>>, true},
    {u"<=", 2, 2, comparison<std::less_equal<>>, true},
    {u">", 2, 2, comparison<std::greater<>>, true},
    {u">=", 2, 2, comparison<std::greater_equal<>>, true},
    {u"like", 2, 2, like<true>, true},
    {u"not like", 2, 2, like<false>, true},
    {u"in", 1, UINT8_MAX, among<true>, true},
    {u"not in", 1, UINT8_MAX, among<false>, true},
    {u"not", 1, 1, [](Arguments in) { return Result(truth(!is_true(in[0]))); }, true},
    {u"isnull", 1, 1, [](Arguments in) { return Result(truth(is_null(in[0]))); }, true},

    {u"abs", 1, 1, absolute},
    {u"mod", 2, 2, arithmetic<u'%', shr_dec_mod>},
    {u"round", 1, 2, to_places<shr_dec_round>},
    {u"truncate", 1, 2, to_places<shr_dec_truncate>},
    {u"int", 1, 1, whole_number<-1>},
    {u"ceiling", 1, 1, whole_number<1>},

    {u"len", 1, 1, typed<length>},
    {u"left", 2, 2, typed<left>},
    {u"right", 2, 2, typed<right>},
    {u"mid", 2, 3, typed<mid>},
    {u"pos", 2, 2, typed<position>},
    {u"trim", 1, 1, typed<trim>},
    {u"lower", 1, 1, typed<recased<shr_lower_unit>>},
    {u"upper", 1, 1, typed<recased<shr_upper_unit>>},

    {u"year", 1, 1, typed<part_of<&ShrDateTime::year>>},
    {u"month", 1, 1, typed<part_of<&ShrDateTime::month>>},
    {u"day", 1, 1, typed<part_of<&ShrDateTime::day>>},
    {u"hour", 1, 1, typed<part_of<&ShrDateTime::hour>>},
    {u"minute", 1, 1, typed<part_of<&ShrDateTime::minute>>},
    {u"daysafter", 2, 2, typed<days_after>},
    {u"relativedate", 2, 2, typed<relative_date>},
    {u"today", 0, 0, present<RbType::Date>},
    {u"now", 0, 0, present<RbType::Time>},

    {u"string", 1, 2, as_text},
    {u"number", 1, 1, converted<RbType::Decimal>},
    {u"date", 1, 1, converted<RbType::Date>},
    {u"time", 1, 1, converted<RbType::Time>},
};

} // namespace

// The match is exact, so the caller brings the name in lower case. The pointer leads into a static
// table, so a Node can keep it.
const Function* find_function(TextView name) {
    const Function* found = std::ranges::find(FUNCTIONS, name, &Function::name);
    return found == std::end(FUNCTIONS) ? nullptr : found;
}

bool is_true(const Value& value) {
    // A null, and a value that can't be compared with 0, both count as false.
    return !is_null(value) && compare(value, int64_t{0}).value_or(0) != 0;
}

} // namespace rbe
