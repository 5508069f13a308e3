// The registry of a session's active objects: its live windows, controls, drawing objects and DataStores. It
// leads from a window or an instance to the descriptor, and keeps the instance of all but a DataStore alive.
//
// It belongs to the session's thread: the window of another thread has no descriptor here. Lists are copies,
// the oldest object first, and stay good while scripts run.
#pragma once

#include "host/descriptors/fnwndinfo.h"

// The owner is the window object with which the control ends; a window's is its parent.
void FN_ActObjRegister(const FN_CTLREF& ctl, WsWindow owner);

// Tells the registry that a listed control has a new window, or none.
void FN_ActObjSetWindow(FN_CTLDATA& ctl, WsWindow window);

// Takes a listed object off the list, and gives what has kept its instance alive.
[[nodiscard]] RootHolder FN_ActObjUnregister(FN_CTLDATA& ctl);

// --- Finding -----------------------------------------------------------------------------------------------
// Each gives null where there is nothing.

KX_API FN_CTLREF FN_ActObjFromHwnd(WsWindow window);
KX_API FN_CTLREF FN_ActObjFromInstance(COB_THIS* ctx, OB_OBJECT* instance);
FN_CTLREF FN_ActObjFindByHwnd(COB_THIS* ctx, WsWindow window); // only one of that session
COB_THIS* FN_ActObjContext(WsWindow window);
FN_TASKINFO* FN_ActObjTaskInfo(WsWindow window);

// The graph in one of whose fields the object lies, and its FN_GRAPH_PART there.
FN_CTLREF FN_ActObjFindGraphOwner(COB_THIS* ctx, OB_OBJECT* object, uint32_t* part);

inline bool FN_ActObjIsListed(const FN_CTLDATA& ctl) {
    return ctl.registration;
}

// --- All of them -------------------------------------------------------------------------------------------

FN_CTLLIST FN_ActObjList(COB_THIS* ctx);
FN_CTLLIST FN_ActObjListClass(COB_THIS* ctx, uint16_t system_class);
FN_CTLLIST FN_ActObjListOwned(COB_THIS* ctx, WsWindow window); // the controls of a window object
uint32_t FN_ActObjCountWindows(COB_THIS* ctx);                 // all but DataStores
uint32_t FN_ActObjCountOwned(COB_THIS* ctx, WsWindow window);  // itself and its controls

std::vector<WsWindow> FN_CollectWindows(COB_THIS* ctx, WsWindow owner = 0); // With 0 it gives all.
std::vector<WsWindow> FN_CollectWindowsOfType(COB_THIS* ctx, FN_WNDKIND kind);

KX_API WsWindow FN_RtActiveWnd(COB_THIS* ctx); // 0 in a session without windows

void FN_ActObjBroadcast(COB_THIS* ctx, uint16_t system_class, const WsMessage& message);
KX_API void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                           intptr_t lparam);
