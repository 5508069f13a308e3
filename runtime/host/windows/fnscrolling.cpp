#include "host/windows/fnscrolling.h"

#include "builtins/values/fnunits.h"
#include "controls/drawn/fndrawobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/windows/fnactobj.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t LINES_IN_RANGE = 100;
constexpr int32_t USUAL_LINES_PER_PAGE = 10;

// All are pixels.
struct Axis {
    int32_t range = 0;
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
    std::optional<int32_t> line;
    int32_t lines_per_page;
    int32_t client;
    int32_t content;
    int32_t unused = 0; // of the range
};

std::optional<int32_t> step_in_pixels(int32_t units, FN_CONVERSION conversion) {
    return units ? std::optional(FN_ConvertUnits(units, conversion)) : std::nullopt;
}

void set_range(FN_CTLDATA& ctl, WsBar bar, const Measures& measures) {
    Axis& axis = axis_of(ctl, bar);
    const int32_t lines = measures.lines_per_page;
    axis.range =
        std::max((measures.line ? *measures.line * LINES_IN_RANGE : measures.content) - measures.unused, 0);
    axis.line = std::max(measures.line.value_or(measures.client / LINES_IN_RANGE), 1);
    axis.page = axis.line * (lines >= 1 && lines <= LINES_IN_RANGE ? lines : USUAL_LINES_PER_PAGE);
    axis.position = std::min(axis.position, axis.range);
    ws_set_scroll_state(ctl.hwnd, bar, {.max = axis.range, .position = axis.position});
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
    const WsSize in_sight = FN_IsHosted(window) ? ws_window_rect(window).size() : WsSize{};
    const FN_WNDINFO* info = FN_WindowInfo(*ctl);
    const bool menu_is_elsewhere =
        info && info->kind == FN_WNDKIND::Sheet && !ctl->data<FN_WINDOW_DATA>().menu_name.empty();
    if (ws_style(window) & WS_HSCROLL)
        set_range(*ctl, WsBar::Horizontal,
                  {step_in_pixels(steps.units_per_column, FN_X_UNITS_TO_PIXELS), steps.columns_per_page,
                   client.width, ctl->width - in_sight.width});
    if (ws_style(window) & WS_VSCROLL)
        set_range(*ctl, WsBar::Vertical,
                  {step_in_pixels(steps.units_per_line, FN_Y_UNITS_TO_PIXELS), steps.lines_per_page,
                   client.height, ctl->height - in_sight.height, menu_is_elsewhere ? WS_MENU_BAR_HEIGHT : 0});
}

void FN_WindowScroll(WsWindow window, WsBar bar, uintptr_t wparam) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return;
    Axis& axis = axis_of(*ctl, bar);
    const int32_t position = std::clamp(asked_position(axis, window, bar, wparam), 0, axis.range);
    const int32_t distance = std::exchange(axis.position, position) - position;
    if (!distance)
        return;
    const WsPoint by = bar == WsBar::Horizontal ? WsPoint{distance, 0} : WsPoint{0, distance};
    FN_DrawObjScroll(window, by);
    ws_scroll_window(window, by);
    ws_set_scroll_position(window, bar, position);
    ws_update_window(window);
}
