// A modal dialog with pages behind tabs, and the buttons OK and Cancel.
#pragma once

#include "ws/ws_window.h"

struct WsSheetPage {
    std::u16string title;
    WsSize size; // All get the largest.
    // It makes the page's windows, as children that the parent shows and hides.
    std::function<void(WsWindow parent, const WsRect& place)> fill;
    std::function<void()> apply = {}; // It is called after OK, while those windows are still there.
};

// True when the user has chosen OK.
bool KXPropertySheet(WsWindow owner, std::u16string_view caption, const std::vector<WsSheetPage>& pages);
