// Pixels in memory: what a top-level window, a bitmap, an icon or a frame of a picture is made of.
//
// A surface is a plain value and takes no lock. Drawing calls take the pixel lock themselves; whoever reads
// or changes directly a surface that a DC may be drawing on holds a WsPixelLock, and makes no call with a DC
// or a bitmap meanwhile.
#pragma once

#include "ws/draw/ws_theme.h"
#include "ws/ws_geometry.h"

#include <mutex>
#include <string>
#include <utility>

using WsPixel = uint32_t; // 0xAARRGGBB, the colour already multiplied by the alpha

constexpr WsPixel WS_CLEAR_PIXEL = 0;
constexpr WsPixel WS_BLACK_PIXEL = 0xFF000000;
constexpr uint8_t WS_OPAQUE = 255;

constexpr WsPixel ws_pixel(WsColor color) {
    return WS_BLACK_PIXEL | ws_red(color) << 16 | ws_green(color) << 8 | ws_blue(color);
}
constexpr WsColor ws_pixel_color(WsPixel pixel) {
    return ws_hex_color(pixel);
}
constexpr uint8_t ws_alpha(WsPixel pixel) {
    return pixel >> 24;
}

// The pixel with all four parts multiplied by opacity / 255.
constexpr WsPixel ws_faded(WsPixel pixel, uint8_t opacity) {
    constexpr uint32_t TWO_PARTS = 0x00FF00FF;
    const auto scale = [&](uint32_t parts) {
        const uint32_t product = parts * opacity + 0x00800080;
        return (product + (product >> 8 & TWO_PARTS)) >> 8 & TWO_PARTS;
    };
    return scale(pixel & TWO_PARTS) | scale(pixel >> 8 & TWO_PARTS) << 8;
}
constexpr WsPixel ws_over(WsPixel above, WsPixel below) {
    return above + ws_faded(below, WS_OPAQUE - ws_alpha(above));
}

class WsSurface {
public:
    static constexpr int32_t MAX_SIDE = 32767;
    static constexpr int64_t MAX_PIXELS = 64 << 20;

    static constexpr bool possible(WsSize size) {
        return !size.empty() && size.width <= MAX_SIDE && size.height <= MAX_SIDE &&
               int64_t{size.width} * size.height <= MAX_PIXELS;
    }

    WsSurface() = default;

    // A size that isn't possible gives an empty surface.
    explicit WsSurface(WsSize size, WsPixel fill = WS_BLACK_PIXEL)
        : extent(possible(size) ? size : WsSize{}), data(size_t(extent.width) * extent.height, fill) {}

    bool operator==(const WsSurface& other) const { return extent == other.extent && data == other.data; }

    WsSize size() const { return extent; }
    WsRect bounds() const { return WsRect::of(extent); }
    bool empty() const { return data.empty(); }

    // The rows follow each other from the top, without gaps.
    std::span<WsPixel> pixels() { return data; }
    std::span<const WsPixel> pixels() const { return data; }
    WsPixel* row(int32_t y) { return data.data() + size_t(y) * extent.width; }
    const WsPixel* row(int32_t y) const { return data.data() + size_t(y) * extent.width; }

    WsColor color_at(WsPoint point) const; // WS_NO_COLOR outside
    bool has_transparency() const;

    // All of these leave out what lies beyond either surface. The source may be the surface itself.
    void fill(const WsRect& rect, WsPixel pixel);
    void copy(WsPoint to, const WsSurface& source, const WsRect& from);
    void blend(WsPoint to, const WsSurface& source, const WsRect& from, uint8_t opacity = WS_OPAQUE);
    void resize(WsSize size, WsPixel fill = WS_BLACK_PIXEL); // The pixels that still fit stay.

    WsSurface part(const WsRect& rect) const;
    WsSurface stretched(WsSize size) const; // Pixels are repeated or dropped, so no new colour comes up.
    WsSurface scaled(WsSize size) const;    // Pixels are smoothed.

    // The bounds of all that has changed since the last call, for whoever shows the surface.
    WsRect take_damage() { return std::exchange(damaged, {}); }
    void damage(const WsRect& rect) { damaged = damaged.united(rect.intersected(bounds())); }

private:
    WsSize extent;
    std::vector<WsPixel> data;
    WsRect damaged;
};

// Only the graphics module's lock and that of the drawing objects are taken while it is held.
class WsPixelLock {
public:
    WsPixelLock();

private:
    std::lock_guard<std::mutex> held;
};

// The bytes of a PNG file; none for an empty surface.
std::string ws_encode_png(const WsSurface& surface);
bool ws_write_png(const WsSurface& surface, const std::string& path);
