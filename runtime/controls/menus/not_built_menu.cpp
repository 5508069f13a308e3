#include "controls/menus/fnmenu.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_MenuAttach(COB_THIS*, OB_OBJECT*, FN_WINDOW_CREATION&) {
    KX_NOT_BUILT_SILENT("menu bars");
}

[[gnu::weak]] void FN_MenuReleaseWindowItems(COB_THIS*, WsWindow) {
    KX_NOT_BUILT_SILENT("releasing menus");
}

[[gnu::weak]] FN_MENU_INFO* FN_CollectMenuInfo(COB_THIS*, uint32_t* count) {
    *count = 0;
    KX_NOT_BUILT_SILENT("listing menus");
    return nullptr;
}

[[gnu::weak]] OB_OBJECT* FN_MenuItemFromId(COB_THIS*, uint32_t) {
    KX_NOT_BUILT_SILENT("finding menu items");
    return nullptr;
}

[[gnu::weak]] OB_OBJECT* FN_MenuItemFromPopup(COB_THIS*, WsWindow, WsMenu, uint32_t) {
    KX_NOT_BUILT_SILENT("finding menu items");
    return nullptr;
}
