/*
 * Turns a tree of menu objects into live menus with one record for each item, and gives a finished
 * bar to its window. FN_MenuBuild runs a Builder, which descends through the objects, reads each
 * into a record, appends the visible ones and registers all of them. The top menu's handle is
 * stored in the records at every depth, and by it FN_MenuDestroy finds them again. For a new
 * window FN_MenuAttach comes first and FN_MenuCreateAccelTable second; between the two the bar
 * belongs to the creation's descriptor.
 */
#include "host/menus/fnmenubuild.h"
#include "classes/types/obancest.h"

#include "classes/queries/obclassinfo.h"
#include "host/menus/fnmenu.h"
#include "numbers/fields.h"

#include <algorithm>
#include <set>

namespace {

using Menu = fields::menu;

constexpr char16_t SEPARATOR_TEXT[] = u"-";

// The parts of the field `shortcut`.
constexpr uint32_t SHORTCUT_KEY = 0xFF;
constexpr uint32_t SHORTCUT_CONTROL = 0x100;
constexpr uint32_t SHORTCUT_ALT = 0x200;
constexpr uint32_t SHORTCUT_SHIFT = 0x400;

bool is_contemporary(const FN_FIELDS& object) {
    return object.choice<enums::menustyle>(Menu::menustyle) == enums::menustyle::menucontemporary;
}

// Writes the look into the menu object itself. The object then counts as contemporary, so that a
// submenu whose first item has been given the look gets a renderer of its own, and passes the look
// on to the next level.
void inherit_look(const FN_FIELDS& object, const FN_MENU_LOOK& look) {
    object.set_choice(Menu::menustyle, enums::menustyle::menucontemporary);
    object.set_text(Menu::facename, look.face);
    object.set_integer(Menu::textsize, look.points);
    object.set_integer(Menu::weight, look.bold ? FW_BOLD : FW_NORMAL);
    object.set_flag(Menu::italic, look.italic);
    object.set_flag(Menu::underline, look.underline);
    object.set_long(Menu::menutextcolor, look.colors.text);
    object.set_long(Menu::menubackcolor, look.colors.back);
    object.set_long(Menu::menuhighlightcolor, look.colors.highlight);
    object.set_long(Menu::titlebackcolor, look.colors.title);
    object.set_long(Menu::bitmapbackcolor, look.colors.behind_bitmaps);
    object.set_flag(Menu::menutitles, look.shows_title);
    object.set_flag(Menu::titlegradient, true);
    object.set_flag(Menu::menubitmaps, look.shows_bitmaps);
    object.set_flag(Menu::bitmapgradient, look.bitmap_gradient);
}

// Command ids go on behind the largest one in use. Where the system's commands begin, they start again and
// fill the gaps.
class CommandIds {
public:
    // Ids of the ignored bar count as free, because that bar is about to be replaced. With no ids
    // in use, last_ starts at LAST_ID, so the first take() wraps round to FN_FIRST_MENU_ID.
    CommandIds(COB_THIS* ctx, WsMenu ignored_bar) {
        for (const FN_MENUREF& item : FN_MenuItemFind(
                 ctx, [&](const rtmen& other) { return other.id && other.menu_bar != ignored_bar; }))
            used_.insert(item->id);
        last_ = used_.empty() ? LAST_ID : *used_.rbegin();
    }

    // It gives 0 when all are in use.
    uint16_t take() {
        // The loop below ends only if a free id exists, so a full range has to be caught here.
        if (used_.size() > LAST_ID - FN_FIRST_MENU_ID)
            return 0;
        // A failed insertion means that the id is taken, and the search goes on. If LAST_ID and
        // FN_FIRST_MENU_ID are both in use, the search wraps and gives FN_FIRST_MENU_ID + 1, if
        // that is free.
        do {
            last_ = last_ == LAST_ID ? FN_FIRST_MENU_ID : last_ + 1;
        } while (!used_.insert(last_).second);
        return last_;
    }

private:
    static constexpr uint16_t LAST_ID = SC_SIZE - 1;

    std::set<uint16_t> used_;
    uint16_t last_;
};

class Builder {
public:
    Builder(COB_THIS* ctx, const FN_MENU_REQUEST& request)
        : ctx_(ctx), request_(request), ids_(ctx, request.replaces) {}

    WsMenu build(OB_OBJECT* object) {
        const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx_, object);
        inherited_ = ob_is_class_inherited(ctx_, ob_key_group(type), ob_key_type(type));
        top_ = new_menu();
        if (top_)
            fill(top_, object, nullptr);
        // A failure deeper down only sets failed_, and the filling goes on. The incomplete menu is
        // destroyed here, once, together with the records registered so far.
        if (!failed_)
            return top_;
        FN_MenuDestroy(ctx_, top_);
        return 0;
    }

private:
    WsMenu new_menu() {
        const WsMenu menu = ws_create_menu();
        failed_ |= !menu;
        return menu;
    }

