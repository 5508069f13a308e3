// Where the docked bars go in their frame, their groups in a bar, and the items in a group.
#include "host/descriptors/fnactobj.h"
#include "host/toolbars/fntool.h"
#include "numbers/classes.h"
#include "uis/uis_dock.h"
#include "ws/ws_edges.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <set>

namespace {

using enum FN_TOOLSIDE;

// The leads are measured from a group's offset and the tail follows its last item, so even a group
// with one button is wider than that button.
constexpr int32_t BORDER = FN_TOOLMETRICS::BORDER;
constexpr int32_t LEAD_ACROSS = BORDER + 9; // before the first item, for the grip
constexpr int32_t LEAD_DOWN = BORDER + 11;
constexpr int32_t TAIL = 3;
constexpr int32_t CONTROL_GAP = 6;
constexpr int32_t STRETCHED_HEIGHT = 22;
constexpr int32_t BOTTOM_EDGE = 2; // The bar at a frame's bottom is higher by this.

// --- One bar -----------------------------------------------------------------------------------------------

// It lays out one group. Places count along the row from its beginning, which may be at the right.
class GroupLayout {
public:
    // The row is a position among the rows in use, not the stored row number. With a bar_height of
    // 28 and no y_offset, row 2 of a horizontal bar has its edge at 56 + BORDER. Only horizontal
    // bars are mirrored.
    GroupLayout(const fn_toolbar& owner, fn_toolgroup& laid, int32_t row, int32_t y_offset)
        : record(owner), metrics(owner.metrics), group(laid), bar(laid.window),
          vertical(FN_IsVertical(laid.side())), mirrored(!vertical && FN_ToolBarIsRightToLeft(owner)),
          edge(vertical ? row * metrics.bar_width : row * metrics.bar_height + BORDER + y_offset) {}

    // The result is where the group ends. One that shows nothing takes no room.
    std::optional<int32_t> run() {
        const int32_t begin = group.place->offset;
        cursor = begin + (vertical ? LEAD_DOWN : LEAD_ACROSS + metrics.labels);
        bool shows_any = false;
        // Items that aren't on the bar go through place() as well, since that is where their
        // rectangles are emptied and their controls hidden.
        for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group.items)) {
            shows_any |= item->is_on_bar();
            place(*item);
        }
        // The old dock_rect stays as it was, and the caller goes on from the end of the group
        // before.
        if (!shows_any)
            return std::nullopt;
        cursor += TAIL;
        const WsRect rect = vertical ? WsRect{edge, begin, edge + metrics.bar_width + metrics.labels, cursor}
                                     : as_shown({begin, edge, cursor, edge + metrics.bar_height});
        // Old and new places are painted together, so nothing is left behind where the group used
        // to be. An unchanged rectangle causes no painting.
        if (const WsRect before = std::exchange(group.place->dock_rect, rect); before != rect)
            ws_invalidate(bar, before.united(rect));
        return cursor;
    }

