/*
 * Builds a window's system menu when it is first asked for, judges whether a command applies, and
 * carries commands out. The menu's handle lives in the window's frame state, where the check for
 * greyed or removed items finds it; as long as there is no menu, the styles alone decide. Carrying
 * out a command asks neither check, so a caller that needs one has to ask it first. The work
 * itself goes to the code for showing, dragging, menus and scroll bars.
 */
#include "ws/frame/ws_system_command.h"

#include "shr/text/shr_texts.h"
#include "ws/draw/ws_icon.h"
#include "ws/frame/ws_frame_state.h"
#include "ws/frame/ws_mouse_loop.h"
#include "ws/frame/ws_scroll_bar.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/menus/ws_menu_tracking.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"

namespace {

WsMenu make_system_menu(WsWindow window) {
    const bool sheet = ws_ex_style(window) & WS_EX_MDICHILD;
    const WsMenuItem separator = {.type = MF_SEPARATOR};
    std::vector<WsMenuItem> items = {
        {SC_RESTORE, shr_text(ShrText::RestoreWindow)},
        {SC_MOVE, shr_text(ShrText::MoveWindow)},
        {SC_SIZE, shr_text(ShrText::SizeWindow)},
        {SC_MINIMIZE, shr_text(ShrText::MinimizeWindow)},
        {SC_MAXIMIZE, shr_text(ShrText::MaximizeWindow)},
        separator,
        {.id = SC_CLOSE,
         .text = shr_text(ShrText::CloseWindow) + std::u16string(sheet ? u"\tCtrl+F4" : u"\tAlt+F4"),
         .state = MF_DEFAULT}};
    if (sheet)
        items.insert(
            items.end(),
            {separator, {SC_NEXTWINDOW, shr_text(ShrText::NextWindow) + std::u16string(u"\tCtrl+F6")}});
    return ws_create_system_menu(window, std::move(items));
}

// The next click asks for help on what it meets.
void ask_for_help(WsWindow window) {
    const WsCursor before = ws_set_cursor(ws_stock_cursor(IDC_HELP));
    const WsMouseLoop::End end = WsMouseLoop{.button_is_held = false}.run(window);
    // Put back before WM_HELP goes out, so the target doesn't answer under the help cursor.
    ws_set_cursor(before);
    const WsPoint point = ws_message_position();
    const WsWindow target = end == WsMouseLoop::End::Finished ? ws_window_at(point) : 0;
    const WsHelpInfo info = {HELPINFO_WINDOW, ws_window_id(target), target, point};
    ws_send(target, WM_HELP, 0, ws_address(&info));
}

} // namespace

WsMenu ws_system_menu(WsWindow window) {
    if (!(ws_style(window) & WS_SYSMENU))
        return 0;
    WsMenu menu = ws_frame_state(window).system_menu;
    if (ws_is_menu(menu))
        return menu;
    // Made outside the change of the frame state, which then has no more to do than compare and
    // store.
    const WsMenu made = make_system_menu(window);
    // Another thread may have made one meanwhile.
    ws_change_frame(window, [&](WsFrameState& state) {
        // The handle is still the one read above, so nobody came first and ours goes in. Otherwise
        // the other thread's menu stays and is returned.
        if (state.system_menu == menu)
            state.system_menu = made;
        menu = state.system_menu;
    });
    // Ours came too late and no window refers to it.
    if (menu != made)
        ws_drop_menu(made);
    return menu;
}

// The command must come without its low four bits: 0xF001 is not SC_SIZE (0xF000) and would be let
// through by the default.
bool ws_command_fits(WsWindow window, uint32_t command) {
    const uint32_t style = ws_style(window);
    const bool normal = !(style & (WS_MINIMIZE | WS_MAXIMIZE));
    switch (command) {
    case SC_RESTORE: return !normal;
    case SC_MOVE: return !(style & WS_MAXIMIZE);
    case SC_SIZE: return normal && style & WS_THICKFRAME;
    case SC_MINIMIZE: return style & WS_MINIMIZEBOX && !(style & WS_MINIMIZE);
    case SC_MAXIMIZE: return style & WS_MAXIMIZEBOX && !(style & WS_MAXIMIZE);
    default: return true;
    }
}

bool ws_allows_command(WsWindow window, uint32_t command) {
    const WsMenu menu = ws_frame_state(window).system_menu;
    // The menu as it is built here has no item for context help, so looking that up would refuse
    // it.
    if (command == SC_CONTEXTHELP || !ws_is_menu(menu))
        return ws_command_fits(window, command);
    const std::optional<WsMenuItem> item = ws_menu_item(menu, ws_by_command(command));
    return item && ws_is_choosable(*item) && ws_command_fits(window, command);
}

void ws_run_system_command(WsWindow window, uint32_t command, intptr_t lparam) {
    const uint32_t detail = command & ~SC_MASK & UINT16_MAX;
    // What lparam holds depends on the command: a character for SC_KEYMENU, a packed point for
    // SC_MOUSEMENU and the scroll bars. Codes without a case have no effect here.
    switch (command & SC_MASK) {
    case SC_MINIMIZE: ws_show_window(window, SW_MINIMIZE); break;
    case SC_MAXIMIZE: ws_show_window(window, SW_MAXIMIZE); break;
    case SC_RESTORE: ws_show_window(window, SW_RESTORE); break;
    case SC_CLOSE: ws_send(window, WM_CLOSE); break;
    case SC_CONTEXTHELP: ask_for_help(window); break;
    case SC_KEYMENU: ws_open_menu_by_key(window, static_cast<char16_t>(lparam)); break;
    case SC_MOUSEMENU: ws_open_menu_by_mouse(window, ws_unpack_point(lparam)); break;
    case SC_HSCROLL: WsScrollBar(window, WsBar::Horizontal).track(ws_unpack_point(lparam)); break;
    case SC_VSCROLL: WsScrollBar(window, WsBar::Vertical).track(ws_unpack_point(lparam)); break;
    // Scripts send the next two without a point, to let the user drag a window by its client area.
    case SC_MOVE:
        // 0xF012 drags by the caption, while plain SC_MOVE (0xF010) leaves the moving to the arrow
        // keys.
        if (detail)
            ws_drag_window(window, HTCAPTION, ws_message_position());
        else
            ws_move_window_by_keys(window);
        break;
    case SC_SIZE:
        // Both sets of constants name the edges in the same order, so a shift is enough:
        // WMSZ_BOTTOMRIGHT is 8, and 8 - 1 + 10 gives 17, HTBOTTOMRIGHT.
        if (detail >= WMSZ_LEFT && detail <= WMSZ_BOTTOMRIGHT)
            ws_drag_window(window, static_cast<WsHit>(detail - WMSZ_LEFT + HTLEFT), ws_message_position());
        else
            ws_size_window_by_keys(window);
        break;
    }
}
