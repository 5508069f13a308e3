// What controls report to their parents becomes an event of the control. Its fields are brought up to date
// first, and what the report calls for by default is done afterwards.
#pragma once

#include "host/events/fnmaps.h"

// For WM_COMMAND, WM_HSCROLL and WM_VSCROLL whose lparam is a control. It gives the script's result.
intptr_t FN_CtlCommandNotify(const WsMessage& message);

// For WM_NOTIFY.
intptr_t FN_CtlNotify(const WsMessage& message);

// For the reports of the row engine. That of a DataStore without a window has the lparam 0, and is meant for
// the instance, or without one for the object whose script is running.
KX_API intptr_t FN_RbFireNotifyEvent(COB_THIS* ctx, const WsMessage& message, OB_OBJECT* instance);

// False while no event of the control can be fired.
bool FN_CanFire(const FN_CTLDATA& ctl);

// Both send the control's parent a WM_COMMAND. The second does so only when the edit, which is the control or
// a part of it, has been changed since the last time.
void FN_NotifyParent(const FN_CTLDATA& ctl, uint16_t code);
void FN_NotifyModified(const FN_CTLDATA& ctl, WsWindow edit, uint16_t code);

// What lies behind a control's text shows another part of it, when that has moved.
void FN_RepaintIfTransparent(const FN_CTLDATA& ctl);
