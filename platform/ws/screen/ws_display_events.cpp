// What a display reports, turned into input for the thread that it concerns.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_desktop.h"
#include "ws/ws_screen.h"

#include <cstdlib>

namespace {

using Kind = WsInput::Kind;

WsQueue* queue_of(WsWindow window) {
    const WsWindowRecord* record = ws_find_window(window);
    return record ? record->queue : nullptr;
}

WsQueue* queue_of_thread(uint32_t thread) {
    const auto found = ws_shared().queues.find(thread);
    return found == ws_shared().queues.end() ? nullptr : found->second.get();
}

void run_in_thread_of(WsWindow window, std::function<void()> errand) {
    if (WsQueue* queue = queue_of(window))
        ws_queue_errand(*queue, std::move(errand));
}

void note(WsModifiers modifiers) {
    auto& keys = ws_shared().keys;
    keys[VK_SHIFT] = modifiers.shift;
    keys[VK_CONTROL] = modifiers.control;
    keys[VK_MENU] = modifiers.alt;
}

bool any_button_is_down() {
    const auto& keys = ws_shared().keys;
    return keys[VK_LBUTTON] || keys[VK_RBUTTON] || keys[VK_MBUTTON];
}

void queue_for_keyboard(WsInput input) {
    WsQueue* queue = queue_of(ws_shared().keyboard);
    if (!queue)
        queue = queue_of(ws_shared().foreground);
    if (queue)
        ws_queue_input(*queue, std::move(input));
}

// Where a text belongs that was typed into this window; 0 when the keys are still there, or it has gone.
WsWindow control_of_text(WsWindow place) {
    WsWindowRecord* window = ws_find_window(place);
    if (!window || window->parent)
        return window ? place : 0;
    WsWindowRecord* keyboard = ws_find_window(ws_shared().keyboard);
    return keyboard && &ws_root(*keyboard) == window ? 0 : window->last_focus;
}

// Which window takes the keys for one that is disabled: without a modal window it is the uppermost of those
// over it, or else of all.
WsWindow window_in_charge_of(WsWindow disabled) {
    if (const WsWindow present = ws_kept_in(disabled))
        return present;
    std::vector<WsWindow> others = ws_children(0);
    std::erase_if(others, [](WsWindow other) {
        return !ws_is_enabled(other) || !ws_is_visible(other) || !ws_is_own(other) ||
               ws_ex_style(other) & WS_EX_NOACTIVATE;
    });
    const auto over =
        std::ranges::find_if(others, [=](WsWindow other) { return ws_is_owned_by(other, disabled); });
    if (over != others.end())
        return *over;
    return others.empty() ? disabled : others.front();
}

// The window may be active already: then the desktop is told, if it has given the keys to another.
void accept_desktop_focus(WsWindow window) {
    const WsWindow taker = ws_is_enabled(window) ? window : window_in_charge_of(window);
    if (ws_is_visible(taker))
        ws_activate(taker, taker == window ? WsActivation::Reported : WsActivation::Forced);
}

// The innermost window at a point that takes files, or 0.
WsWindow taker_of_files(WsWindow window, WsPoint point) {
    const std::vector<WsWindow> under = ws_windows_at(ws_find_window(window), point);
    const WsWindowRecord* taker = under.empty() ? nullptr : ws_find_window(under.front());
    while (taker && !taker->takes_files)
        taker = taker->parent;
    return taker ? taker->handle : 0;
}

// Windows that are asked can still save what they have. None of them can keep the session.
void end_thread() {
    WsQueue& queue = ws_own_queue();
    {
        const auto lock = ws_lock();
        queue.session_end_waits = false;
    }
    const std::vector<WsWindow> windows = ws_thread_windows(os_thread_id());
    for (const WsWindow window : windows)
        ws_send(window, WM_QUERYENDSESSION);
    for (const WsWindow window : windows)
        ws_send(window, WM_ENDSESSION, true);
    ws_post_quit(0);
}

// Tells each thread once that has a window of the wanted kind: at a log-out the display often goes while
// windows are asked. They keep the mark, since a later run in the same thread has others and hears anew.
void end_session(bool (*concerns)(const WsWindowRecord&)) {
    const auto lock = ws_lock();
    ws_note_lost_display();
    for (const auto& [thread, queue] : ws_shared().queues) {
        const auto has_one = [&](bool (*counts)(const WsWindowRecord&)) {
            return std::ranges::any_of(queue->windows,
                                       [=](const auto& each) { return counts(*each.second); });
        };
        if (!has_one(concerns) || has_one([](const WsWindowRecord& window) { return window.is_told_of_end; }))
            continue;
        for (const auto& [handle, window] : queue->windows)
            window->is_told_of_end = true;
        queue->session_end_waits = true;
        ws_queue_errand(*queue, end_thread);
    }
}

// Its members are under the layer's lock.
class Events final : public WsDisplayEvents {
public:
    void pointer_moved(WsWindow window, WsPoint dot, WsModifiers modifiers) override {
        const auto lock = ws_lock();
        queue_for_pointer({.kind = Kind::Move}, window, ws_display_scale().from_dots(dot), modifiers);
    }

