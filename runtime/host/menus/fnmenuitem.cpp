// Changing the items of live menus. The record is changed first, and the item then written from it as a
// whole.
#include "host/menus/fnmenuitem.h"

#include "host/descriptors/fnactobj.h"
#include "host/menus/fnmenu.h"
#include "host/toolbars/fntoolbarmenu.h"
#include "host/windows/fnrelatives.h"
#include "numbers/fields.h"

namespace {

using Menu = fields::menu;

// The system menu of a maximised sheet leads the bar that the frame shows.
WsMenuKey place_of(const rtmen& item) {
    const std::optional<WsMenuItem> first = ws_menu_item(item.parent_menu, ws_by_position(0));
    const bool led_by_sheet = first && first->id == SC_KEYMENU;
    // That system menu has no record, so FN_MenuItemPosition doesn't count it. The third visible
    // item has position 2, but stands at 3 behind a sheet's menu.
    return ws_by_position(FN_MenuItemPosition(item) + led_by_sheet);
}

// Only items of the bar itself need this, as a pop-up isn't part of the window. A sheet's bar is
// shown by its frame, so it is the frame that gets redrawn.
void redraw(const rtmen& item) {
    const FN_CTLREF owner = item.in_bar ? FN_ActObjFromHwnd(item.owner) : nullptr;
    if (!owner)
        return;
    const FN_CTLREF frame = FN_SheetFrame(*owner);
    ws_draw_menu_bar(frame ? frame->hwnd : owner->hwnd);
}

// False when the item's menu is gone.
bool rewrite(const rtmen& item) {
    // A hidden item isn't in the window layer's menu, and a write at its position would hit the
    // visible item after it. It counts as a success, since FN_MenuItemShow writes the changed
    // record later.
    if (!item.visible)
        return true;
    const bool written = ws_set_menu_item(item.parent_menu, place_of(item), item.item());
    redraw(item);
    return written;
}

// A menu has one default at most.
void set_default(rtmen& item, bool is_default) {
    // A hidden item only notes the flag and leaves the present default alone. FN_MenuItemShow
    // calls this again once the item is visible, and only then do the others lose theirs.
    if (is_default && item.visible) {
        for (const FN_MENUREF& other : FN_MenuItemsOfMenu(item.context, item.parent_menu))
            other->set_flag(MF_DEFAULT, false);
        ws_set_default_menu_item(item.parent_menu, std::nullopt);
    }
    // This has to follow the loop, which clears the flag of this item too.
    item.set_flag(MF_DEFAULT, is_default);
}

// Carries one changed field of the object to one of its records. The value is read from the
// object, so it must have been stored there before the call.
void update(rtmen& item, uint32_t field) {
    const FN_FIELDS object = item.fields();
    switch (field) {
    case Menu::visible: return FN_MenuItemShow(item, object.flag(field));
    case Menu::text:
        if (!item.is_separator()) {
            item.text = object.text(field);
            rewrite(item);
        }
        return;
    case Menu::enabled: FN_MenuItemEnable(item, object.flag(field)); return;
    case Menu::checked:
        // A cascade can't be checked, so the field is taken back. FN_MenuItemCheck then leaves the
        // record alone.
        if (item.is_cascade())
            object.set_flag(field, false);
        FN_MenuItemCheck(item, object.flag(field));
        return FN_ToolBarMenuItemChanged(item, field);
    case Menu::default_:
        set_default(item, object.flag(field));
        rewrite(item);
        return;
    case Menu::menuimage: return FN_MenuItemLoadPicture(item);
    case Menu::menutitletext: return FN_MenuItemShowTitle(item);
    case Menu::menuanimation: item.animation = object.flag(field); return;
    case Menu::toolbaritemvisible:
    case Menu::toolbaritemname:
    case Menu::toolbaritemdownname:
    case Menu::toolbaritemtext:
    case Menu::toolbaritembarindex:
    case Menu::toolbaritemorder:
    case Menu::toolbaritemspace:
    case Menu::toolbaritemdown:
    case Menu::toolbaranimation:
    case fields::menucascade::dropdown:
    case fields::menucascade::currentitem: return FN_ToolBarMenuItemChanged(item, field);
    default: return; // The other fields count when a menu is next built.
    }
}

} // namespace

