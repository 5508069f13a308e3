// Giving an open window another bar, or none. The new bar is complete before anything of the old one ends.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenu.h"
#include "host/menus/fnmenubuild.h"
#include "host/toolbars/fntoolbarmenu.h"
#include "host/windows/fnrelatives.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "ws/ws_paint.h"

namespace {

using Window = fields::window;

// What a window has of its menu. A frame shares it with the sheets that have none of their own.
struct Bar {
    WsMenu menu = 0;
    WsAccelerators accelerators = 0;
    WsMenu window_list = 0;

    static Bar of(const FN_WNDINFO& info) { return {info.menu, info.accelerators, info.window_list_menu}; }

    void store_in(FN_WNDINFO& info) const {
        info.menu = menu;
        info.accelerators = accelerators;
        info.window_list_menu = window_list;
    }
};

// Null for a window that is neither a frame nor a sheet.
FN_CTLREF frame_of(FN_CTLDATA& window) {
    return FN_WindowInfo(window)->is_frame() ? window.shared_from_this() : FN_SheetFrame(window);
}

// A sheet that shares its frame's bar changes it in the frame's name, since it will outlive the sheet.
FN_CTLREF owner_of_bar(FN_CTLDATA& window) {
    const FN_CTLREF frame = frame_of(window);
    const WsMenu bar = FN_WindowInfo(window)->menu;
    return frame && bar && FN_WindowInfo(*frame)->menu == bar ? frame : window.shared_from_this();
}

// --- The list of sheets ------------------------------------------------------------------------------------

int32_t usual_list_position(WsMenu bar) {
    return std::max(ws_menu_count(bar) - 2, 0);
}

// ChangeMenu puts it no further left than it usually stands.
WsMenu window_list_at(WsMenu bar, int32_t position) {
    return FN_MenuWindowList(bar, std::max(position, usual_list_position(bar)));
}

WsMenu window_list_under_same_label(WsMenu bar, const Bar& old) {
    for (const WsMenuItem& before : ws_menu_items(old.menu)) {
        if (!before.submenu || before.submenu != old.window_list)
            continue;
        for (const WsMenuItem& now : ws_menu_items(bar)) {
            if (now.submenu && now.text == before.text)
                return now.submenu;
        }
    }
    return FN_MenuWindowList(bar, FN_WINDOW_CREATION::ANY_POSITION);
}

// --- Showing the new bar -----------------------------------------------------------------------------------

bool remove_posted(WsWindow window, uint32_t number) {
    bool found = false;
    for (WsMessage message; ws_peek(&message, WsPeek::Remove, {window, number, number});)
        found = true;
    return found;
}

// True when nothing that has been posted can still name the old bar.
bool show_in_mdi_frame(WsWindow frame, const Bar& bar) {
    const WsWindow client = FN_FrameClient(frame);
    const bool was_pending = client && remove_posted(client, WM_MDISETMENU);
    if (was_pending)
        remove_posted(frame, FN_WM_DESTROY_MENU_BAR);
    ws_send(client, WM_MDISETMENU, bar.menu);
    if (client && bar.window_list)
        ws_post(client, WM_MDISETMENU, 0, bar.window_list);
    ws_post(frame, FN_WM_DESTROY_MENU_BAR);
    return was_pending;
}

// A frame shows the bar of its active sheet, and its own when there is none.
bool shows(FN_CTLDATA& frame, WsMenu bar) {
    const FN_WNDINFO* sheet = FN_ActObjWindowInfo(FN_ActiveSheet(frame.hwnd));
    return (sheet && sheet->menu ? sheet : FN_WindowInfo(frame))->menu == bar;
}

void switch_over(FN_CTLDATA& window, const Bar& old, const Bar& bar) {
    FN_TASKINFO& task = *window.context->taskinfo;
    const FN_CTLREF frame = frame_of(window);
    const WsWindow top = frame ? frame->hwnd : window.hwnd;
    const bool is_mdi = frame && FN_WindowInfo(*frame)->kind == FN_WNDKIND::Frame;
    const bool shown = !frame || shows(*frame, bar.menu);

    const bool has_the_keys = task.active_window == top || ws_is_descendant(task.active_window, top);
    if (shown && (has_the_keys || (old.accelerators && task.accelerators == old.accelerators)))
        task.accelerators = bar.accelerators;
    ws_destroy_accelerators(old.accelerators);

    bool old_is_idle = !is_mdi;
    if (shown && is_mdi)
        old_is_idle = show_in_mdi_frame(top, bar);
    else if (shown)
        ws_set_window_menu(top, bar.menu);
    if (old.menu && (old_is_idle || !ws_post(top, FN_WM_DESTROY_MENU, 0, old.menu)))
        ws_destroy_menu(old.menu);
}

// --- Replacing ---------------------------------------------------------------------------------------------

void store_menu_object(FN_CTLDATA& window, OB_OBJECT* object) {
    if (!window.instance)
        return;
    window.fields().set_text(Window::menuname,
                             object ? ob_get_obinst_class_name(window.context, object) : u"");
    FN_FieldGetRefresh(window);
    ob_set_obinst_field(window.context, window.instance.get(), Window::menuid, object);
}

// The window is the owner of its bar. Without an object it is left without one.
void install(FN_CTLDATA& window, OB_OBJECT* object, const Bar& bar) {
    COB_THIS* ctx = window.context;
    const FN_CTLREF kept = window.shared_from_this();
    const Bar old = Bar::of(*FN_WindowInfo(window));
    RootHolder old_object(window.fields().object(Window::menuid));
    if (old_object == object)
        old_object.reset();

    bar.store_in(*FN_WindowInfo(window));
    for (const FN_CTLREF& other : FN_ActObjList(ctx)) {
        if (FN_WNDINFO* info = FN_WindowInfo(*other); info && old.menu && info->menu == old.menu)
            bar.store_in(*info);
    }
    store_menu_object(window, object);
    const FN_MENULIST ended =
        FN_MenuUnregister(ctx, [&](const rtmen& item) { return item.menu_bar == old.menu; });

    // From here on scripts can run, and find the window with its new menu.
    switch_over(window, old, bar);
    if (window.alive())
        FN_ToolBarMenuChanged(window);
    if (old_object)
        ob_destroy_obinst(ctx, old_object.get());
    FN_MenuItemFree(ended);
}

// Without a position the list of sheets stays under its label.
bool rebuild(FN_CTLDATA& window, OB_OBJECT* object, std::optional<int32_t> list_position) {
    const Bar old = Bar::of(*FN_WindowInfo(window));
    const bool right_to_left = ws_ex_style(window.hwnd) & WS_EX_RIGHT;
    Bar bar = {FN_MenuBuild(window.context, object, {.right_to_left = right_to_left, .replaces = old.menu})};
    if (!bar.menu)
        return false;
    bar.accelerators = FN_MenuAdopt(window, window.hwnd, bar.menu, object);
    if (frame_of(window))
        bar.window_list = list_position ? window_list_at(bar.menu, *list_position)
                                        : window_list_under_same_label(bar.menu, old);
    install(window, object, bar);
    return true;
}

bool change_menu(COB_THIS* ctx, OB_OBJECT* instance, OB_REFPAK* variable, int32_t position) {
    const FN_CTLREF window = FN_ActObjFromInstance(ctx, instance);
    if (!variable || !window || !(window->style & WS_CAPTION) ||
        ob_is_a_system_class(ctx, ob_class_name(ctx, variable->group, variable->type)))
        return false;
    const RootHolder object(ot_create_obinst_at_lval(ctx, variable, nullptr));
    if (!object) {
        rt_error(ctx, errors::null_object);
        return false;
    }
    if (ctx->taskinfo->in_menu_event)
        return false;

    const FN_CTLREF owner = window->alive() ? owner_of_bar(*window) : nullptr;
    const bool changed = owner && rebuild(*owner, object.get(), position - 1);
    if (changed && owner != window)
        store_menu_object(*window, object.get());
    ws_invalidate(window->hwnd);
    if (!changed && object)
        ob_destroy_obinst(ctx, object.get());
    return changed;
}

} // namespace

