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
