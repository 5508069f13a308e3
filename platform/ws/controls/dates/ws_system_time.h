// The form in which the calendar and the date picker take and give dates and times.
#pragma once

#include "shr/values/shr_datetime.h"

#include <optional>

struct WsSystemTime {
    uint16_t year = 0;
    uint16_t month = 0;       // from 1
    uint16_t day_of_week = 0; // 0 is Sunday; the controls fill it in and never read it
    uint16_t day = 0;
    uint16_t hour = 0;
    uint16_t minute = 0;
    uint16_t second = 0;
    uint16_t millisecond = 0;

    bool operator==(const WsSystemTime&) const = default;
};

struct WsTimeRange {
    WsSystemTime first = {};
    WsSystemTime last = {};
};

// Which ends of a range count.
constexpr uint32_t GDTR_MIN = 1;
constexpr uint32_t GDTR_MAX = 2;

WsSystemTime ws_system_time(const ShrDateTime& value);
ShrDateTime ws_date_time(const WsSystemTime& time);

// The controls know the years 1000 to 9999.
bool ws_date_is_valid(const WsSystemTime& time);
bool ws_time_is_valid(const WsSystemTime& time); // date and time of day
