// Fills, lines and shapes, and the named operations that are made of them.
#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_draw.h"

#include <array>
#include <cmath>

namespace {

// Inverting with these bits leaves the alpha alone, and doing it twice restores the pixel.
constexpr WsPixel COLOR_BITS = 0x00FFFFFF;

// Lengths alternate between line and gap, beginning with a line, and are counted in line widths.
// Each pattern needs an even number of entries and a sum that divides the 24 of in_gap. Callers
// take an empty result to mean an unbroken line, which is also what PS_NULL and PS_INSIDEFRAME
// get. The arrays are static because the spans point into them.
std::span<const uint8_t> dashes_of(WsPenStyle style) {
    static constexpr uint8_t DASH[] = {18, 6};
    static constexpr uint8_t DOT[] = {3, 3};
    static constexpr uint8_t DASH_DOT[] = {9, 6, 3, 6};
    static constexpr uint8_t DASH_DOT_DOT[] = {9, 3, 3, 3, 3, 3};
    switch (style) {
    case PS_DASH: return DASH;
    case PS_DOT: return DOT;
    case PS_DASHDOT: return DASH_DOT;
    case PS_DASHDOTDOT: return DASH_DOT_DOT;
    default: return {};
    }
}

// Takes entries off the distance until it falls below zero; an odd entry is a gap. For PS_DASHDOT
// at 35, the rest is 11, then 2, then -4 at entry 1, so it is a gap. At 40 the rest is 16, 7, 1
// and then -2 at entry 2, so it is line. Without dashes there is no gap.
bool in_gap(std::span<const uint8_t> dashes, int64_t distance) {
    constexpr int64_t PERIOD = 24; // Every pattern repeats after so many pixels.
    int64_t rest = distance % PERIOD;
    for (size_t i = 0; !dashes.empty(); i++) {
        rest -= dashes[i % dashes.size()];
        if (rest < 0)
            return i % 2 == 1;
    }
    return false;
}

// The four sides' strips, which don't overlap. Those that aren't asked for are empty.
std::array<WsRect, 4> strips_of(const WsRect& whole, uint32_t sides, int32_t width) {
    // Top and bottom take the full width, and left and right get only the height between them.
    // ws_draw_focus_rect depends on this: a corner covered twice would be inverted back.
    WsRect rest = ws_within_reach(whole);
    // Each strip is held to the room that the earlier ones left. With a height of 3 and a width of
    // 2, the top takes 2, the bottom 1, and the left and right strips come out empty.
    const auto thickness = [&](WsSides side, int32_t room) {
        return sides & side ? std::max(std::min(width, room), 0) : 0;
    };
    const WsRect top = {rest.left, rest.top, rest.right, rest.top + thickness(BF_TOP, rest.height())};
    rest.top = top.bottom;
    const WsRect bottom = {rest.left, rest.bottom - thickness(BF_BOTTOM, rest.height()), rest.right,
                           rest.bottom};
    rest.bottom = bottom.top;
    const WsRect left = {rest.left, rest.top, rest.left + thickness(BF_LEFT, rest.width()), rest.bottom};
    rest.left = left.right;
    return {top,
            bottom,
            left,
            {rest.right - thickness(BF_RIGHT, rest.width()), rest.top, rest.right, rest.bottom}};
}

// Draws a line that is as thin as can be without its last point, and gives the distance that the pen has then
// come. Only the steps that cross the surface are taken, however long the line is. The points are dots.
int64_t thin_line(const WsCanvas& canvas, WsPoint from, WsPoint to, int64_t distance) {
    // The line advances one dot at a time along its longer direction, and the other coordinate
    // follows in proportion.
    const WsPoint way = to - from;
    const bool steep = std::abs(way.y) > std::abs(way.x);
    const int64_t steps = std::abs(steep ? way.y : way.x);
    // The surface as seen from the line's first point, so that steps can be compared with its
    // edges directly.
    const WsRect view = canvas.surface().bounds().moved(-canvas.origin() - from);
    const int64_t low = steep ? view.top : view.left;
    const int64_t high = steep ? view.bottom : view.right;
    const bool forwards = (steep ? way.y : way.x) > 0;
    // Rounds to the nearest dot, halves away from zero. For a way of 10, 3, step 5 gives (2 * 3 *
    // 5 + 10) / 20 = 2 downwards. If both points are the same, `steps` is 0, but then the loop
    // below doesn't run and nothing is divided by it.
    const auto share = [&](int64_t whole, int64_t step) {
        return static_cast<int32_t>((2 * whole * step + (whole < 0 ? -steps : steps)) / (2 * steps));
    };

    const WsPenObject& pen = *canvas.state().pen;
    const int32_t width = canvas.line_width(1);
    // Each step fills a square that reaches `width` dots to the right and down. Going forwards,
    // the first square to touch the surface is therefore at low - width + 1, and going backwards
    // the last one is just before width - low. A line that starts 5000 dots left of the surface
    // begins at step 5000 if it is one dot wide.
    const int64_t end = std::min(steps, forwards ? high : width - low);
    for (int64_t step = std::max<int64_t>(0, forwards ? low - width + 1 : -high); step < end; step++) {
        // The skipped steps count too, so the dashes don't move when the line is partly off the
        // surface. Dividing by the width makes the dashes grow with the scale.
        const bool gap = in_gap(dashes_of(pen.style), (distance + step) / width);
        canvas.fill(WsRect::at(from + WsPoint{share(way.x, step), share(way.y, step)}, {width, width}),
                    gap ? canvas.state().gap_color() : pen.color);
    }
    // The whole length, even where nothing was drawn, so that the next line of a polyline carries
    // on the pattern.
    return distance + steps;
}

WsPath path_through(std::span<const WsPoint> points, double shift) {
    WsPath path;
    for (const WsPoint& point : points)
        path.line_to({ws_within_reach(point).x + shift, ws_within_reach(point).y + shift});
    return path;
}

// The shift that makes the sides of a line of this width fall between pixels.
double sharp_shift(int32_t width) {
    // A stroke lies half on each side of its path. One of width 1 along 10.5 covers exactly 10 to
    // 11, while one of width 2 is already sharp along 10, so only odd widths are shifted by a
    // half.
    return width % 2 / 2.0;
}

void stroke_along(const WsCanvas& canvas, const WsPath& path, WsColor color, double width, WsPenStyle style,
                  uint8_t opacity = WS_OPAQUE) {
    const double exact = width * canvas.surface().scale().factor();
    // Whole widths become a whole number of dots to keep their edges sharp: at a factor of 1.5,
    // width 1 becomes 2 dots. A fractional width is taken as meant and stays exact.
    const double dots = width == std::floor(width) ? std::round(exact) : exact;
    canvas.stroke(canvas.dots(path, dots), color, {dots, dashes_of(style), canvas.line_width(1)}, opacity);
}

void draw_lines(const WsCanvas& canvas, std::span<const WsPoint> points) {
    const WsPenObject& pen = *canvas.state().pen;
    if (pen.color == WS_NO_COLOR)
        return;
    // Thick lines are always solid, whatever the pen's style. A page takes this way for thin lines
    // too, since thin_line works dot by dot.
    if (pen.width > 1 || canvas.is_page())
        return stroke_along(canvas, path_through(points, sharp_shift(pen.width)), pen.color, pen.width,
                            pen.width > 1 ? PS_SOLID : pen.style);
    // Carried from one line to the next, so the dashes run on around the corners instead of
    // starting anew.
    int64_t distance = 0;
    for (size_t i = 1; i < points.size(); i++)
        distance = thin_line(canvas, canvas.dots(points[i - 1]), canvas.dots(points[i]), distance);
}

// The outer bounds of a shape's outline. The corners may be given in any order.
WsRect outline_bounds(const WsRect& rect, const WsPenObject& pen) {
    const WsRect near = ws_within_reach(rect);
    const WsRect upright = {std::min(near.left, near.right), std::min(near.top, near.bottom),
                            std::max(near.left, near.right), std::max(near.top, near.bottom)};
    // The pen is centred on the edge, so the outline reaches half its width outside: 1 for a width
    // of 3, nothing for a width of 1. PS_INSIDEFRAME stays inside, and PS_NULL has no outline to
    // make room for.
    return pen.style == PS_INSIDEFRAME || pen.style == PS_NULL ? upright : upright.inset(-(pen.width / 2));
}

// Whether a dot belongs to the even squares of a chequered pattern, each as large as a line is thick.
bool is_even(const WsCanvas& canvas, WsPoint on_surface) {
    // Counted from the canvas's origin, so the pattern goes with the DC and not with the surface.
    const WsPoint at = on_surface - canvas.origin();
    const int32_t side = canvas.line_width(1);
    return side == 1 ? (at.x + at.y) % 2 == 0 : (at.x / side + at.y / side) % 2 == 0;
}

} // namespace

