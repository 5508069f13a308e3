#include "controls/dates/fncalendar.h"

#include "kx_trace.h"

[[gnu::weak]] bool FN_MonthCalClearDayState(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the bold days of a calendar");
    return true;
}
