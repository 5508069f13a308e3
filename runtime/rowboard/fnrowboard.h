// Rowboards and DataStores, as the rest of the engine calls them. Their script functions are written with
// fnrbcall.h.
#pragma once

#include "host/descriptors/fnctldata.h"

struct OsModule;

// --- The row engine ----------------------------------------------------------------------------------------

// Gives the module, which stays until the process ends; null when it can't be had, and the next call tries
// again.
KX_API OsModule* FN_RowboardEngineLoad();
void FN_RowboardEngineUnload();

KX_API uint32_t FN_GetDataStoreHWNDUsage(); // 1 when DataStores get a window

// --- Objects -----------------------------------------------------------------------------------------------

// The engine object and the window of a Rowboard, a DataStore or a child Rowboard; 0 where there is none.
KX_API OsHandle FN_RowboardEngineObject(COB_THIS* ctx, OB_OBJECT* instance);
KX_API WsWindow FN_RBGetHandle(COB_THIS* ctx, OB_OBJECT* instance);

// Has the row engine make its object and the window, if one is due. False leaves the control a plain window.
bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation& creation);

// Both move the control onto another engine object, and end its old one with the window and the `rbobject`.
// The first makes the window; when none comes it destroys the new object, and nothing else changes.
KX_API bool FN_RowboardReplaceObject(COB_THIS* ctx, OB_OBJECT* instance, OsHandle object);
KX_API void FN_RowboardChange(COB_THIS* ctx, OB_OBJECT* instance, WsWindow window, OsHandle object);

void FN_RowboardSetEventMask(FN_CTLDATA& ctl, OsHandle object);
void FN_RowboardDataStoreMessage(FN_CTLDATA& ctl, const WsMessage& message);

KX_API intptr_t fndsNotify(WsWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam,
                           COB_THIS* ctx, OB_OBJECT* instance);

// For a script that answers the event of such a window. False when the engine refuses.
bool FN_RBSetActionCode(COB_THIS* ctx, WsWindow rowboard, int32_t code);

// --- Messages and notifications ----------------------------------------------------------------------------

enum FN_ROWBOARD_MESSAGE : uint32_t {
    FN_RBM_ESCAPE = 1302,
    FN_RBM_SCROLL_HOME = 1324,
    FN_RBM_SCROLL_LINE_HOME = 1325,
    FN_RBM_SCROLL_END = 1326,
    FN_RBM_SCROLL_LINE_END = 1327,
    FN_RBM_CLOSE_DROP_DOWN = 1346,
    FN_RBM_PENDING_MNEMONIC = 1347, // It is answered with the character that FN_RBN_MNEMONIC told of.
    FN_RBM_MNEMONIC = 1349,         // wparam: a character in lower case; answers whether it was taken
    FN_RBM_CANCEL_PRINT = 1351,
    FN_RBM_GET_OBJECT = 1367, // as WM_GETOBJECT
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