// --- Fills -------------------------------------------------------------------------------------------------

void ws_fill_color(WsDc dc, const WsRect& rect, WsColor color, uint8_t opacity) {
    if (const WsCanvas canvas(dc); canvas)
        canvas.fill(canvas.dots(rect), color, opacity);
}

void ws_fill_rect(WsDc dc, const WsRect& rect, WsBrush brush) {
    const auto object = ws_find_brush(brush);
    if (const WsCanvas canvas(dc); canvas && object)
        canvas.fill(canvas.dots(rect), *object);
}

WsColor ws_get_pixel(WsDc dc, WsPoint point) {
    const WsCanvas canvas(dc);
    if (!canvas)
        return WS_NO_COLOR;
    // On a dense surface one dot answers for the whole pixel.
    return canvas.is_visible(WsRect::at(point, {1, 1}))
               ? canvas.surface().color_at(canvas.dots(point) + canvas.origin())
               : WS_NO_COLOR;
}

// --- Shapes ------------------------------------------------------------------------------------------------

void ws_polyline(WsDc dc, std::span<const WsPoint> points) {
    if (const WsCanvas canvas(dc); canvas)
        draw_lines(canvas, points);
}

void ws_rectangle(WsDc dc, const WsRect& rect) {
    const WsCanvas canvas(dc);
    if (!canvas)
        return;
    const WsPenObject& pen = *canvas.state().pen;
    const WsRect bounds = outline_bounds(rect, pen);
    const WsRect outer = canvas.dots(bounds);
    const int32_t width = canvas.line_width(pen.width);
    // Only the inside is filled, so the brush never lies under the outline. Without a pen it
    // reaches the edge.
    canvas.fill(outer.inset(pen.style == PS_NULL ? 0 : width), *canvas.state().brush);
    if (dashes_of(pen.style).empty()) {
        for (const WsRect& strip : strips_of(outer, BF_RECT, width))
            canvas.fill(strip, pen.color);
    } else if (!outer.empty()) {
        // The points of a line name the pixels it covers, whereas right and bottom lie just
        // outside. A rectangle from 0 to 10 has its right line at 9.
        const auto [left, top, right, bottom] =
            WsRect{bounds.left, bounds.top, bounds.right - 1, bounds.bottom - 1};
        // The first corner comes again to close the outline. As a thin line leaves out its last
        // point, each corner is drawn once, by the side that starts there.
        const WsPoint corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}, {left, top}};
        draw_lines(canvas, corners);
    }
}

