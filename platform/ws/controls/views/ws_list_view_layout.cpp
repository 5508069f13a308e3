// Where the list view's items are, and how they look. In all four views they lie on a grid of equal cells, so
// the work depends on what is in sight; only icons with positions of their own make it grow with the count.
#include "ws/controls/text/ws_text_document.h"
#include "ws/controls/views/ws_list_view_control.h"

#include <cstdlib>
#include <numeric>

namespace {

// Turns the view's mode, font and images into one cell size, and works out from it where an item
// lies, what is under a point and what has to be painted. lay_out sets cell_, cells_in_line_ and
// extent_, and the methods below rely on these being current. Item places are in content
// coordinates, which items_in and parts_of translate from and to client ones. Once an icon has a
// position of its own, any_positioned_ replaces the slot arithmetic with loops over the items.
constexpr int32_t HEADER_PADDING = 4;
constexpr int32_t MIN_ICON_CELL_WIDTH = 80;
constexpr int32_t ICON_MARGIN = 6;
constexpr int32_t MIN_LABEL_WIDTH = 48;
constexpr int32_t MAX_LABEL_WIDTH = 400;
constexpr int32_t MEASURED_ITEMS = 200; // Widths are taken from so many items; a longer text is cut.
constexpr int32_t REPORT_SCROLL_STEP = 8;
constexpr int32_t MAX_POSITION = 1 << 24;
constexpr uint8_t BAND_OPACITY = 40;

} // namespace

// --- Measures ----------------------------------------------------------------------------------------------

WsSize WsListView::state_image_size() const {
    // An image list for states takes precedence over check boxes. With neither, the size is empty,
    // and label_indent reserves no room for it.
    constexpr int32_t BOX_ROOM = WS_CHECK_SIZE + 3;
    if (image_lists_[LVSIL_STATE])
        return ws_image_list_size(image_lists_[LVSIL_STATE]);
    return has_extended(LVS_EX_CHECKBOXES) ? WsSize{BOX_ROOM, BOX_ROOM} : WsSize{};
}

// Zero stands for a hidden header: viewport then starts at the top, and lay_out hides the header's
// window.
int32_t WsListView::header_height() const {
    return view() == LVS_REPORT && !has_style(LVS_NOCOLUMNHEADER) ? line_height() + 2 * HEADER_PADDING : 0;
}

// Reads count() again on each pass, so the index stays in range even if items go while text_of
// runs.
int32_t WsListView::widest_text(int32_t sub_item) const {
    int32_t widest = 0;
    for (int32_t item = 0; item < std::min(count(), MEASURED_ITEMS); ++item)
        widest = std::max(widest, ws_text_extent(font(), text_of(item, sub_item)).width);
    return widest;
}

// Each image that exists adds its width and a gap, and a missing one adds nothing. With a state
// image and an item image of 16 each, the label starts at 32 plus three gaps.
int32_t WsListView::label_indent() const {
    const auto room = [](WsSize image) {
        return image.empty() ? 0 : image.width + WS_IMAGE_GAP;
    };
    return WS_IMAGE_GAP + room(state_image_size()) + room(ws_image_list_size(images()));
}

WsRect WsListView::viewport() const {
    WsRect rect = client_rect();
    // A client area lower than the header gives an empty viewport, not an inverted one: with a
    // height of 10 and a header of 20, top becomes 10.
    rect.top = std::min(header_height(), rect.bottom);
    return rect;
}

WsBarUse WsListView::bar_use(WsBar bar) const {
    // In the list view a full column continues in the next one to the right, so the content only
    // outgrows the window sideways.
    const bool never = has_style(LVS_NOSCROLL) || (view() == LVS_LIST && bar == WsBar::Vertical);
    return never ? WsBarUse::Never : WsBarUse::WhenNeeded;
}

