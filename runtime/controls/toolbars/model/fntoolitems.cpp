// The items of toolbars: adding, finding, changing and releasing them.
#include "controls/menus/fnmenuitem.h"
#include "controls/toolbars/fntool.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"
#include "ws/ws_edges.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

// The faces of these drop-downs can be disabled apart from their arrows.
constexpr uint16_t FIRST_SPLIT_ID = 720;
constexpr uint16_t LAST_SPLIT_ID = 799;

constexpr uint32_t OWNER_DRAWN_COMBO = 0x10;

struct Found {
    FN_TOOLGROUPREF group;
    FN_TOOLITEMREF item;
};

// Each group has at most one.
std::vector<Found> find_items(const FN_TOOLGROUPLIST& groups, uint16_t id) {
    std::vector<Found> found;
    for (const FN_TOOLGROUPREF& group : groups) {
        if (FN_TOOLITEMREF item = FN_ToolItemFind(*group, id))
            found.push_back({group, std::move(item)});
    }
    return found;
}

std::vector<Found> find_items(const fn_toolbar& record, WsWindow set_id, uint16_t id) {
    return find_items(FN_ToolSetGroups(record, set_id), id);
}

void show_anew(fn_toolbar& record, const fn_toolgroup& group, fn_toolitem& item) {
    FN_ToolItemRepaint(record, item, item.state);
    FN_ToolBarAddTools(record, group.window);
}

void stand_for(fn_toolbar& record, const Found& found, uint16_t command, const std::u16string& text) {
    found.item->text = text;
    found.item->down_image = {};
    FN_ToolItemLoadStockImage(*found.item, found.group->set_id, command);
    show_anew(record, *found.group, *found.item);
}

void change_state(fn_toolbar& record, fn_toolitem& item, uint16_t state) {
    if (item.state != state)
        FN_ToolItemRepaint(record, item, state);
}

// It waits outside the frame for the layout.
void create_control(const fn_toolbar& record, fn_toolitem& item, const fn_toolitemdef& definition) {
    item.visible = definition.style & WS_VISIBLE;
    item.control = ws_create_window({.class_name = definition.class_name,
                                     .style = (definition.style & ~WS_VISIBLE) | WS_CHILD | WS_CLIPSIBLINGS,
                                     .ex_style = WS_EX_CLIENTEDGE | WS_EX_ON_FRAME,
                                     .rect = WsRect::at({-definition.size.width, 0}, definition.size),
                                     .parent = record.frame,
                                     .id = definition.id,
                                     .instance = ws_window_instance(record.frame)});
    item.control_y = ws_window_rect(item.control).height() / 2;
    if (shr_names_equal(definition.class_name, u"combobox") && !(definition.style & OWNER_DRAWN_COMBO))
        item.control_y -= 2 * WS_BORDER_WIDTH;
}

uint16_t with_menu_state(uint16_t state, WsMenu menu, uint16_t command, uint16_t disabled_bit) {
    const int32_t flags = ws_menu_item_flags(menu, ws_by_command(command));
    if (flags < 0)
        return state;
    state = FN_ToolStateWith(state, disabled_bit, flags & (MF_GRAYED | MF_DISABLED));
    return FN_ToolStateWith(state, FN_TOOL_CHECKED, flags & MF_CHECKED);
}

FN_MENUREF cascade_above(const rtmen& item) {
    return FN_MenuItemFindFirst(
        item.context, [&](const rtmen& other) { return other.popup && other.popup == item.parent_menu; });
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

FN_TOOLITEMREF FN_ToolItemAppend(fn_toolbar& record, fn_toolgroup& group) {
    const FN_TOOLITEMREF item = group.items.emplace_back(std::make_shared<fn_toolitem>());
    item->serial = ++record.last_serial;
    FN_ToolGroupChanged(group);
    return item;
}

FN_TOOLITEMREF FN_ToolItemAddBitmap(fn_toolbar& record, uint16_t group_id, uint16_t id,
                                    const std::u16string& text, WsOwned bitmap) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, group_id);
    if (!group)
        return nullptr;
    const FN_TOOLITEMREF item = FN_ToolItemAppend(record, *group);
    item->id = id;
    item->text = text;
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
    item->natural_size = item->is_control() && definition.size.empty();
    if (item->kind == FN_TOOLKIND::OwnControl) {
        create_control(record, *item, definition);
    } else if (item->kind == FN_TOOLKIND::GivenControl) {
        item->control = definition.window;
        ws_set_ex_style(item->control, ws_ex_style(item->control) | WS_EX_ON_FRAME);
    } else if (item->kind == FN_TOOLKIND::DropDown) {
        item->dropdown_id = definition.dropdown_id;
        item->dropdown_info = definition.dropdown_info;
    }
    ws_send(item->control, WM_SETFONT, record.control_font);
    FN_ToolItemLoadStockImage(*item, group->set_id, item->dropdown_id ? item->dropdown_id : item->id);
    return item;
}

