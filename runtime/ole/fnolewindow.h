// OLE, as the message pump and the procedures of controls call it.
#pragma once

#include "host/descriptors/fnctldata.h"

// True when an object that is active in place has taken the message.
bool FN_OlePreTranslateMessage(COB_THIS* ctx, const WsMessage& message);

// Serves the codes from FN_RBN_FIRST_OLE to FN_RBN_LAST_OLE: activation in place and its end, and the
// questions for the toolbars' number, the border space and the frame.
void FN_RowboardOleNotify(FN_CTLDATA& rowboard, uint16_t code);

// --- The object in an OLE control --------------------------------------------------------------------------
// Each does nothing, or is false, for an empty control.

constexpr uint32_t FN_WM_OLE_RETRY_DEACTIVATE =
    1280; // wparam: a window; lparam: the message that it waits for
constexpr uint32_t FN_WM_OLE_AMBIENT_CHANGED = 1281; // wparam: the property
constexpr char16_t FN_OLE_DOCUMENT_CLOSE[] = u"OCM_ActiveXDocClose";

bool FN_OleControlIsActive(FN_CTLDATA& ctl);
bool FN_OleControlIsDocument(FN_CTLDATA& ctl);
void FN_OleControlActivate(FN_CTLDATA& ctl);
void FN_OleControlTakeFocus(FN_CTLDATA& ctl);     // A custom control gets it, if it allows that.
void FN_OleControlBeginDrag(FN_CTLDATA& ctl);     // It begins only where that is automatic.
int16_t KXROI_ControlDoDragDrop(FN_CTLDATA& ctl); // It gives the result of the script's `drag`.
void FN_OleControlAmbientChanged(FN_CTLDATA& ctl, uint32_t property);
bool FN_OleControlEatsKey(FN_CTLDATA& ctl, uintptr_t key); // Enter or Escape

// Passes on a message that the object's window has sent to its parent, and gives the object's answer.
std::optional<intptr_t> FN_OleControlReflect(FN_CTLDATA& ctl, const WsMessage& message);
