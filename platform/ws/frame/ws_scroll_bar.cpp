/*
 * Measures a scroll bar, draws it, and turns the mouse into scroll messages, alike for bars in a
 * frame and for controls. The constructor works out all places along the bar from the window's
 * state at that moment, so an object is a snapshot and goes stale when the owner scrolls. track()
 * leads a press either to hold_part(), which repeats a step, or to drag_thumb(). Both only report;
 * the owner sets the new position.
 */
#include "ws/frame/ws_scroll_bar.h"

#include "ws/frame/ws_frame_layout.h"
#include "ws/frame/ws_mouse_loop.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t SHORTEST_THUMB = 16;

// The value that is to `new_whole` what `part` is to `whole`, rounded.
int64_t scaled(int64_t part, int64_t whole, int64_t new_whole) {
    // Half of `whole` is added for the rounding: 25 of 100 on 166 pixels gives (4150 + 50) / 100 =
    // 42.
    return whole > 0 ? (part * new_whole + whole / 2) / whole : 0;
}

} // namespace

WsScrollBar::WsScrollBar(WsWindow owner, WsBar which) : window(owner), bar(which) {
    if (bar == WsBar::Control) {
        hit = HTCLIENT;
        upright = ws_style(window) & SBS_VERT;
        rect = ws_client_rect(window);
        origin = ws_client_screen_rect(window).origin();
    } else {
        upright = bar == WsBar::Vertical;
        hit = upright ? HTVSCROLL : HTHSCROLL;
        rect = WsFrameLayout::of(window).bar(bar);
        origin = ws_window_rect(window).origin();
    }
    const WsBarState state = ws_frame_state(window).bar(bar);
    range = state.range;
    usable = range.can_scroll() && ws_is_enabled(window);
    length = upright ? rect.height() : rect.width();
    // On a bar too short for both arrows, they share its length.
    arrow = std::min(WS_SCROLL_BAR_WIDTH, length / 2);

    const int32_t room = length - 2 * arrow;
    // Without a thumb this splits the bar in the middle, so part_at() still finds a half for each
    // direction.
    thumb_start = length / 2;
    if (!range.can_scroll() || room <= SHORTEST_THUMB)
        return;
    const int64_t share = scaled(range.page, int64_t{range.max} - range.min + 1, room);
    // The thumb stays long enough to grasp, yet leaves at least one pixel to move in. The check
    // above keeps the upper limit from falling below the lower.
    thumb_length = std::clamp<int64_t>(share, SHORTEST_THUMB, room - 1);
    // A held thumb follows the user even if the owner hasn't taken over the position yet.
    const int64_t position =
        std::clamp(state.dragged.value_or(range.position), range.min, range.last_position());
    thumb_start = arrow + scaled(position - range.min, int64_t{range.last_position()} - range.min, travel());
}

// The distance from the bar's start, from a point on the screen; it can be negative or beyond the
// length during a drag.
int32_t WsScrollBar::along(WsPoint point) const {
    const WsPoint inside = point - origin - rect.origin();
    return upright ? inside.y : inside.x;
}

WsRect WsScrollBar::stretch(int32_t from, int32_t to) const {
    return upright ? WsRect{rect.left, rect.top + from, rect.right, rect.top + to}
                   : WsRect{rect.left + from, rect.top, rect.left + to, rect.bottom};
}

void WsScrollBar::paint(const WsPainter& painter, WsBrush background) const {
    const WsFrameState state = ws_frame_state(window);
    const auto look = [&](WsScrollCode part) {
        return usable ? state.look_of({hit, static_cast<int32_t>(part)}) : WsLook{.disabled = true};
    };
    painter.fill_brush(rect, background);
    painter.glyph_button(upright ? WsGlyph::ArrowUp : WsGlyph::ArrowLeft, stretch(0, arrow), look(SB_LINEUP));
    painter.glyph_button(upright ? WsGlyph::ArrowDown : WsGlyph::ArrowRight, stretch(length - arrow, length),
                         look(SB_LINEDOWN));
    if (thumb_length == 0)
        return;
    WsLook thumb = look(SB_THUMBTRACK);
    thumb.focused = bar == WsBar::Control && ws_focus() == window;
    painter.scroll_thumb(stretch(thumb_start, thumb_start + thumb_length),
                         upright ? WsOrientation::Vertical : WsOrientation::Horizontal, thumb);
}

