// Reckoning with days and months, for the calendar and the date picker.
#pragma once

#include "ws/controls/dates/ws_system_time.h"

#include <algorithm>
#include <chrono>
#include <string>

using WsDay = std::chrono::sys_days;
using WsMonth = std::chrono::year_month;

// Scripts have no earlier dates, and people type all years from then on with four digits.
constexpr WsDay WS_FIRST_DAY = std::chrono::year(1000) / 1 / 1;
constexpr WsDay WS_LAST_DAY = std::chrono::year(9999) / 12 / 31;

WsDay ws_day(const WsSystemTime& time);
WsMonth ws_month(WsDay day);
int32_t ws_day_of_month(WsDay day);
WsDay ws_day_in(WsMonth month, int32_t day); // A day that the month lacks gives its last.
WsSystemTime ws_on_day(WsDay day, WsSystemTime time_of_day = {});
std::u16string ws_show_time(std::u16string_view display_format, const WsSystemTime& time);

// The days that a control allows.
struct WsDayLimits {
    uint32_t given = 0; // GDTR_... bits
    WsDay first = WS_FIRST_DAY;
    WsDay last = WS_LAST_DAY;

    bool contains(WsDay day) const { return day >= first && day <= last; }
    WsDay nearest(WsDay day) const { return std::clamp(day, first, last); }

    // As the messages give and take them. A refused range changes nothing.
    [[nodiscard]] bool set(uint32_t ends, const WsTimeRange* range);
    uint32_t get(WsTimeRange* range) const;
};
