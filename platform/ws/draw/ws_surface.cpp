/*
 * Copies, blends, fills and resizes pixels. copy and blend share transfer_rows, which clips to
 * both surfaces, chooses the order of the rows and reports the damage; part, resize and scroll
 * build on copy. Smooth scaling and PNG encoding need the graphics module: without it scaled
 * repeats or drops pixels instead, and encoding gives an empty string, for which ws_write_png
 * returns false.
 */
#include "ws/draw/ws_surface.h"

#include "os/os_file.h"
#include "ws/graphics/ws_graphics.h"

#include <cstring>

namespace {

// One mutex serves all surfaces. It isn't recursive, so a thread that holds a WsPixelLock must not
// make another.
std::mutex pixel_mutex;

// Calls `transfer(to, from, count)` for the rows that lie within both surfaces, in an order that lets the two
// be the same.
void transfer_rows(WsSurface& target, WsPoint to, const WsSurface& source, const WsRect& from,
                   auto transfer) {
    const WsPoint shift = to - from.origin();
    const WsRect area = from.intersected(source.bounds()).moved(shift).intersected(target.bounds());
    for (int32_t i = 0; i < area.height(); i++) {
        // When pixels move down, the rows go from the bottom up; otherwise a copy within one
        // surface would overwrite rows it has yet to read.
        const int32_t y = shift.y > 0 ? area.bottom - 1 - i : area.top + i;
        transfer(target.row(y) + area.left, source.row(y - shift.y) + (area.left - shift.x), area.width());
    }
    target.damage(area);
}

} // namespace

WsPixelLock::WsPixelLock() : held(pixel_mutex) {}

WsColor WsSurface::color_at(WsPoint point) const {
    return bounds().contains(point) ? ws_pixel_color(row(point.y)[point.x]) : WS_NO_COLOR;
}

bool WsSurface::has_transparency() const {
    return std::ranges::any_of(data, [](WsPixel pixel) { return ws_alpha(pixel) != WS_OPAQUE; });
}

void WsSurface::fill(const WsRect& rect, WsPixel pixel) {
    const WsRect area = rect.intersected(bounds());
    // Leaving here also keeps the drawing, which row() and damage() would drop.
    if (area.empty())
        return;
    const WsPixel* first = row(area.top) + area.left;
    std::fill_n(row(area.top) + area.left, area.width(), pixel);
    for (int32_t y = area.top + 1; y < area.bottom; y++)
        std::memcpy(row(y) + area.left, first, area.width() * sizeof(WsPixel));
    damage(area);
}

void WsSurface::copy(WsPoint to, const WsSurface& source, const WsRect& from) {
    transfer_rows(*this, to, source, from, [](WsPixel* out, const WsPixel* in, size_t count) {
        std::memmove(out, in, count * sizeof(WsPixel));
    });
}

void WsSurface::blend(WsPoint to, const WsSurface& source, const WsRect& from, uint8_t opacity) {
    // Within one surface the loop below could read pixels it has already mixed, so it gets a copy,
    // whose origin is 0, 0.
    if (&source == this)
        return blend(to, part(from), WsRect::of(from.size()), opacity);
    transfer_rows(*this, to, source, from, [&](WsPixel* out, const WsPixel* in, size_t count) {
        for (size_t i = 0; i < count; i++)
            out[i] = ws_over(ws_faded(in[i], opacity), out[i]);
    });
}

void WsSurface::clear_color(WsColor color) {
    // The count reads the data directly because pixels() drops the drawing, which a surface
    // without that colour keeps.
    if (color != WS_NO_COLOR && std::ranges::count(data, ws_pixel(color)) > 0)
        std::ranges::replace(pixels(), ws_pixel(color), WS_CLEAR_PIXEL);
}

bool WsSurface::scroll(const WsRegion& targets, WsPoint by) {
    const WsPoint shift = density.to_dots(by);
    // At a scale of 1.25 a move by 4 is 5 dots and succeeds, but one by 2 would be 2.5 dots and
    // fails.
    if (density.factor() * by.x != shift.x || density.factor() * by.y != shift.y)
        return false;
    // The targets may overlap what they are filled from, so that is copied first.
    const WsSurface before = part(dots_of(targets.bounds()).moved(-shift));
    const WsPoint corner = dots_of(targets.bounds()).origin();
    for (const WsRect& target : targets.rects()) {
        const WsRect dots = dots_of(target);
        copy(dots.origin(), before, dots.moved(-corner));
    }
    return true;
}

WsRect WsSurface::dense_dots_of(const WsRect& rect) const {
    // At 1.25 a surface 102 dots wide has 81 pixels, but to_dots(81) is 101. The last edge is
    // therefore put at 102, or the last column would be left out.
    const auto dot = [&](int32_t edge, int32_t last_edge, int32_t length) {
        return edge == last_edge ? length : density.to_dots(edge);
    };
    const WsSize last = drawn_size();
    return {dot(rect.left, last.width, extent.width), dot(rect.top, last.height, extent.height),
            dot(rect.right, last.width, extent.width), dot(rect.bottom, last.height, extent.height)};
}

void WsSurface::resize(WsSize size, WsPixel fill) {
    if (size == extent)
        return;
    WsSurface resized(size, fill, density);
    resized.copy({}, *this, bounds());
    // copy reports only the pixels that stayed, but the filled ones are new too.
    resized.damage(resized.bounds());
    *this = std::move(resized);
}

WsSurface WsSurface::part(const WsRect& rect) const {
    WsSurface result(rect.size(), WS_CLEAR_PIXEL, density);
    result.copy({}, *this, rect);
    return result;
}

WsSurface WsSurface::stretched(WsSize size) const {
    WsSurface result(empty() ? WsSize{} : size);
    for (int32_t y = 0; y < result.extent.height; y++) {
        // The division rounds down: 2 rows stretched to 4 are read as 0, 0, 1, 1, and 4 shrunk to
        // 2 as 0, 2.
        const WsPixel* in = row(y * extent.height / size.height);
        WsPixel* out = result.row(y);
        for (int32_t x = 0; x < size.width; x++)
            out[x] = in[x * extent.width / size.width];
    }
    return result;
}

WsSurface WsSurface::scaled(WsSize size) const {
    if (size == extent || empty() || !possible(size) || !ws_graphics())
        return stretched(size);
    WsSurface result(size, WS_CLEAR_PIXEL);
    const WsRect all = result.bounds();
    ws_graphics()->draw_scaled({result, {&all, 1}, {}}, *this, size, WS_OPAQUE);
    return result;
}

std::string ws_encode_png(const WsSurface& surface) {
    return surface.empty() || !ws_graphics() ? std::string() : ws_graphics()->encode_png(surface);
}

bool ws_write_png(const WsSurface& surface, const std::string& path) {
    const std::string bytes = ws_encode_png(surface);
    return !bytes.empty() && os_save_file(path, bytes) == OsError::None;
}
