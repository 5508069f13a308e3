// What the files of the graphics module share.
#pragma once

#include "os/os_owned.h"
#include "ws/graphics/ws_graphics.h"

#include <cairo.h>
#include <glib-object.h>

template <class T>
using OwnedObject = Owned<T, g_object_unref>;

// Held round every call of Pango and gdk-pixbuf, also the one that ends an object of theirs. The process has
// one font map, which only this lock makes safe. No other lock is taken while it is held.
class GraphicsLock {
public:
    GraphicsLock();

private:
    std::lock_guard<std::mutex> held;
};

// --- graphics_paths.cpp ------------------------------------------------------------------------------------

using Cairo = Owned<cairo_t, cairo_destroy>;

Cairo open_cairo(const WsRaster& raster); // It is clipped, and moved to the raster's origin.
void set_ink(cairo_t* cairo, const WsRaster& raster, const WsInk& ink);

void fill_path(const WsRaster& raster, const WsPath& path, const WsInk& ink);
void stroke_path(const WsRaster& raster, const WsPath& path, const WsInk& ink, const WsStroke& stroke);
void draw_scaled_image(const WsRaster& raster, const WsSurface& image, WsSize size, uint8_t opacity);
std::string png_of(const WsSurface& surface);

// --- graphics_documents.cpp --------------------------------------------------------------------------------

std::unique_ptr<WsDocument> make_document(std::u16string_view title, double width, double height);
Cairo open_page(WsDocument& document, int32_t density);

// --- graphics_faces.cpp ------------------------------------------------------------------------------------

bool any_font_is_installed();
// The list of families, as Pango takes it, that stands for the description's face.
std::string families_for(const WsLogFont& description);
bool face_serves_charset(std::u16string_view face, uint8_t charset);

// --- graphics_text.cpp and graphics_pictures.cpp -----------------------------------------------------------

std::unique_ptr<WsTypeface> make_typeface(const WsLogFont& description);
std::vector<WsFrame> decode_frames(const char* type, std::span<const uint8_t> bytes, size_t frames,
                                   WsSize room);
