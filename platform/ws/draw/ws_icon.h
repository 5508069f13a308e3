// Icons and cursors: an image in one or more sizes. Every call that takes an icon takes a cursor too. Naming
// a stock one loads nothing.
#pragma once

#include "ws/draw/ws_draw.h"

#include <optional>

constexpr WsSize WS_ICON_SIZE = {32, 32}; // also of cursors
constexpr WsSize WS_SMALL_ICON_SIZE = {16, 16};

enum WsStockIcon : uint32_t {
    IDI_APPLICATION = 32512,
    IDI_HAND = 32513, // stop
    IDI_QUESTION = 32514,
    IDI_EXCLAMATION = 32515,
    IDI_ASTERISK = 32516, // information
    IDI_WINLOGO = 32517,  // our logo
};

enum WsStockCursor : uint32_t {
    IDC_ARROW = 32512,
    IDC_IBEAM = 32513,
    IDC_WAIT = 32514,
    IDC_CROSS = 32515,
    IDC_UPARROW = 32516,
    IDC_SIZENWSE = 32642,
    IDC_SIZENESW = 32643,
    IDC_SIZEWE = 32644,
    IDC_SIZENS = 32645,
    IDC_SIZEALL = 32646,
    IDC_NO = 32648,
    IDC_HAND = 32649,
    IDC_APPSTARTING = 32650,
    IDC_HELP = 32651,
};

// The same handle each time; 0 for an unknown number. Stock icons are sharp in every size.
WsIcon ws_stock_icon(uint32_t id);
WsCursor ws_stock_cursor(uint32_t id);

// From the bytes of any picture that ws_picture.h reads; 0 when they are damaged. Of an icon file all sizes
// are kept, and `size` is the one that the icon is said to have.
WsIcon ws_load_icon(std::span<const uint8_t> bytes, WsSize size = WS_ICON_SIZE);
WsCursor ws_load_cursor(std::span<const uint8_t> bytes);

WsIcon ws_create_icon(WsSurface image);
WsCursor ws_create_cursor(WsSurface image, WsPoint hot_spot);
WsIcon ws_copy_icon(WsIcon icon);

WsSize ws_icon_size(WsIcon icon);
WsSurface ws_icon_image(WsIcon icon,
                        WsSize size); // made from the size that fits best; empty for a dead handle
void ws_draw_icon(WsDc dc, const WsRect& to, WsIcon icon, const WsImageStyle& style = {});

// What a display needs in order to show a cursor: the number of a stock one, or else an image.
struct WsCursorShape {
    uint32_t stock = 0;
    WsSurface image = {};
    WsPoint hot_spot = {};
};
// It is for a screen of that scale.
std::optional<WsCursorShape> ws_cursor_shape(WsCursor cursor, WsScale scale = {});
