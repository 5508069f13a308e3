#include "ws/mdi/ws_mdi_menus.h"

#include "shr/text/shr_text.h"
#include "ws/frame/ws_frame_state.h"
#include "ws/frame/ws_system_command.h"
#include "ws/menus/ws_menu_table.h"

namespace {

constexpr size_t LAST_MNEMONIC = 9;

std::u16string entry_text(size_t number, std::u16string_view title) {
    std::u16string text =
        (number <= LAST_MNEMONIC ? u"&" : u"") + shr_from_utf8(std::to_string(number)) + u" ";
    for (const char16_t unit : title) // Behind a tab would stand a shortcut's label.
        text.append(unit == u'&' ? 2 : 1, unit == u'\t' ? u' ' : unit);
    return text;
}

// Removes the last item that fits, and gives the position that it had.
std::optional<uint32_t> remove_last(WsMenu menu, const std::function<bool(const WsMenuItem&)>& fits) {
    const std::vector<WsMenuItem> items = ws_menu_items(menu);
    for (uint32_t position = items.size(); position-- > 0;) {
        if (fits(items[position]) && ws_remove_menu_item(menu, ws_by_position(position)))
            return position;
    }
    return std::nullopt;
}

} // namespace

// The application may have added items of its own behind the list.
void WsSheetList::take_out() {
    std::optional<uint32_t> first;
    for (; !ids.empty(); ids.pop_back())
        first =
            remove_last(menu, [&](const WsMenuItem& item) { return item.id == ids.back() && !item.submenu; });
    if (!has_separator || !first)
        return;
    const WsMenuKey before = ws_by_position(*first - 1);
    if (const auto item = ws_menu_item(menu, before); item && item->type & MF_SEPARATOR)
        ws_remove_menu_item(menu, before);
}

void WsSheetList::show(WsMenu window_menu, std::span<const WsWindow> sheets, WsWindow active) {
    take_out();
    menu = window_menu;
    has_separator = !sheets.empty() && ws_menu_count(menu) > 0;
    if (has_separator)
        ws_append_menu_item(menu, {.type = MF_SEPARATOR});
    for (const WsWindow sheet : sheets) {
        ids.push_back(ws_window_id(sheet));
        ws_append_menu_item(
            menu, {.id = ids.back(),
                   .text = entry_text(ids.size(), ws_stored_text(sheet)),
                   .state = (sheet == active ? MF_CHECKED : 0) | (ws_is_enabled(sheet) ? 0 : MF_GRAYED)});
    }
}

void WsSheetButtons::take_out() const {
    while (remove_last(bar, ws_is_sheet_item)) {
    }
}

void WsSheetButtons::put_in() const {
    const WsMenu system_menu = ws_system_menu(sheet);
    if (!system_menu)
        return;
    ws_insert_menu_item(bar, ws_by_position(0), {.id = SC_KEYMENU, .submenu = system_menu});
    for (const uint32_t command : {SC_MINIMIZE, SC_RESTORE, SC_CLOSE})
        ws_append_menu_item(bar, {.id = command,
                                  .type = MF_RIGHTJUSTIFY,
                                  .state = ws_allows_command(sheet, command) ? 0 : MF_GRAYED});
}

void WsSheetButtons::show(WsWindow frame, WsWindow maximized_sheet) {
    const WsMenu wanted_bar = maximized_sheet ? ws_window_menu(frame) : 0;
    if (wanted_bar == bar && maximized_sheet == sheet)
        return;
    take_out();
    bar = wanted_bar;
    sheet = maximized_sheet;
    put_in();
    ws_change_frame(frame, [&](WsFrameState& state) { state.maximized_sheet = sheet; });
    ws_draw_menu_bar(frame);
}
