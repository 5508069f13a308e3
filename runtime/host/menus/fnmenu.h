// The menus of windows, as the rest of the engine sees them. README.md tells who owns what.
#pragma once

#include "host/descriptors/fnwndinfo.h"

// --- For the life of a window ------------------------------------------------------------------------------

// Builds the bar of a window that is about to be created. Unless FN_MenuCreateAccelTable follows, the bar
// ends with the creation's descriptor.
void FN_MenuAttach(COB_THIS* ctx, OB_OBJECT* menu, FN_WINDOW_CREATION& creation);

// Makes the window the owner of the creation's items, and gives the table of their shortcuts, or 0.
OsHandle FN_MenuCreateAccelTable(COB_THIS* ctx, const FN_WINDOW_CREATION& creation, WsWindow window);

// The submenu in which a frame lists its sheets: the one at the position if there is one, or else the last
// but one, which stands before the help menu.
WsMenu FN_MenuWindowList(WsMenu bar, int32_t position);

// Ends the records of the window's items, whose objects may end too. Its bar lives on, with plain items.
void FN_MenuReleaseWindowItems(COB_THIS* ctx, WsWindow window);

// --- For the window procedure ------------------------------------------------------------------------------

// Takes WM_COMMAND, WM_INITMENUPOPUP and WM_MENUSELECT. True when an event was fired for it.
bool FN_WindowMenuMessage(const WsMessage& message);

// The object of which a WM_HELP tells: by its id in the window's menus, then in the task's, then by its menu.
OB_OBJECT* FN_MenuItemForHelp(FN_CTLDATA& window, uint32_t id, WsMenu menu);

// The position of the drawn item that has this mnemonic, for WM_MENUCHAR.
std::optional<uint32_t> FN_MenuFindMnemonic(WsMenu menu, char16_t character);

// Gives the renderer of a window's bar and of all its submenus the colours of their menu objects.
void FN_MenuApplyColors(WsWindow window);

// The answers to WM_MEASUREITEM and WM_DRAWITEM for ODT_MENU. False when no renderer draws the item.
bool FN_MenuMeasureItem(WsWindow window, struct WsMeasureItem& item);
bool FN_MenuDrawItem(WsWindow window, const struct WsDrawItem& item);

// --- For scripts -------------------------------------------------------------------------------------------

// What Handle gives: for a cascade the menu in which it stands, for any other item the top of its tree, and 0
// for an object that stands in no menu.
WsMenu FN_MenuBarOf(COB_THIS* ctx, OB_OBJECT* object);

// Updates, and showing or hiding an item, can run scripts.

// Brings a field's new value to every item that stands for the menu object.
void FN_FieldUpdateMenu(COB_THIS* ctx, OB_OBJECT* object, uint32_t field);

// The work of Show and Hide, which build the window's bar anew. False when the object stands in no menu.
[[nodiscard]] bool FN_MenuShowOrHide(COB_THIS* ctx, OB_OBJECT* object, bool visible);

// The window is now read from its other side, and so is its menu.
void FN_MenuFollowDirection(FN_CTLDATA& window);

// Takes the bar from a window that is no frame or sheet, empties `menuname` and destroys the menu object.
void FN_MenuRemove(FN_CTLDATA& window);
