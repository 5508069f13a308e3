// What an MDI client adds to its frame's menus. Each object takes its items out again before it adds others.
#pragma once

#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"

// The system menu and the buttons of a maximised sheet in the frame's bar, and its title in the caption.
class WsSheetButtons {
public:
    void show(WsWindow frame, WsWindow maximized_sheet); // The sheet may be 0.

private:
    void take_out() const;
    void put_in() const;

    WsMenu bar = 0;
    WsWindow sheet = 0;
};