    // A script can make an object its own descendant; it then stands only in its first place.
    std::vector<OB_OBJECT*> children_of(OB_OBJECT* object) const {
        std::vector<OB_OBJECT*> children;
        for (const WeakHolder& child : FN_FIELDS{ctx_, object}.objects(Menu::item)) {
            if (child && !std::ranges::count(path_, child.get()))
                children.push_back(child.get());
        }
        // Items with `shifttoright` move behind the others, and both groups keep their order: A, B
        // (shifted), C becomes A, C, B.
        if (inherited_)
            std::ranges::stable_partition(children, [&](OB_OBJECT* child) {
                return !FN_FIELDS{ctx_, child}.flag(Menu::shifttoright);
            });
        return children;
    }

    // The first item decides on the look of all.
    void fill(WsMenu menu, OB_OBJECT* object, const KXContempMenuRenderer* outer) {
        const FN_MENU_PLACE place = menu == top_ ? request_.place : FN_MENU_PLACE::Popup;
        // The object must be on the path before children_of runs, or an object that lists itself
        // as an item would recurse without end.
        path_.push_back(object);
        FN_MENU_RENDERER renderer;
        bool has_default = false;
        for (bool first = true; OB_OBJECT * child : children_of(object)) {
            const FN_FIELDS fields = {ctx_, child};
            // This has to come before the test for a renderer, which depends on the style that it
            // stores.
            if (outer && !is_contemporary(fields))
                inherit_look(fields, outer->Look());
            // The flag is cleared at the first child whatever its style. If that child isn't
            // contemporary, the menu gets no renderer, even when later ones are.
            if (std::exchange(first, false) && is_contemporary(fields))
                renderer = FN_MenuNewRenderer(ctx_, menu, place, FN_FieldGetMenuLook(fields));

            // For a cascade this fills the whole submenu first, so the pop-up is complete when its
            // item is appended.
            const FN_MENUREF item = new_item(child, menu, place, renderer);
            if (item->visible) {
                // Only the first visible default item keeps the flag; a hidden one doesn't use it
                // up.
                if (item->flags & MF_DEFAULT && std::exchange(has_default, true))
                    item->set_flag(MF_DEFAULT, false);
                ws_append_menu_item(menu, item->item());
            }
            // Hidden items are registered too, since FN_MenuShowOrHide finds an item by its
            // record.
            FN_MenuItemRegister(item);
            FN_FieldGetEnhancedMN(*item);
        }
        path_.pop_back();
    }

    FN_MENUREF new_item(OB_OBJECT* object, WsMenu menu, FN_MENU_PLACE place,
                        const FN_MENU_RENDERER& renderer) {
        auto item = std::make_shared<rtmen>();
        item->context = ctx_;
        item->menu_object = object;
        item->owner = request_.owner;
        item->menu_bar = top_;
        item->parent_menu = menu;
        item->in_bar = place == FN_MENU_PLACE::Bar;
        item->transient = request_.place == FN_MENU_PLACE::Popup;
        item->renderer = renderer;
        // The branches below decide by the text and flags that this reads.
        FN_FieldGetMN(*item);

        // Of several objects with `default`, a pop-up menu shows the one that the bar shows.
        if (const FN_MENUREF twin = item->transient ? FN_MenuItemFromInstance(ctx_, object) : nullptr)
            item->set_flag(MF_DEFAULT, twin->flags & MF_DEFAULT);

        if (item->is_cascade()) {
            item->popup = new_menu();
            if (item->popup)
                fill(item->popup, object, renderer.get());
        } else if (!item->in_bar && item->text == SEPARATOR_TEXT) {
            // The assignment drops every flag read from the object. The id stays 0, so a separator
            // uses up no command id and gets no shortcut. In a bar the same text makes an ordinary
            // item.
            item->flags = MF_SEPARATOR;
            item->text.clear();
        } else {
            item->id = ids_.take();
            failed_ |= !item->id;
        }
        // This must follow the branches, because the one for separators overwrites the flags.
        item->set_flag(MF_RIGHTORDER | MF_RIGHTJUSTIFY, request_.right_to_left);
        return item;
    }

    COB_THIS* ctx_;
    FN_MENU_REQUEST request_;
    CommandIds ids_;
    std::vector<OB_OBJECT*> path_; // the objects whose menus are being filled
    WsMenu top_ = 0;
    bool inherited_ = false;
    bool failed_ = false;
};

// A shortcut of 0x553 is key 0x53, the S, with 0x400 for Shift and 0x100 for Control, and so gives
// Ctrl+Shift+S.
WsAccelerator accelerator_of(const rtmen& item) {
    WsAccelerator entry = {FVIRTKEY, static_cast<uint16_t>(item.shortcut & SHORTCUT_KEY), item.id};
    entry.flags |= item.shortcut & SHORTCUT_SHIFT ? FSHIFT : 0;
    entry.flags |= item.shortcut & SHORTCUT_CONTROL ? FCONTROL : 0;
    entry.flags |= item.shortcut & SHORTCUT_ALT ? FALT : 0;
    return entry;
}

// It lies in the class extension of a window that is being created.
struct UnownedBar {
    COB_THIS* ctx = nullptr;
    WsMenu bar = 0;

    // Runs with a bar still set when the creation ends before FN_MenuCreateAccelTable has handed
    // the bar over.
    ~UnownedBar() {
        if (bar)
            FN_MenuDestroy(ctx, bar);
    }
};

} // namespace

