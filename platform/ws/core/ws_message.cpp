// The queues of the threads: giving messages, taking them in their order, and waiting for them.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_posted_text.h"
#include "ws/ws_records.h"
#include "ws/ws_screen.h"
#include "ws/ws_test_door.h"

// --- Queues ------------------------------------------------------------------------------------------------

namespace {

// Guards the shared state, the windows and what other threads put into a queue. It isn't
// recursive, so it has to be released before a procedure is called or a wait begins.
std::mutex state_lock;
// Null until the thread first calls `ws_own_queue`, and again after its end. Functions here that
// read it directly must allow for that or run after such a call.
thread_local WsQueue* own_queue = nullptr;

// Removes the thread's remaining windows without sending them messages, frees the senders that
// still wait for an answer, and then drops the queue itself.
void end_own_queue(void*) {
    std::vector<std::unique_ptr<WsWindowRecord>> gone;
    auto lock = ws_lock();
    // `ws_remove_window` takes the record out of this map, so the first entry is a new one each
    // time.
    while (!own_queue->windows.empty())
        gone.push_back(ws_remove_window(*own_queue->windows.begin()->second));
    // The records are destroyed without the lock held.
    lock.unlock();
    gone.clear();

    lock.lock();
    // No one else will handle these, and their senders would wait on.
    for (const std::shared_ptr<WsSent>& sent : own_queue->sent)
        sent->answered.set();
    own_queue = nullptr;
    ws_shared().queues.erase(os_thread_id());
}

// The caller holds the lock. Creator and thread may come in either order and get the same queue,
// whose address stays fixed because the map holds only a pointer to it.
WsQueue& provide_queue(uint32_t thread) {
    std::unique_ptr<WsQueue>& queue = ws_shared().queues[thread];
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

WsShared& ws_shared() {
    static auto& shared = *new WsShared; // Threads may outlive the process's statics.
    return shared;
}

WsQueue& ws_own_queue() {
    // The lock is taken only on the first call. Code that already holds it must have obtained its
    // queue beforehand, or it would block itself.
    if (!own_queue) {
        const auto lock = ws_lock();
        own_queue = &provide_queue(os_thread_id());
        os_at_thread_end(end_own_queue, nullptr);
    }
    return *own_queue;
}

// The thread waits for its creator to see to the queue, or it could end before that and leave one behind.
uint32_t ws_thread_start(std::function<void()> body) {
    // Shared, because either side may be the last to let go of it.
    const auto gate = std::make_shared<std::mutex>();
    // Closed before the thread starts and opened on return, after the queue has been provided. The
    // thread passes its own short lock only then.
    const std::lock_guard closed(*gate);
    const uint32_t thread = os_thread_start([gate, body = std::move(body)] {
        { const std::lock_guard open(*gate); }
        // Adopts the provided queue and registers the clean-up before the body can create windows.
        ws_own_queue();
        body();
    });
    if (thread != OS_NO_THREAD) {
        const auto lock = ws_lock();
        // From here on `ws_post_thread` finds the thread, even if its body hasn't begun.
        provide_queue(thread);
    }
    return thread;
}

uint32_t ws_register_message(std::u16string_view name) {
    constexpr uint32_t FIRST = 0xC000;
    constexpr uint32_t END = 0x10000;
    static auto& names = *new std::vector<std::u16string>;
    const auto lock = ws_lock();
    // An unknown name is found at the end of the list and so gets the next number. With one name
    // stored, a new one gets 0xC001, which equals FIRST + 1 and is appended. With 0x4000 names
    // stored, a new one would get END and is refused with 0, while known names keep their numbers.
    const uint32_t number = FIRST + static_cast<uint32_t>(std::ranges::find(names, name) - names.begin());
    if (number == END)
        return 0;
    if (number == FIRST + names.size())
        names.emplace_back(name);
    return number;
}

// --- Addresses ---------------------------------------------------------------------------------------------

static bool is_at(const WsLent& lent, uintptr_t parameter) {
    return reinterpret_cast<uintptr_t>(lent.address) == parameter;
}

// `place_` is the index that the entry is about to get. Asking for the queue here also makes sure
// that `own_queue` is set for the line below.
WsLoan::WsLoan(const WsLent& lent)
    : address_(reinterpret_cast<intptr_t>(lent.address)), place_(ws_own_queue().lent.size()) {
    own_queue->lent.push_back(lent);
}

// A fault in foreign code gives up frames without ending their loans. So the next one that ends takes along
// what has come after it.
WsLoan::~WsLoan() {
    std::vector<WsLent>& lent = ws_own_queue().lent;
    // If an outer loan has ended already, the list may be shorter than `place_`; the minimum then
    // makes the range empty.
    lent.erase(lent.begin() + std::min(place_, lent.size()), lent.end());
}

// Searches from the newest loan, so that an inner loan of the same address wins over an older one.
// The result points into the list and is good only until the list changes.
const WsLent* ws_find_lent(uintptr_t parameter, const std::type_info& type) {
    if (!parameter || !own_queue)
        return nullptr;
    const std::vector<WsLent>& lent = own_queue->lent;
    const auto newest = std::find_if(lent.rbegin(), lent.rend(), [&](const WsLent& each) {
        return is_at(each, parameter) && (*each.type == type || *each.head == type);
    });
    return newest == lent.rend() ? nullptr : &*newest;
}

std::u16string_view ws_text(uintptr_t parameter) {
    const WsLent* lent = ws_find_lent(parameter, typeid(char16_t));
    if (!lent)
        return {};
    const auto* text = static_cast<const char16_t*>(lent->address);
    // With a count, the text ends at the first zero or at the count, whichever comes first.
    // Without one it must end in a zero. An address that was never lent as text isn't read at all.
    return lent->count ? std::u16string_view(text, std::ranges::find(text, text + lent->count, u'\0')) : text;
}

// --- Giving ------------------------------------------------------------------------------------------------

namespace {

std::vector<WsLent> lent_with(const WsMessage& message) {
    std::vector<WsLent> result;
    if (!own_queue)
        return result;
    // The receiver searches its own thread's list, so the entries for the two parameters are
    // copied along with the message. Null addresses are left out, or a parameter of zero would
    // match them.
    std::ranges::copy_if(own_queue->lent, std::back_inserter(result), [&](const WsLent& lent) {
        return lent.address && (is_at(lent, message.wparam) || is_at(lent, message.lparam));
    });
    return result;
}

// The caller holds the lock. Time and pointer position are those of the posting, not of the
// retrieval. The result is true so that callers can join it to their own check with `&&`.
bool append(WsQueue& queue, WsMessage message) {
    message.time = ws_tick_ms();
    message.point = ws_shared().pointer;
    queue.posted.push_back(message);
    queue.news.set();
    return true;
}

// Under which a posted text is found again. It is lent only while its message is handled.
intptr_t address_of(const std::u16string& text) {
    return reinterpret_cast<intptr_t>(text.data());
}

bool append_with_text(WsWindowRecord& window, uint32_t number, uintptr_t wparam, std::u16string_view text) {
    // Each text has its own allocation, so the address that serves as `lparam` stays the same when
    // the list grows.
    const auto& copy = window.posted_texts.emplace_back(std::make_unique<std::u16string>(text));
    return append(*window.queue, {window.handle, number, wparam, address_of(*copy)});
}

// The text must outlive a window that ends while it handles the message.
std::unique_ptr<std::u16string> take_posted_text(WsWindowRecord& window, intptr_t lparam) {
    const auto found =
        std::ranges::find(window.posted_texts, lparam, [](const auto& text) { return address_of(*text); });
    if (found == window.posted_texts.end())
        return nullptr;
    std::unique_ptr<std::u16string> text = std::move(*found);
    // Taken out of the window's list here, the text now belongs to the caller, who keeps it until
    // the procedure has returned.
    window.posted_texts.erase(found);
    return text;
}

intptr_t call_procedure(const WsMessage& message) {
    auto lock = ws_lock();
    WsWindowRecord* window = ws_find_window(message.window);
    // A procedure runs only on the thread of its window. A message for a window that has gone
    // gives 0.
    if (!window || window->queue != own_queue)
        return 0;
    // All that is needed from the record is copied under the lock, since the window may be
    // destroyed as soon as the procedure runs.
    const WsWindowProc procedure = window->procedure;
    const auto text = take_posted_text(*window, message.lparam);
    const auto watcher = ws_shared().watcher;
    // The procedure will call functions that take this lock again.
    lock.unlock();
    if (watcher)
        (*watcher)(message);
    const auto call = [&](intptr_t lparam) {
        return procedure(message.window, message.number, message.wparam, lparam);
    };
    return text ? call(ws_address(*text)) : call(message.lparam);
}

// False when there was none.
bool handle_one_sent(WsQueue& queue) {
    auto lock = ws_lock();
    if (queue.sent.empty())
        return false;
    const std::shared_ptr<WsSent> sent = std::move(queue.sent.front());
    // Removed before it is handled: the procedure may send or wait, which comes back here and must
    // find only the next one.
    queue.sent.pop_front();
    lock.unlock();
    const size_t own = queue.lent.size();
    // The sender's loans join this thread's list while the procedure runs, so that `ws_find_lent`
    // knows their addresses. Cutting the list back to its old size also drops loans that the
    // procedure left unfinished.
    queue.lent.insert(queue.lent.end(), sent->lent.begin(), sent->lent.end());
    sent->answer = call_procedure(sent->message);
    queue.lent.resize(own);
    // Only after the answer is written, because the sender reads it as soon as it wakes.
    sent->answered.set();
    return true;
}

bool is_broadcast(WsWindow window) {
    return window == WS_BROADCAST || window == static_cast<WsWindow>(-1);
}

void handle_sent(WsQueue& queue) {
    while (handle_one_sent(queue)) {
    }
}

} // namespace

bool ws_post(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // No window means the calling thread's own queue.
    if (!window)
        return ws_post_thread(ws_own_queue().thread, number, wparam, lparam);
    const auto lock = ws_lock();
    if (is_broadcast(window)) {
        for (const WsWindowRecord* each : ws_shared().top_levels)
            append(*each->queue, {each->handle, number, wparam, lparam});
        return true;
    }
    const WsWindowRecord* record = ws_find_window(window);
    return record && append(*record->queue, {window, number, wparam, lparam});
}

bool ws_post_text(WsWindow window, uint32_t number, uintptr_t wparam, std::u16string_view text) {
    const auto lock = ws_lock();
    if (is_broadcast(window)) {
        // Every window gets its own copy, which goes when that window handles its message.
        for (WsWindowRecord* each : ws_shared().top_levels)
            append_with_text(*each, number, wparam, text);
        return true;
    }
    WsWindowRecord* record = ws_find_window(window);
    return record && append_with_text(*record, number, wparam, text);
}

bool ws_post_thread(uint32_t thread, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto lock = ws_lock();
    const auto found = ws_shared().queues.find(thread);
    return found != ws_shared().queues.end() && append(*found->second, {0, number, wparam, lparam});
}

void ws_post_quit(int32_t exit_code) {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    // Kept apart from the posted messages, so that those are retrieved first. A second call
    // replaces the exit code.
    queue.quit = exit_code;
}

intptr_t ws_send(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (is_broadcast(window)) {
        // Goes by handles without holding the lock, since each procedure may destroy windows
        // further on. The answers are dropped.
        for (const WsWindow each : ws_children(0))
            ws_send(each, number, wparam, lparam);
        return 0;
    }
    const WsMessage message = {window, number, wparam, lparam};
    auto lock = ws_lock();
    const WsWindowRecord* record = ws_find_window(window);
    // A window of this thread is called directly, ahead of everything queued. A missing window
    // takes the same path and gives 0.
    if (!record || record->queue == own_queue) {
        lock.unlock();
        return call_procedure(message);
    }
    // Shared by sender and receiver, so that it survives if the sender stops waiting.
    const auto sent = std::make_shared<WsSent>();
    sent->message = message;
    sent->lent = lent_with(message);
    record->queue->sent.push_back(sent);
    record->queue->news.set();
    lock.unlock();
    // The wait goes on handling what is sent to this thread, so two threads that send to each
    // other don't block. If the wait fails, the answer is 0.
    return ws_wait(&sent->answered, WsWake::OnEvent) == WsWoken::Event ? sent->answer : 0;
}

// --- Taking ------------------------------------------------------------------------------------------------

namespace {

// Takes the oldest message that passes the filter; those that don't pass keep their places.
bool find_posted(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    const auto found = std::ranges::find_if(queue.posted, [&](const WsMessage& message) {
        return ws_passes(filter, message.window, message.number);
    });
    if (found == queue.posted.end())
        return false;
    *out = *found;
    if (peek == WsPeek::Remove)
        queue.posted.erase(found);
    return true;
}

bool find_quit(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    // Quitting belongs to no window, so the filter is asked about window 0.
    if (!queue.quit || !ws_passes(filter, 0, WM_QUIT))
        return false;
    *out = {0, WM_QUIT, static_cast<uintptr_t>(*queue.quit), 0, ws_tick_ms(), ws_shared().pointer};
    if (peek == WsPeek::Remove)
        queue.quit.reset();
    return true;
}

bool find_message(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    const auto find_given = [&] {
        const auto lock = ws_lock();
        return find_posted(queue, filter, peek, out) || find_quit(queue, filter, peek, out);
    };
    const auto find_tick = [&] {
        const auto lock = ws_lock();
        return ws_find_tick(queue, filter, peek, out);
    };
    // A window that goes on posting to itself must not shut out the user.
    constexpr uint32_t MOST_IN_A_ROW = 10;
    if (queue.posted_in_a_row < MOST_IN_A_ROW && find_given()) {
        // Only removed messages count. After ten, this first look is skipped, so input, ticks and
        // painting get their turn before the last `find_given`.
        queue.posted_in_a_row += peek == WsPeek::Remove;
        return true;
    }
    // Looking for input runs procedures, and what they post must not be left behind. Windows that change all
    // the time must not stop the timers.
    const bool found = ws_find_input(queue, filter, peek, out) ||
                       (queue.posted_in_a_row < MOST_IN_A_ROW && find_given()) ||
                       (queue.has_painted && find_tick()) || ws_find_paint(queue, filter, out) ||
                       find_tick() || find_given();
    if (peek == WsPeek::Remove) {
        queue.posted_in_a_row = 0;
        // After a WM_PAINT the next search looks at the timers before it looks for more to paint.
        queue.has_painted = found && out->number == WM_PAINT;
    }
    return found;
}

// How long the thread may sleep before there is something to retrieve.
uint32_t ms_to_next_message(WsQueue& queue, const WsFilter& filter = {}) {
    const auto lock = ws_lock();
    WsMessage posted;
    // Only the posted messages are filtered here; quitting, input and painting count as ready
    // whatever the filter says.
    const bool ready = find_posted(queue, filter, WsPeek::Keep, &posted) || queue.quit ||
                       !queue.input.empty() || ws_needs_paint(queue);
    return ready ? 0 : ws_ms_to_next_tick(queue);
}

void flush_if_painted(WsQueue& queue) {
    auto lock = ws_lock();
    // The screen is brought up to date only when no window of this queue still waits to be
    // painted, so that half-painted states aren't shown.
    if (!ws_display() || ws_needs_paint(queue))
        return;
    lock.unlock();
    ws_flush();
}

bool retrieve(WsQueue& queue, const WsFilter& filter, WsPeek peek, WsMessage* out) {
    const bool found = find_message(queue, filter, peek, out);
    flush_if_painted(queue);
    // A message that was merely looked at doesn't change the time and position of the last
    // message.
    if (found && peek == WsPeek::Remove) {
        queue.message_time = out->time;
        queue.message_point = out->point;
    }
    return found;
}

bool is_handled(const WsQueue& queue, const WsMessage& message) {
    // WM_QUIT is never offered to the hook, so it can't be swallowed there.
    return queue.handled && message.number != WM_QUIT && (*queue.handled)(message);
}

bool run_loop(WsQueue& queue, const std::function<bool()>& done) {
    OsEvent* const news[] = {&queue.news};
    // Sent messages are handled before each test, as they may be what makes `done` true.
    for (handle_sent(queue); !done(); handle_sent(queue)) {
        if (WsMessage message; retrieve(queue, {}, WsPeek::Remove, &message)) {
            if (message.number == WM_QUIT) {
                // The quit is put back for the loop around this one, so nested loops end one after
                // another.
                ws_post_quit(static_cast<int32_t>(message.wparam));
                return false;
            }
            if (!is_handled(queue, message)) {
                ws_translate(message);
                ws_dispatch(message);
            }
        } else if (!done()) { // Looking for a message runs procedures too.
            const WsIdleLoop idle = ws_idle_loop();
            // The session may have ended since the last look: then the windows are still to be asked.
            if (idle == WsIdleLoop::GivesUp && !ws_session_end_interrupts())
                return false;
            // Sleeps until something arrives or the next tick is due. Running out of time isn't a
            // failure, it only leads to another round.
            if (idle == WsIdleLoop::Waits && os_wait(news, ms_to_next_message(queue)) == OS_WAIT_FAILED)
                return false;
        }
    }
    return true;
}

} // namespace

bool ws_peek(WsMessage* out, WsPeek peek, const WsFilter& filter) {
    WsQueue& queue = ws_own_queue();
    handle_sent(queue);
    // A removed message that the hook handles is gone, and the search goes on with the next one.
    // With `Keep` the hook isn't asked.
    while (retrieve(queue, filter, peek, out)) {
        if (peek == WsPeek::Keep || !is_handled(queue, *out))
            return true;
    }
    return false;
}

// The window that has the focus is asked for help, whatever it has made of the key.
static void ask_for_help(const WsMessage& key) {
    const WsHelpInfo help = {HELPINFO_WINDOW, ws_window_id(key.window), key.window, key.point};
    ws_send(key.window, WM_HELP, 0, ws_address(&help));
}

intptr_t ws_dispatch(const WsMessage& message) {
    // The frame and background come first, so that the procedure paints over them.
    if (message.number == WM_PAINT && !message.wparam && ws_is_own(message.window))
        ws_prepare_paint(message.window);
    if (message.number != WM_TIMER) {
        const intptr_t answer = call_procedure(message);
        if (message.number == WM_KEYDOWN && message.wparam == VK_F1)
            ask_for_help(message);
        return answer;
    }

    const WsQueue& queue = ws_own_queue();
    auto lock = ws_lock();
    // Looked up under the lock but called without it. When there is no such procedure, the window
    // gets WM_TIMER like any other message.
    const WsTimerProc procedure = ws_timer_procedure(queue, message);
    lock.unlock();
    if (!procedure)
        return call_procedure(message);
    procedure(message.window, WM_TIMER, static_cast<uint32_t>(message.wparam), message.time);
    return 0;
}

WsWoken ws_wait(OsEvent* event, WsWake wake, uint32_t ms, const WsFilter& filter) {
    WsQueue& queue = ws_own_queue();
    // The queue's event is first and the caller's second, so index 1 below means the caller's.
    // Without one, only the first entry is waited for.
    OsEvent* const events[] = {&queue.news, event};
    const uint32_t start = os_tick_ms();
    for (;;) {
        handle_sent(queue);
        flush_if_painted(queue);
        if (event && event->take())
            return WsWoken::Event;
        // A wait for the event alone handles sent messages but leaves posted ones in the queue and
        // doesn't wake for ticks.
        const uint32_t quiet =
            wake == WsWake::OnEventOrMessage ? ms_to_next_message(queue, filter) : OS_FOREVER;
        if (quiet == 0)
            return WsWoken::Message;
        // A test that stands in for the user takes its next step.
        if (wake == WsWake::OnEventOrMessage && ms == OS_FOREVER && WsTestDoor::is_open() &&
            ws_idle_loop() == WsIdleLoop::GoesOn)
            return WsWoken::Message;
        // Unsigned, so it survives the tick count wrapping round: from 0xFFFFFFF0 to 0x10 is 32
        // ms. An endless wait counts as 0 and never times out.
        const uint32_t waited = ms == OS_FOREVER ? 0 : os_tick_ms() - start;
        if (waited >= ms)
            return WsWoken::Timeout;
        // Sleeps for the shorter time: with 100 ms allowed, 30 gone and a tick due in 20, that is
        // 20. Then the loop looks at everything again.
        const int32_t woken = os_wait(std::span(events, event ? 2 : 1), std::min(ms - waited, quiet));
        if (woken == OS_WAIT_FAILED)
            return WsWoken::Failed;
        if (woken == 1)
            return WsWoken::Event;
    }
}

bool ws_run_until(const std::function<bool()>& done, const std::function<bool(const WsMessage&)>& handled) {
    WsQueue& queue = ws_own_queue();
    // The hook rests once the loop is done, though the loop ends only when a peek inside it has returned.
    const std::function<bool(const WsMessage&)> hook = [&](const WsMessage& message) {
        return handled && !done() && handled(message);
    };
    // A loop started from within a procedure uses its own hook and puts the outer one back. `hook`
    // is a local, so the queue mustn't keep its address after this returns.
    const auto outer = std::exchange(queue.handled, &hook);
    const bool ended = run_loop(queue, done);
    queue.handled = outer;
    return ended;
}
