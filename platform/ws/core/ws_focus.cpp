// Who gets the input: activation, focus and capture. Each is changed before anybody is told, so that a
// procedure that changes it again has the last word.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_desktop.h"
#include "ws/ws_menu.h"

// True from the time make_foreground asks the display to activate some other window, for as long
// as awaited_focus names that one.
bool ws_awaits_other_focus(WsWindow window) {
    const WsWindow awaited = ws_shared().awaited_focus;
    return awaited && awaited != window;
}

namespace {

using Record = WsWindowRecord;

// The queue may still hold the handle of a window that has been destroyed. The getters below pass
// it through here, so that their callers see 0 instead.
WsWindow if_alive(WsWindow window) {
    return ws_is_window(window) ? window : 0;
}

// A child with a caption looks active while the focus is in it. Sheets hear of that from their client.
void tell_captions(WsWindow inside, WsWindow outside, bool active) {
    // The climb ends at the first window that also holds the other side, because its caption
    // doesn't change. When the focus goes from one field to another in the same captioned child,
    // no message is sent.
    for (WsWindow each = inside; ws_style(each) & WS_CHILD && !ws_is_within(outside, each);
         each = ws_parent(each)) {
        // WS_CAPTION consists of two bits, one of which is WS_BORDER. A plain test for nonzero
        // would take a child with only a border for one with a caption.
        if ((ws_style(each) & WS_CAPTION) == WS_CAPTION && !(ws_ex_style(each) & WS_EX_MDICHILD))
            ws_send(each, WM_NCACTIVATE, active, outside);
    }
}

// Under the lock. Keys that wait will type into the window that gets the focus now, and a click may lead to
// yet another. What has been composed since goes behind them.
bool has_unread_input(const WsQueue& queue) {
    return std::ranges::any_of(queue.input, [](const WsInput& input) {
        const bool is_modifier = input.code == VK_SHIFT || input.code == VK_CONTROL || input.code == VK_MENU;
        // A character with a place of its own goes there whatever has the focus, as aim_key shows,
        // so it doesn't count as waiting. Releases and bare modifiers don't either.
        return input.kind == WsInput::Kind::Character ? !input.place : input.down && !is_modifier;
    });
}

// Who loses the focus may show a dialog, which takes it and gives it back before this is over. So each window
// hears of a loss only when it has heard of the focus, and of the focus only once.
void move_focus(WsWindow window, bool is_passed) {
    WsQueue& queue = ws_own_queue();
    const WsWindow before = ws_focus();
    if (before == window)
        return;
    // Stored before any message goes out, so ws_focus() already gives the new window while the old
    // one handles WM_KILLFOCUS.
    queue.focus = window;
    ws_with(before, [&](Record& record) {
        if (ws_root(record).displayed)
            ws_display()->finish_composing(has_unread_input(queue) ? 0 : record.handle,
                                           ws_tick_ms() - queue.message_time);
    });
    ws_with(window, [](Record& record) {
        Record& top = ws_root(record);
        top.last_focus = record.handle;
        // A thread in the background may move its own focus, but the keys follow only when the
        // top-level window is the foreground one.
        if (top.handle == ws_shared().foreground)
            ws_shared().keyboard = record.handle;
    });
    ws_invalidate_frame(before);
    // told_focus names the window that has had WM_SETFOCUS and not yet WM_KILLFOCUS. It is cleared
    // before the send, so a nested call can't tell the same window of its loss again.
    if (before == std::exchange(queue.told_focus, 0)) {
        queue.next_to_focus.push_back(window);
        ws_send(before, WM_KILLFOCUS, window);
        tell_captions(before, ws_focus(), false);
        queue.next_to_focus.pop_back();
    }
    // Say A loses the focus to B and shows a dialog from WM_KILLFOCUS. When the dialog gives the
    // focus to B, the nested call finds B in next_to_focus and leaves it to the outer call, which
    // then sends the only WM_SETFOCUS. The outer call in turn stops if the focus has gone
    // elsewhere or B has been told already. With window 0 it ends here as well.
    if (queue.focus != window || queue.told_focus == window ||
        std::ranges::count(queue.next_to_focus, window))
        return;
    const WsWindow top = ws_top_level(window);
    // Once a window in this top-level one hears of the focus, outer calls no longer answer for
    // their windows in it, and a later move there must tell them itself. The entries become 0 and
    // aren't erased, because each outer call still pops its own.
    std::ranges::replace_if(
        queue.next_to_focus, [=](WsWindow next) { return ws_is_within(next, top); }, 0);
    tell_captions(window, before, true);
    ws_invalidate_frame(window);
    const auto wanted = static_cast<uint32_t>(ws_send(window, WM_GETDLGCODE));
    // The procedure may have moved the focus while it answered WM_GETDLGCODE.
    if (queue.focus == window) {
        queue.told_focus = window;
        // An answer of 0 counts as wanting text, so a window that doesn't know WM_GETDLGCODE can
        // still be typed into.
        queue.focus_takes_text = !wanted || wanted & DLGC_WANTCHARS;
        ws_set_caret_rect(window, ws_client_rect(window)); // Who has a caret tells its own place.
        ws_tell_typing();
        // The flag holds only while WM_SETFOCUS is handled. The outer value is put back because
        // this call may itself run inside another WM_SETFOCUS.
        const bool outer = std::exchange(queue.focus_is_passed, is_passed);
        ws_send(window, WM_SETFOCUS, before);
        queue.focus_is_passed = outer;
    }
}

// Who gets the focus in place of one that can't keep it, or has it in another top-level window.
WsWindow choose_focus(WsWindow before) {
    const WsWindow active = ws_active_window();
    // The search starts next to the window that lost the focus if that lies in the active one, and
    // otherwise at the active window itself.
    WsWindow asked = ws_is_descendant(before, active) ? ws_parent(before) : active;
    while (asked) {
        const WsWindow chosen = ws_send(asked, WM_CHOOSEFOCUS, before);
        // The answer comes from a procedure, so it is checked before use. One that doesn't fit
        // sends the question a level higher, up to the top-level window.
        if (ws_is_own(chosen) && ws_is_within(chosen, active) && ws_can_focus(chosen))
            return chosen;
        asked = ws_style(asked) & WS_CHILD ? ws_parent(asked) : 0;
    }
    return ws_can_focus(active) ? active : 0;
}

// Runs under the lock, within ws_with, so it sends no messages and leaves work for another thread
// to that thread's queue.
void make_foreground(Record& window, WsActivation how) {
    WsShared& shared = ws_shared();
    // A report that comes late, when another window has been brought to the front meanwhile, must
    // not undo that choice.
    if (how == WsActivation::Reported && shared.foreground != window.handle)
        return;
    const Record* before = ws_find_window(shared.foreground);
    if (before && before->queue != window.queue)
        ws_queue_errand(*before->queue, ws_give_way);
    // The top-level window gets the keys until move_focus names the window inside it. If it was in
    // front already, the keys stay where they are.
    if (before != &window)
        shared.keyboard = window.handle;
    shared.foreground = window.handle;
    ws_restack(window, WS_TO_TOP, how == WsActivation::Reported);

    // Were the desktop's own report sent back to it, two windows could pass the focus to and fro for ever.
    const bool is_told = shared.desktop_focus == window.handle &&
                         (how == WsActivation::Reported || !ws_awaits_other_focus(window.handle));
    // A window that already has the desktop's focus is asked for again only if another one is
    // awaited meanwhile. Both fields are set before the display is called, so that
    // ws_awaits_other_focus answers for the new state.
    if (window.displayed && window.size_state != WsSizeState::Minimized && !is_told) {
        shared.desktop_focus = 0;
        shared.awaited_focus = window.handle;
        ws_display()->activate(window.handle);
    }
}

void tell_all_windows(bool application_is_active) {
    for (const WsWindow window : ws_thread_windows(os_thread_id()))
        ws_send(window, WM_ACTIVATEAPP, application_is_active);
}

bool is_going(const Record* window) {
    // A dialog is going as soon as its owner is, however long the chain of owners. The null at its
    // end stops the recursion.
    return window && (window->ending || is_going(ws_find_window(window->owner)));
}

// The window to activate in place of this one: its owner, or else the highest that can be.
WsWindow successor(const Record& window) {
    // Windows owned by the one that goes are passed over, as are those with an owner that is
    // ending. The one found may belong to another thread, which ws_withdraw provides for.
    const auto fits = [&](const Record* other) {
        return other && other != &window && other->has(WS_VISIBLE) &&
               !other->has(WS_DISABLED | WS_MINIMIZE) && !other->has_ex(WS_EX_NOACTIVATE) &&
               !is_going(other) && other->owner != window.handle;
    };
    if (fits(ws_find_window(window.owner)))
        return window.owner;
    const auto found = std::ranges::find_if(ws_shared().top_levels, fits);
    return found == ws_shared().top_levels.end() ? 0 : (*found)->handle;
}

} // namespace