private:
    // In a bar 300 wide, a rectangle from 10 to 40 along the row is shown from 260 to 290. Only
    // stored rectangles are turned round; the cursor always counts upwards from the row's
    // beginning.
    WsRect as_shown(const WsRect& rect) const {
        return mirrored ? WsRect{bar_width - rect.right, rect.top, bar_width - rect.left, rect.bottom} : rect;
    }

    void take_room(fn_toolitem& item, WsSize size) {
        const int32_t inside = edge + metrics.pad + BORDER;
        item.rect = as_shown(WsRect::at(vertical ? WsPoint{inside, cursor} : WsPoint{cursor, inside}, size));
        cursor += vertical ? size.height : size.width;
    }

    void place(fn_toolitem& item) {
        // An empty rectangle keeps the item from being hit, and the cursor doesn't move, so the
        // next item closes the gap.
        if (!item.is_on_bar()) {
            item.rect = {};
            ws_show_window(item.control, SW_HIDE);
            return;
        }
        // In a vertical bar nothing is placed: a control gets a face-sized cell there and its
        // window is hidden. The tips, the arrow test and show_controls all go by this flag.
        item.placed = !vertical && item.kind != FN_TOOLKIND::Button;
        if (item.is_control() && item.placed) {
            place_control(item);
        } else if (vertical) {
            take_room(item,
                      {metrics.face.width, item.is_separator() ? metrics.separator : metrics.face.height});
            ws_show_window(item.control, SW_HIDE);
        } else {
            take_room(item, {FN_ToolItemWidth(record, item), metrics.face.height});
        }
        // This is for the next item: a control moves away from a button before it, but not from a
        // separator, nor from another placed control, which has already added its own gap behind
        // it.
        follows_button = !item.is_separator() && !(item.is_control() && item.placed);
    }

    void place_control(fn_toolitem& item) {
        const int32_t middle = edge + metrics.bar_height / 2;
        // The gap is added before the room is taken, so it lies outside the item's rectangle.
        cursor += follows_button ? CONTROL_GAP : 0;
        if (item.kind == FN_TOOLKIND::GivenControl) {
            // A list that drops down finds its own height.
            const FN_CTLREF ctl = FN_ActObjFromHwnd(item.control);
            const bool drops = ctl && ctl->is(classes::dropdownlistbox, classes::dropdownpicturelistbox);
            const WsSize size = {ctl ? ctl->width : FN_ToolItemWidth(record, item),
                                 drops ? 1 : metrics.bar_height - 4 * WS_BORDER_WIDTH};
            take_room(item, size);
            // The window stands one gap further along the row than its room. With the cursor at
            // 100 and a width of 50, the room is 100 to 150 and the window 106 to 156, which is
            // where the cursor ends after the last line. In a mirrored bar the shift goes left,
            // which is also further along the row.
            const int32_t x = item.rect.left + (mirrored ? -CONTROL_GAP : CONTROL_GAP);
            FN_ToolItemPlaceControl(item, bar, {x, middle - size.height / 2}, size);
        } else if (item.natural_size) {
            // Its position ignores the cursor: in a bar 400 wide it always goes from 6 to 394. The
            // height of 22 puts its top 11 above the middle.
            const WsSize size = {bar_width - 2 * CONTROL_GAP, STRETCHED_HEIGHT};
            take_room(item, size);
            FN_ToolItemPlaceControl(item, bar, {CONTROL_GAP, middle - size.height / 2}, size);
        } else {
            // No size is passed on, so the window keeps its own, and control_y tells how far its
            // top lies above the middle of the row.
            take_room(item, ws_window_rect(item.control).size());
            FN_ToolItemPlaceControl(item, bar, {item.rect.left, middle - item.control_y});
        }
        cursor += CONTROL_GAP;
    }

    const fn_toolbar& record;
    // Initialisers further down, and the edge in the constructor, read the members above them, so
    // the order of declaration matters here.
    const FN_TOOLMETRICS metrics;
    fn_toolgroup& group;
    const WsWindow bar;
    // This is the client width of the window, which mirroring needs. The bar_width in the metrics
    // is the thickness of one vertical row.
    const int32_t bar_width = ws_client_rect(bar).width();
    const bool vertical;
    const bool mirrored;
    const int32_t edge; // of the row
    int32_t cursor = 0;
    bool follows_button = false;
};

// A group is pushed out of the one before it, and follows one that it touched. Those are added to `pushed`.
void lay_out_rows(fn_toolbar& record, WsWindow bar, int32_t y_offset, FN_TOOLGROUPLIST& pushed) {
    std::optional<int32_t> row;
    int32_t rows = 0;
    int32_t end = 0;
    std::optional<int32_t> end_before; // in the last layout
    for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(record, bar)) {
        fn_toolgroupinfo& place = *group->place;
        // The row starts out empty, so the first group always begins a new one. Rows are counted
        // as they come: groups in rows 1 and 4 are shown in the first and second row. That agrees
        // with FN_ToolBarBorderSpace, which counts distinct rows, and needs groups of the same row
        // to follow one another.
        if (std::exchange(row, place.row) != place.row) {
            rows++;
            end = 0;
            end_before.reset();
        }
        // Suppose the group before ended at 80 and this one begins there. If that one now ends at
        // 100, this one is pushed to 100; if it shrinks to 60, this one follows to 60. A group at
        // 120 touched nothing and stays in both cases.
        if (place.offset < end || (place.offset == end_before && place.offset != end)) {
            place.offset = end;
            pushed.push_back(group);
        }
        // The extent has to be read before the layout below replaces dock_rect, or the next group
        // would be compared with the new end instead of the old one.
        end_before = FN_ToolGroupExtent(record, *group).second;
        group->needs_layout = false;
        end = GroupLayout(record, *group, rows - 1, y_offset).run().value_or(end);
    }
    // Tips copy the items' rectangles, so they are registered once all groups of the bar have
    // theirs.
    FN_ToolBarAddTools(record, bar);
}

