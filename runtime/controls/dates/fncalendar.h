// Month calendars and date pickers.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/controls/dates/ws_date_picker.h"

// The class extension of a month calendar has the days that were last seen selected.
struct FN_CALENDAR_SELECTION {
    ShrDateTime first;
    ShrDateTime last;
};

// It lies there too.
struct FN_CALENDAR_EVENTS {
    bool in_users_change = false;                // The event of a change that the user has made is running.
    bool in_scripts_change = false;              // The same for a script's.
    std::optional<uint32_t> last_scripts_change; // by ws_tick_ms
};

// That of a date picker has the day that its calendar shows as today.
struct FN_PICKER_TODAY {
    ShrDateTime date;
};

// Gives the control the bold days of the months that it shows.
bool FN_MonthCalApplyDayState(FN_CTLDATA& ctl);

constexpr ShrDateTime FN_DateCopyDatePart(const ShrDateTime& value) {
    return {0, value.year_from_1900, value.month_from_0, value.day, 0, 0, 0, 0};
}

// --- For notifications -------------------------------------------------------------------------------------

// Both store what the user has chosen, and are false when that is nothing new.
bool FN_MonthCalSelChange(FN_CTLDATA& ctl, const WsTimeRange& selection);
bool FN_DatePickerDateChanged(FN_CTLDATA& ctl, const WsDateNotify& notice);

void FN_MonthCalGetDayState(FN_CTLDATA& ctl, WsDayStateNotify& notice);
void FN_DatePickerDropDown(FN_CTLDATA& ctl); // It sets up the calendar, after the event.
