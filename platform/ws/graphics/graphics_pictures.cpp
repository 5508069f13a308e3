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

// What becomes of the size that a file tells before it is decoded.
struct Reduction {
    WsSize room; // It stays filled, in one direction at least.
    WsSize own_size = {};
};

// Halves cost the decoder less than the whole; any other size would cost more.
void reduce(GdkPixbufLoader* loader, int width, int height, gpointer data) {
    auto& [room, own_size] = *static_cast<Reduction*>(data);
    int part = 1;
    const auto reduced = [&] {
        return WsSize{(width + part - 1) / part, (height + part - 1) / part};
    };
    while (width / (2 * part) >= room.width || height / (2 * part) >= room.height ||
           !WsSurface::possible(reduced()))
        part *= 2;
    if (part == 1)
        return;
    own_size = {width, height};
    gdk_pixbuf_loader_set_size(loader, reduced().width, reduced().height);
}

std::vector<WsFrame> frames_of(GdkPixbufAnimation* animation, size_t count, WsSize own_size) {
    if (count == 1 || gdk_pixbuf_animation_is_static_image(animation)) {
        GdkPixbuf* image = gdk_pixbuf_animation_get_static_image(animation);
        if (!image)
            return {};
        // A camera tells in the file how it was held.
        const OwnedObject<GdkPixbuf> upright(gdk_pixbuf_apply_embedded_orientation(image));
        if (gdk_pixbuf_get_width(upright.get()) != gdk_pixbuf_get_width(image))
            std::swap(own_size.width, own_size.height);
        return {{surface_of(upright.get()), 0, own_size}};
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

std::vector<WsFrame> decode_frames(const char* type, std::span<const uint8_t> bytes, size_t frames,
                                   WsSize room) {
    const GraphicsLock lock;
    const OwnedObject<GdkPixbufLoader> loader(gdk_pixbuf_loader_new_with_type(type, nullptr));
    if (!loader)
        return {};
    Reduction reduction = {room};
    if (frames == 1 && !room.empty())
        g_signal_connect(loader.get(), "size-prepared", G_CALLBACK(reduce), &reduction);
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
    return animation ? frames_of(animation, frames, reduction.own_size) : std::vector<WsFrame>{};
}