// The order matters: the cell comes first, then the cells in a line, then the extent. item_rect,
// which the loop over positioned icons calls, needs the first two.
void WsListView::lay_out() {
    const WsSize image = ws_image_list_size(images());
    const WsSize state = state_image_size();
    const int32_t row = std::max({line_height() + 2 * WS_ROW_PADDING, image.height + 2, state.height + 2});
    if (view() == LVS_REPORT) {
        // At least 1, so that a header without columns doesn't give cells of no width.
        cell_ = {std::max(header_->total_width(), 1), row};
    } else if (view() == LVS_ICON) {
        const int32_t lines = has_style(LVS_NOLABELWRAP) ? 1 : 2;
        // The image is centred, so the room for the state image at its left is needed on both
        // sides. An image of 48 with a state image of 16 gives 48 + 2 * (16 + 6) = 92; an image of
        // 32 gives 76, which the minimum raises to 80.
        cell_ = {std::max(MIN_ICON_CELL_WIDTH, image.width + 2 * (state.width + ICON_MARGIN)),
                 std::max(image.height, state.height) + lines * line_height() + 3 * ICON_MARGIN};
    } else {
        // A widest text of 30 still gets 48, and one of 900 is held to 400, so that one long label
        // can't spread all the columns.
        const int32_t label = std::clamp(widest_text(0), MIN_LABEL_WIDTH, MAX_LABEL_WIDTH);
        cell_ = {label_indent() + label + 4 * WS_LABEL_PADDING, row};
    }

    const WsSize room = viewport().size();
    // At least 1 even if the window is smaller than a cell, since grid_place, neighbour and the
    // next step divide by it.
    cells_in_line_ = std::max(1, view() == LVS_REPORT ? 1
                                 : view() == LVS_LIST ? room.height / cell_.height
                                                      : room.width / cell_.width);
    // Rounded up: 12 items with 5 in a line make (12 + 4) / 5 = 3 lines, and no items make none.
    const int32_t lines = (count() + cells_in_line_ - 1) / cells_in_line_;
    // A single line that isn't full only counts the cells it uses, so 3 items in a line of 5 don't
    // make the content 5 cells wide.
    const int32_t filled = std::min(count(), cells_in_line_);
    if (view() == LVS_LIST)
        extent_ = {{lines * cell_.width, filled * cell_.height}, cell_};
    else if (view() == LVS_REPORT)
        extent_ = {{cell_.width, lines * cell_.height}, {REPORT_SCROLL_STEP, cell_.height}};
    else
        extent_ = {{filled * cell_.width, lines * cell_.height}, {REPORT_SCROLL_STEP, row}};
    // Icons with their own positions may lie beyond the grid, so the extent grows to the farthest
    // right and bottom edges. It never gets smaller than the grid's.
    for (int32_t item = 0; any_positioned_ && item < count(); ++item) {
        const WsRect rect = item_rect(item);
        extent_.content = {std::max(extent_.content.width, rect.right),
                           std::max(extent_.content.height, rect.bottom)};
    }

    header_->clickable = !has_style(LVS_NOSORTHEADER);
    header_->reorderable = has_extended(LVS_EX_HEADERDRAGDROP);
    if (header_->font() != font())
        header_->send(WM_SETFONT, font(), true);
    // The header is as wide as the viewport, not as its columns. Sideways scrolling reaches it
    // through set_offset in on_scrolled, while its window stays in place.
    ws_set_window_pos(header_->window(), WS_TO_TOP, {0, 0, room.width, header_height()},
                      SWP_NOACTIVATE | SWP_NOZORDER | (header_height() ? SWP_SHOWWINDOW : SWP_HIDEWINDOW));
}

// The header is a window of its own and has to be told the new offset. The hot item is dropped
// because another one may now be under the pointer.
void WsListView::on_scrolled(WsPoint before) {
    header_->set_offset(scroll_origin().x);
    set_hot(-1);
    WsItemView::on_scrolled(before);
}

// --- Places ------------------------------------------------------------------------------------------------

WsPoint WsListView::grid_place(int32_t slot) const {
    const int32_t line = slot / cells_in_line_;
    const int32_t along = slot % cells_in_line_;
    return view() == LVS_LIST ? WsPoint{line * cell_.width, along * cell_.height}
                              : WsPoint{along * cell_.width, line * cell_.height};
}

