// Update regions, the order of painting, and the DCs of windows. Regions here are on the screen, unless a
// record keeps them.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"

namespace {

using Record = WsWindowRecord;

// Whether anything that the window draws can be seen.
bool is_drawable(const Record& window) {
    // Each window up to the root must be visible and have redrawing on. The root must also have a
    // surface and not be minimized.
    if (!window.has(WS_VISIBLE) || !window.redraw)
        return false;
    if (!window.parent)
        return window.surface && window.size_state != WsSizeState::Minimized;
    return is_drawable(*window.parent);
}

std::span<Record* const> siblings_above(const Record& window) {
    const std::vector<Record*>& all = ws_siblings(window);
    // The list runs from top to bottom, so what stands before the window lies above it. The span
    // is good only while the list stays unchanged.
    return {all.begin(), std::ranges::find(all, &window)};
}

// --- What is visible ---------------------------------------------------------------------------------------

enum class Clip { ByStyle, Strictly }; // The second leaves out every other window, whatever the styles say.

void cut_out(WsRegion& region, std::span<Record* const> windows, Clip clip) {
    // Taken once, before anything is cut. It spares the subtraction for windows that can't meet
    // the region.
    const WsRect bounds = region.bounds();
    for (const Record* window : windows) {
        if (!window->has(WS_VISIBLE) || (clip == Clip::ByStyle && window->has_ex(WS_EX_TRANSPARENT)))
            continue;
        if (const WsRect rect = ws_screen_rect(*window); rect.intersects(bounds))
            region.subtract(rect.intersected(ws_screen_room(*window)));
    }
}

WsRegion visible_part(const Record& window, WsRegion region, Clip clip = Clip::ByStyle) {
    if (!is_drawable(window))
        return {};
    if (clip == Clip::Strictly || window.has(WS_CLIPCHILDREN))
        cut_out(region, window.children, clip);
    // Climbs to the root, cutting each level to its room and taking out the siblings above. The
    // root's own siblings aren't considered, since each top-level window draws on a surface of its
    // own.
    for (const Record* each = &window; each->parent; each = each->parent) {
        region.intersect(ws_screen_room(*each));
        if (clip == Clip::Strictly || each->has(WS_CLIPSIBLINGS))
            cut_out(region, siblings_above(*each), clip);
    }
    return region;
}

WsDcTarget dc_target(Record& window, WsPoint origin, const WsRegion& area) {
    const Record& top = ws_root(window);
    // Surfaces start at the corner of their top-level window. With that at (100, 50), a client
    // area at (130, 90) on the screen has its origin at (30, 40).
    const WsPoint corner = top.rect.origin();
    return {ws_is_seen() ? top.surface : nullptr, origin - corner, visible_part(window, area).moved(-corner),
            window.handle};
}

WsDcTarget invalid_target(Record& window) {
    // The record keeps its invalid region relative to the client area, so it is moved to the
    // screen first.
    const WsRect client = ws_screen_client(window);
    return dc_target(window, client.origin(), window.invalid.moved(client.origin()).intersected(client));
}

WsOwned whole_dc(WsWindow window, WsRect (*area_of)(const Record&)) {
    return WsOwned(ws_create_dc(ws_with(window, [=](Record& record) {
        const WsRect area = area_of(record);
        return dc_target(record, area.origin(), area);
    })));
}

// --- Making invalid ----------------------------------------------------------------------------------------

bool reaches_children(const Record& window, uint32_t flags) {
    // RDW_ALLCHILDREN wins over the rest. Otherwise a parent that clips its children doesn't paint
    // over them, and they needn't be painted again.
    return flags & RDW_ALLCHILDREN || (!(flags & RDW_NOCHILDREN) && !window.has(WS_CLIPCHILDREN));
}

void wake_painter(const Record& window) {
    // Wakes the thread only when the flag changes from false to true; `ws_needs_paint` clears it
    // again.
    if (!std::exchange(window.queue->may_need_paint, true))
        window.queue->news.set();
}

// Gives what will be painted over. That is more than the area when it meets a frame, which is painted whole.
WsRegion invalidate_down(Record& window, const WsRegion& area, uint32_t flags) {
    const WsRect whole = ws_screen_rect(window);
    if (!window.has(WS_VISIBLE) || !window.redraw || !area.intersects(whole))
        return {};
    const WsRect client = window.client.moved(whole.origin());
    const WsRect with_edges = window.inside.moved(whole.origin());
    WsRegion inside = area.intersected(client);
    if (!inside.empty()) {
        window.invalid.unite(inside.moved(-client.origin()));
        // Once due, erasing stays due, even if a later call comes without the flag.
        window.erase_due |= (flags & RDW_ERASE) != 0;
        wake_painter(window);
    }
    WsRegion touched;
    WsRegion edges;
    // True when the area reaches beyond the client area. The frame can't be painted in part, so
    // all of it then counts as touched.
    if (flags & RDW_FRAME && area.intersected(whole) != inside) {
        window.frame_invalid = true;
        wake_painter(window);
        touched = whole;
        touched.subtract(client);
        // The part of the frame that lies within `window.inside`, which is what children on the
        // frame can be painted over by.
        if (with_edges != client)
            edges = touched.intersected(with_edges);
    }
    // From the bottom up, so that what a lower child paints over can be passed on to those above
    // it.
    for (auto each = window.children.rbegin(); each != window.children.rend(); ++each) {
        if (inside.empty() && edges.empty())
            break;
        Record& child = **each;
        // A transparent child is reached even if the parent clips its children, because such a
        // child isn't cut out of the parent's painting.
        const bool painted_over = child.has_ex(WS_EX_TRANSPARENT) && !(flags & RDW_NOCHILDREN);
        if (!painted_over && !reaches_children(window, flags))
            continue;
        const bool on_frame = child.has_ex(WS_EX_ON_FRAME);
        if (on_frame)
            edges.unite(inside);
        const WsRegion covered = invalidate_down(child, on_frame ? edges : inside, WS_REDRAW_ALL);
        // A child whose whole frame is due, and which doesn't clip its siblings, may paint outside
        // the given area. What it covers is added for the siblings still to come.
        if (covered.empty() || child.has(WS_CLIPSIBLINGS) || !child.frame_invalid)
            continue;
        inside.unite(covered.intersected(client));
        if (on_frame)
            edges.unite(covered.intersected(with_edges));
    }
    touched.unite(inside);
    touched.unite(edges);
    return touched;
}

void validate_down(Record& window, const WsRegion& area, uint32_t flags) {
    window.invalid.subtract(area.moved(-ws_screen_client(window).origin()));
    // With nothing left to paint there is nothing left to erase.
    window.erase_due &= !window.invalid.empty();
    if (flags & RDW_ALLCHILDREN) {
        for (Record* child : window.children)
            validate_down(*child, area, flags);
    }
}

void make_frame_invalid(Record& window) {
    WsRegion frame = ws_screen_rect(window);
    frame.subtract(ws_screen_client(window));
    ws_make_invalid(window, frame, RDW_FRAME);
}

// --- What is due -------------------------------------------------------------------------------------------

// Visits the windows that wait to be painted, in the order of painting, until `visit` gives true.
bool visit_due(Record& window, const auto& visit) {
    if (!window.has(WS_VISIBLE) || !window.redraw)
        return false;
    // The window comes before its children, and these from the bottom up, so that each is painted
    // over what lies beneath it.
    if ((window.frame_invalid || !window.invalid.empty()) && visit(window))
        return true;
    return std::any_of(window.children.rbegin(), window.children.rend(),
                       [&](Record* child) { return visit_due(*child, visit); });
}

// The caller holds the lock. With `only` the search passes over other windows but still descends
// into them.
Record* first_due(const WsQueue& queue, WsWindow only = 0) {
    Record* found = nullptr;
    const auto take = [&](Record& window) {
        if (window.queue == &queue && (!only || window.handle == only))
            found = &window;
        return found != nullptr;
    };
    for (Record* top : ws_shared().top_levels) {
        if (is_drawable(*top) && visit_due(*top, take))
            break;
    }
    return found;
}

bool has_invalid_client(WsWindow window) {
    return ws_with(window, [](const Record& record) { return !record.invalid.empty(); });
}

// What lies above may have been painted ahead of its turn. It is made invalid again before anything is
// painted over it, here and in `WsPaint`.
void paint_frame_if_due(WsWindow window) {
    const bool due = ws_with(window, [](Record& record) {
        if (record.frame_invalid)
            make_frame_invalid(record);
        // Cleared last, because `make_frame_invalid` sets the flag again. The message follows
        // outside, as its procedure may change the record.
        return std::exchange(record.frame_invalid, false);
    });
    if (due)
        ws_send(window, WM_NCPAINT, 1);
}

// --- Scrolling ---------------------------------------------------------------------------------------------

void scroll_pixels(Record& window, const WsRect& area, WsPoint by) {
    if (!is_drawable(window))
        return;
    const WsRect client = ws_screen_client(window);
    const WsRect scrolled = ws_within_limits(area).moved(client.origin()).intersected(client);
    // The strict clip leaves out the pixels of every other window, even a transparent one, so that
    // they aren't dragged along.
    const WsRegion visible = visible_part(window, scrolled, Clip::Strictly);
    // Pixels worth moving are visible, not invalid, and land on a visible place. When a fully
    // visible area 100 high scrolls by -10, rows 0 to 89 are good and the last 10 are uncovered.
    WsRegion good = visible;
    good.subtract(window.invalid.moved(client.origin()));
    good = good.moved(by).intersected(visible);

    const Record& top = ws_root(window);
    const WsRegion targets = good.moved(-top.rect.origin());
    {
        const WsPixelLock pixels;
        // If the surface can't scroll, nothing counts as good and the whole area is painted anew.
        if (!top.surface->scroll(targets, by))
            good.clear();
    }

    WsRegion uncovered = scrolled;
    uncovered.subtract(good);
    ws_make_invalid(window, uncovered, RDW_ERASE | RDW_ALLCHILDREN);
}

} // namespace

