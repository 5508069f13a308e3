// The pictures of embedded objects.
#include "com/com_embedding.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_picture.h"
#include "ws/draw/ws_stock_images.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_screen.h"

#include <cmath>

constexpr double EXTENT_PER_INCH = 2540;

static WsSize scaled(WsSize size, double across, double down) {
    const auto side = [](double length) {
        return static_cast<int32_t>(std::lround(std::clamp<double>(length, 0, INT32_MAX)));
    };
    return {side(size.width * across), side(size.height * down)};
}

WsSize com_extent_to_pixels(WsSize extent) {
    return scaled(extent, WS_DENSITY_ACROSS / EXTENT_PER_INCH, WS_DENSITY_DOWN / EXTENT_PER_INCH);
}

WsSize com_pixels_to_extent(WsSize pixels) {
    return scaled(pixels, EXTENT_PER_INCH / WS_DENSITY_ACROSS, EXTENT_PER_INCH / WS_DENSITY_DOWN);
}

WsSurface com_take_picture(const Counted<IOleObject>& object, uint32_t aspect) {
    WsSize extent;
    com_invoke(object, &IOleObject::GetExtent, aspect, &extent);
    const WsRect bounds = WsRect::of(com_extent_to_pixels(extent));
    if (!WsSurface::possible(bounds.size()))
        return {};
    const WsOffscreen canvas(bounds.size());
    ws_fill_color(canvas.dc(), bounds, ws_color(COLOR_WINDOW));
    return com_invoke(object, &IViewObject::Draw, aspect, canvas.dc(), bounds) < 0 ? WsSurface()
                                                                                   : canvas.surface();
}

WsSurface com_labelled_icon(std::u16string_view label, const WsSurface& icon) {
    constexpr WsRect ALL = {0, 0, 112, 64}, ICON = {40, 6, 72, 38}, LABEL = {2, 42, 110, 62};
    const WsOffscreen canvas(ALL.size());
    ws_fill_color(canvas.dc(), ALL, ws_color(COLOR_WINDOW));
    ws_draw_surface(canvas.dc(), ICON,
                    icon.empty() ? ws_stock_icon_image(IDI_APPLICATION, ICON.size()) : icon);
    ws_set_text_color(canvas.dc(), ws_color(COLOR_WINDOWTEXT));
    ws_set_back_mode(canvas.dc(), WsBackMode::Transparent);
    ws_draw_text(canvas.dc(), label, LABEL, DT_CENTER | DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
    return canvas.surface();
}

// Each of these streams is a PNG file.
static const char16_t* cache_stream(uint32_t aspect) {
    return aspect == DVASPECT_ICON ? u"\2KXIcon" : u"\2KXContent";
}

WsSurface com_cached_picture(IStorage* storage, uint32_t aspect) {
    const auto bytes = com_read_stream(storage, cache_stream(aspect));
    const auto picture = bytes ? WsPicture::from_bytes(ws_bytes_of(*bytes)) : std::nullopt;
    return picture ? picture->image() : WsSurface();
}

int32_t com_cache_picture(IStorage* storage, uint32_t aspect, const WsSurface& picture) {
    return picture.empty() ? S_FALSE
                           : com_write_stream(storage, cache_stream(aspect), ws_encode_png(picture));
}
