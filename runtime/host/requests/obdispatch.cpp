#include "host/requests/obdispatch.h"

#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "distrib/obsession.h"
#include "groups/loading/obcollect.h"
#include "h/rtdb.h"
#include "host/run/fnrun.h"
#include "host/run/fnruntime.h"
#include "kx_log.h"
#include "ole/kxroi.h"
#include "os/os_thread.h"
#include "shr/services/shr_process.h"

#include <chrono>

OB_DISPATCH_HANDLER* ob_set_windows_dispatch_handler(COB_THIS* ctx, OB_DISPATCH_HANDLER* handler) {
    auto* previous = std::exchange(ctx->dispatch_handler, handler);
    if (previous)
        previous->attach(nullptr);
    if (handler)
        handler->attach(ctx);
    return previous;
}

// --- The step ----------------------------------------------------------------------------------------------

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds LONGEST_TURN{100}; // of messages
constexpr size_t MOST_BEFORE_A_KEY = 1000;             // posted calls

// The state of one loop.
class Dispatcher {
public:
    Dispatcher(COB_THIS* ctx, OB_DISPATCH_MODE mode) : queue(ctx->request_queue), ctx_(ctx), mode_(mode) {}
    ~Dispatcher() {
        if (may_run_)
            queue->wakeOuterWait();
    }

    bool may_run() const { return may_run_; }
    int32_t executeOneRequest(bool pumps);
    bool wait();

    template <class... Values>
    void log(const char16_t* format, Values... values) const {
        kx_log(ctx_, OB_LOG_REQUESTS, format, queue->logId(), values...);
    }

    const Counted<OB_REQUEST_QUEUE> queue;
    bool exit = false;
    bool more = true;
    bool waited_well = true;

private:
    OB_DISPATCH_HANDLER* handler() const { return ctx_->dispatch_handler; }
    int32_t step(bool pumps);
    int32_t serve(Counted<OB_REQUEST> request);
    int32_t execute(OB_REQUEST& request);
    int32_t execute_or_abort(OB_REQUEST& request);
    std::optional<int32_t> pump();
    bool note_served();

    COB_THIS* const ctx_;
    const OB_DISPATCH_MODE mode_;
    const bool may_run_ = queue && queue->isOwnerThread();
    bool is_messages_turn_ = false;
    Clock::time_point end_of_turn_;
    size_t owed_ = 0;                         // requests that come before the next message
    std::optional<OB_POSTED_WORK> last_work_; // of a loop that was told to end
};

int32_t Dispatcher::execute(OB_REQUEST& request) {
    const int32_t result = request.execute(ctx_);
    log(u"Queue(%08X) ExecutedRequest: (%08X) result(%08X)\n", &request, result);
    return result;
}

// On the session's own thread there is no caller to whom an exception could go.
int32_t Dispatcher::execute_or_abort(OB_REQUEST& request) {
    const uint32_t call_depth = ctx_->call_depth;
    try {
        return execute(request);
    } catch (...) {
        shr_report_exception("executeOneRequest 1");
        log(u"Queue(%08X) Request Aborted: (%08X)\n", &request);
        ctx_->call_depth = call_depth;
    }
    try {
        return request.abort(ctx_);
    } catch (...) {
        shr_report_exception("executeOneRequest 2");
        log(u"Queue(%08X) ABORT Aborted: (%08X)\n", &request);
        return KX_FAIL;
    }
}

int32_t Dispatcher::serve(Counted<OB_REQUEST> request) {
    std::optional<KX_GUID> outer_id;
    if (request->kind == OB_REQUEST::SYNCHRONOUS) {
        outer_id = queue->currentId();
        queue->setCurrentId(request->id);
    }
    const int32_t result = ctx_->session_active ? execute_or_abort(*request) : execute(*request);
    request = nullptr;
    if (outer_id)
        queue->setCurrentId(*outer_id);
    if (ctx_->call_depth == 0)
        ob_run_garbage_collection(ctx_, 0);
    return result;
}

