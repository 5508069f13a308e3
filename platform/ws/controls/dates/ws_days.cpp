/*
 * Converts between the date record of the messages, the library's date values and chrono days, and
 * checks dates and ranges. Calculations go through WsDay, and ws_on_day() turns a day back into a
 * record with its weekday. WsDayLimits keeps the allowed span in order, which its contains() and
 * nearest() rely on.
 */
#include "ws/controls/dates/ws_days.h"

#include "shr/values/shr_display.h"

namespace chrono = std::chrono;

namespace {

constexpr uint32_t MICROSECONDS = 1000; // in a millisecond

} // namespace

WsSystemTime ws_system_time(const ShrDateTime& value) {
    return {static_cast<uint16_t>(value.year()),
            static_cast<uint16_t>(value.month()),
            static_cast<uint16_t>(shr_date_day_of_week(value)),
            value.day,
            value.hour,
            value.minute,
            value.second,
            static_cast<uint16_t>(value.microsecond / MICROSECONDS)};
}

ShrDateTime ws_date_time(const WsSystemTime& time) {
    return shr_datetime_set(time.year, time.month, time.day, time.hour, time.minute, time.second,
                            time.millisecond * MICROSECONDS);
}

bool ws_date_is_valid(const WsSystemTime& time) {
    // The date must exist before ws_day() is asked about it. Years before 1000 are refused here
    // even though the calendar has them.
    return shr_date_is_valid(time.year, time.month, time.day) && ws_day(time) >= WS_FIRST_DAY;
}

bool ws_time_is_valid(const WsSystemTime& time) {
    return ws_date_is_valid(time) &&
           shr_time_is_valid(time.hour, time.minute, time.second, time.millisecond * MICROSECONDS);
}

WsDay ws_day(const WsSystemTime& time) {
    return chrono::year(time.year) / time.month / time.day;
}

WsMonth ws_month(WsDay day) {
    const chrono::year_month_day date = day;
    return date.year() / date.month();
}

int32_t ws_day_of_month(WsDay day) {
    return static_cast<unsigned>(chrono::year_month_day(day).day());
}

WsDay ws_day_in(WsMonth month, int32_t day) {
    // Chrono counts a surplus day on into the next month: 31 April becomes 1 May. The earlier of
    // that and the month's last day is 30 April, while 12 April stays as it is.
    return std::min(WsDay(month / day), WsDay(month / chrono::last));
}

// Replaces the date and the weekday, with Sunday as 0, and keeps the time. Without a second
// argument the time is midnight.
WsSystemTime ws_on_day(WsDay day, WsSystemTime time_of_day) {
    time_of_day.year = static_cast<int>(ws_month(day).year());
    time_of_day.month = static_cast<unsigned>(ws_month(day).month());
    time_of_day.day = ws_day_of_month(day);
    time_of_day.day_of_week = chrono::weekday(day).c_encoding();
    return time_of_day;
}

std::u16string ws_show_time(std::u16string_view display_format, const WsSystemTime& time) {
    return shr_format_apply_date(shr_format_compile_date(display_format).value(), ws_date_time(time));
}

bool WsDayLimits::set(uint32_t ends, const WsTimeRange* range) {
    ends &= GDTR_MIN | GDTR_MAX;
    // A null range is accepted if no end is named, and this lifts the limits. An end that isn't
    // named is not checked.
    if ((ends && !range) || (ends & GDTR_MIN && !ws_date_is_valid(range->first)) ||
        (ends & GDTR_MAX && !ws_date_is_valid(range->last)))
        return false;
    // An end that isn't given lies at the edge of the supported days. Ends in the wrong order are
    // swapped, so 20 May to 10 May allows 10 to 20 May.
    const WsDay one = ends & GDTR_MIN ? ws_day(range->first) : WS_FIRST_DAY;
    const WsDay other = ends & GDTR_MAX ? ws_day(range->last) : WS_LAST_DAY;
    *this = {ends, std::min(one, other), std::max(one, other)};
    return true;
}

uint32_t WsDayLimits::get(WsTimeRange* range) const {
    // An end that was never given comes back as a record of zeros, not as the edge day used
    // inside.
    if (range)
        *range = {given & GDTR_MIN ? ws_on_day(first) : WsSystemTime{},
                  given & GDTR_MAX ? ws_on_day(last) : WsSystemTime{}};
    return given;
}
