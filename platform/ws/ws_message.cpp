/*
 * Gives each thread one queue, found by thread id in a shared map, and moves messages between
 * threads through it. Posting appends to the receiver's queue, while sending to another thread's
 * window leaves a shared record there and waits until that thread has run the procedure. ws_peek
 * first handles what was sent, then looks for a posted message, the wish to quit and a due timer,
 * in this order. One lock guards the shared state, and it is released before any window or timer
 * procedure runs, because these may call back into this layer.
 */
#include "ws/ws_state.h"

#include <algorithm>
#include <unordered_map>

// --- Queues ------------------------------------------------------------------------------------------------

namespace {

// It isn't recursive. A function that locks by itself, such as ws_post_thread, must not be called
// with it held.
std::mutex state_lock;
// Null until the thread's first ws_own_queue, and again once its queue has been taken down.
thread_local WsQueue* own_queue = nullptr;

// By thread. Threads may outlive the process's statics.
std::unordered_map<uint32_t, std::unique_ptr<WsQueue>>& queues() {
    static auto& all = *new std::unordered_map<uint32_t, std::unique_ptr<WsQueue>>;
    return all;
}

// Runs on the ending thread. Whoever still waits for an answer is woken without one, or it would
// wait forever. The erase comes last, since it destroys the queue that both loops read.
void end_own_queue(void*) {
    const auto lock = ws_lock();
    for (const WsWindowRecord& window : own_queue->windows)
        os_handle_close(window.handle, OsHandleKind::Window);
    for (const std::shared_ptr<WsSent>& sent : own_queue->sent)
        sent->answered.set();
    own_queue = nullptr;
    queues().erase(os_thread_id());
}

// The caller holds the lock. The creator of a thread and the thread itself may both come here; the
// second finds the queue of the first. The map holds pointers, so a queue keeps its address when
// the map grows.
WsQueue& provide_queue(uint32_t thread) {
    std::unique_ptr<WsQueue>& queue = queues()[thread];
    if (!queue) {
        queue = std::make_unique<WsQueue>();
        queue->thread = thread;
    }
    return *queue;
}

} // namespace

std::unique_lock<std::mutex> ws_lock() {
    return std::unique_lock(state_lock);
}

// Call it before taking the lock: a thread's first call locks by itself and would block forever.
// Later calls need no lock, as the pointer belongs to the thread.
WsQueue& ws_own_queue() {
    if (!own_queue) {
        const auto lock = ws_lock();
        own_queue = &provide_queue(os_thread_id());
        os_at_thread_end(end_own_queue, nullptr);
    }
    return *own_queue;
}

// The thread waits for its creator to see to the queue, or it could end before that and leave one behind.
uint32_t ws_thread_start(std::function<void()> body) {
    // Shared, because the new thread may still use the gate after this function has returned.
    const auto gate = std::make_shared<std::mutex>();
    const std::lock_guard closed(*gate);
    const uint32_t thread = os_thread_start([gate, body = std::move(body)] {
        { const std::lock_guard open(*gate); }
        ws_own_queue();
        body();
    });
    if (thread != OS_NO_THREAD) {
        const auto lock = ws_lock();
        provide_queue(thread);
    }
    return thread;
}

uint32_t ws_register_message(std::u16string_view name) {
    constexpr uint32_t FIRST = 0xC000;
    constexpr uint32_t END = 0x10000;
    static auto& names = *new std::vector<std::u16string>;
    const auto lock = ws_lock();
    // A name's number is its place in the list, so names are never removed. An unknown name is
    // "found" at the end: with 3 names known it gets 0xC003 and is then added there. When the list
    // is full that place is END, but the known names still get their numbers.
    const uint32_t number = FIRST + static_cast<uint32_t>(std::ranges::find(names, name) - names.begin());
    if (number == END)
        return 0;
    if (number == FIRST + names.size())
        names.emplace_back(name);
    return number;
}

// --- Giving ------------------------------------------------------------------------------------------------