// Nothing when there was no message. What a key has posted, as a move to another field, comes before the next
// key, which may long have been typed. But where thousands of other calls wait before it, the user doesn't.
std::optional<int32_t> Dispatcher::pump() {
    OB_DISPATCH_HANDLER::Pumped pumped;
    const uint64_t posted_before = queue->posted().all;
    const int32_t result = handler()->pumpOne(&pumped);
    exit |= pumped.exit; // A step may pump twice, and only the first one hears of the end.
    if (const OB_REQUEST_QUEUE::Posted posted = queue->posted(); posted.all != posted_before)
        owed_ = posted.waiting <= MOST_BEFORE_A_KEY ? posted.waiting : 0;
    return pumped.got_message || result < 0 ? std::optional(result) : std::nullopt;
}

// Requests and messages take turns, or a flood of posted calls would shut out the user, timers and closing.
// The messages get as long as the request took, at least one: a call that changes many controls leaves many.
int32_t Dispatcher::step(bool pumps) {
    const bool wants_messages = pumps && !exit && mode_ != OB_DISPATCH_NESTED;
    const bool takes_messages = wants_messages && handler();
    if (std::exchange(is_messages_turn_, false) && takes_messages) {
        if (const std::optional<int32_t> result = pump()) {
            is_messages_turn_ = !owed_ && Clock::now() < end_of_turn_;
            return *result;
        }
    }
    if (Counted<OB_REQUEST> request = queue->next(mode_)) {
        if (owed_ && request->kind == OB_REQUEST::LOCAL)
            --owed_;
        const Clock::time_point start = Clock::now();
        const int32_t result = serve(std::move(request));
        const Clock::time_point end = Clock::now();
        end_of_turn_ = end + std::min<Clock::duration>(end - start, LONGEST_TURN);
        is_messages_turn_ = !owed_;
        return result;
    }
    owed_ = 0; // A loop inside a call has served them.
    if (!takes_messages)
        return wants_messages ? OB_NOTHING_DISPATCHED : KX_OK;
    if (const std::optional<int32_t> result = pump())
        return *result;
    if (!exit)
        handler()->idle();
    return OB_NOTHING_DISPATCHED;
}

// After each step: whether another may follow. A loop that was told to end counts them.
bool Dispatcher::note_served() {
    if (!exit)
        return true;
    if (last_work_)
        last_work_->note_served();
    else
        last_work_.emplace(queue->requestCount(), OB_AS_A_LOOP_ENDS);
    return last_work_->may_go_on();
}

int32_t Dispatcher::executeOneRequest(bool pumps) {
    const int32_t result = step(pumps);
    if (ctx_->request_queue != queue.get()) {
        exit = true;
        more = false;
        return KX_FAIL;
    }
    if (OB_LOCAL_SESSION* session = ob_find_local_session(ctx_)) {
        session->checkPrincipal();
        exit |= session->isClosed();
    }
    more = (exit || result != OB_NOTHING_DISPATCHED) && queue->hasRequests(mode_) && note_served();
    return result;
}

// Messages that nobody takes would end every wait at once. A request that has ended the loop can have taken
// the message that was to tell of that, in a Yield or a message box.
bool Dispatcher::wait() {
    const bool pumps = handler() && mode_ != OB_DISPATCH_NESTED;
    if (pumps && handler()->takeExit())
        return exit = true;
    return waited_well = queue->waitForWork(mode_, pumps ? WsWake::OnEventOrMessage : WsWake::OnEvent);
}

OB_DISPATCH_MODE mode_of(uint32_t local_only) {
    return local_only ? OB_DISPATCH_LOCAL : OB_DISPATCH_ALL;
}

} // namespace

// --- Loops -------------------------------------------------------------------------------------------------

int32_t ob_execute_single_message(COB_THIS* ctx, uint32_t local_only, uint32_t pump, uint32_t* more) {
    Dispatcher step(ctx, mode_of(local_only));
    const int32_t result = step.queue ? step.executeOneRequest(pump) : KX_FAIL;
    *more = step.queue && step.more;
    return result;
}

