// Where the tabs of a tab control stand. Nothing here knows a window.
#pragma once

#include "ws/draw/ws_painter.h"

#include <optional>

struct WsTabPlan {
    uint32_t style = 0;                       // the combined one
    WsRect area;                              // for tabs and page together
    std::vector<std::optional<WsSize>> sizes; // of each tab as it is read; a hidden one has none
    int32_t selected = -1;
    int32_t first_shown = 0; // It counts when a single row is too long.
};

struct WsTabPlace {
    WsRect rect; // It is empty for a tab that is hidden or scrolled away.
    WsDirection side = WsDirection::Up;
    bool cut = false; // There is no room for all of it.
};

struct WsTabLayout {
    std::vector<WsTabPlace> tabs;
    WsRect page;       // with its frame; it is the same whichever tab is selected
    WsRect back_arrow; // Both are empty unless a single row is too long.
    WsRect forward_arrow;
    WsDirection arrow_side = WsDirection::Up;
};

constexpr bool ws_is_upright(WsDirection side) {
    return side == WsDirection::Left || side == WsDirection::Right;
}
constexpr WsDirection ws_opposite(WsDirection side) {
    return static_cast<WsDirection>((static_cast<int32_t>(side) + 2) % 4);
}

bool ws_tab_text_is_turned(uint32_t style);
WsTabLayout ws_lay_out_tabs(const WsTabPlan& plan);
