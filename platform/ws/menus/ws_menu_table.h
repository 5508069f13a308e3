// What the layer itself needs of menus, beyond ws_menu.h.
#pragma once

#include "ws/ws_menu.h"

// A copy of a menu as it was at one moment.
struct WsMenuContent {
    std::vector<WsMenuItem> items;
    WsBrush brush = 0;
    WsWindow system_window = 0; // whose system menu it is
    uint64_t revision = 0;      // It grows with every change; 0 for what isn't a menu.
};
WsMenuContent ws_menu_content(WsMenu menu);
uint64_t ws_menu_revision(WsMenu menu);
WsWindow ws_system_menu_window(WsMenu menu);

// A system menu stays its window's: it doesn't end with a bar that holds it.
WsMenu ws_create_system_menu(WsWindow window, std::vector<WsMenuItem> items);

// The window hears of the end of the owner-drawn items of the menu and its submenus.
void ws_set_menu_owner(WsMenu menu, WsWindow owner);

bool ws_attach_menu(WsWindow window, WsMenu menu); // as ws_set_window_menu, but the frame isn't measured anew
void ws_drop_menu(WsMenu menu);                    // as ws_destroy_menu, but nothing is sent

inline bool ws_is_choosable(const WsMenuItem& item) {
    return !(item.type & MF_SEPARATOR) && !(item.state & (MF_GRAYED | MF_DISABLED));
}

// Whether it is one of the items that a maximised sheet puts into its frame's bar. The id of any other
// submenu may be its handle.
inline bool ws_is_sheet_item(const WsMenuItem& item) {
    return item.text.empty() && item.id >= SC_SIZE && item.id <= UINT16_MAX && !(item.type & MF_OWNERDRAW);
}

// Those at the bar's end. The one at its beginning is the sheet's system menu.
inline bool ws_is_sheet_button(const WsMenuItem& item) {
    return ws_is_sheet_item(item) && !item.submenu;
}

inline uint32_t ws_flags_of(const WsMenuItem& item) {
    return item.type | item.state | (item.submenu ? MF_POPUP : 0);
}
