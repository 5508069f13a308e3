/*
 * Lets the program link and run when the menu code isn't built. Each function is weak, so a strong
 * definition with the same name replaces it at link time without any change here. Until then they
 * do no work and answer with the null, 0, false or empty value that fnmenu.h gives for nothing
 * found or nothing done.
 */
#include "controls/menus/fnmenu.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_MenuAttach(COB_THIS*, OB_OBJECT*, FN_WINDOW_CREATION&) {
    KX_NOT_BUILT_SILENT("menu bars");
}

[[gnu::weak]] void FN_MenuReleaseWindowItems(COB_THIS*, WsWindow) {
    KX_NOT_BUILT_SILENT("releasing menus");
}

// The count is set to 0 along with the null answer, so a caller that loops over the entries never
// touches the pointer.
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

[[gnu::weak]] OsHandle FN_MenuCreateAccelTable(COB_THIS*, const FN_WINDOW_CREATION&, WsWindow) {
    KX_NOT_BUILT_SILENT("the shortcuts of menus");
    return 0;
}

[[gnu::weak]] bool FN_WindowMenuMessage(const WsMessage&) {
    KX_NOT_BUILT_SILENT("menu events");
    return false;
}

[[gnu::weak]] OB_OBJECT* FN_MenuItemForHelp(FN_CTLDATA&, uint32_t, WsMenu) {
    KX_NOT_BUILT_SILENT("finding menu items");
    return nullptr;
}

[[gnu::weak]] std::optional<uint32_t> FN_MenuFindMnemonic(WsMenu, char16_t) {
    KX_NOT_BUILT_SILENT("the mnemonics of drawn menus");
    return std::nullopt;
}

[[gnu::weak]] void FN_MenuApplyColors(WsWindow) {
    KX_NOT_BUILT_SILENT("the colours of drawn menus");
}

[[gnu::weak]] void FN_MenuOwnerDrawWindowList(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("drawing the window list");
}

// False tells the caller that no renderer draws the item. Unlike the functions above, this one and
// the next leave no trace.
[[gnu::weak]] bool FN_MenuMeasureItem(WsWindow, WsMeasureItem&) {
    return false;
}

[[gnu::weak]] bool FN_MenuDrawItem(WsWindow, const WsDrawItem&) {
    return false;
}

[[gnu::weak]] void FN_FieldUpdateMenu(COB_THIS*, OB_OBJECT*, uint32_t) {
    KX_NOT_BUILT_SILENT("updating menu items");
}

// To the caller this means that the object stands in no menu.
[[gnu::weak]] bool FN_MenuShowOrHide(COB_THIS*, OB_OBJECT*, bool) {
    KX_NOT_BUILT_SILENT("showing menu items");
    return false;
}

[[gnu::weak]] void FN_MenuRemove(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("removing menu bars");
}
