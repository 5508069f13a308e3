// Outlines for what is drawn anti-aliased: marks, corners and icons. Whole coordinates lie between pixels, so
// a sharp line of width 1 runs along a half.
#pragma once

#include "ws/ws_geometry.h"

#include <initializer_list>

struct WsPathPoint {
    double x = 0;
    double y = 0;
};

class WsPath {
public:
    enum class Verb { Move, Line, Curve, Close };
    struct Step {
        Verb verb;
        WsPathPoint to = {};
        WsPathPoint first_control = {};
        WsPathPoint second_control = {};
    };

    WsPath& move_to(WsPathPoint to);
    WsPath& line_to(WsPathPoint to);
    WsPath& curve_to(WsPathPoint first_control, WsPathPoint second_control, WsPathPoint to);
    WsPath& close();

    // Each of these adds a figure of its own.
    WsPath& polyline(std::initializer_list<WsPathPoint> points);
    WsPath& polygon(std::initializer_list<WsPathPoint> points);
    WsPath& circle(WsPathPoint center, double radius);

    // The outline runs `inset` inside the rectangle. Radii are cut to half of its sides, which gives an
    // ellipse.
    WsPath& rounded(const WsRect& rect, double radius_x, double radius_y, double inset = 0);

    // Every point so far becomes point * scale + by, or what `change(point)` gives.
    WsPath& transform(double scale, WsPathPoint by);
    WsPath& transform(auto change) {
        for (Step& step : all) {
            for (WsPathPoint* point : {&step.to, &step.first_control, &step.second_control})
                *point = change(*point);
        }
        return *this;
    }

    WsRect bounds() const; // No part of the outline lies outside.
    std::span<const Step> steps() const { return all; }

private:
    std::vector<Step> all;
};
