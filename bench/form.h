// A shown window on the screen in memory, with a user at its keyboard.
#pragma once

#include "ws/ws_control.h"
#include "ws/ws_test_door.h"

// Gives benchmarks a window to put controls in and a way to press keys. A Form registers its class
// and shows the window, add makes children of it, and press sends a key down and up and then has
// settle dispatch messages until the queue is empty.
inline void settle() {
    for (WsMessage message; ws_peek(&message, WsPeek::Remove);) {
        ws_translate(message);
        ws_dispatch(message);
    }
}

class Form {
public:
    Form() {
        ws_register_class(
            {.name = u"Form", .procedure = ws_default_proc, .brush = ws_system_brush(COLOR_BTNFACE)});
        window_ = ws_create_window({.class_name = u"Form",
                                    .style = WS_OVERLAPPEDWINDOW | WS_VISIBLE | WS_CLIPCHILDREN,
                                    .rect = {0, 0, 1024, 768}});
    }
    ~Form() { ws_destroy_window(window_); }

    WsWindow window() const { return window_; }

    WsWindow add(const char16_t* name, uint32_t style, const WsRect& rect = {0, 0, 600, 400},
                 const char16_t* text = u"") {
        // Child and visible are added to the caller's style, so zero is enough for a plain
        // control.
        return ws_create_window({name, text, nullptr, style | WS_CHILD | WS_VISIBLE, 0, rect, window_});
    }

    void press(uint32_t key) {
        door_.key(key, true);
        door_.key(key, false);
        settle();
    }

private:
    WsTestDoor door_;
    WsWindow window_;
};
