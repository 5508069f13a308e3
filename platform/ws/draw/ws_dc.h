// Device contexts: a place to draw on, and the pen, brush, font and colours to draw with. One thread uses a
// DC at a time, and ws_delete_object ends it. A new DC has the black pen, the white brush, the default font,
// and black text on opaque white.
//
// A point of a drawing call lies on the surface at point + viewport origin + the DC's own origin. On a dense
// surface a pixel is several dots (ws_scale.h), and text, lines and shapes are drawn that much larger.
#pragma once

#include "ws/draw/ws_objects.h"

#include <memory>

// How the window core makes a DC. Nothing outside `clip` is ever touched, and what is touched is added to the
// surface's damage. Without a surface the DC draws nothing, but measures text.
struct WsDcTarget {
    std::shared_ptr<WsSurface> surface;
    WsPoint origin;      // on the surface, in pixels
    WsRegion clip;       // the same
    OsHandle window = 0; // only kept for ws_dc_window
};
WsDc ws_create_dc(WsDcTarget target);

// It draws into the bitmap that is selected into it, and nowhere until there is one.
WsDc ws_create_memory_dc();

bool ws_is_dc(WsDc dc);
OsHandle ws_dc_window(WsDc dc);

// --- Tools and colours -------------------------------------------------------------------------------------
// Each setter gives what was there before. With a dead handle it changes nothing and gives 0, or WS_NO_COLOR.

WsPen ws_select_pen(WsDc dc, WsPen pen);
WsBrush ws_select_brush(WsDc dc, WsBrush brush);
WsFont ws_select_font(WsDc dc, WsFont font);         // 0 selects the default font.
WsBitmap ws_select_bitmap(WsDc dc, WsBitmap bitmap); // Only memory DCs take one; 0 takes it out.

enum class WsBackMode : int32_t {
    Transparent = 1,
    Opaque = 2
}; // behind text, and in the gaps of hatch and pen

WsColor ws_set_text_color(WsDc dc, WsColor color);
WsColor ws_set_back_color(WsDc dc, WsColor color);
WsBackMode ws_set_back_mode(WsDc dc, WsBackMode mode);

// Both are counted from the DC's own origin: the viewport origin doesn't move the brush's pattern.
WsPoint ws_set_brush_origin(WsDc dc, WsPoint origin);
WsPoint ws_set_viewport_origin(WsDc dc, WsPoint origin);
WsPoint ws_offset_viewport_origin(WsDc dc, WsPoint by);

WsFont ws_dc_font(WsDc dc);
WsColor ws_text_color(WsDc dc);
WsColor ws_back_color(WsDc dc);
WsBackMode ws_back_mode(WsDc dc);
WsPoint ws_viewport_origin(WsDc dc);

// --- Clipping ----------------------------------------------------------------------------------------------
// The clip only ever shrinks; ws_restore_dc brings back a wider one.

void ws_intersect_clip(WsDc dc, const WsRegion& region);
void ws_exclude_clip(WsDc dc, const WsRegion& region);
WsRect ws_clip_box(WsDc dc);
bool ws_rect_visible(WsDc dc, const WsRect& rect);

// --- Saving ------------------------------------------------------------------------------------------------

// Keeps tools, colours, origins and clip, and gives the level for ws_restore_dc, which drops later ones too.
int32_t ws_save_dc(WsDc dc);
bool ws_restore_dc(WsDc dc, int32_t level);

class WsSavedDc {
public:
    explicit WsSavedDc(WsDc saved) : dc(saved), level(ws_save_dc(saved)) {}
    WsSavedDc(const WsSavedDc&) = delete;
    WsSavedDc& operator=(const WsSavedDc&) = delete;
    ~WsSavedDc() { ws_restore_dc(dc, level); }

private:
    WsDc dc;
    int32_t level;
};

// A surface on which a DC can draw so many pixels, and as sharply as on that of the DC given.
WsSurface ws_surface_like(WsDc dc, WsSize size, WsPixel fill = WS_BLACK_PIXEL);

// A memory DC with a black bitmap of its own. Name the DC to which its content will go, if there is one.
class WsOffscreen {
public:
    explicit WsOffscreen(WsSize size, WsDc target = OS_NO_HANDLE)
        : pixels(ws_create_bitmap(ws_surface_like(target, size))), context(ws_create_memory_dc()) {
        ws_select_bitmap(context, pixels);
    }

    WsDc dc() const { return context; }
    WsBitmap bitmap() const { return pixels; }
    WsSurface surface() const { return ws_bitmap_pixels(pixels); }

private:
    WsOwned pixels;
    WsOwned context;
};
