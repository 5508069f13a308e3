/*
 * Takes requests from other threads and from the session itself, sorts them into lists by urgency,
 * and hands them out one at a time for the owner thread to run. add() puts a request in and wakes
 * the owner through an event and, while no loop runs, a message to the notify window; next() takes
 * it out again. Replies bypass the lists: they fill entries on a stack of waits, which takeReply()
 * empties from the top. One lock guards the lists, the waits and the closing state, and is let go
 * before a request is executed or cancelled. shutDown() stops the intake, and close() cancels what
 * is left and cuts the tie to the session.
 */
#include "host/requests/obqueue.h"

#include "host/requests/obdispatch.h"
#include "kx_log.h"
#include "os/os_thread.h"
#include "shr/services/shr_process.h"
#include "shr/text/shr_text.h"
#include "ws/ws_window.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

namespace {

constexpr uint64_t MOST_OVERTAKING = 30; // requests that pass a posted one before it gets turns of its own

// Indexed by List, so the order must follow that enum. LISTS itself has no name here.
constexpr const char16_t* LIST_NAMES[] = {u"NESTED", u"SYNC", u"Local ASYNC", u"Remote ASYNC"};

// Ids travel to other processes with the calls that are made under them.
KX_GUID new_logical_thread() {
    // listFor() compares whole ids: two sessions with the same one would take each other's calls
    // for nested ones.
    return {shr_next_unique_id(), 0, 0, std::bit_cast<std::array<uint8_t, 8>>(shr_process_mark())};
}

} // namespace

OB_REQUEST_QUEUE::OB_REQUEST_QUEUE(COB_THIS* ctx) : own_id_(new_logical_thread()), session_(ctx) {}

// Reads session_ unchecked, so it must not be called after close(). The owner is read once, so
// that both comparisons see the same value.
bool OB_REQUEST_QUEUE::isOwnerThread() const {
    const uint32_t owner = session_->owner_thread;
    return owner == OS_NO_THREAD || owner == os_thread_id();
}

KX_GUID OB_REQUEST_QUEUE::currentId() {
    const std::lock_guard guard(lock_);
    return current_id_;
}

void OB_REQUEST_QUEUE::setCurrentId(const KX_GUID& id) {
    const std::lock_guard guard(lock_);
    current_id_ = id;
}

// --- Requests ----------------------------------------------------------------------------------------------

OB_REQUEST_QUEUE::List OB_REQUEST_QUEUE::listFor(const OB_REQUEST& request) const {
    // A request under the current id comes from a call chain that this session is part of. It must
    // be served while the session waits for its reply, or both sides would wait for ever.
    if (request.kind == OB_REQUEST::SYNCHRONOUS)
        return request.id == current_id_ ? NESTED : SYNCHRONOUS;
    if (request.kind == OB_REQUEST::RELEASE)
        return NESTED;
    return request.kind == OB_REQUEST::LOCAL ? LOCAL : REMOTE;
}

int32_t OB_REQUEST_QUEUE::add(OB_REQUEST* request) {
    // Declared before the guard, so that it is destroyed after it: a refused request, or a reply
    // that deliver() swaps out, is released once the lock is free.
    Counted<OB_REQUEST> held(request);
    std::unique_lock guard(lock_);
    // Replies are refused here too, not only calls. After close() session_ is null, hence the test
    // before logging.
    if (closing_) {
        if (session_)
            kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Ignoring Request: (%08X)\n", logId(), request);
        return KX_FAIL;
    }
    int32_t result = KX_OK;
    if (request->kind == OB_REQUEST::REPLY) {
        result = deliver(held);
    } else {
        const List list = listFor(*request);
        kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Add %s Request: (%08X)\n", logId(), LIST_NAMES[list],
               request);
        // Queued, this request could only run once its sender stopped waiting for it, and the
        // sender is this very thread.
        if (list == SYNCHRONOUS && isOwnerThread()) {
            COB_THIS* session = session_;
            guard.unlock();
            return request->execute(session);
        }
        // Counts what was ever posted and never goes down; posted() gives it along with the number
        // still waiting.
        posted_ += list == LOCAL;
        lists_[list].push_back({std::move(held), taken_});
    }
    notify();
    const Counted<OB_REQUEST_QUEUE> alive(this); // also when the request ends the session
    guard.unlock();
    work_.set(); // The woken thread begins by taking the lock.
    return result;
}

