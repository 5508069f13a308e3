// How groups get into bar windows and out of them, and how a window makes room for its bars.
#include "host/descriptors/fnactobj.h"
#include "host/events/fnstore.h"
#include "host/toolbars/fntool.h"
#include "numbers/fields.h"
#include "ws/ws_edges.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// Controls that aren't placed, as in a vertical bar, stay hidden even when the group is shown.
void show_controls(const fn_toolgroup& group, bool show) {
    for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group.items))
        ws_show_window(item->control, show && item->is_on_bar() && item->placed ? SW_SHOWNA : SW_HIDE);
}

void raise(WsWindow window) {
    ws_set_window_pos(window, WS_TO_TOP, {}, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
}

WsRect frame_area(const fn_toolbar& record) {
    WsRect area = ws_rect_with_edges(record.frame);
    area.bottom -= record.bottom_reserve;
    return area;
}

// --- Coming ------------------------------------------------------------------------------------------------

// Docked bars lie above the frame's controls and below the floating ones.
WsWindow new_side_window(fn_toolbar& record) {
    // Without a frame the client itself serves as the bar, which is why detach must not destroy
    // it.
    if (!record.frame)
        return record.client;
    const WsWindow bar = ws_create_window({.class_name = FN_FIXED_BAR_CLASS,
                                           .parameter = &record,
                                           .style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS,
                                           .ex_style = WS_EX_ON_FRAME,
                                           .rect = {0, 0, 1, 1},
                                           .parent = record.frame});
    raise(bar);
    // Raising the new bar has put it above the floating groups too, so each of them is raised
    // again.
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups)) {
        if (group->floats())
            FN_ToolGroupRaise(*group);
    }
    return bar;
}

// A group that would begin beyond the frame gets a row of its own: the first free one at the left and the
// right, a new last one at the top and the bottom.
void find_room(const fn_toolbar& record, fn_toolgroupinfo& place, WsWindow bar) {
    const bool vertical = FN_IsVertical(place.side);
    const FN_TOOLGROUPLIST others = FN_ToolBarGroupsIn(record, bar);
    // The start moves past each group that covers it: with groups at 0 to 100 and 100 to 180, an
    // offset of 50 leads to 100 and then to 180. It is only a trial; the stored offset changes
    // just when the group needs a row of its own, and the layout does the pushing.
    int32_t start = place.offset;
    for (const FN_TOOLGROUPREF& other : others) {
        const auto [begin, end] = FN_ToolGroupExtent(record, *other);
        if (other->place->row == place.row && begin <= start && start < end)
            start = end;
    }
    if (start < (vertical ? frame_area(record).bottom : frame_area(record).right))
        return;
    place.offset = 0;
    place.row = 0;
    for (const FN_TOOLGROUPREF& other : others) {
        // With rows 0, 1 and 3 in use, a vertical bar gives row 2 and a horizontal one row 4. The
        // first relies on the groups coming in ascending order of rows.
        if (vertical ? other->place->row == place.row : other->place->row >= place.row)
            place.row = other->place->row + 1;
    }
}

// The stored rectangle stays outside, for a frame that is larger again.
void bring_into_frame(const fn_toolbar& record, fn_toolgroup& group) {
    const WsRect area = frame_area(record);
    const WsRect rect = group.place->float_rect;
    // The left and top limits are applied last, so a window larger than the frame keeps its upper
    // left corner in view. In an area from 0 to 800, a window 300 wide at 700 moves to 500, and
    // one 900 wide to 0.
    const WsPoint inside = {std::max(std::min(rect.left, area.right - rect.width()), area.left),
                            std::max(std::min(rect.top, area.bottom - rect.height()), area.top)};
    if (inside == rect.origin())
        return;
    // The flag is up just for this move, so later moves of the window are treated as usual.
    group.keeps_float_rect = true;
    ws_move_window(group.window, WsRect::at(inside, rect.size()));
    group.keeps_float_rect = false;
}

void attach(fn_toolbar& record, const FN_TOOLGROUPREF& group) {
    // An inactive group gets no window, and one that already has a window keeps it, so a second
    // call does nothing.
    if (!group->active || group->window)
        return;
    // Positions are checked only against a frame that is on the screen, since a hidden or
    // minimised one needn't have the size it will be shown with.
    const bool frame_is_shown = ws_is_visible(record.frame) && !ws_is_minimized(record.frame);
    if (group->floats()) {
        FN_ToolBarFloatCreate(record, group);
        if (frame_is_shown)
            bring_into_frame(record, *group);
    } else {
        const WsWindow existing = FN_ToolBarSideWindow(record, group->side());
        const WsWindow bar = existing ? existing : new_side_window(record);
        // This comes before the group gets its window, so that it isn't among the others and can't
        // be pushed out of its own place.
        if (frame_is_shown)
            find_room(record, *group->place, bar);
        group->window = bar;
    }
    FN_ToolGroupChanged(*group);
}

