// Rowboards and DataStores, as the window system calls them.
#pragma once

#include "host/descriptors/fnctldata.h"

// Has the row engine make its object and the window, if one is due. False leaves the control a plain window.
bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation& creation);

void FN_RowboardDataStoreMessage(FN_CTLDATA& ctl, const WsMessage& message);

// --- Messages and notifications ----------------------------------------------------------------------------

enum FN_ROWBOARD_MESSAGE : uint32_t {
    FN_RBM_ESCAPE = 1302,
    FN_RBM_SCROLL_LINE_HOME = 1325,
    FN_RBM_CLOSE_DROP_DOWN = 1346,
    FN_RBM_PENDING_MNEMONIC = 1347, // It is answered with the character that FN_RBN_MNEMONIC told of.
    FN_RBM_MNEMONIC = 1349,         // wparam: a character in lower case; answers whether it was taken
    FN_RBM_GET_OBJECT = 1367,       // as WM_GETOBJECT
    FN_RBM_GET_CHILD_OBJECT = 1368,
};

// The codes of WM_COMMAND that are for the window system, and have no event.
constexpr uint16_t FN_RBN_MNEMONIC = 0x0912;
constexpr uint16_t FN_RBN_FIRST_OLE = 0x0926;
constexpr uint16_t FN_RBN_LAST_OLE = 0x0930;

// A word for each argument of the event that the engine is reporting: a number, or the address of a text or
// an instance. It is null when nothing is being reported.
const intptr_t* FN_RowboardEventRecord(FN_CTLDATA& ctl);

// Gives the engine the answer to what it is reporting.
void FN_RowboardSetActionCode(FN_CTLDATA& ctl, int32_t code);

// Gives the row under the pointer, and the object there, which goes back through the second.
int32_t FN_RowboardGetPointerRowObject(FN_CTLDATA& ctl, RootHolder* object);
void FN_RowboardReleaseObject(COB_THIS* ctx, RootHolder object);

// The row engine also draws graph controls.
void BGR_SetBkColor(FN_CTLDATA& graph, FN_COLOR color);
