// The values that travel to and from a database, and their types.
#pragma once

#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <string>
#include <utility>
#include <variant>

enum DBI_TYPE : uint8_t {
    DBI_CHAR = 1,
    DBI_VARCHAR = 2,
    DBI_DOUBLE = 3,
    DBI_DECIMAL = 4,
    DBI_PROCEDURE_LONG = 5,
    DBI_INTEGER = 6, // 16 bits
    DBI_DATE = 7,
    DBI_TIME = 8,
    DBI_DATETIME = 9,
    DBI_BYTE = 11,
    DBI_BLOB = 15,
    DBI_BOOLEAN = 16,
    DBI_FLOAT = 17, // Neither of our drivers describes a column as this or as DBI_MONEY.
    DBI_UINT = 19,
    DBI_ULONG = 20,
    DBI_REAL = 21,
    DBI_LONG = 22,
    DBI_LONGLONG = 23,
    DBI_MONEY = 25,
};

using DbNull = std::monostate;
using DbBlob = std::string;

// A value of a given DBI_TYPE is null or has that type's alternative: int64_t for all integers and booleans,
// float for DBI_REAL, ShrDateTime for dates and times.
using DbValue = std::variant<DbNull, int64_t, float, double, ShrDecimal, ShrDateTime, std::u16string, DbBlob>;

inline bool db_is_null(const DbValue& value) {
    return std::holds_alternative<DbNull>(value);
}

// On the way to the database a date or a time has a mark in the part that it lacks. Fetched ones have zeros
// there.
constexpr uint8_t DB_NO_HOUR = 0xFF;
constexpr int16_t DB_NO_YEAR = -0x7FFF;

constexpr ShrDateTime db_marked_date(ShrDateTime date) {
    date.hour = DB_NO_HOUR;
    return date;
}
constexpr ShrDateTime db_marked_time(ShrDateTime time) {
    time.year_from_1900 = DB_NO_YEAR;
    return time;
}

// Gives the value as text that is the same in all countries: reals in the shortest form that reads back
// equal, dates and times in ISO form, blobs in hexadecimal digits. Null gives the empty text.
std::u16string db_to_text(const DbValue& value);

// Turns what a driver has read (an integer, a double, a decimal, a text or a blob) into a value of that type.
// Integers lose their fraction. The answer is false, and the value unchanged, when it doesn't fit or is no
// such thing.
[[nodiscard]] bool db_convert(DbValue& value, DBI_TYPE type);

// The same, but the answer is also false where the value would lose something: a fraction, the time of a day,
// or that it is a text and no bytes. Bytes stay what they are for a text.
[[nodiscard]] bool db_convert_exactly(DbValue& value, DBI_TYPE type);

// Answers true for the commonest of the values that db_convert would leave as they are.
inline bool db_needs_no_conversion(const DbValue& value, DBI_TYPE type) {
    switch (type) {
    case DBI_LONG: {
        const auto* integer = std::get_if<int64_t>(&value);
        return integer && std::in_range<int32_t>(*integer);
    }
    case DBI_LONGLONG: return std::holds_alternative<int64_t>(value);
    case DBI_DOUBLE: return std::holds_alternative<double>(value);
    case DBI_CHAR:
    case DBI_VARCHAR: return std::holds_alternative<std::u16string>(value);
    default: return false;
    }
}

// Tells whether a database that keeps numbers as 64-bit integers and doubles can hold all digits of it.
bool db_fits_double(const ShrDecimal& value);
