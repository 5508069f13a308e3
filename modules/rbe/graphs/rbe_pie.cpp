// Pies. They begin at the top and run with the clock; further series are rings round the first.
#include "rbe/graphs/rbe_picture.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

namespace rbe {
namespace {

// Angles in this code are radians that count clockwise from the top. A first slice of 25 per cent
// therefore runs from 0 to TURN / 4, from twelve to three o'clock.
constexpr double TURN = 2 * std::numbers::pi;

// The cosine is subtracted because y grows downwards on the picture: angle 0 leads straight up and
// TURN / 4 to the right.
WsPathPoint towards(WsPathPoint from, double angle, double distance) {
    return {from.x + std::sin(angle) * distance, from.y - std::cos(angle) * distance};
}

// A piece of a ring between two radii; with an inner radius of 0 it is a wedge that reaches the
// centre. Its centre is that of the pie unless an offset has moved it. contains() relies on from
// and to counting upwards from 0 within one turn.
struct Slice {
    WsPathPoint center;
    double inner, outer; // radii
    double from, to;     // angles

    double middle() const { return (from + to) / 2; }
    // By arcs such a slice would get a radial line where its two ends meet. The tolerance also
    // takes a slice of 99.995 per cent for whole.
    bool is_whole() const { return to - from > TURN * 0.9999; }

    bool contains(WsPoint point) const {
        const double x = point.x - center.x, y = point.y - center.y;
        // With its arguments swapped, atan2 measures from the top and with the clock, but from
        // minus to plus half a turn. Adding a turn and taking the remainder gives 0 up to TURN: a
        // point straight to the left has -TURN / 4 at first and then 3 / 4 of TURN.
        const double distance = std::hypot(x, y), angle = std::fmod(std::atan2(x, -y) + TURN, TURN);
        // The end angle is left out, so a point on the border of two neighbours belongs to the
        // later one alone.
        return distance >= inner && distance <= outer && angle >= from && angle < to;
    }

    WsPath outline() const {
        WsPath path;
        if (is_whole())
            return path.circle(center, outer).circle(center, inner);
        // The outer arc runs with the clock and the inner one back, so that the line between them
        // joins the ends at the same angle and close() supplies the other side. With an inner
        // radius of 0 the second arc shrinks to the centre.
        add_arc(path, outer, from, to);
        add_arc(path, inner, to, from);
        return path.close();
    }