OB_REQUEST_QUEUE::List OB_REQUEST_QUEUE::firstList(OB_DISPATCH_MODE mode) const {
    // The order of this list is the priority. With OB_DISPATCH_LOCAL and only synchronous and
    // remote requests waiting, the answer is LISTS, as if the queue were empty.
    for (const List list : {NESTED, SYNCHRONOUS, LOCAL, REMOTE}) {
        const bool is_served =
            mode == OB_DISPATCH_ALL || list == NESTED || (mode == OB_DISPATCH_LOCAL && list == LOCAL);
        if (is_served && !lists_[list].empty())
            return list;
    }
    return LISTS;
}

// Callers who never pause, or a call that goes on posting itself, would keep the posted calls behind them
// waiting for ever, and these pile up. So every second turn goes to the oldest that has been overtaken often.
OB_REQUEST_QUEUE::List OB_REQUEST_QUEUE::listInTurn(OB_DISPATCH_MODE mode) {
    const List first = firstList(mode);
    // Cleared on each turn, whatever the mode, so two turns in a row never go to an overtaken
    // request.
    const bool has_given_way = std::exchange(gave_way_, false);
    if (mode != OB_DISPATCH_ALL || first == NESTED || has_given_way)
        return first;
    // The front of a list is its oldest request. An empty list counts as having come just now, so
    // its age is 0 and it is never chosen.
    const auto came = [this](List list) {
        return lists_[list].empty() ? taken_ : lists_[list].front().came;
    };
    const List oldest = came(REMOTE) < came(LOCAL) ? REMOTE : LOCAL;
    // A remote request that came when 100 had been taken gets its turn once taken_ is 130, even if
    // synchronous ones wait. The turn after goes by priority again, the next to the oldest if that
    // too is 30 behind. Nested requests count among the 30.
    gave_way_ = taken_ - came(oldest) >= MOST_OVERTAKING;
    return gave_way_ ? oldest : first;
}

bool OB_REQUEST_QUEUE::hasRequests(OB_DISPATCH_MODE mode) {
    const std::lock_guard guard(lock_);
    return firstList(mode) != LISTS;
}

size_t OB_REQUEST_QUEUE::requestCount() {
    const std::lock_guard guard(lock_);
    size_t count = 0;
    for (const auto& list : lists_)
        count += list.size();
    return count;
}

bool OB_REQUEST_QUEUE::isBusy() {
    return hasRequests(OB_DISPATCH_ALL) || (session_ && session_->call_depth);
}

Counted<OB_REQUEST> OB_REQUEST_QUEUE::next(OB_DISPATCH_MODE mode) {
    const std::lock_guard guard(lock_);
    const List list = listInTurn(mode);
    if (list == LISTS)
        return nullptr;
    Counted<OB_REQUEST> request = std::move(lists_[list].front().request);
    lists_[list].pop_front();
    ++taken_;
    kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Returning %s request: (%08X)\n", logId(),
           LIST_NAMES[list], request.get());
    return request;
}

OB_REQUEST_QUEUE::Posted OB_REQUEST_QUEUE::posted() {
    const std::lock_guard guard(lock_);
    return {posted_, lists_[LOCAL].size()};
}

void OB_REQUEST_QUEUE::markPending() {
    const std::lock_guard guard(lock_);
    for (const Waiting& waiting : lists_[LOCAL])
        waiting.request->markUsed();
}

// --- Waking the owner --------------------------------------------------------------------------------------

void OB_REQUEST_QUEUE::signal() {
    work_.set();
    notify();
}

