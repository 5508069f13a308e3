// The application object: created, opened, served, closed.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "core/context/obcontext.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "distrib/connections/dkxlistener.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtroutine.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "h/rtdb.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/run/fnidle.h"
#include "host/run/fnpump.h"
#include "host/run/fnrun.h"
#include "host/windows/fnwindow.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "os/os_process.h"
#include "os/os_thread.h"
#include "ws/ws_screen.h"

#include <cstdio>

namespace {

constexpr uint32_t DEFAULT_DDE_TIMEOUT = 20000;

void hold(COB_THIS* ctx, OB_OBJECT** holder, OB_OBJECT* instance) {
    ob_clear_instance_ref_no_del(ctx, holder);
    *holder = instance;
    if (instance)
        ob_insert_inst_ref_dbg(ctx, instance, holder);
}

OB_OBJECT* global_message(COB_THIS* ctx) {
    const OBDATA* variable = ob_get_global_var_data(ctx, u"message");
    return variable && variable->is_object() ? variable->instance : nullptr;
}

// No script of the last run ends what it has open: they were stopped.
void forget_last_run(COB_THIS* ctx, FN_TASKINFO& task) {
    task.restart = false;
    FN_AppRelease(ctx);
    rtdb_disconnect_all(ctx);
    dkx_end_server(ctx);
    rt_nested(ctx, [&] {
        hold(ctx, &task.application, nullptr);
        hold(ctx, &task.message, nullptr);
        ob_clear_unlocked_groups(ctx);
        ob_mgr_restart(ctx);
    });
}

// It goes into the global variable that has the name of its class.
void create_application(COB_THIS* ctx, FN_TASKINFO& task, OB_CLASS_KEY application_class) {
    rt_nested(ctx, [&] {
        hold(ctx, &task.application, ob_create_obinst(ctx, application_class));
        if (!task.application)
            return;
        if (OBDATA* variable = ob_get_global_var_data(ctx, ob_get_obinst_class_name(ctx, task.application)))
            ot_assign_lvalue_obinst(ctx, variable, task.application, 0);
    });
}

// Its variable is left without a class that could be gone by the next run.
void destroy_application(COB_THIS* ctx, OB_OBJECT* application) {
    const std::u16string name = ob_get_obinst_class_name(ctx, application);
    ob_destroy_obinst(ctx, application);
    OBDATA* variable = ob_get_global_var_data(ctx, name.c_str());
    if (variable && variable->is_object() && !variable->instance)
        *variable = ob_node(nullptr, OB_NEW_POINTER, classes::application);
}

// The `longparm` that an event came with is no exit code.
int32_t run_close_event(COB_THIS* ctx, FN_TASKINFO& task) {
    const auto left_by_scripts = [&]() -> uintptr_t {
        const uintptr_t value =
            task.message ? ob_get_longptr_field(ctx, task.message, fields::message::longparm) : 0;
        return value == task.event_longparm ? 0 : value;
    };
    if (!ctx->halting) {
        if (task.message) // or the event couldn't choose that very number
            ob_set_longptr_field(ctx, task.message, fields::message::longparm, left_by_scripts());
        task.event_longparm = 0;
        FN_AppFireClose(ctx);
    }
    return static_cast<int32_t>(left_by_scripts());
}

} // namespace

uint32_t FN_AppCreate(COB_THIS* ctx, OB_CLASS_KEY application_class) {
    FN_TASKINFO& task = *ctx->taskinfo;
    if (task.restart)
        forget_last_run(ctx, task);
    task.running = true;
    task.suspended = false;
    create_application(ctx, task, application_class);
    if (!task.application) {
        task.running = false;
        return 0;
    }
    rt_set_class_handle(ctx, application_class, task.application);
    task.application_class = application_class;
    hold(ctx, &task.message, global_message(ctx));
    task.event_longparm = 0;
    task.in_menu_event = false;
    task.loop_nesting = task.response_windows = 0;
    if (!ctx->parent)
        task.family->start_tick = os_tick_ms();
    task.start_tick = task.family->start_tick;
    os_seed_random(1);

    const int32_t seconds = ob_get_int_field(ctx, task.application, fields::application::ddetimeout);
    task.dde_timeout = seconds > 0 ? static_cast<uint32_t>(seconds) * 1000 : DEFAULT_DDE_TIMEOUT;
    task.libraries = ctx->mode == OB_MODE_DEPLOYED ? ob_library_names(ctx) : std::vector<std::u16string>();
    return 1;
}

uint32_t FN_AppOpen(COB_THIS* ctx, OB_CLASS_KEY application_class) {
    return FN_AppCreate(ctx, application_class) && !ctx->stop &&
           FN_AppFireOpen(ctx, ctx->taskinfo->command_line);
}

bool FN_AppFireOpen(COB_THIS* ctx, const std::u16string& argument) {
    OBDATA command_line = ob_node(ob_dup_string(ctx, argument.c_str()), OB_NEW_POINTER, OB_STRING);
    RT_StandardDispatchHandler pump(ctx);
    const RT_CALL application = {0, ctx->taskinfo->application};
    return rtRoutineExec(ctx, &application, &command_line, 1, slots::application::on_open, 1, 0) == RT_RAN;
}

