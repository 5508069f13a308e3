// Toolbars of development tools.
#include "api/kxpainters.h"
#include "host/resources/stock/fnstock.h"
#include "shr/text/shr_text.h"
#include "ws/ws_edges.h"
#include "ws/ws_menu.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

// --- The record --------------------------------------------------------------------------------------------

FN_TOOLBARREF FN_ToolBarInitForMenuPainter(WsWindow window) {
    // The record starts without a frame, so nothing can be parented to one until
    // FN_ToolBarSetFrame supplies it.
    FN_TOOLBARREF record = FN_ToolBarInit(nullptr, window, 0);
    record->frame = 0;
    record->notify = window;
    // The window holds the record's plain address and no reference to it, so whoever keeps the
    // returned reference must keep it for as long as the address is used through the window.
    ws_set_user_data(window, reinterpret_cast<uintptr_t>(record.get()));
    return record;
}

// Moves the group windows and the controls that lie directly in the frame to a new frame, then has
// the bar redrawn.
void FN_ToolBarSetFrame(fn_toolbar& record, WsWindow frame) {
    // The old frame is kept because the loop below recognises by it which controls have to move.
    const WsWindow before = std::exchange(record.frame, frame);
    // The loop runs over a copy of the list, so it stays valid even if a call inside it changes
    // record.groups. Other loops here copy for the same effect.
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups)) {
        ws_set_parent(group->window, frame);
        for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
            // A control whose parent is some other window keeps that parent.
            if (item->control && ws_parent(item->control) == before)
                ws_set_parent(item->control, frame);
        }
    }
    FN_ToolBarInvalidate(record);
}

// Brings one disabled bit and FN_TOOL_CHECKED in line with the menu item of that command.
// MF_GRAYED | MF_CHECKED sets both bits, flags of 0 clear both, and negative flags leave the state
// as it was.
static uint16_t with_menu_state(uint16_t state, WsMenu menu, uint16_t command, uint16_t disabled_bit) {
    const int32_t flags = ws_menu_item_flags(menu, ws_by_command(command));
    if (flags < 0)
        return state;
    state = FN_ToolStateWith(state, disabled_bit, flags & (MF_GRAYED | MF_DISABLED));
    return FN_ToolStateWith(state, FN_TOOL_CHECKED, flags & MF_CHECKED);
}

// Matches the visible items to the frame's menu. With reset, the hot item is forgotten and pressed
// buttons come up as well. Groups without a window are passed over by giving the loop an empty
// list.
void FN_ToolBarInitMenu(fn_toolbar& record, bool reset) {
    const WsMenu menu = ws_window_menu(record.frame);
    if (reset)
        FN_ToolBarForgetHotItem(record);
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups)) {
        for (const FN_TOOLITEMREF& item : group->window ? group->items : FN_TOOLITEMLIST{}) {
            if (!item->visible)
                continue;
            uint16_t state = reset ? item->state & ~FN_TOOL_DOWN : item->state;
            state = with_menu_state(state, menu, item->id, FN_TOOL_DISABLED);
            // A drop-down has two commands: its own id governs FN_TOOL_DISABLED, and dropdown_id
            // governs FN_TOOL_FACE_DISABLED. Both calls write FN_TOOL_CHECKED, so dropdown_id
            // decides it when the menu has that command.
            if (item->kind == FN_TOOLKIND::DropDown && item->dropdown_id)
                state = with_menu_state(state, menu, item->dropdown_id, FN_TOOL_FACE_DISABLED);
            // Unchanged items are not repainted, which spares the bar needless drawing each time.
            if (item->state != state)
                FN_ToolItemRepaint(record, *item, state);
        }
    }
}

// --- Groups ------------------------------------------------------------------------------------------------

WsWindow FN_ToolGroupFind(const fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    return group ? group->window : 0;
}

fn_toolgroupdef FN_ToolGroupInfo(const fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    return group ? fn_toolgroupdef{group->kind, group->slot, group->set_id, *group->place}
                 : fn_toolgroupdef{};
}

// The position lies in the record and is shared with FN_ToolItemHwndFirst and FN_ToolItemHwndNext,
// so the two walks must not be interleaved.
uint16_t FN_ToolGroupFirst(fn_toolbar& record) {
    record.cursor = 0;
    return FN_ToolGroupNext(record);
}

uint16_t FN_ToolGroupNext(fn_toolbar& record) {
    while (record.cursor < record.groups.size()) {
        // The cursor moves on before the test, so the next call resumes behind the group returned.
        // With ids 5, 6 (inactive) and 7 the walk gives 5, 7, then 0.
        if (const fn_toolgroup& group = *record.groups[record.cursor++]; group.active)
            return group.id;
    }
    return 0;
}

