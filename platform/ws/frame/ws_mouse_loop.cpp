/*
 * Runs a nested message loop while the user holds or drags something. Each message first goes
 * through `take`, which calls the handlers and may set the end; `done` also ends the loop if the
 * capture has gone elsewhere. The hold lasts as long as run() does.
 */
#include "ws/frame/ws_mouse_loop.h"

#include "ws/ws_input.h"

namespace {

constexpr uint32_t FIRST_REPEAT_MS = 350;
constexpr uint32_t NEXT_REPEAT_MS = 50;

} // namespace

WsMouseHold::WsMouseHold(WsWindow holding) : window(holding), holder(ws_set_capture(holding)) {}

WsMouseHold::~WsMouseHold() {
    // If another window has taken the capture, it keeps it. In a hold inside a hold of the same
    // window, the outer one gives it back.
    if (ws_capture() != window || holder == window)
        return;
    if (ws_is_window(holder))
        ws_set_capture(holder);
    else
        ws_release_capture();
}

WsMouseLoop::End WsMouseLoop::run(WsWindow window) const {
    if (button_is_held && !ws_key_is_down(VK_LBUTTON))
        return End::Finished;
    const WsMouseHold hold(window);
    uint32_t timer = repeated ? ws_timer_set(0, 0, FIRST_REPEAT_MS) : 0;
    std::optional<End> end;

    const auto repeat = [&] {
        // The timer stands still during the call, so a slow step can't pile up further ones.
        ws_timer_kill(0, timer);
        repeated();
        timer = ws_timer_set(0, 0, NEXT_REPEAT_MS);
    };
    const auto take_key = [&](uint32_t key) {
        if (key == VK_ESCAPE)
            end = End::Cancelled;
        else if (key == VK_RETURN)
            end = End::Finished;
        else if (keyed)
            keyed(key);
    };
    const auto take = [&](const WsMessage& message) {
        const bool is_repeat =
            message.number == WM_TIMER && !message.window && timer && message.wparam == timer;
        // The release itself may have gone to a loop inside this one.
        if (message.number == WM_LBUTTONUP || (button_is_held && !ws_key_is_down(VK_LBUTTON)))
            end = End::Finished;
        else if (is_repeat)
            repeat();
        else if (message.number == WM_MOUSEMOVE && moved && !moved(message.point))
            end = End::Stopped;
        else if (message.number == WM_KEYDOWN)
            take_key(message.wparam);
        // True keeps the message from its window; others, such as WM_PAINT, go on.
        return is_repeat || ws_is_input(message);
    };
    const auto done = [&] {
        if (!end && ws_capture() != window)
            end = End::Cancelled;
        return end.has_value();
    };
    ws_run_until(done, take);

    ws_timer_kill(0, timer);
    return end.value_or(End::Cancelled);
}
