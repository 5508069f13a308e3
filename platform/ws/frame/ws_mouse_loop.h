// The modal loop in which the user drags a part of a frame. It holds the capture, and gives it back to who
// had it. No key and no mouse message reaches a window meanwhile. Points are on the screen.
#pragma once

#include "ws/ws_message.h"

// Gives the capture to a window, and then back to who had it.
class WsMouseHold {
public:
    explicit WsMouseHold(WsWindow window);
    WsMouseHold(const WsMouseHold&) = delete;
    ~WsMouseHold();

private:
    const WsWindow window;
    const WsWindow holder;
};

struct WsMouseLoop {
    enum class End {
        Finished,  // The left button came up, or Enter was pressed.
        Stopped,   // `moved` gave false.
        Cancelled, // Escape was pressed, the capture was lost, or the loop had to give up.
    };

    std::function<bool(WsPoint)> moved = nullptr;
    std::function<void()> repeated = nullptr; // as a key that is held repeats
    std::function<void(uint32_t key)> keyed = nullptr;
    bool button_is_held = true; // Without it the loop waits for a whole click.

    End run(WsWindow window) const;
};

// Whether it is one of the messages that the keyboard, or the mouse under a capture, gives.
constexpr bool ws_is_input(const WsMessage& message) {
    return (message.number >= WM_KEYFIRST && message.number <= WM_KEYLAST) ||
           (message.number >= WM_MOUSEFIRST && message.number <= WM_MOUSELAST);
}