void FN_ToolGroupSetClass(fn_toolbar& record, uint16_t id, FN_TOOLSET kind) {
    if (const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id))
        group->kind = kind;
}

void FN_ToolGroupEnable(fn_toolbar& record, uint16_t id, bool enable) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    // A hidden group is left as it is, and the request is not remembered for when it is shown.
    if (!group || !group->place->visible)
        return;
    for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
        // The bit lasts only until FN_ToolBarInitMenu next sets it from the menu, for visible
        // items whose command the menu has.
        if (!item->is_separator())
            item->state = FN_ToolStateWith(item->state, FN_TOOL_DISABLED, !enable);
        ws_enable_window(item->control, enable);
    }
    ws_invalidate(group->window);
}

void FN_ToolGroupReset(fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    bool changed = false;
    for (const FN_TOOLITEMREF& item : group ? group->items : FN_TOOLITEMLIST{}) {
        if (item->state & FN_TOOL_DOWN) {
            FN_ToolItemRepaint(record, *item, item->state & ~FN_TOOL_DOWN);
            changed = true;
        }
    }
    // The notice goes out once, after all items are up, and not at all if none was down or the
    // group is unknown.
    if (changed)
        FN_ToolBarNotifyMenuClosed(record);
}

// --- Items -------------------------------------------------------------------------------------------------

// It waits outside the frame for the layout.
static void create_control(const fn_toolbar& record, fn_toolitem& item, const fn_toolitemdef& definition) {
    constexpr uint32_t OWNER_DRAWN_COMBO = 0x10;
    // The wish to be visible is kept in the item, while the window itself is made without
    // WS_VISIBLE. A control 80 wide spans x from -80 to 0.
    item.visible = definition.style & WS_VISIBLE;
    item.control = ws_create_window({.class_name = definition.class_name,
                                     .style = (definition.style & ~WS_VISIBLE) | WS_CHILD | WS_CLIPSIBLINGS,
                                     .ex_style = WS_EX_CLIENTEDGE | WS_EX_ON_FRAME,
                                     .rect = WsRect::at({-definition.size.width, 0}, definition.size),
                                     .parent = record.frame,
                                     .id = definition.id,
                                     .instance = ws_window_instance(record.frame)});
    // Measured on the finished window, since a combobox chooses its own height whatever size was
    // asked for. A height of 24 gives 12, and 10 for a combobox that isn't owner-drawn if the
    // border width is 1.
    item.control_y = ws_window_rect(item.control).height() / 2;
    if (shr_names_equal(definition.class_name, u"combobox") && !(definition.style & OWNER_DRAWN_COMBO))
        item.control_y -= 2 * WS_BORDER_WIDTH;
}

FN_TOOLITEMREF FN_ToolItemAddBitmap(fn_toolbar& record, uint16_t group_id, uint16_t id,
                                    const std::u16string& text, WsOwned bitmap) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, group_id);
    if (!group)
        return nullptr;
    const FN_TOOLITEMREF item = FN_ToolItemAppend(record, *group);
    item->id = id;
    item->text = text;
    // A separator keeps its id and text but gets no picture.
    if (item->is_separator())
        return item;
    if (bitmap)
        item->image = FN_ToolItemImageOf(bitmap);
    else
        FN_ToolItemLoadStockImage(*item, group->set_id, id);
    return item;
}

FN_TOOLITEMREF FN_ToolItemAddControl(fn_toolbar& record, uint16_t group_id, const fn_toolitemdef& definition,
                                     const std::u16string& text) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, group_id);
    if (!group)
        return nullptr;
    const FN_TOOLITEMREF item = FN_ToolItemAppend(record, *group);
    item->kind = definition.kind;
    item->id = definition.id;
    item->text = text;
    item->placed = true;
    // Only a control defined without a size counts as having its natural one.
    item->natural_size = item->is_control() && definition.size.empty();
    if (item->kind == FN_TOOLKIND::OwnControl) {
        create_control(record, *item, definition);
    } else if (item->kind == FN_TOOLKIND::GivenControl) {
        // The caller's window keeps its present parent here. FN_ToolBarSetFrame later moves it
        // only if that parent is the frame being replaced.
        item->control = definition.window;
        ws_set_ex_style(item->control, ws_ex_style(item->control) | WS_EX_ON_FRAME);
    } else if (item->kind == FN_TOOLKIND::DropDown) {
        item->dropdown_id = definition.dropdown_id;
        item->dropdown_info = definition.dropdown_info;
    }
    ws_send(item->control, WM_SETFONT, record.control_font);
    // A drop-down shows the picture of the command on its face, and its own id serves only when
    // dropdown_id is 0.
    FN_ToolItemLoadStockImage(*item, group->set_id, item->dropdown_id ? item->dropdown_id : item->id);
    return item;
}

