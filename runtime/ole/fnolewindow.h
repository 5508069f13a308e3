// OLE, as the message pump and the procedures of controls call it.
#pragma once

#include "host/descriptors/fnctldata.h"

// True when an object that is active in place has taken the message.
bool FN_OlePreTranslateMessage(COB_THIS* ctx, const WsMessage& message);

// It gets the codes from FN_RBN_FIRST_OLE to FN_RBN_LAST_OLE, and ignores them: Rowboards host no objects.
void FN_RowboardOleNotify(FN_CTLDATA& rowboard, uint16_t code);

// --- The object in an OLE control --------------------------------------------------------------------------
// Each does nothing, or is false, for an empty control.

constexpr uint32_t FN_WM_OLE_RETRY_DEACTIVATE =
    1280;                                   // wparam: a window; lparam: the message that it waits for
constexpr uint32_t FN_WM_OLE_NOTICE = 1281; // lparam: what FN_OleControlNotify takes
constexpr char16_t FN_OLE_DOCUMENT_CLOSE[] = u"OCM_ActiveXDocClose";

bool FN_OleControlIsActive(FN_CTLDATA& ctl);
bool FN_OleControlIsDocument(FN_CTLDATA& ctl);
void FN_OleControlActivate(FN_CTLDATA& ctl);
void FN_OleControlTakeFocus(FN_CTLDATA& ctl); // The object gets it, if it lies in the control and agrees.
void FN_OleControlPlaced(FN_CTLDATA& ctl);    // Its window has moved, or changed its size.
bool FN_OleControlBeginDrag(FN_CTLDATA& ctl); // True after a drag, which begins only where that is automatic.
int16_t KXROI_ControlDoDragDrop(FN_CTLDATA& ctl);          // It gives the result of the script's `drag`.
bool FN_OleControlEatsKey(FN_CTLDATA& ctl, uintptr_t key); // Enter or Escape

// Both fire an event: that of one of the object's notices, and a change of the focus that the script doesn't
// know.
int32_t FN_OleControlNotify(FN_CTLDATA& ctl, uint16_t notice);
void FN_OleControlNoteFocus(FN_CTLDATA& ctl, bool has_focus);

// Passes on a message that the object's window has sent to its parent, and gives the object's answer.
std::optional<intptr_t> FN_OleControlReflect(FN_CTLDATA& ctl, const WsMessage& message);
