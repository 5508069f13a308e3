// Default processing of the messages that concern a window's frame. The mouse and the keys only choose a
// system command here, so that a procedure can see and refuse each of them.
#include "ws/draw/ws_icon.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/frame/ws_frame_layout.h"
#include "ws/frame/ws_mouse_loop.h"
#include "ws/frame/ws_scroll_bar.h"
#include "ws/frame/ws_system_command.h"
#include "ws/menus/ws_menu_layout.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/menus/ws_menu_tracking.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"

namespace {

// --- Shape -------------------------------------------------------------------------------------------------

void measure(WsWindow window, WsRect& rect) {
    // Turns the window's rectangle into that of its client area, in the same coordinates. The
    // height of the menu bar depends on the width inside the border, which a first layout without
    // the bar supplies; the bar has no influence on that width.
    WsFrameStyle style = {ws_style(window), ws_ex_style(window)};
    if (ws_window_menu(window) && !(style.style & WS_MINIMIZE))
        style.bar_height =
            ws_bar_layout(window, WsFrameLayout(rect.size(), style).inside.width())->size.height;
    // WsFrameLayout::of works from this record, so painting and hit testing agree with the client
    // area measured here even if the style changes later.
    ws_change_frame(window, [&](WsFrameState& state) { state.measured = style; });
    rect = WsFrameLayout(rect.size(), style).client.moved(rect.origin());
}

WsHit hit_test(WsWindow window, WsPoint point) {
    // The real client area comes first, as a procedure may have chosen another than the layout
    // would.
    if (ws_client_screen_rect(window).contains(point))
        return HTCLIENT;
    const WsFrameLayout layout = WsFrameLayout::of(window);
    const WsHit hit = layout.hit(point - ws_window_rect(window).origin());
    // The corner between the scroll bars works as a sizing corner while the window can be sized.
    // It lies at the left if the vertical bar does.
    if (hit == HTSIZE && ws_command_fits(window, SC_SIZE))
        return layout.corner.left < layout.client.left ? HTBOTTOMLEFT : HTBOTTOMRIGHT;
    return hit == HTCLIENT ? HTBORDER : hit; // The procedure has made its client area smaller.
}

bool is_edge(uintptr_t hit) {
    return hit >= HTLEFT && hit <= HTBOTTOMRIGHT;
}

WsCursor edge_cursor(uint32_t hit) {
    // In the order of the hit codes from HTLEFT on: left, right, top, top left, top right, bottom,
    // bottom left, bottom right. HTTOPLEFT is three after HTLEFT and gets IDC_SIZENWSE. The caller
    // must have checked is_edge, or the index leaves the table.
    constexpr WsStockCursor CURSORS[] = {IDC_SIZEWE,   IDC_SIZEWE, IDC_SIZENS,   IDC_SIZENWSE,
                                         IDC_SIZENESW, IDC_SIZENS, IDC_SIZENESW, IDC_SIZENWSE};
    return ws_stock_cursor(CURSORS[hit - HTLEFT]);
}

// --- The mouse ---------------------------------------------------------------------------------------------

WsFramePart live_part_at(WsWindow window, uintptr_t hit, WsPoint point) {
    switch (hit) {
    case HTHSCROLL: return WsScrollBar(window, WsBar::Horizontal).part_at(point);
    case HTVSCROLL: return WsScrollBar(window, WsBar::Vertical).part_at(point);
    // On the bar but over no item, the index is -1.
    case HTMENU: return {HTMENU, ws_bar_item_at(window, point).value_or(-1)};
    case HTCLOSE:
    case HTMINBUTTON:
    case HTMAXBUTTON:
    case HTHELP: return {static_cast<WsHit>(hit)};
    // An empty part, which as the hot part puts out whatever was lit before.
    default: return {};
    }
}

void offer(WsWindow window, uint32_t command, WsPoint point, uint32_t detail = 0) {
    // The detail travels in the low bits of the command, as the edge does with SC_SIZE.
    if (ws_allows_command(window, command))
        ws_send(window, WM_SYSCOMMAND, command + detail, ws_pack(point));
}

// Follows the mouse until the button is let go. The caption button looks pressed only while the
// pointer is over it, and its command goes out only if the loop finished normally with the pointer
// still there.
void hold_button(WsWindow window, const WsCaptionButton& button, WsPoint start) {
    if (!ws_allows_command(window, button.command))
        return;
    // The layout counts from the window's corner, the pointer from that of the screen.
    const WsRect rect = button.rect.moved(ws_window_rect(window).origin());
    WsPoint pointer;
    const auto follow = [&](WsPoint point) {
        pointer = point;
        ws_set_pressed_part(window, {rect.contains(point) ? button.hit : HTNOWHERE});
        return true;
    };
    // Shows the button pressed at once and gives `pointer` a value, even if the mouse never moves.
    follow(start);
    const WsMouseLoop::End end = WsMouseLoop{.moved = follow}.run(window);
    // Before the command is offered, and also after a loop that was broken off.
    ws_set_pressed_part(window, {});
    if (end == WsMouseLoop::End::Finished && rect.contains(pointer))
        offer(window, button.command, pointer);
}

void press(WsWindow window, uintptr_t hit, WsPoint point) {
    const auto command = [&](uint32_t base) {
        // Sent without the check that offer makes; the hit code in the low bits tells where the
        // press came from.
        ws_send(window, WM_SYSCOMMAND, base + hit, ws_pack(point));
    };
    ws_set_hot_part(window, {});
    switch (hit) {
    case HTSYSMENU:
    case HTMENU: return command(SC_MOUSEMENU);
    case HTHSCROLL: return command(SC_HSCROLL);
    case HTVSCROLL: return command(SC_VSCROLL);
    case HTCAPTION:
        if (ws_style(window) & WS_CHILD)
            ws_bring_to_top(window);
        return offer(window, SC_MOVE, point, HTCAPTION);
    case HTCLOSE:
    case HTMINBUTTON:
    case HTMAXBUTTON:
    case HTHELP:
        if (const auto button = WsFrameLayout::of(window).button(static_cast<WsHit>(hit)))
            hold_button(window, *button, point);
        return;
    }
    // The edges of WMSZ_LEFT and those of HTLEFT run in the same order, so the distance carries
    // over: HTTOP is two after HTLEFT and gives WMSZ_TOP, two after WMSZ_LEFT.
    if (is_edge(hit))
        offer(window, SC_SIZE, point, hit - HTLEFT + WMSZ_LEFT);
}

void press_again(WsWindow window, uintptr_t hit, WsPoint point) {
    if (hit == HTCAPTION)
        offer(window, ws_command_fits(window, SC_RESTORE) ? SC_RESTORE : SC_MAXIMIZE, point);
    else if (hit == HTSYSMENU)
        offer(window, SC_CLOSE, point);
    else
        press(window, hit, point);
}

// --- The keys ----------------------------------------------------------------------------------------------

// Alt or F10, while it is down and nothing else has come: no key, no button or wheel of the mouse, no other
// window, and nothing that the desktop has taken for itself. Its release then leads to the menu. F10 with
// Shift is kept as VK_APPS, the key for which it stands in.
thread_local uint32_t menu_key = 0;

bool any_key_is_down() {
    for (uint32_t key = 1; key < WS_KEY_COUNT; key++) {
        if (ws_key_is_down(key))
            return true;
    }
    return false;
}

void key_down(const WsMessage& message) {
    const uint32_t key = message.wparam;
    // A repeat must not set menu_key again after a click or another key has cleared it.
    if (message.lparam & WS_KEY_WAS_DOWN && (key == VK_MENU || key == VK_F10))
        return;
    // Any other key clears it. Thus F4 pressed with Alt also keeps the release of Alt from opening
    // the menu.
    menu_key = key == VK_F10 && ws_key_is_down(VK_SHIFT) ? VK_APPS
               : key == VK_MENU || key == VK_F10         ? key
                                                         : 0;
    const WsWindow top = ws_top_level(message.window);
    if (key == VK_F4 && message.lparam & WS_KEY_WITH_ALT && ws_allows_command(top, SC_CLOSE))
        ws_post(top, WM_SYSCOMMAND, SC_CLOSE);
}

void key_up(const WsMessage& message) {
    if (menu_key == VK_APPS && message.wparam == VK_SHIFT)
        return; // The two may be released in any order.
    // Whatever key is released, the wait is over; only the release of the waiting key itself, with
    // no other key down, opens the menu.
    const uint32_t waiting = std::exchange(menu_key, 0);
    if (waiting && waiting == message.wparam && !any_key_is_down())
        ws_send(ws_top_level(message.window), WM_SYSCOMMAND, SC_KEYMENU);
    // F10 with Shift ends as a release of VK_APPS. menu_key is already 0, so this message does
    // nothing in key_up if it comes by here again.
    if (waiting == VK_APPS && message.wparam == VK_F10)
        ws_default_proc(message.window, WM_KEYUP, VK_APPS, message.lparam);
}

// Looks at the messages that default processing goes on with.
void watch(const WsMessage& message) {
    switch (message.number) {
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN: return key_down(message);
    case WM_KEYUP:
    case WM_SYSKEYUP: return key_up(message);
    case WM_CANCELMODE: return ws_end_menu_of(message.window);
    case WM_NCCREATE:
        if (const auto* creation = ws_record<WsCreation>(message.lparam); creation && creation->menu)
            ws_attach_menu(message.window, creation->menu);
        return;
    }
}

} // namespace

