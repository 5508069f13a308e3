// The images of pictures, picture hyperlinks and picture buttons.
#pragma once

#include "host/descriptors/fnclassdata.h"

constexpr uint32_t FN_PICTURE_TIMER = 13; // It ticks when a frame of an animated image has had its time.
constexpr int32_t FN_PICTURE_BUTTON_BORDER = 3; // between a button's edge and its image

// The file or stock picture that the fields name for the present. A disabled button has one of its own.
const std::u16string& FN_PictureName(const FN_CTLDATA& ctl);

// The image that the fields name takes the place of the one before; one that a script has set stays, and is
// fitted to the control. A button may change its size.
void FN_PictureLoad(FN_CTLDATA& ctl);
void FN_PictureFree(FN_CTLDATA& ctl);

// Shows anew what its container has painted behind the clear parts of the image.
void FN_PictureFollowContainer(FN_CTLDATA& ctl, WsDc dc);

// Answers the timer, by showing the next frame. Other messages go on.
std::optional<intptr_t> FN_PictureNextFrame(const struct FN_CTLMESSAGE& message);

// Has the timer tick after the current frame's delay, if the image is animated and the application runs.
void FN_PictureAnimate(FN_CTLDATA& ctl);

// --- Steps after an assignment (host/updates/fnupdaters.h) -------------------------------------------------

// A button fits itself to its image as that is loaded.
void FN_FieldUpdateOriginalSize(FN_CTLDATA& ctl);
void FN_FieldUpdatePictureName(FN_CTLDATA& ctl);