WsMenu FN_MenuWindowList(WsMenu bar, int32_t position) {
    const WsMenu asked = position < 0 ? 0 : ws_submenu(bar, position);
    return asked ? asked : ws_submenu(bar, usual_list_position(bar));
}

uint32_t fnChangeMenu(COB_THIS* ctx, uint32_t) {
    OB_OBJECT* window = ctx->curr_instance;
    OB_REFPAK* variable = ot_arg_packet(ot_get_next_lvalue_arg(ctx));
    FnArguments arguments(ctx);
    const int16_t position = arguments.next<std::optional<int16_t>>().value_or(0);
    const bool null = arguments.met_null() || FnRef(ctx, variable).value().is_null();
    return fn_return<int16_t>(ctx, !null && change_menu(ctx, window, variable, position) ? 1 : -1, null);
}

bool FN_MenuShowOrHide(COB_THIS* ctx, OB_OBJECT* object, bool visible) {
    const FN_MENUREF item = FN_MenuItemFromInstance(ctx, object);
    if (!item)
        return false;
    if (ctx->taskinfo->in_menu_event || item->visible == visible)
        return true;

    const RootHolder kept(object);
    const auto store = [&](bool value) {
        FN_FIELDS{ctx, kept.get()}.set_flag(fields::menu::visible, value);
    };
    store(visible);
    // A bar that its window hasn't taken yet, and the object's other places, are changed where they stand.
    if (const FN_CTLREF window = item->transient ? nullptr : FN_ActObjFromHwnd(item->owner)) {
        OB_OBJECT* menu = FN_ResetUnnamedObject(ctx, window->instance.get());
        if (!menu || !rebuild(*window, menu, std::nullopt)) {
            store(!visible);
            return false;
        }
    }
    FN_FieldUpdateMenu(ctx, kept.get(), fields::menu::visible);
    return true;
}

void FN_MenuRemove(FN_CTLDATA& window) {
    install(window, nullptr, {});
}
