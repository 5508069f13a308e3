// The calls that set and ask scroll bars, and the class of those that are windows of their own.
#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_scroll_bar.h"
#include "ws/ws_control.h"

namespace {

// The order counts: the page's limit needs the corrected `max`, and the last position needs both.
// With min 10, max 5 and page 40, max becomes 10 and the page 1. The sum is done in 64 bits
// because a range over all of int32_t would overflow.
WsScrollState made_sound(WsScrollState state) {
    state.max = std::max(state.max, state.min);
    state.page = std::clamp<int64_t>(state.page, 0, int64_t{state.max} - state.min + 1);
    state.position = std::clamp(state.position, state.min, state.last_position());
    return state;
}

// The repaint waits until the lock is free. The result tells whether the window lives, not whether
// anything changed.
bool store(WsWindow window, WsBar bar, const WsScrollState& range, bool redraw) {
    bool changed = false;
    const bool alive = ws_change_frame(
        window, [&](WsFrameState& state) { changed = std::exchange(state.bar(bar).range, range) != range; });
    if (changed && redraw)
        ws_invalidate_scroll_bar(window, bar);
    return alive;
}

bool store_and_show(WsWindow window, WsBar bar, const WsScrollState& wanted, WsIdleBar idle, bool redraw) {
    const WsScrollState range = made_sound(wanted);
    if (!store(window, bar, range, redraw))
        return false;
    // A bar of the frame that has nothing to scroll is hidden, unless the caller wants it to stay
    // and look disabled. A control is a window of its own and is left as it is.
    if (bar != WsBar::Control)
        ws_show_scroll_bar(window, bar, range.can_scroll() || idle == WsIdleBar::Disable);
    return true;
}

// It keeps no scroll state itself: each event builds a new WsScrollBar from the window's current
// state. Keys and clicks are only reported to the parent, and the position changes when somebody
// sets it.
class ScrollBarControl final : public WsControl {
    WsScrollBar bar() const { return {window(), WsBar::Control}; }
    // WsScrollBar takes screen points, as it also serves bars that lie outside a client area.
    WsPoint on_screen(WsPoint point) const { return point + ws_client_screen_rect(window()).origin(); }

    void paint(WsPainter& painter) override {
        const WsBrush background = ask_colors(painter.dc(), WM_CTLCOLORSCROLLBAR);
        bar().paint(painter, background);
    }

    uint32_t wanted_keys() const override { return DLGC_WANTARROWS; }

    // Both pairs of arrows work whichever way the bar lies.
    static std::optional<WsScrollCode> code_of(uint32_t key) {
        switch (key) {
        case VK_LEFT:
        case VK_UP: return SB_LINEUP;
        case VK_RIGHT:
        case VK_DOWN: return SB_LINEDOWN;
        case VK_PRIOR: return SB_PAGEUP;
        case VK_NEXT: return SB_PAGEDOWN;
        case VK_HOME: return SB_TOP;
        case VK_END: return SB_BOTTOM;
        default: return std::nullopt;
        }
    }

    bool on_key(const WsKeyEvent& event) override {
        // With Alt held the key is left to others.
        const std::optional<WsScrollCode> code = event.alt ? std::nullopt : code_of(event.key);
        if (code)
            bar().report(*code);
        return code.has_value();
    }

    bool on_key_up(const WsKeyEvent& event) override {
        // Ends the run of reports that the key began, as the release of the mouse does in track().
        if (!event.alt && code_of(event.key))
            bar().report(SB_ENDSCROLL);
        return false;
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left)
            return;
        if (has_style(WS_TABSTOP))
            ws_set_focus(window());
        // This returns only when the button is up or the loop has ended otherwise.
        bar().track(on_screen(event.point));
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        // Over a bar that can't be used, part_at() gives no part, which also clears the hot one.
        ws_set_hot_part(window(), bar().part_at(on_screen(event.point)));
    }

    void on_hover(bool inside) override {
        if (!inside)
            ws_set_hot_part(window(), {});
    }
};

const WsBuiltinClass registration(WS_SCROLL_BAR_CLASS, ws_control_proc<ScrollBarControl>,
                                  CS_HREDRAW | CS_VREDRAW);

} // namespace

WsScrollState ws_scroll_state(WsWindow window, WsBar bar) {
    // The check matters: the default frame state would give a dead window's bars a first range up
    // to 100.
    return ws_is_window(window) ? ws_frame_state(window).bar(bar).range : WsScrollState{};
}

bool ws_set_scroll_state(WsWindow window, WsBar bar, const WsScrollState& state, WsIdleBar idle) {
    return store_and_show(window, bar, state, idle, true);
}

bool ws_set_scroll_range(WsWindow window, WsBar bar, int32_t min, int32_t max, bool redraw) {
    WsScrollState state = ws_scroll_state(window, bar);
    state.min = min;
    state.max = max;
    // A range that leaves nothing to scroll therefore hides a bar of the frame.
    return store_and_show(window, bar, state, WsIdleBar::Hide, redraw);
}

int32_t ws_set_scroll_position(WsWindow window, WsBar bar, int32_t position, bool redraw) {
    WsScrollState state = ws_scroll_state(window, bar);
    const int32_t before = std::exchange(state.position, position);
    store(window, bar, made_sound(state), redraw);
    // The caller gets the position from before, not the one that the new value was limited to.
    return before;
}

bool ws_show_scroll_bar(WsWindow window, WsBar bar, bool shown) {
    if (!ws_is_window(window))
        return false;
    const uint32_t bit = bar == WsBar::Vertical ? WS_VSCROLL : WS_HSCROLL;
    if (bar == WsBar::Control) {
        ws_show_window(window, shown ? SW_SHOWNA : SW_HIDE);
    } else if (bool(ws_style(window) & bit) != shown) {
        ws_set_style_bits(window, bit, shown);
        ws_frame_changed(window);
    }
    return true;
}

int32_t ws_scroll_target(WsWindow window, WsBar bar, uintptr_t wparam, int32_t line) {
    // While the thumb is dragged, the full position is kept here; the message has room for just 16
    // bits of it.
    const auto [range, dragged] = ws_frame_state(window).bar(bar);
    const int32_t page = std::max(range.page, line);
    // The high word 0xFFF6 means -10 in a range that starts below zero, and 65526 in any other.
    const int32_t carried = range.min < 0 ? static_cast<int16_t>(ws_high(wparam)) : ws_high(wparam);
    int64_t target = range.position;
    switch (ws_low(wparam)) {
    case SB_LINEUP: target -= line; break;
    case SB_LINEDOWN: target += line; break;
    case SB_PAGEUP: target -= page; break;
    case SB_PAGEDOWN: target += page; break;
    case SB_THUMBPOSITION:
    case SB_THUMBTRACK: target = dragged.value_or(carried); break;
    case SB_TOP: target = range.min; break;
    case SB_BOTTOM: target = range.max; break;
    }
    // In 64 bits a step past either end can't overflow before it is limited. SB_BOTTOM also comes
    // back to the last position here, and a code without a case keeps the current one.
    return std::clamp<int64_t>(target, range.min, range.last_position());
}