void ws_ellipse(WsDc dc, const WsRect& rect) {
    // The corner is larger than any rectangle, so this needs WsPath::rounded to cut the radii down
    // to what fits; no straight side is then left.
    ws_round_rectangle(dc, rect, {INT32_MAX, INT32_MAX});
}

void ws_round_rectangle(WsDc dc, const WsRect& rect, WsSize corner) {
    if (corner.empty())
        return ws_rectangle(dc, rect);
    const WsCanvas canvas(dc);
    if (!canvas)
        return;
    const WsPenObject& pen = *canvas.state().pen;
    const WsRect outer = canvas.dots(outline_bounds(rect, pen));
    const double scale = canvas.surface().scale().factor();
    // An outline can't be thicker than the shape itself.
    const double width =
        pen.style == PS_NULL ? 0 : std::min({canvas.line_width(pen.width), outer.width(), outer.height()});
    WsPath path;
    // The path runs along the middle of the outline, half a line inside the bounds, and its radii
    // are smaller by as much. With a corner of 20 and a line of 2 at scale 1, the radius is 9, and
    // the line's outer edge has the 10 asked for.
    path.rounded(outer, (corner.width * scale - width) / 2, (corner.height * scale - width) / 2, width / 2);
    canvas.fill(path, *canvas.state().brush);
    // A full outline in the gap colour goes under the dashes, so that the gaps show it as those of
    // thin_line do.
    if (!dashes_of(pen.style).empty())
        canvas.stroke(path, canvas.state().gap_color(), {width});
    canvas.stroke(path, pen.color, {width, dashes_of(pen.style), canvas.line_width(1)});
}

