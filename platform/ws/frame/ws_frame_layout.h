// Where the parts of a frame lie, counted from the window's corner. A part that isn't there is empty.
#pragma once

#include "ws/frame/ws_frame_state.h"

struct WsCaptionButton {
    WsHit hit;
    uint32_t command;
    WsRect rect;
};

struct WsFrameLayout {
    WsFrameLayout(WsSize size, const WsFrameStyle& frame_style);

    // Frame bits that have changed since the client area was last measured don't count yet.
    static WsFrameLayout of(WsWindow window);

    WsHit hit(WsPoint point) const;
    std::optional<WsCaptionButton> button(WsHit hit) const;
    const WsRect& bar(WsBar which) const { return which == WsBar::Vertical ? vertical_bar : horizontal_bar; }

    uint32_t style;
    uint32_t ex_style;

    WsRect whole;
    WsRect inside; // of the border
    WsRect caption;
    WsRect icon;
    WsRect title;
    std::vector<WsCaptionButton> buttons;
    WsRect menu_bar;
    WsRect client_edge; // It runs round the scroll bars and the client area.
    WsRect horizontal_bar;
    WsRect vertical_bar;
    WsRect corner;
    WsRect client;

private:
    void divide_caption();
    void place_scroll_bars();
    WsHit hit_border(WsPoint point) const;
};

constexpr bool ws_has_caption(uint32_t style) {
    return (style & WS_CAPTION) == WS_CAPTION;
}

// The look of a button with one of the commands that a caption has.
void ws_paint_caption_button(const WsPainter& painter, uint32_t command, const WsRect& rect, WsLook look);
void ws_paint_caption_icon(WsDc dc, WsWindow window, const WsRect& rect);
