// Messages: each thread has one queue, to which any thread may post and send.
//
// A thread retrieves in this order: messages sent by other threads, which are handled on the spot and never
// returned; posted ones, as they came; the wish to quit; timers that are due. When a thread ends, its windows
// vanish without a word to their procedures, its timers die, and who has sent to it gets 0.
#pragma once

#include "os/os_event.h"
#include "os/os_handle.h"

#include <functional>
#include <string_view>

using WsWindow = OsHandle; // 0: none

enum WsMessageNumber : uint32_t {
    WM_NULL = 0x0000, // only wakes a loop
    WM_CREATE = 0x0001,
    WM_DESTROY = 0x0002,
    WM_CLOSE = 0x0010,
    WM_QUIT = 0x0012,
    WM_NCDESTROY = 0x0082,
    WM_KEYFIRST = 0x0100,
    WM_KEYLAST = 0x0109,
    WM_TIMER = 0x0113,
    WM_MOUSEFIRST = 0x0200,
    WM_MOUSEMOVE = 0x0200,
    WM_MOUSELAST = 0x020E,
    WM_USER = 0x0400,
};

struct WsPoint {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const WsPoint&) const = default;
};

struct WsMessage {
    WsWindow window = 0; // 0: for the thread
    uint32_t number = WM_NULL;
    uintptr_t wparam = 0;
    intptr_t lparam = 0;
    uint32_t time = 0;  // os_tick_ms
    WsPoint point = {}; // of the pointer on the screen, at that time
};

// The same number for the same name throughout the process, from 0xC000 up; 0 when there is none left.
uint32_t ws_register_message(std::u16string_view name);

// As os_thread_start, but the thread has its queue from the start. Others get theirs with their first call.
uint32_t ws_thread_start(std::function<void()> body);

// --- Giving ------------------------------------------------------------------------------------------------

// False when the window or the thread's queue isn't there. Without a window: to the calling thread.
bool ws_post(WsWindow window, uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0);
bool ws_post_thread(uint32_t thread, uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0);
void ws_post_quit(int32_t exit_code);

// The answer of the window's procedure, which runs on the window's thread; 0 for a window that isn't there.
// Meanwhile the caller handles what is sent to it.
intptr_t ws_send(WsWindow window, uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0);

// --- Taking ------------------------------------------------------------------------------------------------

struct WsFilter {
    WsWindow window = 0; // 0: all, and the thread's own messages
    uint32_t first = 0;
    uint32_t last = 0xFFFFFFFF;
};
enum class WsPeek { Keep, Remove };
bool ws_peek(WsMessage* out, WsPeek peek, const WsFilter& filter = {});

// To the window's procedure, or a timer's own. Other messages without a window go nowhere.
intptr_t ws_dispatch(const WsMessage& message);

enum class WsWake { OnEvent, OnEventOrMessage };
enum class WsWoken { Event, Message, Timeout, Failed };
// Sent messages are handled in every wait, or two threads with related windows could block each other. The
// event may be null. After a failure errno tells why.
WsWoken ws_wait(OsEvent* event, WsWake wake, uint32_t ms = OS_FOREVER);

// --- Timers ------------------------------------------------------------------------------------------------
// They belong to the calling thread, and tick only while it takes messages: at most every 10 ms, and once for
// any number of intervals missed.

using WsTimerProc = void (*)(WsWindow window, uint32_t number, uint32_t id, uint32_t time);

// Replaces the window's timer of that id. Without a window the timer gets an id that is unique in the
// process. Gives the id, or 0 for a window that isn't the thread's.
uint32_t ws_timer_set(WsWindow window, uint32_t id, uint32_t ms, WsTimerProc procedure = nullptr);
bool ws_timer_kill(WsWindow window, uint32_t id);
