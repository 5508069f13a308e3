// Month calendars and date pickers.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/controls/dates/ws_date_picker.h"

// The class extension of a month calendar has the days that were last seen selected.
struct FN_CALENDAR_SELECTION {
    ShrDateTime first;
    ShrDateTime last;
};

// That of a date picker has the day that its calendar shows as today.
struct FN_PICKER_TODAY {
    ShrDateTime date;
};

bool FN_MonthCalClearDayState(FN_CTLDATA& ctl);

// --- For notifications -------------------------------------------------------------------------------------

// Both store what the user has chosen, and are false when that is nothing new.
bool FN_MonthCalSelChange(FN_CTLDATA& ctl, const WsTimeRange& selection);
bool FN_DatePickerDateChanged(FN_CTLDATA& ctl, const WsDateNotify& notice);

void FN_MonthCalGetDayState(FN_CTLDATA& ctl, WsDayStateNotify& notice);
void FN_DatePickerDropDown(FN_CTLDATA& ctl); // It sets up the calendar, after the event.
