/*
 * Gives timing objects their ticks through system timers. One manager lists the timers of all
 * sessions under a lock, each with a weak pointer to its object. Starting and stopping from a
 * script keep that list in step with the object's `running` field, which decides whether either
 * may act. A tick looks up its timer by id, then calls the object's timer event or clears away a
 * timer whose object has gone.
 */
#include "host/events/obtimer.h"

#include "core/context/objapi.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "host/run/fnsession.h"
#include "numbers/fields.h"
#include "numbers/slots.h"

#include <algorithm>
#include <list>

// A timer doesn't keep its object. One whose object has gone is killed at its next tick.
class OB_TIMER_MANAGER {
public:
    struct Timer {
        uint32_t id = 0;
        COB_THIS* session = nullptr;
        OB_OBJECT* object = nullptr; // a weak holder; only the session's thread reads it
    };

    void start(COB_THIS* ctx, OB_OBJECT* object, uint32_t ms) {
        const std::lock_guard guard(lock_);
        timers_.push_back({ws_timer_set(0, 0, ms, obTimerProc), ctx, object});
        // The engine is given the address of the pointer inside the list's node, so the node must
        // not move. A std::list keeps it in place as timers come and go; a vector would not.
        ob_insert_weak_ref(ctx, object, &timers_.back().object);
    }

    template <class Predicate>
    void stop_if(Predicate chosen) {
        // The predicate runs under the lock, which isn't recursive, so it must not call the
        // manager.
        const std::lock_guard guard(lock_);
        timers_.remove_if([&](Timer& timer) {
            if (!chosen(timer))
                return false;
            ws_timer_kill(0, timer.id);
            // The pointer is unregistered before its node is freed, or the engine would be left
            // with the address of freed memory.
            ob_clear_instance_ref_no_del(timer.session, &timer.object);
            return true;
        });
    }

    Timer find(uint32_t id) {
        // The result is a copy, so the lock is free again when the tick's script runs and starts
        // or stops timers.
        const std::lock_guard guard(lock_);
        const auto found = std::ranges::find(timers_, id, &Timer::id);
        return found == timers_.end() ? Timer{} : *found;
    }

private:
    std::mutex lock_;
    std::list<Timer> timers_;
};

namespace {

using Timer = OB_TIMER_MANAGER::Timer;

OB_TIMER_MANAGER& manager() {
    static auto& one = *new OB_TIMER_MANAGER; // sessions may outlive the process's statics
    return one;
}

// Nothing when the field can't be read.
std::optional<bool> is_running(OB_OBJECT* object) {
    OBDATA running;
    if (!object || object->getProperty(fields::timing::running, &running) < 0)
        return std::nullopt;
    return !running.is_null() && static_cast<uint16_t>(running.value) != 0;
}

bool set_running(OB_OBJECT* object, bool running) {
    OBDATA value = ob_node(uint64_t{running}, OB_NEW_WORD, OB_BOOL);
    return object->setProperty(fields::timing::running, &value) >= 0;
}

bool set_interval(OB_OBJECT* object, double seconds) {
    OBDATA value = ob_node(&seconds, OB_NEW_POINTER | OB_BORROWED, OB_DOUBLE);
    return object->setProperty(fields::timing::interval, &value) >= 0;
}

bool start(COB_THIS* ctx, OB_OBJECT* object, double seconds) {
    constexpr double TOO_LONG = 2147483648.0; // ms
    const double ms = seconds * 1000.0;
    // The negated form refuses NaN too. A `running` that can't be read equals neither false nor
    // true, so start and stop both give up on it. 2.5 seconds pass as 2500 ms, while 2147484
    // seconds are too long.
    if (!(ms > 0 && ms < TOO_LONG) || is_running(object) != false)
        return false;
    manager().start(ctx, object, static_cast<uint32_t>(ms));
    return set_interval(object, seconds) && set_running(object, true);
}

bool stop(COB_THIS* ctx, OB_OBJECT* object) {
    if (is_running(object) != true)
        return false;
    manager().stop_if([=](const Timer& timer) { return timer.session == ctx && timer.object == object; });
    return set_running(object, false);
}

} // namespace

int32_t ob_get_timer_object_mgr(OB_TIMER_MANAGER** out) {
    *out = &manager();
    return KX_OK;
}

void obTimerProc(WsWindow, uint32_t, uint32_t id, uint32_t) {
    const Timer timer = manager().find(id);
    if (!timer.object) {
        manager().stop_if([=](const Timer& other) { return other.id == id; });
        ws_timer_kill(0, id); // its session may have ended on another thread
        return;
    }
    // This tick is lost, but the timer stays set, so later ones can still reach the object.
    if (FN_RtSuspended(timer.session))
        return;
    RT_HOST_FRAME frame;
    rt_host_call_begin(timer.session, &frame);
    timer.object->invokeStatic(nullptr, slots::timing::on_timer, 0, nullptr, nullptr);
    rt_host_call_end(timer.session, &frame);
}

void ob_stop_timers(COB_THIS* ctx) {
    manager().stop_if([=](const Timer& timer) { return timer.session == ctx; });
}

// --- For scripts -------------------------------------------------------------------------------------------

uint32_t timer_Start(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self, FnNullable<double> seconds) -> int16_t {
        return !seconds.null && start(ctx, self.instance, seconds.value) ? 1 : -1;
    });
}

uint32_t timer_Stop(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self) -> int16_t { return stop(ctx, self.instance) ? 1 : -1; });
}
