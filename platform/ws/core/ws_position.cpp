// Places and sizes: asking for them, mapping points, and the one road by which they change.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_screen.h"

using Record = WsWindowRecord;

// The part of its parent in which a child lies, from the parent's top left corner.
static const WsRect& room_of(const Record& child) {
    // A child with WS_EX_ON_FRAME lies in the inside, which is the client area plus the edges
    // round it. The parent must not be null, so callers check for it first or reach the child
    // through its parent.
    return child.has_ex(WS_EX_ON_FRAME) ? child.parent->inside : child.parent->client;
}

// --- Asking ------------------------------------------------------------------------------------------------

WsRect ws_screen_rect(const Record& window) {
    // Without a parent the stored rectangle is already in screen coordinates, and this ends the
    // climb through the parents.
    if (!window.parent)
        return window.rect;
    // ws_screen_room calls back here for the parent, so each step up the chain adds one parent's
    // place.
    const WsRect area = ws_screen_room(window);
    const bool mirrored = window.parent->has_ex(WS_EX_LAYOUTRTL);
    // In a mirrored parent a child's x counts leftwards from the right edge. With a room from 100
    // to 500 and a child from 10 to 60, the left side lands at 500 - 60 = 440, and the right side
    // at 490, which is 10 from the edge.
    const int32_t left = mirrored ? area.right - window.rect.right : area.left + window.rect.left;
    return WsRect::at({left, area.top + window.rect.top}, window.rect.size());
}

WsRect ws_screen_client(const Record& window) {
    // The client rectangle is stored from the window's own corner, not from the parent's, so it
    // needs only that corner's place on the screen.
    return window.client.moved(ws_screen_rect(window).origin());
}

WsRect ws_screen_room(const Record& child) {
    return room_of(child).moved(ws_screen_rect(*child.parent).origin());
}

WsRect ws_window_rect(WsWindow window) {
    return ws_with(window, ws_screen_rect);
}

WsRect ws_rect_in_parent(WsWindow window) {
    return ws_with(window, &Record::rect);
}

WsRect ws_client_rect(WsWindow window) {
    // Only the size is taken, so the result begins at 0, 0, unlike the stored client rectangle,
    // which begins after the frame.
    return WsRect::of(ws_with(window, &Record::client).size());
}

WsRect ws_client_screen_rect(WsWindow window) {
    return ws_with(window, ws_screen_client);
}

WsPoint ws_client_to_screen(WsWindow window, WsPoint point) {
    const WsRect area = ws_client_screen_rect(window);
    const bool mirrored = ws_ex_style(window) & WS_EX_LAYOUTRTL;
    // Only x is mirrored. With a client area from 100 to 500, x = 10 gives 490 when mirrored and
    // 110 otherwise.
    return {mirrored ? area.right - point.x : area.left + point.x, area.top + point.y};
}

WsPoint ws_screen_to_client(WsWindow window, WsPoint point) {
    const WsRect area = ws_client_screen_rect(window);
    const bool mirrored = ws_ex_style(window) & WS_EX_LAYOUTRTL;
    // Undoes ws_client_to_screen. Mirroring is its own inverse: with a right edge of 500, 490 goes
    // back to 10. The two functions must change together.
    return {mirrored ? area.right - point.x : point.x - area.left, point.y - area.top};
}

WsPoint ws_map_point(WsWindow from, WsWindow to, WsPoint point) {
    return ws_screen_to_client(to, ws_client_to_screen(from, point));
}

WsRect ws_map_rect(WsWindow from, WsWindow to, const WsRect& rect) {
    const WsPoint first = ws_map_point(from, to, rect.origin());
    const WsPoint last = ws_map_point(from, to, {rect.right, rect.bottom});
    // When just one of the two windows is mirrored, the left and right corners change places, so x
    // is put in order again. Without that the width would come out negative. Nothing mirrors y, so
    // top and bottom keep their order.
    return {std::min(first.x, last.x), first.y, std::max(first.x, last.x), last.y};
}