int32_t ob_run_dispatch_loop(COB_THIS* ctx, uint32_t local_only, uint32_t exit_when_idle) {
    Dispatcher loop(ctx, mode_of(local_only));
    if (!loop.may_run())
        return KX_FAIL;
    loop.log(u"Queue(%08X) ob_run_dispatch_loop: \n");
    const bool was_looping = loop.queue->setLooping(true);
    int32_t result;
    do
        result = loop.executeOneRequest(true);
    while (loop.more || (!loop.exit && !exit_when_idle && loop.wait()));
    loop.log(u"Queue(%08X) exiting ob_run_dispatch_loop: bExitLoop(%d), bExitOnIdle(%d), bWaitResult(%d) "
             u"result(%08X)\n",
             int{loop.exit}, exit_when_idle, int{loop.waited_well}, result);
    loop.queue->setLooping(was_looping);
    return result;
}

// The answer is looked for before every wait: an inner wait may have taken the signal that came with it.
int32_t ob_wait_for_reply(COB_THIS* ctx, Counted<OB_REQUEST>* reply) {
    *reply = nullptr;
    Dispatcher loop(ctx, OB_DISPATCH_NESTED);
    const std::optional<uint32_t> awaited = loop.may_run() ? loop.queue->awaitedReply() : std::nullopt;
    if (!awaited)
        return KX_FAIL;
    loop.log(u"Queue(%08X) ob_wait_for_reply: \n");
    int32_t result;
    while ((result = loop.queue->takeReply(reply)) == KX_FAIL) {
        if (loop.more) {
            loop.executeOneRequest(true);
        } else if (!loop.exit && loop.wait()) {
            loop.more = true;
        } else {
            loop.queue->forgetReply(*awaited);
            result = OB_NO_REPLY;
            break;
        }
    }
    loop.log(
        u"Queue(%08X) exiting ob_wait_for_reply: reply(%08X) bExitLoop(%d), bWaitResult(%d) result(%08X)\n",
        reply->get(), int{loop.exit}, int{loop.waited_well}, result);
    return result;
}

// --- A thread of its own -----------------------------------------------------------------------------------

namespace {

void serve_until_closed(COB_THIS* ctx, OB_REQUEST_QUEUE& queue) try {
    do
        FN_RunMessageLoop(ctx);
    while (!queue.isClosing() || queue.hasRequests(OB_DISPATCH_ALL));
} catch (...) {
    shr_report_exception("ob_start_of_seperate_thread");
    if (OB_LOCAL_SESSION* session = ob_find_local_session(ctx))
        session->close();
    queue.shutDown(false); // or those who call would wait for ever
    queue.cancelAll();
}

// Unless the thread is to end the session, its host may do so as soon as he hears that the loop is left: so
// that is the last thing said.
void ob_start_of_seperate_thread(COB_THIS* ctx) {
    { const SessionLock wait_for_creator(ctx); }
    kx_log(ctx, OB_LOG_REQUESTS, u"Activating Session: obthis(%08X)\n", ctx);
    const OleThreadScope ole;
    rt_move_thread(ctx);
    const Counted queue(ctx->request_queue);
    serve_until_closed(ctx, *queue);
    if (const OB_LOCAL_SESSION* session = ob_find_local_session(ctx); session && session->ends_half_done)
        rtdb_roll_back_all(ctx);

    kx_log(ctx, OB_LOG_REQUESTS, u"Dectivating Session: obthis(%08X)\n", ctx);
    ctx->session_active = 0;
    ctx->owner_thread = OS_NO_THREAD;
    if (queue->signalShutDownDone()) {
        kx_log(ctx, OB_LOG_REQUESTS, u"Deferred Delete of session: obthis(%08X)\n", ctx);
        FN_RuntimeDestroy(ctx);
    }
    rt_clear_thread();
}

} // namespace

int32_t ob_activate_session(COB_THIS* ctx) {
    if (ctx->owner_thread != OS_NO_THREAD || !ctx->request_queue)
        return KX_FAIL;
    const SessionLock lock(ctx);
    if (ctx->owner_thread != OS_NO_THREAD)
        return KX_FAIL;
    ctx->owner_thread = ws_thread_start([ctx] { ob_start_of_seperate_thread(ctx); });
    ctx->session_active = ctx->owner_thread != OS_NO_THREAD;
    return ctx->session_active ? KX_OK : KX_FAIL;
}