    // Each of four curves is close enough to a quarter of it.
    void add_arc(WsPath& path, double radius, double first, double last) const {
        constexpr int32_t CURVES = 4;
        // This is the usual handle length for a Bézier curve that follows a circle: about 55.2 for
        // a quarter turn at radius 100. On the way back step is negative, and so is the handle,
        // which turns both control points to the right side without a special case.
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
    // The colour is judged as it will appear, with the paper showing through by the slice's
    // transparency.
    const WsColor color = ws_mix(FN_ResGetColor(look.colors[Look::Fore]), picture.paper, look.transparency);
    // Green counts most and blue least, as the eye sees them. Pure yellow comes to 229 and gets
    // the dark ink, pure blue comes to 25 and gets white.
    const int32_t brightness = (3 * ws_red(color) + 6 * ws_green(color) + ws_blue(color)) / 10;
    const bool is_covered =
        look.pattern == enums::fillpattern::solid && !FN_IsTransparent(look.colors[Look::Fore]);
    return is_covered && brightness < PALE ? ws_hex_color(0xFFFFFF) : picture.ink();
}

// The sign may stand anywhere in the format. Without one, share_text writes 0.126 as "13%".
bool is_for_shares(TextView format) {
    return format.find(u'%') != TextView::npos;
}

// Whole per cent, unless the format is one for shares.
Text share_text(const Lettering& lettering, TextView format, double share) {
    return is_for_shares(format) ? lettering.spell(share) : number_text(std::lround(share * 100)) + u'%';
}

// A slice tells its share, or its value when it is labelled, if it has the room and no moved slice lies over
// that. A format for shares would make 412 people "41200%", so the value then has that of its axis.
void label(const Picture& picture, const Slice& slice, const Look& look, const Value& value,
           std::span<const Slice> moved) {
    constexpr double OUTWARDS = 0.66; // from the middle of a pie
    // This is a copy because its format may be replaced. Lettering keeps a reference to it, so it
    // has to live as long as the lettering.
    FN_DISPATTR attributes = picture.settings.pie_text;
    if (look.labelled && is_for_shares(attributes.format))
        attributes.format = picture.settings.values.text.format;
    const Lettering lettering(picture, attributes, ink_on(picture, look), {.weight = FW_BOLD});
    const Text text = look.labelled ? lettering.spell_datum(value)
                                    : share_text(lettering, picture.settings.pie_text.format,
                                                 (slice.to - slice.from) / TURN);
    const WsSize size = {lettering.width(text), lettering.height()};
    // The text stands midway between the radii of a ring, in the centre of an undivided pie, and
    // otherwise at 66 of a radius of 100, where a wedge is wide enough for it.
    const double distance = slice.inner        ? (slice.inner + slice.outer) / 2
                            : slice.is_whole() ? 0
                                               : slice.outer * OUTWARDS;
    const WsPathPoint at = towards(slice.center, slice.middle(), distance);
    const WsRect rect =
        WsRect::at({static_cast<int32_t>(at.x), static_cast<int32_t>(at.y)}, {}).centered(size);
    // A quarter of the height at the top and at the bottom is taken for empty space: of a text 16
    // high only the middle 8 have to fit.
    const WsRect marks = rect.inset(0, size.height / 4);
    const WsPoint corners[] = {{marks.left, marks.top},
                               {marks.right, marks.top},
                               {marks.left, marks.bottom},
                               {marks.right, marks.bottom}};
    const bool is_free = std::ranges::all_of(corners, [&](WsPoint corner) {
        return slice.contains(corner) &&
               std::ranges::none_of(moved, [&](const Slice& other) { return other.contains(corner); });
    });
    // A text that doesn't fit is left out whole, as cut digits would read as another number.
    if (is_free)
        lettering.draw(picture.dc, text, rect);
}

// What isn't above 0 has no slice.
double size_of(const Picture& picture, int32_t series, int32_t item) {
    return std::max(plotted(picture.shown_value(series, item)).value_or(0), 0.0);
}

// The ring lends its centre and radii to each slice. The total is summed before any angle is
// known: sizes of 1, 0 and 3 give a slice from 0 to TURN / 4, none, and one from there to TURN.
// draw_pie runs this twice per series and gets the same slices for the shapes and for the texts.
void for_each_slice(const Picture& picture, int32_t series, const Slice& ring, auto visit) {
    long double total = 0;
    for (const int32_t item : picture.categories)
        total += size_of(picture, series, item);
    double angle = 0;
    for (const int32_t item : picture.categories) {
        const double size = size_of(picture, series, item);
        // When all sizes are 0 the total is too, and this keeps the division by it from being
        // reached.
        if (!size)
            continue;
        const Look look = picture.graph.look(series, item);
        Slice slice = ring;
        slice.from = angle;
        slice.to = angle += static_cast<double>(size / total) * TURN;
        // The offset is a per cent of the outer radius: 20 moves a slice of radius 100 outwards by
        // 20. The middle depends on both angles, so they must be set before.
        slice.center = towards(ring.center, slice.middle(), ring.outer * look.offset / 100);
        visit(item, look, slice);
    }
}

constexpr double SEAM = 1.5;

// The arc must be at least two seams long, or the seams would take up most of the slice. At radius
// 100 that is 0.03 radians, about half a per cent of the pie. Thinner slices get no text either.
bool has_room(const Slice& slice) {
    return (slice.to - slice.from) * slice.outer >= 2 * SEAM;
}

void draw_slice(const Picture& picture, const Slice& slice, const Look& look) {
    const WsPath outline = slice.outline();
    picture.fill(outline, look);
    // The seam parts neighbours in the paper's colour. A slice with an outline of its own doesn't
    // need it, and a whole one has no neighbour.
    if (has_room(slice) && look.pattern == enums::fillpattern::solid &&
        FN_IsTransparent(look.colors[Look::Outline]) && !slice.is_whole())
        ws_stroke_path(picture.dc, outline, picture.paper, SEAM);
}

} // namespace

void draw_pie(Picture& picture, WsRect area) {
    int32_t farthest = 0;
    for (const int32_t series : picture.series) {
        for (const int32_t item : picture.categories)
            farthest = std::max<int32_t>(farthest, picture.graph.look(series, item).offset);
    }
    // The radius shrinks so that the slice that is moved farthest still ends within the area: 240
    // pixels and an offset of 20 give a radius of 100, and the moved slice reaches 120.
    const double radius = std::min(area.width(), area.height()) / 2.0 * 100 / (100 + farthest);
    const WsPathPoint center = {(area.left + area.right) / 2.0, (area.top + area.bottom) / 2.0};
    const double width = radius / (picture.series.size() + 1); // The first has twice the width of the others.

    // With a radius of 120 and two series the width is 40: the first runs from 0 to 80 and the
    // second from 81 to 120. The extra 1 leaves a gap between the rings.
    const auto ring = [&](size_t index) -> Slice {
        return {center, index ? (index + 1) * width + 1 : 0, (index + 2) * width, 0, 0};
    };

    // A slice that moves out lies over the next ring.
    for (size_t index = picture.series.size(); index-- > 0;) {
        const int32_t series = picture.series[index];
        for_each_slice(picture, series, ring(index), [&](int32_t item, const Look& look, const Slice& slice) {
            draw_slice(picture, slice, look);
            // Later slices replace what was found before, so the probe finds the one that is drawn
            // on top.
            if (picture.probe && slice.contains(*picture.probe))
                picture.found = {enums::graphobjecttype::graphdatapart, series, item};
        });
    }
    // The texts wait until all slices are drawn, or later slices would cover them. This pass runs
    // from the inside outwards, so that the moved slices of the inner series are known when an
    // outer one is labelled.
    std::vector<Slice> moved;
    for (size_t index = 0; index < picture.series.size(); ++index) {
        const int32_t series = picture.series[index];
        const size_t within = moved.size();
        for_each_slice(picture, series, ring(index), [&](int32_t item, const Look& look, const Slice& slice) {
            // Only slices moved in earlier series count, not those of the same one. The span is
            // made anew each time because push_back may move the vector's storage.
            if (has_room(slice))
                label(picture, slice, look, picture.shown_value(series, item),
                      std::span(moved).first(within));
            if (look.offset)
                moved.push_back(slice);
        });
    }
}

} // namespace rbe
