// The answers for sessions without windows.
#include "host/windows/fnactobj.h"

#include "host/run/fntask.h"
#include "kx_trace.h"

#include <utility>

uint32_t FN_ActObjCountWindows(COB_THIS*) {
    KX_NOT_BUILT_SILENT("counting a session's windows");
    return 0;
}

FN_CTLDATA* FN_ActObjFindByHwnd(COB_THIS*, WsWindow) {
    KX_NOT_BUILT_SILENT("finding a control by its window");
    return nullptr;
}

COB_THIS* FN_ActObjContext(WsWindow) {
    KX_NOT_BUILT_SILENT("finding the session of a window");
    return nullptr;
}

const FN_WNDINFO* FN_ActObjWindowInfo(WsWindow) {
    KX_NOT_BUILT_SILENT("the record of a window object");
    return nullptr;
}

uintptr_t FN_ActObjGetInfo(WsWindow, uint32_t) {
    KX_NOT_BUILT_SILENT("the properties of a window, for hosts");
    return 0;
}

void FN_ActObjBroadcast(COB_THIS*, uint16_t, const WsMessage&) {
    KX_NOT_BUILT_SILENT("sending a message to a session's windows");
}

FN_WINDOW_INFO* FN_CollectWindowInfo(COB_THIS*, uint32_t* count) {
    KX_NOT_BUILT_SILENT("listing a session's windows");
    *count = 0;
    return nullptr;
}

void FN_CloseAllWindows(COB_THIS* ctx, bool silently) {
    KX_NOT_BUILT_SILENT("closing a session's windows");
    ctx->stop = 1;
    if (FN_TASKINFO* task = ctx->taskinfo) {
        task->running &= !silently;
        task->suspended = silently;
    }
}

void FN_DestroyAllWindows(COB_THIS*) {
    KX_NOT_BUILT_SILENT("destroying a session's windows");
}

FN_MENU_INFO* FN_CollectMenuInfo(COB_THIS*, uint32_t* count) {
    KX_NOT_BUILT_SILENT("listing a session's menus");
    *count = 0;
    return nullptr;
}

OB_OBJECT* FN_MenuItemFromId(COB_THIS*, uint32_t) {
    KX_NOT_BUILT_SILENT("finding a menu item by its command");
    return nullptr;
}

OB_OBJECT* FN_MenuItemFromPopup(COB_THIS*, WsWindow, FN_MENU_HANDLE, uint32_t) {
    KX_NOT_BUILT_SILENT("finding a menu item by its position");
    return nullptr;
}

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move) {
    constexpr uintptr_t BUTTONS = 0x13; // left, right, middle
    return std::exchange(ctx->taskinfo->last_mouse_move, move.point) != move.point || move.wparam & BUTTONS;
}

bool FN_TranslateMessage(COB_THIS*, const WsMessage&) {
    KX_NOT_BUILT_SILENT("accelerators, and the characters of keys");
    return false;
}
