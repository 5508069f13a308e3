// What windows have to do with the other programs on the desktop.
#pragma once

#include "ws/ws_window.h"

// All top-level windows of a thread get it when the thread gets an active window, before that hears of it,
// and when it has none any more. wparam tells which of the two.
constexpr uint32_t WM_ACTIVATEAPP = 0x001C;

// The user has dragged files here from another program. wparam is the address of their full paths, one a line
// and with a null at the end, and holds until the message has been handled.
constexpr uint32_t WM_DROPFILES = 0x0233;

// Files can then be dropped on the window, and on those inside it that don't take any themselves.
void ws_take_files(WsWindow window);