    void button_changed(WsWindow window, WsPoint dot, WsButton button, bool down,
                        WsModifiers modifiers) override {
        const auto lock = ws_lock();
        const WsPoint point = ws_display_scale().from_dots(dot);
        const uint32_t key = button == WsButton::Left    ? VK_LBUTTON
                             : button == WsButton::Right ? VK_RBUTTON
                                                         : VK_MBUTTON;
        queue_for_pointer({.kind = Kind::Button,
                           .code = key,
                           .down = down,
                           .repeated = down && is_second_click(key, point)},
                          window, point, modifiers);
    }

    void wheel_turned(WsWindow window, WsPoint dot, int32_t distance, WsModifiers modifiers) override {
        const auto lock = ws_lock();
        queue_for_pointer({.kind = Kind::Wheel, .distance = distance}, window,
                          ws_display_scale().from_dots(dot), modifiers);
    }

    void pointer_left() override {
        const auto lock = ws_lock();
        ws_shared().pointer_is_over_us = false;
        if (!any_button_is_down())
            hand_pointer_to(nullptr);
    }

    void key_changed(uint32_t key, bool down, std::u16string_view text, WsModifiers modifiers) override {
        if (key >= WS_KEY_COUNT)
            return;
        const auto lock = ws_lock();
        const bool repeated = down && ws_shared().keys[key];
        note(modifiers);
        ws_shared().keys[key] = down;
        queue_for_keyboard({.kind = Kind::Key,
                            .code = key,
                            .down = down,
                            .repeated = repeated,
                            .text = std::u16string(text)});
    }

    void input_withheld() override {
        const auto lock = ws_lock();
        for (uint32_t key = VK_MBUTTON + 1; key < WS_KEY_COUNT; ++key)
            ws_shared().keys[key] = false; // Or else it would count as held until it's pressed once more.
        queue_for_keyboard({.kind = Kind::Errand, .errand = ws_frame_forget_menu_key});
    }

    void text_entered(std::u16string_view text, WsWindow place) override {
        const auto lock = ws_lock();
        const WsWindow control = control_of_text(place);
        for (const char16_t unit : text) {
            if (WsQueue* queue = queue_of(control))
                ws_queue_input(*queue, {.kind = Kind::Character, .code = unit, .place = control});
            else
                queue_for_keyboard({.kind = Kind::Character, .code = unit});
        }
    }

    void focus_changed(WsWindow window) override {
        const auto lock = ws_lock();
        WsShared& shared = ws_shared();
        shared.desktop_focus = window;
        if (window == shared.awaited_focus)
            shared.awaited_focus = 0;
        // A window may have gone before the desktop gave it the focus, which soon passes to the next one.
        const WsWindowRecord* record = ws_find_window(window);
        const bool has_gone = window && !(record && record->has(WS_VISIBLE));
        if (window == shared.foreground || has_gone)
            return;
        if (queue_of(window) != queue_of(shared.foreground))
            run_in_thread_of(shared.foreground, ws_give_way);
        shared.foreground = shared.keyboard = window;
        if (!window)
            shared.keys.reset(); // Their release will go to another program.
        run_in_thread_of(window, [=] {
            if (ws_foreground_window() == window)
                accept_desktop_focus(window);
        });
    }

    void window_changed(WsWindow window, WsDisplayState state, const WsRect& rect, uint32_t number) override {
        const auto lock = ws_lock();
        run_in_thread_of(window, [=] {
            // The display is not to be told what it has said itself: the window may have moved on since.
            const WsRect place = ws_with(window, [&](WsWindowRecord& record) {
                if (!record.displayed)
                    return WsRect{};
                record.displayed->rect = rect;
                record.displayed->state = state;
                record.displayed->heard = number;
                return ws_display_scale().from_dots(rect);
            });
            if (place.empty())
                return;
            ws_follow_desktop(window,
                              state == WsDisplayState::Minimized ? WsSizeState::Minimized
                              : state == WsDisplayState::Normal  ? WsSizeState::Normal
                                                                 : WsSizeState::Maximized,
                              place);
            ws_with(window, ws_fit_picture);
        });
    }

