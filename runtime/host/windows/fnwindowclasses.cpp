// The classes of windows and of a frame's MDI client.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fnunits.h"
#include "host/events/fnstore.h"
#include "host/menus/fnmenu.h"
#include "host/procedures/fnroad.h"
#include "host/run/fnsession.h"
#include "host/toolbars/fntoolbar.h"
#include "host/toolbars/fntoolbarsettings.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "host/windows/fnwindow.h"
#include "shr/files/shr_cut.h"
#include "uis/uis_dock.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

using Window = fields::window;

void set_bits(uint32_t& word, uint32_t bits, bool on) {
    word = on ? word | bits : word & ~bits;
}

// A live window keeps the bits that no field tells, such as WS_MINIMIZE.
void fill_window_style(FN_CTLDATA& ctl, const FN_FIELDS& in) {
    using Class = fields::window;
    ctl.style = ws_style(ctl.hwnd) | WS_CLIPSIBLINGS | WS_CLIPCHILDREN;
    set_bits(ctl.style, WS_VISIBLE, in.flag(Class::visible));
    set_bits(ctl.style, WS_DISABLED, !in.flag(Class::enabled));
    set_bits(ctl.style, WS_CAPTION, in.flag(Class::titlebar));
    set_bits(ctl.style, WS_SYSMENU, in.flag(Class::controlmenu));
    set_bits(ctl.style, WS_MINIMIZEBOX, in.flag(Class::minbox));
    set_bits(ctl.style, WS_MAXIMIZEBOX, in.flag(Class::maxbox));
    set_bits(ctl.style, WS_HSCROLL, in.flag(Class::hscrollbar));
    set_bits(ctl.style, WS_VSCROLL, in.flag(Class::vscrollbar));
    set_bits(ctl.style, WS_THICKFRAME, in.flag(Class::resizable));
    set_bits(ctl.style, WS_BORDER, in.flag(Class::border));
    set_bits(ctl.exStyle, FN_EX_RIGHT_TO_LEFT, in.flag(Class::righttoleft));
    set_bits(ctl.exStyle, WS_EX_CLIENTEDGE, in.flag(Class::clientedge));
    set_bits(ctl.exStyle, WS_EX_PALETTEWINDOW, in.flag(Class::palettewindow));
    set_bits(ctl.exStyle, WS_EX_CONTEXTHELP, in.flag(Class::contexthelp));
}

void FN_FieldGetWindow(FN_CTLDATA& ctl) {
    using Class = fields::window;
    const FN_FIELDS in = ctl.fields();
    if (!ctl.hwnd)
        FN_FieldGetPosition(ctl, Class::x);
    FN_FieldGetPointer(ctl, Class::pointer);
    ctl.text = in.text(Class::title);
    ctl.bringToTop = in.flag(Class::bringtotop);
    ctl.backColor = in.color(Class::backcolor);
    fill_window_style(ctl, in);

    const auto type = in.choice<enums::windowtype>(Class::windowtype);
    const bool pops_up = type == enums::windowtype::popup || type == enums::windowtype::response;
    ctl.className = pops_up ? FN_POPUP_CLASS : FN_WINDOW_CLASS;
    ctl.style |= pops_up ? WS_POPUP : type == enums::windowtype::child ? WS_CHILD : 0;
    FN_ClassData(ctl).get<FN_WINDOW_DATA>() = {
        .menu_name = std::u16string(shr_str_trim(in.text(Class::menuname), false)),
        .type = type,
        .center = in.flag(Class::center),
    };
    FN_ClassData(ctl).get<FN_ICON_DATA>().name = FN_FieldGetIconName(in, Class::icon);
    FN_ClassData(ctl).get<FN_SCROLL_DATA>() = FN_ScrollSteps<Class>(in);
}

void update_visible(FN_CTLDATA& ctl) {
    if (FN_WindowInfo(ctl)->kind != FN_WNDKIND::Sheet)
        FN_FieldUpdateVisible(ctl);
}

