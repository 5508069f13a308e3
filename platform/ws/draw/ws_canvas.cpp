#include "ws/draw/ws_canvas.h"

#include <cmath>

namespace {

int32_t wrapped(int32_t value, int32_t period) {
    const int32_t rest = value % period;
    return rest < 0 ? rest + period : rest;
}

WsPath outline_of(const WsRect& rect) {
    const WsRect near = ws_within_reach(rect);
    const double left = near.left, top = near.top, right = near.right, bottom = near.bottom;
    return near.empty() ? WsPath()
                        : WsPath().polygon({{left, top}, {right, top}, {right, bottom}, {left, bottom}});
}

} // namespace

std::vector<WsRect> WsCanvas::claim(const WsRect& rect) const {
    const WsRect area = ws_within_reach(rect).moved(offset()).intersected(bounds());
    std::vector<WsRect> parts;
    for (const WsRect& allowed : state().clip.rects()) {
        const WsRect part = allowed.intersected(area);
        if (part.empty())
            continue;
        parts.push_back(part);
        surface().damage(part);
    }
    return parts;
}

void WsCanvas::fill(const WsRect& rect, WsColor color, uint8_t opacity) const {
    if (color == WS_NO_COLOR)
        return;
    const WsPixel veil = ws_faded(ws_pixel(color), opacity);
    if (is_page())
        return fill(outline_of(rect), WsInk{veil});
    if (opacity != WS_OPAQUE)
        return for_each_pixel(rect, [&](WsPixel& pixel, WsPoint) { pixel = ws_over(veil, pixel); });
    for (const WsRect& part : claim(rect))
        surface().fill(part, ws_pixel(color));
}

void WsCanvas::fill(const WsRect& rect, const WsBrushObject& brush) const {
    if (brush.tile.empty())
        return fill(rect, brush.color());
    if (is_page())
        return fill(outline_of(rect), brush);
    fill(rect, state().gap_color());
    const WsPoint origin = tile_origin();
    const WsSize size = brush.tile.size();
    for_each_pixel(rect, [&](WsPixel& pixel, WsPoint at) {
        const WsPixel* tile_row = brush.tile.row(wrapped(at.y - origin.y, size.height));
        pixel = ws_over(tile_row[wrapped(at.x - origin.x, size.width)], pixel);
    });
}

void WsCanvas::fill(const WsPath& path, const WsInk& ink) const {
    const std::vector<WsRect> parts = claim(path.bounds());
    if (!parts.empty() && ws_graphics())
        ws_graphics()->fill(raster(parts, offset()), path, ink);
}

void WsCanvas::fill(const WsPath& path, WsColor color, uint8_t opacity) const {
    if (color != WS_NO_COLOR)
        fill(path, WsInk{ws_faded(ws_pixel(color), opacity)});
}

void WsCanvas::fill(const WsPath& path, const WsBrushObject& brush) const {
    if (brush.tile.empty())
        return fill(path, brush.color());
    fill(path, state().gap_color());
    fill(path, WsInk{.tile = &brush.tile, .tile_origin = tile_origin()});
}

void WsCanvas::stroke(const WsPath& path, WsColor color, const WsStroke& stroke, uint8_t opacity) const {
    if (color == WS_NO_COLOR)
        return;
    const auto reach = static_cast<int32_t>(std::ceil(stroke.width / 2));
    const std::vector<WsRect> parts = claim(path.bounds().inset(-reach));
    if (!parts.empty() && ws_graphics())
        ws_graphics()->stroke(raster(parts, offset()), path, {ws_faded(ws_pixel(color), opacity)}, stroke);
}
