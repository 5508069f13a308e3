// Decimals, dates and times in the forms in which they travel to and from an application server. Peers rely
// on these forms, so they never change.
#pragma once

#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <optional>
#include <span>
#include <vector>

// A decimal is a byte for the sign (1 is negative), one for the number of places, and then its digits, two in
// a byte and the highest first. Reading gives nothing for other bytes, and for a number that is too large.
constexpr size_t SHR_DEC_MOST_BYTES = 32;
std::vector<uint8_t> shr_dec_to_bytes(const ShrDecimal& value);
std::optional<ShrDecimal> shr_dec_from_bytes(std::span<const uint8_t> bytes);

// A date is the days since 1899-12-30, and a time the fraction of a day; a date with a time is both, apart,
// and so keeps its microseconds. Of a number that has both parts each reader takes its own. Reading gives
// nothing for what is no number, and for a date outside the years 1 to 9999.
double shr_date_to_ole(const ShrDateTime& date);
double shr_time_to_ole(const ShrDateTime& time);
std::optional<ShrDateTime> shr_date_from_ole(double days);
std::optional<ShrDateTime> shr_time_from_ole(double fraction);
std::optional<ShrDateTime> shr_datetime_from_ole(double days, double fraction);
