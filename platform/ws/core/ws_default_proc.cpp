// What becomes of the messages that a procedure leaves alone, as far as they don't concern the frame.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_records.h"

namespace {

using Record = WsWindowRecord;

// Only WS_CHILD counts here, so a top-level window answers 0. A parent that leaves the message to
// ws_default_proc too passes it on in turn, one level at a time.
intptr_t pass_to_parent(const WsMessage& message) {
    if (!(ws_style(message.window) & WS_CHILD))
        return 0;
    return ws_send(ws_parent(message.window), message.number, message.wparam, message.lparam);
}

bool set_text(WsWindow window, std::u16string_view text) {
    const bool shows_title = ws_with(window, [=](Record& record) {
        record.title = text;
        ws_tell_display(record);
        // A minimized window has its frame redrawn for a new title even when it has no caption.
        return record.has_caption() || record.has(WS_MINIMIZE);
    });
    if (shows_title)
        ws_invalidate_frame(window);
    return ws_is_window(window);
}

// WM_SETICON and WM_GETICON both choose the field here, so they agree on it. Whatever isn't
// ICON_BIG means the small icon.
WsIcon Record::*icon_place(uintptr_t kind) {
    return kind == ICON_BIG ? &Record::big_icon : &Record::small_icon;
}

WsIcon set_icon(WsWindow window, uintptr_t kind, WsIcon icon) {
    const WsIcon before = ws_with(window, [=](Record& record) {
        const WsIcon replaced = std::exchange(record.*icon_place(kind), icon);
        ws_tell_display_icon(record);
        return replaced;
    });
    ws_invalidate_frame(window);
    return before;
}

// Without a class brush nothing is filled, and the false answer tells the sender that the
// background is still to be erased.
bool erase(WsWindow window, WsDc dc) {
    const WsBrush brush = ws_with(window, [](const Record& record) { return record.type->brush; });
    if (brush)
        ws_fill_rect(dc, ws_client_rect(window), brush);
    return brush;
}

WsBrush choose_colors(uint32_t number, WsDc dc) {
    const bool field = number == WM_CTLCOLOREDIT || number == WM_CTLCOLORLISTBOX;
    // The same index serves the background color and the returned brush, so text blends with the
    // area around it. WM_CTLCOLOREDIT gives COLOR_WINDOW, WM_CTLCOLORSTATIC gives COLOR_BTNFACE.
    const WsColorIndex back = field                            ? COLOR_WINDOW
                              : number == WM_CTLCOLORSCROLLBAR ? COLOR_SCROLLBAR
                                                               : COLOR_BTNFACE;
    ws_set_text_color(dc, ws_color(COLOR_WINDOWTEXT));
    ws_set_back_color(dc, ws_color(back));
    return ws_system_brush(back);
}

// The ancestors have the first word; only the window under the pointer falls back on its class.
bool choose_cursor(const WsMessage& message) {
    if (pass_to_parent(message))
        return true;
    // An ancestor that runs this for a child's message finds the child in wparam and answers false
    // without touching the cursor, so the choice comes back down to the child.
    if (message.wparam == message.window) {
        const WsCursor own =
            ws_with(message.window, [](const Record& record) { return record.type->cursor; });
        ws_set_cursor(own && ws_low(message.lparam) == HTCLIENT ? own : ws_stock_cursor(IDC_ARROW));
    }
    return false;
}

intptr_t answer_mouse_activate(const WsMessage& message) {
    if (const intptr_t answer = pass_to_parent(message))
        return answer;
    // This is never 0, so a child whose ancestors all leave the message alone gets the answer of
    // its top-level window, and its own WS_EX_NOACTIVATE isn't looked at.
    return ws_ex_style(message.window) & WS_EX_NOACTIVATE ? MA_NOACTIVATE : MA_ACTIVATE;
}

// WM_MOVE and WM_SIZE come from here, so a procedure that keeps WM_WINDOWPOSCHANGED to itself
// doesn't get them this way.
void report_position(WsWindow window, const WsWindowPos* pos) {
    if (pos && !(pos->flags & SWP_NOCLIENTMOVE))
        ws_send_move(window);
    if (pos && !(pos->flags & SWP_NOCLIENTSIZE))
        ws_send_size(window);
}

} // namespace

