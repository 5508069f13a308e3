// Image lists: pictures of one size, known by their index from 0. ws_delete_object ends a list. A wrong index
// or a dead handle makes a call fail.
#pragma once

#include "ws/draw/ws_draw.h"

constexpr int32_t WS_NO_IMAGE = -1;
constexpr int32_t WS_OVERLAYS = 15;

WsImageList ws_create_image_list(WsSize image_size);

WsSize ws_image_list_size(WsImageList list); // of one image
int32_t ws_image_list_count(WsImageList list);

// Each gives the index of the first new image, or WS_NO_IMAGE. A bitmap that is as high as the list's images
// and several times as wide is a strip of them; anything else of another size is scaled.
int32_t ws_image_list_add(WsImageList list, WsBitmap bitmap, WsColor mask = WS_NO_COLOR);
int32_t ws_image_list_add(WsImageList list, const WsSurface& image);
int32_t ws_image_list_add_icon(WsImageList list, WsIcon icon, int32_t replace = WS_NO_IMAGE);

bool ws_image_list_remove(WsImageList list, int32_t index); // Later images move up; WS_NO_IMAGE removes all.

// Lets the image serve as overlay number 1 to WS_OVERLAYS.
bool ws_image_list_set_overlay(WsImageList list, int32_t index, int32_t overlay);

WsSurface ws_image_list_image(WsImageList list, int32_t index); // a copy
bool ws_image_list_draw(WsImageList list, int32_t index, WsDc dc, WsPoint at, const WsImageStyle& style = {},
                        int32_t overlay = 0);
