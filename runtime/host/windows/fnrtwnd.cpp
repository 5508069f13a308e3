// What hosts may ask about the windows of a running application.
#include "controls/menus/fnmenu.h"
#include "core/context/objapi.h"
#include "host/run/fntask.h"
#include "host/windows/fnactobj.h"
#include "numbers/fields.h"

WsWindow FN_RtActiveWnd(COB_THIS* ctx) {
    return FN_ActObjCountWindows(ctx) ? ctx->taskinfo->active_window : 0;
}

uint32_t FN_RtHandle(COB_THIS* ctx, WsWindow window) {
    return FN_ActObjFindByHwnd(ctx, window) != nullptr;
}

void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                    intptr_t lparam) {
    FN_ActObjBroadcast(ctx, system_class, {0, number, wparam, lparam});
}

FN_WINDOW_INFO* FN_RtWndInfo(COB_THIS* ctx, uint32_t* count) {
    return FN_CollectWindowInfo(ctx, count);
}

FN_MENU_INFO* FN_RtMenuInfo(COB_THIS* ctx, uint32_t* count) {
    return FN_CollectMenuInfo(ctx, count);
}

uintptr_t FN_RtWndProp(WsWindow window, uint32_t selector) {
    return FN_ActObjGetInfo(window, selector);
}

OsHandle FN_RtWndAccel(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info ? info->accelerators : 0;
}

WsMenu FN_RtWndMenu(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info ? info->menu : 0;
}

const char16_t* FN_RtWndMenuSelect(WsWindow window, uintptr_t wparam, WsMenu menu) {
    constexpr uint16_t POPUP = 0x0010;
    constexpr uint16_t SEPARATOR = 0x0800; // also set when the menu has closed, with all the others
    const auto which = static_cast<uint16_t>(wparam);
    const auto flags = static_cast<uint16_t>(wparam >> 16);
    COB_THIS* ctx = FN_ActObjContext(window);
    if (!ctx || flags & SEPARATOR)
        return nullptr;
    OB_OBJECT* item =
        flags & POPUP ? FN_MenuItemFromPopup(ctx, window, menu, which) : FN_MenuItemFromId(ctx, which);
    return item ? static_cast<const char16_t*>(ob_get_ptr_field(ctx, item, fields::menu::microhelp))
                : nullptr;
}
