/*
 * Keeps each task's records of live menu items and its menus' renderers, both in one FN_MENUS that
 * hangs on the task info. The first registration or the first new renderer creates it; lookups
 * don't, and find nothing without it. Items are found by passing through the list in order of
 * registration, and lists are handed out as copies, so a caller can loop while scripts end
 * records. Ending takes two steps in a fixed order: FN_MenuUnregister takes the records off the
 * list with their menu objects still held, and FN_MenuItemFree then releases these.
 */
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenu.h"
#include "host/menus/fnmenuitem.h"

#include <algorithm>
#include <map>

struct FN_MENUS {
    FN_MENULIST items;
    // The pointers are weak because the records own their renderer together, and it has to go with
    // the last of them.
    std::map<WsMenu, std::weak_ptr<KXContempMenuRenderer>> renderers;
};

namespace {

// The context and its task info must exist, as neither is tested here. Code that can't be sure of
// them goes through menus_if_any.
FN_MENUS& menus_of(COB_THIS* ctx) {
    std::shared_ptr<FN_MENUS>& menus = ctx->taskinfo->menus;
    if (!menus)
        menus = std::make_shared<FN_MENUS>();
    return *menus;
}

const FN_MENUS* menus_if_any(COB_THIS* ctx) {
    return ctx && ctx->taskinfo ? ctx->taskinfo->menus.get() : nullptr;
}

// The span looks into the live list, so a test that runs over it must not register or end records.
std::span<const FN_MENUREF> all_items(COB_THIS* ctx) {
    const FN_MENUS* menus = menus_if_any(ctx);
    return menus ? menus->items : std::span<const FN_MENUREF>();
}

} // namespace

// --- Records -----------------------------------------------------------------------------------------------

void FN_MenuItemRegister(const FN_MENUREF& item) {
    menus_of(item->context).items.push_back(item);
}

FN_MENULIST FN_MenuUnregister(COB_THIS* ctx, const FN_MENUTEST& test) {
    FN_MENULIST ended = FN_MenuItemFind(ctx, test);
    for (const FN_MENUREF& item : ended) {
        // This is what ends a record: alive() reads it, and the erasing below relies on it.
        item->parent_menu = 0;
        // The last record to let go of a renderer runs its destructor, which still writes to the
        // menu. So this comes before any pop-up is destroyed.
        item->renderer.reset();
    }
    // With nothing ended, menus_of isn't called, which would create the registry or need a task
    // info that may not be there.
    if (!ended.empty())
        std::erase_if(menus_of(ctx).items, [](const FN_MENUREF& item) { return !item->alive(); });
    for (const FN_MENUREF& item : ended) {
        if (!item->visible)
            ws_destroy_menu(item->popup);
    }
    return ended;
}

// The records are off the registry by now, so the scripts that run here can't find them.
void FN_MenuItemFree(const FN_MENULIST& ended) {
    for (const FN_MENUREF& item : ended)
        item->menu_object.release(item->context);
}

void FN_MenuReleaseWindowItems(COB_THIS* ctx, WsWindow window) {
    // Records have the owner 0 until their window is created, so a window of 0 would end all of
    // those.
    if (window)
        FN_MenuItemFree(FN_MenuUnregister(ctx, [&](const rtmen& item) { return item.owner == window; }));
}

// --- Finding -----------------------------------------------------------------------------------------------

FN_MENULIST FN_MenuItemFind(COB_THIS* ctx, const FN_MENUTEST& test) {
    FN_MENULIST found;
    for (const FN_MENUREF& item : all_items(ctx)) {
        if (test(*item))
            found.push_back(item);
    }
    return found;
}

FN_MENULIST FN_MenuItemsOfTree(COB_THIS* ctx, WsMenu menu_bar) {
    return FN_MenuItemFind(ctx, [&](const rtmen& item) { return item.menu_bar == menu_bar; });
}

FN_MENULIST FN_MenuItemsOfMenu(COB_THIS* ctx, WsMenu parent_menu) {
    return FN_MenuItemFind(ctx, [&](const rtmen& item) { return item.parent_menu == parent_menu; });
}

FN_MENULIST FN_MenuItemsOfInstance(COB_THIS* ctx, OB_OBJECT* object) {
    // A record whose object has been destroyed can hold null, and must not match a null argument.
    return FN_MenuItemFind(ctx, [&](const rtmen& item) { return object && item.menu_object == object; });
}

FN_MENUREF FN_MenuItemFindFirst(COB_THIS* ctx, const FN_MENUTEST& test) {
    for (const FN_MENUREF& item : all_items(ctx)) {
        if (test(*item))
            return item;
    }
    return nullptr;
}

FN_MENUREF FN_MenuItemFromId(COB_THIS* ctx, uint32_t command) {
    // This also keeps a command of 0 from finding a cascade or separator, as their id is 0.
    if (command < FN_FIRST_MENU_ID)
        return nullptr;
    return FN_MenuItemFindFirst(ctx, [&](const rtmen& item) { return item.id == command; });
}

FN_MENUREF FN_MenuItemFromPopup(COB_THIS* ctx, WsWindow window, WsMenu popup) {
    return FN_MenuItemFindFirst(
        ctx, [&](const rtmen& item) { return popup && item.popup == popup && item.owner == window; });
}

FN_MENUREF FN_MenuItemFromInstance(COB_THIS* ctx, OB_OBJECT* object) {
    return FN_MenuItemFindFirst(ctx, [&](const rtmen& item) { return object && item.menu_object == object; });
}

// Only the object's first record is asked. The result is 0 when the object stands in no live menu.
WsMenu FN_MenuBarOf(COB_THIS* ctx, OB_OBJECT* object) {
    const FN_MENUREF item = FN_MenuItemFromInstance(ctx, object);
    if (!item)
        return 0;
    return item->is_cascade() ? item->parent_menu : item->menu_bar;
}

// A menu that has closed has all flags set, that of a separator among them.
FN_MENUREF FN_MenuItemFromSelection(COB_THIS* ctx, WsWindow window, uintptr_t wparam, WsMenu menu) {
    const uint16_t flags = ws_high(wparam);
    if (flags & MF_SEPARATOR)
        return nullptr;
    // For a cascade the low word is its position in the menu, so its pop-up is looked up first;
    // for other items it is the id.
    return flags & MF_POPUP ? FN_MenuItemFromPopup(ctx, window, ws_submenu(menu, ws_low(wparam)))
                            : FN_MenuItemFromId(ctx, ws_low(wparam));
}

// --- Renderers ---------------------------------------------------------------------------------------------

FN_MENU_RENDERER FN_MenuNewRenderer(COB_THIS* ctx, WsMenu menu, FN_MENU_PLACE place,
                                    const FN_MENU_LOOK& look) {
    auto& renderers = menus_of(ctx).renderers;
    // Entries of dead renderers are swept out here, so the map doesn't grow as menus come and go.
    std::erase_if(renderers, [](const auto& entry) { return entry.second.expired(); });
    auto renderer = std::make_shared<KXContempMenuRenderer>(menu, place, look);
    renderers[menu] = renderer;
    return renderer;
}

FN_MENU_RENDERER FN_MenuRenderer(COB_THIS* ctx, WsMenu menu) {
    const FN_MENUS* menus = menus_if_any(ctx);
    // An entry can outlast its renderer, in which case lock gives null as for a classic menu.
    return menus && menus->renderers.contains(menu) ? menus->renderers.at(menu).lock() : nullptr;
}