WsRect ws_edges_to_screen(WsWindow window, const WsRect& rect) {
    // The rectangle counts from the corner of the inside, where the edges begin. With a left edge
    // of 20 and a top edge of 5, the point 20, 5 is 0, 0 of the client area, so the thickness is
    // taken off before mapping.
    return ws_map_rect(window, 0, rect.moved(-ws_edges(window).origin()));
}

WsRect ws_screen_to_edges(WsWindow window, const WsRect& rect) {
    // The reverse of ws_edges_to_screen, so the thickness is added after mapping.
    return ws_map_rect(0, window, rect).moved(ws_edges(window).origin());
}

// --- What lies under a point -------------------------------------------------------------------------------

namespace {

// The search goes up through the owners, so a window counts as put away as soon as one owner above
// it is minimised. A null window ends it.
bool is_put_away(const Record* window) {
    return window &&
           (window->size_state == WsSizeState::Minimized || is_put_away(ws_find_window(window->owner)));
}

// Fills the list with the deepest windows first and each parent after its children. A hidden or
// disabled window, or one that misses the point, drops out together with all that lies in it.
void collect_at(const Record& window, WsPoint point, std::vector<WsWindow>& out) {
    const WsRect whole = ws_screen_rect(window);
    if (!window.has(WS_VISIBLE) || window.has(WS_DISABLED) || !whole.contains(point))
        return;
    for (const Record* child : window.children) {
        // The part of a child that sticks out of its room can't be hit. The room counts from the
        // parent's corner, so the point is brought there first. The search doesn't stop at the
        // first child found: siblings underneath are needed too, in case the upper one answers
        // HTTRANSPARENT.
        if (room_of(*child).contains(point - whole.origin()))
            collect_at(*child, point, out);
    }
    out.push_back(window.handle);
}

} // namespace

Record* ws_top_level_at(WsPoint point) {
    // The first match wins, so the result depends on the order of this list. Windows with no
    // display object, overlays and windows that are put away let the point through to the next
    // one.
    for (Record* window : ws_shared().top_levels) {
        if (window->displayed && window->displayed->role != WsDisplayRole::Overlay && !is_put_away(window) &&
            window->rect.contains(point))
            return window;
    }
    return nullptr;
}

std::vector<WsWindow> ws_windows_at(const Record* top_level, WsPoint point) {
    std::vector<WsWindow> found;
    if (top_level)
        collect_at(*top_level, point, found);
    return found;
}

// Takes the first candidate that isn't transparent, so the order made by collect_at decides:
// children before their parent.
WsHitWindow ws_hit_test(std::span<const WsWindow> candidates, WsPoint point) {
    for (const WsWindow window : candidates) {
        // Another thread may be busy, so its windows are taken to be solid.
        const auto part = static_cast<int32_t>(
            ws_is_own(window) ? ws_send(window, WM_NCHITTEST, 0, ws_pack(point)) : intptr_t{HTCLIENT});
        // The window is checked after the message, as its handler may have destroyed it. Such a
        // window is passed over and the next one is asked.
        if (part != HTTRANSPARENT && ws_is_window(window))
            return {window, part};
    }
    return {};
}

WsWindow ws_window_at(WsPoint point) {
    auto lock = ws_lock();
    const std::vector<WsWindow> candidates = ws_windows_at(ws_top_level_at(point), point);
    // The lock is given back before any window is asked, since ws_hit_test sends messages and
    // their handlers can run for long or call back in. Only handles are kept across this point, no
    // record pointers.
    lock.unlock();
    return ws_hit_test(candidates, point).window;
}

// --- Limits and the client area ----------------------------------------------------------------------------

WsRect ws_within_limits(const WsRect& rect) {
    // Places and lengths must fit in 16 bits, because WM_MOVE and WM_SIZE carry two of them in one
    // parameter.
    const auto place = [](int32_t value) {
        return std::clamp<int32_t>(value, INT16_MIN, INT16_MAX);
    };
    // The subtraction is done in 64 bits, as right minus left can overflow 32. Reversed edges give
    // 0: from 10 to 5 is -5, which becomes 0. The length comes from the edges as given, not from
    // the clamped place.
    const auto length = [](int64_t from, int64_t to) {
        return static_cast<int32_t>(std::clamp<int64_t>(to - from, 0, INT16_MAX));
    };
    return WsRect::at({place(rect.left), place(rect.top)},
                      {length(rect.left, rect.right), length(rect.top, rect.bottom)});
}