void ws_rounded_box(WsDc dc, const WsRect& rect, int32_t radius, WsColor fill, WsColor outline) {
    const WsCanvas canvas(dc);
    if (!canvas)
        return;
    const double width = canvas.line_width(1);
    // Moves the path inwards by half a line, so that the outline stays inside the rectangle.
    // Without an outline, the fill reaches the edge. The corner's radius shrinks by the same
    // amount, to keep the outer edge at `radius`.
    const double inset = outline == WS_NO_COLOR ? 0 : width / 2;
    const WsScale scale = canvas.surface().scale();
    const double corner = radius * scale.factor() - inset;
    WsRect box = canvas.dots(rect);
    // The dots between two edges depend on where the rectangle lies: at a factor of 1.5, five
    // pixels are 7.5 dots, so one side may get 7 and the other 8. Taking the dots from the size
    // alone keeps both sides equal.
    if (rect.width() == rect.height()) // Circles and check boxes are as wide as they are high.
        box = WsRect::at(box.origin(), scale.to_dots(rect.size()));
    WsPath path;
    path.rounded(box, corner, corner, inset);
    canvas.fill(path, fill);
    canvas.stroke(path, outline, {width});
}

void ws_fill_path(WsDc dc, const WsPath& path, WsColor color, uint8_t opacity) {
    if (const WsCanvas canvas(dc); canvas)
        canvas.fill(canvas.dots(path), color, opacity);
}

void ws_brush_path(WsDc dc, const WsPath& path, WsBrush brush) {
    const auto object = ws_find_brush(brush);
    if (const WsCanvas canvas(dc); canvas && object)
        canvas.fill(canvas.dots(path), *object);
}

void ws_stroke_path(WsDc dc, const WsPath& path, WsColor color, double width, WsPenStyle style,
                    uint8_t opacity) {
    // PS_NULL has to be stopped here, because dashes_of gives nothing for it and it would be drawn
    // as a solid line.
    if (const WsCanvas canvas(dc); canvas && style != PS_NULL)
        stroke_along(canvas, path, color, width, style, opacity);
}

// --- Named operations --------------------------------------------------------------------------------------

