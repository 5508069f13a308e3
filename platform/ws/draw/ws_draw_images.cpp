// Pixels that come from elsewhere: another DC, a bitmap or a surface.
#include "ws/draw/ws_canvas.h"
#include "ws/draw/ws_draw.h"

namespace {

// Has `combine(source, target)` give each new pixel. The source is stretched without smoothing.
bool transfer(WsDc dc, const WsRect& to_rect, WsDc source_dc, const WsRect& from_rect, auto combine) {
    // The source handle is looked up first and the canvas made afterwards. A dead handle on either
    // side, a source without a surface or a page as the target gives false. An empty rectangle,
    // further down, gives true, since nothing had to be copied.
    const auto source = ws_find_object<WsDcObject>(source_dc);
    const WsCanvas canvas(dc);
    if (!canvas || canvas.is_page() || !source || !source->surface()) // A page has no pixels to combine with.
        return false;
    // Both rectangles are now in dots of their own surface, which is also how for_each_pixel
    // reports its points.
    const WsRect to = canvas.dots(to_rect).moved(canvas.origin());
    const WsRect from = source->surface()->dots_of(ws_within_reach(from_rect).moved(source->offset()));
    if (to.empty() || from.empty())
        return true;

    // As many pixels can be a dot more or less elsewhere. They are still copied one by one, to stay sharp.
    const bool is_stretched =
        to_rect.size() != from_rect.size() || canvas.surface().scale() != source->surface()->scale();
    // Points outside the source surface are never read. The target pixels that would have come
    // from there stay as they are.
    const WsRect readable = from.intersected(source->surface()->bounds());
    // When source and target share a surface, the loop would read pixels that it has already
    // overwritten, so the readable part is copied first. That copy starts at 0, 0, which is why
    // `corner` is taken off each point that is read.
    const bool in_place = source->surface() == &canvas.surface();
    const WsSurface copy = in_place ? canvas.surface().part(readable) : WsSurface();
    const WsSurface& pixels = in_place ? copy : *source->surface();
    const WsPoint corner = in_place ? readable.origin() : WsPoint{};
    // When stretching 10 dots to 20, distance 7 reads dot 7 * 10 / 20 = 3. Unstretched, with 14
    // dots going to 15, distance 14 is held at 13, so the last dot is repeated instead of reading
    // past the rectangle. The product is 64 bits wide to hold large rectangles.
    const auto scale = [&](int64_t distance, int32_t from_length, int32_t to_length) {
        return static_cast<int32_t>(is_stretched && from_length != to_length
                                        ? distance * from_length / to_length
                                        : std::min<int64_t>(distance, from_length - 1));
    };
    canvas.for_each_pixel(canvas.dots(to_rect), [&](WsPixel& pixel, WsPoint at) {
        const WsPoint taken = {from.left + scale(at.x - to.left, from.width(), to.width()),
                               from.top + scale(at.y - to.top, from.height(), to.height())};
        // The black pixel's alpha is put in after combining, so And and Or can't leave a
        // transparent pixel behind.
        if (readable.contains(taken))
            pixel = WS_BLACK_PIXEL | combine(pixels.row(taken.y - corner.y)[taken.x - corner.x], pixel);
    });
    return true;
}

// It lies between 0 and the pixel's alpha.
uint8_t brightness(WsPixel pixel) {
    const WsColor color = ws_pixel_color(pixel);
    return (30 * ws_red(color) + 59 * ws_green(color) + 11 * ws_blue(color)) / 100;
}

// The colours of a pixel are already scaled by its alpha. The tint is therefore faded to the same
// alpha first, so clear parts stay clear, and the two shares, which make up WS_OPAQUE together,
// can simply be added.
WsPixel tinted(WsPixel pixel, WsColor tint, uint8_t strength) {
    const WsPixel veil = ws_faded(ws_pixel(tint), ws_alpha(pixel));
    return ws_faded(pixel, WS_OPAQUE - strength) + ws_faded(veil, strength);
}

// Both silhouettes are made from the unchanged image. The highlight goes in first, one dot to the
// right and down, and the shadow is blended over it, so the highlight shows only where the shadow
// is clear.
WsSurface embossed(const WsSurface& image) {
    constexpr int32_t DARK_BELOW_PERCENT = 75; // The standard light grey is just above.
    const auto silhouette = [&](WsColorIndex color) {
        WsSurface shape = image;
        for (WsPixel& pixel : shape.pixels()) {
            // Brightness is measured against the pixel's alpha, so a half-transparent light pixel
            // doesn't count as dark. For an opaque grey of 192, 19200 is not below 255 * 75 =
            // 19125, so it is left out.
            const bool dark = brightness(pixel) * 100 < ws_alpha(pixel) * DARK_BELOW_PERCENT;
            pixel = dark ? ws_faded(ws_pixel(ws_color(color)), ws_alpha(pixel)) : WS_CLEAR_PIXEL;
        }
        return shape;
    };
    WsSurface relief(image.size(), WS_CLEAR_PIXEL);
    relief.copy({1, 1}, silhouette(COLOR_BTNHIGHLIGHT), image.bounds());
    relief.blend({}, silhouette(COLOR_BTNSHADOW), image.bounds());
    return relief;
}

// Works on its own copy, so the caller's image stays as it was. The transparent colour goes first,
// or it would take part in the relief, the grey or the tint.
WsSurface restyled(WsSurface image, const WsImageStyle& style) {
    constexpr uint8_t GREY_OPACITY = 128;
    constexpr uint8_t SELECTION_TINT = 90;
    image.clear_color(style.transparent);
    if (style.look == WsImageLook::Embossed)
        return embossed(image);
    for (WsPixel& pixel : image.pixels()) {
        // The alpha is kept, and multiplying by 0x010101 puts the brightness into all three
        // colours: 0x40 becomes 0x404040. It fits in one byte, so nothing carries over.
        if (style.look == WsImageLook::Grey)
            pixel = ws_faded((pixel & WS_BLACK_PIXEL) | brightness(pixel) * 0x010101, GREY_OPACITY);
        else if (style.look == WsImageLook::Selected)
            pixel = tinted(pixel, ws_color(COLOR_HIGHLIGHT), SELECTION_TINT);
    }
    return image;
}

// What takes the place of an image where a pixel is several dots; nothing if it can't be drawn anew.
WsSurface image_in_dots(WsDc dc, const WsRect& rect, const WsSurface& image) {
    // The canvas lives only inside this lambda and is gone before the image is redrawn. An empty
    // size means that there is no canvas, that a pixel is one dot, or that the rectangle is empty.
    const auto size = [&] {
        const WsCanvas canvas(dc);
        return !canvas || canvas.surface().scale().is_one() ? WsSize() : canvas.dots(rect).size();
    }();
    return size.empty() ? WsSurface() : image.redrawn(size);
}

void draw_image(const WsCanvas& canvas, const WsRect& rect, const WsSurface& image,
                const WsImageStyle& style) {
    const WsRect dots = canvas.dots(rect);
    const std::vector<WsRect> parts = canvas.claim(dots);
    if (parts.empty() || image.empty())
        return;
    // Anything else needs a changed copy. That includes drawing a surface onto itself, where the
    // pixels read must not be those being written.
    const bool as_it_is =
        style.look == WsImageLook::Normal && style.transparent == WS_NO_COLOR && &image != &canvas.surface();
    const WsSurface changed = as_it_is ? WsSurface() : restyled(image, style);
    const WsSurface& shown = as_it_is ? image : changed;
    const WsRect to = dots.moved(canvas.origin());
    // With equal scales, an image of as many pixels can still differ by a dot through rounding. It
    // is then blended dot by dot, as scaling would blur it.
    const bool has_its_size = to.size() == shown.size() || (image.scale() == canvas.surface().scale() &&
                                                            image.drawn_size() == rect.size());
    if (has_its_size && !canvas.is_page()) {
        // Parts are counted on the surface. One that begins at 110 in a target that begins at 100
        // reads the image from column 10.
        for (const WsRect& part : parts)
            canvas.surface().blend(part.origin(), shown, part.moved(-to.origin()), style.opacity);
    } else if (ws_graphics()) {
        ws_graphics()->draw_scaled(canvas.raster(parts, to.origin()), shown, to.size(), style.opacity);
    }
}

} // namespace

