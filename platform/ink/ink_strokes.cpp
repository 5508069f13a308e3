/*
 * Measures, draws and erases pen strokes and finds gestures in them. Picking, erasing and gestures
 * rest on distance_to_line, which tells how far a point lies from a piece of a stroke. Points are
 * whole pixels held to 16 bits, while pen sizes come in hundredths of a millimetre and pass
 * through tip_pixels before they are used. Drawing and hit testing take the first point at once,
 * so a stroke needs a point before it gets there.
 */
#include "ink/ink_strokes.h"

#include "ws/draw/ws_draw.h"
#include "ws/ws_screen.h"

#include <cmath>

namespace {

// An inch has 2540 hundredths of a millimetre. At 96 pixels to the inch this is about 26.5, and
// the usual width of 53 comes to 2 pixels.
constexpr double HUNDREDTHS_PER_PIXEL = 2540.0 / WS_DENSITY_DOWN;
constexpr int32_t USUAL_WIDTH = 53;
constexpr int32_t TAP_SIZE = 3;      // A pen that strays no further has only tapped.
constexpr int32_t SHORTEST_LEG = 12; // of a gesture
constexpr int32_t HALO_WIDTH = 4;    // that a selected stroke is wider

// Points are saved as numbers of two bytes, so larger ones would come back changed.
WsPoint within_range(WsPoint point) {
    return {std::clamp(point.x, INT16_MIN, INT16_MAX), std::clamp(point.y, INT16_MIN, INT16_MAX)};
}

double length(WsPoint way) {
    return std::hypot(way.x, way.y);
}

double distance_to_line(WsPoint point, WsPoint from, WsPoint to) {
    const WsPoint way = to - from, offset = point - from;
    // Tells how far along the piece the point lies. From 0, 0 to 10, 0 the point 5, 3 gives 0.5
    // and the distance 3; the point 13, 4 gives 1.3, which is held to 1, and the distance 5. A
    // piece of no length is set apart because it would divide by zero.
    const double along =
        from == to ? 0 : (1.0 * offset.x * way.x + 1.0 * offset.y * way.y) / std::pow(length(way), 2);
    const double part = std::clamp(along, 0.0, 1.0);
    return std::hypot(offset.x - part * way.x, offset.y - part * way.y);
}

double tip_pixels(int32_t hundredths) {
    return std::max(ink_pixels(hundredths ? hundredths : USUAL_WIDTH), 1.0);
}

WsRect extent_of(const std::vector<WsPoint>& points) {
    WsRect extent;
    for (const WsPoint point : points)
        extent = extent.united(WsRect::at(point, {1, 1}));
    return extent;
}

// Visits every pixel on the way.
void walk(const std::vector<WsPoint>& points, const auto& visit) {
    WsPoint from = points.front();
    visit(from);
    for (const WsPoint to : points) {
        const WsPoint way = to - from;
        // The longer side sets the steps, so neighbours are at most one pixel apart each way: 0, 0
        // to 4, 2 visits 1, 0 then 2, 1 then 3, 1 then 4, 2.
        const int64_t steps = std::max(std::abs(way.x), std::abs(way.y));
        for (int64_t step = 1; step <= steps; ++step)
            visit(from + WsPoint{int32_t(way.x * step / steps), int32_t(way.y * step / steps)});
        from = to;
    }
}

void draw_ball(WsDc dc, const std::vector<WsPoint>& points, WsColor color, double width) {
    const auto middle = [](WsPoint pixel) {
        return WsPathPoint{pixel.x + 0.5, pixel.y + 0.5};
    };
    WsPath path;
    path.move_to(middle(points.front()));
    for (const WsPoint point : points)
        path.line_to(middle(point));
    ws_stroke_path(dc, path, color, width);
}

void draw_shape(WsDc dc, const InkStroke& stroke, WsColor color) {
    if (stroke.pen.tip == InkTip::Ball)
        return draw_ball(dc, stroke.points, color, tip_pixels(stroke.pen.width));
    const WsSize tip = {int32_t(std::lround(tip_pixels(stroke.pen.width))),
                        int32_t(std::lround(tip_pixels(stroke.pen.height)))};
    walk(stroke.points, [&](WsPoint at) { ws_fill_color(dc, WsRect::at(at, {1, 1}).centered(tip), color); });
}

// A straight leg of a gesture gives the step of its direction, and anything else 0, 0.
WsPoint direction_of(std::span<const WsPoint> leg) {
    constexpr int32_t SLOPE = 3, BEND = 6; // It may stray by one part in so many.
    const WsPoint way = leg.back() - leg.front();
    const auto strays = [&](WsPoint point) {
        return distance_to_line(point, leg.front(), leg.back()) * BEND > length(way);
    };
    if (length(way) < SHORTEST_LEG || std::ranges::any_of(leg, strays))
        return {};
    // A way of 30, -8 is to the right, as 30 is at least 24. With 30, -12 neither side is three
    // times the other, and there is no direction.
    if (std::abs(way.x) >= SLOPE * std::abs(way.y))
        return {way.x < 0 ? -1 : 1, 0};
    return std::abs(way.y) >= SLOPE * std::abs(way.x) ? WsPoint{0, way.y < 0 ? -1 : 1} : WsPoint{};
}

} // namespace

