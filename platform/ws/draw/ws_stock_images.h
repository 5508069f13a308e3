// The images of the stock icons and cursors, drawn as paths in the theme's colours.
#pragma once

#include "ws/draw/ws_icon.h"

WsSurface ws_stock_icon_image(WsStockIcon icon, WsSize size);

// On the screen a stock cursor has the desktop's image; this one serves where a cursor is drawn as an icon.
WsSurface ws_stock_cursor_image(WsStockCursor cursor, WsSize size);
