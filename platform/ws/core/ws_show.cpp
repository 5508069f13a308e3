// Showing, hiding, minimising and maximising.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"

namespace {

using Record = WsWindowRecord;
using enum WsSizeState;

WsSizeState state_of_style(const Record& window) {
    // WS_MINIMIZE wins when both bits are set.
    return window.has(WS_MINIMIZE) ? Minimized : window.has(WS_MAXIMIZE) ? Maximized : Normal;
}

WsSizeState state_for(const Record& window, uint32_t command) {
    // A window that was maximised before it was minimised goes back to being maximised. From the
    // maximised state itself the way leads to Normal.
    const WsSizeState restored =
        window.size_state == Minimized && window.restores_to_maximized ? Maximized : Normal;
    switch (command) {
    case SW_HIDE: return window.size_state;
    case SW_SHOWMINIMIZED:
    case SW_MINIMIZE: return Minimized;
    case SW_MAXIMIZE: return Maximized;
    case SW_RESTORE: return restored;
    case SW_SHOW:
    // The style decides here, not size_state, so a window whose style has WS_MAXIMIZE while its
    // state is still Normal becomes maximised when shown.
    case SW_SHOWNA: return state_of_style(window);
    // A hidden window follows its style, so its first showing respects WS_MINIMIZE and
    // WS_MAXIMIZE. A visible one is restored.
    default: return window.has(WS_VISIBLE) ? restored : state_of_style(window);
    }
}

// A top-level window goes out of sight. Children fill rows from the bottom of their parent.
WsRect minimized_rect(const Record& window) {
    constexpr WsPoint OUT_OF_SIGHT = {-32000, -32000};
    if (!window.parent)
        return WsRect::at(OUT_OF_SIGHT, WS_MINIMIZED_SIZE);
    const WsSize room = window.parent->client.size();
    // At least one column, even in a parent narrower than a minimised window. With none, the
    // divisions below would be by zero.
    const int32_t columns = std::max(room.width / WS_MINIMIZED_SIZE.width, 1);
    for (int32_t index = 0;; index++) {
        // With three columns, index 4 is the second column of the second row from the bottom. Rows
        // may go on above the parent's top, so the search finds a free place in the end.
        const WsRect place = WsRect::at({index % columns * WS_MINIMIZED_SIZE.width,
                                         room.height - (index / columns + 1) * WS_MINIMIZED_SIZE.height},
                                        WS_MINIMIZED_SIZE);
        const auto takes_it = [&](const Record* other) {
            // The window itself is left out, because enter_state has already marked it as
            // minimised by now.
            return other != &window && other->has(WS_VISIBLE) && other->size_state == Minimized &&
                   other->rect.intersects(place);
        };
        if (std::ranges::none_of(window.parent->children, takes_it))
            return place;
    }
}

// Gives the rectangle that belongs to the new state. The monitor on which the window was can have gone.
WsRect enter_state(WsWindow window, WsSizeState state) {
    // Asked before the record is changed, since this sends a message to the window.
    const WsMinMax limits = state == Maximized ? ws_min_max(window) : WsMinMax{};
    const WsRect place = ws_with(window, [&](Record& record) {
        // Has to come before size_state is overwritten. Both callers turn back when the state
        // stays the same, so minimising a minimised window doesn't lose this mark.
        record.restores_to_maximized = state == Minimized && record.size_state == Maximized;
        record.size_state = state;
        // Both bits are cleared and at most one is set again, which keeps the style in step with
        // size_state.
        record.style &= ~(WS_MINIMIZE | WS_MAXIMIZE);
        if (state == Normal)
            return record.normal_rect;
        record.style |= state == Minimized ? WS_MINIMIZE : WS_MAXIMIZE;
        return state == Minimized ? minimized_rect(record) : WsRect::at(limits.max_position, limits.max_size);
    });
    // Only a top-level window returning to its normal place is checked against the monitors. The
    // others have just had their place reckoned.
    if (state != Normal || ws_style(window) & WS_CHILD)
        return place;
    const WsRect area = ws_work_area_at(place);
    return area.intersects(place) ? place : place.moved_into(area);
}

// Where the desktop has taken a maximised window, there it is to come back, also from being minimised.
void follow_to_monitor(WsWindow window, const WsRect& place) {
    const WsRect normal = ws_normal_rect(window);
    const WsRect area = ws_work_area_at(place);
    // If the normal place still touches the new work area, it stays. Otherwise it keeps its
    // distance from the area's corner: 100, 50 in an area at 0, 0 becomes 2020, 50 in one at 1920,
    // 0.
    if (!area.intersects(normal))
        ws_store(window, &Record::normal_rect,
                 normal.moved(area.origin() - ws_work_area_at(normal).origin()).moved_into(area));
}

bool can_be_minimized(const Record& window) {
    // Children are minimised inside their parent, so the desktop has no say in it.
    return window.parent || !ws_display() || ws_display()->can_minimize();
}

// Gives the state that a command leads to. Where nobody can minimise, the window stays as it is.
WsSizeState choose_state(Record& window, uint32_t command) {
    const WsSizeState state = state_for(window, command);
    if (state != Minimized || can_be_minimized(window))
        return state;
    // The bit is removed, or state_of_style would lead to Minimized again at the next SW_SHOW.
    window.style &= ~WS_MINIMIZE;
    return window.size_state == Minimized ? Normal : window.size_state;
}

uint32_t rank_flags(const Record& window, uint32_t command) {
    const bool quiet =
        command == SW_HIDE || command == SW_SHOWNOACTIVATE || command == SW_SHOWNA || command == SW_MINIMIZE;
    // A top-level window is raised and activated unless the command is a quiet one. A quiet
    // command leaves a visible window at its height, but a hidden one still comes up on top.
    if (!window.parent)
        return !quiet ? 0 : SWP_NOACTIVATE | (window.has(WS_VISIBLE) ? SWP_NOZORDER : 0);
    // Only MDI children are activated by being shown. Other children keep their height too, except
    // when they are maximised.
    if (window.has_ex(WS_EX_MDICHILD) && !quiet)
        return 0;
    return SWP_NOACTIVATE | (command == SW_MAXIMIZE ? 0 : SWP_NOZORDER);
}

} // namespace

