// Dates and times taken apart, counted with, and read from the clock. Each function reads the parts that it
// needs, whichever of the three types it is given.
#include "builtins/values/fnshort.h"
#include "numbers/texts.h"
#include "shr/values/shr_moment_parts.h"

#include <algorithm>

// --- Dates -------------------------------------------------------------------------------------------------

constexpr auto day_of = [](ShrDateTime date) -> int16_t {
    return date.day;
};
constexpr auto month_of = [](ShrDateTime date) {
    return static_cast<int16_t>(date.month());
};
constexpr auto year_of = [](ShrDateTime date) {
    // Years without exactly four digits give -1.
    return static_cast<int16_t>(date.year() >= 1000 && date.year() <= 9999 ? date.year() : -1);
};
constexpr auto day_number_of = [](ShrDateTime date) {
    // The count starts at 0 with Sunday, so the result runs from 1 for Sunday to 7 for Saturday.
    return static_cast<int16_t>(shr_date_day_of_week(date) + 1);
};
constexpr auto days_after = [](ShrDateTime from, ShrDateTime to) {
    return shr_date_days_between(to, from);
};
// Null beyond the ends of the calendar.
constexpr auto relative_date = [](ShrDateTime from, int32_t days) {
    // The sum is made in 64 bits, since a day count near the limits of int32_t would overflow.
    const int64_t day = int64_t{from.day} + days; // mostly of the same month
    // If the new day exists in any month, only the day has to change: the 10th plus 5 is the 15th.
    // The 10th plus 30 gives 40 and needs the calendar below, as does a day before the 1st. The
    // month and year are checked because a time, or a record from raw bytes, can hold parts that
    // are no date.
    if (day >= 1 && day <= SHR_DAYS_OF_ANY_MONTH && from.month_from_0 < 12 && from.year() >= 1 &&
        from.year() <= 9999) {
        from.day = static_cast<uint8_t>(day);
        return std::optional(FnDate{from});
    }
    FnDate date;
    // The calendar gets a copy of the date, and its refusal becomes null.
    return shr_date_relative(&date, ShrDateTime(from), days) ? std::optional(date) : std::nullopt;
};

uint32_t fnDay(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, day_of);
}

uint32_t fnMonth(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, month_of);
}

uint32_t fnYear(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, year_of);
}

uint32_t fnDayNumber(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, day_number_of);
}

uint32_t fnDayName(COB_THIS* ctx, uint32_t) {
    // The messages with the names of the days must stand one after another from Sunday on, since
    // the weekday is added to the number of the first.
    return fn_call(ctx,
                   [](ShrDateTime date) { return kx_message(texts::sunday + shr_date_day_of_week(date)); });
}

uint32_t fnDaysAfter(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, days_after);
}

uint32_t fnRelativeDate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, relative_date);
}

constexpr auto today = [] {
    // The clock is read anew at each call.
    return FnDate{shr_datetime_now()};
};

uint32_t fnToday(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, today);
}

// --- Times -------------------------------------------------------------------------------------------------

template <uint8_t ShrDateTime::*PART>
constexpr auto part_of = [](FnNullable<ShrDateTime> time) -> FnNullable<int16_t> {
    // A null time gives -1 and the null mark together, so the number is defined even for a reader
    // that doesn't look at the mark.
    return {static_cast<int16_t>(time.null ? -1 : time.value.*PART), time.null};
};
constexpr auto seconds_after = [](ShrDateTime from, ShrDateTime to) {
    // The result is negative when the second time is the earlier one: from 01:00:00 to 00:59:30 it
    // is -30. Both times count within one day, so midnight is not crossed.
    return shr_second_of_day(to) - shr_second_of_day(from);
};
// It stays within the day.
constexpr auto relative_time = [](ShrDateTime from, int32_t seconds) {
    // 64 bits keep the sum from overflowing before it is limited.
    const int64_t moved = int64_t{shr_second_of_day(from)} + seconds;
    // Going past either end stops there and doesn't wrap to the other: 23:59:50 plus 20 seconds is
    // 86410, which becomes 86399, or 23:59:59.
    const auto second = static_cast<uint32_t>(std::clamp<int64_t>(moved, 0, 24 * 3600 - 1));
    // The seconds are split into the parts of the clock: 3661 gives hour 1, minute 1 and second 1.
    // Microseconds of the given time are lost, even when 0 seconds are added.
    return FnTime{shr_datetime_set(0, 0, 0, second / 3600, second / 60 % 60, second % 60, 0)};
};

uint32_t fnHour(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, part_of<&ShrDateTime::hour>);
}

uint32_t fnMinute(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, part_of<&ShrDateTime::minute>);
}

uint32_t fnSecond(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, part_of<&ShrDateTime::second>);
}

uint32_t fnSecondsAfter(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, seconds_after);
}

uint32_t fnRelativeTime(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, relative_time);
}

constexpr auto now = [] {
    // The whole reading of the clock goes in, not just its time. The day that comes with it is
    // what to_moment in fnconvert.cpp looks for when such a time is made into a date.
    return FnTime{shr_datetime_now()};
};

uint32_t fnNow(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, now);
}

// --- The short road ----------------------------------------------------------------------------------------

KX_SHORT_FUNCTION fn_short_on_moments(KX_BUILTIN_FUNCTION function) {
    // Each entry must name the same lambda that the function itself passes to fn_call, or the two
    // roads could give different results. Functions that aren't listed, such as fnDayName, get a
    // null pointer and have no short form.
    return function == fnDay            ? fn_short<decltype(day_of)>
           : function == fnMonth        ? fn_short<decltype(month_of)>
           : function == fnYear         ? fn_short<decltype(year_of)>
           : function == fnDayNumber    ? fn_short<decltype(day_number_of)>
           : function == fnDaysAfter    ? fn_short<decltype(days_after)>
           : function == fnRelativeDate ? fn_short<decltype(relative_date)>
           : function == fnHour         ? fn_short<decltype(part_of<&ShrDateTime::hour>)>
           : function == fnMinute       ? fn_short<decltype(part_of<&ShrDateTime::minute>)>
           : function == fnSecond       ? fn_short<decltype(part_of<&ShrDateTime::second>)>
           : function == fnSecondsAfter ? fn_short<decltype(seconds_after)>
           : function == fnRelativeTime ? fn_short<decltype(relative_time)>
           : function == fnToday        ? fn_short<decltype(today)>
           : function == fnNow          ? fn_short<decltype(now)>
                                        : nullptr;
}
