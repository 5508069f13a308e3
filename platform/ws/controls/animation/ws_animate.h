// The class "SysAnimate32". It plays the frames of whatever ws_picture.h reads; any other clip fails to open
// as a missing file does.
#pragma once

#include <cstdint>

constexpr char16_t WS_ANIMATE_CLASS[] = u"SysAnimate32";

constexpr uint32_t ACS_CENTER = 0x1;      // Without it, the window takes the size of a clip that it opens.
constexpr uint32_t ACS_TRANSPARENT = 0x2; // The colour of the clip's first pixel lets the background through.
constexpr uint32_t ACS_AUTOPLAY = 0x4;

// The answers tell success.
enum WsAnimateMessage : uint32_t {
    ACM_PLAY = 0x0465, // wparam: how often, or -1 for ever; lparam: {first frame, last frame or -1}
    ACM_STOP = 0x0466,
    ACM_OPEN = 0x0467, // lparam: the file's name, or null to close the clip
    ACM_ISPLAYING = 0x0468,
};

// The codes of WM_COMMAND.
constexpr uint32_t ACN_START = 1;
constexpr uint32_t ACN_STOP = 2;
