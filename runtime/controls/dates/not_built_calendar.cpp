/*
 * Weak fallbacks for what calendars and date pickers ask of the engine: the linker prefers an
 * ordinary definition of the same function to one of these. They name the feature to the trace
 * macro and leave the control untouched, and those with a result answer true.
 */
#include "controls/dates/fncalendar.h"

#include "kx_trace.h"

[[gnu::weak]] bool FN_MonthCalClearDayState(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the bold days of a calendar");
    return true;
}

[[gnu::weak]] bool FN_MonthCalSelChange(FN_CTLDATA&, const WsTimeRange&) {
    KX_NOT_BUILT_SILENT("storing a calendar's selection");
    return true;
}

[[gnu::weak]] bool FN_DatePickerDateChanged(FN_CTLDATA&, const WsDateNotify&) {
    KX_NOT_BUILT_SILENT("storing a date picker's value");
    return true;
}

[[gnu::weak]] void FN_MonthCalGetDayState(FN_CTLDATA&, WsDayStateNotify&) {
    KX_NOT_BUILT_SILENT("the bold days of a calendar");
}

[[gnu::weak]] void FN_DatePickerDropDown(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("setting up a date picker's calendar");
}
