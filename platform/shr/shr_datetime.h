// Dates and times. The 12 bytes are stored as they stand in libraries and messages. A date has its time parts
// 0; a time has its date parts 0.
#pragma once

#include <cstdint>

struct ShrDateTime {
    int16_t year;
    uint8_t month; // from 1
    uint8_t day;   // from 1
    uint8_t hour;
    uint8_t minute;
    uint8_t second;
    uint8_t reserved; // 0
    uint32_t microsecond;
};
static_assert(sizeof(ShrDateTime) == 12 && alignof(ShrDateTime) == 4);

constexpr ShrDateTime shr_datetime_set(int32_t year, uint32_t month, uint32_t day, uint32_t hour,
                                       uint32_t minute, uint32_t second, uint32_t microsecond) {
    return {static_cast<int16_t>(year),
            static_cast<uint8_t>(month),
            static_cast<uint8_t>(day),
            static_cast<uint8_t>(hour),
            static_cast<uint8_t>(minute),
            static_cast<uint8_t>(second),
            0,
            microsecond};
}

bool shr_date_is_valid(int32_t year, uint32_t month, uint32_t day); // years 1 to 9999
bool shr_time_is_valid(uint32_t hour, uint32_t minute, uint32_t second, uint32_t microsecond);

// a - b. Days count calendar days whatever the times; seconds count whole seconds of the day, fractions cut
// off before they are subtracted; the fraction's order is the sign of a's microseconds less b's.
int32_t shr_date_days_between(const ShrDateTime& a, const ShrDateTime& b);
int32_t shr_time_seconds_between(const ShrDateTime& a, const ShrDateTime& b);
int shr_time_compare_fraction(const ShrDateTime& a, const ShrDateTime& b);

// The date `days` later (earlier when negative), with the same time; false when it leaves the range.
bool shr_date_relative(ShrDateTime* out, const ShrDateTime& from, int32_t days);
uint32_t shr_date_day_of_week(const ShrDateTime& date); // 1 Sunday to 7 Saturday
ShrDateTime shr_datetime_now();                         // local time
