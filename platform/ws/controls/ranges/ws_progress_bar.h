// The class "msctls_progress32". It begins with the range 0 to 100 and the step 10.
#pragma once

#include <cstdint>

constexpr char16_t WS_PROGRESS_BAR_CLASS[] = u"msctls_progress32";

constexpr uint32_t PBS_SMOOTH = 0x01; // Without it, the bar is made of blocks.
constexpr uint32_t PBS_VERTICAL = 0x04;

// Those that change something are answered with what it was before. A position is cut to the range.
enum WsProgressBarMessage : uint32_t {
    PBM_SETRANGE = 0x0401,   // lparam: {minimum, maximum}, both unsigned
    PBM_SETPOS = 0x0402,     // wparam
    PBM_DELTAPOS = 0x0403,   // wparam
    PBM_SETSTEP = 0x0404,    // wparam
    PBM_STEPIT = 0x0405,     // Past either end it goes on from the other.
    PBM_SETRANGE32 = 0x0406, // wparam: the minimum; lparam: the maximum
    PBM_GETRANGE = 0x0407,   // wparam: true for the minimum, false for the maximum
    PBM_GETPOS = 0x0408,
};