// The result tells whether the window was visible before, not whether the command succeeded.
bool ws_show_window(WsWindow window, uint32_t command) {
    const bool was_visible = ws_style(window) & WS_VISIBLE;
    const bool show = command != SW_HIDE;
    if (!was_visible && !show)
        return false;
    if (show && !(ws_style(window) & WS_CHILD))
        ws_open_display(); // It knows whether the window can be minimised.
    const WsSizeState before = ws_with(window, &Record::size_state);
    const WsSizeState state = ws_with(window, [=](Record& record) { return choose_state(record, command); });
    // A minimised window may refuse to open by answering 0, and then it is neither shown nor
    // moved.
    if (before == Minimized && state != Minimized && !ws_send(window, WM_QUERYOPEN))
        return was_visible;
    // Sent only when visibility is really about to change, and before it does.
    if (show != was_visible)
        ws_send(window, WM_SHOWWINDOW, show);

    const uint32_t flags = (show ? SWP_SHOWWINDOW : SWP_HIDEWINDOW) |
                           ws_with(window, [=](const Record& record) { return rank_flags(record, command); });
    // With the same state only visibility, height and activation can change. The empty rectangle
    // isn't used.
    if (state == before) {
        ws_set_window_pos(window, WS_TO_TOP, {}, flags | SWP_NOMOVE | SWP_NOSIZE);
        return was_visible;
    }
    // enter_state runs before the move, as its argument. So size_state is already the new one
    // inside ws_set_window_pos, and a minimised or maximised rectangle isn't taken for the normal
    // one.
    ws_set_window_pos(window, WS_TO_TOP, enter_state(window, state),
                      flags | SWP_FRAMECHANGED | SWP_STATECHANGED | SWP_NOCOPYBITS);
    if (state == Minimized)
        ws_withdraw(window);
    return was_visible;
}

