// Frames with sheets. A frame has a child of the class "mdiclient", whose children are the sheets. The client
// answers these messages:
//
//   WM_MDICREATE       lparam: a WsCreation, whose parent and id don't count; answers the sheet
//   WM_MDIDESTROY, WM_MDIACTIVATE, WM_MDIRESTORE, WM_MDIMAXIMIZE      wparam: the sheet
//   WM_MDINEXT         wparam: a sheet, or 0 for the active one; lparam: non-zero for the previous one
//   WM_MDITILE         wparam: MDITILE_...
//   WM_MDICASCADE, WM_MDIICONARRANGE
//   WM_MDIGETACTIVE    lparam: null, or an int32_t that learns whether the sheet is maximised
//   WM_MDISETMENU      wparam: the bar; lparam: the window menu; 0 keeps either; answers the bar before
//   WM_MDIREFRESHMENU  builds the list of sheets in the window menu anew
//
// When the active sheet changes, both get WM_NCACTIVATE and WM_MDIACTIVATE (wparam: the old one, lparam: the
// new one). A maximised sheet has its system menu as the first item of the frame's bar, and its three buttons
// as the last ones; all four have no text, and ids from SC_SIZE up.
#pragma once

#include "ws/ws_window.h"

constexpr char16_t WS_MDI_CLIENT_CLASS[] = u"mdiclient";
constexpr uint32_t MDIS_ALLCHILDSTYLES = 1; // Without it every sheet has the full frame.

constexpr uint32_t MDITILE_VERTICAL = 0; // side by side
constexpr uint32_t MDITILE_HORIZONTAL = 1;
constexpr uint32_t MDITILE_SKIPDISABLED = 2;

// The client's creation parameter. Sheets get ids from the first one on, which are also their commands in the
// window menu.
struct WsMdiClientCreation {
    WsMenu window_menu = 0;
    uint32_t first_id = 0;
};

// Default processing for a frame, whose client may be 0, and for a sheet.
intptr_t ws_default_frame_proc(WsWindow frame, WsWindow client, uint32_t number, uintptr_t wparam,
                               intptr_t lparam);
intptr_t ws_default_sheet_proc(WsWindow sheet, uint32_t number, uintptr_t wparam, intptr_t lparam);

// Ctrl+F4 closes the active sheet; Ctrl+F6 and Ctrl+Tab go to the next one, with Shift to the previous one.
// True when the message was one of these. It serves any client that answers WM_MDIGETACTIVE.
bool ws_translate_mdi_accelerator(WsWindow client, const WsMessage& message);

// The list of sheets at the end of the window menu, for clients of any kind.
class WsSheetList {
public:
    // The sheets' ids are their commands.
    void show(WsMenu window_menu, std::span<const WsWindow> sheets, WsWindow active);

private:
    void take_out();

    WsMenu menu = 0;
    std::vector<uint32_t> ids;
    bool has_separator = false;
};
