// The edges of a window: the strips at its sides where bars are docked.
//
// The client area begins behind them, as it does behind a menu bar. So a place in the window never has to be
// reckoned with them, no other child lies there, and scrolling leaves them alone.
#pragma once

#include "ws/ws_window.h"

// Such a child is seen on its parent's edges too. Its place counts from their outer corner, and so doesn't
// change with them.
constexpr uint32_t WS_EX_ON_FRAME = 0x01000000;

// Each member is what that side gives. As the bits of the frame do, it takes effect with SWP_FRAMECHANGED or
// a new size.
bool ws_set_edges(WsWindow window, const WsRect& thickness);
WsRect ws_edges(WsWindow window);

WsRect ws_rect_with_edges(WsWindow window); // the client area and its edges; its origin is 0, 0

// The places of children with WS_EX_ON_FRAME, on the screen and back.
WsRect ws_edges_to_screen(WsWindow window, const WsRect& rect);
WsRect ws_screen_to_edges(WsWindow window, const WsRect& rect);