void FN_AppFireClose(COB_THIS* ctx) {
    ++ctx->halt_close_depth;
    FN_FireEvent(ctx, ctx->taskinfo->application, {}, FN_STANDARD_EVENT, slots::application::on_close);
    --ctx->halt_close_depth;
}

int32_t FN_AppClose(COB_THIS* ctx, uint32_t with_event) {
    FN_TASKINFO& task = *ctx->taskinfo;
    if (!task.application)
        return 0;
    const int32_t exit_code = with_event ? run_close_event(ctx, task) : 0;
    if (FN_ActObjCountWindows(ctx) && !task.suspended)
        FN_CloseAllWindows(ctx, true);
    if (task.application) // unless the event has destroyed it
        destroy_application(ctx, task.application);
    FN_AppRelease(ctx);
    return exit_code;
}

void FN_AppRelease(COB_THIS* ctx) {
    FN_TASKINFO* task = ctx->taskinfo;
    if (!task)
        return;
    task->libraries.clear();
    task->files.reset();
    FN_StopIdleTimer(*task);
    task->mail.reset();
    task->print_jobs.reset();
    task->running = false;
}

// --- Message loops -----------------------------------------------------------------------------------------

struct LoopEnd {
    std::optional<int32_t> quit_code; // of the WM_QUIT that has ended the loop, if one has
    bool lost_last_window = false;    // What was posted may have opened another one since.
};

static LoopEnd run_message_loop(COB_THIS* ctx) {
    FN_TASKINFO& task = *ctx->taskinfo;
    const uint32_t outer_exits = std::exchange(task.pending_exits, 0);
    task.exit_loop = false;
    ++task.loop_nesting;
    LoopEnd end;
    {
        RT_StandardDispatchHandler pump(ctx);
        ob_run_dispatch_loop(ctx, 0, 0);
        end = {pump.quit_code(), pump.has_lost_last_window()};
    }
    --task.loop_nesting;
    task.pending_exits += outer_exits;
    if (task.pending_exits || task.exit_loop)
        ws_post(0, WM_NULL); // this loop may have taken the message that was to wake the next one
    return end;
}

uint32_t FN_AppMessageLoop(COB_THIS* ctx) {
    run_message_loop(ctx);
    return 0;
}

void FN_AppModalLoop(COB_THIS* ctx) {
    if (const std::optional<int32_t> quit_code = run_message_loop(ctx).quit_code)
        ws_post_quit(*quit_code);
}

// Until a call opens the first window, or `may_go_on` is false.
static void run_posted(COB_THIS* ctx, const std::function<bool()>& may_go_on) {
    const RT_StandardDispatchHandler pump(ctx); // for scripts that open a window and yield
    if (ctx->request_queue)
        kx_log(ctx, OB_LOG_REQUESTS, u"Queue(%08X) FN_AppRunPosted: \n", ctx->request_queue->logId());
    const bool had_windows = FN_ActObjCountWindows(ctx);
    for (uint32_t more = 1; more && (had_windows || !FN_ActObjCountWindows(ctx)) && may_go_on();)
        ob_execute_single_message(ctx, 1, 0, &more);
}

void FN_AppRunPosted(COB_THIS* ctx) {
    run_posted(ctx, [] { return true; });
}

// The user's session doesn't wait long for its applications, whose windows may be open still. There the exit
// code says only what the scripts have left in it: an event that posts itself for ever is no lost work.
bool FN_AppFinishPosted(COB_THIS* ctx, OB_POSTING_LIMIT limit) {
    const OB_PATIENCE patience(limit), at_log_out(OB_AS_THE_USER_LOGS_OUT);
    bool has_finished = true;
    run_posted(ctx, [&] {
        if (ws_session_has_ended() && at_log_out.is_over())
            return false;
        has_finished = !patience.is_over();
        return has_finished;
    });
    if (!has_finished)
        std::fputs("The application has ended before all posted calls were done.\n", stderr);
    return has_finished;
}

// What was posted can open the first window, or another one after the last. An application without windows
// runs as long as its calls post others.
bool FN_AppServe(COB_THIS* ctx, OB_POSTING_LIMIT last_work) {
    if (!FN_ActObjCountWindows(ctx))
        FN_AppRunPosted(ctx);
    while (FN_ActObjCountWindows(ctx)) {
        const LoopEnd end = run_message_loop(ctx);
        const bool has_windows = FN_ActObjCountWindows(ctx);
        if (ctx->taskinfo->restart || (has_windows && (end.quit_code || !end.lost_last_window)))
            return true;
        if (!has_windows && !FN_AppFinishPosted(ctx, last_work))
            return false;
    }
    return true;
}

uint32_t FN_RunMessageLoop(COB_THIS* ctx) {
    return FN_AppMessageLoop(ctx);
}

// --- For scripts -------------------------------------------------------------------------------------------

uint32_t fnRestart(COB_THIS* ctx, uint32_t) {
    if (ctx->taskinfo)
        ctx->taskinfo->restart = true;
    FN_CloseAllWindows(ctx, true);
    return fn_return(ctx, int16_t{1});
}

uint32_t fnGetApplication(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx,
                     FnObject<classes::application>{ctx->taskinfo ? ctx->taskinfo->application : nullptr});
}
