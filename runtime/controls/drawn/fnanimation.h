// The animation control: a window of the engine's, with a child that plays the clip.
#pragma once

#include "host/descriptors/fnctldata.h"

// It lies in the class extension.
struct FN_ANIMATION_STATE {
    WsWindow player = 0; // It is made once, and ends with the control's window.
    WsSize size;         // of the clip, or of the control when the clip is centred in it
    std::u16string name; // of the file that was opened
};

// Closes the clip, and opens the one that the class data names.
void FN_AnimationInit(FN_CTLDATA& ctl);
void FN_AnimationRelease(FN_CTLDATA& ctl);
