/*
 * Keeps the scroll position in pixels but moves it by whole units, which are what the bars count.
 * Bars, wheel and `reveal` all work out a wanted origin and leave it to `scroll_to` to limit it,
 * set the bars, invalidate and tell the derived class. The state of a bar is computed anew from
 * extent and viewport each time, so a changed extent needs `update_scrolling` to take effect. A
 * drag lives from `begin_drag` to the loss of the capture, with a timer that repeats the last
 * point.
 */
#include "ws/controls/common/ws_scrolled_control.h"

namespace {

constexpr uint32_t ROLL_MS = 50;
constexpr int32_t LEAST_LINE = 12; // in pixels, for content whose unit is too fine to be a line

int32_t along(WsBar bar, WsSize size) {
    return bar == WsBar::Horizontal ? size.width : size.height;
}

int32_t& along(WsBar bar, WsPoint& point) {
    return bar == WsBar::Horizontal ? point.x : point.y;
}

int32_t unit_of(WsBar bar, const WsExtent& extent) {
    // At least 1, because the callers divide by it.
    return std::max(along(bar, extent.unit), 1);
}

// How many units it takes to cover so many pixels.
int32_t units_over(int32_t pixels, int32_t unit) {
    // Rounds up: with a unit of 20, 40 pixels take 2 units and 41 take 3. Content that fits gives
    // a negative or zero length, and so 0.
    return pixels > 0 ? (pixels - 1) / unit + 1 : 0;
}

int32_t units_in_line(int32_t unit) {
    // A unit of 1 pixel gives lines of 12 units, one of 5 gives 2, and one of 20 is a line by
    // itself.
    return std::max(LEAST_LINE / unit, 1);
}

// Where the view has to begin so that the stretch from `from` to `to` is in it.
int32_t start_showing(int32_t start, int32_t room, int32_t unit, int32_t from, int32_t to) {
    // The start is rounded up to a unit so that the end is fully in sight: room 100, unit 20 and
    // `to` 150 give 60. Taking the smaller of that and `from` lets the beginning win when the
    // stretch is larger than the room.
    if (to > start + room)
        start = (to - room + unit - 1) / unit * unit;
    return std::min(start, from);
}

WsScrollState state_in(const WsExtent& all, WsSize room, WsBar bar, WsPoint origin) {
    const int32_t unit = unit_of(bar, all);
    const int32_t length = along(bar, all.content);
    const int32_t count = std::max(units_over(length, unit), 1);
    const int32_t last_position = units_over(length - along(bar, room), unit);
    // Content 210, room 100 and unit 20 give 11 units, a last position of 6 and a page of 5. The
    // last position is rounded up so that the end can be reached. Room smaller than a unit would
    // make the page 0, hence the lower limit.
    WsScrollState state = {.max = count - 1, .page = std::max(count - last_position, 1)};
    state.position = std::clamp(along(bar, origin) / unit, 0, state.last_position());
    return state;
}

} // namespace

// --- The position ------------------------------------------------------------------------------------------

WsScrollState WsScrolledControl::state_of(WsBar bar, WsPoint origin) const {
    return state_in(extent(), viewport().size(), bar, origin);
}

bool WsScrolledControl::scroll_to(WsPoint origin) {
    const WsExtent all = extent();
    const WsSize room = viewport().size();
    // This limits the origin and rounds it down to a unit, so callers may pass values outside the
    // content.
    for (const WsBar bar : {WsBar::Horizontal, WsBar::Vertical})
        along(bar, origin) = state_in(all, room, bar, origin).position * unit_of(bar, all);
    // Noted even if the origin stays, since content or viewport may have changed, and
    // `update_scrolling` relies on it.
    beyond_ = std::max(all.content.width - room.width - origin.x, 0);
    if (origin == origin_)
        return false;

    // The new origin is in place before the bars and `on_scrolled` are told, so what they call
    // already sees it.
    const WsPoint before = std::exchange(origin_, origin);
    for (const WsBar bar : {WsBar::Horizontal, WsBar::Vertical}) {
        if (bar_use(bar) != WsBarUse::Never)
            ws_set_scroll_position(window(), bar, along(bar, origin) / unit_of(bar, all));
    }
    invalidate(viewport());
    on_scrolled(before);
    return true;
}

void WsScrolledControl::scroll_to_beginning() {
    // The full width is too far, and `scroll_to` brings it back to the last position.
    scroll_to({begins_at_right() ? extent().content.width : 0, 0});
}

bool WsScrolledControl::reveal(const WsRect& content) {
    const WsSize room = viewport().size();
    const WsExtent all = extent();
    return scroll_to(
        {start_showing(origin_.x, room.width, unit_of(WsBar::Horizontal, all), content.left, content.right),
         start_showing(origin_.y, room.height, unit_of(WsBar::Vertical, all), content.top, content.bottom)});
}

int32_t WsScrolledControl::rows_in_sight() const {
    return std::max(viewport().height() / unit_of(WsBar::Vertical, extent()), 1);
}

WsScrolledControl::Rows WsScrolledControl::rows_in(const WsRect& client) const {
    const WsRect seen = client.intersected(viewport());
    if (seen.empty())
        return {0, 0};
    const WsExtent all = extent();
    const int32_t unit = unit_of(WsBar::Vertical, all);
    const int32_t top = to_content(seen.origin()).y;
    // With unit 20, a top of 30 and a height of 50 the rows are 1 up to 4, so partly visible rows
    // count. Below the content `end` can be smaller than `first`, so loops have to test with "less
    // than".
    return {top / unit, (std::min(top + seen.height(), all.content.height) + unit - 1) / unit};
}

