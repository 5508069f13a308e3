// Errors that end up with the application: its SystemError event, the host's callback, the box.
#include "classes/instances/obrtclass.h"
#include "core/context/obroutine.h"
#include "core/context/otcontrol.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rtexcept.h"
#include "groups/loading/obcollect.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "h/rtdb.h"
#include "kx_log.h"
#include "numbers/slots.h"
#include "numbers/texts.h"
#include "shr/services/shr_service.h"
#include "shr/text/shr_text.h"

#include <cstdio>

namespace {

// --- The host ----------------------------------------------------------------------------------------------

struct Answer {
    // These defaults stand for a host without a callback: a result of 1 lets the box be shown, and
    // the application isn't kept going.
    uint32_t result = 1;
    bool go_on = false;
};

// With honour false the host is told and its answer handed back, but nothing is halted here.
Answer ask_host(COB_THIS* ctx, const RT_ERROR_STRUCT& record, bool honour) {
    if (!ctx->error_callback)
        return {};
    // A callback that sets neither value gets no box and a halt, unlike a missing callback, which
    // gets the box.
    uint32_t result = 0;
    uint32_t action = RT_HALT;
    ctx->error_callback(&record, &result, &action);
    // Anything but RT_GO_ON halts; RT_HALT_CLOSE differs just in the flag passed along.
    if (honour && action != RT_GO_ON)
        ot_halt(ctx, action == RT_HALT_CLOSE);
    return {result, action == RT_GO_ON};
}

// A server's session may run on a thread that hasn't the server's services.
bool server_hides_errors(COB_THIS* ctx) {
    // When the log service can be reached, its state decides, and zero or less hides the error.
    // Otherwise the question is whether this session runs in a server.
    ShrComponentService* log = shr_get_component_service(SHR_SERVICE_ERROR_LOG);
    return log ? log->state() <= 0 : FN_RtInServer(ctx);
}

void show_error(COB_THIS* ctx, const RT_ERROR_STRUCT& record, const std::u16string& description) {
    kx_log(ctx, OB_LOG_ERRORS, u"%s\n", record.text.c_str());
    // The text of an error is Japanese everywhere, and tells its place. Other people get that in their own
    // words.
    const ShrValue place[] = {record.number, record.class_name.c_str(), record.routine_name.c_str(),
                              record.line};
    // A record without a line number has no place to tell, so the description stands alone.
    const std::u16string told =
        (record.line ? rt_format_message(texts::error_place, place) : u"") + description;
    const ShrValue number = record.number;
    const ShrValue text = told.c_str();
    // The id chooses the title, while the number is what the title shows. Errors from
    // RT_FIRST_FATAL_ERROR upwards get the fatal one.
    const uint32_t title = record.id < RT_FIRST_FATAL_ERROR ? texts::error_title : texts::fatal_title;
    const std::u16string shown = rt_format_message(texts::terminated, {&text, 1});
    const std::u16string caption = rt_format_message(title, {&number, 1});
    if (ctx->error_policy.shows_box) // Nobody may be there to click it away.
        rt_show_message(shown.c_str(), caption.c_str(), false);
    else
        std::fprintf(stderr, "%s\n%s\n", shr_to_utf8(caption).c_str(), shr_to_utf8(shown).c_str());
}

// --- The application ---------------------------------------------------------------------------------------

bool has_system_error_script(COB_THIS* ctx) {
    return ob_key_type(ctx->appl_class) != OB_NO_CLASS &&
           ob_does_event_script_exist(ctx, ctx->appl_class, slots::application::on_systemerror);
}

// Without a global error object the record is simply not stored.
void fill_global_error(COB_THIS* ctx, const RT_ERROR_STRUCT& record) {
    if (OB_OBJECT* error = rt_global_error_object(ctx))
        rt_write_error(ctx, error, RT_GLOBAL_ERROR_FIELDS, record);
}

// Gives back how the call went, which rt_user_error compares with RT_RAN. What the script itself
// returned is freed unread.
uint32_t run_system_error_event(COB_THIS* ctx) {
    const RT_CALL call = {0, ctx->appl_instance};
    const uint32_t result = rtRoutineExec(ctx, &call, nullptr, 0, slots::application::on_systemerror, 1, 0);
    rtReturnValFree(ctx);
    return result;
}

// The flag set here makes an uncaught error inside the event go to end_application instead of
// starting the event again. The global error is filled first so that the script can read it; the
// host is asked after the script has run.
void leave_to_script(COB_THIS* ctx, const RT_ERROR_STRUCT& record) {
    RT_ERROR_POLICY policy = ctx->error_policy;
    policy.is_in_system_error = true;
    const ErrorPolicyScope errors(ctx->error_policy, policy);
    fill_global_error(ctx, record);
    run_system_error_event(ctx);
    ask_host(ctx, record, true);
}

// Unless the host's callback wants it to go on.
void end_application(COB_THIS* ctx, const RT_ERROR_STRUCT& record, const std::u16string& description) {
    // This and the next value are settled before the host is asked, so nothing that the callback
    // or a halt changes in the context can alter them midway.
    const bool ends_run = ctx->error_policy.ends_run;
    const bool stays_for_debugger =
        ends_run && rt_has_debugger(ctx) && ctx->error_policy.concerns_debugger() && !ctx->stop;
    if (ctx->appl_instance)
        fill_global_error(ctx, record);
    // The run is suspended while the host decides and the box is open. The earlier state is put
    // back just when the host wants to go on; otherwise the suspension stays through the shutdown.
    const uint32_t suspended = FN_RtSuspended(ctx);
    if (ends_run)
        FN_RtSuspend(ctx, 1);
    const Answer answer = ask_host(ctx, record, true);
    if (answer.go_on)
        return FN_RtSuspend(ctx, suspended);
    // Set after the host's answer, so that a run which goes on keeps its exit code.
    ctx->exit_code = 1;
    if (ends_run)
        rtdb_roll_back_all(ctx); // Other users don't wait for the box to be closed.
    // Reached with 1 either because there is no callback or because the callback asked for the
    // box; any other result keeps it shut.
    if (answer.result == 1 && !server_hides_errors(ctx))
        show_error(ctx, record, description);

    if (ends_run)
        kx_log(ctx, OB_LOG_INVOKE, u"Initiating shutdown code\n");
    // With a debugger staying, termination is left out here, yet the stop flag below is still set.
    if (!stays_for_debugger) {
        FN_RtTerminate(ctx, 1);
        kx_log(ctx, OB_LOG_INVOKE, u"Terminating shutdown code\n");
    }
    // From now on rt_hit_level_0 drops a pending exception instead of reporting it.
    if (ends_run)
        ctx->stop = 1;
}

} // namespace