// The callers do this after their layout is complete. The window is tested for each group at its
// turn, in case an earlier notice led to its leaving the bar.
void tell_of(const fn_toolbar& record, const FN_TOOLGROUPLIST& pushed) {
    for (const FN_TOOLGROUPREF& group : pushed) {
        if (group->window)
            FN_ToolGroupNotifyMoved(record, *group);
    }
}

// --- The frame ---------------------------------------------------------------------------------------------

WsRect thickness_of_bars(const fn_toolbar& record) {
    // The extra edge is there even without a bottom row, but it takes room only if there is a
    // bottom bar, because strips are cut just for sides that have a window.
    WsRect thickness = FN_ToolBarBorderSpace(record);
    thickness.bottom += FN_ToolBarLiesOnEdges(record) ? 0 : BOTTOM_EDGE;
    return thickness;
}

// Each bar takes its strip from what those before it have left.
WsRect cut_strip(WsRect& area, FN_TOOLSIDE side, const WsRect& thickness) {
    // The strip begins as the whole remaining area and is narrowed on one side, while the area
    // loses the same part. From an area 300 high, a top thickness of 28 gives a strip from 0 to 28
    // and leaves 28 to 300.
    WsRect strip = area;
    switch (side) {
    case Top: area.top = strip.bottom = area.top + thickness.top; break;
    case Bottom: area.bottom = strip.top = area.bottom - thickness.bottom; break;
    case Left: area.left = strip.right = area.left + thickness.left; break;
    default: area.right = strip.left = area.right - thickness.right; break;
    }
    return strip;
}

void tell_host(const fn_toolbar& record, const WsRect& area) {
    // The frame's first window word is read as a pointer to its host. A frame without a host, or a
    // host without this interface, is passed over.
    const auto* host = reinterpret_cast<const FN_FRAME_HOST*>(ws_window_word(record.frame, 0));
    void* found = nullptr;
    if (!host || !host->object || host->object->QueryInterface(IKX_ClientArea::IID, &found) < 0 || !found)
        return;
    auto* site = static_cast<IKX_ClientArea*>(found);
    // The client is hidden while the host rearranges things, and shown again, without being
    // activated, only if it was visible before.
    const bool was_shown = ws_show_window(record.client, SW_HIDE);
    site->SetArea(&area);
    site->Release();
    if (was_shown)
        ws_show_window(record.client, SW_SHOWNA);
}

// A sheet that filled the client goes on filling it.
void fit_client(WsWindow client, const WsRect& area) {
    // Nothing happens if the client is already there, and bars that need more room than the frame
    // has leave it where it is.
    if (area == ws_rect_in_parent(client) || area.width() < 0 || area.height() < 0)
        return;
    // This must be measured before the move, because a sheet counts as filling the client when its
    // rectangle equals the old client area.
    const WsRect before = ws_client_rect(client);
    ws_move_window(client, area);
    const WsRect inside = ws_client_rect(client);
    bool icon_is_lost = false;
    for (const WsWindow sheet : ws_children(client)) {
        // Minimised sheets aren't resized. If one of them now lies partly outside, the client is
        // asked once to arrange them all.
        if (ws_is_minimized(sheet))
            icon_is_lost |= !inside.contains(ws_rect_in_parent(sheet));
        else if (ws_rect_in_parent(sheet) == before)
            ws_move_window(sheet, inside);
    }
    if (icon_is_lost)
        ws_send(client, WM_MDIICONARRANGE);
}

void give_to_client(const fn_toolbar& record, const WsRect& area) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(record.frame);
    if (info && info->kind == FN_WNDKIND::DockingFrame) {
        uis_dock_move(record.frame, area.origin());
        uis_dock_resize(record.frame, area.size());
        uis_dock_repaint(record.frame);
    } else if (record.client != record.frame) {
        // The host comes first. If it has already moved the client to this area, fit_client finds
        // nothing to do.
        tell_host(record, area);
        fit_client(record.client, area);
    }
}

} // namespace

// This undoes the mirroring, so the result counts along the row like the offsets do: 260 to 290 in
// a bar 300 wide becomes 10 to 40. An empty rectangle is returned as it is, otherwise a group that
// was never laid out would seem to lie at the row's far end.
std::pair<int32_t, int32_t> FN_ToolGroupExtent(const fn_toolbar& record, const fn_toolgroup& group) {
    const WsRect& rect = group.place->dock_rect;
    if (FN_IsVertical(group.side()))
        return {rect.top, rect.bottom};
    if (!FN_ToolBarIsRightToLeft(record) || rect.empty())
        return {rect.left, rect.right};
    const int32_t width = ws_client_rect(group.window).width();
    return {width - rect.right, width - rect.left};
}