// Sends WM_GETMINMAXINFO, so the window's own code runs inside this call and has the last word on
// the limits.
WsMinMax ws_min_max(WsWindow window) {
    constexpr int32_t NARROWEST_CAPTION = 100;
    const uint32_t style = ws_style(window);
    const bool fills_screen = ws_with(window, &Record::covers_screen_when_maximized);
    const WsRect room = style & WS_CHILD ? ws_client_rect(ws_parent(window))
                        : fills_screen   ? WsRect::of(ws_screen_size()) // It covers the desktop's own bars.
                                         : ws_work_area(window);
    // The least size is that of a frame round nothing. Scroll bars are left out, so they don't
    // make it bigger.
    WsSize least = ws_frame_round({}, style & ~(WS_HSCROLL | WS_VSCROLL), 0).size();
    // WS_CAPTION consists of two bits, and one of them alone is just a border, so both have to be
    // there.
    if ((style & WS_CAPTION) == WS_CAPTION && style & WS_SYSMENU)
        least.width = NARROWEST_CAPTION;
    WsMinMax limits = {{}, room.size(), room.origin(), least, {INT16_MAX, INT16_MAX}};
    ws_send(window, WM_GETMINMAXINFO, 0, ws_address(&limits));
    // The answer is also kept in the record, where it can be read without asking the window again.
    ws_store(window, &Record::limits, limits);
    return limits;
}

// Gives the inside, counted from the window's corner, for a size that the window needn't have yet.
// An empty size or a minimised window is answered without a message.
WsRect ws_ask_frame(WsWindow window, WsSize size) {
    if (size.empty() || ws_with(window, &Record::size_state) == WsSizeState::Minimized)
        return size.empty() ? WsRect::of(size) : WsRect{};
    const WsPoint origin = ws_rect_in_parent(window).origin();
    // WM_NCCALCSIZE takes the window's rectangle in its parent's coordinates and replaces it with
    // what the frame leaves free. For a window of 200 by 100 at 50, 50, the answer 54, 80, 246,
    // 146 becomes 4, 30, 196, 96 once the origin is taken off.
    WsRect area = WsRect::at(origin, size);
    ws_send(window, WM_NCCALCSIZE, 0, ws_address(&area));
    area = ws_within_limits(area).moved(-origin);
    // The handler may answer anything, so the inside is forced into the window, and its far corner
    // can't come before its near one.
    const WsPoint first = {std::clamp(area.left, 0, size.width), std::clamp(area.top, 0, size.height)};
    return {first.x, first.y, std::clamp(area.right, first.x, size.width),
            std::clamp(area.bottom, first.y, size.height)};
}

// Sets inside and client together, so that the client area is always the inside less the edges.
void ws_fit_client(Record& window, const WsRect& inside) {
    WsRect edges = window.edges;
    // The edges are kept in reading direction. In a mirrored window the left one is drawn on the
    // right, so a copy is swapped and the record stays as it is.
    if (window.has_ex(WS_EX_LAYOUTRTL))
        std::swap(edges.left, edges.right);
    // Edges too thick for the inside leave an empty client area, not a reversed one. With an
    // inside from 0 to 10 and edges of 8 on both sides, it begins at 8, and its right side is
    // max(2, 8) = 8.
    const WsPoint first = {std::min(inside.left + edges.left, inside.right),
                           std::min(inside.top + edges.top, inside.bottom)};
    window.inside = inside;
    window.client = {first.x, first.y, std::max(inside.right - edges.right, first.x),
                     std::max(inside.bottom - edges.bottom, first.y)};
}

bool ws_set_edges(WsWindow window, const WsRect& thickness) {
    // Storing them moves nothing. The client area follows at the next ws_fit_client, which
    // ws_frame_changed brings about.
    return ws_store(window, &Record::edges, thickness);
}