// A window that can't take the new value tells the fields what it has instead. The descriptor keeps the
// largest size that was declared or assigned, since that is how far the window scrolls.
void FN_FieldUpdateWindowGeometry(FN_CTLDATA& ctl, uint32_t field) {
    const bool moves = field == Window::x || field == Window::y;
    if (ws_is_maximized(ctl.hwnd))
        return moves ? FN_CtlStorePosition(ctl, Window::x) : FN_CtlStoreSize(ctl, Window::width);

    const bool minimized = ws_is_minimized(ctl.hwnd);
    const WsRect now = minimized ? ws_normal_rect(ctl.hwnd) : ws_rect_in_parent(ctl.hwnd);
    if (minimized && !moves)
        return FN_CtlStorePixels(ctl, Window::width, now.width(), now.height());
    const auto pixels = [&](uint32_t which, int32_t (*pixels_of)(int32_t), int32_t live) {
        return which == field ? pixels_of(ctl.fields().integer(field)) : live;
    };
    const WsRect wanted = WsRect::at(
        {pixels(Window::x, fn_pixels_across, now.left), pixels(Window::y, fn_pixels_down, now.top)},
        {pixels(Window::width, fn_pixels_across, now.width()),
         pixels(Window::height, fn_pixels_down, now.height())});
    if (minimized) {
        ws_set_normal_rect(ctl.hwnd, wanted);
        return;
    }
    ctl.width = std::max(ctl.width, wanted.width());
    ctl.height = std::max(ctl.height, wanted.height());
    if (wanted != now)
        ws_set_window_pos(ctl.hwnd, 0, wanted,
                          SWP_NOZORDER | SWP_NOACTIVATE | (moves ? SWP_NOSIZE : SWP_NOMOVE));
}

// The one change that an assignment can make is to take the menu away.
void update_menu_name(FN_CTLDATA& ctl, uint32_t field) {
    const FN_WNDINFO& info = *FN_WindowInfo(ctl);
    const std::u16string name = ctl.fields().text(field);
    if (ws_window_menu(ctl.hwnd) && shr_str_trim(name, false).empty() && !info.is_frame() && !info.is_sheet())
        FN_MenuRemove(ctl);
    else
        FN_FieldNotAssignable(ctl, field);
}

void update_scroll_bar(FN_CTLDATA& ctl, uint32_t field) {
    if (FN_WindowInfo(ctl)->is_frame())
        return FN_FieldNotAssignable(ctl, field);
    FN_FieldUpdateStyleBits(ctl, field == Window::hscrollbar ? WS_HSCROLL : WS_VSCROLL);
}

// The text of a frame's microhelp bar has another side, too.
void update_direction(FN_CTLDATA& ctl) {
    FN_FieldUpdateStyles(ctl);
    ws_redraw_window(ctl.hwnd, RDW_INVALIDATE | RDW_ALLCHILDREN);
}

void update_state(FN_CTLDATA& ctl, uint32_t field) {
    using enum enums::windowstate;
    constexpr uint32_t STATES = WS_MINIMIZE | WS_MAXIMIZE;
    const auto state = ctl.fields().choice<enums::windowstate>(field);
    const uint32_t style = ws_style(ctl.hwnd);
    if (!ws_is_visible(ctl.hwnd)) { // It will be shown in that state.
        ws_set_style(ctl.hwnd, (style & ~STATES) | (state == minimized   ? WS_MINIMIZE
                                                    : state == maximized ? WS_MAXIMIZE
                                                                         : 0));
        return;
    }
    // A sheet behind another one stays there, unless it is to cover it.
    const FN_CTLREF frame = FN_SheetFrame(ctl);
    const bool is_behind = frame && FN_ActiveSheet(frame->hwnd) != ctl.hwnd;
    ws_show_window(ctl.hwnd, state == maximized   ? SW_SHOWMAXIMIZED
                             : state == minimized ? (is_behind ? SW_MINIMIZE : SW_SHOWMINIMIZED)
                             : is_behind          ? SW_SHOWNOACTIVATE
                             : style & STATES     ? SW_RESTORE
                                                  : SW_SHOW);
    ws_invalidate(ctl.hwnd);
    ws_update_window(ctl.hwnd);
}