void FN_ToolItemPlaceControl(const fn_toolitem& item, WsWindow bar, WsPoint at, std::optional<WsSize> size) {
    const WsRect rect = WsRect::at(at, size.value_or(ws_window_rect(item.control).size()));
    // The point is given in the bar's coordinates but goes through the screen to those of the
    // control's parent, which needn't be the bar. A control in a bar without the visible style is
    // placed but not shown, and without a size it keeps its own.
    ws_set_window_pos(
        item.control, WS_TO_TOP, ws_screen_to_edges(ws_parent(item.control), ws_map_rect(bar, 0, rect)),
        SWP_NOACTIVATE | (ws_style(bar) & WS_VISIBLE ? SWP_SHOWWINDOW : 0) | (size ? 0 : SWP_NOSIZE));
}

// This only marks the group. The rectangles are out of date until the bar is laid out, at the
// latest when FN_ToolBarLayOutIfDue finds the mark.
void FN_ToolGroupChanged(fn_toolgroup& group) {
    group.needs_layout = true;
    ws_invalidate(group.window);
}

void FN_ToolBarLayoutBar(fn_toolbar& record, WsWindow bar, int32_t y_offset) {
    const FN_TOOLGROUPLIST groups = FN_ToolBarGroupsIn(record, bar);
    // A floating group has its window to itself, so looking at the first one is enough.
    if (!groups.empty() && groups.front()->floats())
        return FN_ToolBarFloatPlaceItems(record, groups.front());
    FN_TOOLGROUPLIST pushed;
    lay_out_rows(record, bar, y_offset, pushed);
    tell_of(record, pushed);
}

void FN_ToolBarLayOutIfDue(fn_toolbar& record, WsWindow bar, int32_t y_offset) {
    if (std::ranges::any_of(FN_ToolBarGroupsIn(record, bar), &fn_toolgroup::needs_layout))
        FN_ToolBarLayoutBar(record, bar, y_offset);
}

void FN_ToolBarSizeRect(fn_toolbar& record, FN_TOOLLAYOUT how, std::optional<WsRect> given) {
    if (record.closing || (how.if_pending && !record.has(FN_TOOLBAR_LAYOUT_PENDING)))
        return;
    // The mark is cleared before the work, so an invalidation that comes during the layout is kept
    // for another pass.
    record.flags &= ~FN_TOOLBAR_LAYOUT_PENDING;
    const bool paints_menus = record.has(FN_TOOLBAR_PAINTER);
    // The rectangle is remembered for later calls that bring none, such as those through
    // FN_ToolBarSize.
    if (paints_menus && given)
        record.painter_rect = *given;
    const WsRect whole =
        paints_menus ? record.painter_rect : given.value_or(ws_rect_with_edges(record.frame));
    WsRect area = {0, 0, whole.right, whole.bottom - (paints_menus ? 0 : record.bottom_reserve)};

    const WsRect thickness = thickness_of_bars(record);
    FN_TOOLGROUPLIST pushed;
    // The order decides the corners: top and bottom bars get the full width, and those at the
    // sides only the height between them.
    for (const FN_TOOLSIDE side : {Top, Bottom, Left, Right}) {
        if (const WsWindow bar = FN_ToolBarSideWindow(record, side)) {
            // The bar gets its size before its groups are laid out, because a mirrored row is
            // measured from the width of the window.
            ws_move_window(bar, cut_strip(area, side, thickness));
            if (how.repaint)
                ws_invalidate(bar);
            lay_out_rows(record, bar, 0, pushed);
        }
    }
    // What the strips have left over goes to the client, after the last side has taken its share.
    if (!record.has(FN_TOOLBAR_FRAME_BAR | FN_TOOLBAR_PAINTER))
        give_to_client(record, area);
    tell_of(record, pushed);

    if (!how.update_children || paints_menus)
        return;
    for (const WsWindow child : ws_children(record.frame)) {
        if (child != record.client)
            ws_update_window(child);
    }
}

void FN_ToolBarSize(fn_toolbar& record, FN_TOOLLAYOUT how) {
    FN_ToolBarSizeRect(record, how, std::nullopt);
}

