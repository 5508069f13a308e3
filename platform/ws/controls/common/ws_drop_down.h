// What the things share that drop down from a control: lists, calendars and tips.
#pragma once

#include "ws/ws_window.h"

constexpr uint32_t WS_DROP_DOWN_STYLE = WS_POPUP | WS_BORDER;
constexpr uint32_t WS_DROP_DOWN_EX_STYLE = WS_EX_NOACTIVATE | WS_EX_TOOLWINDOW | WS_EX_TOPMOST;

// Shows a pop-up of that outer size below a rectangle of the screen, or above it where there is more room. It
// is flush with the left or the right side, as far as the screen allows.
void ws_drop_down(WsWindow popup, const WsRect& anchor, WsSize size, bool align_right = false);