WsRect ws_draw_edge(WsDc dc, const WsRect& rect, uint32_t edge, uint32_t sides) {
    const bool outer = edge & (BDR_RAISEDOUTER | BDR_SUNKENOUTER);
    const bool inner = edge & (BDR_RAISEDINNER | BDR_SUNKENINNER);
    // The sum of two bools: 0, 1 or 2 pixels. Only the result uses it; the line drawn is 1 pixel
    // wide in either case. EDGE_RAISED on all sides of 0, 0, 20, 10 gives 2, 2, 18, 8.
    const auto width = [&](WsSides side) {
        return sides & side ? outer + inner : 0;
    };
    // The fill covers the whole rectangle, so it has to come before the lines.
    if (sides & BF_MIDDLE) {
        const bool pressed = edge == BDR_SUNKENOUTER || edge == EDGE_SUNKEN;
        ws_fill_color(dc, rect, ws_color(pressed ? COLOR_PRESSED : COLOR_BTNFACE));
    }
    if (outer || inner)
        ws_draw_sides(dc, rect, ws_color(COLOR_LINE), sides);
    const WsRect near = ws_within_reach(rect);
    return {near.left + width(BF_LEFT), near.top + width(BF_TOP), near.right - width(BF_RIGHT),
            near.bottom - width(BF_BOTTOM)};
}

void ws_draw_sides(WsDc dc, const WsRect& rect, WsColor color, uint32_t sides, int32_t width) {
    if (const WsCanvas canvas(dc); canvas) {
        // The strips are cut in dots, after the scaling, so the thickness doesn't depend on where
        // the rectangle lies. Bits other than the four sides, such as BF_MIDDLE, have no effect
        // here.
        for (const WsRect& strip : strips_of(canvas.dots(rect), sides, canvas.line_width(width)))
            canvas.fill(strip, color);
    }
}

void ws_fill_checked(WsDc dc, const WsRect& rect) {
    const WsCanvas canvas(dc);
    if (!canvas)
        return;
    const WsPixel shades[] = {ws_pixel(ws_color(COLOR_BTNHIGHLIGHT)), ws_pixel(ws_color(COLOR_PRESSED))};
    // Even squares get the highlight colour, odd ones the pressed colour.
    canvas.for_each_pixel(canvas.dots(rect),
                          [&](WsPixel& pixel, WsPoint at) { pixel = shades[!is_even(canvas, at)]; });
}

void ws_invert_rect(WsDc dc, const WsRect& rect) {
    if (const WsCanvas canvas(dc); canvas)
        canvas.for_each_pixel(canvas.dots(rect), [](WsPixel& pixel, WsPoint) { pixel ^= COLOR_BITS; });
}

void ws_draw_focus_rect(WsDc dc, const WsRect& rect) {
    const WsCanvas canvas(dc);
    if (!canvas)
        return;
    for (const WsRect& strip : strips_of(canvas.dots(rect), BF_RECT, canvas.line_width(1))) {
        // Every other square is inverted. As is_even counts from the canvas's origin, a second
        // call is sure to remove the first one only if the origin is still the same.
        canvas.for_each_pixel(strip, [&](WsPixel& pixel, WsPoint at) {
            if (is_even(canvas, at))
                pixel ^= COLOR_BITS;
        });
    }
}

void ws_draw_size_grip(WsDc dc, const WsRect& rect) {
    constexpr int32_t ROWS = 3;
    constexpr int32_t PITCH = 4;
    constexpr WsSize DOT = {2, 2};
    const WsRect near = ws_within_reach(rect);
    for (int32_t row = 1; row <= ROWS; row++) {
        // Three dots in the lowest row, then two, then one, which makes a triangle in the corner.
        for (int32_t column = 1; row + column <= ROWS + 1; column++) {
            // The first dot begins 4 pixels from both edges and is 2 wide, so 2 stay free: with
            // right 100 and bottom 50 it covers 96 to 98 and 46 to 48. The intersection cuts off
            // what a small rectangle has no room for.
            const WsRect dot = WsRect::at({near.right - column * PITCH, near.bottom - row * PITCH}, DOT);
            ws_fill_color(dc, dot.intersected(near), ws_color(COLOR_THUMB));
        }
    }
}
