// The window objects of a session, their controls and menus, as the run loop and hosts ask about them.
//
// Scripts can't open windows yet: a session has none, and no handle is that of a window object.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"
#include "ws/ws_message.h"

using FN_MENU_HANDLE = OsHandle;
using FN_ACCELERATORS = OsHandle;
struct FN_MENU_INFO;
struct FN_WINDOW_INFO;

// What a window object has beside the record that all controls have.
struct FN_WNDINFO {
    FN_MENU_HANDLE menu;
    FN_ACCELERATORS accelerators;
};

uint32_t FN_ActObjCountWindows(COB_THIS* ctx);
struct FN_CTLDATA* FN_ActObjFindByHwnd(COB_THIS* ctx, WsWindow window);
COB_THIS* FN_ActObjContext(WsWindow window);
const FN_WNDINFO* FN_ActObjWindowInfo(WsWindow window);
uintptr_t FN_ActObjGetInfo(WsWindow window, uint32_t selector);
void FN_ActObjBroadcast(COB_THIS* ctx, uint16_t system_class, const WsMessage& message);
FN_WINDOW_INFO* FN_CollectWindowInfo(COB_THIS* ctx, uint32_t* count);

// Stops the running scripts and has the windows close themselves; `silently`: no event is fired from now on.
void FN_CloseAllWindows(COB_THIS* ctx, bool silently);
void FN_DestroyAllWindows(COB_THIS* ctx); // at once and without events: the session ends

// --- Menus -------------------------------------------------------------------------------------------------

FN_MENU_INFO* FN_CollectMenuInfo(COB_THIS* ctx, uint32_t* count);
// The instances of menu items, or null.
OB_OBJECT* FN_MenuItemFromId(COB_THIS* ctx, uint32_t command);
OB_OBJECT* FN_MenuItemFromPopup(COB_THIS* ctx, WsWindow window, FN_MENU_HANDLE menu, uint32_t position);

// --- For the message pump ----------------------------------------------------------------------------------

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move); // it has moved, or a button is down
// Offers the message to OLE and the accelerator tables, and is true when one of them has taken it. Otherwise
// a key's character is queued.
bool FN_TranslateMessage(COB_THIS* ctx, const WsMessage& message);

// --- For hosts ---------------------------------------------------------------------------------------------

KX_API WsWindow FN_RtActiveWnd(COB_THIS* ctx);
KX_API uint32_t FN_RtHandle(COB_THIS* ctx, WsWindow window); // 1 when it is one of the session's
KX_API void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                           intptr_t lparam);
KX_API FN_WINDOW_INFO* FN_RtWndInfo(COB_THIS* ctx, uint32_t* count);
KX_API FN_MENU_INFO* FN_RtMenuInfo(COB_THIS* ctx, uint32_t* count);
KX_API uintptr_t FN_RtWndProp(WsWindow window, uint32_t selector);
KX_API FN_ACCELERATORS FN_RtWndAccel(WsWindow window);
KX_API FN_MENU_HANDLE FN_RtWndMenu(WsWindow window);
// The micro-help text of the item that a WM_MENUSELECT tells of; null for none.
KX_API const char16_t* FN_RtWndMenuSelect(WsWindow window, uintptr_t wparam, FN_MENU_HANDLE menu);
