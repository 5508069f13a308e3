// Which control of a window object has the keyboard. The window layer takes the focus from what is hidden or
// disabled, and asks who gets it (WM_CHOOSEFOCUS); Tab and the letters of labels lead it on.
//
// A window keeps only which control had the focus last. Who can have it is asked of the live windows whenever
// that matters.
#pragma once

#include "host/descriptors/fnwndinfo.h"

// The control that is just getting the focus, or else had it last. In a window that has just been opened it
// is the first stop, and in a frame without such a control the client, which passes the focus on to its
// active sheet.
WsWindow FN_ChooseFocus(FN_CTLDATA& window);

void FN_RestoreFocus(FN_CTLDATA& window);               // gives it to that one
void FN_RefocusActiveWindow(const FN_CTLDATA& closing); // takes it out of a window that is about to close

// Has all window objects round a control remember it. Those of this engine do so by themselves when they get
// the focus.
void FN_SetRememberedControl(WsWindow control);

// --- The tab order -----------------------------------------------------------------------------------------

// The first stop of the Tab key in a window object; without any it is the window itself.
WsWindow FN_LinkControlGroup(WsWindow window);

// The stop that follows a control, or the first one when the control is none itself; 0 without any.
WsWindow FN_NextTabStop(const FN_CTLDATA& ctl, bool backwards);

// The control to which a label's marked letter leads, or 0: the next one that is worked by keys.
WsWindow FN_ControlBehindLabel(const FN_CTLDATA& label);