WsRect ws_edges(WsWindow window) {
    return ws_with(window, &Record::edges);
}

WsRect ws_rect_with_edges(WsWindow window) {
    return WsRect::of(ws_with(window, &Record::inside).size());
}

void ws_send_move(WsWindow window) {
    // WM_MOVE tells where the client area begins in the parent, not where the window does, so the
    // two offsets are added.
    const WsPoint origin =
        ws_with(window, [](const Record& record) { return record.rect.origin() + record.client.origin(); });
    ws_send(window, WM_MOVE, 0, ws_pack(origin));
}

void ws_send_size(WsWindow window) {
    const WsSizeState state = ws_with(window, &Record::size_state);
    const uint32_t kind = state == WsSizeState::Minimized   ? SIZE_MINIMIZED
                          : state == WsSizeState::Maximized ? SIZE_MAXIMIZED
                                                            : SIZE_RESTORED;
    const WsSize size = ws_client_rect(window).size();
    ws_send(window, WM_SIZE, kind, ws_pack(size.width, size.height));
}

// --- Moving ------------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t STAYS = SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER;

// The rectangle that the request means, with the parts that are to stay filled in.
WsRect wanted_rect(const WsWindowPos& pos, const WsRect& present) {
    // Place and size are chosen separately. Only what the caller gave is limited; the present
    // rectangle is taken as it stands.
    const WsRect given = ws_within_limits(pos.rect);
    return WsRect::at((pos.flags & SWP_NOMOVE ? present : given).origin(),
                      (pos.flags & SWP_NOSIZE ? present : given).size());
}

WsSize bounded_size(WsWindow window, WsSize size) {
    // Limits hold only for a window in its normal state that has a caption or a sizing frame, and
    // only when its size is to change. Otherwise WM_GETMINMAXINFO isn't sent.
    const bool bounded = ws_with(window, [=](const Record& record) {
        return record.size_state == WsSizeState::Normal && record.rect.size() != size &&
               (record.has_caption() || record.has(WS_THICKFRAME));
    });
    if (!bounded)
        return size;
    const WsMinMax limits = ws_min_max(window);
    const auto between = [](int32_t value, int32_t least, int32_t most) {
        // The least size wins when the limits contradict each other: 300 with a most of 200 and a
        // least of 250 gives 250. The outer clamp is there because the limits come from the
        // window's handler.
        return std::clamp<int32_t>(std::max(std::min(value, most), least), 0, INT16_MAX);
    };
    return {between(size.width, limits.min_track_size.width, limits.max_track_size.width),
            between(size.height, limits.min_track_size.height, limits.max_track_size.height)};
}

// A snapshot of a window at the moment of construction. One has to be made before the record
// changes, as the old places can't be worked out afterwards.
struct Layout {
    WsRect whole; // Both are on the screen.
    WsRect client;
    bool visible;

    explicit Layout(const Record& window)
        : whole(ws_screen_rect(window)), client(ws_screen_client(window)), visible(window.has(WS_VISIBLE)) {}
};

// The part of the client area whose pixels are still good.
WsRect kept_area(const Record& window, const Layout& before, const Layout& now, uint32_t flags) {
    // A top-level window takes its pixels along when it moves, so the old client area is shifted
    // by the same way before comparing. A child is compared on the screen, so if its client area
    // moves, nothing is kept.
    const WsRect old_client =
        window.parent ? before.client : before.client.moved(now.whole.origin() - before.whole.origin());
    const uint32_t class_style = window.type->style;
    // Mirrored content hangs on the right edge, so a new width shifts all of it, just as if the
    // class had asked for a redraw.
    const bool width_counts = class_style & CS_HREDRAW || window.has_ex(WS_EX_LAYOUTRTL);
    if (!before.visible || flags & SWP_NOCOPYBITS || old_client.origin() != now.client.origin() ||
        (width_counts && old_client.width() != now.client.width()) ||
        (class_style & CS_VREDRAW && old_client.height() != now.client.height()))
        return {};
    // Growing from 200 by 100 to 250 by 80 keeps 200 by 80.
    return old_client.intersected(now.client);
}

