/*
 * Divides a window's rectangle into the parts of its frame by cutting strips off what is left:
 * border, caption, menu bar, client edge and scroll bars, until the client area remains. The order
 * of the cuts therefore decides which part gives way in a small window. Coordinates count from the
 * window's own corner. The same layout serves for measuring the client area and for finding the
 * part under a point, while ws_frame_round goes the other way, from a client area to the window
 * round it.
 */
#include "ws/frame/ws_frame_layout.h"

#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t BUTTON_WIDTH = 24;
constexpr int32_t ICON_WIDTH = 20;
constexpr int32_t TITLE_MARGIN = 3;
constexpr int32_t CORNER_REACH = 16; // So far from a corner, an edge sizes both ways.

// The widest claim wins rather than adding up: a sizing frame hides a dialog frame, and that hides
// a plain border. Only the plain border and the static edge are added together.
int32_t border_width(uint32_t style, uint32_t ex_style) {
    const int32_t edge = ex_style & WS_EX_STATICEDGE ? WS_BORDER_WIDTH : 0;
    if (style & WS_THICKFRAME)
        return WS_SIZING_FRAME;
    if (style & WS_DLGFRAME || ex_style & WS_EX_DLGMODALFRAME)
        return WS_FIXED_FRAME;
    return edge + (style & WS_BORDER ? WS_BORDER_WIDTH : 0);
}

int32_t caption_height(uint32_t style, uint32_t ex_style) {
    if (!ws_has_caption(style))
        return 0;
    return ex_style & WS_EX_TOOLWINDOW ? WS_TOOL_CAPTION_HEIGHT : WS_CAPTION_HEIGHT;
}

int32_t edge_width(uint32_t ex_style) {
    return ex_style & WS_EX_CLIENTEDGE ? WS_EDGE_WIDTH : 0;
}

// Takes a strip off one side of a rectangle, or as much of it as there is.
WsRect cut(WsRect& rest, WsDirection side, int32_t thickness) {
    // The strip starts as a copy, and then the two share the edge of the cut. Taking 26 off the
    // top of a rectangle from 0 to 10 gives a strip from 0 to 10 and leaves 10 to 10, empty but
    // never inside out.
    WsRect strip = rest;
    switch (side) {
    case WsDirection::Left: rest.left = strip.right = std::min(rest.left + thickness, rest.right); break;
    case WsDirection::Up: rest.top = strip.bottom = std::min(rest.top + thickness, rest.bottom); break;
    case WsDirection::Right: rest.right = strip.left = std::max(rest.right - thickness, rest.left); break;
    case WsDirection::Down: rest.bottom = strip.top = std::max(rest.bottom - thickness, rest.top); break;
    }
    return strip;
}

WsRect shrunk(WsRect rect, int32_t by) {
    for (const WsDirection side : {WsDirection::Left, WsDirection::Up, WsDirection::Right, WsDirection::Down})
        cut(rect, side, by);
    return rect;
}

} // namespace

WsFrameLayout::WsFrameLayout(WsSize size, const WsFrameStyle& frame_style)
    : style(frame_style.style), ex_style(frame_style.ex_style), whole(WsRect::of(size)),
      inside(shrunk(whole, border_width(style, ex_style))) {
    WsRect rest = inside;
    const bool minimized = style & WS_MINIMIZE;
    // The caption of a minimised window takes all the room inside the border, so the cuts that
    // follow yield empty parts.
    caption = cut(rest, WsDirection::Up, minimized ? rest.height() : caption_height(style, ex_style));
    if (!caption.empty())
        divide_caption();
    menu_bar = cut(rest, WsDirection::Up, frame_style.bar_height);
    if (edge_width(ex_style))
        client_edge = rest;
    // The edge is kept as the whole rectangle, and the client area is what lies within it.
    client = minimized ? WsRect::at(rest.origin(), {}) : shrunk(rest, edge_width(ex_style));
    place_scroll_bars();
}

WsFrameLayout WsFrameLayout::of(WsWindow window) {
    constexpr uint32_t LIVE_BITS = WS_MINIMIZE | WS_MAXIMIZE;
    const uint32_t live = ws_style(window);
    // Uses the style from the last measuring, so that a scroll bar bit set since then shows no bar
    // before the client area has made room. Without a measurement the present style serves.
    WsFrameStyle frame = ws_frame_state(window).measured.value_or(WsFrameStyle{live, ws_ex_style(window)});
    // Being minimised or maximised is taken as it is now, because the caption, its buttons and the
    // sizing edges depend on it.
    frame.style = (frame.style & ~LIVE_BITS) | (live & LIVE_BITS);
    return {ws_window_rect(window).size(), frame};
}