// --- Going -------------------------------------------------------------------------------------------------

// The result is the window that the group had. An open drop-down closes after the running script, since that
// moves the focus.
WsWindow leave_window(fn_toolbar& record, fn_toolgroup& group) {
    FN_ToolBarForgetHotItem(record);
    if (record.dropdown)
        ws_post(record.dropdown, WM_CLOSE);
    // From here on the group no longer counts among those of the bar. The callers rely on that
    // when they look for groups that remain.
    const WsWindow bar = std::exchange(group.window, 0);
    show_controls(group, false);
    ws_invalidate(bar);
    return bar;
}

void detach(fn_toolbar& record, fn_toolgroup& group) {
    const WsWindow bar = leave_window(record, group);
    // This removes the tips of all groups in the bar; those that stay get theirs back with the
    // next layout. The window goes with its last group.
    FN_ToolBarDeleteTools(record, bar);
    if (bar != record.client && FN_ToolBarGroupsIn(record, bar).empty())
        ws_destroy_window(bar);
}

// The incoming group takes over the window as it is, so no bar is destroyed and created again in
// between.
void swap(fn_toolbar& record, fn_toolgroup& incoming, fn_toolgroup& outgoing) {
    incoming.window = leave_window(record, outgoing);
    FN_ToolGroupChanged(incoming);
    if (!incoming.items.empty())
        FN_ToolBarSizeFloat(record, incoming.id);
}

// --- Room --------------------------------------------------------------------------------------------------

WsSize size_of_rows(const WsRect& thickness) {
    return {thickness.left + thickness.right, thickness.top + thickness.bottom};
}

// It counts each bar at the right and the bottom as a row.
WsSize size_of_bars(const fn_toolbar& record) {
    // Left and top are counted in distinct rows. Two groups side by side in one bottom row count
    // as two here, but as one in FN_ToolBarBorderSpace.
    WsRect thickness = FN_ToolBarBorderSpace(record);
    const auto count = [&](FN_TOOLSIDE side) {
        return static_cast<int32_t>(FN_ToolBarGroupsIn(record, FN_ToolBarSideWindow(record, side)).size());
    };
    thickness.right = count(FN_TOOLSIDE::Right) * record.metrics.bar_width;
    thickness.bottom = count(FN_TOOLSIDE::Bottom) * record.metrics.bar_height;
    return size_of_rows(thickness);
}

// A window that is minimised or maximised has its new size when it is restored.
void grow(WsWindow window, WsSize from, WsSize to) {
    // Only the difference is added, so a size that the window was given in the meantime is kept.
    // Going from a height of 28 to 56 moves the bottom edge by 28.
    WsRect rect = ws_normal_rect(window);
    rect.right += to.width - from.width;
    rect.bottom += to.height - from.height;
    ws_set_normal_rect(window, rect);
}

// Bars works out the growth afresh from the groups that are there now. Place adds the change in
// rows to the earlier growth, so moving a group from a shared row to a second one adds one row.
enum class Change { Bars, Place };

void make_room(fn_toolbar& record, Change change) {
    if (!FN_ToolBarLiesOnEdges(record) || record.closing)
        return;
    const WsRect needed = FN_ToolBarBorderSpace(record);
    const WsSize rows = size_of_rows(needed);
    // The old edges are the only record of the rows before, so they must be read before
    // ws_set_edges replaces them.
    const WsSize rows_before = size_of_rows(ws_edges(record.frame));
    const WsSize before = record.growth;
    const WsSize growth = change == Change::Bars ? size_of_bars(record)
                                                 : WsSize{before.width + rows.width - rows_before.width,
                                                          before.height + rows.height - rows_before.height};
    if (needed == ws_edges(record.frame) && growth == before)
        return FN_ToolBarSize(record, FN_TOOLLAYOUT_PENDING);

    // The growth is recorded even if the window keeps its size, so the next change is measured
    // from the right starting point.
    record.growth = growth;
    ws_set_edges(record.frame, needed);
    if (!record.has(FN_TOOLBAR_KEEPS_SIZE))
        grow(record.frame, before, growth);
    // New edges take effect only once the window has worked out its frame again, and the layout at
    // the end depends on that.
    ws_frame_changed(record.frame);
    // While the client area keeps its size, the window doesn't hear of its own.
    if (const FN_CTLREF window = FN_ActObjFromHwnd(record.frame))
        FN_CtlStoreSize(*window, fields::window::width);
    FN_ToolBarSize(record, {.repaint = true});
}

