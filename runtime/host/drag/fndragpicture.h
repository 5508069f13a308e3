// What follows the pointer while a control without a drag icon is dragged.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/draw/ws_surface.h"

struct FN_DRAG_PICTURE {
    WsSurface image;
    WsPoint corner; // on the screen, before the pointer has moved
};

// The item of a list view or tree, the outlines of several items, or else the outline of the control.
FN_DRAG_PICTURE FN_DragPicture(FN_CTLDATA& source);