// Without a record the host gets an empty one that carries just the context. The caller learns the
// result, but not whether the host wants to go on.
uint32_t rt_call_error_callback(COB_THIS* ctx, const RT_ERROR_STRUCT* record, bool honour) {
    RT_ERROR_STRUCT empty;
    empty.context = ctx;
    return ask_host(ctx, record ? *record : empty, honour).result;
}

// A signalled error runs the SystemError event, and the answer is then whether that ran. If no
// such script exists, the global error stays untouched and the answer is true. An error that isn't
// signalled fills the global error, runs no event and also gives true. The host is told in all
// three cases.
uint32_t rt_user_error(COB_THIS* ctx, int32_t number, const char16_t* text, bool signal) {
    if (ob_activity_wanted(ctx, OB_ACTIVITY_ERROR))
        ob_activity_error(ctx, number, text);
    RT_ERROR_STRUCT record;
    const bool is_unheard = signal && !has_system_error_script(ctx);
    if (is_unheard) {
        record.context = ctx;
        record.text = text ? text : u"";
    } else {
        rt_fill_error_struct(ctx, &record, text, static_cast<uint32_t>(number));
    }
    // Cut to 16 bits: 70000 becomes 4464. It is set after rt_fill_error_struct, which was given
    // the full number.
    record.number = static_cast<int16_t>(number); // the script's own, which is no message's
    record.id = 0;
    if (!signal) {
        // The caller's text replaces whatever was filled in above, and a null one becomes empty.
        record.is_populated = true;
        record.text = text ? text : u"";
    }
    if (!is_unheard)
        fill_global_error(ctx, record);
    ask_host(ctx, record, false);
    return !signal || is_unheard || run_system_error_event(ctx) == RT_RAN;
}

// From RT_HEARER::Caller upwards the exception is left pending for whoever listens there.
// Otherwise it is taken out of the context and goes to the script's event or to end_application.
// In design mode, with a hearer other than the application, it is taken and nothing more happens.
void rt_handle_uncaught_exception(COB_THIS* ctx) {
    const RT_ERROR_POLICY policy = ctx->error_policy;
    if (policy.hearer >= RT_HEARER::Caller)
        return;
    // Has to be made while the exception is still pending, as the next step takes it away.
    const std::u16string description = rt_describe_pending_error(ctx);
    RT_ERROR_STRUCT record;
    if (!rt_take_pending_error(ctx, &record))
        return;
    if (policy.hearer == RT_HEARER::Application && !policy.is_in_system_error && ctx->appl_instance &&
        has_system_error_script(ctx))
        leave_to_script(ctx, record);
    else if (policy.hearer == RT_HEARER::Application || ctx->mode != OB_MODE_DESIGN)
        end_application(ctx, record, description);
}

// While the run is stopping, a pending exception is dropped and termination follows, with neither
// event nor box. One meant for a caller stays pending.
void rt_hit_level_0(COB_THIS* ctx) {
    if (ctx->pending_exception && ctx->error_policy.hearer < RT_HEARER::Caller) {
        if (ctx->stop) {
            ctx->pending_exception = nullptr;
            FN_RtTerminate(ctx, 1);
        } else {
            rt_handle_uncaught_exception(ctx);
        }
    }
    // Runs on every path, after a pending exception has been dealt with.
    ob_run_garbage_collection(ctx, 0);
}