bool OB_REQUEST_QUEUE::waitForWork(OB_DISPATCH_MODE mode, WsWake wake) {
    if (hasRequests(mode))
        return true;
    // add() refuses everything once closing_ is set, so the second look at the lists is final and
    // waiting would be pointless.
    if (isClosing())
        return hasRequests(mode); // one can have come just before that
    // Waits can nest when a message handled inside ws_wait() starts another loop. The old value is
    // put back, not false, so that wakeOuterWait() still knows of the outer one.
    const bool was_waiting = std::exchange(waiting_, true);
    const WsWoken woken = ws_wait(&work_, wake);
    waiting_ = was_waiting;
    if (woken != WsWoken::Failed)
        return true;
    // Read before anything else is called, since logging and text conversion may change errno.
    const int error = errno;
    kx_log(session_, OB_LOG_REQUESTS, u"%s WAIT_FAILED - GetLastError() returned: %d, %s",
           mode == OB_DISPATCH_NESTED ? u"WaitForSingleObject" : u"MsgWaitForMultipleObjects", error,
           shr_from_utf8(std::system_category().message(error)).c_str());
    return false;
}

void OB_REQUEST_QUEUE::wakeOuterWait() {
    if (waiting_)
        work_.set();
}

// --- Replies -----------------------------------------------------------------------------------------------

void OB_REQUEST_QUEUE::expectReply(uint32_t sequence_number) {
    const std::lock_guard guard(lock_);
    waits_.push_back({sequence_number});
}

// `reply` becomes what is to be released.
int32_t OB_REQUEST_QUEUE::deliver(Counted<OB_REQUEST>& reply) {
    kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Got Reply: (%08X) sequenceNo(%ld)\n", logId(),
           reply.get(), reply->sequence_number);
    // Searched from the innermost wait outwards, but the reply may be for an outer one. With waits
    // 7 and 9 open, reply 7 is stored in its entry while takeReply() still gives KX_FAIL for 9;
    // once 9 is taken, 7 is there at once.
    const auto wait = std::ranges::find(waits_.rbegin(), waits_.rend(), reply->sequence_number,
                                        &ReplyWait::sequence_number);
    if (wait == waits_.rend())
        return OB_REPLY_UNEXPECTED;
    std::swap(wait->reply, reply);
    // A reply that arrives after an abort, but before the owner has taken note of it, still
    // counts.
    wait->aborted = false;
    return KX_OK;
}

std::optional<uint32_t> OB_REQUEST_QUEUE::awaitedReply() {
    const std::lock_guard guard(lock_);
    return waits_.empty() ? std::nullopt : std::optional(waits_.back().sequence_number);
}

int32_t OB_REQUEST_QUEUE::takeReply(Counted<OB_REQUEST>* reply) {
    std::unique_lock guard(lock_);
    if (waits_.empty() || !(waits_.back().reply || waits_.back().aborted))
        return KX_FAIL;
    ReplyWait wait = std::move(waits_.back());
    waits_.pop_back();
    // The assignment below may release what the caller's pointer held, which must not happen under
    // the lock.
    guard.unlock();
    *reply = std::move(wait.reply);
    return wait.aborted ? OB_NO_REPLY : KX_OK;
}

void OB_REQUEST_QUEUE::forgetReply(uint32_t sequence_number) {
    // Outlives the guard, so a reply that came after all is released without the lock.
    Counted<OB_REQUEST> late_reply;
    const std::lock_guard guard(lock_);
    const auto wait = std::ranges::find(waits_, sequence_number, &ReplyWait::sequence_number);
    if (wait == waits_.end())
        return;
    late_reply = std::move(wait->reply);
    waits_.erase(wait);
}

void OB_REQUEST_QUEUE::abortReplyWaits() {
    const std::lock_guard guard(lock_);
    // The entries stay on the stack; each wait removes its own through takeReply().
    for (ReplyWait& wait : waits_)
        wait.aborted = true;
    signal();
}

// --- The notify window -------------------------------------------------------------------------------------

namespace {

constexpr char16_t NOTIFY_CLASS[] = u"Object Manager - Request Queue Notify";
constexpr uint32_t QUEUE_WORD = 0;

uint32_t notify_message() {
    static const uint32_t number = ws_register_message(u"Halvorn - Unowned Notify");
    return number;
}

intptr_t notify_window_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number == WM_CREATE) {
        const void* queue = reinterpret_cast<const WsCreation*>(lparam)->parameter;
        ws_set_window_word(window, QUEUE_WORD, reinterpret_cast<uintptr_t>(queue));
        return 0;
    }
    if (number != notify_message())
        return ws_default_proc(window, number, wparam, lparam);
    // The count held here keeps the queue alive if a request ends the session. close() has zeroed
    // the word by then, so a later message finds null and does nothing.
    if (const Counted queue(reinterpret_cast<OB_REQUEST_QUEUE*>(ws_window_word(window, QUEUE_WORD))); queue)
        queue->dispatchPending();
    return 0;
}

} // namespace