intptr_t ws_default_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const WsMessage message = {window, number, wparam, lparam};
    if (!ws_is_window(window))
        return 0;
    // Since 0 can be a real answer of the frame, only an empty optional lets the message go on to
    // the switch.
    if (const std::optional<intptr_t> answer = ws_frame_default(message))
        return *answer;

    constexpr WsPoint NO_POINT = {-1, -1};
    const auto dc = static_cast<WsDc>(wparam);
    switch (number) {
    // Consent is the default. A 0 for WM_NCACTIVATE, for one, makes ws_activate stay with the old
    // window unless it is forced.
    case WM_NCCREATE:
    case WM_NCACTIVATE:
    case WM_QUERYOPEN:
    case WM_QUERYENDSESSION: return true;
    case WM_CLOSE: ws_destroy_window(window); break;
    case WM_WINDOWPOSCHANGED: report_position(window, ws_record<const WsWindowPos>(lparam)); break;

    case WM_SETTEXT: return set_text(window, ws_text(lparam));
    case WM_GETTEXT: return ws_answer_text(ws_stored_text(window), wparam, lparam);
    case WM_GETTEXTLENGTH: return std::ssize(ws_stored_text(window));
    case WM_SETICON: return set_icon(window, wparam, static_cast<WsIcon>(lparam));
    case WM_GETICON: return ws_with(window, icon_place(wparam));
    case WM_QUERYDRAGICON: return ws_caption_icon(window);

    case WM_PAINT:
        // The unnamed WsPaint ends with its own statement, so nothing is drawn between its start
        // and its end.
        if (!dc)
            WsPaint{window};
        break;
    case WM_ERASEBKGND:
    case WM_ICONERASEBKGND: return erase(window, dc);
    case WM_SETREDRAW: ws_set_redraw(window, wparam); break;
    case WM_PRINT: ws_default_print(window, dc, static_cast<uint32_t>(lparam)); break;
    case WM_PRINTCLIENT: ws_print_parts(window, dc, static_cast<uint32_t>(lparam), nullptr); break;
    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORBTN:
    case WM_CTLCOLORDLG:
    case WM_CTLCOLORSCROLLBAR:
    case WM_CTLCOLORSTATIC: return choose_colors(number, dc);

    case WM_CANCELMODE:
        // The capture may lie in another window, which keeps it.
        if (ws_capture() == window)
            ws_release_capture();
        break;
    case WM_MOUSEACTIVATE: return answer_mouse_activate(message);
    case WM_SETCURSOR: return choose_cursor(message);
    case WM_KEYUP: // Unlike a key that goes down, it isn't handed on from control to container.
        // The point (-1, -1) says that the menu was asked for by key and not at a place of the
        // pointer.
        if (wparam == VK_APPS)
            ws_send(window, WM_CONTEXTMENU, window, ws_pack(NO_POINT));
        break;
    case WM_RBUTTONUP:
        // The button message has its point in client coordinates, but WM_CONTEXTMENU carries
        // screen coordinates.
        ws_send(window, WM_CONTEXTMENU, window,
                ws_pack(ws_client_to_screen(window, ws_unpack_point(lparam))));
        break;
    // This goes to ws_parent whatever the style, while the messages below stop at a window without
    // WS_CHILD.
    case WM_HELP: return ws_send(ws_parent(window), number, wparam, lparam);
    case WM_CONTEXTMENU:
    case WM_MOUSEWHEEL:
    case WM_CHANGEUISTATE: return pass_to_parent(message);
    }
    return 0;
}
