// What a new window gets before any of its scripts runs: its place in the registry, its controls, its
// toolbars and its menu.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fntask.h"
#include "host/events/fntrig.h"
#include "host/menus/fnmenu.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnradio.h"
#include "host/toolbars/fntoolbar.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/files/shr_profile.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/ws_menu.h"
#include "ws/ws_position.h"

#include <algorithm>

namespace {

using enum FN_WNDKIND;

// --- Controls ----------------------------------------------------------------------------------------------

constexpr uint16_t FIRST_CONTROL_ID = 1000;

// Otherwise a tab learns that its window is complete when that has been shown.
bool tabs_are_told_early() {
    static const bool early = shr_profile_get_int(settings::early_tabs, 0);
    return early;
}

// Only the first button that wants a role gets it.
void give_button_roles(FN_WNDINFO& window, FN_CTLDATA& button) {
    const auto& wanted = button.data<FN_BUTTON_DATA>();
    if (wanted.cancel && !window.cancel_button) {
        window.cancel_button = button.hwnd;
    } else if (wanted.cancel) {
        button.fields().set_flag(fields::commandbutton::cancel, false);
        FN_FieldGetRefresh(button);
    }
    if (wanted.is_default && !window.declared_default)
        window.declared_default = window.current_default = button.hwnd;
    else if (wanted.is_default)
        FN_SetButtonDefault(button.hwnd, false);
}

// It lies in a tab's class extension.
struct TabInit {
    bool sent = false;
};

// --- What depends on the kind ------------------------------------------------------------------------------

FN_WNDKIND kind_of(const FN_WINDOW_CREATION& record) {
    if (!record.frame)
        return FN_WindowKindOf(record.ctl->data<FN_WINDOW_DATA>().type);
    const FN_WNDINFO* frame = FN_ActObjWindowInfo(record.frame);
    return frame && frame->kind == DockingFrame ? DockableSheet : Sheet;
}

// It leaves Move and Close.
void trim_system_menu(WsWindow window) {
    const WsMenu menu = ws_system_menu(window);
    for (const uint32_t command : {SC_RESTORE, SC_SIZE, SC_MINIMIZE, SC_MAXIMIZE, SC_TASKLIST})
        ws_delete_menu_item(menu, ws_by_command(command));
    for (uint32_t position = std::max(ws_menu_count(menu), 0); position--;) {
        if (ws_menu_item(menu, ws_by_position(position))->type & MF_SEPARATOR)
            ws_delete_menu_item(menu, ws_by_position(position));
    }
}

void center_sheet(FN_CTLDATA& sheet) {
    ws_center_window(sheet.hwnd);
    const WsRect place = ws_rect_in_parent(sheet.hwnd);
    sheet.x = place.left;
    sheet.y = place.top;
    sheet.width = place.width();
    sheet.height = place.height();
    ws_show_window(ws_parent(sheet.hwnd), SW_SHOW);
}

// --- The menu ----------------------------------------------------------------------------------------------

void take_own_menu(FN_CTLDATA& ctl, const FN_WINDOW_CREATION& record) {
    FN_WNDINFO& info = *FN_WindowInfo(ctl);
    info.menu = record.menu;
    info.accelerators = FN_MenuCreateAccelTable(ctl.context, record, ctl.hwnd);
    if (info.is_sheet())
        return;
    info.setting_menu = true;
    ws_set_window_menu(ctl.hwnd, info.menu);
    info.setting_menu = false;
    ctl.context->taskinfo->accelerators = info.accelerators;
}

// A bar has one window list, however many windows show it.
void share_window_list(FN_CTLDATA& sheet, WsWindow frame) {
    const FN_WNDINFO& info = *FN_WindowInfo(sheet);
    std::vector<WsWindow> family = ws_children(FN_FrameClient(frame));
    family.push_back(frame);
    for (const WsWindow member : family) {
        if (FN_WNDINFO* other = FN_ActObjWindowInfo(member); other && other->menu == info.menu)
            other->window_list_menu = info.window_list_menu;
    }
}

void install_menu(FN_CTLDATA& ctl, const FN_WINDOW_CREATION& record) {
    FN_WNDINFO& info = *FN_WindowInfo(ctl);
    if (record.ask_host) {
        info.open_complete = true;
        info.window_list_menu = record.ask_host(ctl.hwnd);
    }
    if (info.menu) // The `other` event of a control has already changed it.
        return;
    if (record.menu) {
        take_own_menu(ctl, record);
    } else if (const FN_WNDINFO* frame = FN_ActObjWindowInfo(record.frame)) {
        info.menu = frame->menu;
        info.accelerators = frame->accelerators;
    }
    if (!info.menu || record.ask_host || !(info.is_frame() || info.is_sheet() || info.kind == Main))
        return;
    info.window_list_menu = FN_MenuWindowList(info.menu, record.window_list_position);
    if (info.kind == Sheet)
        share_window_list(ctl, record.frame);
}

} // namespace