// An icon's own position wins over its slot in the grid. The item must exist.
WsRect WsListView::item_rect(int32_t item) const {
    return WsRect::at(items_[item]->position.value_or(grid_place(item)), cell_);
}

// In the report view this is a strip 1 wide at the present horizontal offset, so that revealing a
// row scrolls up or down but not sideways.
WsRect WsListView::place_to_reveal(int32_t item) const {
    const WsRect whole = item_rect(item);
    return view() == LVS_REPORT ? WsRect::at({scroll_origin().x, whole.top}, {1, cell_.height}) : whole;
}

std::optional<WsRect> WsListView::current_place() {
    return exists(selection_.caret) ? std::optional(place_to_reveal(selection_.caret)) : std::nullopt;
}

// Without own positions, the range of slots follows from the lines that the area touches, and
// item_rect then drops the cells beside it. With them, each item is tested.
std::vector<int32_t> WsListView::items_in(const WsRect& client) const {
    const WsRect area = WsRect::at(to_content(client.origin()), client.size());
    int64_t first = 0;
    int64_t end = count();
    if (!any_positioned_) {
        const bool across = view() == LVS_LIST;
        const int32_t pitch = across ? cell_.width : cell_.height;
        // For rows of 20 and an area from 50 to 90, first is 50 / 20 = 2 and end is 90 / 20 + 1 =
        // 5, so items 2 to 4 are tested. The products are taken in 64 bits, since an area far
        // outside the content could overflow 32.
        first = int64_t{std::max(across ? area.left : area.top, 0) / pitch} * cells_in_line_;
        end = std::min(end, (int64_t{across ? area.right : area.bottom} / pitch + 1) * cells_in_line_);
    }
    std::vector<int32_t> found;
    for (int64_t item = first; item < end; ++item) {
        if (item_rect(item).intersects(area))
            found.push_back(item);
    }
    return found;
}

// Gives the parts in client coordinates. Painting and hit testing both use them, so a change here
// moves what is seen and what can be clicked together.
WsListView::Parts WsListView::parts_of(int32_t item) const {
    const WsRect whole = to_client(item_rect(item));
    const WsSize image = ws_image_list_size(images());
    const WsSize state = state_image_size();
    if (view() == LVS_ICON) {
        // Image and state image stand on a common foot line. In a cell whose top is 0, an image of
        // 32 and a state image of 16 give a foot of 38, so they start at 6 and 22.
        const int32_t foot = whole.top + ICON_MARGIN + std::max(image.height, state.height);
        const WsRect icon = WsRect::at({whole.center().x - image.width / 2, foot - image.height}, image);
        return {whole,
                WsRect::at({icon.left - state.width, foot - state.height}, state),
                icon,
                {whole.left + WS_IMAGE_GAP, foot + WS_ROW_PADDING, whole.right - WS_IMAGE_GAP,
                 whole.bottom - ICON_MARGIN + 1}};
    }
    // In the report view the label belongs to the first column, wherever the header has that
    // column now; whole remains the entire row.
    const WsRect cell = view() == LVS_REPORT ? header_->cell(0, whole) : whole;
    const int32_t label = cell.left + label_indent();
    const auto strip = [&](int32_t left, int32_t width) {
        return WsRect{left, cell.top, left + width, cell.bottom};
    };
    return {whole, strip(cell.left + WS_IMAGE_GAP + 1, state.width),
            strip(label - image.width - 1, image.width), strip(label, cell.right - label)};
}

uint32_t WsListView::label_format() const {
    if (view() == LVS_ICON)
        return DT_CENTER |
               (has_style(LVS_NOLABELWRAP) ? DT_CELL : DT_WORDBREAK | DT_NOPREFIX | DT_END_ELLIPSIS);
    // A header without columns has no alignment to give, so the label is then left-aligned.
    const WsColumn* first = view() == LVS_REPORT ? header_->column(0) : nullptr;
    return DT_CELL | (first ? first->alignment : DT_LEFT);
}

