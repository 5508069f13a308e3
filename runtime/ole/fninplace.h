// The OLE object that is active in place, in a control of its own or in a Rowboard, as windows call it.
#pragma once

#include "kx_context.h"
#include "ws/ws_window.h"

// Both are false when the object refuses. With `retry` it is then asked again until it agrees, and the window
// gets that message again. A window that is no window object stands for its sheet or frame.
bool FN_OleDeactivateInPlace(COB_THIS* ctx, WsWindow window, uint32_t retry = 0);
bool FN_RowboardOleDeactivate(COB_THIS* ctx, WsWindow window);

// An object that is active in that window gives up its place, and with it the frame's menus.
void FN_OleWindowHidden(COB_THIS* ctx, WsWindow window);

bool FN_OleInPlaceContains(COB_THIS* ctx, WsPoint on_screen);

// What gets the focus in a control's stead when its window is activated again: the document that is active
// there, or else the control itself.
WsWindow FN_OleFocusTarget(WsWindow control);

// Gives a window the focus, and selects its text if it has one.
void FN_OleSetFocusTo(WsWindow window);

// They tell it of a change in its frame window, or in its document window.
enum class FN_OLE_HOST { Document, Frame };
void FN_OleWindowActivated(COB_THIS* ctx, WsWindow window, FN_OLE_HOST host, bool active);
void FN_OleResizeBorder(COB_THIS* ctx, FN_OLE_HOST host);
