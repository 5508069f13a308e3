/*
 * Ties handles to drawing objects, and builds pens, brushes and bitmaps on that table. An ordinary
 * object holds a share of itself on behalf of its handle. Deletion drops this share, and the
 * destructor closes the handle when the last user lets go. Stock objects are held by a list
 * instead, so deletion doesn't end them. Opening, finding, deleting and closing all take
 * object_mutex, which isn't recursive, so the last share of an object with a handle must not be
 * dropped while it is held.
 */
#include "ws/draw/ws_object_table.h"

#include <array>

namespace {

constexpr OsHandleKind DRAWING_KINDS[] = {OsHandleKind::Dc,     OsHandleKind::Brush,    OsHandleKind::Pen,
                                          OsHandleKind::Bitmap, OsHandleKind::Font,     OsHandleKind::Icon,
                                          OsHandleKind::Cursor, OsHandleKind::ImageList};
constexpr int32_t WIDEST_PEN = 4096;
constexpr int32_t HATCH_SIDE = 8;

// It keeps an object from ending between the look into the handle table and the taking of a share.
std::mutex object_mutex;

// It is never destroyed, since other threads may still draw while the process ends.
std::vector<std::shared_ptr<WsDrawObject>>& stock_objects() {
    static auto* const objects = new std::vector<std::shared_ptr<WsDrawObject>>;
    return *objects;
}

// It doesn't pass through open(), so its kind stays None and there is no entry in the handle table
// to close. Its handle is merely the number index + 1. The colour is asked for at each call and
// not stored, which is how the brush follows the theme.
struct SystemBrush final : WsBrushObject {
    explicit SystemBrush(WsColorIndex color_index) : WsBrushObject(WS_NO_COLOR), index(color_index) {
        own_handle = ws_system_brush(index);
    }
    WsColor color() const override { return ws_color(index); }

    const WsColorIndex index;
};

// The lines of a larger tile are thicker too.
bool on_hatch(uint32_t hatch, int32_t x, int32_t y, int32_t side) {
    const auto on_line = [&](int32_t distance) {
        // x - y can be as low as 1 - side, and % would keep the minus sign. Adding side first
        // prevents that.
        return (distance + side) % side < side / HATCH_SIDE;
    };
    switch (hatch) {
    case HS_HORIZONTAL: return on_line(y - side / 2);
    case HS_VERTICAL: return on_line(x - side / 2);
    case HS_FDIAGONAL: return on_line(x - y);
    case HS_BDIAGONAL: return on_line(x + y + 1);
    case HS_CROSS: return on_hatch(HS_HORIZONTAL, x, y, side) || on_hatch(HS_VERTICAL, x, y, side);
    // HS_DIAGCROSS ends here; ws_create_hatch_brush has already refused higher numbers.
    default: return on_hatch(HS_FDIAGONAL, x, y, side) || on_hatch(HS_BDIAGONAL, x, y, side);
    }
}

WsSurface draw_hatch(uint32_t hatch, WsColor color, WsSize size) {
    WsSurface tile(size);
    for (int32_t y = 0; y < size.height; y++) {
        for (int32_t x = 0; x < size.width; x++)
            tile.row(y)[x] = on_hatch(hatch, x, y, size.width) ? ws_pixel(color) : WS_CLEAR_PIXEL;
    }
    return tile;
}

struct ColorChange {
    WsColor from;
    WsColor to;
};

bool change_colors(WsBitmap bitmap, std::initializer_list<ColorChange> changes) {
    const auto object = ws_find_object<WsBitmapObject>(bitmap);
    if (!object)
        return false;
    const WsPixelLock lock;
    const auto change_of = [&](WsPixel pixel) {
        // Each pixel is looked up once, by the value it had before. A colour that one change
        // brings in is thus not changed again by another entry of the list, even if it equals that
        // entry's `from`.
        return std::ranges::find(changes, pixel, [](ColorChange c) { return ws_pixel(c.from); });
    };
    // The first pass reads through the const overload, and writable pixels are asked for only when
    // at least one will change.
    const std::span<const WsPixel> before = std::as_const(object->surface).pixels();
    if (std::ranges::all_of(before, [&](WsPixel pixel) { return change_of(pixel) == changes.end(); }))
        return true; // A picture that doesn't change can still be drawn anew in other sizes.
    for (WsPixel& pixel : object->surface.pixels()) {
        if (const auto change = change_of(pixel); change != changes.end())
            pixel = ws_pixel(change->to);
    }
    return true;
}

} // namespace