// The part of the label's room that its text takes.
WsRect WsListView::label_box(const Parts& parts, std::u16string_view text) const {
    const WsRect& room = parts.label;
    // DT_LEFT is 0, so any other format means that the first column is centred or right-aligned.
    // Its text doesn't start at the left of the room, and the whole room is taken.
    if (view() == LVS_REPORT && label_format() != DT_CELL)
        return room;
    // Measured without the ellipsis, so that the size is that of the full text; the limits below
    // then cut it to the room.
    const WsSize size =
        ws_measure_text(font(), text, label_format() & ~DT_END_ELLIPSIS, room.width() - 2 * WS_LABEL_PADDING);
    const int32_t width = std::min(size.width + 2 * WS_LABEL_PADDING, room.width());
    if (view() != LVS_ICON)
        return {room.left, room.top, room.left + width, room.bottom};
    return WsRect::at({room.center().x - width / 2, room.top},
                      {width, std::min(size.height + 2 * WS_IMAGE_GAP, room.height())});
}

// Clears all of the record but the point, then tries state image, image and label in this order.
// The loop goes on after a hit, so where icons overlap the later item wins, which is also the one
// paint draws on top.
int32_t WsListView::hit_test(WsListHit& hit) const {
    hit = {hit.point};
    if (!viewport().contains(hit.point))
        return -1;
    for (const int32_t item : items_in(WsRect::at(hit.point, {1, 1}))) {
        const std::u16string text = text_of(item);
        // The item may have gone while its text was fetched, and parts_of needs one that exists.
        if (!exists(item))
            break;
        const Parts parts = parts_of(item);
        const WsRect label = view() == LVS_ICON ? label_box(parts, text) : parts.label;
        if (parts.state_image.contains(hit.point))
            hit = {hit.point, LVHT_ONITEMSTATEICON, item};
        else if (parts.image.contains(hit.point))
            hit = {hit.point, LVHT_ONITEMICON, item};
        else if (full_rows() || label.contains(hit.point))
            hit = {hit.point, LVHT_ONITEMLABEL, item};
    }
    return hit.item;
}

int32_t WsListView::neighbour(int32_t item, WsDirection direction) const {
    if (!exists(item))
        return -1;
    const bool sideways = direction == WsDirection::Left || direction == WsDirection::Right;
    const int32_t sign = direction == WsDirection::Left || direction == WsDirection::Up ? -1 : 1;
    if (!any_positioned_) {
        // Up and Down stay within a line in the list view, Left and Right in the others.
        const bool in_line = sideways != (view() == LVS_LIST);
        const int32_t next = item + sign * (in_line ? 1 : cells_in_line_);
        // A step within a line must not wrap: with 5 in a line, Right from item 4 would be item 5,
        // but 5 / 5 differs from 4 / 5, so the result is -1. Down from 4 gives 9 if that exists.
        return exists(next) && (!in_line || next / cells_in_line_ == item / cells_in_line_) ? next : -1;
    }
    // The nearest one wins, where a step aside counts for more than one ahead.
    constexpr int64_t ASIDE_WEIGHT = 4;
    int32_t nearest = -1;
    int64_t least = INT64_MAX;
    for (int32_t other = 0; other < count(); ++other) {
        const WsPoint way = item_rect(other).origin() - item_rect(item).origin();
        const int32_t ahead = sign * (sideways ? way.x : way.y);
        // An icon 100 ahead and level counts 100, while one 50 ahead and 20 aside counts 50 + 4 *
        // 20 = 130, so the first one wins.
        const int64_t distance = ahead + ASIDE_WEIGHT * std::abs(sideways ? way.y : way.x);
        // Requiring ahead > 0 leaves out the item itself and all that is level or behind. On a tie
        // the lower index stays.
        if (ahead > 0 && distance < least) {
            nearest = other;
            least = distance;
        }
    }
    return nearest;
}

