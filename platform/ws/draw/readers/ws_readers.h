// The readers of picture files. Their bytes are outside data: every size, count and offset is checked before
// it is used, and nothing is made larger than a surface may be.
#pragma once

#include "ws/draw/ws_picture.h"
#include "ws/ws_byte_reader.h"

// Each gives nothing for bytes that are damaged or of another type.

WsSurface ws_read_bitmap_file(std::span<const uint8_t> bytes);
WsSize ws_bitmap_file_size(std::span<const uint8_t> bytes); // It makes no pixels.

// A bitmap as icon files hold it: without a file header, and with a mask under its colours.
WsSurface ws_read_icon_bitmap(std::span<const uint8_t> bytes);

// Of png, jpg and gif files. With a room, a single picture has no more dots than it takes to fill that, and a
// photograph may be larger than a surface.
std::vector<WsFrame> ws_read_compressed_picture(std::span<const uint8_t> bytes, WsSize room = {});
std::optional<WsPictureOutline> ws_survey_compressed_picture(std::span<const uint8_t> bytes);

struct WsIconImage {
    WsSurface image;
    WsPoint hot_spot = {}; // of a cursor
};

// Each size comes once, in its best colours.
std::vector<WsIconImage> ws_read_icon_file(std::span<const uint8_t> bytes);

// The smallest image that is as large as wanted, or else the largest. There is at least one.
const WsIconImage& ws_best_icon_image(std::span<const WsIconImage> images, WsSize wanted);
