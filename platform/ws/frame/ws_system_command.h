// The commands of the system menu and the caption.
#pragma once

#include "ws/ws_window.h"

// Whether the window's styles and state let the user give the command.
bool ws_command_fits(WsWindow window, uint32_t command);

// The same, if the command has not been greyed in the window's system menu or taken out of it.
bool ws_allows_command(WsWindow window, uint32_t command);

// Default processing of WM_SYSCOMMAND.
void ws_run_system_command(WsWindow window, uint32_t command, intptr_t lparam);

// The user moves the window by HTCAPTION, or sizes it by HTLEFT to HTBOTTOMRIGHT. With the keys, the first
// arrows choose the edges.
void ws_drag_window(WsWindow window, WsHit part, WsPoint start);
void ws_move_window_by_keys(WsWindow window);
void ws_size_window_by_keys(WsWindow window);
