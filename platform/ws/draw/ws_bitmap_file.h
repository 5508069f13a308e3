// Writing pictures as BMP files.
#pragma once

#include "ws/draw/ws_surface.h"

// What follows so many bytes of such a file is a packed bitmap: header, palette and rows.
constexpr uint32_t WS_BMP_FILE_HEAD = 14;

std::string ws_encode_bmp(const WsSurface& picture); // with 24 bits for a pixel