// --- Activation --------------------------------------------------------------------------------------------

void ws_activate(WsWindow window, WsActivation how) {
    // 0 is let through: it leaves the thread with no active window.
    if (window && (!ws_is_window(window) || ws_ex_style(window) & WS_EX_NOACTIVATE))
        return;
    // Which window is active is kept for each queue, so the other thread has to do the rest
    // itself. The foreground changes at once, and the errand then runs this function again over
    // there.
    if (window && !ws_is_own(window)) {
        ws_with(window, [=](Record& record) {
            make_foreground(record, how);
            ws_queue_errand(*record.queue, [=] { ws_activate(window, how); });
        });
        return;
    }
    WsQueue& queue = ws_own_queue();
    const auto come_to_front = [=](Record& record) {
        make_foreground(record, how);
    };
    const WsWindow before = ws_active_window();
    // Nothing changes hands here, so no activation message is sent. The window is only brought to
    // the front and its focus put right.
    if (before == window) {
        ws_with(window, come_to_front);
        ws_settle_focus(window);
        return;
    }
    // The old window can refuse by answering 0, but not when the change is forced, nor when it was
    // destroyed while it answered.
    if (before && !ws_send(before, WM_NCACTIVATE, false, window) && how < WsActivation::Forced &&
        ws_is_window(before))
        return;

    // Set before the messages below. Any of their handlers may activate another window, so each
    // further step first checks that this one is still active.
    queue.active = window;
    ws_frame_forget_menu_key();
    ws_with(window, come_to_front);
    if (!ws_is_within(ws_capture(), window))
        ws_cancel_capture();
    // WM_ACTIVATEAPP is only for a thread that gains its first active window or loses its last,
    // not for a change between two of its windows.
    if (!before || !window)
        tell_all_windows(window);
    ws_send(before, WM_ACTIVATE, ws_pack(WA_INACTIVE, ws_is_minimized(before)), window);
    if (queue.active == window)
        ws_send(window, WM_NCACTIVATE, true, before);
    if (queue.active == window)
        ws_send(window, WM_ACTIVATE,
                ws_pack(how == WsActivation::Clicked ? WA_CLICKACTIVE : WA_ACTIVE, ws_is_minimized(window)),
                before);
    if (queue.active == window)
        ws_settle_focus(window);
}

