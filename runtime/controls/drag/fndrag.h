// Drag and drop between controls.
#pragma once

#include "ws/ws_window.h"

// Removes all that shows of a drag under way. False when there is none.
bool FN_DragCleanup(WsWindow window);
