// The items of toolbars: adding, finding, changing and releasing them.
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/fntool.h"
#include "numbers/fields.h"
#include "ws/ws_position.h"

namespace {

// The faces of these drop-downs can be disabled apart from their arrows.
constexpr uint16_t FIRST_SPLIT_ID = 720;
// Both ends belong to the range, so 720 and 799 still count as split drop-downs in
// FN_ToolItemSetState and 800 doesn't.
constexpr uint16_t LAST_SPLIT_ID = 799;

// Both references are shared, so a caller can go on using the group and the item while its changes
// alter the lists they came from.
struct Found {
    FN_TOOLGROUPREF group;
    FN_TOOLITEMREF item;
};

// Each group has at most one.
std::vector<Found> find_items(const fn_toolbar& record, WsWindow set_id, uint16_t id) {
    std::vector<Found> found;
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, set_id)) {
        if (FN_TOOLITEMREF item = FN_ToolItemFind(*group, id))
            found.push_back({group, std::move(item)});
    }
    return found;
}

// The state is handed over unchanged, because the look is new and not the state; change_state
// would skip such a repaint. Tips hold the item's text, so those of the whole bar are registered
// again.
void show_anew(fn_toolbar& record, const fn_toolgroup& group, fn_toolitem& item) {
    FN_ToolItemRepaint(record, item, item.state);
    FN_ToolBarAddTools(record, group.window);
}

void change_state(fn_toolbar& record, fn_toolitem& item, uint16_t state) {
    if (item.state != state)
        FN_ToolItemRepaint(record, item, state);
}

// The popup must be non-null, otherwise an item without a parent menu would match any other that
// has no popup.
FN_MENUREF cascade_above(const rtmen& item) {
    return FN_MenuItemFindFirst(
        item.context, [&](const rtmen& other) { return other.popup && other.popup == item.parent_menu; });
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

FN_TOOLITEMREF FN_ToolItemAppend(fn_toolbar& record, fn_toolgroup& group) {
    const FN_TOOLITEMREF item = group.items.emplace_back(std::make_shared<fn_toolitem>());
    // The serial serves as the tip id in FN_ToolBarAddTools, which passes over 0. Counting before
    // the assignment keeps the first one above it.
    item->serial = ++record.last_serial;
    FN_ToolGroupChanged(group);
    return item;
}

// The item comes by value, so it outlives its removal from the list even if the group held the
// last other reference. The links between items are plain pointers, so each one that leads to it
// has to be cleared here.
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
    // The field is emptied in every case, but only a control of the toolbar's own making is
    // destroyed. A given one belongs to someone else and lives on.
    if (const WsWindow control = std::exchange(item->control, 0); item->kind == FN_TOOLKIND::OwnControl)
        ws_destroy_window(control);
    // The handle is cleared before the window goes, so whatever runs during the destruction finds
    // no drop-down recorded.
    ws_destroy_window(std::exchange(record.dropdown, 0));
}

bool FN_ToolItemComp(const fn_toolitem& first, const fn_toolitem& second) {
    return std::tie(first.order, first.id) < std::tie(second.order, second.id);
}

