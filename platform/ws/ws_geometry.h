// Points, sizes, rectangles and regions, in whole pixels. A rectangle holds its left and top edges and not
// its right and bottom ones. The three records are laid out as scripts and modules pass them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

struct WsPoint {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const WsPoint&) const = default;
    constexpr WsPoint operator+(WsPoint other) const { return {x + other.x, y + other.y}; }
    constexpr WsPoint operator-(WsPoint other) const { return {x - other.x, y - other.y}; }
    constexpr WsPoint operator-() const { return {-x, -y}; }
};

struct WsSize {
    int32_t width = 0;
    int32_t height = 0;

    bool operator==(const WsSize&) const = default;
    constexpr bool empty() const { return width <= 0 || height <= 0; }
};

struct WsRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    static constexpr WsRect at(WsPoint origin, WsSize size) {
        return {origin.x, origin.y, origin.x + size.width, origin.y + size.height};
    }
    static constexpr WsRect of(WsSize size) { return at({}, size); }

    bool operator==(const WsRect&) const = default;

    constexpr int32_t width() const { return right - left; }
    constexpr int32_t height() const { return bottom - top; }
    constexpr WsSize size() const { return {width(), height()}; }
    constexpr WsPoint origin() const { return {left, top}; }
    constexpr WsPoint center() const { return {left + width() / 2, top + height() / 2}; }
    constexpr bool empty() const { return right <= left || bottom <= top; }

    constexpr bool contains(WsPoint point) const {
        return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
    }
    constexpr bool contains(const WsRect& other) const {
        return other.left >= left && other.right <= right && other.top >= top && other.bottom <= bottom;
    }
    constexpr bool intersects(const WsRect& other) const { return !intersected(other).empty(); }

    constexpr WsRect moved(WsPoint by) const {
        return {left + by.x, top + by.y, right + by.x, bottom + by.y};
    }

    // Each side moves inwards; negative amounts make the rectangle grow.
    constexpr WsRect inset(int32_t x, int32_t y) const { return {left + x, top + y, right - x, bottom - y}; }
    constexpr WsRect inset(int32_t all) const { return inset(all, all); }

    // A rectangle of the given size with the same middle.
    constexpr WsRect centered(WsSize inner) const {
        return at({left + (width() - inner.width) / 2, top + (height() - inner.height) / 2}, inner);
    }

    // The same size as near as possible within the area, or at its upper left corner if it is larger.
    constexpr WsRect moved_into(const WsRect& area) const {
        return at({std::max(std::min(left, area.right - width()), area.left),
                   std::max(std::min(top, area.bottom - height()), area.top)},
                  size());
    }

    // The result is all zero when the two have nothing in common.
    constexpr WsRect intersected(const WsRect& other) const {
        const WsRect common = {std::max(left, other.left), std::max(top, other.top),
                               std::min(right, other.right), std::min(bottom, other.bottom)};
        return common.empty() ? WsRect{} : common;
    }

    // The smallest rectangle that holds both; an empty one doesn't count.
    constexpr WsRect united(const WsRect& other) const {
        if (empty() || other.empty())
            return empty() ? other : *this;
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
};

// Any set of pixels. It is kept as rectangles that don't overlap, in bands from top to bottom and within a
// band from left to right, with neighbours merged; so equal sets compare equal.
class WsRegion {
public:
    WsRegion() = default;
    WsRegion(const WsRect& rect); // A rectangle serves wherever a region is asked for.

    bool operator==(const WsRegion&) const = default;

    bool empty() const { return parts.empty(); }
    std::span<const WsRect> rects() const { return parts; }
    WsRect bounds() const;
    bool contains(WsPoint point) const;
    bool intersects(const WsRect& rect) const;

    void clear() { parts.clear(); }
    void unite(const WsRegion& other);
    void intersect(const WsRegion& other);
    void subtract(const WsRegion& other);
    void move(WsPoint by);

    WsRegion moved(WsPoint by) const;
    WsRegion intersected(const WsRegion& other) const;

private:
    void combine(const WsRegion& other, bool (*keep)(bool in_this, bool in_other));

    std::vector<WsRect> parts;
};
