// What a window object has beside the descriptor that all controls have.
#pragma once

#include "host/descriptors/fnctldata.h"

// What a window is while it lives. A script declares a type; where it is opened makes it a sheet.
enum class FN_WNDKIND : uint16_t { Main, Child, Popup, Response, Frame, Sheet, DockingFrame, DockableSheet };

constexpr uint16_t FN_MDI_CLIENT_ID = 2000;
constexpr uint16_t FN_FIRST_SHEET_ID = 200;

// The messages that the engine's windows send one another.
enum FN_PRIVATE_MESSAGE : uint32_t {
    FN_WM_SET_FOCUS = 2048,
    FN_WM_FIRST_DRAG = 2049, // Drag and drop has four.
    FN_WM_LAST_DRAG = 2052,
    FN_WM_POSTED_EVENT = 2053,
    FN_WM_TAB_INIT = 2057,
    FN_WM_DESTROY_MENU_BAR = 2058, // The bar is laid out anew.
    FN_WM_DESTROY_MENU = 2059,
    FN_WM_PAINT_BACKGROUND = 2060,
    FN_WM_REDRAWN = 2061, // A control posts it to its parent; wparam is the control.
    FN_WM_REFRESH_TRANSPARENT = 2062,
    FN_WM_SHEET_ACTIVATE = 2065, // The two before it are the docking layer's.
};

// It lies in the class extension. What only one part of the system looks at has a record of its own there.
struct FN_WNDINFO {
    FN_WNDKIND kind = FN_WNDKIND::Main;

    bool open_complete = false; // Its end may now end a message loop.
    bool in_close_query = false;
    bool destroying = false; // It ignores requests to close and to activate.

    WsWindow remembered_control = 0; // It had the focus last (fnfocus.h).
    WsWindow cancel_button = 0;
    WsWindow declared_default = 0;
    WsWindow current_default = 0; // It follows the focus among the buttons.

    WsMenu menu = 0; // A sheet's is shown in the frame.
    OsHandle accelerators = 0;
    WsMenu window_list_menu = 0;
    bool setting_menu = false; // The change of size that this causes fires no event.

    WsWindow tooltip = 0;

    std::vector<WsWindow> dialogs_below; // that waited for the user when this response window opened

    bool is_frame() const { return kind == FN_WNDKIND::Frame || kind == FN_WNDKIND::DockingFrame; }
    bool is_sheet() const { return kind == FN_WNDKIND::Sheet || kind == FN_WNDKIND::DockableSheet; }
};

// The creation parameter of a window object.
struct FN_WINDOW_CREATION {
    static constexpr int32_t ANY_POSITION = -1;

    FN_CTLREF ctl;
    WsMenu menu = 0;
    int32_t window_list_position = ANY_POSITION;
    WsWindow frame = 0; // With one, the window becomes a sheet.
    // A host that has the window in its own frame gives the menu for the window list.
    std::function<WsMenu(WsWindow)> ask_host = {};
};

// The kind of a window that isn't opened as a sheet.
constexpr FN_WNDKIND FN_WindowKindOf(enums::windowtype type) {
    using enum enums::windowtype;
    if (type <= response)
        return static_cast<FN_WNDKIND>(type);
    return type == mdidock || type == mdidockhelp ? FN_WNDKIND::DockingFrame : FN_WNDKIND::Frame;
}

// A host that has taken a window into its own keeps a record in the window's first word.
inline bool FN_IsHosted(WsWindow window) {
    return ws_window_word(window, 0);
}

// Null for what is no window object. The record is the descriptor's: hold that across anything that can run
// a script.
FN_WNDINFO* FN_WindowInfo(FN_CTLDATA& ctl);
FN_WNDINFO* FN_ActObjWindowInfo(WsWindow window);
inline bool FN_IsOfKind(WsWindow window, FN_WNDKIND kind) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info && info->kind == kind;
}
