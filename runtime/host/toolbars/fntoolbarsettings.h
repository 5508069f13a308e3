// What the fields of windows and of the application do to toolbars. Each call takes a window object, and does
// nothing for one without toolbars.
#pragma once

#include "host/descriptors/fnctldata.h"

// `toolbarvisible` and `righttoleft` are for all the window's bars; the alignment and the floating rectangle
// are for the first.
void FN_ToolBarFieldChanged(FN_CTLDATA& window, uint32_t field);

// Texts and tips that are that way already cost nothing.
void FN_ToolBarShowText(FN_CTLDATA& window, bool on);
void FN_ToolBarShowTips(FN_CTLDATA& window, bool on);
void FN_ToolBarSetTitle(FN_CTLDATA& window, const std::u16string& title, bool of_frame);
