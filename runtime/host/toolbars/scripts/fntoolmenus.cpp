// Toolbars built from menus, and kept in step with their items.
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/fntoolbarmenu.h"
#include "host/toolbars/scripts/fntoolowners.h"

#include "classes/queries/obclassinfo.h"
#include "engine/errors/rterror.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/texts.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

namespace {

using Menu = fields::menu;
using Cascade = fields::menucascade;
using Window = fields::window;
using Application = fields::application;

// The limit holds for the application's title alone; the bar's number is put on afterwards and can
// make the caption longer.
constexpr size_t LONGEST_TITLE = 61;

// --- Menu items --------------------------------------------------------------------------------------------

bool is_drop_down(const rtmen& source) {
    // The class has to be exactly this one. A cascade of another class, or an item without an
    // object, counts as no drop-down even if it has a menu.
    return source.menu_object &&
           ob_get_obinst_system_class(source.context, source.menu_object.get()) == classes::menucascade;
}

std::optional<uint16_t> slot_of(const rtmen& source) {
    // The field counts bars from 1 and slots count from 0, so bar 1 is slot 0. With 0, a negative
    // number or one beyond the last slot, the item has no bar.
    const int32_t bar = source.fields().integer(Menu::toolbaritembarindex);
    return bar >= 1 && bar <= FN_TOOLBAR_SLOTS ? std::optional<uint16_t>(bar - 1) : std::nullopt;
}

// Each cascade comes behind all that is in it.
void collect(COB_THIS* ctx, WsMenu menu, FN_MENULIST& all) {
    // A menu with Open and a cascade Recent that holds A and B gives Open, A, B, Recent.
    // FN_ToolItemAttachDropDowns relies on this order. A null menu adds nothing and so ends the
    // recursion.
    for (const FN_MENUREF& source : menu ? FN_MenuItemsOfMenu(ctx, menu) : FN_MENULIST{}) {
        collect(ctx, source->popup, all);
        all.push_back(source);
    }
}

FN_MENULIST all_in(COB_THIS* ctx, WsMenu menu) {
    FN_MENULIST all;
    collect(ctx, menu, all);
    return all;
}

// Items are matched by the address of their menu item, so two menu items with the same id or text
// stay apart.
FN_TOOLITEMREF item_of(const fn_toolgroup& group, const rtmen& source) {
    const auto found = std::ranges::find(group.items, &source, [](auto& item) { return item->source.get(); });
    return found == group.items.end() ? nullptr : *found;
}

// --- Groups ------------------------------------------------------------------------------------------------

std::u16string caption_for(COB_THIS* ctx, bool of_frame, uint16_t slot) {
    const FN_FIELDS application = {ctx, ctx->taskinfo->application};
    std::u16string caption =
        application.text(of_frame ? Application::toolbarframetitle : Application::toolbarsheettitle)
            .substr(0, LONGEST_TITLE);
    // The space before the number goes with the default text alone. The title "Tools" gives
    // "Tools2" for slot 1, so an application that wants a space has to end its title with one.
    // Slot 0 never gets a number.
    if (caption.empty()) {
        caption = rt_format_message(of_frame ? texts::frame_bar : texts::sheet_bar, {});
        if (slot && !shr_user_reads_japanese())
            caption += u' ';
    }
    return slot ? caption + shr_from_utf8(std::to_string(slot + 1)) : caption;
}

// It gives the group that the slot has or gets; null when there can be none.
FN_TOOLGROUPREF FN_ToolGroupCreateForBar(fn_toolbar& record, FN_CTLDATA& window, uint16_t slot) {
    // An existing group is returned as it is, so this can be called for each item of a bar. A
    // window that is no longer alive gets no new one.
    if (FN_TOOLGROUPREF group = FN_ToolGroupOfSlot(record, window.hwnd, slot); group || !window.alive())
        return group;
    const FN_FIELDS in = window.fields();
    // This relies on the order of the window types: mdi and those after it count as frames.
    const bool of_frame = window.data<FN_WINDOW_DATA>().type >= enums::windowtype::mdi;
    const std::u16string caption = caption_for(window.context, of_frame, slot);
    // If a bar window with this caption already exists, a sheet's new group takes over the side on
    // which that one stands. The side is written to the window's field first, because the group's
    // place is read from there below.
    if (const WsWindow bar = of_frame ? 0 : FN_ToolGroupWindowByCaption(record, caption))
        in.set_choice(Window::toolbaralignment, FN_ToolBarGroupsIn(record, bar).front()->side());
    FN_ToolGroupCreate(record, {.kind = of_frame ? FN_TOOLSET::Frame : FN_TOOLSET::Sheet,
                                .slot = slot,
                                .set_id = window.hwnd,
                                .place = {.visible = in.flag(Window::toolbarvisible),
                                          .side = in.choice<FN_TOOLSIDE>(Window::toolbaralignment),
                                          .row = -1,
                                          .caption = caption,
                                          .float_rect = FN_ToolBarToPixels(FN_ToolBarFloatRectOf(in))},
                                .state = FN_TOOLGROUP_POPS_UP | FN_TOOLGROUP_EXCLUSIVE});
    // The group is looked up again rather than taken for granted, so a creation that failed gives
    // null.
    return FN_ToolGroupOfSlot(record, window.hwnd, slot);
}

// --- Items -------------------------------------------------------------------------------------------------

void FN_ToolItemLoadPictures(const fn_toolbar& record, fn_toolitem& item) {
    const FN_FIELDS in = item.source->fields();
    // An empty name gives an empty picture without any attempt to load.
    const auto load = [&](uint32_t field) {
        const std::u16string name = in.text(field);
        return name.empty() ? FN_TOOLIMAGE()
                            : FN_ToolItemLoadPicture(in.ctx, name, record.metrics.image.size());
    };
    item.image = load(Menu::toolbaritemname);
    item.down_image = load(Menu::toolbaritemdownname);
    // A name for the pressed picture that led to none is cleared, so the field does not go on
    // naming a picture that the button lacks.
    if (item.down_image.empty())
        in.set_text(Menu::toolbaritemdownname, u"");
}

// The field says enabled and the bit says disabled, so that one is turned round, here as in
// follow_field.
uint16_t state_of(const rtmen& source) {
    const FN_FIELDS in = source.fields();
    uint16_t state = in.flag(Menu::toolbaritemdown) ? FN_TOOL_DOWN : 0;
    state |= in.flag(Menu::enabled) ? 0 : FN_TOOL_DISABLED;
    state |= in.flag(Menu::checked) ? FN_TOOL_CHECKED : 0;
    return state;
}

// Some of the menu item's fields decide where its button stands, and whether it does.
void read_arrangement(fn_toolitem& item) {
    const FN_FIELDS in = item.source->fields();
    // A drop-down needs its own flag as well. Without it the button disappears, and
    // FN_ToolItemAttachDropDowns leaves its choices to stand as ordinary buttons.
    item.visible = in.flag(Menu::toolbaritemvisible) && (!item.has_arrow() || in.flag(Cascade::dropdown));
    item.order = in.integer(Menu::toolbaritemorder);
    // A negative space counts as none.
    item.space = std::max(in.integer(Menu::toolbaritemspace), 0);
}

void FN_ToolItemFromMenu(fn_toolbar& record, fn_toolgroup& group, const FN_MENUREF& source) {
    fn_toolitem& item = *FN_ToolItemAppend(record, group);
    // The source has to be set before the steps at the end, since read_arrangement and
    // FN_ToolItemLoadPictures read their fields through it.
    item.source = source;
    item.kind = is_drop_down(*source) ? FN_TOOLKIND::DropDown : FN_TOOLKIND::Button;
    item.menu = source->parent_menu;
    // A cascade is known by its position in the menu, any other item by its command.
    item.id = source->is_cascade() ? FN_MenuItemPosition(*source) : source->id;
    item.state = state_of(*source);
    item.text = source->fields().text(Menu::toolbaritemtext);
    item.animation = source->fields().flag(Menu::toolbaranimation);
    read_arrangement(item);
    FN_ToolItemLoadPictures(record, item);
}

void add_item_to(fn_toolbar& record, fn_toolgroup& group, const FN_MENUREF& source) {
    const std::u16string picture = source->fields().text(Menu::toolbaritemname);
    // A name that begins with a space counts as no picture. An item that stands in the menu bar
    // itself needs a picture to get a button; one further down gets it regardless.
    const bool has_picture = !picture.empty() && !picture.starts_with(u' ');
    // An item that already has its button is left alone, so repeated calls make no duplicates.
    if (!item_of(group, *source) && (has_picture || !source->in_bar))
        FN_ToolItemFromMenu(record, group, source);
}

// The result is the group of the item's bar, if it has one.
FN_TOOLGROUPREF add_item(fn_toolbar& record, FN_CTLDATA& window, const FN_MENUREF& source) {
    const std::optional<uint16_t> slot = slot_of(*source);
    // A plain item without a picture name stays out here, before a group is made for it. A
    // drop-down may go without one, because it can show a choice.
    if (!slot || (source->fields().text(Menu::toolbaritemname).empty() && !is_drop_down(*source)))
        return nullptr;
    const FN_TOOLGROUPREF group = FN_ToolGroupCreateForBar(record, window, *slot);
    // The menu item is asked again after the group's creation, since it may have ended meanwhile.
    // The group is returned even if no button was added.
    if (group && source->alive())
        add_item_to(record, *group, source);
    return group;
}

// A cascade has no face but its own picture and those of its choices.
bool can_show(const FN_TOOLITEMREF& item) {
    // Whether the item is visible does not matter here, so a bar whose buttons are all hidden is
    // kept.
    return !item->has_arrow() || item->current || !item->image.empty();
}

// The buttons made from a cascade's items become the choices of its drop-down. One that is in two belongs to
// the inner one. A drop-down keeps its current choice as long as it can, and else shows its menu's first.
void FN_ToolItemAttachDropDowns(fn_toolbar& record, fn_toolgroup& group, FN_CTLDATA& window) {
    // All ties are cut first. An old parent would otherwise look like the claim of an inner
    // drop-down below, and the choice would be passed over.
    for (const FN_TOOLITEMREF& item : group.items)
        item->parent = nullptr;
    // Inner cascades come first in this list and claim their items before the outer ones are
    // reached.
    for (const FN_MENUREF& source : all_in(window.context, FN_WindowInfo(window)->menu)) {
        // A sheet can have its frame's menu, so the owner is compared too, and the cascade has to
        // belong to this group's bar.
        if (source->owner == window.hwnd && is_drop_down(*source) && slot_of(*source) == group.slot)
            add_item_to(record, group, source); // It is missing if the bar has gone and come back.
        const FN_TOOLITEMREF dropdown = item_of(group, *source);
        if (!dropdown || !dropdown->has_arrow())
            continue;
        const bool drops = source->fields().flag(Cascade::dropdown);
        fn_toolitem* first = nullptr;
        // With the flag off the list is empty: nothing is claimed, and the current choice is given
        // up below.
        for (const FN_MENUREF& inner : drops ? all_in(window.context, source->popup) : FN_MENULIST{}) {
            const FN_TOOLITEMREF choice = item_of(group, *inner);
            // Passed over are items without a button on this bar, drop-downs themselves, and
            // buttons already claimed.
            if (!choice || choice->has_arrow() || choice->parent)
                continue;
            choice->parent = dropdown.get();
            first = first ? first : choice.get();
        }
        // If B was shown and still belongs here, it stays. If B has gone to another drop-down, the
        // first choice in menu order takes its place, or null if there is none.
        if (!dropdown->current || dropdown->current->parent != dropdown.get())
            FN_ToolItemSetCurrent(record, *dropdown, first);
    }
}

// The group has other items, or they are to stand otherwise.
void arrange(fn_toolbar& record, fn_toolgroup& group, FN_CTLDATA& window) {
    // Callers come here after steps that may have ended the window, whose menu is needed next.
    if (!window.alive())
        return;
    // The order counts: attaching can add buttons and changes who belongs to whom, sorting needs
    // the complete list, and the floating size follows from the result.
    FN_ToolItemAttachDropDowns(record, group, window);
    FN_ToolbarSortItems(record, group, true);
    FN_ToolBarSizeFloat(record, group.id);
}

// --- Changes -----------------------------------------------------------------------------------------------

// A bar may have come or gone.
void settle(fn_toolbar& record, const FN_CTLDATA& window) {
    // Empty groups go first, so that the two steps after it see only bars that remain.
    FN_ToolBarDestroyEmptyGroups(record, window.hwnd);
    FN_ToolBarFollowActiveSheet(record);
    FN_ToolBarBuildFromMenu(record);
}

void move_to_other_bar(fn_toolbar& record, FN_CTLDATA& window, fn_toolgroup& from,
                       const FN_TOOLITEMREF& item) {
    // This reference keeps the menu item at hand after the button is released below.
    const FN_MENUREF source = item->source;
    const std::optional<uint16_t> slot = slot_of(*source);
    // An invalid bar is refused by writing the old one back: from slot 2 the field becomes 3
    // again. Should that write be reported as a change too, it ends at the comparison below.
    if (!slot)
        return source->fields().set_integer(Menu::toolbaritembarindex, from.slot + 1);
    if (slot == from.slot)
        return;
    // The button has to leave the old bar before that is arranged, or a drop-down there would
    // claim it again. The new bar gets a freshly made button, not the old one.
    FN_ToolItemRelease(record, from, item);
    arrange(record, from, window);
    if (const FN_TOOLGROUPREF to = FN_ToolGroupCreateForBar(record, window, *slot); to && source->alive()) {
        FN_ToolItemFromMenu(record, *to, source);
        arrange(record, *to, window);
    }
    // This waits until both bars are arranged, because the old one may have nothing left to show.
    settle(record, window);
}

// A value that is none of the choices is refused.
void choose_current(fn_toolbar& record, const fn_toolgroup& group, fn_toolitem& dropdown) {
    const FN_FIELDS in = dropdown.source->fields();
    // The value has to be the object of an item that is now a choice of this very drop-down; being
    // on the same bar is not enough.
    const auto wanted = std::ranges::find_if(group.items, [&](auto& item) {
        return item->parent == &dropdown && item->source->menu_object == in.object(Cascade::currentitem);
    });
    // Without a match the present choice is set once more. If there is none either, the field is
    // cleared.
    if (wanted != group.items.end() || dropdown.current)
        FN_ToolItemSetCurrent(record, dropdown,
                              wanted != group.items.end() ? wanted->get() : dropdown.current);
    else
        ob_set_obinst_field(in.ctx, in.instance, Cascade::currentitem, nullptr);
}

void follow_field(fn_toolbar& record, FN_CTLDATA& window, fn_toolgroup& group, const FN_TOOLITEMREF& item,
                  uint32_t field) {
    const FN_FIELDS in = item->source->fields();
    const auto change_state = [&](uint16_t bit, bool on) {
        FN_ToolItemRepaint(record, *item, FN_ToolStateWith(item->state, bit, on));
    };
    switch (field) {
    case Menu::enabled: return change_state(FN_TOOL_DISABLED, !in.flag(field));
    case Menu::checked: return change_state(FN_TOOL_CHECKED, in.flag(field));
    case Menu::toolbaritemdown: return change_state(FN_TOOL_DOWN, in.flag(field));
    case Menu::toolbaritemname:
    case Menu::toolbaritemdownname:
        // A change of either name loads both pictures again.
        FN_ToolItemLoadPictures(record, *item);
        return FN_ToolItemRepaint(record, *item, item->state);
    case Menu::toolbaritemtext:
        item->text = in.text(field);
        FN_ToolItemRepaint(record, *item, item->state);
        return FN_ToolBarAddTools(record, group.window);
    case Menu::toolbaritemvisible:
    case Menu::toolbaritemorder:
    case Menu::toolbaritemspace:
    case Cascade::dropdown: {
        // The values are compared as they are used, not as they are written. A space changed from
        // 0 to -3 is still 0, and the bar is left alone.
        const auto before = std::tuple(item->visible, item->order, item->space);
        read_arrangement(*item);
        // A drop-down that has no current choice stays hidden even if the script asks for it to be
        // visible.
        if (field == Menu::toolbaritemvisible && item->has_arrow() && !item->current)
            item->visible = false;
        // The drop-down flag always leads to a new arrangement, since it also decides whether
        // other buttons are choices or stand by themselves.
        if (field == Cascade::dropdown || before != std::tuple(item->visible, item->order, item->space))
            arrange(record, group, window);
        return;
    }
    case Menu::toolbaritembarindex: return move_to_other_bar(record, window, group, item);
    case Menu::toolbaranimation: item->animation = in.flag(field); return;
    case Cascade::currentitem: return choose_current(record, group, *item);
    }
}

void follow_change(fn_toolbar& record, FN_CTLDATA& window, const FN_MENUREF& source, uint32_t field) {
    // The search ends at the first group that has a button for this item, so a change is followed
    // once in each record.
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, window.hwnd)) {
        if (const FN_TOOLITEMREF item = item_of(*group, *source))
            return follow_field(record, window, *group, item, field);
    }
    // Of the items without a button, only a plain one can get it later, and only when its picture
    // name changes. Other fields need no care, as they are read when the button is made.
    if (field != Menu::toolbaritemname || source->is_cascade() || is_drop_down(*source))
        return;
    if (const FN_TOOLGROUPREF group = add_item(record, window, source)) {
        arrange(record, *group, window);
        settle(record, window);
    }
}

} // namespace

