/*
 * Tells a value's type, changes it into another type and orders two values. Dates, times and full
 * moments share one struct, and a mark in the hour or the year tells them apart. So a moment loses
 * its marks before it is converted or packed, and gets those of its new type afterwards. Numbers
 * and texts go through the database layer's conversion, while moments take a path of their own.
 * Comparing brings unlike numbers to one common type and moments to packed integers, and gives
 * nothing where there is no order.
 */
#include "rbe/rows/rbe_value.h"

#include "shr/text/shr_text.h"
#include "shr/values/shr_display.h"

#include <algorithm>

namespace rbe {
namespace {

// Only its day is used, for a time that becomes a full moment.
constexpr ShrDateTime FIRST_DAY = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);

// A packed moment has these widths, the year's in its highest bits.
constexpr int MICROSECOND_BITS = 20, SECOND_BITS = 6, MINUTE_BITS = 6, HOUR_BITS = 5, DAY_BITS = 5;
// All the widths add up to 62 bits, so a moment fits into a uint64_t.
constexpr int MONTH_BITS = 4, YEAR_BITS = 16;

// It compares instead of subtracting, since the smallest int64_t minus 1 would overflow.
template <class T>
int sign_of_difference(T a, T b) {
    return (a > b) - (a < b);
}

std::optional<Value> convert_moment(ShrDateTime moment, RbType from, RbType to) {
    if (to == RbType::String)
        return db_to_text(moment);
    // A time has no day to give. A date does become a time, and that is midnight.
    if (!rb_is_moment(to) || (from == RbType::Time && to == RbType::Date))
        return std::nullopt;
    moment = unmarked(moment);
    // A time has lost its day and month, and unmarked has just set its year to 0. With this day
    // 10:30 becomes 1900-01-01 10:30; if it stays a time, marked clears the day again.
    if (from == RbType::Time)
        moment.day = FIRST_DAY.day;
    return marked(moment, to);
}

std::optional<int> compare_numbers(Value a, Value b) {
    const auto is_real = [](const Value& value) {
        return type_of(value) == RbType::Number || type_of(value) == RbType::Real;
    };
    // One Real brings both sides down to float: 0.1 as a float is about 0.1000000015 when widened,
    // and would differ from a Number of 0.1. Longs and decimals meet as decimals, without the
    // rounding of a double.
    const DBI_TYPE common = type_of(a) == RbType::Real || type_of(b) == RbType::Real ? DBI_REAL
                            : is_real(a) || is_real(b)                               ? DBI_DOUBLE
                                                                                     : DBI_DECIMAL;
    if (!db_convert(a, common) || !db_convert(b, common))
        return std::nullopt;
    switch (common) {
    case DBI_REAL: return sign_of_difference(std::get<float>(a), std::get<float>(b));
    case DBI_DOUBLE: return sign_of_difference(std::get<double>(a), std::get<double>(b));
    default: return shr_dec_compare(std::get<ShrDecimal>(a), std::get<ShrDecimal>(b));
    }
}

} // namespace

RbType type_of(const Value& value) {
    // This rests on the marks alone: a date without its mark counts as a DateTime at midnight.
    if (const auto* moment = std::get_if<ShrDateTime>(&value)) {
        return moment->hour == DB_NO_HOUR             ? RbType::Date
               : moment->year_from_1900 == DB_NO_YEAR ? RbType::Time
                                                      : RbType::DateTime;
    }
    return std::holds_alternative<int64_t>(value)      ? RbType::Long
           : std::holds_alternative<Text>(value)       ? RbType::String
           : std::holds_alternative<ShrDecimal>(value) ? RbType::Decimal
           : std::holds_alternative<double>(value)     ? RbType::Number
           : std::holds_alternative<float>(value)      ? RbType::Real
                                                       : RbType::None;
}

ShrDateTime marked(ShrDateTime moment, RbType type) {
    if (type == RbType::Date) {
        // Two dates of the same day must pack alike, whatever moments they were made from.
        moment.microsecond = moment.minute = moment.second = 0;
        return db_marked_date(moment);
    }
    if (type != RbType::Time)
        return moment;
    moment.month_from_0 = moment.day = 0;
    return db_marked_time(moment);
}

ShrDateTime unmarked(ShrDateTime moment) {
    if (moment.hour == DB_NO_HOUR)
        moment.hour = 0;
    if (moment.year_from_1900 == DB_NO_YEAR)
        moment.year_from_1900 = 0;
    return moment;
}

DBI_TYPE database_type(RbType type) {
    switch (type) {
    case RbType::Number: return DBI_DOUBLE;
    case RbType::DateTime: return DBI_DATETIME;
    case RbType::Date: return DBI_DATE;
    case RbType::Time: return DBI_TIME;
    case RbType::Decimal: return DBI_DECIMAL;
    case RbType::Real: return DBI_REAL;
    case RbType::Long: return DBI_LONG;
    case RbType::ULong: return DBI_ULONG;
    default: return DBI_VARCHAR;
    }
}

