/*
 * Carries a toolbar group with the mouse and puts it down where its outline ends up. The
 * constructor works out five screen zones and one outline size for each, from the frame as it is
 * at the press. After that, track moves the outline and its see-through marker window. The drop
 * tracks once more, removes the marker, and then docks the group, moves its floating window or
 * makes it float. Docking asks land for a row and an offset, and free_row moves other rows on when
 * the group needs a row between them.
 */
#include "host/toolbars/bars/fntooldrag.h"

#include "ws/ws_control.h"
#include "ws/ws_edges.h"
#include "ws/ws_screen.h"

#include <set>

namespace {

using enum FN_TOOLSIDE;

// The values of the sides index zones_ and shapes_, whose initialisers run left, top, right,
// bottom, floating, so the three orders must agree.
constexpr size_t index_of(FN_TOOLSIDE side) {
    return static_cast<size_t>(side);
}

// The outline is a window that lets what lies below it show through.
class Marker : public WsControl {
    void paint(WsPainter& painter) override {
        constexpr uint8_t OPACITY = 48;
        ws_fill_color(painter.dc(), client_rect(), ws_color(COLOR_ACCENT), OPACITY);
        painter.frame(client_rect(), ws_color(COLOR_ACCENT));
    }
};

constexpr char16_t MARKER_CLASS[] = u"FNBAROUTLINE126";
const WsBuiltinClass marker_class(MARKER_CLASS, ws_control_proc<Marker>);

// Where a group that is dropped on a side goes among the rows there.
struct Landing {
    int32_t row = 0;
    // Measured along the side from its start. It can be negative here, and dock raises it to 0.
    int32_t offset = 0;
    bool inserts = false; // The rows from this one on make way.
};

// The middle half of a row joins it. The outline is in the bar window's coordinates.
Landing land(const fn_toolbar& record, const fn_toolgroup& dragged, WsWindow bar, const WsRect& outline,
             int32_t offset) {
    const FN_TOOLGROUPLIST groups = FN_ToolBarGroupsIn(record, bar);
    int32_t row_before = -1;
    std::optional<int32_t> row_after;
    for (const FN_TOOLGROUPREF& group : groups) {
        const bool vertical = FN_IsVertical(group->side());
        const WsRect& rect = group->place->dock_rect;
        const auto [near, far] =
            vertical ? std::pair(rect.left, rect.right) : std::pair(rect.top, rect.bottom);
        const int32_t middle = vertical ? outline.center().x : outline.center().y;
        const int32_t row = group->place->row;
        // With a row from 0 to 28 the limits are 7 and 21. A middle of 6 lies before the row, 7 to
        // 20 joins it, and 21 lies behind it.
        if (middle < (3 * near + far) / 4) {
            row_after = std::min(row, row_after.value_or(row));
        } else if (middle >= (near + 3 * far) / 4) {
            row_before = std::max(row, row_before);
        } else {
            const auto [begin, end] = FN_ToolGroupExtent(record, *group);
            // An offset inside another group's extent goes to that group's end: with an extent
            // from 40 to 100, 60 becomes 100. The dragged group does not push itself aside.
            const int32_t free = group.get() != &dragged && begin <= offset && offset < end ? end : offset;
            const WsSize room = ws_client_rect(bar).size();
            // When the offset found lies beyond the window's length, the group goes to the next
            // row with the offset it asked for.
            return free < (vertical ? room.height : room.width) ? Landing{row, free}
                                                                : Landing{FN_ToolBarNextRow(groups), offset};
        }
    }
    // Between rows 0 and 1 this gives row 1 and inserts, because row 1 is taken. Behind the last
    // row row_after is empty, which equals no number, so nothing makes way. The same holds where
    // the row numbers have a gap, and without groups the result is row 0.
    return {row_before + 1, offset, row_after == row_before + 1};
}

// The result has the groups that have moved. A place that several of them share moves once.
FN_TOOLGROUPLIST free_row(fn_toolbar& record, const fn_toolgroup& dragged, FN_TOOLSIDE side, int32_t row) {
    FN_TOOLGROUPLIST moved = record.groups;
    // What shares the dragged group's place stays out, since dock gives that place its row
    // afterwards.
    std::erase_if(moved, [&](auto& group) {
        return group->place == dragged.place || group->side() != side || group->place->row < row;
    });
    std::set<fn_toolgroupinfo*> places;
    // The bool from insert is the 1 that is added. For a place already seen it is false, so two
    // groups sharing a place in row 2 bring it to 3, not 4.
    for (const FN_TOOLGROUPREF& group : moved)
        group->place->row += places.insert(group->place).second;
    return moved;
}

} // namespace