FN_CTLREF FN_WindowOnCreate(WsWindow window, const WsCreation& creation) {
    const auto* record = static_cast<const FN_WINDOW_CREATION*>(creation.parameter);
    if (!record)
        return nullptr;
    FN_CTLDATA& ctl = *record->ctl;
    ctl.hwnd = window;
    ctl.parentWnd = creation.parent;
    FN_ActObjRegister(record->ctl, record->frame ? record->frame : creation.parent);
    FN_WNDINFO& info = *FN_WindowInfo(ctl);
    info.kind = kind_of(*record);
    if (info.kind == Response)
        info.dialogs_below = ws_waiting_dialogs();
    if (info.kind != Child && !info.is_sheet())
        ctl.context->taskinfo->active_window = window;

    if (info.kind == DockableSheet)
        ctl.fields().set_choice(fields::window::windowdockstate, uis_dock_window_state(window));

    FN_CtlResCreate(ctl);
    std::optional<FN_CTLLIST> controls = FN_CtlCreateAll(ctl.context, ctl.instance.get(), window);
    if (!controls || !ctl.alive()) {
        FN_CtlFreeAll(controls.value_or(FN_CTLLIST{}));
        ws_destroy_window(window);
        return nullptr;
    }
    ctl.children = std::move(*controls);
    FN_WindowInitControls(ctl, ctl);

    const enums::windowtype type = ctl.data<FN_WINDOW_DATA>().type;
    if (info.kind == Response)
        trim_system_menu(window);
    else if (info.is_frame() &&
             (type == enums::windowtype::mdihelp || type == enums::windowtype::mdidockhelp))
        FN_MicroHelpCreate(ctl);
    FN_ToolBarAttach(ctl);
    install_menu(ctl, *record);
    FN_ToolBarBuild(ctl);
    if (info.kind == Sheet && ctl.data<FN_WINDOW_DATA>().center && !record->ask_host)
        center_sheet(ctl);
    return ctl.alive() ? record->ctl : nullptr;
}

void FN_WindowInitControl(FN_CTLDATA& window, FN_CTLDATA& ctl) {
    switch (ctl.classId) {
    case classes::commandbutton:
    case classes::picturebutton: give_button_roles(*FN_WindowInfo(window), ctl); break;
    case classes::tab:
        FN_WindowInitControls(window, ctl);
        FN_ClassOf(ctl).lay_out_pages(ctl);
        if (tabs_are_told_early())
            FN_PostToWindowThread(ctl.hwnd, FN_WM_TAB_INIT);
        break;
    case classes::userobject:
        FN_WindowInitControls(window, ctl);
        if (ctl.data<FN_USER_OBJECT_DATA>().type == enums::userobjects::customvisual)
            FN_SetScrollRanges(ctl.hwnd);
        break;
    case classes::animation:
        if (const std::u16string file = ctl.data<FN_ANIMATION_DATA>().name; !file.empty())
            ws_send(FN_FindChildByClass(ctl.hwnd, WS_ANIMATE_CLASS), ACM_OPEN, 0, ws_address(file.c_str()));
        break;
    }
}

void FN_WindowInitControls(FN_CTLDATA& window, FN_CTLDATA& container) {
    uint16_t next_id = FIRST_CONTROL_ID;
    const auto take_id = [&] {
        next_id += next_id == FN_MDI_CLIENT_ID;
        return next_id++;
    };
    bool has_radio_buttons = false;
    for (const FN_CTLREF& ctl : FN_CTLLIST(container.children)) {
        if (!window.alive()) { // Nobody else would end what isn't listed yet.
            if (!FN_ActObjIsListed(*ctl))
                FN_CtlFreeAll({ctl});
            continue;
        }
        FN_ActObjRegister(ctl, window.hwnd);
        if (ctl->kind == FN_CTLKIND::Drawing)
            continue;
        if (ctl->is(classes::radiobutton))
            has_radio_buttons = true;
        else
            ws_set_window_id(ctl->hwnd, ctl->is(classes::mdiclient) ? FN_MDI_CLIENT_ID : take_id());
        FN_WindowInitControl(window, *ctl);
        FN_CtlSubclass(*ctl);
    }
    if (has_radio_buttons)
        FN_AssignRadioGroups(container.hwnd);
}

void FN_SendTabInit(FN_CTLDATA& container) {
    if (tabs_are_told_early())
        return;
    for (const FN_CTLREF& ctl : FN_CTLLIST(container.children))
        FN_SendTabInit(*ctl);
    if (container.is(classes::tab) && !std::exchange(container.state<TabInit>().sent, true))
        container.send(FN_WM_TAB_INIT);
}
