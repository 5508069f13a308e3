// Messages: each thread has one queue, to which any thread may post and send.
//
// A thread retrieves in this order: messages sent by other threads, which are handled on the spot and never
// returned; posted ones, as they came; the wish to quit; input; paint; timers that are due. After ten posted
// ones in a row the others have a turn, and after a paint the timers. When a thread ends, its windows vanish
// without a word to their procedures, its timers die, and who has sent to it gets 0.
#pragma once

#include "os/os_event.h"
#include "os/os_handle.h"
#include "ws/ws_geometry.h"
#include "ws/ws_loan.h"
#include "ws/ws_numbers.h"

#include <functional>

using WsWindow = OsHandle; // 0: none

// As the receiver of a post or a send, it stands for every top-level window. So does -1.
constexpr WsWindow WS_BROADCAST = 0xFFFF;

struct WsMessage {
    WsWindow window = 0; // 0: for the thread
    uint32_t number = WM_NULL;
    uintptr_t wparam = 0;
    intptr_t lparam = 0;
    uint32_t time = 0;  // ws_tick_ms
    WsPoint point = {}; // of the pointer on the screen, at that time
};

// Many parameters hold two 16-bit halves; those of a point are signed. Others hold an address (ws_loan.h).
constexpr uint16_t ws_low(uintptr_t parameter) {
    return static_cast<uint16_t>(parameter);
}
constexpr uint16_t ws_high(uintptr_t parameter) {
    return static_cast<uint16_t>(parameter >> 16);
}
constexpr uint32_t ws_pack(uint32_t low, uint32_t high) {
    return (low & 0xFFFF) | high << 16;
}
constexpr uint32_t ws_pack(WsPoint point) {
    return ws_pack(point.x, point.y);
}
constexpr WsPoint ws_unpack_point(uintptr_t parameter) {
    return {static_cast<int16_t>(ws_low(parameter)), static_cast<int16_t>(ws_high(parameter))};
}

// The clock of messages, timers and double clicks. It is os_tick_ms unless a test has stopped it.
uint32_t ws_tick_ms();

// When the last message that the thread has retrieved came; for a key, when it was pressed.
uint32_t ws_message_time();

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
// event may be null. After a failure errno tells why. A posted message wakes only if it passes the filter.
WsWoken ws_wait(OsEvent* event, WsWake wake, uint32_t ms = OS_FOREVER, const WsFilter& filter = {});

// The loop of everything modal in this layer: it retrieves, translates and dispatches the thread's messages
// until `done` says so. A message that `handled` takes goes no further, also when a ws_peek inside the
// loop has removed it. Loops nest, and each ends by itself.
// The result is false when the loop had to give up: it met the wish to quit, which stays for the loop
// outside, or it would have had to wait for a user who isn't present.
bool ws_run_until(const std::function<bool()>& done,
                  const std::function<bool(const WsMessage&)>& handled = nullptr);

// --- Timers ------------------------------------------------------------------------------------------------
// They belong to the calling thread, and tick only while it takes messages: at most every 10 ms, and once for
// any number of intervals missed.

using WsTimerProc = void (*)(WsWindow window, uint32_t number, uint32_t id, uint32_t time);

// Replaces the window's timer of that id. Without a window the timer gets an id that is unique in the
// process. Gives the id, 1 in place of the id 0, or 0 for a window that isn't the thread's.
uint32_t ws_timer_set(WsWindow window, uint32_t id, uint32_t ms, WsTimerProc procedure = nullptr);
bool ws_timer_kill(WsWindow window, uint32_t id);