void FN_ToolBarGroupsFromMenu(fn_toolbar& record, FN_CTLDATA& window) {
    if (!window.alive())
        return;
    const FN_FIELDS application = {window.context, window.context->taskinfo->application};
    const std::u16string title = application.text(Application::toolbarframetitle);
    // The set is shared only if frame and sheet have the same title and it is not empty, and only
    // while the record has no groups yet.
    if (record.groups.empty() && !title.empty() && title == application.text(Application::toolbarsheettitle))
        FN_ToolBarSetFlags(record, FN_TOOLBAR_SHARED_SET);

    // A sheet without a menu of its own has that of its frame, and no bars.
    for (const FN_MENUREF& source : all_in(window.context, FN_WindowInfo(window)->menu)) {
        if (source->owner == window.hwnd)
            add_item(record, window, source);
    }
    // Arranging waits until all items are added, because a drop-down can claim only buttons that
    // exist.
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, window.hwnd))
        arrange(record, *group, window);
    // This has to follow the arranging, which gives each drop-down its current choice; before
    // that, can_show could take a bar of drop-downs for empty.
    FN_ToolBarDestroyEmptyGroups(record, window.hwnd);
    // The first bar may never have been made, or may just have been destroyed, and then there is
    // nothing to tell.
    if (const FN_TOOLGROUPREF first = FN_ToolGroupOfSlot(record, window.hwnd, 0))
        FN_ToolBarNotifyPlacement(record, first->id);
}