// The flags must be those that apply has corrected: a cleared SWP_NOZORDER means here that the
// window was really restacked.
void redraw_after_change(Record& window, const Layout& before, uint32_t flags) {
    const Layout now(window);
    if (window.parent) {
        WsRegion uncovered = before.visible ? before.whole : WsRect{};
        // Normally the parent is redrawn only where the child has left. A transparent or restacked
        // child needs its new place redrawn as well, since what lies beneath or beside it shows
        // there.
        if (now.visible && (window.has_ex(WS_EX_TRANSPARENT) || !(flags & SWP_NOZORDER)))
            uncovered.unite(now.whole);
        else if (now.visible)
            uncovered.subtract(now.whole);
        uncovered.intersect(ws_screen_room(window));
        ws_make_invalid(*window.parent, uncovered, WS_REDRAW_ALL);
    } else if (before.visible && flags & SWP_NOSIZE && !(flags & SWP_FRAMECHANGED)) {
        return;
    }
    // The window itself is redrawn, frame included, except for the client pixels that are still
    // good.
    WsRegion fresh = now.whole;
    fresh.subtract(kept_area(window, before, now, flags));
    ws_make_invalid(window, fresh, WS_REDRAW_ALL);
}

// Carries the request out, and leaves in its flags what has really changed. False when nothing has.
bool apply(Record& window, WsWindowPos& pos, const std::optional<WsRect>& inside) {
    // Taken before the first write to the record, since redrawing and the visibility flags below
    // compare against it.
    const Layout before(window);
    const WsRect old_rect = std::exchange(window.rect, pos.rect);
    const WsRect old_client = window.client;
    // Without a new inside the client area stays as it is. It counts from the window's corner, so
    // it moves along by itself.
    if (inside)
        ws_fit_client(window, *inside);
    const bool restacked = !(pos.flags & SWP_NOZORDER) && ws_restack(window, pos.behind);
    // A minimised or maximised window leaves normal_rect alone, so restoring finds the old place.
    if (window.size_state == WsSizeState::Normal)
        window.normal_rect = window.rect;

    const auto note = [&](uint32_t flag, bool holds) {
        pos.flags = holds ? pos.flags | flag : pos.flags & ~flag;
    };
    note(SWP_NOMOVE, old_rect.origin() == window.rect.origin());
    note(SWP_NOSIZE, old_rect.size() == window.rect.size());
    note(SWP_NOZORDER, !restacked);
    note(SWP_NOCLIENTMOVE,
         old_rect.origin() + old_client.origin() == window.rect.origin() + window.client.origin());
    // A change of state counts as a new client size even when the numbers are equal.
    note(SWP_NOCLIENTSIZE, old_client.size() == window.client.size() && !(pos.flags & SWP_STATECHANGED));
    // Showing a visible window or hiding a hidden one is struck from the flags. At most one of the
    // two can remain, so the toggle of WS_VISIBLE below goes the right way.
    note(SWP_SHOWWINDOW, pos.flags & SWP_SHOWWINDOW && !before.visible);
    note(SWP_HIDEWINDOW, pos.flags & SWP_HIDEWINDOW && before.visible);
    if (pos.flags & (SWP_SHOWWINDOW | SWP_HIDEWINDOW))
        window.style ^= WS_VISIBLE;

    ws_tell_display(window);
    // The display has been told already, but without a real change there is neither a redraw nor a
    // WM_WINDOWPOSCHANGED.
    if ((pos.flags & STAYS) == STAYS && !(pos.flags & (SWP_SHOWWINDOW | SWP_HIDEWINDOW | SWP_FRAMECHANGED)))
        return false;
    // A top-level window's surface has no other source for its pixels, so it is always redrawn.
    if (!(pos.flags & SWP_NOREDRAW) || !window.parent)
        redraw_after_change(window, before, pos.flags);
    return true;
}