void ws_mark_modal(WsWindow window) {
    ws_store(window, &Record::modal, true);
}

// Finds the window that keeps the user from a disabled one, or 0 if the window is enabled, belongs
// to another thread, or no usable modal window exists.
WsWindow ws_kept_in(WsWindow disabled) {
    if (!ws_is_own(disabled) || ws_is_enabled(disabled))
        return 0;
    std::vector<WsWindow> usable = ws_thread_windows(os_thread_id());
    std::erase_if(usable, [](WsWindow other) { return !ws_is_enabled(other) || !ws_is_visible(other); });
    const auto modal =
        std::ranges::find_if(usable, [](WsWindow other) { return ws_with(other, &Record::modal); });
    if (modal == usable.end())
        return 0;
    // If the modal window has opened another that is now active and usable, that one is preferred
    // to the modal window.
    return std::ranges::count(usable, ws_active_window()) ? ws_active_window() : *modal;
}

void ws_give_way() {
    // This runs as an errand, perhaps much later, and the foreground may have come back to this
    // thread meanwhile.
    if (ws_is_own(ws_foreground_window()))
        return;
    // VK_MBUTTON is 4, so the loop starts at 5 and leaves the left, right and middle mouse buttons
    // as they are.
    for (uint32_t key = VK_MBUTTON + 1; key < WS_KEY_COUNT; ++key)
        ws_set_key_down(key, false); // Others will hear of its release.
    ws_activate(0, WsActivation::Forced);
}

