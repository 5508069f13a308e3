// A menu laid out as a bar or as a pop-up, and its look. A layout holds a copy of the items, so it stays good
// whatever the owner does to the menu when it is asked to measure or draw.
#pragma once

#include "ws/draw/ws_painter.h"
#include "ws/ws_menu.h"

#include <memory>

struct WsMenuLayout {
    struct Cell {
        WsMenuItem item;
        WsRect rect;
    };

    WsMenu menu = 0;
    WsWindow owner = 0;
    WsWindow system_window = 0;
    uint64_t revision = 0;
    WsBrush brush = 0;
    WsSize size;
    std::vector<Cell> cells;

    bool is_mirrored() const; // It is read from right to left.
    std::optional<int32_t> item_at(WsPoint point) const;
    const Cell* cell(std::optional<int32_t> position) const; // null for one that isn't there
};

using WsSharedMenuLayout = std::shared_ptr<const WsMenuLayout>;

// The items go on in a new row when the width is used up. The layout is kept until the menu changes.
WsSharedMenuLayout ws_bar_layout(WsWindow window, int32_t width);
WsSharedMenuLayout ws_bar_layout(WsWindow window);

WsRect ws_bar_screen_rect(WsWindow window);
std::optional<int32_t> ws_bar_item_at(WsWindow window, WsPoint on_screen);
void ws_paint_menu_bar(WsWindow window, const WsPainter& painter, const WsRect& rect);

// The items go on in a new column when the height of the monitor is used up on which the menu opens, beside
// that place.
WsSharedMenuLayout ws_popup_layout(WsMenu menu, WsWindow owner, const WsRect& beside);
void ws_paint_popup_menu(const WsMenuLayout& layout, const WsPainter& painter,
                         std::optional<int32_t> selected);