// --- The update region -------------------------------------------------------------------------------------

void ws_make_invalid(Record& window, const WsRegion& area, uint32_t flags) {
    if (!is_drawable(window))
        return;
    WsRegion touched = invalidate_down(window, area, flags);

    // What lies above and isn't clipped away will be painted over, and so must be painted again.
    for (const Record* each = &window; each->parent && !touched.empty(); each = each->parent) {
        touched.intersect(ws_screen_room(*each));
        const auto above = siblings_above(*each);
        for (auto sibling = above.rbegin(); sibling != above.rend(); ++sibling) {
            // A sibling that is clipped away isn't painted over, unless it is transparent and so
            // was never cut out.
            if (each->has(WS_CLIPSIBLINGS) && !(*sibling)->has_ex(WS_EX_TRANSPARENT))
                continue;
            if (const WsRegion more = invalidate_down(**sibling, touched, WS_REDRAW_ALL); !more.empty())
                touched.unite(more);
        }
    }
}

void ws_expose(Record& window) {
    const WsRect whole = ws_screen_rect(window);
    // A child uncovers its parent, so the parent is marked. A top-level window has none and is
    // marked itself.
    if (window.parent)
        ws_make_invalid(*window.parent, whole.intersected(ws_screen_room(window)), WS_REDRAW_ALL);
    else
        ws_make_invalid(window, whole, WS_REDRAW_ALL);
}

