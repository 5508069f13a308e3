// The layer's clock, which a test can stop, and the timers that run by it.
#include "ws/core/ws_core.h"

#include <atomic>

namespace {

using Milliseconds = std::chrono::milliseconds;

constexpr int64_t RUNNING = -1;
// Either RUNNING or the time at which the clock stands. It is atomic because the clock is also
// read without the lock.
std::atomic<int64_t> stopped_at = RUNNING; // in milliseconds of the timers' clock

WsTimer::Clock::time_point now() {
    // One read serves both the test and the result; with two, another thread could restart the
    // clock in between and RUNNING would be taken for a time.
    const int64_t stopped = stopped_at;
    return stopped == RUNNING ? WsTimer::Clock::now() : WsTimer::Clock::time_point(Milliseconds(stopped));
}

// A thread may be asleep for a span reckoned by the old clock, so each queue's event is set to let
// it reckon anew.
void wake_all_threads() {
    const auto lock = ws_lock();
    for (const auto& [thread, queue] : ws_shared().queues)
        queue->news.set();
}

WsTimer* next_timer(WsQueue& queue, const WsFilter& filter) {
    WsTimer* next = nullptr;
    for (WsTimer& timer : queue.timers) {
        // Of timers due at the same moment the earlier in the list wins.
        if (ws_passes(filter, timer.window, WM_TIMER) && (!next || timer.due < next->due))
            next = &timer;
    }
    return next;
}

auto is_timer(WsWindow window, uintptr_t id) {
    return [=](const WsTimer& timer) {
        return timer.window == window && timer.id == id;
    };
}

} // namespace

uint32_t ws_tick_ms() {
    const int64_t stopped = stopped_at;
    return stopped == RUNNING ? os_tick_ms() : static_cast<uint32_t>(stopped);
}

void ws_stop_clock(bool stopped) {
    // Rounding up keeps the stopped clock from falling behind a time that now() has already given.
    // Stopping it twice changes nothing, since now() then gives the stopped time.
    stopped_at = stopped ? std::chrono::ceil<Milliseconds>(now().time_since_epoch()).count() : RUNNING;
    wake_all_threads();
}

void ws_advance_clock(uint32_t ms) {
    // The clock must have been stopped before, since the sum becomes the new standing time.
    stopped_at += ms;
    wake_all_threads();
}

bool ws_find_tick(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    WsTimer* timer = next_timer(queue, filter);
    const auto time = now();
    if (!timer || timer->due > time)
        return false;
    *out = {timer->window, WM_TIMER, timer->id, 0, ws_tick_ms(), ws_shared().pointer};
    // Missed ticks are merged into one, and the timer keeps its rhythm. Due at 1000 with an
    // interval of 100 and retrieved at 1250, it moves by (250 / 100 + 1) * 100 = 300 to 1300. The
    // interval is never 0, as ws_timer_set clamps it.
    if (peek == WsPeek::Remove)
        timer->due += ((time - timer->due) / timer->interval + 1) * timer->interval;
    return true;
}

uint32_t ws_ms_to_next_tick(WsQueue& queue) {
    const WsTimer* timer = next_timer(queue, {});
    if (!timer)
        return OS_FOREVER;
    // Rounded up, or the last fraction of a millisecond would count as 0 while ws_find_tick still
    // finds nothing due.
    const int64_t left = std::chrono::ceil<Milliseconds>(timer->due - now()).count();
    if (left <= 0)
        return 0;
    // A stopped clock brings no tick nearer by waiting; whoever moves it wakes the threads.
    return stopped_at == RUNNING ? static_cast<uint32_t>(left) : OS_FOREVER;
}

// The timer itself tells its procedure: a message, which anybody can post, is never trusted with an address.
WsTimerProc ws_timer_procedure(const WsQueue& queue, const WsMessage& tick) {
    // The timer may have been killed since the tick was retrieved, which gives null just like a
    // timer without a procedure.
    const auto timer = std::ranges::find_if(queue.timers, is_timer(tick.window, tick.wparam));
    return timer == queue.timers.end() ? nullptr : timer->procedure;
}

uint32_t ws_timer_set(WsWindow window, uint32_t id, uint32_t ms, WsTimerProc procedure) {
    constexpr uint32_t SHORTEST = 10;
    constexpr uint32_t LONGEST = 0x7FFFFFFF;
    static uint32_t last_id = 0;
    // This comes before the lock, because the queue is made on first use and that must not happen
    // under it.
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Without a window the caller's id is ignored and a fresh one is made. When the counter wraps
    // to 0 it steps on to 1, since 0 means failure.
    if (!window)
        id = ++last_id ? last_id : ++last_id;
    else if (!queue.windows.contains(window))
        return 0;
    // Setting a timer again replaces it: the new one starts its interval from now.
    std::erase_if(queue.timers, is_timer(window, id));
    const Milliseconds interval(std::clamp(ms, SHORTEST, LONGEST));
    queue.timers.push_back({window, id, procedure, interval, now() + interval});
    // A window's timer may have the id 0 and is stored under it, but the answer is then 1, to
    // differ from failure.
    return std::max(id, 1u);
}

bool ws_timer_kill(WsWindow window, uint32_t id) {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    return std::erase_if(queue.timers, is_timer(window, id));
}
