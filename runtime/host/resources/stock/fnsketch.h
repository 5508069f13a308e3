// Sketches: the stock pictures as lines of text, which are drawn sharply in any size.
//
// A sketch lies on a grid of 16 by 16, whose points 0 to 15 are the middles of the pixels of the usual size.
// Its words, with blanks between them, are drawn in order:
//
//     blue  ink/paper  red/    the colours from here on: both, line and fill, or a line without a fill
//     W2                       the width of lines from here on
//     Lx,y,x,y...              a line through the points
//     Px,y,x,y...              a polygon
//     Rx,y,x,y  Rx,y,x,y,r     a rectangle between two corners, which may be rounded
//     Ox,y,r  Ox,y,rx,ry       a circle or an ellipse round a point
//     Ax,y,rx,ry,from,to       an arc; its degrees run with the clock, from the right
//     page                     a shape: a sketch that has a name
//     page@x,y,scale           the same with its corner at that point
//     arrow^1  arrow~          the same turned by that many quarters with the clock, or mirrored
//     +plus                    the same as a badge in the lower right corner
//
// A shape begins with the colours of whoever names it, and changes nothing for him. A whole sketch begins
// with "ink/paper".
#pragma once

#include "ws/draw/ws_surface.h"

#include <string_view>

// The sketch stands in the middle of a clear image, as large as fits.
WsSurface FN_DrawSketch(std::string_view sketch, WsSize size);

// The sketch of a shape; null for an unknown name.
const char* FN_FindShape(std::string_view name);