double ink_pixels(int32_t hundredths_of_mm) {
    return hundredths_of_mm / HUNDREDTHS_PER_PIXEL;
}

void InkStroke::extend_to(WsPoint point) {
    if (points.empty() || points.back() != within_range(point))
        points.push_back(within_range(point));
}

void InkStroke::move(WsPoint by) {
    for (WsPoint& point : points)
        point = within_range(point + by);
}

WsRect InkStroke::bounds() const {
    return extent_of(points).inset(-int32_t(std::max(tip_pixels(pen.width), tip_pixels(pen.height)) / 2) -
                                   HALO_WIDTH);
}

bool InkStroke::passes(WsPoint point, double distance) const {
    // The first piece runs from the first point to itself, so a single dot can be hit too.
    WsPoint from = points.front();
    return std::ranges::any_of(points, [&](WsPoint to) {
        return distance_to_line(point, std::exchange(from, to), to) <= distance + tip_pixels(pen.width) / 2;
    });
}

bool InkStroke::is_tap() const {
    const WsRect extent = extent_of(points);
    // Extents count whole pixels: from 10 to 12 is 3 wide and can be a tap, from 10 to 13 is not.
    return extent.width() <= TAP_SIZE && extent.height() <= TAP_SIZE;
}

// Translucent and jagged ink goes through a mask, so that a stroke is no darker where it crosses itself.
void InkStroke::draw(WsDc dc) const {
    const WsRect area = bounds().intersected(ws_clip_box(dc));
    if (area.empty())
        return;
    if (selected)
        draw_ball(dc, points, ws_color(COLOR_ACCENT), tip_pixels(pen.width) + HALO_WIDTH);
    if (!pen.transparency && pen.antialiased)
        return draw_shape(dc, *this, pen.color);

    const WsOffscreen mask(area.size());
    ws_set_viewport_origin(mask.dc(), -area.origin());
    draw_shape(mask.dc(), *this, ws_hex_color(0xFFFFFF));
    WsSurface image = mask.surface();
    for (WsPixel& pixel : image.pixels()) {
        // The mask was drawn in white, so one channel is enough to tell how far a pixel is
        // covered. Without antialiasing that becomes all or nothing at the half.
        const uint8_t covered = ws_blue(ws_pixel_color(pixel));
        pixel = ws_faded(ws_pixel(pen.color), pen.antialiased           ? covered
                                              : covered > WS_OPAQUE / 2 ? WS_OPAQUE
                                                                        : 0);
    }
    ws_draw_surface(dc, area, image, {.opacity = uint8_t(WS_OPAQUE - pen.transparency)});
}

void ink_draw(WsDc dc, const InkStrokes& strokes) {
    for (const InkStroke& stroke : strokes)
        stroke.draw(dc);
}

bool ink_erase_strokes(InkStrokes& strokes, WsPoint point, double distance) {
    return std::erase_if(strokes, [&](const InkStroke& stroke) { return stroke.passes(point, distance); });
}

bool ink_erase_points(InkStrokes& strokes, WsPoint point, double distance) {
    InkStrokes left;
    bool erased = false;
    for (InkStroke& stroke : strokes) {
        if (!stroke.passes(point, distance)) {
            left.push_back(std::move(stroke));
            continue;
        }
        erased = true;
        // A piece starts at the first pixel that stays after a gap, so no piece is empty. With a
        // reach of 4 pixels, rubbing at 10, 0 on a line from 0, 0 to 20, 0 leaves 0 to 5 and 15 to
        // 20.
        bool is_broken = true;
        walk(stroke.points, [&](WsPoint at) {
            const bool goes = length(at - point) <= distance + tip_pixels(stroke.pen.width) / 2;
            if (is_broken && !goes)
                left.push_back({stroke.pen, {}});
            if (!goes)
                left.back().extend_to(at);
            is_broken = goes;
        });
    }
    // Untouched strokes were moved out, so the list has to be replaced even when nothing was
    // erased.
    strokes = std::move(left);
    return erased;
}

InkGesture ink_gesture_of(const InkStroke& stroke) {
    constexpr WsPoint LEFT = {-1, 0}, RIGHT = {1, 0}, UP = {0, -1}, DOWN = {0, 1};
    if (stroke.is_tap())
        return InkGesture::Tap;
    const std::span<const WsPoint> points = stroke.points;
    // The corner is the point farthest from the line between the ends, and belongs to both legs.
    const auto corner = std::ranges::max_element(
        points, {}, [&](WsPoint point) { return distance_to_line(point, points.front(), points.back()); });
    const WsPoint first = direction_of({points.begin(), corner + 1}),
                  second = direction_of({corner, points.end()});
    // Up 40 and then right 80 is long, as 80 is twice 40; right 60 is not.
    const bool is_long = length(points.back() - *corner) >= 2 * length(*corner - points.front());
    if (first == UP && second == RIGHT)
        return is_long ? InkGesture::UpRightLong : InkGesture::UpRight;
    if (first == DOWN && second == LEFT)
        return is_long ? InkGesture::DownLeftLong : InkGesture::DownLeft;
    const WsPoint whole = direction_of(points);
    return whole == LEFT ? InkGesture::Left : whole == RIGHT ? InkGesture::Right : InkGesture::None;
}
