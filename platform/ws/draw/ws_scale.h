// How dense a screen is. For scripts, windows and drawing calls a pixel is 1/96 inch on every screen; what
// the screen itself consists of is called dots here. Only the folders draw, screen and display know of dots.
#pragma once

#include "ws/ws_screen.h"

// How many dots wide a pixel is: 1, 1.25, 1.5 and so on.
class WsScale {
public:
    constexpr WsScale() = default;

    // The nearest quarter, as desktops offer them. Windows never get smaller than their pixels.
    static constexpr WsScale of_density(double dots_per_inch) {
        constexpr int32_t LARGEST = 8 * PARTS;
        WsScale scale;
        scale.parts = static_cast<int32_t>(
            std::clamp(dots_per_inch * PARTS / WS_DENSITY_DOWN + 0.5, double{PARTS}, double{LARGEST}));
        return scale;
    }

    bool operator==(const WsScale&) const = default;
    constexpr bool is_one() const { return parts == PARTS; }
    constexpr double factor() const { return double(parts) / PARTS; }

    // An edge between pixels becomes the nearest one between dots. So neighbours stay neighbours, and some
    // are a dot wider than others when the scale is a fraction.
    constexpr int32_t to_dots(int32_t edge) const {
        return static_cast<int32_t>(
            std::clamp<int64_t>((int64_t{edge} * parts + PARTS / 2) >> PARTS_BITS, INT32_MIN, INT32_MAX));
    }
    constexpr WsPoint to_dots(WsPoint point) const { return {to_dots(point.x), to_dots(point.y)}; }
    constexpr WsSize to_dots(WsSize size) const { return {to_dots(size.width), to_dots(size.height)}; }
    constexpr WsRect to_dots(const WsRect& rect) const {
        return {to_dots(rect.left), to_dots(rect.top), to_dots(rect.right), to_dots(rect.bottom)};
    }

    // The pixel in which a dot lies.
    constexpr int32_t from_dots(int32_t dot) const {
        const int64_t scaled = int64_t{dot} * PARTS + PARTS / 2 - 1;
        return static_cast<int32_t>((scaled < 0 ? scaled - parts + 1 : scaled) / parts);
    }
    constexpr WsPoint from_dots(WsPoint dot) const { return {from_dots(dot.x), from_dots(dot.y)}; }
    constexpr WsSize from_dots(WsSize size) const { return {from_dots(size.width), from_dots(size.height)}; }
    constexpr WsRect from_dots(const WsRect& rect) const {
        return WsRect::at(from_dots(rect.origin()), from_dots(rect.size()));
    }

private:
    static constexpr int32_t PARTS_BITS = 2;
    static constexpr int32_t PARTS = 1 << PARTS_BITS;

    int32_t parts = PARTS;
};

WsScale ws_screen_scale();