// The list is taken out of the group and built again, with each item's spacers appended just
// before it: a space of 2 gives two separators and then the item. The space stays with the item,
// so a second call adds them once more unless remove_spacers drops the earlier ones. Separators
// that have a menu survive that.
void FN_ToolbarSortItems(fn_toolbar& record, fn_toolgroup& group, bool remove_spacers) {
    FN_TOOLITEMLIST items = std::exchange(group.items, {});
    if (remove_spacers)
        std::erase_if(items, [](auto& item) { return item->is_separator() && !item->menu; });
    // If no visible item has an order, the items keep the sequence in which they were added, and
    // ids alone don't rearrange them. Equal items keep their sequence too, since the sort is
    // stable.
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

// A placed item has its face first and the arrow in what is left of the rectangle. One that isn't
// placed, as in a vertical bar, counts as arrow all over.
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

// The first comma divides the text: "Open,Open a file, or several" has the label "Open" and the
// tip "Open a file, or several". Text without a comma serves as both.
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

// The menus above the item hear that they are opening before the state is read, so that their
// handlers can still change it. Only the outermost and the nearest cascade are told, in that
// order, and just once if they are the same. Reading the state first would give an outdated
// answer.
bool FN_ToolItemIsDisabled(fn_toolbar& record, const fn_toolitem& item) {
    if (const FN_MENUREF nearest = item.source ? cascade_above(*item.source) : nullptr) {
        FN_MENUREF outermost = nearest;
        while (FN_MENUREF above = cascade_above(*outermost))
            outermost = std::move(above);
        if (outermost != nearest)
            ws_dispatch(FN_ToolBarOpeningMessage(record, *outermost));
        // The handler of the first message may have removed this cascade. The reference keeps the
        // object itself, so it can still be asked.
        if (nearest->alive())
            ws_dispatch(FN_ToolBarOpeningMessage(record, *nearest));
    }
    return item.state & FN_TOOL_DISABLED;
}

// --- Changes -----------------------------------------------------------------------------------------------

void FN_ToolItemShowCommand(fn_toolbar& record, const fn_toolgroup& group, fn_toolitem& item,
                            uint16_t command, const std::u16string& text) {
    item.text = text;
    item.down_image = {};
    FN_ToolItemLoadStockImage(item, group.set_id, command);
    show_anew(record, group, item);
}

// A null choice clears the selection and sets dropdown_id to 0. The pointer doesn't own the
// choice; FN_ToolItemRelease clears it when the choice goes. If both have a menu object, the
// cascade's current item follows too.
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
            FN_ToolItemShowCommand(record, *found.group, *found.item, new_id, *text);
            continue;
        }
        // Cascades can share an id, so the choice tells which one is meant.
        const FN_TOOLITEMREF choice = FN_ToolItemFind(*found.group, new_id);
        const FN_TOOLITEMREF dropdown =
            choice && choice->parent ? choice->parent->shared_from_this() : found.item;
        // A drop-down that comes from a menu keeps its choice when the new id isn't among the
        // group's items. One without a source accepts the id below, with no current item.
        if (!choice && dropdown->source)
            continue;
        FN_ToolItemSetCurrent(record, *dropdown, choice.get());
        // This has to follow the call, which sets the id to 0 when there is no choice.
        dropdown->dropdown_id = new_id;
    }
}

std::optional<uint16_t> FN_ToolItemSetState(fn_toolbar& record, WsWindow set_id, uint16_t id,
                                            uint16_t state) {
    std::optional<uint16_t> before;
    bool released_any = false;
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, set_id)) {
        // The loop runs over a copy, so a repaint that leads to changes in the group's list can't
        // upset it.
        for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
            // A drop-down without a choice has a dropdown_id of 0, so without the test of id a
            // search for 0 would match all of those.
            if (item->id == id || (id && item->dropdown_id == id)) {
                before = item->state;
                if (item->dropdown_id == id && item->id >= FIRST_SPLIT_ID && item->id <= LAST_SPLIT_ID &&
                    state & (FN_TOOL_DISABLED | FN_TOOL_FACE_DISABLED)) {
                    state = FN_TOOL_FACE_DISABLED;
                    before = 0;
                }
                change_state(record, *item, state);
            } else if (state & item->state & FN_TOOL_DOWN && group->state & FN_TOOLGROUP_EXCLUSIVE) {
                // Pressing one item of an exclusive group releases the others that are down,
                // leaving their remaining state bits alone.
                change_state(record, *item, item->state & ~FN_TOOL_DOWN);
                released_any = true;
            }
        }
    }
    // The notice waits until the loops are done, and goes out once however many items were
    // released.
    if (released_any)
        FN_ToolBarNotifyMenuClosed(record);
    return before;
}

void FN_ToolItemSetColor(fn_toolbar& record, WsWindow set_id, uint16_t id, FN_COLOR color) {
    for (const auto& [group, item] : find_items(record, set_id, id)) {
        // The coloured image is drawn before the repaint, which is called directly because the
        // state is the same as before.
        item->color = color;
        FN_ToolItemDrawColor(*item);
        FN_ToolItemRepaint(record, *item, item->state);
    }
}
