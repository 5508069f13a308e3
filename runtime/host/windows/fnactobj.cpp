// The answers for sessions without windows.
#include "host/windows/fnactobj.h"

#include "host/run/fntask.h"

#include <utility>

uint32_t FN_ActObjCountWindows(COB_THIS*) {
    return 0;
}

FN_CTLDATA* FN_ActObjFindByHwnd(COB_THIS*, WsWindow) {
    return nullptr;
}

COB_THIS* FN_ActObjContext(WsWindow) {
    return nullptr;
}

const FN_WNDINFO* FN_ActObjWindowInfo(WsWindow) {
    return nullptr;
}

uintptr_t FN_ActObjGetInfo(WsWindow, uint32_t) {
    return 0;
}

void FN_ActObjBroadcast(COB_THIS*, uint16_t, const WsMessage&) {}

FN_WINDOW_INFO* FN_CollectWindowInfo(COB_THIS*, uint32_t* count) {
    *count = 0;
    return nullptr;
}

void FN_CloseAllWindows(COB_THIS* ctx, bool silently) {
    ctx->stop = 1;
    if (FN_TASKINFO* task = ctx->taskinfo) {
        task->running &= !silently;
        task->suspended = silently;
    }
}

void FN_DestroyAllWindows(COB_THIS*) {}

FN_MENU_INFO* FN_CollectMenuInfo(COB_THIS*, uint32_t* count) {
    *count = 0;
    return nullptr;
}

OB_OBJECT* FN_MenuItemFromId(COB_THIS*, uint32_t) {
    return nullptr;
}

OB_OBJECT* FN_MenuItemFromPopup(COB_THIS*, WsWindow, FN_MENU_HANDLE, uint32_t) {
    return nullptr;
}

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move) {
    constexpr uintptr_t BUTTONS = 0x13; // left, right, middle
    return std::exchange(ctx->taskinfo->last_mouse_move, move.point) != move.point || move.wparam & BUTTONS;
}

bool FN_TranslateMessage(COB_THIS*, const WsMessage&) {
    return false;
}
