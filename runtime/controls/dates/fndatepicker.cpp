// The date picker: its value, its calendar, and what scripts do with it.
#include "controls/dates/fncalendar.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlcall.h"
#include "numbers/fields.h"

namespace {

using Moment = FnNullable<ShrDateTime>;

// Success is 1 here, while the month calendar's functions answer 0 for it. PICKER_REFUSED also
// stands for a control that isn't there.
constexpr int16_t PICKER_DONE = 1;
constexpr int16_t PICKER_NO_DATE = -1;
constexpr int16_t PICKER_REFUSED = -2;

// The fraction is a parameter because the callers differ: get_value passes it on, and fnDTPGetTime
// cuts it off.
constexpr ShrDateTime time_part(const ShrDateTime& value, uint32_t microsecond) {
    return shr_datetime_set(0, 0, 0, value.hour, value.minute, value.second, microsecond);
}

// Asks the control and not the stored value, which keeps the last date when the picker has lost
// its own. Whether the control is still alive is tested after the message, since its handling may
// have ended it.
std::optional<ShrDateTime> shown_value(FN_CTLDATA& ctl) {
    WsSystemTime time;
    const bool valid = ctl.send(DTM_GETSYSTEMTIME, 0, &time) == GDT_VALID && ctl.alive();
    return valid ? std::optional(ws_date_time(time)) : std::nullopt;
}

void store_value(FN_CTLDATA& ctl, const ShrDateTime& value) {
    ctl.fields().set_moment(fields::datepicker::value, value);
    // The data are filled from the fields, so without the refresh they would still have the old
    // value.
    FN_FieldGetRefresh(ctl);
}

// The part that is null stays as it is.
int16_t set_value(FN_CTLDATA& ctl, Moment date, Moment time) {
    // Null parts are taken from here. With 10 May 9:00 stored, a null date and a time of 14:30
    // give 10 May 14:30.
    const ShrDateTime& stored = ctl.data<FN_DATE_PICKER_DATA>().value;
    const ShrDateTime day = date.null ? stored : date.value;
    const ShrDateTime clock = time.null ? stored : time.value;
    const WsSystemTime wanted = ws_system_time(shr_datetime_set(
        day.year(), day.month(), day.day, clock.hour, clock.minute, clock.second, clock.microsecond));
    // Two null parts are refused before anything is sent. A refusal by the control leaves the
    // stored value as it was.
    if ((date.null && time.null) || !ctl.send(DTM_SETSYSTEMTIME, GDT_VALID, &wanted))
        return PICKER_REFUSED;
    // Stores the moment in the form in which the control got it, so that a notice with this same
    // value is nothing new to FN_DatePickerDateChanged.
    store_value(ctl, ws_date_time(wanted));
    return PICKER_DONE;
}

// It fills a datetime, or a date and a time.
int16_t get_value(COB_THIS* ctx, FnThis self, FnRef first, std::optional<FnRef> time) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
    const std::optional<ShrDateTime> value = ctl ? shown_value(*ctl) : std::nullopt;
    // The variables stay untouched in both cases, for a picker without a date as for a missing
    // control.
    if (!value)
        return ctl ? PICKER_NO_DATE : PICKER_REFUSED;
    if (time) {
        first.set(FnDate{FN_DateCopyDatePart(*value)});
        time->set(FnTime{time_part(*value, value->microsecond)});
    } else {
        first.set(FnDateTime{*value});
    }
    return PICKER_DONE;
}

} // namespace

// A picker that has lost its date keeps the last one as its value.
bool FN_DatePickerDateChanged(FN_CTLDATA& ctl, const WsDateNotify& notice) {
    const ShrDateTime value = ws_date_time(notice.time);
    const ShrDateTime& stored = ctl.data<FN_DATE_PICKER_DATA>().value;
    // A difference of less than a second is no change.
    if (notice.flags != GDT_VALID ||
        (!shr_date_days_between(value, stored) && !shr_time_seconds_between(value, stored)))
        return false;
    store_value(ctl, value);
    return true;
}

// The control then gives the calendar the size that these settings need.
void FN_DatePickerDropDown(FN_CTLDATA& ctl) {
    const auto calendar = static_cast<WsWindow>(ctl.send(DTM_GETMONTHCAL));
    const FN_CALENDAR_DATA settings = ctl.data<FN_CALENDAR_DATA>();
    const WsSystemTime today = ws_system_time(ctl.state<FN_PICKER_TODAY>().date);
    ws_send(calendar, MCM_SETTODAY, 0, ws_address(&today));
    // The three styles are cleared first, so that one which the settings no longer ask for goes
    // away as well. The first two are negative: they are set when the section or the circle is
    // off.
    ws_set_style(calendar, (ws_style(calendar) & ~(MCS_NOTODAY | MCS_NOTODAYCIRCLE | MCS_WEEKNUMBERS)) |
                               (settings.today_section ? 0 : MCS_NOTODAY) |
                               (settings.today_circle ? 0 : MCS_NOTODAYCIRCLE) |
                               (settings.week_numbers ? MCS_WEEKNUMBERS : 0));
    ws_send(calendar, MCM_SETFIRSTDAYOFWEEK, 0, static_cast<intptr_t>(settings.first_day));
}

uint32_t fnDTPGetValue(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_value);
}

uint32_t fnDTPSetValue(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl, Moment first, std::optional<Moment> time) {
        // A single argument serves as the date and as the time, so a datetime sets both parts at
        // once.
        return set_value(ctl, first, time.value_or(first));
    });
}

uint32_t fnDTPGetDate(COB_THIS* ctx, uint32_t) {
    // A picker without a date gives null.
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) {
        const std::optional<ShrDateTime> value = shown_value(ctl);
        return value ? std::optional(FnDate{FN_DateCopyDatePart(*value)}) : std::nullopt;
    });
}

uint32_t fnDTPGetTime(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) {
        const std::optional<ShrDateTime> value = shown_value(ctl);
        return value ? std::optional(FnTime{time_part(*value, 0)}) : std::nullopt;
    });
}

uint32_t fnDTPGetText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) { return ws_window_text(ctl.hwnd); });
}

uint32_t fnDTPGetToday(COB_THIS* ctx, uint32_t) {
    return fn_call_control(
        ctx, [](FN_CTLDATA& ctl) { return std::optional(FnDate{ctl.state<FN_PICKER_TODAY>().date}); });
}

uint32_t fnDTPSetToday(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl, Moment date) -> int16_t {
        if (date.null)
            return PICKER_NO_DATE;
        // Only stored here; FN_DatePickerDropDown hands it to the calendar at its next opening.
        ctl.state<FN_PICKER_TODAY>().date = FN_DateCopyDatePart(date.value);
        return 0;
    });
}

uint32_t fnDTPGetCalendar(COB_THIS* ctx, uint32_t) {
    // The handle is 0 while the calendar is closed.
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) { return FnLongPtr{ctl.send(DTM_GETMONTHCAL)}; });
}