WsFramePart WsScrollBar::part_at(WsPoint point) const {
    if (!usable || !rect.contains(point - origin))
        return {};
    // The ends ascend, and the first one beyond the point decides. With arrows of 17 and a thumb
    // from 59 to 101, a point at 50 pages up and one at 80 is on the thumb.
    const std::pair<int32_t, WsScrollCode> ends[] = {{arrow, SB_LINEUP},
                                                     {thumb_start, SB_PAGEUP},
                                                     {thumb_start + thumb_length, SB_THUMBTRACK},
                                                     {length - arrow, SB_PAGEDOWN}};
    for (const auto& [end, part] : ends) {
        if (along(point) < end)
            return {hit, static_cast<int32_t>(part)};
    }
    return {hit, SB_LINEDOWN};
}

void WsScrollBar::report(WsScrollCode code, int32_t position) const {
    const uint32_t number = upright ? WM_VSCROLL : WM_HSCROLL;
    // A control tells its parent and names itself as the sender; a bar of the frame tells the
    // window it belongs to.
    if (bar == WsBar::Control)
        ws_send(ws_parent(window), number, ws_pack(code, position), window);
    else
        ws_send(window, number, ws_pack(code, position));
}

void WsScrollBar::track(WsPoint start) const {
    const WsFramePart part = part_at(start);
    if (part.hit == HTNOWHERE)
        return;
    ws_set_pressed_part(window, part);
    if (part.detail == SB_THUMBTRACK)
        drag_thumb(start);
    else
        hold_part(part, start);
    // The press is cleared before the last report, which closes the series however the loop ended.
    ws_set_pressed_part(window, {});
    report(SB_ENDSCROLL);
}

// The step is repeated only while the pointer is on the part, so paging ends when the thumb has come there.
void WsScrollBar::hold_part(WsFramePart part, WsPoint start) const {
    WsPoint pointer = start;
    const auto is_on_part = [&] {
        // Built anew because the owner may have moved the thumb since the last step.
        return WsScrollBar(window, bar).part_at(pointer) == part;
    };
    const auto step = [&] {
        if (is_on_part())
            report(static_cast<WsScrollCode>(part.detail));
    };
    const auto follow = [&](WsPoint point) {
        pointer = point;
        ws_set_pressed_part(window, is_on_part() ? part : WsFramePart{});
        return true;
    };
    // The first step comes at once; the loop repeats it after a delay.
    step();
    WsMouseLoop{.moved = follow, .repeated = step}.run(window);
}

void WsScrollBar::drag_thumb(WsPoint start) const {
    const auto hold_at = [&](std::optional<int32_t> place) {
        // ws_scroll_target() reads this value, so it has to be stored before each report of a
        // position.
        ws_change_frame(window, [&](WsFrameState& state) { state.bar(bar).dragged = place; });
        ws_invalidate_scroll_bar(window, bar);
    };
    int32_t position = range.position;
    const auto follow = [&](WsPoint point) {
        const int32_t by = along(point) - along(start);
        const int32_t offset = std::clamp(thumb_start - arrow + by, 0, travel());
        const int64_t span = int64_t{range.last_position()} - range.min;
        // A thumb back at its start gives the exact old position, which pixels alone would lose:
        // with 100 pixels for a span of 1000, position 503 lies at pixel 50, and that would read
        // as 500.
        const int32_t wanted = by == 0 ? range.position : range.min + scaled(offset, travel(), span);
        if (std::exchange(position, wanted) != wanted) {
            hold_at(position);
            report(SB_THUMBTRACK, position);
        }
        return true;
    };
    WsMouseLoop{.moved = follow}.run(window);
    // If the thumb never moved, nothing is held yet. The value is released only after the owner
    // has handled the final report.
    hold_at(position);
    report(SB_THUMBPOSITION, position);
    hold_at(std::nullopt);
}

void ws_invalidate_scroll_bar(WsWindow window, WsBar bar) {
    if (bar == WsBar::Control)
        ws_invalidate(window);
    else
        ws_invalidate_frame(window);
}
