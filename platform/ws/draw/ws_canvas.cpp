/*
 * Fills and strokes rectangles and paths on a surface or a page. Shapes arrive in dots; what is
 * drawn goes through `claim`, which cuts it to the clip and marks the damage, and is then either
 * written into the pixels or handed to the graphics module. On a page a rectangle becomes a path,
 * as there are no pixels to change. A patterned brush lays down the gap colour first and its tile
 * over it.
 */
#include "ws/draw/ws_canvas.h"

#include <cmath>

namespace {

// A remainder that is not negative, so that tiles repeat evenly left of and above their origin:
// for -3 and a period of 8, the rest is -3 and the result 5. The period must be above 0.
int32_t wrapped(int32_t value, int32_t period) {
    const int32_t rest = value % period;
    return rest < 0 ? rest + period : rest;
}

WsPath outline_of(const WsRect& rect) {
    const WsRect near = ws_within_reach(rect);
    const double left = near.left, top = near.top, right = near.right, bottom = near.bottom;
    return near.empty() ? WsPath()
                        : WsPath().polygon({{left, top}, {right, top}, {right, bottom}, {left, bottom}});
}

// Where a path has upright and level lines, which look blurred when they end within a dot.
struct StraightLines {
    // Closing counts as a line back to the last Move, while a curve only moves the current point.
    // The lists are sorted for the binary search in `dots`.
    explicit StraightLines(const WsPath& path) {
        WsPathPoint from;
        WsPathPoint start;
        for (const WsPath::Step& step : path.steps()) {
            const WsPathPoint to = step.verb == WsPath::Verb::Close ? start : step.to;
            if (step.verb == WsPath::Verb::Move)
                start = to;
            else if (step.verb != WsPath::Verb::Curve)
                add(from, to);
            from = to;
        }
        std::ranges::sort(upright);
        std::ranges::sort(level);
    }

    void add(WsPathPoint from, WsPathPoint to) {
        if (from.x == to.x && from.y != to.y)
            upright.push_back(to.x);
        else if (from.y == to.y && from.x != to.x)
            level.push_back(to.y);
    }

    std::vector<double> upright;
    std::vector<double> level;
};

} // namespace

// --- From pixels to dots -----------------------------------------------------------------------------------

WsPath WsCanvas::dots(const WsPath& path, double line_width) const {
    if (surface().scale().is_one())
        return path;
    const StraightLines straight(path);
    const double scale = surface().scale().factor();
    const auto dot = [&](double place, double offset, double start, const std::vector<double>& lines) {
        const double exact = (place + offset) * scale;
        const bool is_straight = std::ranges::binary_search(lines, place);
        return (is_straight ? std::floor(exact - line_width / 2 + 0.5) + line_width / 2 : exact) - start;
    };
    const WsPoint offset = dc->offset();
    const WsPoint start = origin();
    return WsPath(path).transform([&](WsPathPoint point) {
        return WsPathPoint{dot(point.x, offset.x, start.x, straight.upright),
                           dot(point.y, offset.y, start.y, straight.level)};
    });
}

// --- In dots -----------------------------------------------------------------------------------------------

std::vector<WsRect> WsCanvas::claim(const WsRect& rect) const {
    // A page's surface is empty, so the size of the paper is the limit there.
    const WsRect all = is_page() ? WsRect::of(dc->page.size) : surface().bounds();
    const WsRect area = ws_within_reach(rect).moved(origin()).intersected(all);
    std::vector<WsRect> parts;
    for (const WsRect& allowed : state().clip.rects()) {
        const WsRect part = surface().dots_of(allowed).intersected(area);
        if (part.empty())
            continue;
        parts.push_back(part);
        surface().damage(part);
    }
    return parts;
}

void WsCanvas::fill(const WsRect& rect, WsColor color, uint8_t opacity) const {
    if (color == WS_NO_COLOR)
        return;
    const WsPixel veil = ws_faded(ws_pixel(color), opacity);
    if (is_page())
        return fill(outline_of(rect), WsInk{veil});
    if (opacity != WS_OPAQUE)
        return for_each_pixel(rect, [&](WsPixel& pixel, WsPoint) { pixel = ws_over(veil, pixel); });
    for (const WsRect& part : claim(rect))
        surface().fill(part, ws_pixel(color));
}

// Gives the brush's own tile if it fits as it is; otherwise it makes one in `room`, which must
// live as long as the result is used. On a page of scale 1, a tile with a drawing of 8 by 8 is
// redrawn at 32 by 32.
const WsSurface& WsCanvas::tile_of(const WsBrushObject& brush, WsSurface& room) const {
    const WsScale scale = surface().scale();
    const int32_t fineness = fineness_of(brush);
    if (brush.tile.scale() == scale && fineness == 1)
        return brush.tile;
    WsSize size = scale.to_dots(brush.tile.drawn_size());
    size = {size.width * fineness, size.height * fineness};
    return room = brush.tile.has_drawing() ? brush.tile.redrawn(size) : brush.tile.stretched(size);
}

void WsCanvas::fill(const WsRect& rect, const WsBrushObject& brush) const {
    if (brush.tile.empty())
        return fill(rect, brush.color());
    if (is_page())
        return fill(outline_of(rect), brush);
    // With a transparent background the gap colour is WS_NO_COLOR, so this does nothing and the
    // old pixels show through the tile.
    fill(rect, state().gap_color());
    WsSurface room;
    const WsSurface& tile = tile_of(brush, room);
    const WsPoint origin = tile_origin();
    const WsSize size = tile.size();
    for_each_pixel(rect, [&](WsPixel& pixel, WsPoint at) {
        const WsPixel* tile_row = tile.row(wrapped(at.y - origin.y, size.height));
        pixel = ws_over(tile_row[wrapped(at.x - origin.x, size.width)], pixel);
    });
}

void WsCanvas::fill(const WsPath& path, const WsInk& ink) const {
    const std::vector<WsRect> parts = claim(path.bounds());
    if (!parts.empty() && ws_graphics())
        ws_graphics()->fill(raster(parts, origin()), path, ink);
}

void WsCanvas::fill(const WsPath& path, WsColor color, uint8_t opacity) const {
    if (color != WS_NO_COLOR)
        fill(path, WsInk{ws_faded(ws_pixel(color), opacity)});
}

void WsCanvas::fill(const WsPath& path, const WsBrushObject& brush) const {
    if (brush.tile.empty())
        return fill(path, brush.color());
    fill(path, state().gap_color());
    WsSurface room;
    // The fineness goes along because `tile_of` has enlarged the tile by it.
    fill(path, WsInk{.tile = &tile_of(brush, room),
                     .tile_origin = tile_origin(),
                     .tile_fineness = fineness_of(brush)});
}

void WsCanvas::stroke(const WsPath& path, WsColor color, const WsStroke& stroke, uint8_t opacity) const {
    if (color == WS_NO_COLOR)
        return;
    // Half of the line lies outside the path's bounds: a width of 3 reaches 1.5 dots, rounded up
    // to 2. Without this margin the claim would cut off its outer edge.
    const auto reach = static_cast<int32_t>(std::ceil(stroke.width / 2));
    const std::vector<WsRect> parts = claim(path.bounds().inset(-reach));
    if (!parts.empty() && ws_graphics())
        ws_graphics()->stroke(raster(parts, origin()), path, {ws_faded(ws_pixel(color), opacity)}, stroke);
}
