// Pens, brushes and bitmaps, and what all drawing objects have in common. Each is named by a handle that any
// thread may use; 0 is none, and a dead handle makes a call fail or do nothing. Making one loads nothing.
#pragma once

#include "os/os_handle.h"
#include "ws/draw/ws_surface.h"

using WsDc = OsHandle;
using WsPen = OsHandle;
using WsBrush = OsHandle;
using WsBitmap = OsHandle;
using WsFont = OsHandle;
using WsIcon = OsHandle;
using WsCursor = OsHandle;
using WsImageList = OsHandle;

// Ends an object of any of these kinds. One that is selected into a DC lives until the DC lets go of it, and
// a stock object lives for ever. False for what isn't a drawing object.
bool ws_delete_object(OsHandle object);

// Owns a drawing object of any kind: `WsOwned brush(ws_create_solid_brush(color));`.
class WsOwned {
public:
    WsOwned() = default;
    explicit WsOwned(OsHandle object) : handle(object) {}
    WsOwned(WsOwned&& other) noexcept : handle(other.release()) {}
    WsOwned& operator=(WsOwned&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~WsOwned() { reset(); }

    operator OsHandle() const { return handle; }
    OsHandle get() const { return handle; }
    OsHandle release() { return std::exchange(handle, OS_NO_HANDLE); }
    void reset(OsHandle object = OS_NO_HANDLE) { ws_delete_object(std::exchange(handle, object)); }

private:
    OsHandle handle = OS_NO_HANDLE;
};

// --- Pens --------------------------------------------------------------------------------------------------

enum WsPenStyle : uint32_t {
    PS_SOLID = 0,
    PS_DASH = 1,
    PS_DOT = 2,
    PS_DASHDOT = 3,
    PS_DASHDOTDOT = 4,
    PS_NULL = 5,
    PS_INSIDEFRAME = 6, // solid, and all its width lies inside the shape that it outlines
};

// A width below 1 counts as 1. Only pens of width 1 have gaps; an unknown style is solid.
WsPen ws_create_pen(uint32_t style, int32_t width, WsColor color);

WsPen ws_null_pen();
WsPen ws_black_pen();

// --- Brushes -----------------------------------------------------------------------------------------------

enum WsHatch : uint32_t {
    HS_HORIZONTAL = 0,
    HS_VERTICAL = 1,
    HS_FDIAGONAL = 2, // falling to the right
    HS_BDIAGONAL = 3, // rising to the right
    HS_CROSS = 4,
    HS_DIAGCROSS = 5,
};

WsBrush ws_create_solid_brush(WsColor color);

// Between the lines lies the DC's back colour, unless its mode is transparent. 0 for an unknown hatch.
WsBrush ws_create_hatch_brush(uint32_t hatch, WsColor color);

WsBrush ws_create_pattern_brush(WsBitmap bitmap); // It keeps a copy of the pixels.

WsBrush ws_null_brush();
WsBrush ws_white_brush();

// A stock brush that follows the theme. The number index + 1 serves as that brush in every call.
constexpr WsBrush ws_system_brush(WsColorIndex index) {
    return index + 1;
}

WsColor ws_brush_color(WsBrush brush); // WS_NO_COLOR unless the brush is solid

// --- Bitmaps -----------------------------------------------------------------------------------------------

WsBitmap ws_create_bitmap(WsSize size); // It is black; 0 for a size that no surface can have.
WsBitmap ws_create_bitmap(WsSurface pixels);

WsSize ws_bitmap_size(WsBitmap bitmap);
WsSurface ws_bitmap_pixels(WsBitmap bitmap); // a copy

// Both change the bitmap in place. The second gives the three greys of classic button pictures (0x808080,
// 0xC0C0C0 and 0xDFDFDF) the theme's shadow, face and light colours.
bool ws_replace_color(WsBitmap bitmap, WsColor from, WsColor to);
bool ws_map_button_colors(WsBitmap bitmap);
