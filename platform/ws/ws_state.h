// The records behind windows and message queues, for this folder alone.
//
// One lock guards them all. It is the innermost of the process: nothing is called while it is held, least of
// all a window's procedure.
#pragma once

#include "os/os_thread.h"
#include "ws/ws_window.h"

#include <chrono>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

struct WsQueue;

struct WsWindowRecord {
    WsWindow handle;
    WsQueue* queue;
    WsWindowProc procedure;
    std::u16string title;
    std::vector<uintptr_t> words;
    bool ending = false;
};

struct WsTimer {
    using Clock = std::chrono::steady_clock;

    WsWindow window;
    uint32_t id;
    WsTimerProc procedure;
    Clock::duration interval;
    Clock::time_point due;
};

// Sender and receiver share it, since either can give up.
struct WsSent {
    WsMessage message;
    intptr_t answer = 0;
    OsEvent answered;
};

struct WsQueue {
    uint32_t thread = OS_NO_THREAD;
    OsEvent news; // set with all that other threads add
    std::deque<std::shared_ptr<WsSent>> sent;
    std::deque<WsMessage> posted;
    std::optional<int32_t> quit;
    std::vector<WsTimer> timers;
    std::list<WsWindowRecord> windows;
};

std::unique_lock<std::mutex> ws_lock();
WsQueue& ws_own_queue(); // not under the lock: it is made on first use

// Under the lock; null for what isn't a window.
inline WsWindowRecord* ws_find_window(WsWindow window) {
    return static_cast<WsWindowRecord*>(os_handle_object(window, OsHandleKind::Window));
}
