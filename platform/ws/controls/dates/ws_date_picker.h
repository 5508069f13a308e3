// The class "SysDateTimePick32": a date or a time in fields, which arrows and digits change, with a calendar
// that drops down or a spinner. Its window text is what it shows. A value that is refused changes nothing,
// and only the user's changes are notified.
//
// A format has d, dd, ddd, dddd; M, MM, MMM, MMMM; y, yy, yyyy; h, hh, H, HH; m, mm; s, ss; t, tt. All else,
// and what stands between apostrophes, is shown as it is.
#pragma once

#include "ws/controls/dates/ws_calendar.h"

constexpr char16_t WS_DATE_PICKER_CLASS[] = u"SysDateTimePick32";

// The low four bits count at creation, and whenever DTM_SETFORMAT comes without a format.
constexpr uint32_t DTS_SHORTDATEFORMAT = 0x0;
constexpr uint32_t DTS_UPDOWN = 0x1;
constexpr uint32_t DTS_LONGDATEFORMAT = 0x4;
constexpr uint32_t DTS_TIMEFORMAT = 0x9;
constexpr uint32_t DTS_FORMATMASK = 0xF;
constexpr uint32_t DTS_APPCANPARSE = 0x10; // F2, or a double click, lets the user type any text.
constexpr uint32_t DTS_RIGHTALIGN = 0x20;  // of the calendar

// Unless more is said, the answer tells success.
enum WsDatePickerMessage : uint32_t {
    DTM_GETSYSTEMTIME = 0x1001, // lparam: WsSystemTime; answers GDT_...
    DTM_SETSYSTEMTIME = 0x1002, // wparam: GDT_VALID or GDT_NONE; lparam: WsSystemTime
    DTM_GETRANGE = 0x1003,      // lparam: WsTimeRange; answers GDTR_... bits
    DTM_SETRANGE = 0x1004,      // wparam: GDTR_... bits; lparam: WsTimeRange, of which the days count
    DTM_SETMCCOLOR = 0x1006,    // wparam: MCSC_...; lparam: the colour
    DTM_GETMCCOLOR = 0x1007,
    DTM_GETMONTHCAL = 0x1008, // It is answered with the calendar while that is down, else with 0.
    DTM_SETMCFONT = 0x1009,   // wparam: the font, which stays the sender's
    DTM_GETMCFONT = 0x100A,
    DTM_SETFORMAT = 0x1032, // lparam: the format; null or empty for the one that the style names
};

constexpr int32_t GDT_ERROR = -1;
constexpr int32_t GDT_VALID = 0;
constexpr int32_t GDT_NONE = 1;

// NM_SETFOCUS and NM_KILLFOCUS come too.
constexpr int32_t DTN_USERSTRING = -745; // WsDateTextNotify
constexpr int32_t DTN_CLOSEUP = -753;
constexpr int32_t DTN_DROPDOWN = -754;       // The calendar is made, and takes its size and place afterwards.
constexpr int32_t DTN_DATETIMECHANGE = -759; // WsDateNotify

struct WsDateNotify {
    WsNotify head = {};
    int32_t flags = GDT_VALID;
    WsSystemTime time = {};
};

// The receiver puts in what the text means.
struct WsDateTextNotify {
    WsNotify head = {};
    const char16_t* text = nullptr;
    WsSystemTime time = {};
    int32_t flags = GDT_VALID;
};