// --- The bars ----------------------------------------------------------------------------------------------

void WsScrolledControl::show_bar(WsBar bar) {
    const WsBarUse use = bar_use(bar);
    if (use != WsBarUse::Never)
        ws_set_scroll_state(window(), bar, state_of(bar, origin_),
                            use == WsBarUse::Always ? WsIdleBar::Disable : WsIdleBar::Hide);
    else if (has_style(bar == WsBar::Horizontal ? WS_HSCROLL : WS_VSCROLL))
        ws_show_scroll_bar(window(), bar, false);
}

void WsScrolledControl::update_scrolling() {
    // A bar that comes or goes changes the client area, which leads back here through `on_resize`.
    // The inner call returns, and the loop below notices the new size itself.
    if (std::exchange(updating_, true))
        return;
    // Each bar takes room that may make the other necessary.
    constexpr int MOST_ROUNDS = 3;
    for (int round = 0; round < MOST_ROUNDS; round++) {
        const WsRect before = client_rect();
        show_bar(WsBar::Vertical);
        show_bar(WsBar::Horizontal);
        if (client_rect() == before)
            break;
    }
    updating_ = false;
    // `beyond_` still holds the distance from before the change. With a viewport of 200 and
    // nothing beyond, content that grows from 500 to 600 moves the origin from 300 to 400.
    if (begins_at_right())
        scroll_to({extent().content.width - viewport().width() - beyond_, origin_.y});
    else
        scroll_to(origin_);
}

void WsScrolledControl::on_resize(WsSize) {
    update_scrolling();
}

void WsScrolledControl::on_scroll(WsBar bar, uintptr_t wparam) {
    const int32_t unit = unit_of(bar, extent());
    const WsScrollState state = state_of(bar, origin_);
    int32_t position = state.position;
    switch (ws_low(wparam)) {
    case SB_LINEUP: position -= units_in_line(unit); break;
    case SB_LINEDOWN: position += units_in_line(unit); break;
    case SB_PAGEUP: position -= state.page; break;
    case SB_PAGEDOWN: position += state.page; break;
    case SB_TOP: position = 0; break;
    case SB_BOTTOM: position = state.last_position(); break;
    case SB_THUMBPOSITION:
    case SB_THUMBTRACK:
        // Without a bar of the window's own there is none to ask for the target, so the position
        // comes from the message.
        position =
            bar_use(bar) == WsBarUse::Never ? ws_high(wparam) : ws_scroll_target(window(), bar, wparam);
        break;
    }
    WsPoint origin = origin_;
    // The position may lie outside the range here, as `scroll_to` limits it. Other codes leave it
    // as it was.
    along(bar, origin) = position * unit;
    scroll_to(origin);
}

bool WsScrolledControl::on_wheel(int32_t notches, const WsMouseEvent& event) {
    // The wheel turns sideways with Shift, or when there is nothing to scroll vertically, but not
    // if the horizontal bar is ruled out.
    const bool sideways = (event.shift || !state_of(WsBar::Vertical, origin_).can_scroll()) &&
                          bar_use(WsBar::Horizontal) != WsBarUse::Never;
    const WsBar bar = sideways ? WsBar::Horizontal : WsBar::Vertical;
    const WsScrollState state = state_of(bar, origin_);
    if (!state.can_scroll())
        return false;
    const int32_t unit = unit_of(bar, extent());
    WsPoint origin = origin_;
    // A notch moves by a page at most, so that no row is skipped in a low viewport. Positive
    // notches lead towards the beginning.
    along(bar, origin) -= notches * std::min(WS_WHEEL_LINES * units_in_line(unit), state.page) * unit;
    scroll_to(origin);
    return true;
}

// --- Dragging ----------------------------------------------------------------------------------------------

void WsScrolledControl::begin_drag(WsPoint point) {
    ws_set_capture(window());
    // Whether the capture was really obtained is asked, not assumed; without it no button-up would
    // end the drag.
    dragging_ = captured();
    drag_point_ = point;
    if (dragging_)
        ws_timer_set(window(), WS_DRAG_TIMER, ROLL_MS);
}

void WsScrolledControl::on_mouse_move(const WsMouseEvent& event) {
    // The exchange keeps the point for the timer, and filters out moves that don't change it.
    if (dragging_ && std::exchange(drag_point_, event.point) != event.point)
        on_drag(event.point);
}

void WsScrolledControl::on_timer(uint32_t id) {
    // Inside the viewport the moves alone are enough. Outside, the resting pointer is reported
    // again every 50 ms.
    if (id == WS_DRAG_TIMER && dragging_ && !viewport().contains(drag_point_))
        on_drag(drag_point_);
}

void WsScrolledControl::on_mouse_up(const WsMouseEvent& event) {
    if (!dragging_ || event.button != WsButton::Left)
        return;
    // Losing the capture clears `dragging_` and stops the timer, so `on_drag_end` comes after the
    // drag is over. Handlers may have destroyed the window meanwhile.
    ws_release_capture();
    if (alive())
        on_drag_end();
}

void WsScrolledControl::on_capture_lost() {
    dragging_ = false;
    ws_timer_kill(window(), WS_DRAG_TIMER);
}
