// The ways into a window's own menus. Each returns when the menu has closed.
#pragma once

#include "ws/ws_menu.h"

// With 0 it selects the bar's first item, with a blank it opens the system menu, and any other character is a
// mnemonic of the bar.
void ws_open_menu_by_key(WsWindow window, char16_t character);

// The left button has gone down at this point of the screen, on the bar or on the caption's icon.
void ws_open_menu_by_mouse(WsWindow window, WsPoint point);

void ws_end_menu_of(WsWindow owner); // as ws_end_menu, if the open menu is that window's
