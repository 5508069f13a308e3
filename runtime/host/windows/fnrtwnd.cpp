// What hosts may ask about the windows of a running application.
#include "controls/menus/fnmenu.h"
#include "controls/menus/fnmenuitem.h"
#include "core/context/objapi.h"
#include "host/run/fntask.h"
#include "host/windows/fnactobj.h"
#include "numbers/fields.h"

WsWindow FN_RtActiveWnd(COB_THIS* ctx) {
    // The stored handle is given only while the application has window objects.
    return FN_ActObjCountWindows(ctx) ? ctx->taskinfo->active_window : 0;
}

uint32_t FN_RtHandle(COB_THIS* ctx, WsWindow window) {
    // The search is confined to this context, so a window without a descriptor there gives 0.
    return FN_ActObjFindByHwnd(ctx, window) != nullptr;
}

void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                    intptr_t lparam) {
    // The message names no window, since the receivers are chosen by their system class.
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
    // A window without window information, such as an ordinary control, gives 0, which is no
    // accelerator table.
    return info ? info->accelerators : 0;
}

WsMenu FN_RtWndMenu(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info ? info->menu : 0;
}

const char16_t* FN_RtWndMenuSelect(WsWindow window, uintptr_t wparam, WsMenu menu) {
    // The context comes from the window itself, so the host doesn't have to supply one.
    const FN_MENUREF item = FN_MenuItemFromSelection(FN_ActObjContext(window), window, wparam, menu);
    // An item can be found and still have no menu object, and then there is no text to give.
    if (!item || !item->menu_object)
        return nullptr;
    // No copy is made here, so the host should read the text before the menu object changes or
    // goes.
    return static_cast<const char16_t*>(
        ob_get_ptr_field(item->context, item->menu_object.get(), fields::menu::microhelp));
}