namespace {

// The caller holds the lock. The answer is true so that callers can join it to their search with
// &&.
bool append(WsQueue& queue, WsMessage message) {
    message.time = os_tick_ms();
    queue.posted.push_back(message);
    queue.news.set();
    return true;
}

intptr_t call_procedure(const WsMessage& message) {
    auto lock = ws_lock();
    const WsWindowRecord* window = ws_find_window(message.window);
    // A procedure runs only on the thread that owns its window.
    if (!window || window->queue != own_queue)
        return 0;
    const WsWindowProc procedure = window->procedure;
    lock.unlock();
    return procedure(message.window, message.number, message.wparam, message.lparam);
}

// False when there was none.
bool handle_one_sent(WsQueue& queue) {
    auto lock = ws_lock();
    if (queue.sent.empty())
        return false;
    // It leaves the queue before its procedure runs, as a wait inside that procedure handles the
    // same queue and would otherwise run it again.
    const std::shared_ptr<WsSent> sent = std::move(queue.sent.front());
    queue.sent.pop_front();
    lock.unlock();
    // The answer must be written before the event is set, since the sender reads it as soon as it
    // wakes.
    sent->answer = call_procedure(sent->message);
    sent->answered.set();
    return true;
}

void handle_sent(WsQueue& queue) {
    while (handle_one_sent(queue)) {
    }
}

} // namespace

bool ws_post(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (!window)
        return ws_post_thread(ws_own_queue().thread, number, wparam, lparam);
    const auto lock = ws_lock();
    const WsWindowRecord* record = ws_find_window(window);
    return record && append(*record->queue, {window, number, wparam, lparam});
}

bool ws_post_thread(uint32_t thread, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto lock = ws_lock();
    const auto found = queues().find(thread);
    return found != queues().end() && append(*found->second, {0, number, wparam, lparam});
}

void ws_post_quit(int32_t exit_code) {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Kept apart from the posted messages, so those go first. A second call replaces the exit
    // code.
    queue.quit = exit_code;
}

intptr_t ws_send(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const WsMessage message = {window, number, wparam, lparam};
    auto lock = ws_lock();
    const WsWindowRecord* record = ws_find_window(window);
    // A window of the own thread is called directly, as waiting for oneself would never end. One
    // that isn't there also goes this way and yields 0.
    if (!record || record->queue == own_queue) {
        lock.unlock();
        return call_procedure(message);
    }
    const auto sent = std::make_shared<WsSent>();
    sent->message = message;
    record->queue->sent.push_back(sent);
    record->queue->news.set();
    lock.unlock();
    return ws_wait(&sent->answered, WsWake::OnEvent) == WsWoken::Event ? sent->answer : 0;
}

// --- Taking ------------------------------------------------------------------------------------------------

namespace {

// Both ends of the range count. A filter for a window rejects the thread's own messages, whose
// window is 0.
bool passes(const WsFilter& filter, WsWindow window, uint32_t number) {
    return (!filter.window || filter.window == window) && number >= filter.first && number <= filter.last;
}

bool find_posted(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    const auto found = std::ranges::find_if(queue.posted, [&](const WsMessage& message) {
        return passes(filter, message.window, message.number);
    });
    if (found == queue.posted.end())
        return false;
    *out = *found;
    if (peek == WsPeek::Remove)
        queue.posted.erase(found);
    return true;
}

bool find_quit(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    if (!queue.quit || !passes(filter, 0, WM_QUIT))
        return false;
    *out = {0, WM_QUIT, static_cast<uintptr_t>(*queue.quit), 0, os_tick_ms()};
    if (peek == WsPeek::Remove)
        queue.quit.reset();
    return true;
}

// The earliest timer that passes; of equal ones, the first in the list. The caller holds the lock.
WsTimer* next_timer(WsQueue& queue, const WsFilter& filter) {
    WsTimer* next = nullptr;
    for (WsTimer& timer : queue.timers) {
        if (passes(filter, timer.window, WM_TIMER) && (!next || timer.due < next->due))
            next = &timer;
    }
    return next;
}

bool find_tick(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    WsTimer* timer = next_timer(queue, filter);
    const auto now = WsTimer::Clock::now();
    if (!timer || timer->due > now)
        return false;
    *out = {timer->window, WM_TIMER, timer->id, 0, os_tick_ms()};
    // Skips the missed ticks but keeps the rhythm. With an interval of 100, due at 1000 and taken
    // at 1250, it gives 250 / 100 + 1 = 3 intervals, so the next is due at 1300.
    if (peek == WsPeek::Remove)
        timer->due += ((now - timer->due) / timer->interval + 1) * timer->interval;
    return true;
}

uint32_t ms_to_next_tick(WsQueue& queue) {
    const auto lock = ws_lock();
    const WsTimer* timer = next_timer(queue, {});
    if (!timer)
        return OS_FOREVER;
    // Rounded up: with 0.4 ms left, a 0 would make ws_wait spin until the timer is due. An overdue
    // timer gives 0.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(timer->due - WsTimer::Clock::now());
    return static_cast<uint32_t>(std::max<int64_t>(left.count(), 0));
}

auto is_timer(WsWindow window, uintptr_t id) {
    return [=](const WsTimer& timer) {
        return timer.window == window && timer.id == id;
    };
}

// The timer itself tells its procedure: a message, which anybody can post, is never trusted with an address.
WsTimerProc timer_procedure(const WsMessage& tick) {
    const WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    const auto timer = std::ranges::find_if(queue.timers, is_timer(tick.window, tick.wparam));
    return timer == queue.timers.end() ? nullptr : timer->procedure;
}

} // namespace

