// The updaters of windows and of the application.
#include "builtins/values/fnunits.h"
#include "controls/menus/fnmenu.h"
#include "controls/toolbars/fntoolbarsettings.h"
#include "host/events/fnstore.h"
#include "host/run/fntask.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "shr/files/shr_cut.h"
#include "uis/uis_dock.h"
#include "ws/ws_input.h"
#include "ws/ws_menu.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

#include <algorithm>

namespace {

using Window = fields::window;

// Sheets are left out, so assigning `visible` to one has no effect on its window from here.
void update_visible(FN_CTLDATA& ctl) {
    if (FN_WindowInfo(ctl)->kind != FN_WNDKIND::Sheet)
        FN_FieldUpdateVisible(ctl);
}

// A window that can't take the new value tells the fields what it has instead.
void FN_FieldUpdateWindowGeometry(FN_CTLDATA& ctl, uint32_t field) {
    // A maximized window can be neither moved nor resized, so its field gets the real value back.
    // A minimized one can't be resized either, but its position may still be assigned.
    const bool moves = field == Window::x || field == Window::y;
    if (moves && ws_is_maximized(ctl.hwnd))
        return FN_CtlStorePosition(ctl, Window::x);
    if (!moves && (ws_is_maximized(ctl.hwnd) || ws_is_minimized(ctl.hwnd)))
        return FN_CtlStoreSize(ctl, Window::width);

    const WsRect now = ws_rect_in_parent(ctl.hwnd);
    // Only the assigned field is converted from units; the other three come from the live window,
    // so an old value in the descriptor can't shift anything else. With `width` assigned, `x`, `y`
    // and `height` keep the pixels of `now`.
    const auto pixels = [&](uint32_t which, FN_CONVERSION conversion, int32_t live) {
        return which == field ? FN_ConvertUnits(ctl.fields().integer(field), conversion) : live;
    };
    ctl.x = pixels(Window::x, FN_X_UNITS_TO_PIXELS, now.left);
    ctl.y = pixels(Window::y, FN_Y_UNITS_TO_PIXELS, now.top);
    ctl.width = pixels(Window::width, FN_X_UNITS_TO_PIXELS, now.width());
    ctl.height = pixels(Window::height, FN_Y_UNITS_TO_PIXELS, now.height());
    // An assignment that comes to the same pixels moves nothing. Otherwise the flag holds back the
    // pair that wasn't meant: SWP_NOSIZE for a move, SWP_NOMOVE for a resize.
    if (ctl.rect() != now)
        ws_set_window_pos(ctl.hwnd, 0, ctl.rect(),
                          SWP_NOZORDER | SWP_NOACTIVATE | (moves ? SWP_NOSIZE : SWP_NOMOVE));
}

// The one change that an assignment can make is to take the menu away.
void update_menu_name(FN_CTLDATA& ctl, uint32_t field) {
    const FN_WNDINFO& info = *FN_WindowInfo(ctl);
    const std::u16string name = ctl.fields().text(field);
    // The menu goes only if there is one, the name is blank after trimming and the window is
    // neither a frame nor a sheet. Every other case, a blank name without a menu included, ends in
    // FN_FieldNotAssignable.
    if (ws_window_menu(ctl.hwnd) && shr_str_trim(name, false).empty() && !info.is_frame() && !info.is_sheet())
        FN_MenuRemove(ctl);
    else
        FN_FieldNotAssignable(ctl, field);
}

void update_scroll_bar(FN_CTLDATA& ctl, uint32_t field) {
    if (FN_WindowInfo(ctl)->is_frame())
        return FN_FieldNotAssignable(ctl, field);
    // Whatever isn't `hscrollbar` is taken for the vertical bar, so the table in
    // FN_FieldUpdateWindow must send only these two fields here.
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
    // Read before anything is shown, since the choice of SW_RESTORE below depends on the state
    // that the window is leaving.
    const uint32_t style = ws_style(ctl.hwnd);
    if (!ws_is_visible(ctl.hwnd)) { // It will be shown in that state.
        // Both state bits are cleared before one is set, so a window never carries the two
        // together; the normal state leaves both off.
        ws_set_style(ctl.hwnd, (style & ~STATES) | (state == minimized   ? WS_MINIMIZE
                                                    : state == maximized ? WS_MAXIMIZE
                                                                         : 0));
        return;
    }
    // A sheet behind another one stays there, unless it is to cover it.
    const FN_CTLREF frame = FN_SheetFrame(ctl);
    const bool is_behind = frame && FN_ActiveSheet(frame->hwnd) != ctl.hwnd;
    // The first match decides, so maximizing ignores `is_behind`. An active window that has
    // WS_MAXIMIZE and is to be normal gets SW_RESTORE, but a sheet behind another gets
    // SW_SHOWNOACTIVATE, which leaves the activation alone.
    ws_show_window(ctl.hwnd, state == maximized   ? SW_SHOWMAXIMIZED
                             : state == minimized ? (is_behind ? SW_MINIMIZE : SW_SHOWMINIMIZED)
                             : is_behind          ? SW_SHOWNOACTIVATE
                             : style & STATES     ? SW_RESTORE
                                                  : SW_SHOW);
    ws_invalidate(ctl.hwnd);
    ws_update_window(ctl.hwnd);
}

void update_center(FN_CTLDATA& ctl) {
    // Turning `center` off leaves the window where it is.
    if (!ctl.data<FN_WINDOW_DATA>().center)
        return;
    ws_center_window(ctl.hwnd);
    ws_invalidate(ctl.hwnd, WsErase::No);
    ws_update_window(ctl.hwnd);
}

void update_docking(FN_CTLDATA& ctl, uint32_t field) {
    if (FN_WindowInfo(ctl)->kind == FN_WNDKIND::DockingFrame)
        uis_dockframe_set_field(ctl.hwnd, field, FN_DockingValue(ctl.fields(), field));
}

// --- Toolbars ----------------------------------------------------------------------------------------------

// The application's settings are for its frames, and without any for its main windows.
template <class Action>
void for_toolbar_windows(COB_THIS* ctx, Action action) {
    std::vector<WsWindow> windows = FN_CollectWindowsOfType(ctx, FN_WNDKIND::Frame);
    if (windows.empty())
        windows = FN_CollectWindowsOfType(ctx, FN_WNDKIND::Main);
    // The list holds bare handles, and each is looked up just before its turn, so a window whose
    // descriptor has gone by then is skipped.
    for (const WsWindow window : windows) {
        if (const FN_CTLREF ctl = FN_ActObjFromHwnd(window))
            action(*ctl);
    }
}

} // namespace