bool ws_redraw_window(WsWindow window, uint32_t flags) {
    return ws_redraw_window(window, WsRect{INT16_MIN, INT16_MIN, INT16_MAX, INT16_MAX}, flags);
}

bool ws_redraw_window(WsWindow window, const WsRegion& region, uint32_t flags) {
    const bool found = ws_with(window, [&](Record& record) {
        const WsPoint origin = ws_screen_client(record).origin();
        // The region is cut to 16-bit coordinates before the origin is added, which keeps the sums
        // from overflowing.
        const WsRegion area =
            region.intersected(WsRect{INT16_MIN, INT16_MIN, INT16_MAX, INT16_MAX}).moved(origin);
        // Invalidating wins when both flags are given.
        if (flags & RDW_INVALIDATE)
            ws_make_invalid(record, area, flags);
        else if (flags & RDW_VALIDATE)
            validate_down(record, area, flags);
        return true;
    });
    // Updating sends messages, so it waits until the record is no longer in use.
    return found && (!(flags & RDW_UPDATENOW) || ws_update_window(window));
}

bool ws_invalidate(WsWindow window, WsErase erase) {
    return ws_invalidate(window, ws_client_rect(window), erase);
}

bool ws_invalidate(WsWindow window, const WsRegion& region, WsErase erase) {
    return ws_redraw_window(window, region, RDW_INVALIDATE | (erase == WsErase::Yes ? RDW_ERASE : 0));
}

bool ws_invalidate_frame(WsWindow window) {
    return ws_with(window, [](Record& record) {
        make_frame_invalid(record);
        return true;
    });
}

WsRect ws_update_rect(WsWindow window) {
    return ws_with(window, [](const Record& record) {
        return record.invalid.bounds().intersected(WsRect::of(record.client.size()));
    });
}