void WsFrameLayout::divide_caption() {
    WsRect rest = caption;
    const bool tool = ex_style & WS_EX_TOOLWINDOW;
    const int32_t width = tool ? WS_TOOL_CAPTION_HEIGHT : BUTTON_WIDTH; // A narrow one can still be dragged.
    const auto add = [&](WsHit hit, uint32_t command) {
        // Each button comes off the right end of what is left, so the first one added is
        // outermost. In a caption from 0 to 200, closing gets 176-200, maximising 152-176 and
        // minimising 128-152.
        buttons.push_back({hit, command, cut(rest, WsDirection::Right, width)});
    };
    if (style & WS_SYSMENU) {
        add(HTCLOSE, SC_CLOSE);
        // Either of the two boxes brings both buttons. The help button comes only where this pair
        // doesn't.
        if (!tool && style & (WS_MINIMIZEBOX | WS_MAXIMIZEBOX)) {
            add(HTMAXBUTTON, style & WS_MAXIMIZE ? SC_RESTORE : SC_MAXIMIZE);
            add(HTMINBUTTON, style & WS_MINIMIZE ? SC_RESTORE : SC_MINIMIZE);
        } else if (ex_style & WS_EX_CONTEXTHELP) {
            add(HTHELP, SC_CONTEXTHELP);
        }
        if (!tool && !(ex_style & WS_EX_DLGMODALFRAME))
            icon = cut(rest, WsDirection::Left, ICON_WIDTH);
    }
    title = rest.inset(TITLE_MARGIN, 0);
}

void WsFrameLayout::place_scroll_bars() {
    // The two flags cancel each other: the bar is at the left if exactly one is set.
    const bool on_left = bool(ex_style & WS_EX_LEFTSCROLLBAR) != bool(ex_style & WS_EX_LAYOUTRTL);
    if (style & WS_VSCROLL)
        vertical_bar = cut(client, on_left ? WsDirection::Left : WsDirection::Right, WS_SCROLL_BAR_WIDTH);
    if (style & WS_HSCROLL) {
        horizontal_bar = cut(client, WsDirection::Down, WS_SCROLL_BAR_WIDTH);
        // The vertical bar was cut first, at full height, and now gives up its lower end. The
        // horizontal bar already stops short of it. Without a vertical bar the corner is empty.
        corner = cut(vertical_bar, WsDirection::Down, WS_SCROLL_BAR_WIDTH);
    }
}

std::optional<WsCaptionButton> WsFrameLayout::button(WsHit hit) const {
    const auto found = std::ranges::find(buttons, hit, &WsCaptionButton::hit);
    return found != buttons.end() ? std::optional(*found) : std::nullopt;
}

WsHit WsFrameLayout::hit_border(WsPoint point) const {
    if (!(style & WS_THICKFRAME) || style & (WS_MINIMIZE | WS_MAXIMIZE))
        return HTBORDER;
    constexpr WsHit EDGES[3][3] = {
        {HTTOPLEFT, HTTOP, HTTOPRIGHT}, {HTLEFT, HTBORDER, HTRIGHT}, {HTBOTTOMLEFT, HTBOTTOM, HTBOTTOMRIGHT}};
    const auto third = [](int32_t at, int32_t length) {
        // In a short window the corners share the length. At 300 long, 0-15 is the first part and
        // 284-299 the last; at 20 long each gets 10 and no middle is left.
        const int32_t reach = std::min(CORNER_REACH, length / 2);
        return at < reach ? 0 : at < length - reach ? 1 : 2;
    };
    return EDGES[third(point.y, whole.height())][third(point.x, whole.width())];
}

WsHit WsFrameLayout::hit(WsPoint point) const {
    if (!whole.contains(point))
        return HTNOWHERE;
    if (!inside.contains(point))
        return hit_border(point);
    for (const WsCaptionButton& button : buttons) {
        if (button.rect.contains(point))
            return button.hit;
    }
    // The first match counts, so the icon must come before the caption in which it lies, as the
    // buttons do above.
    const std::pair<WsRect, WsHit> parts[] = {
        {client, HTCLIENT},          {icon, HTSYSMENU},         {caption, HTCAPTION}, {menu_bar, HTMENU},
        {horizontal_bar, HTHSCROLL}, {vertical_bar, HTVSCROLL}, {corner, HTSIZE}};
    for (const auto& [rect, part] : parts) {
        if (rect.contains(point))
            return part;
    }
    // What is left is mainly the client edge.
    return HTBORDER;
}

WsRect ws_frame_round(const WsRect& client, uint32_t style, uint32_t ex_style, bool has_menu) {
    WsRect rect = client.inset(-border_width(style, ex_style) - edge_width(ex_style));
    // The menu bar counts with its standard height, not a measured one, and scroll bars aren't
    // allowed for.
    rect.top -= caption_height(style, ex_style) + (has_menu ? WS_MENU_BAR_HEIGHT : 0);
    return rect;
}
