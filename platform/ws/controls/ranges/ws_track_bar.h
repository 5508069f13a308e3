// The class "msctls_trackbar32". When the user has moved its thumb, it sends its parent WM_HSCROLL or
// WM_VSCROLL, and SB_ENDSCROLL when he lets go. The minimum is at the left or the top.
#pragma once

#include <cstdint>

constexpr char16_t WS_TRACK_BAR_CLASS[] = u"msctls_trackbar32";

constexpr uint32_t TBS_AUTOTICKS = 0x01; // Without it, only the ends have ticks.
constexpr uint32_t TBS_VERT = 0x02;
constexpr uint32_t TBS_TOP = 0x04;
constexpr uint32_t TBS_LEFT = 0x04;
constexpr uint32_t TBS_BOTH = 0x08;
constexpr uint32_t TBS_NOTICKS = 0x10;
constexpr uint32_t TBS_ENABLESELRANGE = 0x20; // It changes nothing.
constexpr uint32_t TBS_FIXEDLENGTH = 0x40;    // TBM_SETTHUMBLENGTH counts.
constexpr uint32_t TBS_NOTHUMB = 0x80;

enum WsTrackBarMessage : uint32_t {
    TBM_GETPOS = 0x0400,
    TBM_GETRANGEMIN = 0x0401,
    TBM_GETRANGEMAX = 0x0402,
    TBM_SETPOS = 0x0405,      // lparam: the position, which is cut to the range
    TBM_SETRANGE = 0x0406,    // lparam: {minimum, maximum}, both signed
    TBM_SETSEL = 0x040A,      // lparam: {first, last}, both signed; that part of the channel is marked
    TBM_SETTICFREQ = 0x0414,  // wparam
    TBM_SETPAGESIZE = 0x0415, // lparam; until then a page is a fifth of the range
    TBM_GETPAGESIZE = 0x0416,
    TBM_SETLINESIZE = 0x0417, // lparam
    TBM_GETLINESIZE = 0x0418,
    TBM_GETTHUMBRECT = 0x0419,   // lparam: a WsRect
    TBM_SETTHUMBLENGTH = 0x041B, // wparam: pixels across the bar
};
