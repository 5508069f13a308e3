// The images of pictures, picture hyperlinks and picture buttons.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/draw/ws_picture.h"

constexpr uint32_t FN_PICTURE_TIMER = 13; // It ticks when a frame of an animated image has had its time.
constexpr int32_t FN_PICTURE_BUTTON_BORDER = 3; // between a button's edge and its image

// It lies in the class extension.
struct FN_PICTURE_STATE {
    std::optional<WsPicture> image;
};

// The image that the class data names takes the place of the one before. A button may change its size.
void FN_PictureLoad(FN_CTLDATA& ctl);
void FN_PictureFree(FN_CTLDATA& ctl);

// The answer to the timer: it shows the next frame.
void FN_PictureStartTimer(FN_CTLDATA& ctl);

// Has the timer tick after the current frame's delay, if the image is animated and the application runs.
void FN_PictureAnimate(FN_CTLDATA& ctl);
