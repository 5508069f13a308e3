// The ring along which the Tab key moves the focus, and the control to which the focus comes back.
#pragma once

#include "host/windows/fnwndinfo.h"

// Links a window object's controls anew, and gives the first one; without any it is the window itself.
WsWindow FN_LinkControlGroup(WsWindow window);

// Takes the focus out of a window that is about to close.
void FN_RefocusActiveWindow(FN_CTLDATA& closing);

// Has the window object of a control, or of a part of one, remember it.
void FN_SetRememberedControl(WsWindow control);

void FN_WindowRememberFocus(FN_CTLDATA& window);
