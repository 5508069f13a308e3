// Scroll bars: those that a window has in its frame, and the class "scrollbar". A bar only tells what the
// user wants, by WM_HSCROLL and WM_VSCROLL; whoever gets the message sets the new position.
#pragma once

#include "ws/ws_window.h"

constexpr char16_t WS_SCROLL_BAR_CLASS[] = u"scrollbar";
constexpr uint32_t SBS_HORZ = 0;
constexpr uint32_t SBS_VERT = 1;

enum class WsBar { Horizontal, Vertical, Control }; // The last is the window itself, of the class above.

struct WsScrollState {
    int32_t min = 0;
    int32_t max = 0;  // It belongs to the range.
    int32_t page = 0; // how much of the range is in sight; with 0 the thumb has a fixed size
    int32_t position = 0;

    bool operator==(const WsScrollState&) const = default;

    constexpr int32_t last_position() const {
        return static_cast<int32_t>(std::max<int64_t>(min, int64_t{max} - std::max(page - 1, 0)));
    }
    constexpr bool can_scroll() const { return last_position() > min; }
};

// What becomes of a window's own bar that can't scroll. One that can is shown. Either way WS_HSCROLL or
// WS_VSCROLL follows, and the window gets WM_SIZE before the call returns when its client area has changed.
enum class WsIdleBar { Hide, Disable };

// A position is cut to the range. The setters of the position give the one before.
WsScrollState ws_scroll_state(WsWindow window, WsBar bar);
bool ws_set_scroll_state(WsWindow window, WsBar bar, const WsScrollState& state,
                         WsIdleBar idle = WsIdleBar::Hide);
bool ws_set_scroll_range(WsWindow window, WsBar bar, int32_t min, int32_t max, bool redraw = true);
int32_t ws_set_scroll_position(WsWindow window, WsBar bar, int32_t position, bool redraw = true);
bool ws_show_scroll_bar(WsWindow window, WsBar bar, bool shown);

// The position that a scroll message with this wparam asks for, within the range. While the user drags the
// thumb it has all 32 bits, for which the message has no room.
int32_t ws_scroll_target(WsWindow window, WsBar bar, uintptr_t wparam, int32_t line = 1);