void FN_FieldUpdateWindowTransparency(FN_CTLDATA& ctl) {
    const int32_t percent = std::clamp(ctl.fields().integer(Window::transparency), 0, FN_INVISIBLE);
    // The clamped number goes back into the field, so a script reads what is in force: -5 becomes
    // 0.
    ctl.fields().set_integer(Window::transparency, percent);
    const uint32_t ex_style = ws_ex_style(ctl.hwnd);
    // Windows applies an opacity only to a layered window, so the style comes first. At 0 the
    // layering is taken off again.
    ws_set_ex_style(ctl.hwnd, percent ? ex_style | WS_EX_LAYERED : ex_style & ~WS_EX_LAYERED);
    // Multiplying before dividing keeps the integer steps fine: 0 gives WS_OPAQUE, FN_INVISIBLE
    // gives 0.
    ws_set_window_opacity(ctl.hwnd, (FN_INVISIBLE - percent) * WS_OPAQUE / FN_INVISIBLE);
}

// Each row ties one field, a set or a run of fields to its updaters. A run depends on how the
// fields are numbered: FN_FieldUpdateWindowGeometry takes whatever isn't `x` or `y` for a size, so
// a field numbered between `x` and `height` would be treated as one.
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
             // FN_SetScrollRanges takes a handle and not a descriptor, so it needs this wrapper to
             // fit the table.
             FN_SetScrollRanges(window.hwnd);
         }}},
        {Window::bringtotop, {FN_FieldUpdateBringToTop}},
        {Window::toolbarvisible, {FN_ToolBarFieldChanged}},
        {FN_FIELD_SET::run(Window::toolbaralignment, Window::toolbarheight), {FN_ToolBarFieldChanged}},
        {Window::clientedge, {FN_FollowExStyle<WS_EX_CLIENTEDGE>}},
        {Window::palettewindow, {FN_FollowExStyle<WS_EX_PALETTEWINDOW>}},
        {Window::contexthelp, {FN_FollowExStyle<WS_EX_CONTEXTHELP>}},
        {Window::center, {update_center}},
        {Window::transparency, {FN_FieldUpdateWindowTransparency}},
        {FN_FIELD_SET::run(Window::tabbeddocumenttabsareacolor, Window::tabbedwindowmouseovertabtextcolor),
         {update_docking}},
    };
    FN_UpdateByRows(ctl, field, ROWS);
}

void FN_FieldUpdateApplication(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    using Class = fields::application;
    constexpr uint32_t MS_PER_SECOND = 1000;
    // Only the instance that the task has as its application may change windows and the timeout;
    // assignments to any other end here.
    if (instance != ctx->taskinfo->application)
        return;
    const FN_FIELDS in = {ctx, instance};
    if (field == Class::toolbartext || field == Class::toolbartips) {
        const auto show = field == Class::toolbartext ? FN_ToolBarShowText : FN_ToolBarShowTips;
        // The flag is read once, when the lambda is made, so each window gets the same value.
        for_toolbar_windows(ctx, [show, on = in.flag(field)](FN_CTLDATA& window) { show(window, on); });
    } else if (field == Class::toolbarframetitle || field == Class::toolbarsheettitle) {
        for_toolbar_windows(ctx, [field, title = in.text(field)](FN_CTLDATA& window) {
            FN_ToolBarSetTitle(window, title, field == Class::toolbarframetitle);
        });
    } else if (field == Class::ddetimeout) {
        // The field counts seconds and the task milliseconds: 10 becomes 10000.
        ctx->taskinfo->dde_timeout = in.integer(field) * MS_PER_SECOND;
    }
}