void update_center(FN_CTLDATA& ctl) {
    if (!ctl.data<FN_WINDOW_DATA>().center)
        return;
    ws_center_window(ctl.hwnd);
    ws_invalidate(ctl.hwnd, WsErase::No);
    ws_update_window(ctl.hwnd);
}

// A style alone neither lifts a window above the others nor lets it down.
void update_palette_window(FN_CTLDATA& ctl) {
    FN_FieldUpdateExStyleBits(ctl, WS_EX_PALETTEWINDOW);
    const bool stays_on_top = ctl.exStyle & WS_EX_TOPMOST;
    if (!(ws_style(ctl.hwnd) & WS_CHILD) && stays_on_top != bool(ws_ex_style(ctl.hwnd) & WS_EX_TOPMOST))
        ws_set_window_pos(ctl.hwnd, stays_on_top ? WS_TO_TOPMOST : WS_TO_NOT_TOPMOST, {},
                          SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
}

void update_docking(FN_CTLDATA& ctl, uint32_t field) {
    if (FN_WindowInfo(ctl)->kind == FN_WNDKIND::DockingFrame)
        uis_dockframe_set_field(ctl.hwnd, field, FN_DockingValue(ctl.fields(), field));
}

void FN_FieldUpdateWindow(FN_CTLDATA& ctl, uint32_t field) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Window::visible, {update_visible}},
        {FN_FIELD_SET::run(Window::x, Window::height), {FN_FieldUpdateWindowGeometry}},
        {Window::enabled, {FN_FieldUpdateEnabled}},
        {Window::title, {FN_FieldUpdateText}},
        {Window::menuname, {update_menu_name}},
        {Window::menuid, {FN_FieldNotAssignable}},
        {{Window::controlmenu, Window::minbox, Window::maxbox, Window::resizable, Window::border,
          Window::keyboardicon},
         {FN_FieldUpdateStyles}},
        {Window::righttoleft, {update_direction, FN_MenuFollowDirection, FN_ToolBarFieldChanged}},
        {{Window::hscrollbar, Window::vscrollbar}, {update_scroll_bar}},
        {Window::windowstate, {update_state}},
        {Window::backcolor, {FN_FieldUpdateBackColor}},
        {Window::icon, {FN_FieldUpdateIcon}},
        {Window::pointer, {FN_FieldUpdatePointer}},
        {FN_FIELD_SET::run(Window::unitsperline, Window::columnsperpage), {[](FN_CTLDATA& window) {
             FN_SetScrollRanges(window.hwnd);
         }}},
        {Window::bringtotop, {FN_FieldUpdateBringToTop}},
        {Window::toolbarvisible, {FN_ToolBarFieldChanged}},
        {FN_FIELD_SET::run(Window::toolbaralignment, Window::toolbarheight), {FN_ToolBarFieldChanged}},
        {Window::clientedge, {FN_FollowExStyle<WS_EX_CLIENTEDGE>}},
        {Window::palettewindow, {update_palette_window}},
        {Window::contexthelp, {FN_FollowExStyle<WS_EX_CONTEXTHELP>}},
        {Window::center, {update_center}},
        {Window::transparency, {FN_FieldUpdateWindowTransparency}},
        {FN_FIELD_SET::run(Window::tabbeddocumenttabsareacolor, Window::tabbedwindowmouseovertabtextcolor),
         {update_docking}},
    };
    FN_UpdateByRows(ctl, field, ROWS);
}

const FN_CONTROL_CLASS window_class({
    .ids = {classes::window},
    .kind = FN_CTLKIND::None,
    .fill = FN_FieldGetWindow,
    .update = FN_FieldUpdateWindow,
    .coloring = FN_COLORING::Background,
});

// --- MDI clients -------------------------------------------------------------------------------------------

void FN_FieldGetMDIClient(FN_CTLDATA& ctl) {
    using Class = fields::mdiclient;
    const FN_FIELDS in = ctl.fields();
    ctl.className = WS_MDI_CLIENT_CLASS;
    ctl.style = FN_CONTAINER_STYLE | WS_VISIBLE | MDIS_ALLCHILDSTYLES;
    ctl.backColor = in.color(Class::backcolor);
    ctl.bringToTop = in.flag(Class::bringtotop);
}