// --- The table ---------------------------------------------------------------------------------------------

WsDrawObject::~WsDrawObject() {
    // This is so for system brushes and for an object that open() could give no handle.
    if (own_kind == OsHandleKind::None)
        return;
    const std::lock_guard lock(object_mutex);
    os_handle_close(own_handle, own_kind);
}

OsHandle WsDrawObject::open(OsHandleKind kind, std::shared_ptr<WsDrawObject> object, Life life) {
    const std::lock_guard lock(object_mutex);
    object->own_handle = os_handle_open(kind, object.get());
    if (object->own_handle == OS_NO_HANDLE)
        return OS_NO_HANDLE;
    // The kind is set only after a handle was obtained, because the destructor takes it as the
    // sign that there is one to close.
    object->own_kind = kind;
    if (life == Life::Stock)
        stock_objects().push_back(object);
    else
        object->handle_share = object;
    return object->own_handle;
}

std::shared_ptr<WsDrawObject> WsDrawObject::find(OsHandle handle, OsHandleKind kind) {
    const std::lock_guard lock(object_mutex);
    auto* object = static_cast<WsDrawObject*>(os_handle_object(handle, kind));
    // The last share may already be gone while the destructor waits for the mutex to close the
    // handle. The entry is then still in the table, but lock() gives null, so a dying object isn't
    // brought back.
    return object ? object->weak_from_this().lock() : nullptr;
}

// The caller has a share of his own, so the object doesn't end under the lock.
void WsDrawObject::give_up_handle_share() {
    const std::lock_guard lock(object_mutex);
    handle_share.reset();
}

bool ws_delete_object(OsHandle handle) {
    if (handle == OS_NO_HANDLE)
        return false;
    // The caller doesn't say what kind the handle is, so each is tried. A stock object has no
    // handle share to give up, and the call succeeds without ending it. The same goes for a second
    // deletion while a DC still uses the object.
    for (OsHandleKind kind : DRAWING_KINDS) {
        if (const auto object = WsDrawObject::find(handle, kind)) {
            object->give_up_handle_share();
            return true;
        }
    }
    // The numbers of system brushes aren't in the table; they count as deleted, though nothing
    // ends.
    return ws_find_brush(handle) != nullptr;
}

// --- Pens --------------------------------------------------------------------------------------------------

WsPen ws_create_pen(uint32_t style, int32_t width, WsColor color) {
    // PS_DASH with width 3 becomes solid, with width 1 it keeps its gaps. PS_NULL and
    // PS_INSIDEFRAME keep their style at any width, and numbers above PS_INSIDEFRAME are unknown.
    const bool solid = style > PS_INSIDEFRAME || (width > 1 && style < PS_NULL);
    return ws_new_object<WsPenObject>(solid ? PS_SOLID : WsPenStyle{style}, std::clamp(width, 1, WIDEST_PEN),
                                      style == PS_NULL ? WS_NO_COLOR : color);
}

WsPen ws_null_pen() {
    static const WsPen pen = ws_new_stock_object<WsPenObject>(PS_NULL, 1, WS_NO_COLOR);
    return pen;
}

WsPen ws_black_pen() {
    static const WsPen pen = ws_new_stock_object<WsPenObject>(PS_SOLID, 1, ws_rgb(0, 0, 0));
    return pen;
}

// --- Brushes -----------------------------------------------------------------------------------------------

