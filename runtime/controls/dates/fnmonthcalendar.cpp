// The month calendar: its bold days, its selection, and what scripts do with it. Its functions answer 0 for
// success, and never null.
#include "controls/dates/fncalendar.h"
#include "host/descriptors/fnctlcall.h"
#include "host/events/fnfire.h"

#include <array>
#include <map>

namespace {

using Date = FnNullable<ShrDateTime>;

// The numbers have a meaning only within one function: -2 is a selection or limit that can't be
// read in the getters, but a null date in the setters.
constexpr int16_t DONE = 0;
constexpr int16_t REFUSED = -1;
constexpr int16_t NOTHING_TO_READ = -2;
constexpr int16_t NO_DATE = -2;
constexpr int16_t NOTHING_TO_SET = -3;

// As fn_call_control, with `absent` as the answer of a calendar that isn't open.
template <class... Parameters>
uint32_t call_calendar(COB_THIS* ctx, int16_t absent, int16_t (*body)(FN_CTLDATA&, Parameters...)) {
    return fn_call(ctx, [=](FnThis self, Parameters... arguments) {
        const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
        // The missing control is handled here, because each function has its own answer for it.
        return ctl ? body(*ctl, arguments...) : absent;
    });
}

FnDate FN_SystemTimeToDate(const WsSystemTime& time) {
    return {FN_DateCopyDatePart(ws_date_time(time))};
}

WsSystemTime FN_DateToSystemTime(const ShrDateTime& date) {
    return ws_system_time(FN_DateCopyDatePart(date));
}

bool is_same_day(const ShrDateTime& a, const ShrDateTime& b) {
    return !shr_date_days_between(a, b);
}

WsTimeRange ordered_range(const ShrDateTime& a, const ShrDateTime& b) {
    // The control expects the earlier day first, while scripts may pass either order: 20 May and 5
    // May give 5 to 20 May. The times of day are dropped on the way.
    const bool reversed = shr_date_days_between(b, a) < 0;
    return {FN_DateToSystemTime(reversed ? b : a), FN_DateToSystemTime(reversed ? a : b)};
}

// --- Bold days ---------------------------------------------------------------------------------------------

constexpr int32_t MONTHS = 12;

// It lies in the class extension. Months are counted from January of the year 0.
struct BoldDays {
    // In each state, bit 0 is day 1. This array is indexed from January as 0, the map below by
    // month_number.
    std::array<WsDayState, MONTHS> every_year = {};
    std::map<int32_t, WsDayState> once;
};

int32_t month_number(const WsSystemTime& time) {
    // May 2024 gives 2024 * 12 + 4 = 24292, and the remainder by 12 is 4 again, the index of May
    // in `every_year`.
    return time.year * MONTHS + time.month - 1;
}

// Fills one state for each month in a row, from the month of `first` on. It joins the days that
// are bold every year with those of that one month.
void FN_MonthCalFillDayState(FN_CTLDATA& ctl, const WsSystemTime& first, std::span<WsDayState> states) {
    const auto& bold = ctl.state<BoldDays>();
    // A negative number would give a negative remainder, and with it an index before the start of
    // the array.
    int32_t month = std::max(month_number(first), 0);
    for (WsDayState& state : states) {
        const auto single = bold.once.find(month);
        state = bold.every_year[month++ % MONTHS] | (single == bold.once.end() ? 0 : single->second);
    }
}

int16_t FN_MonthCalSetBoldDate(FN_CTLDATA& ctl, Date date, FnNullable<bool> on,
                               FnNullable<enums::monthdaterepeat> repeat) {
    const WsSystemTime day = FN_DateToSystemTime(date.value);
    if (date.null || !ws_date_is_valid(day))
        return REFUSED;
    // Day 15 is bit 14, or 0x4000. Only the chosen layer is changed: a day that is bold every year
    // stays bold when it is switched off for a single month.
    const auto mark = [&](WsDayState& state) {
        const WsDayState bit = 1u << (day.day - 1);
        state = on.value ? state | bit : state & ~bit;
    };
    auto& bold = ctl.state<BoldDays>();
    switch (repeat.value) {
    case enums::monthdaterepeat::boldeverymonth: std::ranges::for_each(bold.every_year, mark); break;
    case enums::monthdaterepeat::boldeveryyear: mark(bold.every_year[day.month - 1]); break;
    default: mark(bold.once[month_number(day)]);
    }
    // The day is recorded even if the control doesn't take the states now, and it goes out with
    // the next request for them.
    return FN_MonthCalApplyDayState(ctl) ? DONE : REFUSED;
}

int16_t FN_MonthCalClearDayState(FN_CTLDATA& ctl) {
    // Clears the repeated days and the single ones together.
    ctl.state<BoldDays>() = {};
    return FN_MonthCalApplyDayState(ctl) ? DONE : REFUSED;
}

// --- The selection -----------------------------------------------------------------------------------------

// Changes that follow each other at once have one event.
void tell_scripts_change(FN_CTLDATA& ctl) {
    constexpr uint32_t QUIET_MS = 2;
    auto& events = ctl.state<FN_CALENDAR_EVENTS>();
    // The quiet time is counted from the end of the last event. After an event that ended at 1000,
    // a change at 1002 has none, while one at 1003 does. A change without an event doesn't extend
    // the time.
    if (events.in_users_change ||
        (events.last_scripts_change && ws_tick_ms() - *events.last_scripts_change <= QUIET_MS))
        return;
    // While this is set, set_selected_range does nothing, so a handler that selects days can't
    // call itself without end.
    events.in_scripts_change = true;
    FN_CtlTriggerEvent(ctl, events::kxm_mcdatechanged);
    events.in_scripts_change = false;
    events.last_scripts_change = ws_tick_ms();
}

int16_t set_selected_range(FN_CTLDATA& ctl, Date first, Date last) {
    // Answers success although the selection stays as it is, and it does so before the dates are
    // looked at.
    if (ctl.state<FN_CALENDAR_EVENTS>().in_scripts_change)
        return DONE;
    if (first.null || last.null)
        return NO_DATE;
    const WsTimeRange range = ordered_range(first.value, last.value);
    if (!ctl.send(MCM_SETSELRANGE, 0, &range))
        return REFUSED;
    // Stored before the event, so that a notice about these same days is nothing new.
    FN_MonthCalSelChange(ctl, range);
    tell_scripts_change(ctl);
    return DONE;
}

int16_t set_selected_date(FN_CTLDATA& ctl, Date date) {
    // A single day is a range that starts and ends with it.
    return set_selected_range(ctl, date, date);
}

// Each of these two fills its variables also when the selection is of the other kind.
int16_t get_selected_date(FN_CTLDATA& ctl, FnRef date) {
    WsTimeRange range;
    if (!ctl.send(MCM_GETSELRANGE, 0, &range))
        return NOTHING_TO_READ;
    date.set(FN_SystemTimeToDate(range.first));
    // REFUSED tells the script that several days are selected; the variable then has the first of
    // them.
    return is_same_day(ws_date_time(range.first), ws_date_time(range.last)) ? DONE : REFUSED;
}

int16_t get_selected_range(FN_CTLDATA& ctl, FnRef first, FnRef last) {
    WsTimeRange range;
    if (!ctl.send(MCM_GETSELRANGE, 0, &range))
        return NOTHING_TO_READ;
    first.set(FN_SystemTimeToDate(range.first));
    last.set(FN_SystemTimeToDate(range.last));
    // The reverse of get_selected_date: a single day is REFUSED here, with both variables set to
    // it.
    return is_same_day(ws_date_time(range.first), ws_date_time(range.last)) ? REFUSED : DONE;
}

// --- Ranges ------------------------------------------------------------------------------------------------

// It gives the number of months.
int16_t get_display_range(FN_CTLDATA& ctl, FnRef first, FnRef last,
                          FnNullable<enums::monthdisplayrange> which) {
    WsTimeRange range;
    // GMR_DAYSTATE also counts the months that are shown only in part, before and after the full
    // ones.
    const bool whole = which.value == enums::monthdisplayrange::fullyshownmonths;
    const auto months =
        static_cast<int16_t>(ctl.send(MCM_GETMONTHRANGE, whole ? GMR_VISIBLE : GMR_DAYSTATE, &range));
    first.set(FN_SystemTimeToDate(range.first));
    last.set(FN_SystemTimeToDate(range.last));
    return months;
}

int16_t get_date_limits(FN_CTLDATA& ctl, FnRef minimum, FnRef maximum) {
    WsTimeRange range;
    const intptr_t set = ctl.send(MCM_GETRANGE, 0, &range);
    // The flags tell which limits exist. One that isn't set comes out as an empty date, and the
    // answer is REFUSED only if both are missing.
    minimum.set(set & GDTR_MIN ? FN_SystemTimeToDate(range.first) : FnDate{});
    maximum.set(set & GDTR_MAX ? FN_SystemTimeToDate(range.last) : FnDate{});
    return set ? DONE : REFUSED;
}

int16_t set_date_limits(FN_CTLDATA& ctl, Date minimum, Date maximum) {
    if (minimum.null || maximum.null)
        return NO_DATE;
    // Limits in the wrong order are swapped and not refused.
    const WsTimeRange range = ordered_range(minimum.value, maximum.value);
    return ctl.send(MCM_SETRANGE, GDTR_MIN | GDTR_MAX, &range) ? DONE : REFUSED;
}

int16_t set_today(FN_CTLDATA& ctl, Date date) {
    if (date.null)
        return REFUSED;
    const WsSystemTime today = FN_DateToSystemTime(date.value);
    ctl.send(MCM_SETTODAY, 0, &today);
    return DONE;
}

} // namespace

