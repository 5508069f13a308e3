// The class "SysMonthCal32". It shows as many months as there is room for. Times of day don't count, and a
// value that is refused changes nothing. Only the user's changes are notified.
#pragma once

#include "ws/controls/dates/ws_system_time.h"
#include "ws/ws_records.h"

constexpr char16_t WS_CALENDAR_CLASS[] = u"SysMonthCal32";

constexpr uint32_t MCS_DAYSTATE = 0x01; // The parent is asked for the bold days of the months that come up.
constexpr uint32_t MCS_MULTISELECT = 0x02;
constexpr uint32_t MCS_WEEKNUMBERS = 0x04;
constexpr uint32_t MCS_NOTODAYCIRCLE = 0x08;
constexpr uint32_t MCS_NOTODAY = 0x10;

// Unless more is said, the answer tells success.
enum WsCalendarMessage : uint32_t {
    MCM_GETCURSEL = 0x1001, // lparam of these two: WsSystemTime
    MCM_SETCURSEL = 0x1002,
    MCM_GETMAXSELCOUNT = 0x1003,
    MCM_SETMAXSELCOUNT = 0x1004, // wparam: days
    MCM_GETSELRANGE = 0x1005,    // lparam of these two: WsTimeRange
    MCM_SETSELRANGE = 0x1006,
    MCM_GETMONTHRANGE = 0x1007, // wparam: GMR_...; lparam: null or WsTimeRange; answers the number of months
    MCM_SETDAYSTATE = 0x1008,   // wparam: that number for GMR_DAYSTATE; lparam: as many WsDayState
    MCM_GETMINREQRECT = 0x1009, // lparam: a WsRect, for the client area of one month
    MCM_SETCOLOR = 0x100A,      // wparam: MCSC_...; lparam: the colour; answers the one before
    MCM_GETCOLOR = 0x100B,
    MCM_SETTODAY = 0x100C, // lparam of these two: WsSystemTime; null means the clock's day again
    MCM_GETTODAY = 0x100D,
    MCM_SETFIRSTDAYOFWEEK = 0x100F, // lparam: 0 for Monday to 6 for Sunday
    MCM_GETFIRSTDAYOFWEEK = 0x1010,
    MCM_GETRANGE = 0x1011, // lparam: WsTimeRange; answers GDTR_... bits
    MCM_SETRANGE = 0x1012, // wparam: GDTR_... bits; lparam: WsTimeRange
    MCM_GETMONTHDELTA = 0x1013,
    MCM_SETMONTHDELTA = 0x1014, // wparam: the months that an arrow moves; 0 for as many as are shown
    MCM_GETMAXTODAYWIDTH = 0x1015,
};

constexpr uint32_t GMR_VISIBLE = 0;
constexpr uint32_t GMR_DAYSTATE = 1; // also the month before and the one after, which show in part

enum WsCalendarColor : uint32_t {
    MCSC_BACKGROUND,
    MCSC_TEXT,
    MCSC_TITLEBK,
    MCSC_TITLETEXT,
    MCSC_MONTHBK,
    MCSC_TRAILINGTEXT,
    WS_CALENDAR_COLORS
};

using WsDayState = uint32_t; // Bit d - 1 makes day d of a month bold.

// NM_CLICK, NM_DBLCLK and NM_RCLICK are not sent: the control's own mouse messages tell the same.
constexpr int32_t MCN_SELECT = -746;      // WsCalendarNotify; the user has made his choice
constexpr int32_t MCN_GETDAYSTATE = -747; // WsDayStateNotify
constexpr int32_t MCN_SELCHANGE = -749;   // WsCalendarNotify

struct WsCalendarNotify {
    WsNotify head = {};
    WsTimeRange selection = {};
};

struct WsDayStateNotify {
    WsNotify head = {};
    WsSystemTime first = {};
    int32_t count = 0;
    WsDayState* states = nullptr; // The receiver fills them in.
};
