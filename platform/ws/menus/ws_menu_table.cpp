// The items of all menus. One lock guards them, and nothing but the table of handles is called under it.
#include "ws/menus/ws_menu_table.h"

#include "ws/frame/ws_frame_state.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"

#include <mutex>

namespace {

// The record behind a menu handle. The table of handles keeps the pointer from create() until
// end_menu() closes the handle. Items name their submenus by handle alone, so a submenu that has
// ended is simply no longer found.
struct Menu : WsMenuContent {
    WsMenu handle = 0;
    WsWindow owner = 0;
};

std::mutex table_mutex;

// The record may be used only while table_mutex is held, since end_menu() frees it.
Menu* find_menu(WsMenu menu) {
    return static_cast<Menu*>(os_handle_object(menu, OsHandleKind::Menu));
}

// An item, named by the menu that really holds it; after a search by id that may be a submenu of
// the menu asked. A place is good until items are inserted or erased, and item() needs one that
// was found.
struct Place {
    Menu* menu = nullptr;
    size_t position = 0;

    explicit operator bool() const { return menu; }
    WsMenuItem& item() const { return menu->items[position]; }
};

// An item that leads to a submenu answers to its id only when no command does.
Place find_command(Menu& menu, uint32_t id) {
    Place cascade;
    for (size_t position = 0; position < menu.items.size(); position++) {
        const WsMenuItem& item = menu.items[position];
        Menu* submenu = find_menu(item.submenu);
        // The submenu is searched before the item's own id counts. If id 5 belongs to a submenu's
        // item at position 0 and to a command at position 1, the first is kept in `cascade` and
        // the second is returned.
        Place found = submenu ? find_command(*submenu, id) : Place{};
        if (!found && item.id == id)
            found = {&menu, position};
        if (found && !found.item().submenu)
            return found;
        if (!cascade)
            cascade = found;
    }
    return cascade;
}

// A position counts in this menu alone, and one past the end finds nothing. An id is looked for in
// the submenus too.
Place find_item(WsMenu handle, WsMenuKey key) {
    Menu* menu = find_menu(handle);
    if (!menu)
        return {};
    if (!key.is_position)
        return find_command(*menu, key.value);
    return key.value < menu->items.size() ? Place{menu, key.value} : Place{};
}

// Whether `inner` is `outer` itself or lies anywhere below it. The recursion ends because admit()
// lets no menu be put below itself.
bool contains(WsMenu outer, WsMenu inner) {
    const Menu* menu = find_menu(outer);
    return menu && (outer == inner || std::ranges::any_of(menu->items, [&](const WsMenuItem& item) {
                        return contains(item.submenu, inner);
                    }));
}

// Passes the owner down through the submenus but stops at a system menu, which stays with its
// window. Owner 0 changes nothing, so a submenu put into a menu without an owner keeps the one it
// had.
void set_owner(WsMenu handle, WsWindow owner) {
    Menu* menu = find_menu(handle);
    if (!menu || menu->system_window || !owner)
        return;
    menu->owner = owner;
    for (const WsMenuItem& item : menu->items)
        set_owner(item.submenu, owner);
}

void clear_default(Menu& menu) {
    for (WsMenuItem& item : menu.items)
        item.state &= ~MF_DEFAULT;
}

// It holds the lock for one change, and afterwards tells the windows that the change concerns.
class Change {
public:
    Change() = default;
    Change(const Change&) = delete;

    // For the menu whose items or look change; a layout made from an older revision is out of date
    // from then on.
    void touch(Menu& menu) {
        menu.revision++;
        caption = menu.system_window;
    }

    // To be called before the item is stored. A submenu that holds this very menu is refused
    // before anything is altered, as the recursive searches would never end on such a ring. A new
    // default item takes the mark from the old one, so that the menu has one at most.
    bool admit(Menu& menu, const WsMenuItem& item) {
        if (contains(item.submenu, menu.handle))
            return false;
        if (item.state & MF_DEFAULT)
            clear_default(menu);
        set_owner(item.submenu, menu.owner);
        touch(menu);
        return true;
    }

    // The message is only noted here, as the lock is still held. A submenu ends with its item
    // unless it is a system menu.
    void end_item(const Menu& menu, const WsMenuItem& item) {
        if (item.type & MF_OWNERDRAW)
            ended.push_back(
                {menu.owner, {ODT_MENU, 0, static_cast<int32_t>(item.id), menu.handle, item.data}});
        if (const Menu* submenu = find_menu(item.submenu); submenu && !submenu->system_window)
            end_menu(item.submenu);
    }