bool FN_MonthCalApplyDayState(FN_CTLDATA& ctl) {
    WsTimeRange shown;
    // The control wants exactly one state for each month that it shows, also in part, so its
    // answer gives the size: a view of May with the ends of April and June takes three. No months
    // means no states, and the answer is then false.
    std::vector<WsDayState> states(ctl.ask(MCM_GETMONTHRANGE, GMR_DAYSTATE, ws_address(&shown)));
    FN_MonthCalFillDayState(ctl, shown.first, states);
    return !states.empty() && ctl.send(MCM_SETDAYSTATE, states.size(), ws_address(std::span(states)));
}

void FN_MonthCalGetDayState(FN_CTLDATA& ctl, WsDayStateNotify& notice) {
    // The control asks for these months itself and supplies the array, so the states are written
    // straight into it.
    FN_MonthCalFillDayState(ctl, notice.first, {notice.states, static_cast<size_t>(notice.count)});
}

bool FN_MonthCalSelChange(FN_CTLDATA& ctl, const WsTimeRange& selection) {
    const FN_CALENDAR_SELECTION now = {FN_SystemTimeToDate(selection.first),
                                       FN_SystemTimeToDate(selection.last)};
    // The new days are stored in any case, also when they are the same. Those who only want them
    // stored can ignore the answer, as copy_calendar and set_selected_range do.
    const FN_CALENDAR_SELECTION before = std::exchange(ctl.state<FN_CALENDAR_SELECTION>(), now);
    return !is_same_day(now.first, before.first) || !is_same_day(now.last, before.last);
}

