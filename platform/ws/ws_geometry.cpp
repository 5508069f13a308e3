/*
 * Does set arithmetic on pixel regions in one downward sweep. `combine` cuts both operands into
 * strips of rows within which neither changes, `append_band` walks the vertical edges of a strip
 * and lets a predicate decide what stays, and `merge_bands` joins strips that only continue each
 * other. The public operations deal with empty operands first, since the sweep needs a first
 * rectangle on both sides.
 */
#include "ws/ws_geometry.h"

#include <limits>

namespace {

// It doubles as the sign that no edge or row is left, so no rectangle may begin there.
constexpr int32_t BEYOND = std::numeric_limits<int32_t>::max();

using Rects = std::span<const WsRect>;

// Walks down through a region's bands.
class BandCursor {
public:
    explicit BandCursor(Rects all) : rest(all) {}

    // The rectangles that cover row `y`. The rows asked for never go up.
    Rects band_at(int32_t y) {
        while (!rest.empty() && rest.front().bottom <= y)
            rest = rest.subspan(1);
        size_t count = 0;
        while (count < rest.size() && rest[count].top <= y)
            count++;
        return rest.first(count);
    }

    // The next row below `y`, the one last asked for, at which the answer changes.
    int32_t next_change(int32_t y) const {
        if (rest.empty())
            return BEYOND;
        // In a gap the change is the top of the next band, within a band its bottom. `band_at`
        // must have dropped the finished bands for this `y` first, or the result could lie above
        // it.
        return rest.front().top > y ? rest.front().top : rest.front().bottom;
    }

private:
    Rects rest;
};

// The n-th vertical edge of a band: the even ones lead into it, the odd ones out.
int32_t edge(Rects band, size_t n) {
    if (n / 2 >= band.size())
        return BEYOND;
    return n % 2 == 0 ? band[n / 2].left : band[n / 2].right;
}

void append_band(std::vector<WsRect>& out, Rects a, Rects b, int32_t top, int32_t bottom,
                 bool (*keep)(bool, bool)) {
    size_t passed_a = 0;
    size_t passed_b = 0;
    bool inside = false;
    while (passed_a < 2 * a.size() || passed_b < 2 * b.size()) {
        // Edges of both at the same x are passed in one step, so touching pieces leave no seam:
        // uniting 0 to 10 with 10 to 20 stays inside at 10 and gives 0 to 20.
        const int32_t x = std::min(edge(a, passed_a), edge(b, passed_b));
        passed_a += edge(a, passed_a) == x;
        passed_b += edge(b, passed_b) == x;
        const bool now = x != BEYOND && keep(passed_a % 2 == 1, passed_b % 2 == 1);
        if (now && !inside)
            out.push_back({x, top, x, bottom});
        if (inside && !now)
            out.back().right = x;
        inside = now;
    }
}

// Lets the band at `upper` take in the last one, at `lower`, when that only continues it.
bool merge_bands(std::vector<WsRect>& rects, size_t upper, size_t lower) {
    const auto continues = [](const WsRect& a, const WsRect& b) {
        return a.left == b.left && a.right == b.right && a.bottom == b.top;
    };
    const std::span<WsRect> above = std::span(rects).subspan(upper, lower - upper);
    // This also fails when the counts differ, or when empty rows lie between the two bands.
    if (!std::ranges::equal(above, std::span(rects).subspan(lower), continues))
        return false;
    for (WsRect& rect : above)
        rect.bottom = rects.back().bottom;
    rects.resize(lower);
    return true;
}

} // namespace

WsRegion::WsRegion(const WsRect& rect) {
    if (!rect.empty())
        parts.push_back(rect);
}

WsRect WsRegion::bounds() const {
    // `united` ignores an empty rectangle, so this start doesn't pull the origin into the result.
    WsRect all;
    for (const WsRect& part : parts)
        all = all.united(part);
    return all;
}

bool WsRegion::contains(WsPoint point) const {
    return std::ranges::any_of(parts, [&](const WsRect& part) { return part.contains(point); });
}

bool WsRegion::intersects(const WsRect& rect) const {
    return std::ranges::any_of(parts, [&](const WsRect& part) { return part.intersects(rect); });
}

void WsRegion::unite(const WsRegion& other) {
    if (empty())
        parts = other.parts;
    else if (!other.empty())
        combine(other, [](bool a, bool b) { return a || b; });
}

void WsRegion::intersect(const WsRegion& other) {
    if (empty() || other.empty())
        clear();
    else if (parts.size() == 1 && other.parts.size() == 1)
        *this = parts.front().intersected(other.parts.front());
    else
        combine(other, [](bool a, bool b) { return a && b; });
}

void WsRegion::subtract(const WsRegion& other) {
    // The test is false too when either region is empty, which `combine` couldn't take.
    if (intersects(other.bounds()))
        combine(other, [](bool a, bool b) { return a && !b; });
}

void WsRegion::move(WsPoint by) {
    for (WsRect& part : parts)
        part = part.moved(by);
}

WsRegion WsRegion::moved(WsPoint by) const {
    WsRegion result = *this;
    result.move(by);
    return result;
}

WsRegion WsRegion::intersected(const WsRegion& other) const {
    WsRegion result = *this;
    result.intersect(other);
    return result;
}

// Neither region is empty.
void WsRegion::combine(const WsRegion& other, bool (*keep)(bool, bool)) {
    std::vector<WsRect> result;
    result.reserve(parts.size() + 4 * other.parts.size());
    BandCursor a(parts);
    BandCursor b(other.parts);
    size_t last_band = 0;
    for (int32_t top = std::min(parts.front().top, other.parts.front().top); top != BEYOND;) {
        const Rects band_a = a.band_at(top);
        const Rects band_b = b.band_at(top);
        // Rows 0 to 10 against rows 5 to 15 give the strips 0 to 5, 5 to 10 and 10 to 15.
        const int32_t bottom = std::min(a.next_change(top), b.next_change(top));
        const size_t band = result.size();
        append_band(result, band_a, band_b, top, bottom, keep);
        if (result.size() > band && !merge_bands(result, last_band, band))
            last_band = band;
        top = bottom;
    }
    // Both cursors look into the old parts, and `other` may be this very region, so the
    // replacement waits for the end of the sweep.
    parts = std::move(result);
}
