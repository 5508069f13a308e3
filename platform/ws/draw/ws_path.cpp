/*
 * Builds outlines as a list of steps, each a verb with three points. The builders append steps and
 * return the path, so calls can be chained, and larger figures are reduced to moves, lines, curves
 * and closes. Moves and lines repeat their end as both control points, which lets transform and
 * bounds treat the points of these steps and of curves alike.
 */
#include "ws/draw/ws_path.h"

#include <cmath>

namespace {

// How far along its tangents the control points of a quarter circle lie.
constexpr double QUARTER_CIRCLE = 0.5522847498;

// From where the path stands, round the corner, to the end.
void turn(WsPath& path, WsPathPoint start, WsPathPoint corner, WsPathPoint end) {
    // A control point lies about 55 percent of the way to the corner: for a radius of 10, 5.52
    // from the start of the curve.
    const auto towards_corner = [&](WsPathPoint from) {
        return WsPathPoint{std::lerp(from.x, corner.x, QUARTER_CIRCLE),
                           std::lerp(from.y, corner.y, QUARTER_CIRCLE)};
    };
    path.line_to(start).curve_to(towards_corner(start), towards_corner(end), end);
}

WsPath& add_rounded(WsPath& path, WsPathPoint first, WsPathPoint last, double radius_x, double radius_y) {
    const auto [left, top] = first;
    const auto [right, bottom] = last;
    // Besides skipping a figure turned inside out, this keeps the upper limits below from being
    // negative, which std::clamp doesn't allow.
    if (right < left || bottom < top)
        return path;
    const double x = std::clamp(radius_x, 0.0, (right - left) / 2);
    const double y = std::clamp(radius_y, 0.0, (bottom - top) / 2);
    path.move_to({left + x, top});
    // Each turn first draws the straight side up to its corner, so four turns make the whole
    // outline, clockwise from the top left.
    turn(path, {right - x, top}, {right, top}, {right, top + y});
    turn(path, {right, bottom - y}, {right, bottom}, {right - x, bottom});
    turn(path, {left + x, bottom}, {left, bottom}, {left, bottom - y});
    turn(path, {left, top + y}, {left, top}, {left + x, top});
    return path.close();
}

} // namespace

WsPath& WsPath::move_to(WsPathPoint to) {
    all.push_back({Verb::Move, to, to, to});
    return *this;
}

WsPath& WsPath::line_to(WsPathPoint to) {
    // A path must begin with a move, so the first line of an empty one only sets the start.
    all.push_back({all.empty() ? Verb::Move : Verb::Line, to, to, to});
    return *this;
}

WsPath& WsPath::curve_to(WsPathPoint first_control, WsPathPoint second_control, WsPathPoint to) {
    all.push_back({Verb::Curve, to, first_control, second_control});
    return *this;
}

WsPath& WsPath::close() {
    all.push_back({Verb::Close});
    return *this;
}

WsPath& WsPath::polyline(std::initializer_list<WsPathPoint> points) {
    // The first point is told by its address, not its value, so a later point equal to it doesn't
    // begin a new figure.
    for (const WsPathPoint& point : points)
        all.push_back({&point == points.begin() ? Verb::Move : Verb::Line, point, point, point});
    return *this;
}

WsPath& WsPath::polygon(std::initializer_list<WsPathPoint> points) {
    return polyline(points).close();
}

WsPath& WsPath::circle(WsPathPoint center, double radius) {
    return add_rounded(*this, {center.x - radius, center.y - radius}, {center.x + radius, center.y + radius},
                       radius, radius);
}

WsPath& WsPath::rounded(const WsRect& rect, double radius_x, double radius_y, double inset) {
    return add_rounded(*this, {rect.left + inset, rect.top + inset},
                       {rect.right - inset, rect.bottom - inset}, radius_x, radius_y);
}

WsPath& WsPath::transform(double scale, WsPathPoint by) {
    return transform([&](WsPathPoint point) {
        return WsPathPoint{point.x * scale + by.x, point.y * scale + by.y};
    });
}

WsRect WsPath::bounds() const {
    constexpr double FARTHEST = 1 << 30;
    const auto pixel = [&](double value) {
        // Clamping comes before the cast, since converting a double that int32_t can't hold is
        // undefined. floor puts -0.5 in pixel -1, where a plain cast would give 0.
        return static_cast<int32_t>(std::floor(std::clamp(value, -FARTHEST, FARTHEST)));
    };
    WsRect result;
    for (const Step& step : all) {
        // A close has no place of its own; its zero points would pull the origin into the result.
        if (step.verb == Verb::Close)
            continue;
        // A curve stays within the hull of its ends and control points, so these suffice. The
        // width of a stroke isn't included.
        for (const WsPathPoint& point : {step.to, step.first_control, step.second_control})
            result = result.united(WsRect::at({pixel(point.x), pixel(point.y)}, {1, 1}));
    }
    return result;
}
