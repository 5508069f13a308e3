// The context menu of bars, by which the user shows, hides and moves toolbars. It is made for each opening.
#include "host/descriptors/fnctldata.h"
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/popups/fntoolpopups.h"
#include "numbers/fields.h"
#include "shr/text/shr_texts.h"
#include "ws/ws_position.h"

namespace {

// The first five are in the order of the sides. A toolbar's entry has its group's id.
enum Command : uint16_t {
    Separator,
    Left = 300,
    Top,
    Right,
    Bottom,
    Floating,
    Labels,
    Tips,
    Customize,
    NewBar
};

// What the frame hears of the entry under the mouse.
enum class Help : uint16_t { Closed, Toolbar, Side, Customize, Labels, NewBar, Tips };

constexpr struct {
    Command command;
    ShrText text = {};
    Help help = Help::Closed;
    bool for_tools = false; // Only a development tool's bars have it.
} ENTRIES[] = {
    {Separator},
    {Left, ShrText::BarLeft, Help::Side},
    {Top, ShrText::BarTop, Help::Side},
    {Right, ShrText::BarRight, Help::Side},
    {Bottom, ShrText::BarBottom, Help::Side},
    {Floating, ShrText::BarFloating, Help::Side},
    {.command = Separator, .for_tools = true},
    {Customize, ShrText::CustomizeBar, Help::Customize, true},
    {NewBar, ShrText::NewBar, Help::NewBar, true},
    {Separator},
    {Labels, ShrText::BarLabels, Help::Labels},
    {Tips, ShrText::BarTips, Help::Tips},
};

// The application may name the entries from `Left` to `Tips`, with commas between them.
void FN_ToolBarMenuTexts(const fn_toolbar& record, WsMenu menu) {
    const std::u16string all = FN_FieldGetAppString(record.ctx, fields::application::toolbarpopmenutext);
    size_t start = 0;
    for (uint32_t command = Left; command <= Tips && start < all.size(); command++) {
        const size_t end = std::min(all.find(u',', start), all.size());
        WsMenuItem item = *ws_menu_item(menu, ws_by_command(command));
        item.text = all.substr(start, end - start);
        ws_set_menu_item(menu, ws_by_command(command), item);
        start = end + 1;
    }
}

WsMenu build(const fn_toolbar& record, FN_TOOLSIDE side) {
    const WsMenu menu = ws_create_menu();
    bool can_customize = true;
    for (const FN_TOOLGROUPREF& group : FN_ToolBarActiveGroups(record)) {
        const fn_toolgroupinfo& place = *group->place;
        ws_append_menu_item(
            menu, {.id = group->id, .text = place.caption, .state = place.visible ? MF_CHECKED : 0});
        can_customize &= !place.user_data;
    }
    for (const auto& entry : ENTRIES) {
        if (!entry.for_tools || record.has(FN_TOOLBAR_OF_TOOLS))
            ws_append_menu_item(menu, {.id = entry.command,
                                       .text = shr_text(entry.text),
                                       .type = entry.command == Separator ? MF_SEPARATOR : MF_STRING});
    }
    if (record.ctx)
        FN_ToolBarMenuTexts(record, menu);
    ws_check_menu_item(menu, ws_by_command(Left + static_cast<uint32_t>(side)), true);
    ws_check_menu_item(menu, ws_by_command(Labels), FN_ToolBarTextMode(record));
    ws_check_menu_item(menu, ws_by_command(Tips), FN_ToolBarTipsMode(record));
    ws_enable_menu_item(menu, ws_by_command(Customize), can_customize);
    ws_enable_menu_item(menu, ws_by_command(NewBar), can_customize);
    return menu;
}

// The menu is contemporary if the frame's first one is, the system menu of a maximised sheet aside.
FN_MENU_RENDERER give_look(const fn_toolbar& record, WsMenu menu) {
    constexpr int32_t POINTS = 8;
    const WsMenu bar = ws_window_menu(record.frame);
    const std::optional<WsMenuItem> first = ws_menu_item(ws_submenu(bar, 0), ws_by_position(0));
    const WsMenu model = ws_submenu(bar, first && first->id == SC_RESTORE ? 1 : 0);
    const FN_MENU_RENDERER of_frame = record.ctx && model ? FN_MenuRenderer(record.ctx, model) : nullptr;
    if (!of_frame)
        return nullptr;
    const FN_MENU_RENDERER renderer = FN_MenuNewRenderer(
        record.ctx, menu, FN_MENU_PLACE::Popup,
        {.face = u"Tahoma", .points = POINTS, .colors = of_frame->Look().colors, .shows_bitmaps = true});
    renderer->MarkAll();
    return renderer;
}

} // namespace

void FN_ToolBarContextMenu(fn_toolbar& record, const WsMessage& press, uint16_t id) {
    if (!FN_ToolBarUserControl(record) || record.has(FN_TOOLBAR_PAINTER))
        return;
    FN_ToolBarCloseDropDown(record);
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group || group->window != press.window)
        return;

    const WsMenu menu = build(record, group->side());
    const FN_MENU_RENDERER renderer = give_look(record, menu);
    record.current_group = id;
    ws_track_popup_menu(menu, press.window, ws_client_to_screen(press.window, ws_unpack_point(press.lparam)),
                        TPM_RIGHTBUTTON);
    ws_destroy_menu(menu);

    // The menu has taken the button's release, for which the tips wait.
    const WsMessage release = {press.window, WM_RBUTTONUP, press.wparam, press.lparam};
    ws_send(record.tooltip, TTM_RELAYEVENT, 0, ws_address(&release));
}

void FN_ToolBarMenuCommand(WsWindow bar, uint16_t command) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    if (!record)
        return;
    if (command >= Left && command <= Floating)
        return FN_ToolGroupMove(*record, record->current_group, static_cast<FN_TOOLSIDE>(command - Left));
    switch (command) {
    case Labels: return FN_ToolBarShowText(*record, !FN_ToolBarTextMode(*record));
    case Tips: return FN_ToolBarShowTips(*record, !FN_ToolBarTipsMode(*record));
    case Customize: return FN_ToolBarNotify(*record, FN_TOOLCODE::Customize, record->current_group, bar);
    case NewBar: return FN_ToolBarNotify(*record, FN_TOOLCODE::NewBar, 0, bar);
    }
    if (const FN_TOOLGROUPREF group = FN_ToolGroupLookup(*record, command))
        FN_ToolGroupToggle(*record, group, {.resize = true, .change = true});
}

void FN_ToolBarMenuSelect(WsWindow bar, uint16_t highlighted) {
    const auto entry = std::ranges::find_if(ENTRIES, [=](auto& each) { return each.command == highlighted; });
    const Help help = entry == std::end(ENTRIES) ? Help::Toolbar : entry->help;
    if (const FN_TOOLBARREF record = FN_ToolBarOfBar(bar))
        FN_ToolBarNotify(*record, FN_TOOLCODE::MenuHelp, static_cast<uint16_t>(help), bar);
}