// The group has been given another place, and has no window.
void finish_move(fn_toolbar& record, const FN_TOOLGROUPREF& group, bool was_shown) {
    // The rectangle belongs to the old place. Left in, it would count as the group's extent in the
    // new bar.
    group->place->dock_rect = {};
    if (was_shown)
        attach(record, group);
    FN_ToolBarInvalidate(record);
    FN_ToolBarShiftChildren(record);
    FN_ToolGroupNotifyMoved(record, *group);
    FN_ToolBarFireResize(record);
}

} // namespace

void FN_ToolGroupPlace(fn_toolbar& record, const FN_TOOLGROUPREF& incoming, const FN_TOOLGROUPREF& outgoing) {
    // Both answers are needed after the change as well, when the windows no longer tell what
    // happened. Null groups are allowed on either side.
    const bool comes = incoming && incoming->active && !incoming->window;
    const bool goes = outgoing && outgoing->window;
    if (comes && goes)
        swap(record, *incoming, *outgoing);
    else if (comes)
        attach(record, incoming);
    else if (goes)
        detach(record, *outgoing);
    if (comes || goes)
        FN_ToolBarInvalidate(record);
}

void FN_ToolGroupToggle(fn_toolbar& record, const FN_TOOLGROUPREF& group, FN_TOOLTELL tell) {
    // The wish is stored even for an inactive group, which then has no window to show or hide and
    // sends no notice.
    const bool visible = group->place->visible = !group->place->visible;
    if (group->active) {
        // A group that is hidden has lost its window by the time of the notice, so the handle is
        // kept for it.
        const WsWindow before = group->window;
        FN_ToolGroupPlace(record, visible ? group : nullptr, visible ? nullptr : group);
        FN_ToolBarBuildFromMenu(record);
        if (tell.change)
            FN_ToolBarNotify(record, visible ? FN_TOOLCODE::Shown : FN_TOOLCODE::Hidden, group->id,
                             visible ? group->window : before);
    }
    if (tell.resize && !group->floats())
        FN_ToolBarFireResize(record);
}

void FN_ToolGroupDock(fn_toolbar& record, const FN_TOOLGROUPREF& group, FN_TOOLSIDE side, int32_t row,
                      int32_t offset) {
    // This must be read before detach, which clears the window. A group that wasn't shown gets its
    // new place without appearing.
    const bool was_shown = group->window;
    detach(record, *group);
    group->place->side = side;
    group->place->row = row;
    group->place->offset = offset;
    finish_move(record, group, was_shown);
}

void FN_ToolBarFloatAttach(fn_toolbar& record, const FN_TOOLGROUPREF& group) {
    detach(record, *group);
    // The side is changed only after the group has left its old bar, and the old one is kept in
    // last_side.
    group->place->last_side = std::exchange(group->place->side, FN_TOOLSIDE::Floating);
    finish_move(record, group, true);
}

void FN_ToolGroupRaise(const fn_toolgroup& group) {
    // The window goes first and the controls after it, or it would cover those that are its
    // siblings.
    raise(group.window);
    for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group.items))
        raise(item->control);
}

void FN_ToolBarShowAll(fn_toolbar& record, bool show) {
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups)) {
        if (group->window) {
            // Hiding doesn't detach: the groups keep their windows, and with them their rows in
            // FN_ToolBarBorderSpace.
            ws_show_window(group->window, show ? SW_SHOWNA : SW_HIDE);
            show_controls(*group, show);
        }
    }
    if (show)
        FN_ToolBarSize(record, {.repaint = true});
}

void FN_ToolBarBuildFromMenu(fn_toolbar& record) {
    // Groups have come or gone, so the growth is counted anew.
    make_room(record, Change::Bars);
}

void FN_ToolBarShiftChildren(fn_toolbar& record) {
    // A group has only changed its place, so the earlier growth is adjusted.
    make_room(record, Change::Place);
}