    void close_requested(WsWindow window) override {
        const auto lock = ws_lock();
        run_in_thread_of(window, [=] {
            if (ws_is_enabled(window))
                ws_post(window, WM_SYSCOMMAND, SC_CLOSE);
        });
    }

    void work_areas_changed(const std::vector<WsRect>& before) override {
        const auto lock = ws_lock();
        std::vector<WsRect> areas = before;
        for (WsRect& area : areas)
            area = ws_display_scale().from_dots(area);
        for (const WsWindowRecord* top : ws_shared().top_levels)
            run_in_thread_of(top->handle, [=, window = top->handle] { ws_follow_work_areas(window, areas); });
    }

    bool takes_files(WsWindow window, WsPoint dot) override {
        const auto lock = ws_lock();
        return taker_of_files(window, ws_display_scale().from_dots(dot));
    }

    void files_dropped(WsWindow window, WsPoint dot, std::vector<std::u16string> paths) override {
        const auto lock = ws_lock();
        std::u16string lines;
        for (const std::u16string& path : paths) {
            if (path.find_first_of(u"\r\n") == path.npos) // It would pass for several files.
                lines += (lines.empty() ? u"" : u"\r\n") + path;
        }
        const WsWindow taker = lines.empty() ? 0 : taker_of_files(window, ws_display_scale().from_dots(dot));
        run_in_thread_of(taker, [=] { ws_send(taker, WM_DROPFILES, ws_address(lines.c_str())); });
    }

    void display_lost() override {
        end_session([](const WsWindowRecord& window) { return window.displayed.has_value(); });
    }

    void forget_click() { first_click.reset(); }

private:
    struct Click {
        uint32_t key;
        WsPoint point;
        uint32_t time;
    };

    bool is_second_click(uint32_t key, WsPoint point) {
        const uint32_t time = ws_tick_ms();
        const std::optional<Click> first = std::exchange(first_click, Click{key, point, time});
        if (!first || first->key != key || time - first->time > WS_DOUBLE_CLICK_MS ||
            std::max(std::abs(point.x - first->point.x), std::abs(point.y - first->point.y)) >
                WS_DRAG_DISTANCE)
            return false;
        first_click.reset();
        return true;
    }

    void hand_pointer_to(const WsQueue* queue) {
        WsQueue* before =
            queue_of_thread(std::exchange(pointer_thread, queue ? queue->thread : OS_NO_THREAD));
        if (before && before != queue)
            ws_queue_errand(*before, [] { ws_set_hovered({}); });
    }

    // While a button is down the mouse stays with its thread, which may be about to take the capture.
    void queue_for_pointer(WsInput input, WsWindow window, WsPoint point, WsModifiers modifiers) {
        // A window that isn't at the point may be about to hear that it has been moved there.
        const WsWindowRecord* top = ws_find_window(window);
        if (top && !top->rect.contains(point) && (ws_shared().captor || any_button_is_down()))
            top = ws_top_level_at(point);
        WsQueue* queue = queue_of(ws_shared().captor);
        if (!queue && any_button_is_down())
            queue = queue_of_thread(pointer_thread);
        if (!queue && top) {
            const std::vector<WsWindow> under = ws_windows_at(top, point);
            queue = under.empty() ? top->queue : queue_of(under.front());
        }

        note(modifiers);
        ws_shared().pointer = point;
        ws_shared().pointer_is_over_us = top;
        if (input.kind == Kind::Button)
            ws_shared().keys[input.code] = input.down;
        input.under = top ? top->handle : 0;
        hand_pointer_to(queue);
        if (queue)
            ws_queue_input(*queue, std::move(input));
    }

    uint32_t pointer_thread = OS_NO_THREAD;
    std::optional<Click> first_click;
};

constinit Events events;

} // namespace

WsDisplayEvents& ws_display_events() {
    return events;
}

void ws_end_session() {
    end_session([](const WsWindowRecord& window) { return !window.parent; });
}

// What was at work goes on before the windows are asked, or behind a dialog that has left it to them.
bool ws_session_end_interrupts() {
    const bool has_ended = ws_session_has_ended();
    const WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    return has_ended && (queue.session_end_waits || queue.quit);
}

void ws_forget_click() {
    const auto lock = ws_lock();
    events.forget_click();
}

bool ws_begin_desktop_drag(WsWindow window, WsHit part) {
    const bool begun = ws_with(window, [=](const WsWindowRecord& record) {
        if (!record.displayed ||
            !ws_display()->begin_drag(window, part, ws_display_scale().to_dots(ws_shared().pointer)))
            return false;
        ws_shared().keys[VK_LBUTTON] = false;
        return true;
    });
    if (begun)
        ws_set_key_down(VK_LBUTTON, false);
    return begun;
}
