// The back end that shows the layer's windows on an X desktop.
#pragma once

#include "ws/screen/ws_display.h"

// Null when `DISPLAY` can't be opened. The events come from the back end's own thread, until it is destroyed.
std::unique_ptr<WsDisplay> open_x_desktop(WsDisplayEvents& events);
