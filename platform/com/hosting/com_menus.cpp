// The menus of embedded objects.
#include "com/com_in_place.h"
#include "numbers/texts.h"

namespace {

constexpr char16_t ROUTE_PROPERTY[] = u"ComMenuRoute";

// It stays with its frame to the end, since others may have replaced the procedure after it.
struct Route {
    WsWindowProc previous;
    WsWindow object = 0;
    std::vector<WsMenu> popups = {};
    bool has_choice = false; // The last item that was reached is the object's.
};

Route* route_of(WsWindow frame) {
    return reinterpret_cast<Route*>(ws_property(frame, ROUTE_PROPERTY));
}

bool contains(WsMenu menu, WsMenu wanted) {
    return menu == wanted || std::ranges::any_of(ws_menu_items(menu), [=](const WsMenuItem& item) {
               return item.submenu && contains(item.submenu, wanted);
           });
}

bool is_for_object(Route& route, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto owns = [&](WsMenu menu) {
        return std::ranges::any_of(route.popups, [=](WsMenu popup) { return contains(popup, menu); });
    };
    switch (number) {
    case WM_INITMENUPOPUP: return route.has_choice = owns(wparam);
    case WM_MENUSELECT: return lparam && (route.has_choice = owns(lparam));
    case WM_COMMAND: return !lparam && !ws_high(wparam) && std::exchange(route.has_choice, false);
    default: return false;
    }
}

intptr_t frame_procedure(WsWindow frame, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    Route* route = route_of(frame);
    if (!route)
        return ws_default_proc(frame, number, wparam, lparam);
    if (is_for_object(*route, number, wparam, lparam))
        return ws_send(route->object, number, wparam, lparam);
    const WsWindowProc previous = route->previous;
    if (number == WM_NCDESTROY)
        delete reinterpret_cast<Route*>(ws_remove_property(frame, ROUTE_PROPERTY));
    return previous(frame, number, wparam, lparam);
}

} // namespace

void com_route_menus(WsWindow frame, WsMenu shared, const ComMenuWidths* widths, WsWindow object) {
    if (widths && ws_is_window(frame) && !route_of(frame))
        ws_set_property(frame, ROUTE_PROPERTY,
                        reinterpret_cast<uintptr_t>(new Route{ws_set_window_proc(frame, frame_procedure)}));
    Route* route = route_of(frame);
    if (!route)
        return;
    *route = {route->previous, object};
    std::vector<WsMenuItem> items = ws_menu_items(shared);
    std::erase_if(items, [](const WsMenuItem& item) { return item.text.empty(); }); // of a maximised sheet
    size_t position = 0;
    for (size_t group = 0; widths && group < widths->size(); ++group) {
        for (uint32_t count = (*widths)[group]; count && position < items.size(); --count, ++position) {
            if (group % 2 && items[position].submenu)
                route->popups.push_back(items[position].submenu);
        }
    }
}

void com_add_verb_menu(const Counted<IOleObject>& object, WsMenu menu, uint32_t position,
                       uint32_t first_command, uint32_t last_command) {
    std::vector<ComVerb> verbs;
    com_invoke(object, &IOleObject::EnumVerbs, &verbs);
    std::erase_if(verbs, [=](const ComVerb& verb) {
        return verb.number < 0 || (last_command && first_command + verb.number > last_command);
    });
    WsMenuItem item = {.id = first_command, .text = kx_message(texts::ole_verb_menu)};
    if (const auto type = com_user_type(object, USERCLASSTYPE_SHORT))
        item.text = *type + u' ' + item.text;
    if (verbs.empty()) {
        item.state = MF_GRAYED;
    } else if (verbs.size() == 1) {
        item = {first_command + verbs[0].number, verbs[0].name + u' ' + item.text};
    } else {
        item.submenu = ws_create_menu();
        for (const ComVerb& verb : verbs)
            ws_append_menu_item(item.submenu, {first_command + verb.number, verb.name});
    }
    ws_delete_menu_item(menu, ws_by_position(position));
    ws_insert_menu_item(menu, ws_by_position(position), item);
}
