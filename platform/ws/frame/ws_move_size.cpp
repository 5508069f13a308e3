// The user moves and sizes a window, with the mouse or with the arrow keys.
#include "ws/draw/ws_icon.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_mouse_loop.h"
#include "ws/frame/ws_system_command.h"
#include "ws/ws_input.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t KEY_STEP = 8;

// The sides that each part of a frame drags, in the order of HTLEFT to HTBOTTOMRIGHT.
constexpr uint32_t SIDES_OF_EDGE[] = {BF_LEFT,
                                      BF_RIGHT,
                                      BF_TOP,
                                      BF_TOP | BF_LEFT,
                                      BF_TOP | BF_RIGHT,
                                      BF_BOTTOM,
                                      BF_BOTTOM | BF_LEFT,
                                      BF_BOTTOM | BF_RIGHT};

// One drag, from WM_ENTERSIZEMOVE to WM_EXITSIZEMOVE. Its rectangles are on the screen.
class Drag {
public:
    Drag(WsWindow dragged, uint32_t first_sides) : sides(first_sides), window(dragged) {}

    uint32_t sides; // that follow the user; with all four the window moves

    void run(const WsMouseLoop& loop) const {
        ws_send(window, WM_ENTERSIZEMOVE);
        if (loop.run(window) == WsMouseLoop::End::Cancelled)
            place(start);
        ws_send(window, WM_EXITSIZEMOVE);
    }

    void shift(WsPoint by) const {
        if (sides == BF_RECT)
            return place(start.moved(by));
        WsRect rect = start;
        const auto bounded = [&](int32_t WsSize::*length, int32_t change) {
            return std::max(std::min(start.size().*length + change, limits.max_track_size.*length),
                            limits.min_track_size.*length);
        };
        if (sides & BF_LEFT)
            rect.left = rect.right - bounded(&WsSize::width, -by.x);
        if (sides & BF_RIGHT)
            rect.right = rect.left + bounded(&WsSize::width, by.x);
        if (sides & BF_TOP)
            rect.top = rect.bottom - bounded(&WsSize::height, -by.y);
        if (sides & BF_BOTTOM)
            rect.bottom = rect.top + bounded(&WsSize::height, by.y);
        const auto edge = std::ranges::find(SIDES_OF_EDGE, sides) - std::begin(SIDES_OF_EDGE);
        ws_send(window, WM_SIZING, WMSZ_LEFT + edge, ws_address(&rect));
        place(rect);
    }

    // A child is not dragged to where it could not be reached again.
    WsPoint within_reach(WsPoint point) const {
        const WsRect area = ws_client_screen_rect(parent);
        if (!parent || area.empty())
            return point;
        return {std::clamp(point.x, area.left, area.right - 1),
                std::clamp(point.y, area.top, area.bottom - 1)};
    }

private:
    void place(const WsRect& rect) const {
        ws_set_window_pos(window, 0, ws_map_rect(0, parent, rect), SWP_NOZORDER | SWP_NOACTIVATE);
    }

    const WsWindow window;
    const WsWindow parent = ws_style(window) & WS_CHILD ? ws_parent(window) : 0;
    const WsRect start = ws_window_rect(window);
    const WsMinMax limits = ws_min_max(window);
};

void drag_by_keys(WsWindow window, uint32_t sides) {
    Drag drag(window, sides);
    WsPoint by;
    const auto step = [&](uint32_t key) {
        constexpr struct {
            uint32_t side;
            uint32_t axis;
            WsPoint step;
        } ARROWS[] = {{BF_LEFT, BF_LEFT | BF_RIGHT, {-KEY_STEP, 0}},
                      {BF_TOP, BF_TOP | BF_BOTTOM, {0, -KEY_STEP}},
                      {BF_RIGHT, BF_LEFT | BF_RIGHT, {KEY_STEP, 0}},
                      {BF_BOTTOM, BF_TOP | BF_BOTTOM, {0, KEY_STEP}}};
        if (key < VK_LEFT || key > VK_DOWN)
            return;
        const auto& arrow = ARROWS[key - VK_LEFT];
        if (drag.sides & arrow.axis)
            by = by + arrow.step;
        else
            drag.sides |= arrow.side;
        drag.shift(by);
    };
    const WsCursor before = ws_set_cursor(ws_stock_cursor(IDC_SIZEALL));
    drag.run({.keyed = step, .button_is_held = false});
    ws_set_cursor(before);
}

} // namespace

void ws_drag_window(WsWindow window, WsHit part, WsPoint start) {
    if (ws_is_maximized(window) || (part != HTCAPTION && ws_is_minimized(window)))
        return;

    // Between the loops the display would otherwise miss what the mouse does outside the window.
    const WsMouseHold hold(window);

    // A mere click is no drag. A desktop that heard of one after the button's release would wait for another.
    const int32_t slack = part == HTCAPTION ? WS_DRAG_DISTANCE : 0;
    WsPoint pointer = start;
    const auto still_near = [&](WsPoint point) {
        pointer = point;
        return std::abs(point.x - start.x) <= slack && std::abs(point.y - start.y) <= slack;
    };
    if (WsMouseLoop{.moved = still_near}.run(window) != WsMouseLoop::End::Stopped)
        return;

    const Drag drag(window, part == HTCAPTION ? BF_RECT : SIDES_OF_EDGE[part - HTLEFT]);
    const auto follow = [&](WsPoint point) {
        drag.shift(drag.within_reach(point) - start);
        return true;
    };
    // The desktop goes on from where the pointer is now.
    follow(pointer);
    const bool for_desktop = !(ws_style(window) & WS_CHILD) && ws_key_is_down_now(VK_LBUTTON);
    if (!for_desktop || !ws_begin_desktop_drag(window, part))
        drag.run({.moved = follow});
}

void ws_move_window_by_keys(WsWindow window) {
    if (ws_command_fits(window, SC_MOVE))
        drag_by_keys(window, BF_RECT);
}

void ws_size_window_by_keys(WsWindow window) {
    if (ws_command_fits(window, SC_SIZE))
        drag_by_keys(window, 0);
}
