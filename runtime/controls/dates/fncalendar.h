// Month calendars and date pickers.
#pragma once

#include "host/descriptors/fnctldata.h"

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
