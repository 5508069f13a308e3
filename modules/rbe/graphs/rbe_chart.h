// The charts of Rowboards, as the grid and the printer show them. Scripts may run in both calls.
#pragma once

#include "rbe/object/rbe_object.h"
#include "ws/draw/ws_painter.h"

namespace rbe {

struct Graph;

// The rectangle is white, and the painter is clipped to it.
void draw_chart(Object& object, RbColumn chart, const WsPainter& painter, const WsRect& rect);

// It has the current rows. There is none for an item that is no chart, and when the object has died.
std::shared_ptr<Graph> graph_of_chart(Object& object, RbColumn chart);

} // namespace rbe