void ws_withdraw(WsWindow window) {
    if (ws_is_within(ws_capture(), window))
        ws_cancel_capture();
    if (ws_active_window() == window) {
        const WsWindow next = ws_with(window, successor);
        // For a window of another thread ws_activate doesn't touch this queue, which would go on
        // naming the window that is withdrawn. So this thread's activation is given up first.
        if (!ws_is_own(next))
            ws_activate(0, WsActivation::Forced);
        ws_activate(next, WsActivation::Forced);
    }
    ws_settle_focus(window);
    // The desktop may just have given the keys to this one, and not yet heard that another has become active.
    const WsWindow active = ws_active_window();
    const WsWindow focus = ws_focus();
    const auto lock = ws_lock();
    WsShared& shared = ws_shared();
    // With desktop_focus cleared, make_foreground no longer takes the window for one that the
    // desktop knows to be in front, and will ask the display again.
    if (shared.foreground == window) {
        shared.foreground = active;
        shared.keyboard = focus ? focus : active;
        shared.desktop_focus = 0;
    }
}

WsWindow ws_active_window() {
    return if_alive(ws_own_queue().active);
}

// The result is the window active before, even when a child or another thread's window was asked
// for and nothing was done, so it doesn't show success.
WsWindow ws_set_active_window(WsWindow window) {
    const WsWindow before = ws_active_window();
    if (!window || (ws_is_own(window) && !(ws_style(window) & WS_CHILD)))
        ws_activate(window, WsActivation::Asked);
    return before;
}

WsWindow ws_foreground_window() {
    const auto lock = ws_lock();
    return if_alive(ws_shared().foreground);
}

// --- Focus -------------------------------------------------------------------------------------------------

WsWindow ws_focus() {
    return if_alive(ws_own_queue().focus);
}

// Has an answer only while move_focus tells the old window of its loss. Of several nested moves
// the innermost counts.
WsWindow ws_next_to_focus() {
    const std::vector<WsWindow>& next = ws_own_queue().next_to_focus;
    return next.empty() ? 0 : if_alive(next.back());
}

bool ws_can_focus(WsWindow window) {
    return ws_with(window, [](const Record& record) {
        // Going past the topmost parent means that every level passed. One hidden or disabled
        // ancestor is enough to refuse the focus.
        const Record* each = &record;
        while (each && each->has(WS_VISIBLE) && !each->has(WS_DISABLED | WS_MINIMIZE))
            each = each->parent;
        return !each;
    });
}

void ws_settle_focus(WsWindow changed) {
    if (changed && !ws_is_own(changed)) {
        ws_with(changed,
                [=](Record& record) { ws_queue_errand(*record.queue, [=] { ws_settle_focus(changed); }); });
        return;
    }
    const WsWindow focus = ws_focus();
    const bool is_active = changed == ws_active_window();
    // In the active window the focus must lie inside it. For any other changed window it is enough
    // that there is no focus or that it can stay. If the focused button has just been disabled,
    // choose_focus starts from its parent.
    const bool stays =
        is_active ? ws_is_within(focus, changed) && ws_can_focus(focus) : !focus || ws_can_focus(focus);
    if (!stays)
        move_focus(choose_focus(focus), true);
}

bool ws_focus_is_within(WsWindow window) {
    return window && (ws_focus() == window || ws_is_descendant(ws_focus(), window));
}

static WsWindow give_focus(WsWindow window, bool is_passed) {
    const WsWindow before = ws_focus();
    // A refusal gives 0, which is also the answer when nothing had the focus before.
    if (window && (!ws_is_own(window) || !ws_can_focus(window)))
        return 0;
    const WsWindow top = ws_top_level(window);
    if (top && top != ws_active_window() && !(ws_ex_style(top) & WS_EX_NOACTIVATE)) {
        ws_activate(top, WsActivation::Asked);
        // Activation runs procedures, which may hide the window or activate another. A top-level
        // window of another thread is only asked by errand, so there it can't be active yet and
        // isn't checked.
        if (!ws_can_focus(window) || (ws_is_own(top) && ws_active_window() != top))
            return 0;
    }
    move_focus(window, is_passed);
    return before;
}

