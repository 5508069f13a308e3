/*
 * Shapes a text once, in the constructor, and answers later questions from that result: lines and
 * sizes, the way from a position to a point and back, steps of the caret, and drawing. Position
 * and point meet in the places, indexed by UTF-16 unit, which hold a unit's x and its signed
 * advance. Drawing first claims the rectangles it may touch and rasterises only if it gets some.
 */
#include "ws/draw/ws_text_layout.h"

#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_draw.h"

WsTextLayout::WsTextLayout(WsFont font, std::u16string_view text, const WsLayoutOptions& options) {
    const auto object = ws_find_font(font);
    shaped = object->typeface().shape(text, options);
    height = object->typeface().metrics.height;
}

std::span<const WsTextLine> WsTextLayout::lines() const {
    return shaped->lines;
}

WsSize WsTextLayout::size() const {
    return {std::ranges::max(lines(), {}, &WsTextLine::width).width,
            static_cast<int32_t>(lines().size()) * height};
}

size_t WsTextLayout::line_of(size_t position) const {
    return std::ranges::upper_bound(lines(), position, {}, &WsTextLine::start) - lines().begin() - 1;
}

WsPoint WsTextLayout::point_of(size_t position) const {
    const size_t line = line_of(position);
    return {x_of(line, position), static_cast<int32_t>(line) * height};
}

int32_t WsTextLayout::x_of(size_t line, size_t position) const {
    const WsTextLine& row = lines()[std::min(line, lines().size() - 1)];
    // The place at row.end() belongs to the next line or lies past the text, so the edge at which
    // the writing ends is given instead.
    if (position >= row.end())
        return shaped->right_to_left ? 0 : row.width;
    return shaped->places[std::max(position, row.start)].x;
}

size_t WsTextLayout::position_at(WsPoint point) const {
    const size_t line = std::min<size_t>(std::max(point.y, 0) / height, lines().size() - 1);
    const WsTextLine& row = lines()[line];
    // The end of a broken line already belongs to the next one, so the search stops at the caret
    // stop before it.
    const size_t last = line + 1 == lines().size() ? row.end() : previous_position(row.end());
    const auto distance = [&](size_t position) {
        // In 64 bits, as the difference of two far coordinates may not fit into 32.
        return std::abs(int64_t{x_of(line, position)} - point.x);
    };
    size_t nearest = row.start;
    for (size_t position = row.start; position < last;) {
        position = next_position(position);
        // Each stop is compared, since x needn't rise with the position where directions mix. A
        // tie goes to the later one: with stops at x = 8 and 16, a point at 12 gives the second.
        if (distance(position) <= distance(nearest))
            nearest = position;
    }
    return nearest;
}

size_t WsTextLayout::next_position(size_t position) const {
    const size_t end = lines().back().end();
    size_t next = position < end ? position + 1 : end;
    while (next < end && !shaped->places[next].caret_stop)
        next++;
    return next;
}

size_t WsTextLayout::previous_position(size_t position) const {
    size_t previous = position > 0 ? std::min(position - 1, lines().back().end()) : 0;
    while (previous > 0 && !shaped->places[previous].caret_stop)
        previous--;
    return previous;
}

WsTextLayout::Unit WsTextLayout::unit(size_t position) const {
    const WsShapedText::Place& place = shaped->places[position];
    // The advance is negative where the writing runs to the left.
    return {std::abs(place.advance), place.caret_stop, place.may_begin_line};
}

void WsTextLayout::draw(WsDc dc, WsPoint at, WsColor color) const {
    for (size_t line = 0; line < lines().size(); line++)
        draw_line(dc, line, ws_within_reach(at) + WsPoint{0, static_cast<int32_t>(line) * height}, color);
}

void WsTextLayout::draw_line(WsDc dc, size_t line, WsPoint at, WsColor color) const {
    const WsCanvas canvas(dc);
    if (!canvas || color == WS_NO_COLOR || line >= lines().size())
        return;
    const WsPoint corner = ws_within_reach(at);
    // With a height of 20, the claim reaches 10 pixels further on each side than the line's own
    // box.
    const int32_t overhang = height / 2; // Italics and tall accents reach out of their line.
    const std::vector<WsRect> parts =
        canvas.claim(canvas.dots(WsRect::at(corner, {lines()[line].width, height}).inset(-overhang)));
    if (!parts.empty())
        shaped->draw_line(canvas.raster(parts, canvas.dots(corner) + canvas.origin()), line, ws_pixel(color),
                          0);
}

void WsTextLayout::draw_line(WsDc dc, size_t line, WsPoint at, WsColor color,
                             const Selection& selection) const {
    const WsRegion selected = area_of(line, selection.from, selection.to).moved(ws_within_reach(at));
    if (selected.empty())
        return draw_line(dc, line, at, color);
    {
        // The line is drawn twice under opposite clips, so a glyph across the edge of the
        // selection gets each colour on its own side. The first clip must end with this block:
        // with both in force nothing would be left to draw on.
        const WsSavedDc saved(dc);
        ws_exclude_clip(dc, selected);
        draw_line(dc, line, at, color);
    }
    const WsSavedDc saved(dc);
    ws_intersect_clip(dc, selected);
    ws_fill_color(dc, selected.bounds(), selection.back);
    draw_line(dc, line, at, selection.text);
}

void WsTextLayout::draw_turned(WsDc dc, WsPoint at, WsColor color, double degrees) const {
    const WsCanvas canvas(dc);
    if (!canvas || color == WS_NO_COLOR)
        return;
    const WsPoint corner = ws_within_reach(at);
    // Enough for any angle. With width 100 and height 20 the far corner is about 102 away, and the
    // reach is 140.
    const int32_t reach = lines().front().width + 2 * height;
    const std::vector<WsRect> parts = canvas.claim(canvas.dots(WsRect::at(corner, {}).inset(-reach)));
    if (!parts.empty())
        shaped->draw_line(canvas.raster(parts, canvas.dots(corner) + canvas.origin()), 0, ws_pixel(color),
                          degrees);
}

// Where the two directions of writing meet, a stretch of the text is several stretches of the line.
WsRegion WsTextLayout::area_of(size_t line, size_t from, size_t to) const {
    WsRegion area;
    if (line >= lines().size())
        return area;
    const WsTextLine& row = lines()[line];
    WsRect stretch;
    // The two ends may come in either order, and are cut to this line.
    for (size_t unit = std::max(std::min(from, to), row.start);
         unit < std::min(std::max(from, to), row.end()); unit++) {
        const WsShapedText::Place& place = shaped->places[unit];
        const auto [left, right] = std::minmax({place.x, place.x + place.advance});
        const WsRect cell = {left, 0, right, height};
        // Cells that touch grow one stretch; a gap closes it and starts another. Cells 0-8, 8-16
        // and 40-48 give 0-16 and 40-48.
        if (cell.left > stretch.right || cell.right < stretch.left)
            area.unite(std::exchange(stretch, {}));
        stretch = stretch.united(cell);
    }
    area.unite(stretch);
    return area;
}