void activate_after_change(WsWindow window) {
    const uint32_t style = ws_style(window);
    // A child only gets a message. A top-level window that isn't visible is not activated at all.
    if (style & WS_CHILD)
        ws_send(window, WM_CHILDACTIVATE);
    else if (style & WS_VISIBLE) {
        const WsWindow present = ws_kept_in(window);
        ws_activate(present ? present : window, WsActivation::Asked);
    }
}

} // namespace

bool ws_set_window_pos(WsWindow window, WsWindow behind, const WsRect& rect, uint32_t flags) {
    WsWindowPos pos = {window, behind, rect, flags};
    // Filled in before the message, so the handler sees the true place and size even where the
    // caller passed an empty rectangle.
    pos.rect = wanted_rect(pos, ws_rect_in_parent(window));
    if (!(flags & SWP_NOSENDCHANGING))
        ws_send(window, WM_WINDOWPOSCHANGING, 0, ws_address(&pos));
    // The handler of WM_WINDOWPOSCHANGING may have destroyed the window.
    if (!ws_is_window(window))
        return false;

    // The handler may also have moved the window or changed the request and its flags, so
    // everything is worked out again from the present state.
    const WsRect present = ws_rect_in_parent(window);
    pos.rect = wanted_rect(pos, present);
    // The size has to be final before the frame is asked about it below.
    pos.rect = WsRect::at(pos.rect.origin(), bounded_size(window, pos.rect.size()));
    if (pos.flags & SWP_SHOWWINDOW && !(ws_style(window) & WS_CHILD)) {
        ws_open_display();
        if (ws_style(window) & WS_THICKFRAME)
            ws_min_max(window); // The desktop is told the limits.
    }
    std::optional<WsRect> inside;
    // A plain move doesn't ask the frame, and the empty optional tells apply to keep the client
    // area.
    if (pos.flags & SWP_FRAMECHANGED || pos.rect.size() != ws_rect_in_parent(window).size())
        inside = ws_ask_frame(window, pos.rect.size());

    const bool changed = ws_with(window, [&](Record& record) { return apply(record, pos, inside); });
    // From here on the flags say what has happened, not what was asked for: a window that was
    // hidden already isn't withdrawn again.
    if (pos.flags & SWP_HIDEWINDOW)
        ws_withdraw(window);
    else if (!(pos.flags & SWP_NOACTIVATE))
        activate_after_change(window);
    // Sent after activation, with the corrected flags, from which the receiver can tell whether
    // its client area has moved or changed size.
    if (changed)
        ws_send(window, WM_WINDOWPOSCHANGED, 0, ws_address(&pos));
    if (changed && !(pos.flags & SWP_NOCLIENTMOVE))
        ws_move_caret_with(window);
    return true;
}

bool ws_move_window(WsWindow window, const WsRect& rect, bool redraw) {
    return ws_set_window_pos(window, 0, rect, SWP_NOZORDER | SWP_NOACTIVATE | (redraw ? 0 : SWP_NOREDRAW));
}

bool ws_bring_to_top(WsWindow window) {
    // The empty rectangle is never used, because both place and size stay. SWP_NOACTIVATE is
    // missing, so the window is also activated.
    return ws_set_window_pos(window, WS_TO_TOP, {}, SWP_NOMOVE | SWP_NOSIZE);
}

bool ws_frame_changed(WsWindow window) {
    // SWP_FRAMECHANGED makes the frame be asked again although the size is the same.
    return ws_set_window_pos(window, 0, {}, STAYS | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

bool ws_center_window(WsWindow window) {
    if (!ws_is_window(window))
        return false;
    if (ws_with(window, &Record::size_state) == WsSizeState::Maximized)
        return true; // It fills its room, or what the desktop has given it.
    const WsWindow owner = ws_owner(window);
    // A child is centred in its parent's client area, in the same coordinates as its rectangle. A
    // top-level window goes to the work area of its owner if that is visible, else to its own.
    const WsRect room = ws_style(window) & WS_CHILD ? ws_client_rect(ws_parent(window))
                                                    : ws_work_area(ws_is_visible(owner) ? owner : window);
    return ws_move_window(window, room.centered(ws_rect_in_parent(window).size()).moved_into(room));
}