bool OB_REQUEST_QUEUE::createNotifyWindow() {
    if (!isOwnerThread())
        return false;
    if (notify_window_)
        return true;
    ws_register_class({NOTIFY_CLASS, notify_window_proc, 1});
    const WsWindow window = ws_create_window({NOTIFY_CLASS, u"Request Queue - notify window", this});
    const std::lock_guard guard(lock_);
    notify_window_ = window;
    // Requests that came before there was a window get their notice now.
    notify();
    return window;
}

// Call it under the lock. At most one notice is under way, however many requests come; if
// ws_post() gives false, the next call tries again.
void OB_REQUEST_QUEUE::notify() {
    if (notify_window_ && !looping_ && !notified_ && firstList(OB_DISPATCH_ALL) != LISTS)
        notified_ = ws_post(notify_window_, notify_message());
}

bool OB_REQUEST_QUEUE::setLooping(bool looping) {
    const std::lock_guard guard(lock_);
    const bool before = std::exchange(looping_, looping);
    notify(); // of what the loop has left
    return before;
}

void OB_REQUEST_QUEUE::dispatchPending() {
    if (!isOwnerThread())
        return;
    const bool was_looping = setLooping(true);
    uint32_t more = 1;
    // Takes no more turns than there were requests at the start. If three wait and the first posts
    // a fourth, three turns are run and what is left gets a new notice, so the thread's other
    // messages have their turn.
    for (size_t waiting = requestCount(); more && waiting; --waiting)
        ob_execute_single_message(session_, 0, 0, &more);
    std::unique_lock guard(lock_);
    // Must come before setLooping(), whose notify() would otherwise think a notice is still under
    // way and post none.
    notified_ = false;
    guard.unlock();
    setLooping(was_looping); // It gives notice of what has come since.
}

// --- The end -----------------------------------------------------------------------------------------------

bool OB_REQUEST_QUEUE::isClosing() {
    const std::lock_guard guard(lock_);
    return closing_;
}

int32_t OB_REQUEST_QUEUE::shutDown(bool end_session) {
    std::unique_lock guard(lock_);
    // session_ can be used below because close() sets closing_ before it clears the pointer.
    if (closing_)
        return KX_FAIL;
    kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Shutting Down...\n", logId());
    closing_ = true;
    ends_session_ = end_session;
    signal();
    // The owner must not wait here, since it would be waiting for itself.
    if (!session_->session_active || isOwnerThread())
        return KX_OK;
    // Shared, so that the event outlives whichever side finishes first, the waiter or the thread
    // that sets it.
    const auto done = shutdown_done_ = std::make_shared<OsEvent>();
    guard.unlock();
    return ws_wait(done.get(), WsWake::OnEvent) == WsWoken::Event ? KX_OK : KX_FAIL;
}

bool OB_REQUEST_QUEUE::signalShutDownDone() {
    const std::lock_guard guard(lock_);
    if (const std::shared_ptr<OsEvent> done = std::move(shutdown_done_))
        done->set();
    return ends_session_;
}

void OB_REQUEST_QUEUE::cancelAll() {
    // next() locks for itself each time, so cancel() runs without the lock and may call back into
    // the queue.
    while (const Counted<OB_REQUEST> request = next(OB_DISPATCH_ALL)) {
        kx_log(session_, OB_LOG_REQUESTS, u"Queue(%08X) Cancel Request: (%08X)\n", logId(), request.get());
        request->cancel(session_);
    }
}

void OB_REQUEST_QUEUE::close() {
    std::unique_lock guard(lock_);
    closing_ = true;
    const WsWindow window = std::exchange(notify_window_, 0);
    guard.unlock();
    if (window) {
        ws_set_window_word(window, QUEUE_WORD, 0); // another thread's window stays until that ends
        ws_destroy_window(window);
    }
    // Must follow closing_, so that nothing new comes in, and precede the clearing of session_,
    // which cancel() is given.
    cancelAll();
    guard.lock();
    session_ = nullptr;
}
