/*
 * Scrolls windows and their controls in pixels. FN_SetScrollRanges works out range, line and page
 * for each bar from a script's settings or from the sizes, and keeps them in the ScrollState of
 * the descriptor. Bar messages, the wheel and the reading side then pick a position, limited to
 * that range, and scroll_to carries it out. The ranges must be set first, for with a range of 0
 * each request ends at 0.
 */
#include "host/windows/fnscrolling.h"

#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnunits.h"
#include "numbers/classes.h"
#include "ws/ws_keys.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t LINES_IN_RANGE = 100;
constexpr int32_t USUAL_LINES_PER_PAGE = 10;
constexpr int32_t TEXT_LINE = 20; // pixels

// All are pixels.
struct Axis {
    int32_t range = 0;
    // It stays between 0 and the range, since callers of scroll_to limit it first.
    int32_t position = 0;
    int32_t line = 0;
    int32_t page = 0;
};

struct ScrollState {
    Axis across;
    Axis down;
};

Axis& axis_of(FN_CTLDATA& ctl, WsBar bar) {
    return bar == WsBar::Horizontal ? ctl.state<ScrollState>().across : ctl.state<ScrollState>().down;
}

// What a script has set for one direction, and the sizes that count where it has set nothing.
struct Measures {
    // Empty where the script has set 0 units, and then the sizes count.
    std::optional<int32_t> line;
    int32_t lines_per_page;
    int32_t client;
    int32_t content;
    int32_t unused = 0; // of the range
    int32_t longest_range = INT32_MAX;
};

std::optional<int32_t> step_in_pixels(int32_t units, int32_t (*pixels_of)(int32_t)) {
    return units ? std::optional(pixels_of(units)) : std::nullopt;
}

void scroll_to(FN_CTLDATA& ctl, WsBar bar, int32_t position) {
    // The new position is stored at once, and the distance is old minus new: from 40 to 100 gives
    // -60, which moves the content up or left by 60.
    const int32_t distance = std::exchange(axis_of(ctl, bar).position, position) - position;
    if (!distance)
        return;
    const WsPoint by = bar == WsBar::Horizontal ? WsPoint{distance, 0} : WsPoint{0, distance};
    for (const FN_CTLREF& child : ctl.children) {
        // A class with its own scrolling function is told the distance, so that its controls can
        // keep their places in step with the window.
        if (const auto scroll = FN_ClassOf(*child).scroll_with_container)
            scroll(*child, by);
    }
    ws_scroll_window(ctl.hwnd, by);
    ws_set_scroll_position(ctl.hwnd, bar, position);
}

void set_range(FN_CTLDATA& ctl, WsBar bar, const Measures& measures) {
    Axis& axis = axis_of(ctl, bar);
    const int32_t lines = measures.lines_per_page;
    // A line of 16 pixels gives a range of 1600, whatever the content measures. Without a line,
    // the content's size is the range.
    const int32_t range = measures.line ? *measures.line * LINES_IN_RANGE : measures.content;
    axis.range = std::clamp(range - measures.unused, 0, measures.longest_range);
    // A client area of 640 without a set line gives lines of 6 pixels. The minimum of 1 keeps the
    // arrows working in a very small window.
    axis.line = std::max(measures.line.value_or(measures.client / LINES_IN_RANGE), 1);
    // A page count outside 1 to 100 is replaced by 10 lines.
    axis.page = axis.line * (lines >= 1 && lines <= LINES_IN_RANGE ? lines : USUAL_LINES_PER_PAGE);
    // A shorter range pulls the position back with it.
    const int32_t position = std::min(axis.position, axis.range);
    // The bar needs the position here already, since scroll_to returns early when nothing moves.
    // An idle bar is disabled and stays in sight, so the client area keeps its size.
    ws_set_scroll_state(ctl.hwnd, bar, {.max = axis.range, .position = position}, WsIdleBar::Disable);
    scroll_to(ctl, bar, position);
}

bool is_read_from_right(WsWindow window) {
    return ws_style(window) & WS_HSCROLL && ws_ex_style(window) & WS_EX_RTLREADING;
}

// What is read from the right begins there, with its last column and not with the empty room beyond it.
int32_t way_to_last_column(FN_CTLDATA& ctl) {
    const auto right_edge = [](const FN_CTLREF& child) {
        // A line's x and width are both taken as ends here, so the greater is its right edge,
        // whichever way it was drawn.
        if (child->is(classes::line))
            return std::max(child->x, child->width);
        return child->hwnd ? ws_rect_in_parent(child->hwnd).right : child->x + child->width;
    };
    int32_t last = 0;
    for (const FN_CTLREF& child : ctl.children)
        last = std::max(last, right_edge(child));
    // The edges are measured as scrolled, so the position is added back. With a last edge at 700,
    // a position of 100 and a client width of 500, the way is 300.
    return std::max(last + axis_of(ctl, WsBar::Horizontal).position - ws_client_rect(ctl.hwnd).width(), 0);
}

