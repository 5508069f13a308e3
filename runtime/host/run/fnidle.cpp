/*
 * Fires an application's Idle event from a thread timer that ticks once a second. A script's call
 * starts or stops the timer, input restarts the stretch, and a tick compares the time since then
 * with the seconds asked for. The callback gets only an id, so a process-wide map under a lock
 * leads back to the session; the remaining state is in its FN_TASKINFO.
 */
#include "host/run/fnidle.h"

#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "numbers/slots.h"
#include "ws/ws_position.h"

#include <unordered_map>
#include <utility>

namespace {

constexpr uint32_t SECOND = 1000; // ms

// The sessions by the ids of their idle timers.
class IdleTimers {
public:
    void add(uint32_t id, COB_THIS* session) {
        const std::lock_guard guard(lock_);
        sessions_[id] = session;
    }

    void remove(uint32_t id) {
        const std::lock_guard guard(lock_);
        sessions_.erase(id);
    }

    COB_THIS* find(uint32_t id) {
        const std::lock_guard guard(lock_);
        const auto found = sessions_.find(id);
        return found == sessions_.end() ? nullptr : found->second;
    }

private:
    std::mutex lock_;
    std::unordered_map<uint32_t, COB_THIS*> sessions_;
};

IdleTimers& idle_timers() {
    static auto& all = *new IdleTimers; // sessions may outlive the process's statics
    return all;
}

// The next stretch begins before the event, which may take messages itself.
void FN_EvtTimerWnd(WsWindow, uint32_t, uint32_t id, uint32_t time) {
    COB_THIS* ctx = idle_timers().find(id);
    if (!ctx) { // it has ended on another thread
        ws_timer_kill(0, id);
        return;
    }
    FN_TASKINFO& task = *ctx->taskinfo;
    // The unsigned subtraction holds across a wrap of the tick count, and the division drops part
    // seconds: with idle_seconds 5, 4999 ms give 4 and wait, 5000 ms give 5 and fire.
    if ((time - task.last_activity) / SECOND < task.idle_seconds)
        return;
    task.last_activity = time;
    RT_HOST_FRAME frame;
    rt_host_call_begin(ctx, &frame);
    FN_TriggerEventByVtableId(ctx, task.application, slots::application::on_idle);
    rt_host_call_end(ctx, &frame);
}

void start_idle_timer(COB_THIS* ctx, FN_TASKINFO& task, uint32_t seconds) {
    task.last_activity = ws_tick_ms();
    task.idle_seconds = seconds;
    // A call while the timer runs keeps it and its map entry, and only restarts the stretch with
    // the new length.
    if (!task.idle_timer) {
        task.idle_timer = ws_timer_set(0, 0, SECOND, FN_EvtTimerWnd);
        idle_timers().add(task.idle_timer, ctx);
    }
}

bool is_real_move(const WsMessage& move, WsPoint on_screen, std::optional<WsPoint>* last) {
    if (!move.window || (move.number != WM_MOUSEMOVE && move.number != WM_NCMOUSEMOVE))
        return false;
    // In a WM_NCMOUSEMOVE wparam is a hit-test code, not the held buttons and keys.
    const bool something_is_held = move.number == WM_MOUSEMOVE && move.wparam;
    // While something is held the exchange is skipped, so the remembered point stays the one from
    // before the drag.
    return something_is_held || std::exchange(*last, on_screen) != on_screen;
}

} // namespace

bool FN_StopIdleTimer(FN_TASKINFO& task) {
    const uint32_t id = std::exchange(task.idle_timer, 0);
    if (!id)
        return false;
    idle_timers().remove(id);
    return ws_timer_kill(0, id);
}

void FN_RecordActivityTime(COB_THIS* ctx) {
    if (FN_TASKINFO& task = *ctx->taskinfo; task.idle_timer)
        task.last_activity = ws_tick_ms();
}

bool FN_IsRealMouseMove(COB_THIS* ctx, const WsMessage& move) {
    return is_real_move(move, move.point, &ctx->taskinfo->last_mouse_move);
}

bool FN_IsRealCtlMouseMove(COB_THIS* ctx, const WsMessage& move) {
    // WM_NCMOUSEMOVE has screen coordinates in lparam already, hence no window as their origin.
    const WsWindow origin = move.number == WM_MOUSEMOVE ? move.window : 0;
    return is_real_move(move, ws_client_to_screen(origin, ws_unpack_point(move.lparam)),
                        &ctx->taskinfo->last_control_move);
}

uint32_t fnIdle(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](int16_t seconds) -> int16_t {
        FN_TASKINFO* task = ctx->taskinfo;
        if (!task)
            return -1;
        if (seconds <= 0)
            return FN_StopIdleTimer(*task) ? 1 : -1;
        start_idle_timer(ctx, *task, static_cast<uint32_t>(seconds));
        return 1;
    });
}