void FN_ToolBarDestroyEmptyGroups(fn_toolbar& record, WsWindow window) {
    // Each slot is looked up afresh, so destroying one group does not upset the loop. A group with
    // no items at all counts as empty too.
    for (uint16_t slot = 0; slot < FN_TOOLBAR_SLOTS; slot++) {
        if (const FN_TOOLGROUPREF group = FN_ToolGroupOfSlot(record, window, slot);
            group && std::ranges::none_of(group->items, can_show))
            FN_ToolGroupDestroy(record, group->id);
    }
}

void FN_ToolBarMenuItemChanged(const rtmen& item, uint32_t field) {
    // Transient items and those without an object are not followed; neither are those whose owner
    // is not a known window.
    const FN_CTLREF window = item.transient || !item.menu_object ? nullptr : FN_ActObjFromHwnd(item.owner);
    // The caller gives a plain reference, but the functions below need a counted one. It is found
    // by address, and an item that is not found is ignored.
    const FN_MENUREF source =
        window ? FN_MenuItemFindFirst(item.context, [&](const rtmen& each) { return &each == &item; })
               : nullptr;
    if (!source)
        return;
    for (const FN_TOOLBARREF& record : FN_ToolBarRecordsOf(*window))
        follow_change(*record, *window, source, field);
}