void FN_ToolItemRelease(fn_toolbar& record, fn_toolgroup& group, FN_TOOLITEMREF item) {
    std::erase(group.items, item);
    for (const FN_TOOLITEMREF& other : group.items) {
        if (other->parent == item.get())
            other->parent = nullptr;
        if (other->current == item.get()) {
            other->current = nullptr;
            other->dropdown_id = 0;
        }
    }
    item->parent = item->current = nullptr;
    item->source = nullptr;
    if (record.hot_item == item)
        record.hot_item = nullptr;
    if (const WsWindow control = std::exchange(item->control, 0); item->kind == FN_TOOLKIND::OwnControl)
        ws_destroy_window(control);
    ws_destroy_window(std::exchange(record.dropdown, 0));
}

bool FN_ToolItemComp(const fn_toolitem& first, const fn_toolitem& second) {
    return std::tie(first.order, first.id) < std::tie(second.order, second.id);
}

void FN_ToolbarSortItems(fn_toolbar& record, fn_toolgroup& group, bool remove_spacers) {
    FN_TOOLITEMLIST items = std::exchange(group.items, {});
    if (remove_spacers)
        std::erase_if(items, [](auto& item) { return item->is_separator() && !item->menu; });
    if (std::ranges::any_of(items, [](auto& item) { return item->visible && item->order; }))
        std::ranges::stable_sort(
            items, FN_ToolItemComp, [](auto& item) -> auto& { return *item; });
    for (const FN_TOOLITEMREF& item : items) {
        for (int32_t left = item->is_on_bar() ? item->space : 0; left; left--)
            FN_ToolItemAppend(record, group)->id = FN_TOOL_SEPARATOR;
        group.items.push_back(item);
    }
    FN_ToolGroupChanged(group);
}

// --- Finding -----------------------------------------------------------------------------------------------

FN_TOOLITEMREF FN_ToolItemFind(const fn_toolgroup& group, uint16_t id) {
    const auto found = std::ranges::find(group.items, id, &fn_toolitem::id);
    return found == group.items.end() ? nullptr : *found;
}

FN_TOOLITEMREF FN_ToolItemHitTest(const fn_toolgroup& group, WsPoint point) {
    const auto found = std::ranges::find_if(group.items, [&](auto& item) {
        return item->is_on_bar() && !item->is_separator() && item->rect.contains(point);
    });
    return found == group.items.end() ? nullptr : *found;
}

bool FN_ToolItemArrowHitTest(const fn_toolbar& record, const fn_toolitem& item, WsPoint point) {
    WsRect arrow = item.rect;
    arrow.left += item.placed ? record.metrics.face.width : 0;
    return item.has_arrow() && arrow.contains(point);
}

int32_t FN_ToolItemWidth(const fn_toolbar& record, const fn_toolitem& item) {
    if (item.is_control())
        return ws_window_rect(item.control).width();
    if (item.is_separator())
        return record.metrics.separator;
    return record.metrics.face.width + (item.has_arrow() ? FN_TOOLMETRICS::ARROW_WIDTH : 0);
}

std::u16string FN_ToolItemTextPart(std::u16string_view text, FN_TOOLTEXT part) {
    const size_t comma = text.find(u',');
    if (comma == text.npos)
        return std::u16string(text);
    return std::u16string(part == FN_TOOLTEXT::Label ? text.substr(0, comma) : text.substr(comma + 1));
}

std::optional<uint16_t> FN_ToolItemGetState(const fn_toolbar& record, WsWindow set_id, uint16_t id) {
    const std::vector<Found> found = find_items(record, set_id, id);
    return found.empty() ? std::nullopt : std::optional(found.front().item->state);
}

std::optional<FN_COLOR> FN_ToolItemGetColor(const fn_toolbar& record, WsWindow set_id, uint16_t id) {
    const std::vector<Found> found = find_items(record, set_id, id);
    return found.empty() ? std::nullopt : std::optional(found.front().item->color);
}

WsWindow FN_ToolItemHwndFirst(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    record.cursor = 0;
    return FN_ToolItemHwndNext(record, set_id, id);
}

WsWindow FN_ToolItemHwndNext(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    while (record.cursor < record.groups.size()) {
        const fn_toolgroup& group = *record.groups[record.cursor++];
        if (const FN_TOOLITEMREF item = FN_ToolItemFind(group, id);
            group.set_id == set_id && item && item->control)
            return item->control;
    }
    return 0;
}

