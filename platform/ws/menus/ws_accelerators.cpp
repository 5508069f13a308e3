#include "ws/menus/ws_menu_table.h"
#include "ws/ws_input.h"

#include <memory>
#include <mutex>

namespace {

using Table = std::vector<WsAccelerator>;

constexpr uint32_t FROM_ACCELERATOR = 1; // the code in its WM_COMMAND

std::mutex tables_mutex; // It keeps a table alive while it is read.

bool matches(const WsAccelerator& entry, const WsMessage& message) {
    if (entry.key != message.wparam)
        return false;
    if (!(entry.flags & FVIRTKEY))
        return message.number == (entry.flags & FALT ? WM_SYSCHAR : WM_CHAR);
    const WsModifiers wanted = {bool(entry.flags & FSHIFT), bool(entry.flags & FCONTROL),
                                bool(entry.flags & FALT)};
    return (message.number == WM_KEYDOWN || message.number == WM_SYSKEYDOWN) && ws_modifiers() == wanted;
}

// The menus on the way to the command are told of as if they opened, since their owner may enable and disable
// their items only then.
void announce_menus(WsWindow owner, WsMenu menu, WsMenuKey command) {
    for (uint32_t position = 0; const WsMenuItem& item : ws_menu_items(menu)) {
        if (item.submenu && ws_menu_item(item.submenu, command)) {
            ws_send(owner, WM_INITMENUPOPUP, item.submenu, ws_pack(position, false));
            return announce_menus(owner, item.submenu, command);
        }
        position++;
    }
}

bool can_choose(WsWindow window, WsMenuKey command) {
    const WsMenu bar = ws_window_menu(window);
    if (ws_menu_item(bar, command) && !ws_capture()) {
        ws_send(window, WM_INITMENU, bar);
        announce_menus(window, bar, command);
    }
    const auto item = ws_menu_item(ws_window_menu(window), command);
    return !item || ws_is_choosable(*item);
}

} // namespace

WsAccelerators ws_create_accelerators(std::span<const WsAccelerator> entries) {
    auto table = std::make_unique<Table>(entries.begin(), entries.end());
    const WsAccelerators handle = os_handle_open(OsHandleKind::Accelerators, table.get());
    if (handle)
        table.release();
    return handle;
}

bool ws_destroy_accelerators(WsAccelerators handle) {
    const std::lock_guard lock(tables_mutex);
    return std::unique_ptr<Table>(static_cast<Table*>(os_handle_close(handle, OsHandleKind::Accelerators))) !=
           nullptr;
}

std::vector<WsAccelerator> ws_accelerator_entries(WsAccelerators handle) {
    const std::lock_guard lock(tables_mutex);
    const auto* table = static_cast<Table*>(os_handle_object(handle, OsHandleKind::Accelerators));
    return table ? *table : Table{};
}

bool ws_translate_accelerator(WsWindow window, WsAccelerators table, const WsMessage& message) {
    if (message.number < WM_KEYFIRST || message.number > WM_KEYLAST || !ws_is_window(window))
        return false;
    for (const WsAccelerator& entry : ws_accelerator_entries(table)) {
        if (!matches(entry, message))
            continue;
        if (ws_is_enabled(window) && can_choose(window, ws_by_command(entry.command)))
            ws_send(window, WM_COMMAND, ws_pack(entry.command, FROM_ACCELERATOR));
        return true;
    }
    return false;
}
