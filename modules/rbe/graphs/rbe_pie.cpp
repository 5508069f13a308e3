// Pies. They begin at the top and run with the clock; further series are rings round the first.
#include "rbe/graphs/rbe_picture.h"

#include <cmath>
#include <numbers>

namespace rbe {
namespace {

constexpr double TURN = 2 * std::numbers::pi;

WsPathPoint towards(WsPathPoint from, double angle, double distance) {
    return {from.x + std::sin(angle) * distance, from.y - std::cos(angle) * distance};
}

struct Slice {
    WsPathPoint center;
    double inner, outer; // radii
    double from, to;     // angles

    double middle() const { return (from + to) / 2; }
    bool is_whole() const { return to - from > TURN * 0.9999; }

    bool contains(WsPoint point) const {
        const double x = point.x - center.x, y = point.y - center.y;
        const double distance = std::hypot(x, y), angle = std::fmod(std::atan2(x, -y) + TURN, TURN);
        return distance >= inner && distance <= outer && angle >= from && angle < to;
    }

    WsPath outline() const {
        WsPath path;
        if (is_whole())
            return path.circle(center, outer).circle(center, inner);
        add_arc(path, outer, from, to);
        add_arc(path, inner, to, from);
        return path.close();
    }

    // Each of four curves is close enough to a quarter of it.
    void add_arc(WsPath& path, double radius, double first, double last) const {
        constexpr int32_t CURVES = 4;
        const double step = (last - first) / CURVES, handle = radius * 4 / 3 * std::tan(step / 4);
        path.line_to(towards(center, first, radius));
        for (int32_t curve = 0; curve < CURVES; ++curve) {
            const double start = first + curve * step, end = start + step;
            const WsPathPoint goal = towards(center, end, radius);
            path.curve_to(towards(towards(center, start, radius), start + TURN / 4, handle),
                          towards(goal, end - TURN / 4, handle), goal);
        }
    }
};

// White, unless the slice is pale.
WsColor ink_on(const Picture& picture, const Look& look) {
    constexpr int32_t PALE = 185;
    const WsColor color = ws_mix(FN_ResGetColor(look.colors[Look::Fore]), picture.paper, look.transparency);
    const int32_t brightness = (3 * ws_red(color) + 6 * ws_green(color) + ws_blue(color)) / 10;
    const bool is_covered =
        look.pattern == enums::fillpattern::solid && !FN_IsTransparent(look.colors[Look::Fore]);
    return is_covered && brightness < PALE ? ws_hex_color(0xFFFFFF) : picture.ink();
}

// Whole per cent, unless the format is one for shares.
Text share_text(const Lettering& lettering, TextView format, double share) {
    const bool is_for_shares = format.find(u'%') != TextView::npos;
    return is_for_shares ? lettering.spell(share) : number_text(std::lround(share * 100)) + u'%';
}

// A slice tells its share, or its value when it is labelled, if it has the room.
void label(const Picture& picture, const Slice& slice, const Look& look, const Value& value) {
    constexpr double OUTWARDS = 0.66; // from the middle of a pie
    const Lettering lettering(picture, picture.settings.pie_text, ink_on(picture, look), {.weight = FW_BOLD});
    const Text text = look.labelled ? lettering.spell_datum(value)
                                    : share_text(lettering, picture.settings.pie_text.format,
                                                 (slice.to - slice.from) / TURN);
    const WsSize size = {lettering.width(text), lettering.height()};
    const double distance = slice.inner        ? (slice.inner + slice.outer) / 2
                            : slice.is_whole() ? 0
                                               : slice.outer * OUTWARDS;
    const WsPathPoint at = towards(slice.center, slice.middle(), distance);
    const WsRect rect =
        WsRect::at({static_cast<int32_t>(at.x), static_cast<int32_t>(at.y)}, {}).centered(size);
    const WsRect marks = rect.inset(0, size.height / 4);
    if (slice.contains({marks.left, marks.top}) && slice.contains({marks.right, marks.top}) &&
        slice.contains({marks.left, marks.bottom}) && slice.contains({marks.right, marks.bottom}))
        lettering.draw(picture.dc, text, rect);
}

// What isn't above 0 has no slice.
double size_of(const Picture& picture, int32_t series, int32_t item) {
    return std::max(plotted(picture.shown_value(series, item)).value_or(0), 0.0);
}

void draw_ring(Picture& picture, int32_t series, const Slice& ring) {
    constexpr double SEAM = 1.5;
    long double total = 0;
    for (const int32_t item : picture.categories)
        total += size_of(picture, series, item);
    double angle = 0;
    for (const int32_t item : picture.categories) {
        const double size = size_of(picture, series, item);
        if (!size)
            continue;
        const Look look = picture.graph.look(series, item);
        Slice slice = ring;
        slice.from = angle;
        slice.to = angle += static_cast<double>(size / total) * TURN;
        slice.center = towards(ring.center, slice.middle(), ring.outer * look.offset / 100);
        const WsPath outline = slice.outline();
        picture.fill(outline, look);
        if (picture.probe && slice.contains(*picture.probe))
            picture.found = {enums::graphobjecttype::graphdatapart, series, item};
        if ((slice.to - slice.from) * slice.outer < 2 * SEAM)
            continue;
        if (look.pattern == enums::fillpattern::solid && FN_IsTransparent(look.colors[Look::Outline]) &&
            !slice.is_whole())
            ws_stroke_path(picture.dc, outline, picture.paper, SEAM);
        label(picture, slice, look, picture.shown_value(series, item));
    }
}

} // namespace

void draw_pie(Picture& picture, WsRect area) {
    int32_t farthest = 0;
    for (const int32_t series : picture.series) {
        for (const int32_t item : picture.categories)
            farthest = std::max<int32_t>(farthest, picture.graph.look(series, item).offset);
    }
    const double radius = std::min(area.width(), area.height()) / 2.0 * 100 / (100 + farthest);
    const WsPathPoint center = {(area.left + area.right) / 2.0, (area.top + area.bottom) / 2.0};
    const double width = radius / (picture.series.size() + 1); // The first has twice the width of the others.

    // A slice that moves out lies over the next ring.
    for (size_t index = picture.series.size(); index-- > 0;)
        draw_ring(picture, picture.series[index],
                  {center, index ? (index + 1) * width + 1 : 0, (index + 2) * width, 0, 0});
}

} // namespace rbe