RbType field_type(DBI_TYPE type) {
    switch (type) {
    // clang-format off
    case DBI_BOOLEAN: case DBI_BYTE: case DBI_INTEGER: case DBI_UINT: case DBI_LONG: case DBI_PROCEDURE_LONG:
        return RbType::Long;
    case DBI_DECIMAL: case DBI_MONEY: case DBI_LONGLONG: return RbType::Decimal;
    case DBI_DOUBLE: case DBI_FLOAT: return RbType::Number;
    // clang-format on
    case DBI_ULONG: return RbType::ULong;
    case DBI_REAL: return RbType::Real;
    case DBI_DATE: return RbType::Date;
    case DBI_TIME: return RbType::Time;
    case DBI_DATETIME: return RbType::DateTime;
    default: return RbType::String;
    }
}

std::optional<Value> convert(Value value, RbType type, std::optional<uint8_t> places) {
    if (const auto* moment = std::get_if<ShrDateTime>(&value))
        return convert_moment(*moment, type_of(value), type);
    if (!db_convert(value, database_type(type)))
        return std::nullopt;
    // A text may have become a moment here, and type_of must then give the type that was asked
    // for.
    if (auto* moment = std::get_if<ShrDateTime>(&value))
        *moment = marked(*moment, type);
    // The places matter only for a decimal result: with 2 of them 2.348 becomes 2.35.
    if (auto* decimal = std::get_if<ShrDecimal>(&value); decimal && places)
        shr_dec_round(decimal, *places);
    return value;
}

Text to_text(const Value& value) {
    static const ShrNumberFormat general = *shr_format_compile_number(u"[GENERAL]");
    const auto* number = std::get_if<double>(&value);
    return number ? shr_format_apply_double(general, *number) : db_to_text(value);
}

std::optional<int> compare(const Value& a, const Value& b) {
    // With only a null this is 0 - 1 = -1, with only b null it is 1, and two nulls are equal.
    if (is_null(a) || is_null(b))
        return is_null(b) - is_null(a);
    const RbType left = type_of(a), right = type_of(b);
    if (left == RbType::Long && right == RbType::Long)
        return sign_of_difference(std::get<int64_t>(a), std::get<int64_t>(b));
    if (left == RbType::String && right == RbType::String)
        return shr_collate(std::get<Text>(a).c_str(), std::get<Text>(b).c_str());
    if (rb_is_number(left) && rb_is_number(right))
        return compare_numbers(a, b);
    // A date counts as its midnight, so 2024-05-06 comes before 2024-05-06 00:01. Times are
    // compared only with each other, as they would pack like moments of 1900.
    if (rb_is_moment(left) && rb_is_moment(right) && (left == RbType::Time) == (right == RbType::Time))
        return sign_of_difference(pack(std::get<ShrDateTime>(a)), pack(std::get<ShrDateTime>(b)));
    return std::nullopt;
}

uint64_t pack(const ShrDateTime& given) {
    const ShrDateTime moment = unmarked(given);
    uint64_t packed = 0;
    const auto put = [&](uint32_t part, int bits) {
        // A part too large for its bits becomes the largest that fits, so it can't spill into the
        // part above it.
        packed = packed << bits | std::min(part, (1u << bits) - 1);
    };
    // The offset of 32768 makes years before 1900 positive and keeps their order: 2024 is 124 and
    // is stored as 32892.
    put(moment.year_from_1900 - INT16_MIN, YEAR_BITS);
    put(moment.month_from_0, MONTH_BITS);
    put(moment.day, DAY_BITS);
    put(moment.hour, HOUR_BITS);
    put(moment.minute, MINUTE_BITS);
    put(moment.second, SECOND_BITS);
    put(moment.microsecond, MICROSECOND_BITS);
    return packed;
}

// Takes the parts in the reverse order of pack, the lowest bits first. The marks don't come back,
// so a packed date or time needs marked again before type_of can know it.
ShrDateTime unpack(uint64_t packed) {
    const auto take = [&](int bits) {
        const uint32_t part = packed & ((1u << bits) - 1);
        packed >>= bits;
        return part;
    };
    ShrDateTime moment = {};
    moment.microsecond = take(MICROSECOND_BITS);
    moment.second = take(SECOND_BITS);
    moment.minute = take(MINUTE_BITS);
    moment.hour = take(HOUR_BITS);
    moment.day = take(DAY_BITS);
    moment.month_from_0 = take(MONTH_BITS);
    moment.year_from_1900 = static_cast<int16_t>(static_cast<int32_t>(take(YEAR_BITS)) + INT16_MIN);
    return moment;
}

} // namespace rbe
