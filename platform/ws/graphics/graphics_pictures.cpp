// Compressed pictures, through gdk-pixbuf. The caller names the type, so none of the library's other readers
// ever sees the bytes.
#define GLIB_DISABLE_DEPRECATION_WARNINGS // Animations are stepped with a type of time that GLib has given
                                          // up.

#include "ws/graphics/graphics_parts.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

namespace {

WsSurface surface_of(const GdkPixbuf* pixbuf) {
    WsSurface surface({gdk_pixbuf_get_width(pixbuf), gdk_pixbuf_get_height(pixbuf)});
    const int channels = gdk_pixbuf_get_n_channels(pixbuf);
    const bool has_alpha = gdk_pixbuf_get_has_alpha(pixbuf);
    for (int32_t y = 0; y < surface.size().height; y++) {
        const uint8_t* from = gdk_pixbuf_read_pixels(pixbuf) + size_t(y) * gdk_pixbuf_get_rowstride(pixbuf);
        for (WsPixel& pixel : std::span(surface.row(y), surface.size().width)) {
            pixel = ws_faded(ws_pixel(ws_rgb(from[0], from[1], from[2])), has_alpha ? from[3] : WS_OPAQUE);
            from += channels;
        }
    }
    return surface;
}

std::vector<WsFrame> frames_of(GdkPixbufAnimation* animation, size_t count) {
    if (count == 1 || gdk_pixbuf_animation_is_static_image(animation)) {
        GdkPixbuf* image = gdk_pixbuf_animation_get_static_image(animation);
        if (!image)
            return {};
        // A camera tells in the file how it was held.
        const OwnedObject<GdkPixbuf> upright(gdk_pixbuf_apply_embedded_orientation(image));
        return {{surface_of(upright.get())}};
    }
    constexpr int USUAL_DELAY_MS = 100;
    std::vector<WsFrame> frames;
    GTimeVal time = {};
    const OwnedObject<GdkPixbufAnimationIter> cursor(gdk_pixbuf_animation_get_iter(animation, &time));
    while (frames.size() < count) {
        const GdkPixbuf* image = gdk_pixbuf_animation_iter_get_pixbuf(cursor.get());
        if (!image)
            return {};
        const int stated = gdk_pixbuf_animation_iter_get_delay_time(cursor.get());
        const uint32_t delay_ms = stated > 0 ? stated : USUAL_DELAY_MS;
        frames.push_back({surface_of(image), delay_ms});
        g_time_val_add(&time, delay_ms * G_TIME_SPAN_MILLISECOND);
        gdk_pixbuf_animation_iter_advance(cursor.get(), &time);
    }
    return frames;
}

} // namespace

std::vector<WsFrame> decode_frames(const char* type, std::span<const uint8_t> bytes, size_t frames) {
    const GraphicsLock lock;
    const OwnedObject<GdkPixbufLoader> loader(gdk_pixbuf_loader_new_with_type(type, nullptr));
    if (!loader)
        return {};
    // The caller knows that the file is whole, but a GIF file's last byte may be missing, for which the
    // loader would wait.
    constexpr uint8_t GIF_TRAILER = ';';
    const bool lacks_trailer = std::string_view(type) == "gif" && bytes.back() != GIF_TRAILER;
    // A write that fails closes the loader itself.
    if (!gdk_pixbuf_loader_write(loader.get(), bytes.data(), bytes.size(), nullptr) ||
        (lacks_trailer && !gdk_pixbuf_loader_write(loader.get(), &GIF_TRAILER, 1, nullptr)) ||
        !gdk_pixbuf_loader_close(loader.get(), nullptr))
        return {};
    GdkPixbufAnimation* animation = gdk_pixbuf_loader_get_animation(loader.get());
    return animation ? frames_of(animation, frames) : std::vector<WsFrame>{};
}
