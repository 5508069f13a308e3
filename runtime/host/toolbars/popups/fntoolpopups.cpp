// How a bar opens a drop-down, and the small services that its window procedure needs.
#include "host/toolbars/popups/fntoolpopups.h"

#include "host/descriptors/fntask.h"
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/popups/fntoolgrids.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

// A grid opens towards the middle of the frame.
FN_DROPSIDE opening_side(FN_TOOLSIDE side) {
    switch (side) {
    case FN_TOOLSIDE::Left: return FN_DROPSIDE::Right;
    case FN_TOOLSIDE::Right: return FN_DROPSIDE::Left;
    case FN_TOOLSIDE::Bottom: return FN_DROPSIDE::Above;
    default: return FN_DROPSIDE::Below;
    }
}

// The item's rectangle is in the coordinates of its group's window, and the 0 stands for the
// screen.
WsRect on_screen(const fn_toolgroup& group, const fn_toolitem& item) {
    return ws_map_rect(group.window, 0, item.rect);
}

// The notice lies on the stack and goes by address, so it is good only while the send lasts. The
// receiver has to copy what it wants to keep.
void ask_for_drop_down(const fn_toolbar& record, const fn_toolgroup& group, const fn_toolitem& item) {
    const FN_TOOL_DROP_NOTIFY told = {{group.window, group.id, static_cast<int32_t>(FN_TOOLCODE::DropDown)},
                                      group.set_id,
                                      group.id,
                                      item.id,
                                      on_screen(group, item),
                                      group.side()};
    ws_send(record.notify, WM_NOTIFY, group.id, ws_address(&told));
}

// Only a cascade with a menu object has a number of columns. Any other item gives 0, which the
// grid takes as a single row.
int32_t columns_of(const fn_toolitem& item) {
    const bool is_cascade = item.source && item.source->is_cascade() && item.source->menu_object;
    return is_cascade ? item.source->fields().integer(fields::menucascade::columns) : 0;
}

bool has_tool(const fn_toolitem& item, uint32_t id) {
    // For a placed control the tool can be the control's own window or its first child, so both
    // are compared. Everything else goes by serial.
    if (item.is_control() && item.placed)
        return id == item.control || id == ws_first_child(item.control);
    return id == item.serial;
}

} // namespace

void FN_ToolItemDropDown(fn_toolbar& record, const FN_TOOLGROUPREF& group, const FN_TOOLITEMREF& item) {
    if (!record.ctx)
        return ask_for_drop_down(record, *group, *item);

    // The menu's script brings the choices up to date, and may take the item or its bar away.
    const WsMessage first = item->source && item->source->is_cascade()
                                ? FN_ToolBarOpeningMessage(record, *item->source)
                                : WsMessage{record.notify, WM_COMMAND, item->id};
    ws_send(first.window, first.number, first.wparam, first.lparam);
    // After the send the item has to be looked up again. If it has left this group, or the group
    // has lost its window, there is no place from which to drop.
    if (FN_ToolGroupOfItem(record, *item) != group || !group->window)
        return;

    // This is a list of its own, so erasing from it leaves the group as it is. What stays are the
    // visible items whose parent is this one. The block below only points into the list, which
    // therefore has to live until the window is created.
    FN_TOOLITEMLIST choices = group->items;
    std::erase_if(choices, [&](auto& each) { return !each->visible || each->parent != item.get(); });
    ButtonDDCreateInfo info = {
        {&record, group->set_id, item->id, on_screen(*group, *item), opening_side(group->side())},
        columns_of(*item),
        choices};
    ws_create_window({.class_name = FN_BUTTON_GRID_CLASS,
                      .parameter = &info,
                      .style = WS_CHILD | WS_VISIBLE,
                      .parent = record.frame,
                      .id = item->id});
}

void FN_ToolBarCloseDropDown(fn_toolbar& record) {
    if (record.dropdown == ws_focus())
        FN_ToolBarClosePopup(record);
}

// A record without a session always allows it; otherwise the application's field decides.
bool FN_ToolBarUserControl(const fn_toolbar& record) {
    return !record.ctx || FN_FIELDS{record.ctx, record.ctx->taskinfo->application}.flag(
                              fields::application::toolbarusercontrol);
}

void FN_ToolBarForward(const WsMessage& message) {
    if (const FN_TOOLBARREF record = FN_ToolBarOfBar(message.window))
        ws_send(record->notify, message.number, message.wparam, message.lparam);
}

void FN_ToolBarTipNotify(WsWindow bar, const WsNotify& notification) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    if (!record || notification.from != record->tooltip)
        return;
    // The end of a tip is told without looking for the item, which may be gone by then.
    if (notification.code == TTN_POP)
        return FN_ToolBarNotifyMenuClosed(*record);
    if (notification.code != TTN_SHOW)
        return;
    // One bar window can hold several groups. The first visible item that owns the tool ends the
    // search, and an unknown tool tells nothing.
    for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(*record, bar)) {
        for (const FN_TOOLITEMREF& item : group->items) {
            if (item->visible && has_tool(*item, notification.id))
                return FN_ToolItemNotifySelected(*record, *item);
        }
    }
}