// Each write replaces the whole item, so the renderer has to mark it again here. Without that, a
// change of text would turn a drawn item into a plain one.
WsMenuItem rtmen::item() const {
    WsMenuItem item = {item_id(), text, popup, flags & FN_MENU_TYPE_MASK, flags & FN_MENU_STATE_MASK};
    if (renderer)
        renderer->Mark(item);
    return item;
}

// The item's own visibility plays no part, so the result holds for one that is about to be
// inserted as well as for one about to be removed. After a visible, a hidden and another visible
// item the position is 2.
uint32_t FN_MenuItemPosition(const rtmen& item) {
    uint32_t position = 0;
    for (const FN_MENUREF& other : FN_MenuItemsOfMenu(item.context, item.parent_menu)) {
        if (other.get() == &item)
            break;
        position += other->visible;
    }
    return position;
}

void FN_MenuItemShow(rtmen& item, bool visible) {
    // An unchanged state must end here, or a visible item would be inserted a second time.
    if (!item.alive() || item.visible == visible)
        return;
    // The record changes first, because set_default takes the default from the other items only
    // for a visible one.
    item.visible = visible;
    if (visible) {
        set_default(item, item.flags & MF_DEFAULT);
        ws_insert_menu_item(item.parent_menu, place_of(item), item.item());
    } else {
        ws_remove_menu_item(item.parent_menu, place_of(item));
    }
    redraw(item);
}

bool FN_MenuItemEnable(rtmen& item, bool enabled) {
    if (item.is_separator())
        return true;
    item.set_flag(MF_GRAYED, !enabled);
    item.fields().set_flag(Menu::enabled, enabled);
    const bool written = rewrite(item);
    // Rewriting an item of a bar can run scripts, and one of them may have ended this record.
    if (item.alive())
        FN_ToolBarMenuItemChanged(item, Menu::enabled);
    return written;
}

bool FN_MenuItemCheck(rtmen& item, bool checked) {
    if (item.is_cascade() || item.is_separator())
        return false;
    item.set_flag(MF_CHECKED, checked);
    // Only the mark is written here, not the whole item. For a hidden item the flag is kept, but
    // the result is false.
    return item.visible && ws_check_menu_item(item.parent_menu, place_of(item), checked);
}

void FN_MenuFollowDirection(FN_CTLDATA& window) {
    const bool right_to_left = ws_ex_style(window.hwnd) & WS_EX_RIGHT;
    const auto is_own = [&](const rtmen& item) {
        // The items of an open PopMenu are left out; their direction was chosen when the menu was
        // built.
        return item.owner == window.hwnd && !item.transient;
    };
    for (const FN_MENUREF& item : FN_MenuItemFind(window.context, is_own)) {
        item->set_flag(MF_RIGHTORDER | MF_RIGHTJUSTIFY, right_to_left);
        // The list is a copy, and rewriting an earlier item can run a script that ends a later
        // one, so each is asked in its turn.
        if (item->alive())
            rewrite(*item);
    }
}

void FN_MenuItemLoadPicture(const rtmen& item) {
    // Only the items of a pop-up in the contemporary look have a column for pictures.
    if (!item.renderer || item.in_bar || item.is_separator())
        return;
    const std::u16string name = item.fields().text(Menu::menuimage);
    FN_PICTURE_FORMAT format = {{FN_MENU_PICTURE_SIZE, FN_MENU_PICTURE_SIZE}, FN_COLOR_TRANSPARENT};
    // Without a name the list stays null and is still passed on, as SetBitmap drops the item's
    // former picture when there is no image.
    WsImageList list = 0;
    if (!name.empty())
        FN_ResLoadPicture(item.context, item.owner, name, &format, &list);
    item.renderer->SetBitmap(item.item_id(), WsOwned(list));
}

// A cascade names its pop-up, and any other item the menu in which it stands.
void FN_MenuItemShowTitle(const rtmen& item) {
    if (const auto renderer =
            FN_MenuRenderer(item.context, item.is_cascade() ? item.popup : item.parent_menu))
        renderer->SetTitleBarText(item.fields().text(Menu::menutitletext));
}

void FN_FieldUpdateMenu(COB_THIS* ctx, OB_OBJECT* object, uint32_t field) {
    for (const FN_MENUREF& item : FN_MenuItemsOfInstance(ctx, object)) {
        // An earlier update can run scripts that end the next record or destroy the object, from
        // which update reads the value.
        if (item->alive() && item->menu_object)
            update(*item, field);
    }
}