WsWindow create_mdi_client(FN_CTLDATA& ctl, WsCreation creation) {
    WsMdiClientCreation record = {.first_id = FN_FIRST_SHEET_ID};
    const FN_CTLREF frame = FN_RtActive(ctl.context) ? FN_ActObjFromHwnd(creation.parent) : nullptr;
    if (frame && frame->is(classes::window)) {
        if (FN_WindowInfo(*frame)->kind == FN_WNDKIND::DockingFrame)
            return uis_dock_get_client(creation.parent);
        record.window_menu = FN_WindowInfo(*frame)->window_list_menu;
        creation.style |= frame->style & (WS_HSCROLL | WS_VSCROLL);
        if (creation.style & WS_VSCROLL && frame->fields().flag(fields::window::righttoleft))
            creation.ex_style |= WS_EX_LEFTSCROLLBAR;
    }
    creation.ex_style |= WS_EX_CLIENTEDGE;
    creation.parameter = &record;
    return ws_create_window(creation);
}

void FN_FieldUpdateMDIClient(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::mdiclient;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::visible, {FN_FieldUpdateVisible}},
        {FN_FIELD_SET::run(Class::x, Class::height), {FN_FieldUpdatePosition}},
        {Class::backcolor, {FN_FieldUpdateBackColor}},
        {Class::microhelpheight, {FN_FieldNotAssignable}},
        {Class::bringtotop, {FN_FieldUpdateBringToTop}},
    };
    FN_UpdateByRows(ctl, field, ROWS);
}

// It has no events. The window layer itself activates the next sheet when one goes, and builds the list of
// sheets anew with every WM_MDISETMENU.
FN_ANSWER mdi_client(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    // clang-format off
    case WM_LBUTTONDOWN: case WM_RBUTTONDOWN: case WM_MBUTTONDOWN:
    case WM_NCLBUTTONDOWN: case WM_NCRBUTTONDOWN: case WM_NCMBUTTONDOWN: // clang-format on
        if (const FN_CTLREF frame = FN_ActObjFromHwnd(ctl.owner))
            FN_ToolBarClosePopup(*frame);
        break;
    case WM_MOVE: FN_CtlStorePosition(ctl, fields::mdiclient::x); break;
    case WM_SIZE: FN_CtlStoreSize(ctl, fields::mdiclient::width); break;
    case WM_ERASEBKGND:
        if (FN_WndEraseBkgnd(ctl, message.dc()))
            return 1;
        break;
    }
    const intptr_t answer = message.pass_on();
    if (const WsWindow active = message.number == WM_MDINEXT ? ctl.send(WM_MDIGETACTIVE) : 0)
        ws_redraw_window(active, RDW_INVALIDATE | RDW_ERASE | RDW_UPDATENOW);
    return answer;
}

FN_CONTROL_PROCEDURE(FN_MDIClientWnd, .own_way = mdi_client)

const FN_CONTROL_CLASS mdi_client_class({
    .ids = {classes::mdiclient},
    .kind = FN_CTLKIND::None,
    .fill = FN_FieldGetMDIClient,
    .create = create_mdi_client,
    .update = FN_FieldUpdateMDIClient,
    .procedure = FN_MDIClientWnd,
    .coloring = FN_COLORING::Background,
    .worked_by_keys = false,
});

} // namespace

void FN_FieldUpdateWindowTransparency(FN_CTLDATA& ctl) {
    const int32_t percent = std::clamp(ctl.fields().integer(Window::transparency), 0, FN_INVISIBLE);
    ctl.fields().set_integer(Window::transparency, percent);
    const uint32_t ex_style = ws_ex_style(ctl.hwnd);
    ws_set_ex_style(ctl.hwnd, percent ? ex_style | WS_EX_LAYERED : ex_style & ~WS_EX_LAYERED);
    ws_set_window_opacity(ctl.hwnd, (FN_INVISIBLE - percent) * WS_OPAQUE / FN_INVISIBLE);
}