// --- Reading menu objects ----------------------------------------------------------------------------------

void FN_FieldGetMN(rtmen& item) {
    const FN_FIELDS object = item.fields();
    item.text = object.text(Menu::text);
    item.tag = object.text(Menu::tag);
    item.visible = object.flag(Menu::visible);
    item.shortcut = static_cast<uint16_t>(object.integer(Menu::shortcut));
    item.set_flag(MF_GRAYED, !object.flag(Menu::enabled));
    item.set_flag(MF_CHECKED, object.flag(Menu::checked));
    item.set_flag(MF_DEFAULT, object.flag(Menu::default_));
    // Hidden items count as well, so an object whose items are all invisible is still a cascade.
    item.set_flag(MF_POPUP, !object.objects(Menu::item).empty());
}

void FN_FieldGetEnhancedMN(rtmen& item) {
    const FN_FIELDS object = item.fields();
    // A title needs no renderer among the item's own, whereas animation and picture need both a
    // renderer and the contemporary style.
    if (!object.text(Menu::menutitletext).empty())
        FN_MenuItemShowTitle(item);
    if (!item.renderer || !is_contemporary(object))
        return;
    item.animation = object.flag(Menu::menuanimation);
    FN_MenuItemLoadPicture(item);
}

FN_MENU_LOOK FN_FieldGetMenuLook(const FN_FIELDS& object) {
    // The sign of the text size is dropped, so -9 and 9 both give 9 points. Weights from FW_BOLD
    // up count as bold, and inherit_look hands them on as exactly FW_BOLD.
    return {
        .face = object.text(Menu::facename),
        .points = std::abs(object.integer(Menu::textsize)),
        .bold = object.integer(Menu::weight) >= FW_BOLD,
        .italic = object.flag(Menu::italic),
        .underline = object.flag(Menu::underline),
        .colors = {.text = object.color(Menu::menutextcolor),
                   .back = object.color(Menu::menubackcolor),
                   .highlight = object.color(Menu::menuhighlightcolor),
                   .title = object.color(Menu::titlebackcolor),
                   .behind_bitmaps = object.color(Menu::bitmapbackcolor)},
        .shows_title = object.flag(Menu::menutitles),
        .title_gradient = object.flag(Menu::titlegradient),
        .shows_bitmaps = object.flag(Menu::menubitmaps),
        .bitmap_gradient = object.flag(Menu::bitmapgradient),
    };
}

// --- Menus -------------------------------------------------------------------------------------------------

WsMenu FN_MenuBuild(COB_THIS* ctx, OB_OBJECT* object, const FN_MENU_REQUEST& request) {
    // Without an object or the session's window state there is no menu, and the result is 0.
    return object && ctx->taskinfo ? Builder(ctx, request).build(object) : 0;
}

FN_MENULIST FN_MenuDestroy(COB_THIS* ctx, WsMenu menu) {
    FN_MENULIST ended = FN_MenuUnregister(ctx, [&](const rtmen& item) { return item.menu_bar == menu; });
    ws_destroy_menu(menu);
    return ended;
}

// --- The bar of a window -----------------------------------------------------------------------------------

WsAccelerators FN_MenuAdopt(FN_CTLDATA& window, WsWindow handle, WsMenu bar, OB_OBJECT* object) {
    const auto set_parent_window = [&](OB_OBJECT* child) {
        if (child)
            ob_set_obinst_field(window.context, child, Menu::parentwindow, window.instance.get());
    };
    set_parent_window(object);
    std::vector<WsAccelerator> entries;
    for (const FN_MENUREF& item : FN_MenuItemsOfTree(window.context, bar)) {
        item->owner = handle;
        set_parent_window(item->menu_object.get());
        // Cascades and separators have id 0 and are left out, as is a shortcut of modifiers
        // without a key, such as 0x100.
        if (item->id && item->shortcut & SHORTCUT_KEY)
            entries.push_back(accelerator_of(*item));
    }
    return entries.empty() ? 0 : ws_create_accelerators(entries);
}

void FN_MenuAttach(COB_THIS* ctx, OB_OBJECT* menu, FN_WINDOW_CREATION& creation) {
    // The window doesn't exist yet, so the items have no owner until FN_MenuAdopt sets it. If
    // building fails, the bar is 0 and the descriptor has nothing to destroy.
    creation.menu = FN_MenuBuild(ctx, menu, {.right_to_left = (creation.ctl->exStyle & WS_EX_RIGHT) != 0});
    auto& unowned = creation.ctl->state<UnownedBar>();
    unowned.ctx = ctx;
    unowned.bar = creation.menu;
}

OsHandle FN_MenuCreateAccelTable(COB_THIS*, const FN_WINDOW_CREATION& creation, WsWindow window) {
    FN_CTLDATA& ctl = *creation.ctl;
    // From here the window has the bar; left set, the descriptor would destroy it along with
    // itself.
    ctl.state<UnownedBar>().bar = 0;
    return FN_MenuAdopt(ctl, window, creation.menu, ctl.fields().object(fields::window::menuid));
}