// With LVS_AUTOARRANGE the call succeeds but moves nothing. Positions are held between 0 and 1 <<
// 24, which leaves ample room in 32 bits for adding a cell's size.
bool WsListView::set_position(int32_t item, WsPoint position) {
    if (!exists(item) || !shows_icons())
        return false;
    if (!has_style(LVS_AUTOARRANGE)) {
        items_[item]->position = {std::clamp(position.x, 0, MAX_POSITION),
                                  std::clamp(position.y, 0, MAX_POSITION)};
        any_positioned_ = true;
        changed();
    }
    return true;
}

void WsListView::forget_positions() {
    if (!std::exchange(any_positioned_, false))
        return;
    // Clearing the flag isn't enough, since item_rect uses any position that is still stored. The
    // caller has to call changed().
    for (const auto& item : items_)
        item->position.reset();
}

// Settles first, because both the sort and grid_place need the current cell size and line length.
void WsListView::arrange() {
    settle();
    if (!any_positioned_)
        return;
    std::vector<int32_t> order(items_.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](int32_t item) {
        const WsPoint middle = item_rect(item).center();
        // Icons are ordered by the row in which their middle lies, then from left to right. With
        // cells 90 high, middles at 40 and 85 share row 0 and x decides, while one at 95 belongs
        // to row 1.
        return std::tuple(middle.y / cell_.height, middle.x, middle.y);
    });
    // If the icons already follow the items' order, plain slots describe them and the positions
    // can go. Otherwise slot and index differ, so each keeps a position: an order of 2, 0, 1 puts
    // item 2 in slot 0.
    if (std::ranges::is_sorted(order)) {
        forget_positions();
    } else {
        for (int32_t slot = 0; slot < count(); ++slot)
            items_[order[slot]]->position = grid_place(slot);
    }
    changed();
}

void WsListView::invalidate_item(int32_t item) {
    if (exists(item))
        invalidate(to_client(item_rect(item)));
}

// --- Painting ----------------------------------------------------------------------------------------------

WsBrush WsListView::background(WsDc dc) const {
    return shows_parent_ ? ask_colors(dc, WM_CTLCOLORSTATIC) : WsItemView::background(dc);
}

void WsListView::paint(WsPainter& painter) {
    paint_background(painter);
    if (!background_pixels_.empty())
        ws_draw_surface(painter.dc(), WsRect::at(background_.offset, background_pixels_.drawn_size()),
                        background_pixels_);

    // Keeps rows that are scrolled partly out at the top from being painted over the header's
    // strip.
    const auto clip = painter.clip_to(viewport());
    if (view() == LVS_REPORT && has_extended(LVS_EX_GRIDLINES))
        paint_grid(painter);
    if (view() != LVS_REPORT || header_->count() > 0) {
        for (const int32_t item : items_in(painter.clip_box()))
            paint_item(painter, item);
    }
    // The band comes last so that it tints the items under it. It is kept in content coordinates,
    // like the items.
    if (!band_.empty()) {
        ws_fill_color(painter.dc(), to_client(band_), ws_color(COLOR_ACCENT), BAND_OPACITY);
        painter.frame(to_client(band_), ws_color(COLOR_ACCENT));
    }
}

void WsListView::paint_grid(WsPainter& painter) const {
    const WsRect area = viewport();
    const WsColor color = ws_mix(back_color(), ws_color(COLOR_LINE), 50);
    // The lines continue below the last item. They start from the viewport's top without the
    // vertical offset, which relies on scrolling by whole rows, the unit that lay_out sets.
    for (int32_t y = area.top + cell_.height - 1; y < area.bottom; y += cell_.height)
        painter.horizontal_line(area.left, area.right, y, color);
    for (int32_t column = 0; column < header_->count(); ++column)
        painter.frame(header_->cell(column, area.moved({-scroll_origin().x, 0})), color, BF_RIGHT);
}

