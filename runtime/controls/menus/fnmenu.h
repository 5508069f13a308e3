// The menus of windows.
#pragma once

#include "host/windows/fnwndinfo.h"

struct FN_MENU_INFO;

// Builds the bar of a window that is about to be created.
void FN_MenuAttach(COB_THIS* ctx, OB_OBJECT* menu, FN_WINDOW_CREATION& creation);

void FN_MenuReleaseWindowItems(COB_THIS* ctx, WsWindow window);

FN_MENU_INFO* FN_CollectMenuInfo(COB_THIS* ctx, uint32_t* count);

// These give the instances of menu items, or null.
OB_OBJECT* FN_MenuItemFromId(COB_THIS* ctx, uint32_t command);

OB_OBJECT* FN_MenuItemFromPopup(COB_THIS* ctx, WsWindow window, WsMenu menu, uint32_t position);

// Makes the window the owner of the creation's items, and gives the table of their shortcuts, or 0.
OsHandle FN_MenuCreateAccelTable(COB_THIS* ctx, const FN_WINDOW_CREATION& creation, WsWindow window);

// --- For the window procedure ------------------------------------------------------------------------------

// Takes WM_COMMAND, WM_INITMENUPOPUP and WM_MENUSELECT. True when an event was fired for it.
bool FN_WindowMenuMessage(const WsMessage& message);

// The item of which a WM_HELP tells: by its id in the window's menus, then in the task's, then by its menu.
OB_OBJECT* FN_MenuItemForHelp(FN_CTLDATA& window, uint32_t id, WsMenu menu);

// The position of the drawn item that has this mnemonic, for WM_MENUCHAR.
std::optional<uint32_t> FN_MenuFindMnemonic(WsMenu menu, char16_t character);

// Gives the renderer of a window's bar and of all its submenus the colours of their menu objects.
void FN_MenuApplyColors(WsWindow window);

// Has the renderer draw the entries of the window list too. It is called a moment after a sheet's activation.
void FN_MenuOwnerDrawWindowList(FN_CTLDATA& sheet);

// The answers to WM_MEASUREITEM and WM_DRAWITEM for ODT_MENU. False when no renderer draws the item.
bool FN_MenuMeasureItem(WsWindow window, struct WsMeasureItem& item);
bool FN_MenuDrawItem(WsWindow window, const struct WsDrawItem& item);

// --- For scripts -------------------------------------------------------------------------------------------
// Each of these can run scripts.

// Brings a field's new value to every item that stands for the menu object.
void FN_FieldUpdateMenu(COB_THIS* ctx, OB_OBJECT* object, uint32_t field);

// The work of Show and Hide, which build the window's bar anew. False when the object stands in no menu.
[[nodiscard]] bool FN_MenuShowOrHide(COB_THIS* ctx, OB_OBJECT* object, bool visible);

// Takes the bar from a window that is no frame or sheet, empties `menuname` and destroys the menu object.
void FN_MenuRemove(FN_CTLDATA& window);
