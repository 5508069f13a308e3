// The dispatch loop, in which a session's thread executes its requests and takes its window messages; and
// sessions with a thread of their own.
//
// A session is served by one thread at a time, its owner. Loops and waits answer KX_FAIL on any other.
#pragma once

#include "host/requests/obqueue.h"
#include "os/os_clock.h"

#include <chrono>

constexpr int32_t OB_NOTHING_DISPATCHED = 0x00040C73; // a success

// Who waits for calls that post others begins one of these. A call that goes on posting itself would keep him
// for ever. What counts is the work that is done, since on a busy machine the clock runs ahead of it; where
// the calls themselves wait, they get four times as long by the clock.
class OB_PATIENCE {
public:
    explicit OB_PATIENCE(std::chrono::milliseconds longest)
        : most_work_(longest.count() * os_clock_frequency(OsClock::Thread) / 1000),
          end_(Clock::now() + 4 * longest) {}

    bool is_over() const {
        return Clock::now() >= end_ || os_clock_read(OsClock::Thread) - work_before_ >= most_work_;
    }

private:
    using Clock = std::chrono::steady_clock;

    const uint64_t most_work_;
    const uint64_t work_before_ = os_clock_read(OsClock::Thread);
    const Clock::time_point end_;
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
