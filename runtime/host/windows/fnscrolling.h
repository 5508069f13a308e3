// The scroll bars of windows and custom user objects, whose steps their scripts set.
#pragma once

#include "ws/ws_scroll.h"

// Brings the bars that the window has in line with its size and its descriptor.
void FN_SetScrollRanges(WsWindow window);

// The answer to WM_HSCROLL or WM_VSCROLL from the window's own bar.
void FN_WindowScroll(WsWindow window, WsBar bar, uintptr_t wparam);

// The answer to WM_MOUSEWHEEL. A notch goes as far as three lines of text, since those of the script can be
// very low. False when there is nothing to scroll: the wheel is then for what the window lies in.
bool FN_WindowWheel(WsWindow window, uintptr_t wparam);

// For a window that has just been opened.
void FN_ScrollToReadingSide(WsWindow window);