// Who gets the keys instead of a minimised window is for the desktop to say: it may hide all windows for a
// while, and leave them where they are. A dialog that was hidden with its owner gets them in place of that
// again.
void ws_follow_desktop(WsWindow window, WsSizeState state, const WsRect& place) {
    const WsSizeState before = ws_with(window, &Record::size_state);
    if (state == before) {
        if (state == Maximized)
            follow_to_monitor(window, place);
        // The place given for a window that stays minimised is ignored.
        if (state != Minimized)
            ws_move_window(window, place);
        return;
    }
    if (before == Minimized && !ws_send(window, WM_QUERYOPEN)) {
        // The display is told the unchanged state once more, since the desktop has assumed
        // another.
        ws_with(window, ws_tell_display); // It stays minimised.
        return;
    }
    // Called for its effect on the record too, so it is needed even where the desktop's own place
    // is used instead. Visibility isn't touched on this road.
    const WsRect reckoned = enter_state(window, state);
    ws_set_window_pos(window, 0, state == Minimized ? reckoned : place,
                      SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED | SWP_STATECHANGED | SWP_NOCOPYBITS);
    // A window that is out of sight must not go on holding the mouse, nor may a window within it.
    if (state == Minimized && ws_is_within(ws_capture(), window))
        ws_cancel_capture();
    if (state != Minimized && ws_active_window() == window && ws_foreground_window() == window)
        ws_activate(window, WsActivation::Forced);
    ws_settle_focus(window);
}

void ws_follow_work_areas(WsWindow window, const std::vector<WsRect>& before) {
    const WsSizeState state = ws_with(window, &Record::size_state);
    const WsRect present = ws_window_rect(window);
    // Where the desktop arranges windows itself, a maximised window is left to it.
    const bool desktop_follows =
        ws_with(window, [](const Record&) { return ws_display() && ws_display()->arranges_windows(); });
    WsRect place = present;
    if (state == Maximized && !desktop_follows) {
        const WsMinMax limits = ws_min_max(window);
        place = WsRect::at(limits.max_position, limits.max_size);
    } else if (state == Normal) {
        const WsRect area = ws_work_area(window);
        const auto was_whole = [&](const WsRect& each) {
            return each.contains(present);
        };
        const auto was_in_sight = [&](const WsRect& each) {
            return each.intersects(present);
        };
        // A window that lay wholly in one of the former areas is brought wholly into the present
        // one. One that stuck out is moved only if nothing of it would be seen any more, so a
        // window that was pushed partly off the edge stays there.
        if (std::ranges::any_of(before, was_whole) ||
            (std::ranges::any_of(before, was_in_sight) && !area.intersects(present)))
            place = present.moved_into(area);
    }
    // A minimised window comes here with its place unchanged, so nothing is sent.
    if (place != present)
        ws_move_window(window, place);
}

bool ws_is_visible(WsWindow window) {
    return ws_with(window, [](const Record& record) {
        const Record* each = &record;
        // The climb gets past the topmost parent only if every window on the way has WS_VISIBLE.
        // Being minimised or covered doesn't count.
        while (each && each->has(WS_VISIBLE))
            each = each->parent;
        return !each;
    });
}

bool ws_is_minimized(WsWindow window) {
    return ws_style(window) & WS_MINIMIZE;
}

bool ws_is_maximized(WsWindow window) {
    return ws_style(window) & WS_MAXIMIZE;
}

WsRect ws_normal_rect(WsWindow window) {
    return ws_with(window, &Record::normal_rect);
}

bool ws_set_normal_rect(WsWindow window, const WsRect& rect) {
    // In the normal state the window is moved, and apply then updates normal_rect. Otherwise the
    // rectangle is only kept, within the limits, until the window is restored.
    if (ws_with(window, &Record::size_state) == Normal)
        return ws_move_window(window, rect);
    return ws_store(window, &Record::normal_rect, ws_within_limits(rect));
}

bool ws_set_window_opacity(WsWindow window, uint8_t opacity) {
    return ws_with(window, [=](Record& record) {
        record.opacity = opacity;
        // Only the display is told; nothing is marked for redrawing.
        ws_tell_display(record);
        return true;
    });
}

uint8_t ws_window_opacity(WsWindow window) {
    return ws_with(window, &Record::opacity);
}

bool ws_animate_window(WsWindow window, WsAnimation animation) {
    // Stored before the window is shown or hidden, so that it is in the record while that happens.
    if (!ws_store(window, &Record::animation, animation))
        return false;
    // AW_HIDE wins over AW_ACTIVATE. With neither, the window is shown without being activated.
    ws_show_window(window, animation.flags & AW_HIDE       ? SW_HIDE
                           : animation.flags & AW_ACTIVATE ? SW_SHOW
                                                           : SW_SHOWNA);
    return true;
}

WsAnimation ws_last_animation(WsWindow window) {
    return ws_with(window, &Record::animation);
}
