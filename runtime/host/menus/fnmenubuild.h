// Building live menus from menu objects. Building runs no script.
#pragma once

#include "host/menus/fnmenuitem.h"

struct FN_CTLDATA;

struct FN_MENU_REQUEST {
    FN_MENU_PLACE place = FN_MENU_PLACE::Bar;
    WsWindow owner = 0;
    bool right_to_left = false;
    WsMenu replaces = 0; // The ids of this bar's items may be used again.
};

// Gives a menu of the object's items, and registers their records. It gives 0, and leaves nothing behind,
// when the handles or the command ids have run out.
WsMenu FN_MenuBuild(COB_THIS* ctx, OB_OBJECT* object, const FN_MENU_REQUEST& request);

// Destroys a menu that has been built, with its records. The result is that of FN_MenuUnregister.
FN_MENULIST FN_MenuDestroy(COB_THIS* ctx, WsMenu menu);

// Makes a window object the owner of a bar's items and the `parentwindow` of their objects. It gives the
// table of their shortcuts, or 0.
WsAccelerators FN_MenuAdopt(FN_CTLDATA& window, WsWindow handle, WsMenu bar, OB_OBJECT* object);

// Fills in what the record copies from its object.
KX_API void FN_FieldGetMN(rtmen& item);

// Gives the item's picture and title to the renderers; the item has its id, and its pop-up if it is a
// cascade.
KX_API void FN_FieldGetEnhancedMN(rtmen& item);

FN_MENU_LOOK FN_FieldGetMenuLook(const FN_FIELDS& object);