void ws_frame_forget_menu_key() {
    // The variable belongs to the thread, so only the caller's own is cleared.
    menu_key = 0;
}

void ws_frame_pointer_left(WsWindow window) {
    ws_set_hot_part(window, {});
}

std::optional<intptr_t> ws_frame_default(const WsMessage& message) {
    const WsWindow window = message.window;
    // Read only in the cases of the hit test and the mouse; for the others lparam holds something
    // else.
    const WsPoint point = ws_unpack_point(message.lparam);
    switch (message.number) {
    case WM_NCCALCSIZE:
        if (WsRect* rect = ws_record<WsRect>(message.lparam))
            measure(window, *rect);
        return 0;
    case WM_NCHITTEST: return hit_test(window, point);
    case WM_NCPAINT: ws_paint_frame(window, ws_window_dc(window)); return 0;
    case WM_NCACTIVATE:
        // The state changes before the frame is made invalid, so that the repaint finds the new
        // one.
        ws_change_frame(window, [&](WsFrameState& state) { state.active = message.wparam; });
        ws_invalidate_frame(window);
        return true;
    case WM_SETCURSOR:
        // Only for this window's own edges: wparam names the window under the pointer, which may
        // be a child.
        if (message.wparam != window || !is_edge(ws_low(message.lparam)))
            return std::nullopt;
        ws_set_cursor(edge_cursor(ws_low(message.lparam)));
        return true;
    case WM_NCMOUSEMOVE: ws_set_hot_part(window, live_part_at(window, message.wparam, point)); return 0;
    case WM_NCLBUTTONDOWN: press(window, message.wparam, point); return 0;
    case WM_NCLBUTTONDBLCLK: press_again(window, message.wparam, point); return 0;
    case WM_NCRBUTTONUP:
        if (message.wparam == HTCAPTION || message.wparam == HTSYSMENU)
            ws_track_popup_menu(ws_system_menu(window), window, point, TPM_RIGHTBUTTON);
        return 0;
    case WM_SYSCOMMAND: ws_run_system_command(window, message.wparam, message.lparam); return 0;
    case WM_SYSCHAR:
        // Alt has now served for a character, so its release must not open the menu as well.
        // Control characters, below the blank, end here without a command.
        menu_key = 0;
        if (message.lparam & WS_KEY_WITH_ALT && message.wparam >= u' ')
            ws_send(ws_top_level(window), WM_SYSCOMMAND, SC_KEYMENU, message.wparam);
        return 0;
    default: watch(message); return std::nullopt;
    }
}
