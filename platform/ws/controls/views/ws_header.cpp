/*
 * Keeps a row of columns, draws their titles and turns mouse presses into sizing, clicking or
 * reordering. Columns are addressed by their index in columns_, while order_ holds these indexes
 * from left to right, and places are found by adding up widths along it. A left press picks held_
 * and drag_, moves act on them, and the release or a loss of capture ends the drag. set_width and
 * move_column report through on_change; insert and remove tell nobody, so their caller must see to
 * its own layout.
 */
#include "ws/controls/views/ws_header.h"

#include "ws/draw/ws_icon.h"
#include "ws/ws_screen.h"

#include <cstdlib>

namespace {

constexpr int32_t EDGE_REACH = 4;
constexpr int32_t DIVIDER_INSET = 4;
constexpr int32_t MAX_WIDTH = INT16_MAX;

const WsBuiltinClass header_registration(WS_HEADER_CLASS, ws_control_proc<WsHeader>, CS_DBLCLKS | CS_HREDRAW);

} // namespace

void WsHeader::insert(int32_t index) {
    columns_.emplace(columns_.begin() + index);
    // Indexes from the new one upwards move up by one before it joins at the same position. With
    // order_ {2, 0, 1}, an insert at 1 first gives {3, 0, 2} and then {3, 1, 0, 2}.
    for (int32_t& column : order_)
        column += column >= index;
    order_.insert(order_.begin() + index, index);
}

void WsHeader::remove(int32_t index) {
    columns_.erase(columns_.begin() + index);
    std::erase(order_, index);
    for (int32_t& column : order_)
        column -= column > index;
}

void WsHeader::set_width(int32_t index, int32_t width) {
    if (WsColumn* sized = column(index))
        sized->width = std::clamp(width, 0, MAX_WIDTH);
    invalidate();
    if (on_change)
        on_change();
}

void WsHeader::set_offset(int32_t offset) {
    if (std::exchange(offset_, offset) != offset)
        invalidate();
}

WsRect WsHeader::cell(int32_t index, const WsRect& row) const {
    int32_t left = row.left;
    for (const int32_t column : order_) {
        if (column == index)
            return {left, row.top, left + columns_[column].width, row.bottom};
        left += columns_[column].width;
    }
    return {};
}

int32_t WsHeader::total_width() const {
    return order_.empty() ? 0 : cell(order_.back(), {}).right;
}

int32_t WsHeader::title_at(WsPoint point) const {
    const auto found = std::ranges::find_if(order_, [&](int32_t column) {
        // Only x decides, since y is replaced by 0; a drag may stray above or below the row and
        // still find its target.
        return title_rect(column).contains(WsPoint{point.x, 0});
    });
    return found == order_.end() ? -1 : *found;
}

// The search begins at the right, so that a column without width can be drawn out again.
int32_t WsHeader::edge_at(WsPoint point) const {
    const auto found = std::find_if(order_.rbegin(), order_.rend(), [&](int32_t column) {
        return std::abs(title_rect(column).right - point.x) <= EDGE_REACH;
    });
    return found == order_.rend() ? -1 : *found;
}

void WsHeader::move_column(int32_t index, int32_t onto) {
    if (!column(index) || !column(onto))
        return;
    // The position is taken before the erase, so the column lands behind onto when it moves right
    // and before it when it moves left. In {0, 1, 2}, moving 0 onto 2 gives {1, 2, 0}, and moving
    // 2 onto 0 gives {2, 0, 1}.
    const auto place = std::ranges::find(order_, onto) - order_.begin();
    std::erase(order_, index);
    order_.insert(order_.begin() + place, index);
    if (on_change)
        on_change();
}

void WsHeader::paint(WsPainter& painter) {
    const WsRect all = client_rect();
    const WsLook state = {.disabled = !enabled() || !ws_is_enabled(parent())};
    painter.fill(all, ws_color(COLOR_BTNFACE));
    for (const int32_t index : order_) {
        const WsRect rect = title_rect(index);
        if (index == held_ && (drag_ == Drag::Pressing || drag_ == Drag::Moving))
            painter.fill(rect, ws_color(COLOR_PRESSED));
        else if (index == hot_ && hovered() && (clickable || reorderable))
            painter.fill(rect, ws_color(COLOR_HOVER));
        painter.text(columns_[index].title, rect.inset(PADDING, 0),
                     ws_label_color(state, ws_color(COLOR_BTNTEXT)), DT_CELL | columns_[index].alignment);
        painter.vertical_line(rect.right - 1, rect.top + DIVIDER_INSET, rect.bottom - DIVIDER_INSET,
                              ws_color(COLOR_LINE));
    }
    painter.frame(all, ws_color(COLOR_LINE), BF_BOTTOM);
    // The mark stands on the side where move_column will put the held column.
    if (drag_ == Drag::Moving && hot_ != held_) {
        const WsRect target = title_rect(hot_);
        ws_draw_sides(painter.dc(), target, ws_color(COLOR_ACCENT),
                      target.left < title_rect(held_).left ? BF_LEFT : BF_RIGHT, WS_EDGE_WIDTH);
    }
}

WsCursor WsHeader::cursor_at(WsPoint point) const {
    return edge_at(point) >= 0 ? ws_stock_cursor(IDC_SIZEWE) : 0;
}

void WsHeader::on_mouse_down(const WsMouseEvent& event) {
    if (event.button != WsButton::Left)
        return;
    const int32_t edge = edge_at(event.point);
    if (edge >= 0 && event.double_click && on_edge_double_click)
        return on_edge_double_click(edge);
    held_ = edge >= 0 ? edge : title_at(event.point);
    if (held_ < 0 || (edge < 0 && !clickable && !reorderable))
        return;
    // For sizing this is the point the width is measured from: a press at x 102 on a column 100
    // wide stores 2, and a move to 132 makes it 130 wide. Otherwise it is the press itself,
    // against which the drag distance is measured.
    grip_x_ = event.point.x - (edge >= 0 ? columns_[edge].width : 0);
    ws_set_capture(window());
    drag_ = edge >= 0 ? Drag::Sizing : Drag::Pressing;
    invalidate();
}

void WsHeader::on_mouse_move(const WsMouseEvent& event) {
    if (drag_ == Drag::Sizing)
        return set_width(held_, event.point.x - grip_x_);
    if (drag_ == Drag::Pressing && reorderable && std::abs(event.point.x - grip_x_) > WS_DRAG_DISTANCE)
        drag_ = Drag::Moving;
    if (const int32_t under = title_at(event.point); std::exchange(hot_, under) != under)
        invalidate();
}

void WsHeader::on_mouse_up(const WsMouseEvent& event) {
    // on_capture_lost sets drag_ to None, so the kind of drag is kept before the capture is given
    // up.
    const Drag ended = drag_;
    if (ended == Drag::None || event.button != WsButton::Left)
        return;
    ws_release_capture();
    if (ended == Drag::Moving)
        move_column(held_, title_at(event.point));
    else if (ended == Drag::Pressing && clickable && on_title_click &&
             title_rect(held_).contains(event.point))
        on_title_click(held_);
}

void WsHeader::on_capture_lost() {
    drag_ = Drag::None;
    invalidate();
}
