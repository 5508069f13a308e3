/*
 * Paints the lines of an object, and works out from the same geometry where an editor or a fold
 * sign lies and how high a row must be. A caller builds a LinePainter and hands it lines one at a
 * time. Rows pass through their cells to the text, while groups, head and foot share one routine
 * that lets values spread over free room. Cell values come through text_of, which gives nothing
 * once the object's stamp has changed. Methods set the font before they draw, as the painter keeps
 * the last one. Without an activity there is no selection, current row or fold sign.
 */
#include "rbe/grid/rbe_look.h"

#include "rbe/grid/rbe_presentation.h"
#include "rbe/object/rbe_items.h"
#include "shr/text/shr_bidi.h"

namespace rbe {
namespace {

constexpr int32_t LEVEL_INDENT = 18;
constexpr int32_t RING = 2;         // round the current cell
constexpr int32_t EDIT_PADDING = 2; // above and below the text of an edit with several lines

WsColor paled(WsColorIndex color, int32_t percent) {
    return ws_mix(ws_color(color), ws_color(COLOR_WINDOW), percent);
}

WsColor grid_line() {
    return paled(COLOR_LINE, 55);
}

// The last pixel across and down is the grid line's.
WsRect within_lines(const WsRect& cell) {
    return {cell.left, cell.top, cell.right - 1, cell.bottom - 1};
}

// In a row that is high enough for more lines the first one is at the top, and else in the middle.
WsRect first_line(const WsRect& cell) {
    // The cut comes where a second line of text fits. With a line height of 22 and a font of 16, a
    // cell 37 high is given back whole, and one of 38 gives its top 22 pixels.
    const int32_t height = line_height();
    return cell.height() < height + ws_font_metrics(0).height
               ? cell
               : WsRect::at(cell.origin(), {cell.width(), height});
}

// The whole lines of text that have room in such a row.
WsRect lines_room(const WsRect& cell) {
    const WsRect room = within_lines(cell).inset(0, text_top());
    const int32_t height = ws_font_metrics(0).height;
    // The division drops what is left of a line: a room of 50 with a font of 16 gives 50 / 16 * 16
    // = 48, so three lines and no sliver of a fourth.
    return WsRect::at(room.origin(), {room.width(), room.height() / height * height});
}

} // namespace

bool has_drop_button(const Item& item) {
    // A field that can't be edited has no button, even when it has choices.
    return item.is_editable() &&
           (item.has_choices() || item.type == RbType::Date || item.type == RbType::DateTime);
}

int32_t height_for(const Item& item, TextView text, int32_t cell_width) {
    const int32_t room = cell_width - 1 - 2 * CELL_PADDING;
    const WsFontMetrics font = ws_font_metrics(0);
    // An upper bound that saves measuring: if every character were as wide as the widest and the
    // sum still fits, the text can't wrap. A line break in it rules this out, however short it is.
    const bool surely_fits =
        std::ssize(text) * font.max_width <= room && text.find_first_of(u"\r\n") == text.npos;
    // A column no wider than its padding leaves nothing to wrap in, so such a row keeps the usual
    // height.
    if (surely_fits || room <= 0 || !takes_more_lines(item))
        return line_height();
    // The usual line holds one line of text and some space around it. Taking out the font's height
    // and adding the measured one keeps that space: 22 - 16 + 48 = 54 for three lines.
    return line_height() - font.height + ws_measure_text(0, text, DT_NOPREFIX | DT_WORDBREAK, room).height;
}

bool takes_more_lines(const Item& item) {
    return item.type == RbType::String || item.has_choices();
}

// It compares with first_line instead of testing the height again, so the painted text, the editor
// and this answer change over at the same height.
bool is_wrapping(const WsRect& cell, const Item& field) {
    return takes_more_lines(field) && first_line(cell) != cell;
}

WsRect editor_place(const WsRect& cell, const Item& field, TextView text) {
    WsRect room = within_lines(first_line(cell)).inset(RING, 0);
    room.right -= has_drop_button(field) ? DROP_BUTTON_WIDTH : 0;
    // A single line is centred and stays clear of the ring above and below. The height is capped
    // at that of a usual line, as a cell a little higher than that isn't cut by first_line.
    if (!is_wrapping(cell, field))
        return room.centered({room.width(), std::min(room.height(), line_height() - 1) - 2 * RING});
    const WsRect lines = lines_room(cell);
    // The ring is already off, so only the rest of the padding goes: a cell of 113 without a
    // button gives 108 - 8 = 100, the width that height_for breaks the text at.
    const int32_t width = room.width() - 2 * (CELL_PADDING - RING);
    const int32_t height = ws_measure_text(0, text, DT_WORDBREAK | DT_NOPREFIX, width).height;
    // The editor is as high as its text, but no higher than the whole lines that the cell has room
    // for. The negative inset then makes it larger above and below.
    return WsRect{room.left, lines.top, room.right, lines.top + std::min(height, lines.height())}.inset(
        0, -EDIT_PADDING);
}

// Levels count from 1: the sign of level 1 begins at the line's left edge, that of level 3 at 2 *
// 18 = 36 pixels from it. Group names begin where the sign ends.
WsRect fold_sign(const WsRect& line, int32_t level) {
    return WsRect::at({line.left + (level - 1) * LEVEL_INDENT, line.top},
                      {LEVEL_INDENT + CELL_PADDING, line.height()});
}

// The object and the painter are held by reference and must outlive this one. Columns and
// definition are its own, so places and items still match after the object has got others.
LinePainter::LinePainter(Object& object, const Columns& columns, const WsPainter& painter, int32_t left,
                         std::optional<Activity> activity)
    : object_(object), stamp_(object.stamp()), definition_(object.kept_definition()), columns_(columns),
      painter_(painter), left_(left), reads_right_to_left_(object.reads_right_to_left()), is_live_(activity),
      activity_(activity.value_or(Activity{})) {}

WsRect LinePainter::cell_of(const WsRect& line, const Place& place) const {
    return {left_ + place.left, line.top, left_ + place.right, line.bottom};
}

uint32_t LinePainter::format_of(const Item& item) const {
    if (reads_right_to_left_)
        return DT_CELL | DT_RIGHT | DT_RTLREADING;
    // A number with choices is shown by a name, and so stands on the left like other text.
    return DT_CELL | (rb_is_number(item.type) && !item.has_choices() ? DT_RIGHT : DT_LEFT);
}

void LinePainter::cell_text(const WsRect& cell, const Item& item, TextView text, WsColor color) const {
    const bool wraps = is_wrapping(cell, item);
    uint32_t format = format_of(item) | (shr_begins_right_to_left(text) ? DT_RTLREADING : 0u);
    // Words can't break while the text is held to a single centred line, so those flags have to go
    // first.
    if (wraps) // Tall accents reach out of the first line.
        format = (format & ~(DT_SINGLELINE | DT_VCENTER)) | DT_WORDBREAK | DT_NOCLIP;
    // Both rooms leave out the grid line. The padding is taken off here, so callers pass the cell
    // with none removed.
    const WsRect room = wraps ? lines_room(cell) : within_lines(first_line(cell));
    painter_.text(text, room.inset(CELL_PADDING, 0), color, format);
}

WsColor LinePainter::ink(WsColorIndex color) const {
    return ws_color(activity_.disabled ? COLOR_GRAYTEXT : color);
}

// The current cell shows what has been typed into it, and a choice that still stands there by its name.
Text LinePainter::text_of(int32_t row, RbColumn item) const {
    // This is asked before each value, as the formula of the cell before may have changed the
    // object.
    if (is_outdated())
        return {};
    // The typed text belongs to the cursor's cell alone. On paper the stored value is shown even
    // there.
    if (!is_live_ || !object_.edit || object_.cursor() != Cell{row, item})
        return shown_text(object_, item, item_value(object_, row, item));
    const Item& field = definition_->item(item);
    // Without choices there is nothing to look up. Where the typed text can't be read as a value,
    // it is shown as it was typed.
    const std::optional<Value> value =
        field.has_choices() ? read_value(*object_.culture, field, *object_.edit) : std::nullopt;
    return value ? shown_text(object_, item, *value) : *object_.edit;
}

// --- Head and foot -----------------------------------------------------------------------------------------

void LinePainter::titles(const WsRect& rect) const {
    constexpr int32_t DIVIDER_INSET = 5;
    painter_.fill(rect, ws_color(COLOR_BTNFACE));
    painter_.set_font(ws_bold_font());
    for (const Place& place : columns_.of({})) {
        const WsRect cell = cell_of(rect, place);
        if (const Item& item = definition_->item(place.item); item.has_value() && cell.intersects(rect))
            painter_.text(item.title, within_lines(cell).inset(CELL_PADDING, 0), ink(COLOR_GLYPH),
                          format_of(item));
        // The divider is drawn for columns without a title too, so the edges of all of them can be
        // seen.
        painter_.vertical_line(cell.right - 1, cell.top + DIVIDER_INSET, cell.bottom - DIVIDER_INSET,
                               ws_color(COLOR_LINE));
    }
    painter_.frame(rect, ws_color(COLOR_LINE), BF_BOTTOM);
}

void LinePainter::summary(const WsRect& rect, Band::Kind head_or_foot) const {
    painter_.fill(rect, ws_color(COLOR_BTNFACE));
    // Row 0 marks the buttons here as standing outside the rows. The inset keeps the items off the
    // line that is drawn along the edge.
    band_items(rect.inset(0, 1), {head_or_foot}, 0, left_);
    painter_.frame(rect, ws_color(COLOR_LINE), head_or_foot == Band::Foot ? BF_TOP : BF_BOTTOM);
}

// A value may reach into the free room on its left, then on its right, and has its title before it where that
// fits too. What stands before the first item pushes it to the right as far as there is room. The result is
// where the first item begins.
int32_t LinePainter::band_items(const WsRect& rect, Band band, int32_t row, int32_t from) const {
    // On paper the room ends with the page. The screen shows all of it as it is scrolled.
    const WsRect page = is_live_ ? WsRect{INT32_MIN, rect.top, INT32_MAX, rect.bottom} : rect;
    // With no items at all this is the result, and the caller has the whole line to itself.
    int32_t first = rect.right;
    const std::span<const Place> places = columns_.of(band);
    for (const Place& place : places) {
        const Item& item = definition_->item(place.item);
        const WsRect cell = cell_of(rect, place);
        // An item takes the end of what came before and leaves its own right edge for the next.
        // This happens before the page is tested, so items that are passed over still count.
        const int32_t before = std::max(std::exchange(from, cell.right), page.left);
        if (cell.right <= page.left || cell.left >= page.right)
            continue;
        if (item.kind == ItemKind::Button) {
            button({cell.left, cell.top, cell.right - 1, cell.bottom}, {row, place.item});
            first = std::min(first, cell.left);
            continue;
        }
        const Text text = text_of(std::max(row, 1), place.item); // In head and foot a field is that of row 1.
        const int32_t width = ws_text_extent(ws_bold_font(), text).width;
        const int32_t next = &place == &places.back() ? rect.right : cell_of(rect, *(&place + 1)).left;
        const int32_t end = std::min(next, page.right);
        // Take a cell from 150 to 240, the next item at 300 and a value 60 wide. The furthest
        // start is 300 - 12 - 60 = 228. If what came before ends at 100, the room begins there; at
        // 180 it is pushed to 180, and at 250 it stops at 228.
        const int32_t left =
            std::min(before, std::max(cell.left, end - 2 * CELL_PADDING - width)); // It pushes no further.
        WsRect room = WsRect{left, cell.top, cell.right - 1, cell.bottom}.inset(CELL_PADDING, 0);
        const int32_t title = ws_text_extent(0, item.title).width;
        if (width > room.width()) {
            // The larger of the two is taken, as std::clamp needs its upper bound to be no lower
            // than the lower one.
            const int32_t most = std::max(end - CELL_PADDING, room.right);
            const int32_t with_title = room.left + (title ? title + CELL_PADDING : 0) + width;
            // Going on from a start at 180, the room is 186 to 233, too narrow for 60, and may
            // grow to 294. A title of 40 needs 186 + 46 + 60 = 292, so it stays. One of 45 would
            // need 297, so the room ends at 246 and the title is left out.
            room.right = std::clamp(with_title <= most ? with_title : room.left + width, room.right, most);
            // The next item has to begin after a value that ran out of its cell.
            from = std::max(from, room.right + CELL_PADDING);
        }
        painter_.set_font(ws_bold_font());
        painter_.text(text, room, ink(COLOR_BTNTEXT), DT_CELL | DT_RIGHT);
        room.right -= width + CELL_PADDING;
        painter_.set_font(0);
        // The room may be negative by now. Then even an empty title fails the test, and the room's
        // end is left alone.
        if (title <= room.width()) {
            painter_.text(item.title, room, ink(COLOR_3DDKSHADOW), DT_CELL | DT_RIGHT);
            room.right -= title;
        }
        border(cell, item.border);
        first = std::min(first, room.right);
    }
    return first;
}

// --- Groups and rows ---------------------------------------------------------------------------------------

void LinePainter::line(const WsRect& rect, const Line& line) const {
    if (is_outdated())
        return;
    if (line.level)
        group(rect, line);
    else
        row(rect, line.row);
}

void LinePainter::group(const WsRect& rect, const Line& line) const {
    const Group shown = {line.row, line.level};
    const RowRange rows = object_.group_of(line.row, line.level);
    const WsRect sign = fold_sign({left_, rect.top, rect.right, rect.bottom}, line.level);
    const bool selected = is_live_ && is_selected(object_, shown);
    painter_.fill(rect, selected ? ws_color(COLOR_PRESSED) : paled(COLOR_BTNFACE, 25));
    painter_.frame(rect, grid_line(), BF_BOTTOM);
    if (is_live_)
        painter_.glyph(is_folded(object_, shown) ? WsGlyph::ArrowRight : WsGlyph::ArrowDown, sign,
                       ink(COLOR_GLYPH));

    // The name and count are measured before the items are placed, since they push the items, and
    // drawn afterwards, since the items decide where they must end.
    const Text name = group_name(line);
    const int32_t name_end = sign.right + ws_text_extent(ws_bold_font(), name).width;
    const Text count = u'(' + number_text(rows.last - rows.first + 1) + u')'; // "High Street 7" is a house.
    const int32_t count_end = name_end + CELL_PADDING + ws_text_extent(0, count).width;
    const int32_t end = band_items(within_lines(rect), line.band(), line.row, count_end);
    // band_items has left another font behind.
    painter_.set_font(ws_bold_font());
    painter_.text(name, {sign.right, rect.top, end, rect.bottom - 1}, ink(COLOR_BTNTEXT));
    painter_.set_font(0);
    // The count is dropped whole rather than cut, as part of a number would read as another
    // number.
    if (count_end <= end)
        painter_.text(count, {name_end + CELL_PADDING, rect.top, end, rect.bottom - 1},
                      ws_color(COLOR_GRAYTEXT));
}

void LinePainter::group_again(const WsRect& rect, const Line& line) const {
    if (is_outdated())
        return;
    // The sign isn't drawn, but its width is left free, so the name stands where it does in the
    // group's own line.
    const WsRect sign = fold_sign({left_, rect.top, rect.right, rect.bottom}, line.level);
    painter_.fill(rect, paled(COLOR_BTNFACE, 25));
    painter_.frame(rect, grid_line(), BF_BOTTOM);
    painter_.set_font(ws_bold_font());
    painter_.text(group_name(line), {sign.right, rect.top, rect.right, rect.bottom - 1}, ink(COLOR_BTNTEXT));
}

Text LinePainter::group_name(const Line& line) const {
    Text name;
    // The group's first row supplies the values. The comma depends on what is there so far: an
    // empty value followed by "7" gives "7", not ", 7".
    for (const RbColumn field : definition_->groups[line.level - 1])
        name +=
            (name.empty() ? u"" : u", ") + shown_text(object_, field, item_value(object_, line.row, field));
    return name.empty() ? u"\u2013" : name;
}

void LinePainter::row(const WsRect& rect, int32_t row) const {
    const bool is_current = is_live_ && row == object_.cursor().row;
    const bool selected = is_live_ && object_.rows().is_selected(object_.rows().slot(row));
    // The background goes first, then the selection over it, which also gives the colour that text
    // needs to be read on it.
    painter_.fill(rect, is_current ? paled(COLOR_HOVER, activity_.focused ? 0 : 35) : ws_color(COLOR_WINDOW));
    const WsColor color = painter_.item(
        rect, {.disabled = activity_.disabled, .focused = activity_.focused, .selected = selected},
        ws_color(COLOR_WINDOWTEXT));
    const WsColor lines = selected && activity_.focused ? paled(COLOR_HIGHLIGHT, 25) : grid_line();
    painter_.frame(rect, lines, BF_BOTTOM);
    painter_.set_font(0);
    if (is_current)
        indicator(rect, selected ? color : ink(COLOR_ACCENT));
    for (const Place& place : columns_.of({})) {
        const WsRect area = cell_of(rect, place);
        // Cells out of sight are passed over before their text is asked for, so their formulas
        // aren't computed.
        if (!area.intersects(rect) || !painter_.visible(area))
            continue;
        painter_.frame(area, lines, BF_RIGHT);
        // Without the focus the current cell looks like its neighbours, and only the row stands
        // out.
        if (is_current && activity_.focused && place.item == object_.cursor().column)
            current_cell(area);
        else
            cell(area, row, place.item, color);
    }
}

void LinePainter::cell(const WsRect& rect, int32_t row, RbColumn number, WsColor color) const {
    const Item& item = definition_->item(number);
    if (item.kind == ItemKind::Button)
        return button(within_lines(rect), {row, number});
    border(rect, item.border);
    cell_text(rect, item, text_of(row, number), color);
}

void LinePainter::current_cell(const WsRect& rect) const {
    const auto [row, number] = object_.cursor();
    const Item& item = definition_->item(number);
    WsRect free = rect;
    // This covers the row's colour and any selection, so the text can have the normal window
    // colour.
    painter_.fill(rect, ws_color(COLOR_WINDOW));
    if (has_drop_button(item)) {
        const WsRect line = first_line(rect);
        // cell_text takes off the padding itself, so only 20 - 6 = 14 pixels go here.
        free.right -= DROP_BUTTON_WIDTH - CELL_PADDING;
        painter_.glyph(item.has_choices() ? WsGlyph::ArrowDown : WsGlyph::Calendar,
                       {rect.right - DROP_BUTTON_WIDTH - RING, line.top, rect.right - RING, line.bottom},
                       ink(COLOR_GLYPH));
    }
    cell_text(free, item, text_of(row, number), ink(COLOR_WINDOWTEXT));
    // The ring comes last, so nothing in the cell is painted over it.
    ws_draw_sides(painter_.dc(), rect, ink(COLOR_ACCENT), BF_RECT, RING);
}

void LinePainter::border(const WsRect& cell, RbBorder style) const {
    // The order matters: these names stand for the numbers of the styles, from 0 on. None and
    // numbers not listed draw nothing.
    enum { None, Shadow, Box, Resize, Underline, Lowered, Raised };
    const WsRect rect = within_lines(cell).inset(1);
    const WsColor dark = ws_color(COLOR_BTNSHADOW), light = ws_color(COLOR_3DLIGHT);
    switch (static_cast<int>(style)) {
    // A shadow is a box with thicker sides at the right and bottom, so it goes on into the next
    // case.
    case Shadow: ws_draw_sides(painter_.dc(), rect, dark, BF_RIGHT | BF_BOTTOM, 2); [[fallthrough]];
    case Box: return painter_.frame(rect, dark);
    case Resize: return ws_draw_sides(painter_.dc(), rect, dark, BF_RECT, 2);
    case Underline: return painter_.frame(rect, dark, BF_BOTTOM);
    case Lowered:
    case Raised:
        // The light frame goes all round, and two dark sides then cover half of it.
        painter_.frame(rect, light);
        return painter_.frame(rect, dark,
                              static_cast<int>(style) == Lowered ? BF_LEFT | BF_TOP : BF_RIGHT | BF_BOTTOM);
    }
}

void LinePainter::button(const WsRect& cell, Spot spot) const {
    const WsRect rect = cell.inset(CELL_PADDING / 2, 2);
    // A pressed button looks so only while the pointer is on it, and comes up again when it is
    // dragged off.
    const bool hot = spot == activity_.hot;
    painter_.button(
        rect, {.disabled = activity_.disabled, .hot = hot, .pressed = hot && spot == activity_.pressed});
    painter_.set_font(0);
    painter_.text(definition_->item(spot.item).title, rect, ink(COLOR_BTNTEXT), DT_CELL | DT_CENTER);
}

void LinePainter::indicator(const WsRect& line, WsColor color) const {
    const std::optional<Indicator>& mark = presentation(object_).indicator;
    if (!mark)
        return;
    // The mark's room is at the left edge of the line, above the grid line. An offset counts from
    // its corner; without one the mark is centred.
    const WsRect room = {left_, line.top, left_ + mark->room(), line.bottom - 1};
    const WsRect rect =
        mark->offset ? WsRect::at(room.origin() + *mark->offset, mark->size()) : room.centered(mark->size());
    // A picture may be larger than the room. The clip lasts as long as this object, so it needs a
    // name.
    const WsPainter::Clip clip = painter_.clip_to(room);
    if (mark->picture)
        mark->picture->draw(painter_.dc(), rect.origin());
    else
        painter_.glyph(WsGlyph::ArrowRight, rect, color);
}

} // namespace rbe
