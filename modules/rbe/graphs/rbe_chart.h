// The charts of Rowboards, as the grid and the printer show them.
#pragma once

#include "rbe/object/rbe_object.h"
#include "ws/draw/ws_painter.h"

namespace rbe {

// The rectangle is white, and the painter is clipped to it. Scripts may run.
void draw_chart(Object& object, RbColumn chart, const WsPainter& painter, const WsRect& rect);

} // namespace rbe
