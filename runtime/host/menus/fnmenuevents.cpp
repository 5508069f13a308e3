// What windows do with the messages of their menus.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/menus/fnmenu.h"
#include "host/menus/fnmenubuild.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_text.h"

#include <ranges>

namespace {

bool fire(const FN_MENUREF& item, uint32_t slot) {
    if (!item || !item->enabled())
        return false;
    FN_TriggerEventByVtableId(item->context, item->menu_object.get(), slot);
    return true;
}

// Without an item it shows the application's default.
void FN_ShowMenuMicroHelp(const FN_MENUREF& item, WsWindow window) {
    FN_SetMicroHelp(window, item ? item->fields().text(fields::menu::microhelp) : u"");
}

bool on_select(COB_THIS* ctx, const WsMessage& message) {
    const FN_MENUREF item = FN_MenuItemFromSelection(ctx, message.window, message.wparam, message.lparam);
    FN_ShowMenuMicroHelp(item, message.window);
    return fire(item, slots::menu::on_selected);
}

// A toolbar's button has left its help text. At a sheet that ends before the script, which can show a text of
// its own.
bool on_command(COB_THIS* ctx, const WsMessage& message, bool at_frame) {
    if (!at_frame)
        FN_ShowMenuMicroHelp(nullptr, message.window);
    if (!fire(FN_MenuItemFromId(ctx, ws_low(message.wparam)), slots::menu::on_clicked))
        return false;
    if (at_frame)
        FN_ShowMenuMicroHelp(nullptr, message.window);
    return true;
}

bool on_opening(COB_THIS* ctx, const WsMessage& message) {
    const WsMenu popup = message.wparam;
    bool& in_menu_event = ctx->taskinfo->in_menu_event;
    const bool before = std::exchange(in_menu_event, true);
    const bool fired = fire(FN_MenuItemFromPopup(ctx, message.window, popup), slots::menu::on_clicked);
    in_menu_event = before;

    // The list of sheets gets the look of the menu to which the frame has added it.
    if (const FN_MENU_RENDERER renderer = FN_MenuRenderer(ctx, popup))
        renderer->MarkAll();
    return fired;
}

// The data of a drawn item is the handle of its menu.
FN_MENU_RENDERER renderer_of(WsWindow window, uintptr_t item_data) {
    return FN_MenuRenderer(FN_ActObjContext(window), item_data);
}

} // namespace

bool FN_WindowMenuMessage(const WsMessage& message) {
    const FN_CTLREF window = FN_ActObjFromHwnd(message.window);
    const FN_WNDINFO* info = window ? FN_WindowInfo(*window) : nullptr;
    if (!info)
        return false;
    if (ws_send(FN_ActiveSheet(message.window), message.number, message.wparam, message.lparam))
        return true;
    if (!window->alive())
        return false;
    switch (message.number) {
    case WM_MENUSELECT: return on_select(window->context, message);
    case WM_COMMAND: return on_command(window->context, message, info->is_frame());
    case WM_INITMENUPOPUP: return on_opening(window->context, message);
    default: return false;
    }
}

OB_OBJECT* FN_MenuItemForHelp(FN_CTLDATA& window, uint32_t id, WsMenu menu) {
    // No two items of a session have the same id, so the window needn't be asked first.
    const FN_MENUTEST tests[] = {[&](const rtmen& item) { return id && item.item_id() == id; },
                                 [&](const rtmen& item) {
                                     return menu && item.popup == menu;
                                 }};
    for (const FN_MENUTEST& test : tests) {
        if (const FN_MENUREF item = FN_MenuItemFindFirst(window.context, test))
            return item->menu_object.get();
    }
    return nullptr;
}

std::optional<uint32_t> FN_MenuFindMnemonic(WsMenu menu, char16_t character) {
    for (uint32_t position = 0; const WsMenuItem& item : ws_menu_items(menu)) {
        const char16_t mnemonic = item.type & MF_OWNERDRAW ? ws_mnemonic(item.text) : 0;
        if (mnemonic && shr_lower_unit(mnemonic) == shr_lower_unit(character))
            return position;
        position++;
    }
    return std::nullopt;
}

void FN_MenuApplyColors(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    if (!info || !info->menu)
        return;
    // The first item of each menu has the last word.
    const FN_MENULIST items = FN_MenuItemsOfTree(FN_ActObjContext(window), info->menu);
    for (const FN_MENUREF& item : items | std::views::reverse) {
        if (item->renderer && item->menu_object)
            item->renderer->SetColors(FN_FieldGetMenuLook(item->fields()).colors);
    }
    ws_draw_menu_bar(window);
}

bool FN_MenuMeasureItem(WsWindow window, WsMeasureItem& item) {
    const FN_MENU_RENDERER renderer = renderer_of(window, item.data);
    if (renderer)
        renderer->OnMeasureItem(item);
    return renderer != nullptr;
}

bool FN_MenuDrawItem(WsWindow window, const WsDrawItem& item) {
    const FN_MENU_RENDERER renderer = renderer_of(window, item.data);
    if (renderer)
        renderer->OnDrawItem(item);
    return renderer != nullptr;
}
