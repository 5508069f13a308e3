// What cairo does alone: outlines, smooth scaling and PNG files. It draws straight into a surface's pixels.
#include "ws/graphics/graphics_parts.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace {

using CairoSurface = Owned<cairo_surface_t, cairo_surface_destroy>;

// The result is only read, unless the caller may change the surface.
CairoSurface wrap(const WsSurface& surface) {
    auto* bytes = reinterpret_cast<unsigned char*>(const_cast<WsPixel*>(surface.pixels().data()));
    const WsSize size = surface.size();
    // Cairo borrows the pixels and copies nothing, so the WsSurface must outlive the result and
    // whatever still draws from it.
    return CairoSurface(cairo_image_surface_create_for_data(bytes, CAIRO_FORMAT_ARGB32, size.width,
                                                            size.height, size.width * sizeof(WsPixel)));
}

// A document holds images of the same name once, however often they are drawn: a letter head on a thousand
// pages, say.
void name_by_content(cairo_surface_t* surface, const WsSurface& image) {
    const std::span bytes = std::as_bytes(std::span(image.pixels()));
    const Owned<char, g_free> sum(g_compute_checksum_for_data(
        G_CHECKSUM_SHA256, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
    // The checksum covers the pixels but not their arrangement: 2 by 8 and 4 by 4 pixels of one
    // colour have the same sum. With the width added, the height follows from the number of bytes.
    char* name = g_strdup_printf("%s %d", sum.get(), image.size().width);
    // Cairo keeps the name and calls g_free on it when the surface lets it go.
    cairo_surface_set_mime_data(surface, CAIRO_MIME_TYPE_UNIQUE_ID, reinterpret_cast<unsigned char*>(name),
                                std::strlen(name), g_free, name);
}

void trace(cairo_t* cairo, const WsPath& path) {
    for (const auto& [verb, to, first, second] : path.steps()) {
        switch (verb) {
        case WsPath::Verb::Move: cairo_move_to(cairo, to.x, to.y); break;
        case WsPath::Verb::Line: cairo_line_to(cairo, to.x, to.y); break;
        case WsPath::Verb::Curve:
            cairo_curve_to(cairo, first.x, first.y, second.x, second.y, to.x, to.y);
            break;
        case WsPath::Verb::Close: cairo_close_path(cairo); break;
        }
    }
}

} // namespace

Cairo open_cairo(const WsRaster& raster) {
    // The context holds its own reference to the cairo surface, so the wrapper may end with this
    // statement.
    Cairo cairo = raster.document ? open_page(*raster.document, raster.density)
                                  : Cairo(cairo_create(wrap(raster.surface).get()));
    // The rectangles form one path, so the clip is their union. An empty list makes an empty path,
    // which clips everything away.
    for (const WsRect& rect : raster.clip)
        cairo_rectangle(cairo.get(), rect.left, rect.top, rect.width(), rect.height());
    cairo_clip(cairo.get());
    // Comes after the clip, whose rectangles don't count from the origin.
    cairo_translate(cairo.get(), raster.origin.x, raster.origin.y);
    return cairo;
}

void set_pixel(cairo_t* cairo, WsPixel pixel) {
    const WsColor color = ws_pixel_color(pixel);
    // A pixel's colour is already multiplied by its alpha, and cairo wants it plain: red 64 at
    // alpha 128 becomes 0.5. The lower bound of 1 keeps a clear pixel from dividing by zero.
    const double alpha = std::max<uint8_t>(ws_alpha(pixel), 1);
    cairo_set_source_rgba(cairo, ws_red(color) / alpha, ws_green(color) / alpha, ws_blue(color) / alpha,
                          ws_alpha(pixel) / double{WS_OPAQUE});
}

// In a document the lines of a hatch are outlines: as an image it would be shown with its clear pixels mixed
// in, which are black there.
CairoSurface outlined(const WsSurface& tile) {
    const cairo_rectangle_t extents = {0, 0, double(tile.size().width), double(tile.size().height)};
    CairoSurface outlines(cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, &extents));
    const Cairo cairo(cairo_create(outlines.get()));
    WsPixel last = WS_CLEAR_PIXEL;
    for (int32_t y = 0; y < tile.size().height; ++y) {
        const std::span row(tile.row(y), tile.size().width);
        for (auto from = row.begin(), to = from; from != row.end(); from = to) {
            // Finds the end of a run of equal pixels: two clear ones and then three red ones give
            // a rectangle at 2, 3 wide.
            to = std::find_if(from, row.end(), [&](WsPixel pixel) { return pixel != *from; });
            if (*from == WS_CLEAR_PIXEL)
                continue;
            // Runs of one colour gather in a single path, across rows too. The path must be filled
            // before set_pixel changes the source. The first time it is empty, which does nothing.
            if (*from != last)
                cairo_fill(cairo.get());
            set_pixel(cairo.get(), last = *from);
            cairo_rectangle(cairo.get(), from - row.begin(), y, to - from, 1);
        }
    }
    // The last colour is still waiting in the path.
    cairo_fill(cairo.get());
    return outlines;
}

