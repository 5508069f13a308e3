// Pixels in memory: what a top-level window, a bitmap, an icon or a frame of a picture is made of.
//
// A surface is a plain value and takes no lock. Drawing calls take the pixel lock themselves; whoever reads
// or changes directly a surface that a DC may be drawing on holds a WsPixelLock, and makes no call with a DC
// or a bitmap meanwhile.
//
// All sizes and places here count the surface's own pixels, which are dots of the screen (ws_scale.h).
#pragma once

#include "ws/draw/ws_scale.h"
#include "ws/draw/ws_theme.h"

#include <functional>
#include <memory>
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
    explicit WsSurface(WsSize size, WsPixel fill = WS_BLACK_PIXEL, WsScale scale = {})
        : extent(possible(size) ? size : WsSize{}), density(scale),
          data(size_t(extent.width) * extent.height, fill) {}

    bool operator==(const WsSurface& other) const { return extent == other.extent && data == other.data; }

    WsSize size() const { return extent; }
    WsRect bounds() const { return WsRect::of(extent); }
    bool empty() const { return data.empty(); }

    // How a DC draws on it, and how many of the DC's pixels it then has.
    WsScale scale() const { return density; }
    WsSize drawn_size() const { return density.from_dots(extent); }

    // What a rectangle of a DC covers. The last pixels reach to the surface's edge, which may lie within
    // them.
    WsRect dots_of(const WsRect& rect) const { return density.is_one() ? rect : dense_dots_of(rect); }

    // The rows follow each other from the top, without gaps.
    std::span<WsPixel> pixels() {
        drawing.reset();
        return data;
    }
    std::span<const WsPixel> pixels() const { return data; }
    WsPixel* row(int32_t y) {
        drawing.reset();
        return data.data() + size_t(y) * extent.width;
    }
    const WsPixel* row(int32_t y) const { return data.data() + size_t(y) * extent.width; }

    WsColor color_at(WsPoint point) const; // WS_NO_COLOR outside
    bool has_transparency() const;

    // All of these leave out what lies beyond either surface. The source may be the surface itself.
    void fill(const WsRect& rect, WsPixel pixel);
    void copy(WsPoint to, const WsSurface& source, const WsRect& from);
    void blend(WsPoint to, const WsSurface& source, const WsRect& from, uint8_t opacity = WS_OPAQUE);
    void resize(WsSize size, WsPixel fill = WS_BLACK_PIXEL); // The pixels that still fit stay.

    void clear_color(WsColor color); // Pixels of that colour become clear.

    WsSurface part(const WsRect& rect) const;
    WsSurface stretched(WsSize size) const; // Pixels are repeated or dropped, so no new colour comes up.
    WsSurface scaled(WsSize size) const;    // Pixels are smoothed.

    // Fills a DC's region with what lies that far from it. Where that is no whole number of dots nothing is
    // moved, and the result is false.
    bool scroll(const WsRegion& targets, WsPoint by);

    // A stock picture can be drawn anew in another size, and so is sharp on a dense screen. It loses that
    // with any change of its pixels. Without it the result is empty.
    using Drawing = std::function<WsSurface(WsSize)>;
    void set_drawing(Drawing redraw) { drawing = std::make_shared<const Drawing>(std::move(redraw)); }
    bool has_drawing() const { return drawing != nullptr; }
    WsSurface redrawn(WsSize size) const { return drawing ? (*drawing)(size) : WsSurface(); }

    // The bounds of all that has changed since the last call, for whoever shows the surface.
    WsRect take_damage() { return std::exchange(damaged, {}); }
    void damage(const WsRect& rect) {
        drawing.reset();
        damaged = damaged.united(rect.intersected(bounds()));
    }

private:
    WsRect dense_dots_of(const WsRect& rect) const;

    WsSize extent;
    WsScale density;
    std::vector<WsPixel> data;
    WsRect damaged;
    std::shared_ptr<const Drawing> drawing;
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
