// Where the sheets of an MDI client go.
#pragma once

#include "ws/ws_window.h"

// The place and size of the sheet that is that far from the bottom of a cascade.
WsRect ws_cascade_rect(WsWindow client, size_t index);

// The sheets are the visible ones, from the top down. Cascading and tiling arrange the minimised ones too.
void ws_cascade_sheets(WsWindow client, std::span<const WsWindow> sheets);
void ws_tile_sheets(WsWindow client, std::span<const WsWindow> sheets, uint32_t flags);

// The result is what the minimised sheets leave free of the client area.
WsRect ws_arrange_minimized_sheets(WsWindow client, std::span<const WsWindow> sheets);
