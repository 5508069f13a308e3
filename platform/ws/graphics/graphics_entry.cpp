/*
 * Joins the module's functions to the WsGraphics interface. The one Graphics object has no state:
 * its methods pass their arguments straight on, and locking is left to the functions behind them.
 * Those that use Pango or gdk-pixbuf share the mutex defined here, through GraphicsLock.
 */
#include "ws/display/x_desktop.h"
#include "ws/graphics/graphics_parts.h"

namespace {

// Not recursive: code that holds a GraphicsLock must not call a function that takes one, such as
// face_serves_charset, or the thread waits for itself.
std::mutex graphics_mutex;

class Graphics final : public WsGraphics {
    void fill(const WsRaster& raster, const WsPath& path, const WsInk& ink) override {
        fill_path(raster, path, ink);
    }
    void stroke(const WsRaster& raster, const WsPath& path, const WsInk& ink,
                const WsStroke& stroke) override {
        stroke_path(raster, path, ink, stroke);
    }
    void draw_scaled(const WsRaster& raster, const WsSurface& image, WsSize size, uint8_t opacity) override {
        draw_scaled_image(raster, image, size, opacity);
    }
    std::unique_ptr<WsTypeface> open_typeface(const WsLogFont& description) override {
        return make_typeface(description);
    }
    bool face_has_charset(std::u16string_view face, uint8_t charset) override {
        return face_serves_charset(face, charset);
    }
    std::vector<WsFrame> decode(const char* type, std::span<const uint8_t> bytes, size_t frames,
                                WsSize room) override {
        return decode_frames(type, bytes, frames, room);
    }
    std::string encode_png(const WsSurface& surface) override { return png_of(surface); }
    std::unique_ptr<WsDocument> open_document(std::u16string_view title, double width,
                                              double height) override {
        return make_document(title, width, height);
    }
    std::unique_ptr<WsDisplay> open_desktop(WsDisplayEvents& events) override {
        return open_x_desktop(events);
    }
};

} // namespace

GraphicsLock::GraphicsLock() : held(graphics_mutex) {}

WsGraphics* ws_graphics_entry() {
    // Made at the first call, which C++ keeps to one thread, and kept until the process ends.
    // Callers don't own it.
    static Graphics graphics;
    return &graphics;
}