bool ws_peek(WsMessage* out, WsPeek peek, const WsFilter& filter) {
    WsQueue& queue = ws_own_queue();
    // Before the lock, which the procedures' calls need. Even a peek that keeps its message runs
    // them.
    handle_sent(queue);
    const auto lock = ws_lock();
    return find_posted(queue, filter, peek, out) || find_quit(queue, filter, peek, out) ||
           find_tick(queue, filter, peek, out);
}

intptr_t ws_dispatch(const WsMessage& message) {
    const WsTimerProc procedure = message.number == WM_TIMER ? timer_procedure(message) : nullptr;
    if (!procedure)
        return call_procedure(message);
    procedure(message.window, WM_TIMER, static_cast<uint32_t>(message.wparam), message.time);
    return 0;
}

WsWoken ws_wait(OsEvent* event, WsWake wake, uint32_t ms) {
    WsQueue& queue = ws_own_queue();
    OsEvent* const events[] = {&queue.news, event};
    const bool takes_messages = wake == WsWake::OnEventOrMessage;
    const uint32_t start = os_tick_ms();
    for (;;) {
        handle_sent(queue);
        if (event && event->take())
            return WsWoken::Event;
        if (WsMessage next; takes_messages && ws_peek(&next, WsPeek::Keep))
            return WsWoken::Message;
        // The unsigned difference stays right when the clock wraps around. With ms 0 everything
        // above is still checked once.
        const uint32_t waited = ms == OS_FOREVER ? 0 : os_tick_ms() - start;
        if (waited >= ms)
            return WsWoken::Timeout;
        // With 300 ms left and a timer due in 50, it sleeps 50, and the next round finds the tick.
        // A wait for the event alone ignores timers, or an overdue one would keep it spinning.
        const uint32_t rest = std::min(ms - waited, takes_messages ? ms_to_next_tick(queue) : OS_FOREVER);
        const int32_t woken = os_wait(std::span(events, event ? 2 : 1), rest);
        if (woken == OS_WAIT_FAILED)
            return WsWoken::Failed;
        // Place 1 is the event. Place 0 is news in the queue, which the next round looks at.
        if (woken == 1)
            return WsWoken::Event;
    }
}

// --- Timers ------------------------------------------------------------------------------------------------

uint32_t ws_timer_set(WsWindow window, uint32_t id, uint32_t ms, WsTimerProc procedure) {
    constexpr uint32_t SHORTEST = 10;
    constexpr uint32_t LONGEST = 0x7FFFFFFF;
    static uint32_t last_id = 0;
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Without a window the given id is ignored. The counter skips 0 when it wraps, because 0
    // reports failure.
    if (!window)
        id = ++last_id ? last_id : ++last_id;
    else if (const WsWindowRecord* record = ws_find_window(window); !record || record->queue != &queue)
        return 0;
    std::erase_if(queue.timers, is_timer(window, id));
    // Never 0, as find_tick divides by it.
    const std::chrono::milliseconds interval(std::clamp(ms, SHORTEST, LONGEST));
    queue.timers.push_back({window, id, procedure, interval, WsTimer::Clock::now() + interval});
    return id;
}

bool ws_timer_kill(WsWindow window, uint32_t id) {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Ticks are made only when a peek looks for them, so none is left in the queue for a killed
    // timer.
    return std::erase_if(queue.timers, is_timer(window, id));
}