std::shared_ptr<WsBrushObject> ws_find_brush(WsBrush brush) {
    static const auto* const system_brushes = [] {
        auto* all = new std::array<std::shared_ptr<WsBrushObject>, WS_THEME_COLORS>;
        for (uint32_t index = 0; index < all->size(); index++)
            (*all)[index] = std::make_shared<SystemBrush>(WsColorIndex{index});
        return all;
    }();
    // Numbers from 1 to WS_THEME_COLORS are system brushes and never reach the table: 1 is index
    // 0. For 0 the subtraction wraps round to the largest value, which fails the comparison.
    const uint32_t index = brush - 1;
    return index < WS_THEME_COLORS ? (*system_brushes)[index] : ws_find_object<WsBrushObject>(brush);
}

WsBrush ws_create_solid_brush(WsColor color) {
    return ws_new_object<WsBrushObject>(color);
}

WsBrush ws_create_hatch_brush(uint32_t hatch, WsColor color) {
    if (hatch > HS_DIAGCROSS)
        return OS_NO_HANDLE;
    WsSurface tile = draw_hatch(hatch, color, {HATCH_SIDE, HATCH_SIDE});
    // Hatch and colour are captured by value, as the function runs after this call has returned.
    // Other sizes are drawn from the pattern's rule, not stretched from the 8 by 8 tile.
    tile.set_drawing([=](WsSize size) { return draw_hatch(hatch, color, size); });
    return ws_new_object<WsBrushObject>(std::move(tile));
}

WsBrush ws_create_pattern_brush(WsBitmap bitmap) {
    WsSurface tile = ws_bitmap_pixels(bitmap);
    return tile.empty() ? OS_NO_HANDLE : ws_new_object<WsBrushObject>(std::move(tile));
}

// It has neither a colour nor a tile.
WsBrush ws_null_brush() {
    static const WsBrush brush = ws_new_stock_object<WsBrushObject>(WS_NO_COLOR);
    return brush;
}

WsBrush ws_white_brush() {
    static const WsBrush brush = ws_new_stock_object<WsBrushObject>(ws_rgb(255, 255, 255));
    return brush;
}

WsColor ws_brush_color(WsBrush brush) {
    const auto object = ws_find_brush(brush);
    return object ? object->color() : WS_NO_COLOR;
}

// --- Bitmaps -----------------------------------------------------------------------------------------------

WsBitmap ws_create_bitmap(WsSize size) {
    return ws_create_bitmap(WsSurface(size));
}

WsBitmap ws_create_bitmap(WsSurface pixels) {
    return pixels.empty() ? OS_NO_HANDLE : ws_new_object<WsBitmapObject>(std::move(pixels));
}

WsSize ws_bitmap_size(WsBitmap bitmap) {
    const auto object = ws_find_object<WsBitmapObject>(bitmap);
    // No pixel lock is needed, since the size of a bitmap stays the same for its whole life.
    return object ? object->surface.drawn_size() : WsSize{};
}

WsSurface ws_bitmap_pixels(WsBitmap bitmap) {
    const auto object = ws_find_object<WsBitmapObject>(bitmap);
    // Locals end in reverse order, so the lock is released before the share. If this was the last
    // share, the object ends outside the pixel lock.
    const WsPixelLock lock;
    return object ? object->surface : WsSurface();
}

bool ws_replace_color(WsBitmap bitmap, WsColor from, WsColor to) {
    return change_colors(bitmap, {{from, to}});
}

bool ws_map_button_colors(WsBitmap bitmap) {
    // The theme's colours are read now and written into the pixels, so a later change of theme
    // doesn't reach this bitmap.
    return change_colors(bitmap, {{ws_hex_color(0x808080), ws_color(COLOR_BTNSHADOW)},
                                  {ws_hex_color(0xC0C0C0), ws_color(COLOR_BTNFACE)},
                                  {ws_hex_color(0xDFDFDF), ws_color(COLOR_3DLIGHT)}});
}
