// The scroll bars of windows and custom user objects, whose steps their scripts set.
#pragma once

#include "ws/ws_scroll.h"

// Brings the bars that the window has in line with its size and its descriptor.
void FN_SetScrollRanges(WsWindow window);

// The answer to WM_HSCROLL or WM_VSCROLL from the window's own bar.
void FN_WindowScroll(WsWindow window, WsBar bar, uintptr_t wparam);

// For a window that has just been opened.
void FN_ScrollToReadingSide(WsWindow window);