bool FN_ToolItemIsDisabled(fn_toolbar& record, const fn_toolitem& item) {
    if (const FN_MENUREF nearest = item.source ? cascade_above(*item.source) : nullptr) {
        FN_MENUREF outermost = nearest;
        while (FN_MENUREF above = cascade_above(*outermost))
            outermost = std::move(above);
        if (outermost != nearest)
            ws_dispatch(FN_ToolBarOpeningMessage(record, *outermost));
        if (nearest->alive())
            ws_dispatch(FN_ToolBarOpeningMessage(record, *nearest));
    }
    return item.state & FN_TOOL_DISABLED;
}

bool FN_ToolItemDisabled(fn_toolbar& record, WsWindow set_id, uint16_t id) {
    return std::ranges::any_of(find_items(record, set_id, id), [&](const Found& found) {
        return FN_ToolItemIsDisabled(record, *found.item);
    });
}

// --- Changes -----------------------------------------------------------------------------------------------

void FN_ToolItemReplace(fn_toolbar& record, WsWindow set_id, uint16_t id, uint16_t new_id,
                        const std::u16string& text) {
    for (const Found& found : set_id ? find_items(record, set_id, id) : find_items(record.groups, id)) {
        found.item->id = new_id;
        stand_for(record, found, new_id, text);
    }
}

void FN_ToolItemSetCurrent(fn_toolbar& record, fn_toolitem& dropdown, fn_toolitem* choice) {
    dropdown.current = choice;
    dropdown.dropdown_id = choice ? choice->id : 0;
    if (choice && choice->source && dropdown.source && dropdown.source->menu_object)
        ob_set_obinst_field(dropdown.source->context, dropdown.source->menu_object.get(),
                            fields::menucascade::currentitem, choice->source->menu_object.get());
    if (const FN_TOOLGROUPREF group = FN_ToolGroupOfItem(record, dropdown))
        show_anew(record, *group, dropdown);
}

void FN_ToolItemSetItem(fn_toolbar& record, WsWindow set_id, uint16_t id, uint16_t new_id,
                        const std::optional<std::u16string>& text) {
    for (const Found& found : find_items(record, set_id, id)) {
        if (text) {
            found.item->dropdown_id = new_id;
            stand_for(record, found, new_id, *text);
            continue;
        }
        // Cascades can share an id, so the choice tells which one is meant.
        const FN_TOOLITEMREF choice = FN_ToolItemFind(*found.group, new_id);
        const FN_TOOLITEMREF dropdown =
            choice && choice->parent ? choice->parent->shared_from_this() : found.item;
        if (!choice && dropdown->source)
            continue;
        FN_ToolItemSetCurrent(record, *dropdown, choice.get());
        dropdown->dropdown_id = new_id;
    }
}

std::optional<uint16_t> FN_ToolItemSetState(fn_toolbar& record, WsWindow set_id, uint16_t id,
                                            uint16_t state) {
    std::optional<uint16_t> before;
    bool released_any = false;
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, set_id)) {
        for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
            if (item->id == id || (id && item->dropdown_id == id)) {
                before = item->state;
                if (item->dropdown_id == id && item->id >= FIRST_SPLIT_ID && item->id <= LAST_SPLIT_ID &&
                    state & (FN_TOOL_DISABLED | FN_TOOL_FACE_DISABLED)) {
                    state = FN_TOOL_FACE_DISABLED;
                    before = 0;
                }
                change_state(record, *item, state);
            } else if (state & item->state & FN_TOOL_DOWN && group->state & FN_TOOLGROUP_EXCLUSIVE) {
                change_state(record, *item, item->state & ~FN_TOOL_DOWN);
                released_any = true;
            }
        }
    }
    if (released_any)
        FN_ToolBarNotifyMenuClosed(record);
    return before;
}

void FN_ToolItemSetColor(fn_toolbar& record, WsWindow set_id, uint16_t id, FN_COLOR color) {
    for (const auto& [group, item] : find_items(record, set_id, id)) {
        item->color = color;
        FN_ToolItemDrawColor(*item);
        FN_ToolItemRepaint(record, *item, item->state);
    }
}

void FN_ToolGroupEnableItems(fn_toolgroup& group, bool enable) {
    for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group.items)) {
        if (!item->is_separator())
            item->state = FN_ToolStateWith(item->state, FN_TOOL_DISABLED, !enable);
        ws_enable_window(item->control, enable);
    }
}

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
            if (item->kind == FN_TOOLKIND::DropDown && item->dropdown_id)
                state = with_menu_state(state, menu, item->dropdown_id, FN_TOOL_FACE_DISABLED);
            change_state(record, *item, state);
        }
    }
}