    // The handle is closed first and the record is freed on return, so the messages for its items,
    // which go out later, name a menu that has already ended.
    bool end_menu(WsMenu handle) {
        const std::unique_ptr<Menu> menu(static_cast<Menu*>(os_handle_close(handle, OsHandleKind::Menu)));
        if (!menu)
            return false;
        for (const WsMenuItem& item : menu->items)
            end_item(*menu, item);
        return true;
    }

    // It gives true, for the call that has succeeded.
    bool announce() {
        // A window that gets one of these messages may call the menu functions again, and they
        // take the same mutex, which one thread can't lock twice.
        lock.unlock();
        if (caption)
            ws_invalidate_frame(caption);
        for (const auto& [owner, record] : ended)
            ws_send(owner, WM_DELETEITEM, 0, ws_address(&record));
        return true;
    }

private:
    // Held from the start of the change until announce(), or until the destructor runs when a call
    // fails.
    std::unique_lock<std::mutex> lock{table_mutex};
    WsWindow caption = 0; // Its buttons follow its system menu.
    std::vector<std::pair<WsWindow, WsDeleteItem>> ended;
};

WsMenu create(WsWindow system_window, std::vector<WsMenuItem> items) {
    // The revision starts at 1, since 0 stands for what isn't a menu. The window of a system menu
    // is its owner from the start.
    auto menu = std::make_unique<Menu>(Menu{{std::move(items), 0, system_window, 1}, 0, system_window});
    const std::lock_guard lock(table_mutex);
    menu->handle = os_handle_open(OsHandleKind::Menu, menu.get());
    // The record passes to the table of handles only when that gave a handle; otherwise `menu`
    // frees it.
    return menu->handle ? menu.release()->handle : 0;
}

// Copies one member under the lock. For what isn't a menu the answer is an empty value: revision
// 0, window 0 or no items.
template <typename Answer>
Answer read(WsMenu handle, Answer WsMenuContent::*member) {
    const std::lock_guard lock(table_mutex);
    const Menu* menu = find_menu(handle);
    return menu ? menu->*member : Answer{};
}

bool set_state(WsMenu menu, WsMenuKey key, uint32_t mask, uint32_t bits) {
    Change change;
    const Place place = find_item(menu, key);
    if (!place)
        return false;
    place.item().state = (place.item().state & ~mask) | bits;
    change.touch(*place.menu);
    return change.announce();
}

enum class Taken { LivesOn, Ends };

bool take_out(WsMenu menu, WsMenuKey key, Taken taken) {
    Change change;
    const Place place = find_item(menu, key);
    if (!place)
        return false;
    // This comes before the erasure, since it reads the item and the handle of its submenu. With
    // LivesOn the submenu stays usable and no message is sent.
    if (taken == Taken::Ends)
        change.end_item(*place.menu, place.item());
    place.menu->items.erase(place.menu->items.begin() + place.position);
    change.touch(*place.menu);
    return change.announce();
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

WsMenu ws_create_menu() {
    return create(0, {});
}

WsMenu ws_create_system_menu(WsWindow window, std::vector<WsMenuItem> items) {
    return create(window, std::move(items));
}

bool ws_destroy_menu(WsMenu menu) {
    Change change;
    return change.end_menu(menu) && change.announce();
}

void ws_drop_menu(WsMenu menu) {
    if (menu)
        Change().end_menu(menu);
}

void ws_set_menu_owner(WsMenu menu, WsWindow owner) {
    const std::lock_guard lock(table_mutex);
    set_owner(menu, owner);
}

// --- Asking ------------------------------------------------------------------------------------------------

bool ws_is_menu(WsMenu menu) {
    return find_menu(menu);
}

// Copies the content part of the record alone, so that the caller can use it without the lock.
WsMenuContent ws_menu_content(WsMenu handle) {
    const std::lock_guard lock(table_mutex);
    const WsMenuContent* menu = find_menu(handle);
    return menu ? *menu : WsMenuContent{};
}

uint64_t ws_menu_revision(WsMenu menu) {
    return read(menu, &WsMenuContent::revision);
}

WsWindow ws_system_menu_window(WsMenu menu) {
    return read(menu, &WsMenuContent::system_window);
}

std::vector<WsMenuItem> ws_menu_items(WsMenu menu) {
    return read(menu, &WsMenuContent::items);
}

// -1 tells what isn't a menu from an empty one.
int32_t ws_menu_count(WsMenu handle) {
    const std::lock_guard lock(table_mutex);
    const Menu* menu = find_menu(handle);
    return menu ? static_cast<int32_t>(menu->items.size()) : -1;
}

std::optional<WsMenuItem> ws_menu_item(WsMenu menu, WsMenuKey key) {
    const std::lock_guard lock(table_mutex);
    const Place place = find_item(menu, key);
    return place ? std::optional(place.item()) : std::nullopt;
}

// 0 both for a position that isn't there and for an item without a submenu.
WsMenu ws_submenu(WsMenu menu, uint32_t position) {
    return ws_menu_item(menu, ws_by_position(position)).value_or(WsMenuItem{}).submenu;
}

int32_t ws_menu_item_flags(WsMenu menu, WsMenuKey key) {
    const std::optional<WsMenuItem> item = ws_menu_item(menu, key);
    return item ? static_cast<int32_t>(ws_flags_of(*item)) : -1;
}

// --- Changing ----------------------------------------------------------------------------------------------

bool ws_append_menu_item(WsMenu menu, const WsMenuItem& item) {
    return ws_insert_menu_item(menu, ws_by_position(UINT32_MAX), item);
}

bool ws_insert_menu_item(WsMenu handle, WsMenuKey before, const WsMenuItem& item) {
    Change change;
    Place place = find_item(handle, before);
    // A position past the end means the end: in a menu of 3 items, 7 becomes 3.
    // ws_append_menu_item() relies on this. An id that isn't found gives no place, and the call
    // fails.
    if (Menu* menu = find_menu(handle); menu && !place && before.is_position)
        place = {menu, menu->items.size()};
    if (!place || !change.admit(*place.menu, item))
        return false;
    place.menu->items.insert(place.menu->items.begin() + place.position, item);
    return change.announce();
}

bool ws_set_menu_item(WsMenu menu, WsMenuKey key, const WsMenuItem& item) {
    Change change;
    const Place place = find_item(menu, key);
    if (!place || !change.admit(*place.menu, item))
        return false;
    // The submenu of the former item lives on, and no WM_DELETEITEM is sent for that item.
    place.item() = item;
    return change.announce();
}

bool ws_remove_menu_item(WsMenu menu, WsMenuKey key) {
    return take_out(menu, key, Taken::LivesOn);
}

bool ws_delete_menu_item(WsMenu menu, WsMenuKey key) {
    return take_out(menu, key, Taken::Ends);
}

bool ws_enable_menu_item(WsMenu menu, WsMenuKey key, bool enabled) {
    // Disabling leaves MF_GRAYED alone of the two bits, even where MF_DISABLED was set before;
    // enabling clears both.
    return set_state(menu, key, MF_GRAYED | MF_DISABLED, enabled ? 0 : MF_GRAYED);
}

bool ws_check_menu_item(WsMenu menu, WsMenuKey key, bool checked) {
    return set_state(menu, key, MF_CHECKED, checked ? MF_CHECKED : 0);
}

bool ws_set_default_menu_item(WsMenu handle, std::optional<WsMenuKey> key) {
    Change change;
    // Without a key only the menu of this place counts. Its position 0 need not exist, so item()
    // is called only when there is a key.
    const Place place = key ? find_item(handle, *key) : Place{find_menu(handle)};
    if (!place)
        return false;
    clear_default(*place.menu);
    if (key)
        place.item().state |= MF_DEFAULT;
    change.touch(*place.menu);
    return change.announce();
}

bool ws_set_menu_brush(WsMenu handle, WsBrush background) {
    Change change;
    Menu* menu = find_menu(handle);
    if (!menu)
        return false;
    menu->brush = background;
    change.touch(*menu);
    return change.announce();
}

// --- The bar of a window -----------------------------------------------------------------------------------

WsMenu ws_window_menu(WsWindow window) {
    // The frame may still hold the handle of a menu that has been destroyed; that counts as no
    // menu.
    const WsMenu menu = ws_frame_state(window).menu;
    return ws_is_menu(menu) ? menu : 0;
}

bool ws_attach_menu(WsWindow window, WsMenu menu) {
    // Menu 0 is let through: it takes the bar away.
    if (ws_style(window) & WS_CHILD || (menu && !ws_is_menu(menu)))
        return false;
    ws_set_menu_owner(menu, window);
    return ws_change_frame(window, [&](WsFrameState& state) { state.menu = menu; });
}

bool ws_set_window_menu(WsWindow window, WsMenu menu) {
    return ws_attach_menu(window, menu) && ws_draw_menu_bar(window);
}

bool ws_draw_menu_bar(WsWindow window) {
    // The kept layout is dropped before the frame is told of the change, so that the old one can't
    // serve for it.
    return ws_change_frame(window, [](WsFrameState& state) { state.bar_layout = nullptr; }) &&
           ws_frame_changed(window) && ws_invalidate_frame(window);
}
