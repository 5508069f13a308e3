// Menus and accelerators.
//
// A menu is a list of items; as a window's bar or as a pop-up it is the same thing. Its submenus end with it,
// and a window's menu ends with the window. In an item's text an ampersand marks the mnemonic. Any thread may
// call, and a menu may be changed or destroyed while it is open.
#pragma once

#include "ws/ws_keys.h"
#include "ws/ws_window.h"

#include <algorithm>
#include <span>

// The type of an item.
constexpr uint32_t MF_STRING = 0;
constexpr uint32_t MF_MENUBARBREAK = 0x0020; // This and the next begin a new column of a pop-up.
constexpr uint32_t MF_MENUBREAK = 0x0040;
constexpr uint32_t MF_OWNERDRAW = 0x0100; // The owner gets WM_MEASUREITEM, WM_DRAWITEM and WM_DELETEITEM.
constexpr uint32_t MF_RADIOCHECK = 0x0200;
constexpr uint32_t MF_SEPARATOR = 0x0800;
constexpr uint32_t MF_RIGHTORDER = 0x2000;
constexpr uint32_t MF_RIGHTJUSTIFY = 0x4000; // In a bar, the item and all after it stand at the right end.

// Its state.
constexpr uint32_t MF_GRAYED = 0x0001;
constexpr uint32_t MF_DISABLED = 0x0002;
constexpr uint32_t MF_CHECKED = 0x0008;
constexpr uint32_t MF_HILITE = 0x0080;
constexpr uint32_t MF_DEFAULT = 0x1000;

// In a pop-up the arrow of a submenu stands at the item's end. What its owner measures is made wider by this.
constexpr int32_t WS_MENU_ARROW_WIDTH = 20;

// What messages and ws_menu_item_flags tell besides.
constexpr uint32_t MF_POPUP = 0x0010;
constexpr uint32_t MF_SYSMENU = 0x2000;
constexpr uint32_t MF_MOUSESELECT = 0x8000;
constexpr uint32_t WS_MENU_CLOSED = 0xFFFF; // the flags of the last WM_MENUSELECT, whose menu is 0

// The high half of the answer to WM_MENUCHAR.
enum WsMenuCharAnswer : uint32_t { MNC_IGNORE, MNC_CLOSE, MNC_EXECUTE, MNC_SELECT };

struct WsMenuItem {
    uint32_t id = 0;
    std::u16string text = {};
    WsMenu submenu = 0;
    uint32_t type = MF_STRING;
    uint32_t state = 0;
    uintptr_t data = 0;

    // A tab parts the text. The shortcut stands at the right.
    std::u16string_view name() const { return std::u16string_view(text).substr(0, text.find(u'\t')); }
    std::u16string_view shortcut() const {
        return std::u16string_view(text).substr(std::min(name().size() + 1, text.size()));
    }
};

// Names an item of a menu. A search by command also goes through the submenus.
struct WsMenuKey {
    uint32_t value;
    bool is_position;
};
constexpr WsMenuKey ws_by_command(uint32_t id) {
    return {id, false};
}
constexpr WsMenuKey ws_by_position(uint32_t position) {
    return {position, true};
}

// --- Menus -------------------------------------------------------------------------------------------------

WsMenu ws_create_menu();
bool ws_destroy_menu(WsMenu menu);
bool ws_is_menu(WsMenu menu);

int32_t ws_menu_count(WsMenu menu); // -1 for what isn't a menu
std::vector<WsMenuItem> ws_menu_items(WsMenu menu);
std::optional<WsMenuItem> ws_menu_item(WsMenu menu, WsMenuKey key);
WsMenu ws_submenu(WsMenu menu, uint32_t position);
int32_t ws_menu_item_flags(WsMenu menu, WsMenuKey key); // type, state and MF_POPUP; -1 for an absent item

// A submenu that would come to contain itself is refused. A position past the end appends. A submenu that
// is replaced lives on.
bool ws_append_menu_item(WsMenu menu, const WsMenuItem& item);
bool ws_insert_menu_item(WsMenu menu, WsMenuKey before, const WsMenuItem& item);
bool ws_set_menu_item(WsMenu menu, WsMenuKey key, const WsMenuItem& item);

bool ws_remove_menu_item(WsMenu menu, WsMenuKey key); // Its submenu lives on.
bool ws_delete_menu_item(WsMenu menu, WsMenuKey key); // Its submenu is destroyed.

bool ws_enable_menu_item(WsMenu menu, WsMenuKey key, bool enabled);
bool ws_check_menu_item(WsMenu menu, WsMenuKey key, bool checked);
bool ws_set_default_menu_item(WsMenu menu, std::optional<WsMenuKey> key); // No other item stays the default.

bool ws_set_menu_brush(WsMenu menu, WsBrush background); // The brush stays the caller's; 0 is the theme's.

// --- The menus of a window ---------------------------------------------------------------------------------

// Only top-level windows have a bar. The menu before lives on.
WsMenu ws_window_menu(WsWindow window);
bool ws_set_window_menu(WsWindow window, WsMenu menu);
bool ws_draw_menu_bar(WsWindow window); // It lays the bar out anew after its items have changed.

// It is made on first use; 0 without WS_SYSMENU. Greying or removing SC_CLOSE disables the caption's button.
WsMenu ws_system_menu(WsWindow window);

// Where an item of the window's bar, or of an open pop-up, lies on the screen; empty when it isn't shown.
WsRect ws_menu_item_rect(WsWindow window, WsMenu menu, uint32_t position);

// --- Tracking ----------------------------------------------------------------------------------------------
// An open menu takes all the thread's input. Its owner gets WM_INITMENUPOPUP before each pop-up opens and
// WM_MENUSELECT for each item reached. When all has closed, the choice is posted as WM_COMMAND or
// WM_SYSCOMMAND.

constexpr uint32_t TPM_RIGHTBUTTON = 0x0002;
constexpr uint32_t TPM_CENTERALIGN = 0x0004;
constexpr uint32_t TPM_RIGHTALIGN = 0x0008;
constexpr uint32_t TPM_BOTTOMALIGN = 0x0020;
constexpr uint32_t TPM_RETURNCMD = 0x0100; // Nothing is posted.

// Returns when the menu has closed, with the id of the item chosen. Nothing is chosen when no user is
// present.
std::optional<uint32_t> ws_track_popup_menu(WsMenu menu, WsWindow owner, WsPoint at, uint32_t flags = 0);

bool ws_menu_is_open(); // in the calling thread
void ws_end_menu();

// --- Accelerators ------------------------------------------------------------------------------------------

using WsAccelerators = OsHandle;

constexpr uint8_t FVIRTKEY = 0x01; // Without it the key is a character.
constexpr uint8_t FSHIFT = 0x04;
constexpr uint8_t FCONTROL = 0x08;
constexpr uint8_t FALT = 0x10;

struct WsAccelerator {
    uint8_t flags = FVIRTKEY;
    uint16_t key = 0;
    uint16_t command = 0;
};

WsAccelerators ws_create_accelerators(std::span<const WsAccelerator> entries);
bool ws_destroy_accelerators(WsAccelerators table);
std::vector<WsAccelerator> ws_accelerator_entries(WsAccelerators table);

// True when the message is one of the table's keys; it is then neither translated nor dispatched. The window
// is sent WM_COMMAND with the code 1, unless it is disabled or the command is greyed in its menu. Before that
// it gets the WM_INITMENUPOPUP of the menus that hold the command.
bool ws_translate_accelerator(WsWindow window, WsAccelerators table, const WsMessage& message);
