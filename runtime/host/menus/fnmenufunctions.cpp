// The functions of menu objects.
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/descriptors/fnunits.h"
#include "host/menus/fnmenubuild.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

using Menu = fields::menu;

constexpr int16_t DONE = 1;
constexpr int16_t FAILED = -1;

// The object's first record decides the result. If there is none, or it is hidden, a cascade or a
// separator, nothing has changed when FAILED is returned.
uint32_t FN_MenuCheckItem(COB_THIS* ctx, bool checked) {
    return fn_call(ctx, [&](FnThis menu) {
        const FN_MENULIST items = FN_MenuItemsOfInstance(ctx, menu.instance);
        if (items.empty() || !items.front()->visible || !FN_MenuItemCheck(*items.front(), checked))
            return FAILED;
        // The results for the object's other places don't count. A hidden one still keeps the flag
        // in its record, from which it is written when it is shown.
        for (const FN_MENUREF& other : std::span(items).subspan(1))
            FN_MenuItemCheck(*other, checked);
        items.front()->fields().set_flag(Menu::checked, checked);
        return DONE;
    });
}

uint32_t enable_items(COB_THIS* ctx, bool enabled) {
    return fn_call(ctx, [&](FnThis menu) {
        // The field is set before any record is looked up, so an object that stands in no live
        // menu still keeps the new state, though the script gets FAILED.
        FN_FIELDS{ctx, menu.instance}.set_flag(Menu::enabled, enabled);
        bool done = false;
        for (const FN_MENUREF& item : FN_MenuItemsOfInstance(ctx, menu.instance))
            done = FN_MenuItemEnable(*item, enabled);
        return done ? DONE : FAILED;
    });
}

// Prefers the task's own windows to the active one, but only if they are that window or related to
// it by descent, so a window left behind elsewhere can't own the pop-up. The result can be 0,
// which pop_menu turns into FAILED.
WsWindow owner_for_popup(const FN_TASKINFO& task) {
    const WsWindow active = ws_active_window();
    for (const WsWindow window : {task.active_window, task.event_window}) {
        if (window && (window == active || ws_is_descendant(window, active)))
            return window;
    }
    return active;
}

// Objects that stand in no bar get the pop-up's owner as their window.
void set_parent_windows(COB_THIS* ctx, OB_OBJECT* object, WsMenu popup, WsWindow owner) {
    const FN_CTLREF window = FN_ActObjFindByHwnd(ctx, owner);
    const auto set = [&](OB_OBJECT* child) {
        // A parent window that is already set is kept, so an object that also stands in a window's
        // bar goes on naming that window.
        if (window && child && !FN_FIELDS{ctx, child}.object(Menu::parentwindow))
            ob_set_obinst_field(ctx, child, Menu::parentwindow, window->instance.get());
    };
    set(object);
    for (const FN_MENUREF& item : FN_MenuItemsOfTree(ctx, popup))
        set(item->menu_object.get());
}

int16_t pop_menu(COB_THIS* ctx, FnThis menu, int16_t x, int16_t y) {
    const FN_FIELDS object = {ctx, menu.instance};
    if (object.objects(Menu::item).empty()) {
        rt_error(ctx, errors::null_object);
        return FAILED;
    }
    const WsWindow owner = ctx->taskinfo ? owner_for_popup(*ctx->taskinfo) : 0;
    const bool right_to_left = ws_ex_style(owner) & WS_EX_RIGHT;
    const WsMenu popup =
        owner ? FN_MenuBuild(ctx, menu.instance, {FN_MENU_PLACE::Popup, owner, right_to_left}) : 0;
    if (!popup)
        return FAILED;
    // This must come before the menu is tracked: opening a cascade fires an event, whose script
    // may already ask for the parent window.
    set_parent_windows(ctx, menu.instance, popup, owner);
    const std::u16string title = object.text(Menu::menutitletext);
    if (const FN_MENU_RENDERER renderer = FN_MenuRenderer(ctx, popup); renderer && !title.empty())
        renderer->SetTitleBarText(title);

    // The command runs before the function returns, while the records are still there.
    const WsPoint at = {fn_pixels_across(x), fn_pixels_down(y)};
    // TPM_RETURNCMD makes the tracking give back the chosen id instead of posting WM_COMMAND, so
    // that the command can be sent here, at a known moment.
    const uint32_t flags = TPM_RETURNCMD | TPM_RIGHTBUTTON | (right_to_left ? TPM_RIGHTALIGN : 0);
    const auto command = ob_wait_in(
        ctx, [&] { return ws_track_popup_menu(popup, owner, ws_client_to_screen(owner, at), flags); });
    if (command)
        ws_send(owner, WM_COMMAND, *command);
    // The menu objects are let go last, because that runs scripts.
    FN_MenuItemFree(FN_MenuDestroy(ctx, popup));
    return DONE;
}

// It serves for the contemporary look only.
int16_t get_menu_string(COB_THIS* ctx, FnLongPtr handle, int16_t position, FnRef text, int16_t longest) {
    const auto menu = static_cast<intptr_t>(handle);
    const FN_MENULIST shown = FN_MenuItemFind(
        ctx, [&](const rtmen& item) { return item.parent_menu == menu && item.visible && item.renderer; });
    // Positions count visible items from 0, separators included. With Open, a hidden item, a
    // separator and Exit, 0 gives Open, 1 fails and 2 gives Exit.
    if (position < 0 || position >= std::ssize(shown) || shown[position]->is_separator())
        return FAILED;
    // A negative length counts as 0 and gives an empty text. With a length of 4, "Close" becomes
    // "Clos".
    return text.set(shown[position]->text.substr(0, std::max<int16_t>(longest, 0))) ? DONE : FAILED;
}

} // namespace

uint32_t fnCheck(COB_THIS* ctx, uint32_t) {
    return FN_MenuCheckItem(ctx, true);
}

uint32_t fnUnCheck(COB_THIS* ctx, uint32_t) {
    return FN_MenuCheckItem(ctx, false);
}

uint32_t fnEnable(COB_THIS* ctx, uint32_t) {
    return enable_items(ctx, true);
}

uint32_t fnDisable(COB_THIS* ctx, uint32_t) {
    return enable_items(ctx, false);
}

uint32_t fnPopMenu(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, pop_menu);
}

uint32_t fnGetMenuString(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_menu_string);
}