void FN_ToolItemReplace(fn_toolbar& record, WsWindow set_id, uint16_t id, uint16_t new_id,
                        const std::u16string& text) {
    // A set_id of 0 means the groups of all sets. In each group the one item that FN_ToolItemFind
    // gives is changed.
    for (const FN_TOOLGROUPREF& group :
         set_id ? FN_ToolSetGroups(record, set_id) : FN_TOOLGROUPLIST(record.groups)) {
        if (const FN_TOOLITEMREF item = FN_ToolItemFind(*group, id)) {
            item->id = new_id;
            FN_ToolItemShowCommand(record, *group, *item, new_id, text);
        }
    }
}

bool FN_ToolItemDisabled(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    // One disabled occurrence in the set is enough; an id that no group has counts as not
    // disabled.
    return std::ranges::any_of(FN_ToolSetGroups(record, set_id), [&](const FN_TOOLGROUPREF& group) {
        const FN_TOOLITEMREF item = FN_ToolItemFind(*group, id);
        return item && FN_ToolItemIsDisabled(record, *item);
    });
}

WsWindow FN_ToolItemHwndFirst(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    record.cursor = 0;
    return FN_ToolItemHwndNext(record, set_id, id);
}

// The record remembers only the position, so the caller must pass the same set_id and id on every
// call. Items without a window of their own are skipped, and 0 ends the walk.
WsWindow FN_ToolItemHwndNext(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    while (record.cursor < record.groups.size()) {
        const fn_toolgroup& group = *record.groups[record.cursor++];
        if (const FN_TOOLITEMREF item = FN_ToolItemFind(group, id);
            group.set_id == set_id && item && item->control)
            return item->control;
    }
    return 0;
}

// --- Images ------------------------------------------------------------------------------------------------

WsOwned FN_ToolItemGetBitmap(const fn_toolbar& record, uint16_t stock_id, const std::u16string& text,
                             WsOwned bitmap) {
    constexpr uint16_t FIRST_DROP_DOWN_ID = 700, LAST_DROP_DOWN_ID = 819;
    fn_toolitem item;
    if (stock_id != FN_TOOL_SEPARATOR) {
        // An odd id asks for the pressed look of the even id below it: 701 draws item 700 with
        // FN_TOOL_DOWN.
        item.state = stock_id % 2 ? FN_TOOL_DOWN : 0;
        item.id = stock_id - stock_id % 2;
        item.text = text;
        if (bitmap)
            item.image = FN_ToolItemImageOf(bitmap);
        else
            FN_ToolItemLoadStockImage(item, 0, item.id);
    }
    item.placed = item.id >= FIRST_DROP_DOWN_ID && item.id <= LAST_DROP_DOWN_ID;
    item.kind = item.placed ? FN_TOOLKIND::DropDown : FN_TOOLKIND::Button;
    // The width is worked out from the item, so its text, image and kind have to be filled in
    // before this.
    item.rect = WsRect::of({FN_ToolItemWidth(record, item), record.metrics.face.height});
    const WsOffscreen face(item.rect.size());
    ws_fill_color(face.dc(), item.rect, ws_color(COLOR_BTNFACE));
    FN_ToolItemPaintClassic(record.metrics, record.label_font, item, face.dc());
    // The bitmap is made while the offscreen surface still exists, and passes to the caller.
    return WsOwned(ws_create_bitmap(face.surface()));
}

void FN_ToolItemDrawStock(const fn_toolbar& record, WsDc dc, WsPoint at, const std::u16string& name) {
    constexpr FN_TOOLMETRICS WITHOUT_LABELS;
    fn_toolitem item;
    item.rect = WsRect::at(at, WITHOUT_LABELS.face);
    item.image = FN_ToolItemLoadPicture(record.ctx, name, FN_STOCK_PICTURE_SIZE);
    // A name without a picture still draws something, namely the stock picture for this purpose.
    if (item.image.empty())
        item.image = FN_ToolItemLoadPicture(record.ctx, u"NotFound!", FN_STOCK_PICTURE_SIZE);
    ws_fill_color(dc, item.rect, ws_color(COLOR_BTNFACE));
    FN_ToolItemPaintClassic(WITHOUT_LABELS, 0, item, dc);
}

uint32_t FN_ToolItemListStock(WsWindow window, uint32_t message) {
    // The caller picks the message, and each name's address travels as its last parameter, as list
    // boxes and comboboxes expect when a string is added.
    for (const FN_STOCK_ROW& row : FN_ResGetBitmapTable())
        ws_send(window, message, 0, ws_address(row.name));
    return FN_ResGetBitmapTable().size() + 1;
}
