// The screen on which windows are drawn, and the fixed sizes of their parts in pixels.
#pragma once

#include "ws/ws_message.h"

// Pixels per inch, on every screen. Dense ones show a pixel as several dots (draw/ws_scale.h).
constexpr int32_t WS_DENSITY_ACROSS = 96;
constexpr int32_t WS_DENSITY_DOWN = 96;

// Sizes of fonts are given in points. The sign stays, and parts of a pixel are rounded.
constexpr int32_t WS_POINTS_PER_INCH = 72;
constexpr int32_t ws_points_to_pixels(int32_t points) {
    const int64_t scaled = int64_t{points} * WS_DENSITY_DOWN;
    constexpr int32_t HALF = WS_POINTS_PER_INCH / 2;
    return static_cast<int32_t>((scaled + (points < 0 ? -HALF : HALF)) / WS_POINTS_PER_INCH);
}

// The first five are the width of one side.
constexpr int32_t WS_SIZING_FRAME = 4;
constexpr int32_t WS_FIXED_FRAME = 3; // of a window with a caption that can't be sized
constexpr int32_t WS_BORDER_WIDTH = 1;
constexpr int32_t WS_EDGE_WIDTH = 2;
constexpr int32_t WS_DRAG_DISTANCE = 4; // The pointer moves further before a drag begins.
constexpr int32_t WS_CAPTION_HEIGHT = 18;
constexpr int32_t WS_TOOL_CAPTION_HEIGHT = 15;
constexpr int32_t WS_MENU_BAR_HEIGHT = 19;
constexpr int32_t WS_SCROLL_BAR_WIDTH = 16;

constexpr uint32_t WS_DOUBLE_CLICK_MS = 500;

// Asking for a size opens the display, if there is one.
WsSize ws_screen_size();

// What the desktop's own bars leave free of one monitor. It is the one on which most of the window lies, also
// a control; or for 0 the one with the pointer. What lies on no monitor has the nearest. Whoever places a
// thing names what it belongs to: for a dialog its owner, and for what pops up the place beside which it
// does.
WsRect ws_work_area(WsWindow near);
WsRect ws_work_area_at(const WsRect& place);

// Whether anybody can answer a question: there is a display, or a test stands in for the user. When `DISPLAY`
// is empty, asking loads nothing.
bool ws_user_is_present();

// The user's session ends: from now on nobody is there, and each thread with windows gets WM_QUERYENDSESSION
// and WM_ENDSESSION for them, then WM_QUIT. The loss of the display is such an end too.
void ws_end_session();
bool ws_session_has_ended();

// Whether the thread is still at what its user had begun when the session ended, and not at one of the
// messages that tell of the end, or past them.
bool ws_session_end_interrupts();

void ws_beep();
