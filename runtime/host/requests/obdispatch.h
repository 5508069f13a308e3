// The dispatch loop, in which a session's thread executes its requests and takes its window messages; and
// sessions with a thread of their own.
//
// A session is served by one thread at a time, its owner. Loops and waits answer KX_FAIL on any other.
#pragma once

#include "host/requests/obqueue.h"
#include "os/os_clock.h"

#include <chrono>

constexpr int32_t OB_NOTHING_DISPATCHED = 0x00040C73; // a success

// How long posted calls may post others while somebody waits for them to end. A call that goes on posting
// itself would keep him for ever. What counts is the work that is done, since on a busy machine the clock
// runs ahead of it; where the calls themselves wait, they get four times as long by the clock.
struct OB_POSTING_LIMIT {
    std::chrono::milliseconds work;
    std::chrono::milliseconds clock = 4 * work;
};
constexpr OB_POSTING_LIMIT OB_AS_A_LOOP_ENDS{std::chrono::milliseconds(100)};
constexpr OB_POSTING_LIMIT OB_WITHIN_YIELD{std::chrono::milliseconds(500)};
constexpr OB_POSTING_LIMIT OB_WITHIN_INNER_YIELD{std::chrono::milliseconds(0)}; // The outermost one does it.
constexpr OB_POSTING_LIMIT OB_AFTER_LAST_WINDOW{std::chrono::seconds(30), std::chrono::seconds(30)};
constexpr OB_POSTING_LIMIT OB_AS_THE_USER_LOGS_OUT{std::chrono::milliseconds(500)};

class OB_PATIENCE {
public:
    explicit OB_PATIENCE(OB_POSTING_LIMIT limit)
        : most_work_(limit.work.count() * os_clock_frequency(OsClock::Thread) / 1000),
          end_(Clock::now() + limit.clock) {}

    bool is_over() const {
        return Clock::now() >= end_ || os_clock_read(OsClock::Thread) - work_before_ >= most_work_;
    }

private:
    using Clock = std::chrono::steady_clock;

    const uint64_t most_work_;
    const uint64_t work_before_ = os_clock_read(OsClock::Thread);
    const Clock::time_point end_;
};

// The calls that waited when somebody began to wait for them have their turn, however long that takes, and
// then what they post for as long as the limit says.
class OB_POSTED_WORK {
public:
    OB_POSTED_WORK(size_t waiting, OB_POSTING_LIMIT limit) : waiting_(waiting), limit_(limit) {}

    bool may_go_on() {
        if (!waiting_ && !patience_)
            patience_.emplace(limit_);
        return waiting_ || !patience_->is_over();
    }
    void note_served() { waiting_ -= waiting_ > 0; }

private:
    size_t waiting_;
    const OB_POSTING_LIMIT limit_;
    std::optional<OB_PATIENCE> patience_;
};

// What a loop does with window messages, in turn with its requests. A host installs one for as long as it
// runs the loop.
class OB_DISPATCH_HANDLER {
public:
    struct Pumped {
        bool got_message = false;
        bool exit = false; // the loop is to end
    };

    virtual ~OB_DISPATCH_HANDLER() = default;
    void attach(COB_THIS* ctx) { session_ = ctx; }
    virtual int32_t pumpOne(Pumped* out) = 0;
    virtual bool takeExit() = 0; // as `exit`, for a loop that is about to wait
    virtual void idle() = 0;     // there was neither a request nor a message

protected:
    COB_THIS* session_ = nullptr;
};

// Gives the one before; either may be null.
KX_API OB_DISPATCH_HANDLER* ob_set_windows_dispatch_handler(COB_THIS* ctx, OB_DISPATCH_HANDLER* handler);

// Ends when the handler says so, the queue is shut down or gone, or, if asked for, nothing is to be done; but
// not before the requests that wait are executed. What these post is mostly left to who ran the loop: a call
// that goes on posting itself would keep him for ever. The result is that of the last step.
KX_API int32_t ob_run_dispatch_loop(COB_THIS* ctx, uint32_t local_only, uint32_t exit_when_idle);
// One step: a request, or else with `pump` a message. `more`: it ran something, and requests are left.
KX_API int32_t ob_execute_single_message(COB_THIS* ctx, uint32_t local_only, uint32_t pump, uint32_t* more);
// For the reply expected last, serving nested requests alone. 0 or OB_NO_REPLY; it is expected no longer.
KX_API int32_t ob_wait_for_reply(COB_THIS* ctx, Counted<OB_REQUEST>* reply);

// Starts the thread, and hands the session to it. KX_FAIL when the session has an owner.
KX_API int32_t ob_activate_session(COB_THIS* ctx);