uint32_t fnMCGetToday(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) -> std::optional<FnDate> {
        WsSystemTime today;
        ctl.send(MCM_GETTODAY, 0, &today);
        return FN_SystemTimeToDate(today);
    });
}

uint32_t fnMCSetToday(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, REFUSED, set_today);
}

uint32_t fnMCGetSelectedDate(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, NOTHING_TO_READ, get_selected_date);
}

uint32_t fnMCGetSelectedRange(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, NOTHING_TO_READ, get_selected_range);
}

uint32_t fnMCSetSelectedDate(COB_THIS* ctx, uint32_t) {
    // The answer for a missing calendar differs from NO_DATE, so a script can tell it from a null
    // date.
    return call_calendar(ctx, NOTHING_TO_SET, set_selected_date);
}

uint32_t fnMCSetSelectedRange(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, NOTHING_TO_SET, set_selected_range);
}

uint32_t fnMCGetDisplayRange(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, REFUSED, get_display_range);
}

uint32_t fnMCGetDateLimits(COB_THIS* ctx, uint32_t) {
    // Without a calendar the answer is -2, while a calendar that has no limits gives -1.
    return call_calendar(ctx, NOTHING_TO_READ, get_date_limits);
}

uint32_t fnMCSetDateLimits(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, NOTHING_TO_SET, set_date_limits);
}

uint32_t fnMCSetBoldDate(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, REFUSED, FN_MonthCalSetBoldDate);
}

uint32_t fnMCClearBoldDates(COB_THIS* ctx, uint32_t) {
    return call_calendar(ctx, REFUSED, FN_MonthCalClearDayState);
}
