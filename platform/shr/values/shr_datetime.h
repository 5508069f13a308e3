// Dates and times. The 12 bytes are stored as they stand in libraries and messages, and modules read them. A
// date has its time parts 0; a time has its date parts 0. The calendar is the Gregorian one, for all years.
// Any 12 bytes can be given: parts outside their range count on, so that month 0 is the December before.
#pragma once

#include <cstdint>

struct ShrDateTime {
    uint32_t microsecond;
    int16_t year_from_1900;
    uint8_t month_from_0;
    uint8_t day; // from 1
    uint8_t hour;
    uint8_t minute;
    uint8_t second;
    uint8_t reserved; // 0

    constexpr int32_t year() const { return year_from_1900 + 1900; }
    constexpr uint32_t month() const { return month_from_0 + 1u; }
};
static_assert(sizeof(ShrDateTime) == 12 && alignof(ShrDateTime) == 4);

// Year, month and day as people write them; all three 0 for a time, whose date parts are then 0.
constexpr ShrDateTime shr_datetime_set(int32_t year, uint32_t month, uint32_t day, uint32_t hour,
                                       uint32_t minute, uint32_t second, uint32_t microsecond) {
    const bool dated = year || month || day;
    return {microsecond,
            static_cast<int16_t>(dated ? year - 1900 : 0),
            static_cast<uint8_t>(dated ? month - 1 : 0),
            static_cast<uint8_t>(day),
            static_cast<uint8_t>(hour),
            static_cast<uint8_t>(minute),
            static_cast<uint8_t>(second),
            0};
}

bool shr_date_is_valid(int32_t year, uint32_t month, uint32_t day); // years 1 to 9999
bool shr_time_is_valid(uint32_t hour, uint32_t minute, uint32_t second, uint32_t microsecond);

// a - b. Days count calendar days whatever the times; seconds count whole seconds of the day, fractions cut
// off before they are subtracted; the fraction's order is the sign of a's microseconds less b's.
int32_t shr_date_days_between(const ShrDateTime& a, const ShrDateTime& b);
int32_t shr_time_seconds_between(const ShrDateTime& a, const ShrDateTime& b);
int shr_time_compare_fraction(const ShrDateTime& a, const ShrDateTime& b);

// The date `days` later (earlier when negative), with the same time; false, and `out` unchanged, when that
// lies outside the years 1 to 9999.
[[nodiscard]] bool shr_date_relative(ShrDateTime* out, const ShrDateTime& from, int32_t days);
uint32_t shr_date_day_of_week(const ShrDateTime& date); // 0 Sunday to 6 Saturday
ShrDateTime shr_datetime_now();                         // local time
