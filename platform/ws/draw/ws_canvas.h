// A DC as the drawing calls see it; for the files of this folder alone.
#pragma once

#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_object_table.h"
#include "ws/draw/ws_page.h"
#include "ws/graphics/ws_graphics.h"

// Coordinates from outside are cut to this distance, so that no sum of them overflows, here or in cairo.
constexpr int32_t WS_FARTHEST = 1 << 22;

constexpr WsPoint ws_within_reach(WsPoint point) {
    return {std::clamp(point.x, -WS_FARTHEST, WS_FARTHEST), std::clamp(point.y, -WS_FARTHEST, WS_FARTHEST)};
}
constexpr WsRect ws_within_reach(const WsRect& rect) {
    const WsPoint first = ws_within_reach(rect.origin());
    const WsPoint last = ws_within_reach(WsPoint{rect.right, rect.bottom});
    return {first.x, first.y, last.x, last.y};
}

// What ws_save_dc keeps.
struct WsDcState {
    std::shared_ptr<WsPenObject> pen;
    std::shared_ptr<WsBrushObject> brush;
    std::shared_ptr<WsFontObject> font;
    std::shared_ptr<WsBitmapObject> bitmap;
    WsColor text_color = ws_rgb(0, 0, 0);
    WsColor back_color = ws_rgb(255, 255, 255);
    WsBackMode back_mode = WsBackMode::Opaque;
    WsPoint brush_origin;
    WsPoint viewport_origin;
    WsRegion clip; // on the surface, in pixels

    WsColor gap_color() const { return back_mode == WsBackMode::Opaque ? back_color : WS_NO_COLOR; }
};

struct WsDcObject : WsDrawObject {
    static constexpr OsHandleKind KIND = OsHandleKind::Dc;

    WsSurface* surface() const { return state.bitmap ? &state.bitmap->surface : own_surface.get(); }
    WsPoint offset() const { return origin + state.viewport_origin; }

    std::shared_ptr<WsSurface> own_surface; // It is empty in the DC of a page.
    WsDcPage page;
    WsPoint origin;
    OsHandle window = 0;
    bool takes_bitmaps = false;
    WsDcState state;
    std::vector<WsDcState> saved;
};

// One drawing call's hold on a DC and on the pixel lock. It is false when there is nothing to draw on, and
// then none of its functions may be called.
//
// This is where the pixels of drawing calls become the dots of a surface. A call has `dots` convert what it
// was given, and all else here takes and gives dots; those of shapes count from the call's point 0, 0.
class WsCanvas {
public:
    explicit WsCanvas(WsDc handle) : dc(ws_find_object<WsDcObject>(handle)) {}

    explicit operator bool() const { return dc && dc->surface(); }

    const WsDcState& state() const { return dc->state; }
    WsSurface& surface() const { return *dc->surface(); }
    bool is_page() const { return dc->page.document != nullptr; }
    int32_t page_density() const { return dc->page.density; } // pixels per inch of the paper

    WsRect dots(const WsRect& rect) const {
        return surface().dots_of(ws_within_reach(rect).moved(dc->offset())).moved(-origin());
    }
    WsPoint dots(WsPoint point) const { return dots(WsRect::at(point, {})).origin(); }

    // Straight edges come to lie between dots, as do those of a line of that width along the path.
    WsPath dots(const WsPath& path, double line_width = 0) const;

    // How thick a line is. Those of 1 pixel are the thinnest that fit into every pixel.
    int32_t line_width(int32_t pixels) const {
        const WsScale scale = surface().scale();
        return pixels == 1 ? static_cast<int32_t>(scale.factor()) : scale.to_dots(pixels);
    }

    WsPoint origin() const { return on_surface(dc->offset()); } // where the call's point 0, 0 lies

    // What of the DC can be drawn on, in the coordinates of the call.
    WsRegion visible() const { return state().clip.intersected(bounds()).moved(-dc->offset()); }
    bool is_visible(const WsRect& rect) const {
        return state().clip.intersects(ws_within_reach(rect).moved(dc->offset()).intersected(bounds()));
    }

    // For the graphics module: what `claim` has given, and where the point 0, 0 lies on the surface.
    WsRaster raster(std::span<const WsRect> parts, WsPoint origin) const {
        return {surface(), parts, origin, dc->page.document.get(), dc->page.density};
    }

    // The parts of the rectangle that may be drawn on, as they lie on the surface. They count as damaged.
    std::vector<WsRect> claim(const WsRect& rect) const;

    // Calls `change(pixel, point)` for each of those pixels, with its point on the surface. A page has none.
    void for_each_pixel(const WsRect& rect, auto change) const {
        if (is_page())
            return;
        for (const WsRect& part : claim(rect)) {
            for (int32_t y = part.top; y < part.bottom; y++) {
                WsPixel* row = surface().row(y);
                for (int32_t x = part.left; x < part.right; x++)
                    change(row[x], WsPoint{x, y});
            }
        }
    }

    void fill(const WsRect& rect, WsColor color, uint8_t opacity = WS_OPAQUE) const;
    void fill(const WsRect& rect, const WsBrushObject& brush) const;
    void fill(const WsPath& path, WsColor color, uint8_t opacity = WS_OPAQUE) const;
    void fill(const WsPath& path, const WsBrushObject& brush) const;
    void stroke(const WsPath& path, WsColor color, const WsStroke& stroke, uint8_t opacity = WS_OPAQUE) const;

private:
    WsRect bounds() const { return WsRect::of(is_page() ? dc->page.size : surface().drawn_size()); }
    WsPoint on_surface(WsPoint point) const { return surface().dots_of(WsRect::at(point, {})).origin(); }
    WsPoint tile_origin() const { return on_surface(dc->origin + state().brush_origin); }
    const WsSurface& tile_of(const WsBrushObject& brush, WsSurface& room) const; // in dots

    // The screen's pixels are coarse on paper.
    static constexpr int32_t PAGE_FINENESS = 4;
    int32_t fineness_of(const WsBrushObject& brush) const {
        return is_page() && brush.tile.has_drawing() ? PAGE_FINENESS : 1;
    }
    void fill(const WsPath& path, const WsInk& ink) const;

    std::shared_ptr<WsDcObject> dc;
    WsPixelLock lock;
};
