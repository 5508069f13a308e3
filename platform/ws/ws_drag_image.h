// The picture of what is being dragged. There is one for the process. It lies over all our windows wherever
// they are shown, and is no part of any: nothing that they paint disturbs it, and it leaves nothing behind.
#pragma once

#include "ws/draw/ws_surface.h"

#include <memory>

// The corner is on the screen. Null takes the picture away.
void ws_set_drag_image(std::shared_ptr<const WsSurface> image, WsPoint corner = {});
