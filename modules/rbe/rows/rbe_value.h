// The values of items and expressions.
#pragma once

#include "clauses/clauses.h"
#include "rbe/rbe.h"

#include <optional>
#include <string_view>

namespace rbe {

using namespace clauses;

// They are the database layer's, without blobs. Longs and truths are integers. A date or a time bears the
// layer's mark in the part that it lacks, so that a value tells its own type.
using Value = DbValue;

inline bool is_null(const Value& value) {
    return db_is_null(value);
}

RbType type_of(const Value& value); // An integer is a Long, and a null has None.

ShrDateTime marked(ShrDateTime moment, RbType type);
ShrDateTime unmarked(ShrDateTime moment);

DBI_TYPE database_type(RbType type);
RbType field_type(DBI_TYPE type); // A 64-bit integer is a decimal, and a blob is its digits.

// Gives the value in that type, or nothing when it doesn't fit. Integers lose their fraction; texts are read
// and written in the form that is the same in all countries.
std::optional<Value> convert(Value value, RbType type, std::optional<uint8_t> places = std::nullopt);

// The text for people, in the form that is the same in all countries. A double has only the digits that are
// sure, or the sum of 0.1 and 0.2 would be 0.30000000000000004.
Text to_text(const Value& value);

// The sign of a - b, with null before all else. There is none between a number, a text and a date.
std::optional<int> compare(const Value& a, const Value& b);

// A number that has the order of the moments of one type, and from which the moment can be had again.
uint64_t pack(const ShrDateTime& moment);
ShrDateTime unpack(uint64_t packed);

} // namespace rbe