// If a visible bar already has something to paint, the layout stays pending. Otherwise it is done
// at once, since no painting would bring it about.
void FN_ToolBarInvalidate(fn_toolbar& record) {
    record.flags |= FN_TOOLBAR_LAYOUT_PENDING;
    bool will_paint = false;
    for (const FN_TOOLGROUPREF& group : record.groups) {
        FN_ToolGroupChanged(*group);
        will_paint |= ws_is_visible(group->window) && !ws_update_rect(group->window).empty();
    }
    if (!will_paint && ws_is_window(record.client))
        FN_ToolBarSize(record, {.repaint = true});
}

bool FN_ToolBarLiesOnEdges(const fn_toolbar& record) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(record.frame);
    return info && !info->is_frame();
}

// Groups that share a row count once, and those without a window not at all. Three groups at the
// top in rows 1, 1 and 4 take two rows, or 56 with a bar_height of 28.
WsRect FN_ToolBarBorderSpace(const fn_toolbar& record) {
    const auto rows = [&](FN_TOOLSIDE side) {
        std::set<int32_t> distinct;
        for (const FN_TOOLGROUPREF& group : record.groups) {
            if (group->window && group->side() == side)
                distinct.insert(group->place->row);
        }
        return static_cast<int32_t>(distinct.size());
    };
    const FN_TOOLMETRICS& metrics = record.metrics;
    return {rows(Left) * metrics.bar_width, rows(Top) * metrics.bar_height, rows(Right) * metrics.bar_width,
            rows(Bottom) * metrics.bar_height};
}

// This cuts the same strips in the same order as FN_ToolBarSizeRect, without moving anything. The
// two have to stay in step, or the result won't be the area that the client gets.
WsRect FN_ToolBarFrameClientRect(const fn_toolbar& record) {
    WsRect area = ws_rect_with_edges(record.frame);
    area.bottom -= record.bottom_reserve;
    const WsRect thickness = thickness_of_bars(record);
    for (const FN_TOOLSIDE side : {Top, Bottom, Left, Right}) {
        if (FN_ToolBarSideWindow(record, side))
            cut_strip(area, side, thickness);
    }
    return ws_edges_to_screen(record.frame, area);
}

// --- Tips --------------------------------------------------------------------------------------------------

void FN_ToolBarDeleteTools(fn_toolbar& record, WsWindow bar) {
    std::vector<WsToolInfo> ended;
    // The entries are copied and taken off the list before any message goes out, so the list is
    // already right if a message leads back here.
    std::ranges::copy_if(record.tools, std::back_inserter(ended),
                         [&](auto& tool) { return tool.window == bar; });
    std::erase_if(record.tools, [&](auto& tool) { return tool.window == bar; });
    for (const WsToolInfo& tool : ended)
        ws_send(record.tooltip, TTM_DELTOOL, 0, ws_address(&tool));
}

void FN_ToolBarAddTools(fn_toolbar& record, WsWindow bar) {
    // Removing the old ones first makes repeated calls harmless. It also means that a bar loses
    // its tips when the mode is off.
    FN_ToolBarDeleteTools(record, bar);
    if (!FN_ToolBarTipsMode(record))
        return;
    const auto add = [&](const fn_toolitem& item, uint32_t flags, uint32_t id) {
        const std::u16string tip = FN_ToolItemTextPart(item.shown().text, FN_TOOLTEXT::Tip);
        if (!id || tip.empty())
            return;
        // This is a copy of the stored entry, and only the copy gets the text. The string ends
        // with this call, so a pointer to it in the list would dangle; removal needs just the
        // window and the id.
        WsToolInfo tool = record.tools.emplace_back(WsToolInfo{flags, bar, id, item.rect});
        tool.text = tip.c_str();
        ws_send(FN_ToolBarTipsControl(record), TTM_ADDTOOL, 0, ws_address(&tool));
    };
    for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(record, bar)) {
        for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
            if (!item->is_on_bar())
                continue;
            if (item->is_control() && item->placed) {
                add(*item, TTF_IDISHWND | TTF_SUBCLASS, item->control);
                // The pointer may be over a child that covers the control, such as the edit field
                // of a combo box, so that gets the tip as well. A control without a child gives 0
                // and is skipped.
                add(*item, TTF_IDISHWND | TTF_SUBCLASS, ws_first_child(item->control));
            } else {
                add(*item, 0, item->serial);
            }
        }
    }
}
