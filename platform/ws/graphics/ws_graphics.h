// The border between the engine and the graphics module, the shared object that holds all code that calls
// cairo, Pango, gdk-pixbuf or Xlib. The module knows nothing of the engine: only the records and abstract
// classes below pass, and of their types it uses only what is inline. Any thread may call.
#pragma once

#include "ws/draw/ws_path.h"
#include "ws/draw/ws_picture.h"
#include "ws/draw/ws_text_layout.h"

// The pages of a PDF file that is being made. One thread uses it at a time.
class WsDocument {
public:
    static constexpr double POINTS_PER_INCH = 72;

    virtual ~WsDocument() = default;
    virtual void end_page() = 0;
    virtual std::optional<std::string> finish() = 0; // the file's bytes; nothing is drawn afterwards

    bool page_is_blank = true;
};

// Where to draw. The caller holds the pixel lock. All numbers are dots of the surface, but text is laid out
// in pixels (ws_scale.h), and is drawn larger by the surface's scale.
struct WsRaster {
    WsSurface& surface;
    std::span<const WsRect> clip; // within the surface
    WsPoint origin;               // where the point 0, 0 of what is drawn lies on the surface

    // With a document, its current page takes the place of the surface, and has so many units to the inch.
    WsDocument* document = nullptr;
    int32_t density = 0;
};

// What to draw with: one pixel, or a tile that repeats from a point of the surface.
struct WsInk {
    WsPixel pixel = WS_CLEAR_PIXEL;
    const WsSurface* tile = nullptr;
    WsPoint tile_origin = {};
    int32_t tile_fineness = 1; // so many of the tile's pixels make one unit of a page
};

struct WsStroke {
    double width = 1;
    std::span<const uint8_t> dashes = {}; // the lengths of line and gap in turn,
    int32_t dash_unit = 1;                // in steps of so many dots
};

// A paragraph as Pango has set it.
class WsShapedText {
public:
    struct Place {
        int32_t x = 0;       // of the caret before this unit, on the unit's line
        int32_t advance = 0; // to the character's other side; below 0 where the writing runs to the left
        bool caret_stop = false;
        bool may_begin_line = false;
    };

    virtual ~WsShapedText() = default;

    // The raster's origin is the line's top left corner, round which it is turned against the clock.
    virtual void draw_line(const WsRaster& raster, size_t line, WsPixel pixel, double degrees) const = 0;

    std::vector<WsTextLine> lines;
    std::vector<Place> places; // one for each UTF-16 unit, and one for the end
    bool right_to_left = false;
};

class WsTypeface {
public:
    virtual ~WsTypeface() = default;
    virtual std::unique_ptr<WsShapedText> shape(std::u16string_view text,
                                                const WsLayoutOptions& options) const = 0;

    WsFontMetrics metrics;
};

class WsDisplay;
class WsDisplayEvents;

class WsGraphics {
public:
    virtual void fill(const WsRaster& raster, const WsPath& path, const WsInk& ink) = 0;
    virtual void stroke(const WsRaster& raster, const WsPath& path, const WsInk& ink,
                        const WsStroke& stroke) = 0;

    // Draws the image smoothly into the size, from the raster's origin.
    virtual void draw_scaled(const WsRaster& raster, const WsSurface& image, WsSize size,
                             uint8_t opacity) = 0;

    virtual std::unique_ptr<WsTypeface> open_typeface(const WsLogFont& description) = 0;
    virtual bool face_has_charset(std::u16string_view face, uint8_t charset) = 0;

    // The type is "png", "jpeg" or "gif". No frames come back when it fails. A single one may be made
    // smaller, as long as it can still fill the room; an empty room forbids that.
    virtual std::vector<WsFrame> decode(const char* type, std::span<const uint8_t> bytes, size_t frames,
                                        WsSize room) = 0;
    virtual std::string encode_png(const WsSurface& surface) = 0;

    // The paper is measured in points.
    virtual std::unique_ptr<WsDocument> open_document(std::u16string_view title, double width,
                                                      double height) = 0;

    // Null when `DISPLAY` can't be opened. The events come from a thread of the display's own.
    virtual std::unique_ptr<WsDisplay> open_desktop(WsDisplayEvents& events) = 0;

protected:
    ~WsGraphics() = default;
};

// The one function that the module exports.
extern "C" __attribute__((visibility("default"))) WsGraphics* ws_graphics_entry();

// The engine's side: loads the module at the first call and never unloads it. When that fails it says so once
// on standard error and gives null, and text, curves and most pictures stay undrawn.
WsGraphics* ws_graphics();