WsWindow ws_set_focus(WsWindow window) {
    return give_focus(window, false);
}

WsWindow ws_pass_focus(WsWindow window) {
    return give_focus(window, true);
}

bool ws_focus_is_passed() {
    return ws_own_queue().focus_is_passed;
}

void ws_set_caret_rect(WsWindow window, const WsRect& rect) {
    WsQueue& queue = ws_own_queue();
    queue.caret_window = window;
    // The display hears about typing only when the caret appears or vanishes, not each time it
    // moves.
    if (std::exchange(queue.caret, rect).empty() != rect.empty())
        ws_tell_typing();
    ws_with(window, [&](Record& record) {
        if (ws_root(record).displayed && !rect.empty())
            ws_display()->set_caret(
                ws_display_scale().to_dots(rect.moved(ws_screen_client(record).origin())));
    });
}

void ws_move_caret_with(WsWindow moved) {
    const WsQueue& queue = ws_own_queue();
    // The copy keeps the argument apart from queue.caret, which ws_set_caret_rect overwrites while
    // it still reads the rectangle.
    if (ws_is_within(queue.caret_window, moved))
        ws_set_caret_rect(queue.caret_window, WsRect(queue.caret));
}

void ws_tell_typing() {
    const WsQueue& queue = ws_own_queue();
    // Worked out afresh at each call, so whoever changes one of these three has to call this
    // afterwards.
    const bool typing = queue.focus_takes_text && !queue.caret.empty() && !ws_menu_is_open();
    ws_with(queue.focus, [=](Record& record) {
        if (const Record& top = ws_root(record); top.displayed)
            ws_display()->set_typing(top.handle, typing);
    });
}

// --- Capture and cursor ------------------------------------------------------------------------------------

void ws_forget_captor(WsWindow window) {
    // Other threads have captures of their own. Only the one that holds the pointer for all of
    // them may let it go.
    if (!window || ws_shared().captor != window)
        return;
    ws_shared().captor = 0;
    if (WsDisplay* display = ws_display())
        display->hold_pointer(false);
}

WsWindow ws_capture() {
    return if_alive(ws_own_queue().capture);
}

WsWindow ws_set_capture(WsWindow window) {
    const WsWindow before = ws_capture();
    if (window == before || (window && !ws_is_own(window)))
        return before;
    ws_own_queue().capture = window;
    auto lock = ws_lock();
    // The pointer is held only when there was no captor. From one window to the next the hold
    // simply goes on.
    if (!window)
        ws_forget_captor(before);
    else if (!std::exchange(ws_shared().captor, window) && ws_display())
        ws_display()->hold_pointer(true);
    // The procedure that gets WM_CAPTURECHANGED must not run under the lock.
    lock.unlock();
    ws_send(before, WM_CAPTURECHANGED, 0, window);
    return before;
}

void ws_release_capture() {
    ws_set_capture(0);
}

void ws_cancel_capture() {
    const WsWindow window = ws_capture();
    ws_send(window, WM_CANCELMODE);
    // ws_default_proc has released the capture by now unless the procedure kept WM_CANCELMODE to
    // itself. If it has given the capture to another window, that one keeps it.
    if (ws_capture() == window)
        ws_release_capture();
}

WsCursor ws_cursor() {
    const auto lock = ws_lock();
    return ws_shared().cursor;
}

WsCursor ws_set_cursor(WsCursor cursor) {
    const auto lock = ws_lock();
    const WsCursor before = std::exchange(ws_shared().cursor, cursor);
    // The display is told only of a change. A cursor without a shape of its own is shown as the
    // arrow.
    if (cursor != before && ws_display())
        ws_display()->set_cursor(
            ws_cursor_shape(cursor, ws_display_scale()).value_or(WsCursorShape{IDC_ARROW}));
    return before;
}
