// What a window keeps for its frame, its scroll bars and its menus. Any thread may read and change it.
#pragma once

#include "ws/draw/ws_painter.h"
#include "ws/ws_scroll.h"

#include <array>
#include <memory>

struct WsMenuLayout;

// All that the shape of a frame depends on, apart from the window's size.
struct WsFrameStyle {
    uint32_t style = 0;
    uint32_t ex_style = 0;
    int32_t bar_height = 0;
};

// A part of a frame. The detail is a position in the menu bar, or the WsScrollCode of a scroll bar's part.
struct WsFramePart {
    WsHit hit = HTNOWHERE;
    int32_t detail = 0;

    bool operator==(const WsFramePart&) const = default;
};

struct WsBarState {
    WsScrollState range;
    std::optional<int32_t> dragged = {}; // where the user holds the thumb
};

struct WsFrameState {
    static constexpr WsScrollState FIRST_RANGE = {.max = 100};

    std::optional<WsFrameStyle> measured; // by the last WM_NCCALCSIZE
    bool active = false;
    WsFramePart hot;
    WsFramePart pressed;
    WsWindow maximized_sheet = 0; // Its title follows the frame's own.

    std::array<WsBarState, 3> bars = {{{FIRST_RANGE}, {FIRST_RANGE}, {}}};
    WsBarState& bar(WsBar which) { return bars[static_cast<size_t>(which)]; }

    WsMenu menu = 0; // Both menus end with the window.
    WsMenu system_menu = 0;
    std::shared_ptr<const WsMenuLayout> bar_layout;

    WsLook look_of(WsFramePart part) const { return {.hot = hot == part, .pressed = pressed == part}; }
};

WsFrameState ws_frame_state(WsWindow window); // a copy

// The change runs under a lock, and must call nothing. False for a dead window.
bool ws_change_frame(WsWindow window, const std::function<void(WsFrameState&)>& change);

// Both have the window painted anew if that changes its look.
void ws_set_hot_part(WsWindow window, WsFramePart part);
void ws_set_pressed_part(WsWindow window, WsFramePart part);