// The source gets the target's size, so transfer stretches only if the scales of the two surfaces
// differ.
bool ws_copy_bits(WsDc dc, const WsRect& to, WsDc source, WsPoint from, WsCombine combine) {
    return ws_stretch_bits(dc, to, source, WsRect::at(ws_within_reach(from), ws_within_reach(to).size()),
                           combine);
}

bool ws_stretch_bits(WsDc dc, const WsRect& to, WsDc source, const WsRect& from, WsCombine combine) {
    switch (combine) {
    case WsCombine::And: return transfer(dc, to, source, from, std::bit_and());
    case WsCombine::Or: return transfer(dc, to, source, from, std::bit_or());
    default: return transfer(dc, to, source, from, [](WsPixel pixel, WsPixel) { return pixel; });
    }
}

bool ws_blend_bits(WsDc dc, const WsRect& to, WsDc source, const WsRect& from, uint8_t opacity) {
    // The source's own alpha is replaced by full alpha before fading, so only `opacity` decides
    // how much of the target shows through.
    return transfer(dc, to, source, from, [&](WsPixel above, WsPixel below) {
        return ws_over(ws_faded(above | WS_BLACK_PIXEL, opacity), below);
    });
}

void ws_draw_surface(WsDc dc, const WsRect& to, const WsSurface& image, const WsImageStyle& style) {
    // This comes before the canvas below is made, as image_in_dots makes one itself. If it gives
    // nothing, the image is scaled as it is.
    const WsSurface redrawn = image.has_drawing() ? image_in_dots(dc, to, image) : WsSurface();
    if (const WsCanvas canvas(dc); canvas)
        draw_image(canvas, to, redrawn.empty() ? image : redrawn, style);
}

void ws_draw_bitmap(WsDc dc, const WsRect& to, WsBitmap bitmap, const WsImageStyle& style) {
    if (const auto object = ws_find_object<WsBitmapObject>(bitmap))
        ws_draw_surface(dc, to, object->surface, style);
}