void set_ink(cairo_t* cairo, const WsRaster& raster, const WsInk& ink) {
    if (!ink.tile)
        return set_pixel(cairo, ink.pixel);
    const int32_t fineness = ink.tile_fineness;
    // open_cairo has already moved the context to the raster's origin, so the tile's origin must
    // count from there.
    const WsPoint origin = ink.tile_origin - raster.origin;
    // The size of one repeat in the raster's units, of which each holds `fineness` tile pixels in
    // both directions.
    const WsSize size = {ink.tile->size().width / fineness, ink.tile->size().height / fineness};
    const CairoSurface tile = fineness > 1 ? outlined(*ink.tile) : wrap(*ink.tile);
    cairo_set_source_surface(cairo, tile.get(), 0, 0);
    cairo_matrix_t to_tile;
    cairo_matrix_init_scale(&to_tile, fineness, fineness);
    // The matrix leads from the raster to the tile, hence the minus. As the tile repeats, the
    // remainder is enough: with a width of 8, an origin of 19 acts like 3. At fineness 4, x = 5
    // then reads tile pixel (5 - 3) * 4 = 8.
    cairo_matrix_translate(&to_tile, -(origin.x % size.width), -(origin.y % size.height));
    cairo_pattern_set_matrix(cairo_get_source(cairo), &to_tile);
    cairo_pattern_set_extend(cairo_get_source(cairo), CAIRO_EXTEND_REPEAT);
}

void fill_path(const WsRaster& raster, const WsPath& path, const WsInk& ink) {
    const Cairo cairo = open_cairo(raster);
    set_ink(cairo.get(), raster, ink);
    trace(cairo.get(), path);
    // Where two figures of the path overlap, the area stays empty, so an outline within another
    // cuts a hole.
    cairo_set_fill_rule(cairo.get(), CAIRO_FILL_RULE_EVEN_ODD);
    cairo_fill(cairo.get());
}

void stroke_path(const WsRaster& raster, const WsPath& path, const WsInk& ink, const WsStroke& stroke) {
    const Cairo cairo = open_cairo(raster);
    set_ink(cairo.get(), raster, ink);
    trace(cairo.get(), path);
    std::vector<double> dashes;
    for (const uint8_t length : stroke.dashes)
        dashes.push_back(length * stroke.dash_unit);
    // Cairo copies the lengths. With none of them the line is solid.
    cairo_set_dash(cairo.get(), dashes.data(), dashes.size(), 0);
    cairo_set_line_width(cairo.get(), stroke.width);
    // Round caps would lengthen a dash by half the line's width at both ends: at width 4, a gap of
    // 4 would close.
    cairo_set_line_cap(cairo.get(), dashes.empty() ? CAIRO_LINE_CAP_ROUND : CAIRO_LINE_CAP_BUTT);
    cairo_set_line_join(cairo.get(), CAIRO_LINE_JOIN_ROUND);
    cairo_stroke(cairo.get());
}

void draw_scaled_image(const WsRaster& raster, const WsSurface& image, WsSize size, uint8_t opacity) {
    const Cairo cairo = open_cairo(raster);
    cairo_rectangle(cairo.get(), 0, 0, size.width, size.height);
    // Clipped before scaling, in the raster's units. The paint below covers all that the clip
    // leaves, and the padded rim has no end of its own.
    cairo_clip(cairo.get());
    // The image must not be empty, as its size divides. 200 by 100 pixels drawn at 50 by 50 are
    // scaled by 0.25 and 0.5.
    cairo_scale(cairo.get(), double(size.width) / image.size().width,
                double(size.height) / image.size().height);
    const CairoSurface source = wrap(image);
    if (raster.document)
        name_by_content(source.get(), image);
    cairo_set_source_surface(cairo.get(), source.get(), 0, 0);
    if (!raster.document) // On pixels the rim would fade.
        cairo_pattern_set_extend(cairo_get_source(cairo.get()), CAIRO_EXTEND_PAD);
    cairo_paint_with_alpha(cairo.get(), opacity / double{WS_OPAQUE});
}

std::string png_of(const WsSurface& surface) {
    const auto append = [](void* file, const unsigned char* bytes, unsigned count) {
        static_cast<std::string*>(file)->append(reinterpret_cast<const char*>(bytes), count);
        return CAIRO_STATUS_SUCCESS;
    };
    std::string file;
    // A failure gives an empty string and never the part written so far.
    if (cairo_surface_write_to_png_stream(wrap(surface).get(), append, &file) != CAIRO_STATUS_SUCCESS)
        return {};
    return file;
}
