// How a thread turns its input into messages. An input is first aimed, which finds its window and may be
// done many times; only when it is taken does it change the state of the keys, activate, and set the cursor.
#include "ws/core/ws_core.h"

namespace {

using Kind = WsInput::Kind;

// Worked out anew at each look, because focus, capture and windows may change while the input
// waits.
struct Aim {
    WsMessage message;         // Without a window, nobody gets the input.
    int32_t part = HTCLIENT;   // This and the next two are for the mouse.
    uint32_t plain_number = 0; // the message that a first click in the client area would give
    bool captured = false;
};

bool is_mouse(const WsInput& input) {
    return input.kind == Kind::Move || input.kind == Kind::Button || input.kind == Kind::Wheel;
}

// A first sieve by kind, before the costlier aiming. Whether the exact number passes is settled by
// ws_passes once it is known.
bool may_pass(const WsFilter& filter, const WsInput& input) {
    const auto meets = [&](uint32_t first, uint32_t last) {
        return filter.first <= last && filter.last >= first;
    };
    if (is_mouse(input))
        return meets(WM_MOUSEFIRST, WM_MOUSELAST) || meets(WM_NCMOUSEMOVE, WM_NCMBUTTONDBLCLK);
    // Errands run only for a loop that takes nearly everything. One that waits just for keys or
    // the mouse leaves them in the queue.
    if (input.kind == Kind::Errand)
        return filter.first == WM_NULL && filter.last >= WM_MOUSELAST;
    return meets(WM_KEYFIRST, WM_KEYLAST);
}

// --- Aiming ------------------------------------------------------------------------------------------------

Aim aim_key(const WsInput& input) {
    if (input.place)
        return {{input.place, WM_CHAR, input.code, 1}};
    const WsWindow focus = ws_focus();
    const WsWindow window = focus ? focus : ws_active_window();
    // A window with the focus must still be able to keep it, while an active one that stands in
    // for it only has to be enabled, even if it is hidden or minimized.
    if (focus ? !ws_can_focus(focus) : !ws_is_enabled(window)) // It may lie in another thread's window.
        return {};
    if (input.kind == Kind::Character)
        return {{window, WM_CHAR, input.code, 1}};
    const bool alt = input.keys[VK_MENU];
    // Alt with F gives WM_SYSKEYDOWN, but with Ctrl held as well it is WM_KEYDOWN. VK_MENU is
    // tested by its code too, so that the release of Alt counts even when keys no longer shows it
    // down.
    const bool system = !input.keys[VK_CONTROL] && (alt || input.code == VK_MENU || input.code == VK_F10);
    const uint32_t number =
        input.down ? (system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (system ? WM_SYSKEYUP : WM_KEYUP);
    // The 1 added below is the repeat count. A held key that repeats adds WS_KEY_WAS_DOWN, and a
    // release adds both bits.
    const uint32_t history = !input.down      ? WS_KEY_WAS_DOWN | WS_KEY_RELEASED
                             : input.repeated ? WS_KEY_WAS_DOWN
                                              : 0;
    return {{window, number, input.code, 1 | history | (alt ? WS_KEY_WITH_ALT : 0)}};
}

uint32_t mouse_keys(const WsInput& input) {
    static constexpr std::pair<uint32_t, uint32_t> BITS[] = {{VK_LBUTTON, MK_LBUTTON},
                                                             {VK_RBUTTON, MK_RBUTTON},
                                                             {VK_MBUTTON, MK_MBUTTON},
                                                             {VK_SHIFT, MK_SHIFT},
                                                             {VK_CONTROL, MK_CONTROL}};
    uint32_t bits = 0;
    // These are the keys as they were when the input was queued, not as they are now.
    for (const auto& [key, bit] : BITS)
        bits |= input.keys[key] ? bit : 0;
    return bits;
}

uint32_t plain_number(const WsInput& input) {
    if (input.kind != Kind::Button)
        return input.kind == Kind::Move ? WM_MOUSEMOVE : WM_MOUSEWHEEL;
    const uint32_t down = input.code == VK_LBUTTON   ? WM_LBUTTONDOWN
                          : input.code == VK_RBUTTON ? WM_RBUTTONDOWN
                                                     : WM_MBUTTONDOWN;
    // The three buttons have their numbers in the same order, so one distance serves them all:
    // WM_RBUTTONDOWN, 0x204, becomes WM_RBUTTONUP, 0x205.
    return input.down ? down : down + (WM_LBUTTONUP - WM_LBUTTONDOWN);
}

WsHitWindow window_under(const WsInput& input) {
    auto lock = ws_lock();
    const WsWindowRecord* top = ws_find_window(input.under);
    // The window named with the input may have been hidden or moved since. Then the one now at
    // that point is taken instead.
    if (top && (!top->displayed || !top->rect.contains(input.point)))
        top = ws_top_level_at(input.point);
    std::vector<WsWindow> candidates = ws_windows_at(top, input.point);
    lock.unlock();
    // Windows of other threads are dropped, so that this thread aims only at its own.
    std::erase_if(candidates, std::not_fn(ws_is_own));
    return ws_hit_test(candidates, input.point);
}

Aim aim_mouse(const WsQueue& queue, const WsInput& input) {
    const WsWindow captor = ws_capture();
    // A captor gets the input as if in its client area, wherever the pointer is.
    const auto [window, part] = captor ? WsHitWindow{captor, HTCLIENT} : window_under(input);
    Aim aim = {{window, plain_number(input)}, part, plain_number(input), captor != 0};
    WsMessage& message = aim.message;
    const auto wants_double_clicks = [](const WsWindowRecord& record) {
        return record.type->style & CS_DBLCLKS;
    };
    // A second click counts as double only in the window that took the first. Frames always get
    // double clicks, client areas only with CS_DBLCLKS. The distance is 2, so WM_RBUTTONDOWN,
    // 0x204, becomes WM_RBUTTONDBLCLK, 0x206.
    if (input.repeated && queue.last_clicked == window &&
        (part != HTCLIENT || ws_with(window, wants_double_clicks)))
        message.number += WM_LBUTTONDBLCLK - WM_LBUTTONDOWN;

    // The wheel and the frame report screen coordinates, the client area its own.
    if (input.kind == Kind::Wheel) {
        message.wparam = ws_pack(mouse_keys(input), input.distance);
        message.lparam = ws_pack(input.point);
    } else if (part == HTCLIENT) {
        message.wparam = mouse_keys(input);
        message.lparam = ws_pack(ws_screen_to_client(window, input.point));
    } else {
        // The frame's messages run parallel to the plain ones, 0x160 lower: WM_LBUTTONDOWN, 0x201,
        // becomes WM_NCLBUTTONDOWN, 0xA1. This holds for double clicks as well.
        message.number -= WM_MOUSEMOVE - WM_NCMOUSEMOVE;
        message.wparam = part;
        message.lparam = ws_pack(input.point);
    }
    return aim;
}

// --- Taking ------------------------------------------------------------------------------------------------

// False when the click is not to be delivered.
bool activate_by_click(const Aim& aim) {
    const WsWindow top = ws_top_level(aim.message.window);
    const intptr_t answer =
        ws_send(aim.message.window, WM_MOUSEACTIVATE, top, ws_pack(aim.part, aim.plain_number));
    // A window that has just opened may still be about to get the keys.
    const auto is_in_front = [](const WsWindowRecord& record) {
        return record.handle == ws_shared().foreground && !ws_awaits_other_focus(record.handle);
    };
    // A window that is active in its thread may still not be in front, or the desktop may be about
    // to give the keys to another. It is then activated again.
    if (top && answer != MA_NOACTIVATE && answer != MA_NOACTIVATEANDEAT &&
        (top != ws_active_window() || !ws_with(top, is_in_front)))
        ws_activate(top, WsActivation::Clicked);
    // Whether to activate and whether to deliver are separate: MA_ACTIVATEANDEAT activates and
    // drops the click, and MA_NOACTIVATE does the reverse.
    return answer != MA_ACTIVATEANDEAT && answer != MA_NOACTIVATEANDEAT;
}

void tell_ancestors(const Aim& aim, WsPoint point) {
    WsWindow window = aim.message.window;
    // The first window with WS_EX_NOPARENTNOTIFY ends the climb for all above it. Each ancestor
    // gets the point in its own client coordinates, and the number of a single click even for a
    // double one.
    while (ws_style(window) & WS_CHILD && !(ws_ex_style(window) & WS_EX_NOPARENTNOTIFY)) {
        window = ws_parent(window);
        ws_send(window, WM_PARENTNOTIFY, aim.plain_number, ws_pack(ws_screen_to_client(window, point)));
    }
}

// Does all that comes before the message, and tells whether that is still to be delivered.
bool take_mouse(WsQueue& queue, const WsInput& input, const Aim& aim) {
    const WsWindow window = aim.message.window;
    // A captor gets the input even from outside its client area, but the pointer isn't over it
    // then, so WM_MOUSELEAVE can still come.
    const bool outside = aim.captured && !ws_client_screen_rect(window).contains(input.point);
    ws_set_hovered({outside ? 0 : window, aim.part});
    // aim_mouse has already compared this with the window, so the new value serves the next click.
    if (input.down)
        queue.last_clicked = window;
    // During a capture, and for the wheel, there is no activation, no WM_SETCURSOR and no notice
    // to the parents.
    if (aim.captured || input.kind == Kind::Wheel)
        return true;
    if (!window) {
        ws_set_cursor(ws_stock_cursor(IDC_ARROW));
        // A click that no window takes may have hit a disabled one. The window that keeps the user
        // from it is then brought forward.
        const WsWindow present = input.down ? ws_kept_in(input.under) : 0;
        if (ws_is_minimized(present))
            ws_show_window(present, SW_RESTORE); // Not every task bar has it.
        else if (present)
            ws_activate(present, WsActivation::Clicked);
        return false;
    }
    // Activation comes before the cursor and the parents' notice. Both of these follow even when
    // the click itself is dropped.
    const bool delivered = !input.down || activate_by_click(aim);
    ws_send(window, WM_SETCURSOR, window, ws_pack(aim.part, aim.plain_number));
    if (input.down)
        tell_ancestors(aim, input.point);
    return delivered;
}

bool take(WsQueue& queue, const WsInput& input, const Aim& aim) {
    // The errand runs here, outside the lock, and leaves the key state alone. It makes no message,
    // so the false sends ws_find_input on to the next input.
    if (input.kind == Kind::Errand) {
        input.errand();
        return false;
    }
    const bool is_new_key = input.kind == Kind::Key && input.down && !input.repeated;
    if (is_new_key || input.kind == Kind::Button || input.kind == Kind::Wheel)
        ws_frame_forget_menu_key(); // The window may keep the message to itself.
    // The thread's view of keys, time and pointer moves on only now, so a procedure sees them as
    // they were at its message, however much input still waits.
    queue.keys = input.keys;
    queue.message_time = input.time;
    queue.message_point = input.point;
    queue.passed = input.passed;
    if (input.kind == Kind::Key && input.down) {
        queue.typing_key = input.code;
        queue.typed = input.text;
    }
    // The check for the window comes last, because the messages sent by take_mouse may have
    // destroyed it.
    return (!is_mouse(input) || take_mouse(queue, input, aim)) && ws_is_window(aim.message.window);
}

std::optional<WsInput> next_input(const WsQueue& queue, const WsFilter& filter, uint64_t after) {
    const auto lock = ws_lock();
    // Serials rise along the queue, so this continues behind what the caller has already passed
    // over. The result is a copy, because the queue may change once the lock is gone.
    const auto found = std::ranges::find_if(
        queue.input, [&](const WsInput& input) { return input.serial > after && may_pass(filter, input); });
    return found == queue.input.end() ? std::nullopt : std::optional(*found);
}

// False when a loop inside a procedure has taken it meanwhile.
bool remove_input(WsQueue& queue, uint64_t serial) {
    const auto lock = ws_lock();
    const auto found = std::ranges::find(queue.input, serial, &WsInput::serial);
    if (found == queue.input.end())
        return false;
    queue.input.erase(found);
    return true;
}

} // namespace

// Takes no lock itself but changes a counter common to all queues and reads shared state, so the
// caller must hold the lock.
void ws_queue_input(WsQueue& queue, WsInput input) {
    static uint64_t last_serial = 0;
    input.serial = ++last_serial;
    input.time = ws_tick_ms();
    input.point = ws_shared().pointer;
    input.keys = ws_shared().keys;
    // Moves in a row become one. With the left button down, moves to P1, P2 and P3 leave a single
    // input at P3 whose passed holds P1 and P2. Any other input between them keeps them apart.
    if (input.kind == Kind::Move && !queue.input.empty() && queue.input.back().kind == Kind::Move) {
        constexpr size_t MOST = 4096; // A thread may be busy for long.
        input.passed = std::move(queue.input.back().passed);
        // Beyond the limit further points are dropped, but the latest position still gets through.
        if (input.keys[VK_LBUTTON] && input.passed.size() < MOST)
            input.passed.push_back(queue.input.back().point);
        queue.input.pop_back();
    }
    queue.input.push_back(std::move(input));
    queue.news.set();
}

// The errand takes its turn among the queue's input and runs on the thread that reads it.
void ws_queue_errand(WsQueue& queue, std::function<void()> errand) {
    ws_queue_input(queue, {.kind = Kind::Errand, .errand = std::move(errand)});
}

bool ws_find_input(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    // An input that the filter holds back stays in the queue, and passed makes sure that this call
    // doesn't look at it twice.
    for (uint64_t passed = 0; const std::optional<WsInput> input = next_input(queue, filter, passed);) {
        passed = input->serial;
        const Aim aim = input->kind == Kind::Errand ? Aim{}
                        : is_mouse(*input)          ? aim_mouse(queue, *input)
                                                    : aim_key(*input);
        const WsMessage& message = aim.message;
        if (message.window && !ws_passes(filter, message.window, message.number))
            continue;
        // Errands and input that nobody gets have no window, so they are taken out and dealt with
        // even when the caller only wants to look.
        const bool only_looking = message.window && peek == WsPeek::Keep;
        // Removed before it is taken, because take runs procedures whose own loops would otherwise
        // find the same input again.
        if (only_looking || (remove_input(queue, passed) && take(queue, *input, aim))) {
            *out = {message.window, message.number, message.wparam,
                    message.lparam, input->time,    input->point};
            return true;
        }
    }
    return false;
}

// --- The pointer -------------------------------------------------------------------------------------------

void ws_set_hovered(WsHitWindow place) {
    WsQueue& queue = ws_own_queue();
    const WsWindow frame = place.part == HTCLIENT ? 0 : place.window;
    if (const WsWindow left = std::exchange(queue.hovered_frame, frame); left && left != frame)
        ws_frame_pointer_left(left);

    // A frame counts as no window here, so going from the client area to the frame of the same
    // window is a leave too.
    const WsWindow window = place.part == HTCLIENT ? place.window : 0;
    const WsWindow before = std::exchange(queue.hovered, window);
    // The request is used up before the message is sent, so each one brings a single
    // WM_MOUSELEAVE, and the handler can ask anew.
    if (before != window && std::exchange(queue.leave_wanted, false))
        ws_send(before, WM_MOUSELEAVE);
}

bool ws_track_mouse_leave(WsWindow window) {
    if (!ws_is_own(window))
        return false;
    WsQueue& queue = ws_own_queue();
    // The pointer has already gone, so no later change would bring the message. It is posted at
    // once instead.
    if (queue.hovered != window)
        return ws_post(window, WM_MOUSELEAVE);
    queue.leave_wanted = true;
    return true;
}

// The place belonging to the input taken last; the pointer itself may have moved on since.
WsPoint ws_message_position() {
    return ws_own_queue().message_point;
}

uint32_t ws_message_time() {
    return ws_own_queue().message_time;
}