// The editor may be smaller than the label in whose place it is.
void WsListView::paint_item(WsPainter& painter, int32_t item) {
    std::u16string text = text_of(item);
    if (!exists(item))
        return;
    const bool is_edited = editor() && items_[item]->serial == edited_;
    if (is_edited)
        text.clear();
    const uint32_t state = state_of(item);
    const Parts parts = parts_of(item);
    const WsRect box = label_box(parts, text);
    const WsRect marked = full_rows() ? parts.whole : is_edited ? WsRect{} : box;
    // A drop target looks selected and focused even if the view has neither the focus nor
    // LVS_SHOWSELALWAYS.
    const bool target = state & LVIS_DROPHILITED;
    const WsLook look = {.disabled = !enabled(),
                         .hot = item == hot_,
                         .focused = focused() || target,
                         .selected = target ||
                                     (state & LVIS_SELECTED && (focused() || has_style(LVS_SHOWSELALWAYS)))};
    if (text_back_color_ != back_color() && background_pixels_.empty())
        painter.fill(view() == LVS_REPORT ? parts.whole : box, text_back_color_);
    const WsColor color = painter.item(marked, look, text_color());
    {
        // Holds images and label inside the first column. The clip ends with this block, before
        // the other columns are painted.
        const auto clip = painter.clip_to(view() == LVS_REPORT ? header_->cell(0, parts.whole) : parts.whole);
        const int32_t state_image = ws_state_image_of(state);
        if (image_lists_[LVSIL_STATE])
            paint_image(painter, image_lists_[LVSIL_STATE], state_image - 1, parts.state_image);
        else if (state_image && has_extended(LVS_EX_CHECKBOXES))
            painter.check_box(parts.state_image, state_image == WS_ITEM_CHECKED ? WsCheck::On : WsCheck::Off,
                              {.disabled = look.disabled});
        if (full_rows() && look.selected && images() && items_[item]->label.image >= 0)
            painter.picture_ground(parts.image, back_color());
        paint_image(painter, images(), items_[item]->label.image, parts.image, state & LVIS_CUT,
                    ws_overlay_of(state));

        // Declared outside the condition so that the font lives until the text has been drawn with
        // it.
        WsOwned underlined;
        if (has_extended(LVS_EX_ONECLICKACTIVATE | LVS_EX_TWOCLICKACTIVATE) &&
            has_extended(look.hot ? LVS_EX_UNDERLINEHOT : LVS_EX_UNDERLINECOLD)) {
            underlined = font_variant(false, true);
            painter.set_font(underlined);
        }
        const uint32_t format = label_format() | reading();
        const WsRect room = box.inset(WS_LABEL_PADDING, view() == LVS_ICON ? WS_IMAGE_GAP : 0);
        painter.text(text, room, color, format);
    }
    // Without full rows only the label is marked, so the other columns take the colour of an
    // unmarked text.
    if (view() == LVS_REPORT)
        paint_sub_items(painter, item, parts.whole, full_rows() ? color : ws_label_color(look, text_color()));
    if (state & LVIS_FOCUSED && focused() && !look.selected)
        painter.focus_ring(marked);
}

void WsListView::paint_sub_items(WsPainter& painter, int32_t item, const WsRect& row, WsColor color) {
    for (int32_t column = 1; column < header_->count(); ++column) {
        WsRect rect = header_->cell(column, row).inset(WsHeader::PADDING, 0);
        // Tested before the text is fetched, so columns out of sight cost no text_of call.
        if (rect.empty() || !painter.visible(rect))
            continue;
        const uint32_t format = DT_CELL | header_->column(column)->alignment | reading();
        const int32_t image = cell_of(item, column).image;
        if (image >= 0 && images() && has_extended(LVS_EX_SUBITEMIMAGES)) {
            const auto clip = painter.clip_to(rect);
            const int32_t width = ws_image_list_size(images()).width;
            paint_image(painter, images(), image, {rect.left, rect.top, rect.left + width, rect.bottom});
            rect.left += width + WS_LABEL_PADDING;
        }
        painter.text(text_of(item, column), rect, color, format);
    }
}