bool ws_update_window(WsWindow window) {
    // The handles are gathered first and the messages sent afterwards, since a procedure may
    // destroy or validate windows later in the list.
    std::vector<WsWindow> due;
    const bool found = ws_with(window, [&](Record& record) {
        const auto note = [&](const Record& each) {
            due.push_back(each.handle);
            return false;
        };
        if (is_drawable(record))
            visit_due(record, note);
        return true;
    });
    for (const WsWindow each : due) {
        if (!ws_is_own(each))
            continue; // Its own thread has been woken for it.
        ws_prepare_paint(each);
        // A window of which only the frame was due has been dealt with above and gets no WM_PAINT.
        if (has_invalid_client(each))
            ws_send(each, WM_PAINT);
    }
    ws_flush();
    return found;
}

void ws_set_redraw(WsWindow window, bool on) {
    ws_with(window, [=](Record& record) {
        // Only the change from off to on exposes the window. The flag is set before that, as a
        // window with redrawing off can't be made invalid.
        if (!std::exchange(record.redraw, on) && on)
            ws_expose(record);
    });
}

bool ws_redraw_is_on(WsWindow window) {
    return ws_with(window, &Record::redraw);
}

bool ws_scroll_area(WsWindow window, const WsRect& area, WsPoint by) {
    return ws_with(window, [&](Record& record) {
        scroll_pixels(record, area, ws_within_limits(WsRect{by.x, by.y, by.x, by.y}).origin());
        return true;
    });
}

bool ws_scroll_window(WsWindow window, WsPoint by) {
    if (!ws_scroll_area(window, ws_client_rect(window), by))
        return false;
    // In a window laid out from right to left, x counts the other way: scrolling by 5 moves the
    // children by -5.
    const WsPoint step = {ws_ex_style(window) & WS_EX_LAYOUTRTL ? -by.x : by.x, by.y};
    for (const WsWindow child : ws_children(window)) {
        // Children on the frame don't scroll with the client area.
        if (!(ws_ex_style(child) & WS_EX_ON_FRAME))
            ws_set_window_pos(child, 0, ws_rect_in_parent(child).moved(step),
                              SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOSENDCHANGING);
    }
    return true;
}

// --- From the queue ----------------------------------------------------------------------------------------

bool ws_needs_paint(WsQueue& queue) {
    // Once nothing is due the flag is cleared, and later calls skip the search until
    // `wake_painter` sets it.
    return queue.may_need_paint = queue.may_need_paint && first_due(queue);
}

bool ws_find_paint(WsQueue& queue, const WsFilter& filter, WsMessage* out) {
    if (!ws_passes(filter, filter.window, WM_PAINT))
        return false;
    for (;;) {
        auto lock = ws_lock();
        const Record* due = queue.may_need_paint ? first_due(queue, filter.window) : nullptr;
        if (!due)
            return false;
        const WsWindow window = due->handle;
        // The region isn't cleared here, so WM_PAINT comes again until the window is validated or
        // painted through `WsPaint`.
        if (!due->invalid.empty()) {
            *out = {window, WM_PAINT, 0, 0, ws_tick_ms(), ws_shared().pointer};
            return true;
        }
        lock.unlock();
        // A window of which only the frame is due is painted at once, without a message to
        // retrieve. Then the search starts afresh, as that may have changed the windows.
        paint_frame_if_due(window);
    }
}

void ws_prepare_paint(WsWindow window) {
    paint_frame_if_due(window);
    // The flag is taken before the message is sent, so a nested call doesn't erase a second time.
    if (!ws_with(window, [](Record& record) { return std::exchange(record.erase_due, false); }))
        return;
    const WsOwned dc(ws_create_dc(ws_with(window, invalid_target)));
    ws_send(window, WM_ERASEBKGND, dc.get());
}

// --- Device contexts ---------------------------------------------------------------------------------------

WsPaint::WsPaint(WsWindow window) {
    ws_prepare_paint(window);
    dc_.reset(ws_create_dc(ws_with(window, [this](Record& record) {
        // Marks what lies above once more, since it may have been painted after the region became
        // invalid.
        ws_make_invalid(record, record.invalid.moved(ws_screen_client(record).origin()), 0);
        // The target and rectangle are worked out from the invalid region, so both must come
        // before it is cleared. Whatever becomes invalid during painting then counts as new.
        WsDcTarget target = invalid_target(record);
        rect_ = record.invalid.bounds().intersected(WsRect::of(record.client.size()));
        record.invalid.clear();
        record.erase_due = false;
        return target;
    })));
}

WsOwned ws_client_dc(WsWindow window) {
    return whole_dc(window, ws_screen_client);
}

WsOwned ws_window_dc(WsWindow window) {
    return whole_dc(window, ws_screen_rect);
}
