// The records by which controls and menus talk to their owners. Each lives only as long as its message.
#pragma once

#include "ws/ws_window.h"

// The head of every WM_NOTIFY.
struct WsNotify {
    WsWindow from = 0;
    uint32_t id = 0;
    int32_t code = 0;
};

// 0 unless the message is a WM_NOTIFY.
inline int32_t ws_notice_code(const WsMessage& message) {
    const auto* head = message.number == WM_NOTIFY ? ws_record<const WsNotify>(message.lparam) : nullptr;
    return head ? head->code : 0;
}

struct WsStyleChange {
    uint32_t before = 0;
    uint32_t after = 0;
};

constexpr int32_t HELPINFO_WINDOW = 1;
constexpr int32_t HELPINFO_MENUITEM = 2;

struct WsHelpInfo {
    int32_t kind = HELPINFO_WINDOW;
    uint32_t id = 0;     // of the control or the menu item
    OsHandle handle = 0; // the control or the menu
    WsPoint mouse = {};  // on the screen
};

// --- Items that their owner draws --------------------------------------------------------------------------

enum WsItemType : uint32_t {
    ODT_MENU = 1,
    ODT_LISTBOX = 2,
    ODT_COMBOBOX = 3,
    ODT_BUTTON = 4,
    ODT_STATIC = 5
};

constexpr uint32_t ODA_DRAWENTIRE = 1;
constexpr uint32_t ODA_SELECT = 2;
constexpr uint32_t ODA_FOCUS = 4;

constexpr uint32_t ODS_SELECTED = 0x0001;
constexpr uint32_t ODS_GRAYED = 0x0002;
constexpr uint32_t ODS_DISABLED = 0x0004;
constexpr uint32_t ODS_CHECKED = 0x0008;
constexpr uint32_t ODS_FOCUS = 0x0010;
constexpr uint32_t ODS_DEFAULT = 0x0020;
constexpr uint32_t ODS_HOTLIGHT = 0x0040;
constexpr uint32_t ODS_INACTIVE = 0x0080;
constexpr uint32_t ODS_COMBOBOXEDIT = 0x1000;

// In all of these `item` is a list's index, -1 for none, or a menu item's id; `source` is the control or the
// menu.

struct WsDrawItem {
    uint32_t type = 0;
    uint32_t control_id = 0;
    int32_t item = 0;
    uint32_t action = ODA_DRAWENTIRE;
    uint32_t state = 0;
    OsHandle source = 0;
    WsDc dc = 0;
    WsRect rect = {};
    uintptr_t data = 0;
};

struct WsMeasureItem {
    uint32_t type = 0;
    uint32_t control_id = 0;
    int32_t item = 0;
    WsSize size = {}; // The owner fills it in.
    uintptr_t data = 0;
};

struct WsDeleteItem {
    uint32_t type = 0;
    uint32_t control_id = 0;
    int32_t item = 0;
    OsHandle source = 0;
    uintptr_t data = 0;
};

// The answer is below 0 when the first item comes first, and above 0 when the second does.
struct WsCompareItem {
    uint32_t type = 0;
    uint32_t control_id = 0;
    OsHandle source = 0;
    int32_t first_item = 0;
    uintptr_t first_data = 0;
    int32_t second_item = 0;
    uintptr_t second_data = 0;
};