FN_TOOLDRAG::FN_TOOLDRAG(const fn_toolbar& record, const fn_toolgroup& group, WsPoint pressed)
    : frame_(record.frame), start_(pressed), pointer_(pressed), side_(group.side()),
      outline_(group.floats() ? ws_window_rect(group.window)
                              : ws_map_rect(group.window, 0, group.place->dock_rect)) {
    const FN_TOOLMETRICS& metrics = record.metrics;
    const WsRect all = ws_rect_with_edges(frame_);
    const WsRect free = ws_screen_to_edges(frame_, FN_ToolBarFrameClientRect(record));
    // The inner rectangle is the free client area less one bar's thickness on each side. A side's
    // zone thus reaches from the frame's outer edge to one bar's thickness inside the free area.
    const WsRect inner = free.inset(metrics.bar_width, metrics.bar_height);
    zones_ = {WsRect{all.left, free.top, inner.left, free.bottom},
              {all.left, all.top, all.right, inner.top},
              {inner.right, free.top, all.right, free.bottom},
              {all.left, inner.bottom, all.right, all.bottom},
              inner};
    // Until here the zones count from the frame's edges. The pointer is on the screen, so they are
    // converted before side_at compares them.
    for (WsRect& zone : zones_)
        zone = ws_edges_to_screen(frame_, zone);

    const int32_t ends = 2 * metrics.separator + 2 * WS_BORDER_WIDTH;
    WsSize across = {ends, metrics.bar_height};
    WsSize down = {metrics.bar_width, ends};
    // Down a side each button takes one face height, whatever its width. With a face height of 22
    // and a separator of 8, three buttons and a separator add 74 to the ends.
    for (const FN_TOOLITEMREF& item : group.items) {
        if (item->is_on_bar()) {
            across.width += FN_ToolItemWidth(record, *item);
            down.height += item->is_separator() ? metrics.separator : metrics.face.height;
        }
    }
    shapes_ = {down, across, down, across,
               FN_ToolBarFloatLayoutSize(record, group, group.place->float_rect.width())};
}

std::optional<FN_TOOLSIDE> FN_TOOLDRAG::side_at(WsPoint pointer) const {
    // The zones overlap at the corners, where the top and bottom ones span the frame's whole
    // width. Testing these two first gives the corners to them.
    for (const FN_TOOLSIDE side : {Top, Bottom, Left, Right, Floating}) {
        if (zones_[index_of(side)].contains(pointer))
            return side;
    }
    return std::nullopt;
}

bool FN_TOOLDRAG::has_left_start(WsPoint pointer) const {
    // Measured from the point of the press, not along the way: a drag that comes back to its start
    // counts as a click.
    return std::abs(pointer.x - start_.x) >= WS_DRAG_DISTANCE ||
           std::abs(pointer.y - start_.y) >= WS_DRAG_DISTANCE;
}

void FN_TOOLDRAG::track(WsPoint pointer) {
    // The exchange stores the new pointer and yields the old one, so the outline moves by just the
    // step since the last call.
    outline_ = outline_.moved(pointer - std::exchange(pointer_, pointer));
    // Outside all zones the last side stays. Only a change of side gives the outline that side's
    // shape, centred on the pointer; until then it keeps the group's own size.
    if (const FN_TOOLSIDE side = side_at(pointer).value_or(side_); std::exchange(side_, side) != side)
        outline_ = WsRect::at(pointer, {}).centered(shapes_[index_of(side)]);
    if (!marker_)
        marker_ = ws_create_window({.class_name = MARKER_CLASS,
                                    .style = WS_CHILD | WS_DISABLED,
                                    .ex_style = WS_EX_TRANSPARENT | WS_EX_ON_FRAME,
                                    .parent = frame_});
    // Must be read before the window moves, or the place it leaves would not be redrawn below.
    const WsRect before = ws_window_rect(marker_);
    ws_set_window_pos(marker_, WS_TO_TOP, ws_screen_to_edges(frame_, outline_),
                      SWP_NOACTIVATE | SWP_NOCOPYBITS | SWP_SHOWWINDOW);
    // The marker shows what lies under it, so both its old and its new place are redrawn, with the
    // frame's children. The region is moved from the screen to the frame's client coordinates.
    WsRegion touched = outline_;
    touched.unite(before);
    ws_redraw_window(frame_, touched.moved(-ws_client_screen_rect(frame_).origin()),
                     RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
}

void FN_TOOLDRAG::drop(fn_toolbar& record, const FN_TOOLGROUPREF& group, WsPoint pointer) {
    track(pointer);
    // The member becomes 0, so the destructor does not destroy the same window again.
    ws_destroy_window(std::exchange(marker_, 0));
    if (!has_left_start(pointer))
        return;
    // Asks again instead of using side_, which still names the last side when the pointer is
    // outside.
    if (!side_at(pointer))
        return ws_beep();
    if (side_ != Floating)
        return dock(record, group);
    const WsRect rect = ws_screen_to_edges(frame_, outline_);
    if (group->floats()) {
        ws_move_window(group->window, rect);
    } else {
        // A docked group has no floating window to move yet, so its rectangle is stored before it
        // is attached.
        group->place->float_rect = rect;
        FN_ToolBarFloatAttach(record, group);
    }
}

void FN_TOOLDRAG::dock(fn_toolbar& record, const FN_TOOLGROUPREF& group) const {
    const WsRect& zone = zones_[index_of(side_)];
    // The distance runs from the side's start, which is the right end in a right-to-left bar. With
    // a zone from 100 to 900 and an outline from 160 to 700 it is 60, or 200 from right to left.
    const int32_t offset = FN_IsVertical(side_)              ? outline_.top - zone.top
                           : FN_ToolBarIsRightToLeft(record) ? zone.right - outline_.right
                                                             : outline_.left - zone.left;
    const WsWindow bar = FN_ToolBarSideWindow(record, side_);
    const Landing landing = land(record, *group, bar, ws_map_rect(0, bar, outline_), offset);
    if (landing.inserts) {
        // The rows have all been renumbered before the first group is told of its move.
        for (const FN_TOOLGROUPREF& moved : free_row(record, *group, side_, landing.row)) {
            if (moved->window)
                FN_ToolGroupNotifyMoved(record, *moved);
        }
    }
    if (group->window)
        FN_ToolGroupDock(record, group, side_, landing.row, std::max(landing.offset, 0));
}
