// Drawing on a DC: fills, shapes, copies, images, and the named operations that owner-drawn controls and
// toolbars are made of. With a dead handle a call draws nothing.
#pragma once

#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_path.h"

// --- Fills -------------------------------------------------------------------------------------------------

void ws_fill_color(WsDc dc, const WsRect& rect, WsColor color, uint8_t opacity = WS_OPAQUE);
void ws_fill_rect(WsDc dc, const WsRect& rect, WsBrush brush);

WsColor ws_get_pixel(WsDc dc, WsPoint point); // WS_NO_COLOR outside the clip

// --- Shapes ------------------------------------------------------------------------------------------------
// They are outlined with the selected pen and filled with the selected brush.

void ws_polyline(WsDc dc, std::span<const WsPoint> points); // A thin pen leaves out the last point.
void ws_rectangle(WsDc dc, const WsRect& rect);
void ws_ellipse(WsDc dc, const WsRect& rect);
void ws_round_rectangle(WsDc dc, const WsRect& rect, WsSize corner); // The corner is a whole ellipse's size.

// With round corners, without the DC's tools. Either colour may be WS_NO_COLOR. The outline is one line wide
// and lies inside the rectangle.
void ws_rounded_box(WsDc dc, const WsRect& rect, int32_t radius, WsColor fill, WsColor outline);

// Paths are drawn without the tools of the DC. Figures inside each other make holes; solid lines have round
// ends.
void ws_fill_path(WsDc dc, const WsPath& path, WsColor color, uint8_t opacity = WS_OPAQUE);
void ws_brush_path(WsDc dc, const WsPath& path, WsBrush brush);
void ws_stroke_path(WsDc dc, const WsPath& path, WsColor color, double width = 1, WsPenStyle style = PS_SOLID,
                    uint8_t opacity = WS_OPAQUE);

// --- From DC to DC -----------------------------------------------------------------------------------------
// The two may be the same. What they write is opaque.

enum class WsCombine { Copy, And, Or };

bool ws_copy_bits(WsDc dc, const WsRect& to, WsDc source, WsPoint from, WsCombine combine = WsCombine::Copy);
bool ws_stretch_bits(WsDc dc, const WsRect& to, WsDc source, const WsRect& from,
                     WsCombine combine = WsCombine::Copy);
bool ws_blend_bits(WsDc dc, const WsRect& to, WsDc source, const WsRect& from, uint8_t opacity);

// --- Images ------------------------------------------------------------------------------------------------

enum class WsImageLook {
    Normal,
    Grey,     // disabled
    Embossed, // disabled: its dark parts as a relief in the shadow and highlight colours
    Selected, // tinted with the selection's colour
};

struct WsImageStyle {
    WsImageLook look = WsImageLook::Normal;
    uint8_t opacity = WS_OPAQUE;
    WsColor transparent = WS_NO_COLOR; // Pixels of this colour are left out.
};

// The image is scaled to the rectangle, and its own alpha counts.
void ws_draw_surface(WsDc dc, const WsRect& to, const WsSurface& image, const WsImageStyle& style = {});
void ws_draw_bitmap(WsDc dc, const WsRect& to, WsBitmap bitmap, const WsImageStyle& style = {});

// --- Named operations --------------------------------------------------------------------------------------

enum WsEdge : uint32_t {
    BDR_RAISEDOUTER = 1,
    BDR_SUNKENOUTER = 2,
    BDR_RAISEDINNER = 4,
    BDR_SUNKENINNER = 8,
    EDGE_RAISED = 5,
    EDGE_ETCHED = 6,
    EDGE_SUNKEN = 10,
};

enum WsSides : uint32_t {
    BF_LEFT = 1,
    BF_TOP = 2,
    BF_RIGHT = 4,
    BF_BOTTOM = 8,
    BF_RECT = 15,
    BF_MIDDLE = 0x800, // An edge is also filled: with the face colour, or the pressed one if it is sunken.
};

// An edge is 1 pixel wide for its outer part and 1 for its inner part, and shows as one hairline. The result
// is what lies inside it.
WsRect ws_draw_edge(WsDc dc, const WsRect& rect, uint32_t edge, uint32_t sides);

// Lines along the inside of the given sides. On a dense surface all that are 1 pixel wide look alike, which
// filled rectangles don't.
void ws_draw_sides(WsDc dc, const WsRect& rect, WsColor color, uint32_t sides = BF_RECT, int32_t width = 1);

// The chequered face under the image of a checked button.
void ws_fill_checked(WsDc dc, const WsRect& rect);

// Each of these is gone when it is drawn a second time.
void ws_invert_rect(WsDc dc, const WsRect& rect);
void ws_draw_focus_rect(WsDc dc, const WsRect& rect);

void ws_draw_size_grip(WsDc dc, const WsRect& rect); // in the lower right corner