int32_t asked_position(const Axis& axis, WsWindow window, WsBar bar, uintptr_t wparam) {
    switch (ws_low(wparam)) {
    case SB_LINEUP: return axis.position - axis.line;
    case SB_LINEDOWN: return axis.position + axis.line;
    case SB_PAGEUP: return axis.position - axis.page;
    case SB_PAGEDOWN: return axis.position + axis.page;
    case SB_THUMBTRACK: return ws_scroll_target(window, bar, wparam);
    case SB_TOP: return 0;
    case SB_BOTTOM: return axis.range;
    // Other codes, such as the end of scrolling, leave the position as it is.
    default: return axis.position;
    }
}

} // namespace

void FN_SetScrollRanges(WsWindow window) {
    const FN_CTLREF ctl = ws_style(window) & (WS_HSCROLL | WS_VSCROLL) ? FN_ActObjFromHwnd(window) : nullptr;
    if (!ctl)
        return;
    const FN_SCROLL_DATA steps = ctl->data<FN_SCROLL_DATA>();
    const WsSize client = ws_client_rect(window).size();
    const WsSize whole = ws_window_rect(window).size();
    // A hosted window scrolls only over what doesn't fit, so its own size is taken off the
    // content. For others the range is the full content.
    const WsSize in_sight = FN_IsHosted(window) ? whole : WsSize{};
    // A size of 0 in the descriptor falls back to the window's present size.
    const WsSize content = {ctl->width ? ctl->width : whole.width, ctl->height ? ctl->height : whole.height};
    const FN_WNDINFO* info = FN_WindowInfo(*ctl);
    // The stored height of such a sheet counts a menu bar that the frame shows, so that much of
    // the range would be empty.
    const bool menu_is_elsewhere =
        info && info->kind == FN_WNDKIND::Sheet && !ctl->data<FN_WINDOW_DATA>().menu_name.empty();
    if (ws_style(window) & WS_HSCROLL)
        set_range(*ctl, WsBar::Horizontal,
                  {step_in_pixels(steps.units_per_column, fn_pixels_across), steps.columns_per_page,
                   client.width, content.width - in_sight.width, 0,
                   is_read_from_right(window) ? way_to_last_column(*ctl) : INT32_MAX});
    if (ws_style(window) & WS_VSCROLL)
        set_range(*ctl, WsBar::Vertical,
                  {step_in_pixels(steps.units_per_line, fn_pixels_down), steps.lines_per_page, client.height,
                   content.height - in_sight.height, menu_is_elsewhere ? WS_MENU_BAR_HEIGHT : 0});
}

void FN_WindowScroll(WsWindow window, WsBar bar, uintptr_t wparam) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return;
    const Axis& axis = axis_of(*ctl, bar);
    scroll_to(*ctl, bar, std::clamp(asked_position(axis, window, bar, wparam), 0, axis.range));
    // Painting at once lets the content follow while the user drags the thumb.
    ws_update_window(window);
}

bool FN_WindowWheel(WsWindow window, uintptr_t wparam) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    const uint32_t style = ws_style(window);
    // The horizontal bar has its turn only if the vertical one is absent or has no range.
    for (const WsBar bar : {WsBar::Vertical, WsBar::Horizontal}) {
        if (!ctl || !(style & (bar == WsBar::Vertical ? WS_VSCROLL : WS_HSCROLL)) ||
            !axis_of(*ctl, bar).range)
            continue;
        const Axis& axis = axis_of(*ctl, bar);
        const int32_t notch = WS_WHEEL_LINES * std::max(axis.line, TEXT_LINE);
        // The turn is signed, hence the cast. Multiplying before dividing keeps the parts of a
        // notch that fine wheels send: half a notch moves half as far.
        const int32_t distance = static_cast<int16_t>(ws_high(wparam)) * notch / WS_WHEEL_NOTCH;
        // Turning the wheel forward is positive and leads towards the start, so the distance is
        // subtracted.
        scroll_to(*ctl, bar, std::clamp(axis.position - distance, 0, axis.range));
        // The turn counts as handled even at the end of the range, where nothing moves.
        return true;
    }
    return false;
}

void FN_ScrollToReadingSide(WsWindow window) {
    if (!is_read_from_right(window))
        return;
    FN_SetScrollRanges(window); // The open event may have moved its controls.
    // The bottom of the range is the last column here, because FN_SetScrollRanges has just limited
    // the range to it.
    FN_WindowScroll(window, WsBar::Horizontal, SB_BOTTOM);
}
