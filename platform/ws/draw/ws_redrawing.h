// A drawing for WsSurface::set_drawing that keeps its last result for the next painting. All copies of the
// picture share it.
#pragma once

#include "ws/draw/ws_surface.h"

WsSurface::Drawing ws_keep_last(WsSurface::Drawing draw);
