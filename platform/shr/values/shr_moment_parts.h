// The parts of dates and times, for code that computes with them in the processor's registers.
#pragma once

#include "shr/values/shr_datetime.h"

#include <cstring>

constexpr int32_t SHR_DAYS_OF_ANY_MONTH = 28; // at least

// The sign of shr_date_days_between. Only days that some month may lack have to be counted for it.
inline int32_t shr_date_compare(const ShrDateTime& a, const ShrDateTime& b) {
    const auto is_in_any_year = [](const ShrDateTime& date) {
        return date.day - 1u < SHR_DAYS_OF_ANY_MONTH && date.month_from_0 < 12;
    };
    if (!is_in_any_year(a) || !is_in_any_year(b))
        return shr_date_days_between(a, b);
    const auto place = [](const ShrDateTime& date) {
        return date.year_from_1900 * 0x10000 + date.month_from_0 * 0x100 + date.day;
    };
    return (place(a) > place(b)) - (place(a) < place(b));
}

constexpr int32_t shr_second_of_day(const ShrDateTime& time) {
    return (time.hour * 60 + time.minute) * 60 + time.second;
}

// Writes the parts in two words: the processor waits before it reads in one piece what was stored in several.
inline void shr_datetime_store(void* to, const ShrDateTime& moment) {
    const uint64_t date = moment.microsecond | uint64_t{static_cast<uint16_t>(moment.year_from_1900)} << 32 |
                          uint64_t{moment.month_from_0} << 48 | uint64_t{moment.day} << 56;
    const uint32_t time = moment.hour | uint32_t{moment.minute} << 8 | uint32_t{moment.second} << 16 |
                          uint32_t{moment.reserved} << 24;
    std::memcpy(to, &date, sizeof date);
    std::memcpy(static_cast<uint8_t*>(to) + sizeof date, &time, sizeof time);
}
