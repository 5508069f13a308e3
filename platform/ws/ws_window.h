// Windows as receivers of messages: a class, a procedure and a few words of their owner's. They have no place
// on a screen yet. A window belongs to the thread that made it; only that one can end it.
#pragma once

#include "ws/ws_message.h"

#include <string>

using WsWindowProc = intptr_t (*)(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

struct WsClass {
    std::u16string name;
    WsWindowProc procedure;
    uint32_t words = 0; // that each window has for its owner
};
bool ws_register_class(const WsClass& window_class); // false when the name is taken

// The procedure gets it with WM_CREATE, as the address in lparam, and refuses the window by answering -1.
struct WsCreation {
    std::u16string class_name;
    std::u16string title;
    void* parameter = nullptr;
};
WsWindow ws_create_window(const WsCreation& creation); // 0 when there is none

// Sends WM_DESTROY and WM_NCDESTROY. Until then the window's posted messages can be retrieved; afterwards
// they are gone with its timers.
bool ws_destroy_window(WsWindow window);

uint32_t ws_window_thread(WsWindow window); // OS_NO_THREAD for what isn't a window

uintptr_t ws_window_word(WsWindow window, uint32_t index); // 0 for one that isn't there
bool ws_set_window_word(WsWindow window, uint32_t index, uintptr_t value);

// For the messages that a procedure leaves alone.
intptr_t ws_default_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
