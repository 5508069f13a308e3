// Lines, ovals and rectangles, which their container paints.
#pragma once

#include "ws/ws_window.h"

void FN_PaintDrawObjects(WsWindow container, WsDc dc);
void FN_DrawObjScroll(WsWindow container, WsPoint by);
