// Attaching a debugger, and deciding where the run stops.
#include "engine/debugger/rtdebugger.h"

#include "classes/calls/obframe.h"
#include "classes/calls/obrtstack.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obtype.h"
#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtargs.h"
#include "engine/instructions/rtopcodes.h"
#include "engine/loop/rtengine.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "h/kxbuiltins.h"
#include "h/obhost.h"
#include "numbers/slots.h"

#include <tuple>

namespace {

// Connects a debugger to a context and asks it for a command wherever the run is to stop. Before
// an instruction, a short-lived LineHook weighs watchpoints, breakpoints and the current step
// mode; exceptions and DebugBreak go through interrupt() instead. Both ways end in ask(), which
// keeps the answer as the step mode for the instructions to come. What must last between
// instructions is in the RT_DEBUGGER and in the context's `debug_line`. The log functions at the
// end work without a debugger.
constexpr uint32_t NO_LINE = 0xFFFF;

// Class and routine come from different places: the class from `exec_class`, the slot from the
// prototype of the current frame. The slot is OB_NO_ID when there is no frame or no prototype.
RT_BREAKPOINT notice_at(COB_THIS* ctx, uint32_t line, int32_t id) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    const OB_TYPE_DESCRIPT* type =
        frame ? ob_declared_descriptor(ob_group_data(ctx, frame->group), frame->handle) : nullptr;
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, frame->module) : nullptr;
    RT_BREAKPOINT notice = {};
    notice.group = ob_key_group(ctx->exec_class);
    notice.handle = ob_key_type(ctx->exec_class);
    notice.routine = prototype ? prototype->vtable_id : OB_NO_ID;
    notice.line = line;
    notice.id = id;
    notice.context = ctx;
    return notice;
}

// The create and destroy events are written by the development environment: nobody wants to step there.
bool is_generated(const RT_BREAKPOINT& place) {
    return place.routine == slots::korvobject::on_create || place.routine == slots::korvobject::on_destroy;
}

RT_DEBUG_COMMAND ask(COB_THIS* ctx, RT_BREAKPOINT* notice) {
    const DebuggerTurn debugger(ctx);
    const RT_DEBUG_COMMAND command = debugger->callbacks.line(notice, debugger->data);
    // Later steps are measured against the depth of this stop: deeper levels are calls made from
    // here, lower ones are callers.
    debugger->base_level = ctx->call_depth;
    // RT_END_RUN isn't kept as a mode; the caller has to act on the command returned.
    if (command == RT_CONTINUE || (command >= RT_STEP_INTO && command <= RT_RUN_TO_LINE))
        debugger->step_mode = command;
    return command;
}

// Needed to tell whether a step over on the last line still has a call to get past.
bool is_call(uint16_t opcode) {
    switch (opcode) {
    case SM_EVENTCALL:
    case SM_DOTFUNCCALL:
    case SM_DOTFUNCCALL_DOUBLE:
    case SM_DOTFUNCCALL_LONGLONG:
    case SM_DOTFUNCCALL_DEC:
    case SM_DOTFUNCCALL_ANY:
    case SM_CLASS_CALL:
    case SM_CLASS_CALL_DOUBLE:
    case SM_CLASS_CALL_LONGLONG:
    case SM_CLASS_CALL_DEC:
    case SM_CLASS_CALL_ANY: return true;
    default: return false;
    }
}

// The decision before one instruction.
class LineHook {
public:
    // `pc` is halved to index the code: a `pc` of 6 reads entry 3.
    explicit LineHook(COB_THIS* ctx)
        : ctx_(ctx), debugger_(ctx->debugger), opcode_(ctx->pcode_block->code[ctx->pc / 2]),
          line_(rt_get_current_line(ctx)) {}

    // Only the first instruction of a line gets as far as decide(), unless another routine has run
    // in between. The way out is followed before that check, since a call or return often shares
    // its line with instructions already passed.
    bool goes_on() {
        follow_way_out();
        if (line_ == ctx_->debug_line && ctx_->curr_routine == debugger_->last_routine)
            return true;
        // The target serves once. The mode changes before decide(), which then treats this line as
        // a step over would.
        if (mode() == RT_RUN_TO_LINE && line_ == debugger_->run_to_line) {
            debugger_->step_mode = RT_STEP_OVER;
            debugger_->run_to_line = 0;
        }
        const bool goes_on = decide();
        // Written only after the decision, because decide() and ends_step() compare with the line
        // and routine of the one before.
        ctx_->debug_line = line_;
        debugger_->last_routine = ctx_->curr_routine;
        return goes_on;
    }

private:
    RT_DEBUG_COMMAND mode() const { return debugger_->step_mode; }
    // A callback may detach the debugger or attach another, so this is asked again after each step
    // that can run one.
    bool is_attached() const { return ctx_->debugger == debugger_; }

    // No script waits for this one, but those that have opened a response window.
    bool is_outermost() const {
        // Counts the frames above the current one: one caller and one open response window still
        // make the outermost script.
        uint32_t callers = 0;
        for (const OB_ROUTINE_FRAME* frame = ctx_->curr_frame; frame && frame->caller; frame = frame->caller)
            ++callers;
        return callers <= FN_RtRespCnt(ctx_);
    }

    // Stepping over the last line, or out of a routine, leads to the next instruction of its caller.
    void follow_way_out() {
        // Routines called since the last stop are left alone: with a base level of 2, a return at
        // depth 3 changes nothing.
        if (ctx_->call_depth > debugger_->base_level)
            return;
        // No line follows the call here, so stepping over it would find nothing to stop at. As a
        // step out it turns into a step into at the return, which stops in the caller.
        if (mode() == RT_STEP_OVER && is_call(opcode_) && rt_get_next_line(ctx_) < 0)
            debugger_->step_mode = RT_STEP_OUT;
        else if (mode() == RT_STEP_OUT && opcode_ == SM_RETURN)
            debugger_->step_mode = RT_STEP_INTO;
    }

    // Watchpoints come before breakpoints, and both before stepping, so a changed variable is
    // reported even on a line with a breakpoint.
    bool decide() {
        RT_BREAKPOINT here = notice_at(ctx_, line_, RT_STOP_STEP);
        here.watchpoint = rt_changed_watchpoint(ctx_);
        if (!is_attached())
            return false;
        if (here.watchpoint) {
            here.id = -here.watchpoint->id;
            return stop(&here);
        }
        // Coming back from a call is no new pass through the line.
        if (RT_BREAKPOINT* breakpoint = line_ != ctx_->debug_line ? rt_hit_breakpoint(ctx_, here) : nullptr) {
            // Set before the debugger is asked, so a step begun earlier doesn't live on unless the
            // answer starts a new one.
            debugger_->step_mode = RT_CONTINUE;
            return stop(breakpoint);
        }
        if (mode() == RT_CONTINUE)
            return true;
        if (opcode_ == SM_RETURN || mode() == RT_STEP_OUT || mode() == RT_RUN_TO_LINE) {
            RT_BREAKPOINT end = {};
            return !is_outermost() || stop(&end);
        }
        // The debugger is asked only when the step ends here and the routine isn't a generated
        // one; otherwise the run goes on in the same mode.
        return !ends_step() || is_generated(here) || stop(&here);
    }

    // With a base level of 3, a step over passes everything at depth 4, ends at depth 3 on another
    // line, and at depth 2 once the routine differs from the last one seen.
    bool ends_step() const {
        if (mode() == RT_STEP_INTO)
            return true;
        if (ctx_->call_depth == debugger_->base_level)
            return line_ != ctx_->debug_line;
        return ctx_->call_depth < debugger_->base_level && ctx_->curr_routine != debugger_->last_routine;
    }

    // False makes the block fail. `stop` is set as well, so the callers don't carry on after it.
    bool stop(RT_BREAKPOINT* notice) {
        const RT_DEBUG_COMMAND command = ask(ctx_, notice);
        if (command == RT_END_RUN || !is_attached()) {
            ctx_->stop = 1;
            return false;
        }
        // Commands above 0 are the steps. At a return, or with a step out, the outermost script
        // has no further place to stop, so its end is told at once.
        if (command == RT_STEP_OUT || (command > 0 && opcode_ == SM_RETURN))
            announce_end();
        return true;
    }

    // Whatever the debugger answers to the zero notice, the mode becomes RT_CONTINUE, so the step
    // doesn't reach into the next script.
    void announce_end() {
        if (!is_outermost())
            return;
        RT_BREAKPOINT end = {};
        ask(ctx_, &end);
        debugger_->step_mode = RT_CONTINUE;
    }

    COB_THIS* ctx_;
    // Shared ownership keeps the record alive when a callback detaches the debugger in the midst
    // of a decision.
    std::shared_ptr<RT_DEBUGGER> debugger_;
    uint16_t opcode_;
    uint32_t line_;
};

// While the debugger is busy, scripts run by its callbacks or conditions pass without a stop, so
// it is never asked again from within its own turn.
bool is_listening(const COB_THIS* ctx) {
    return ctx->debugger && !ctx->debugger->is_busy;
}

// A stop in the midst of an instruction.
void interrupt(COB_THIS* ctx, RT_BREAKPOINT notice) {
    // The callback runs in design mode, and the script's mode is put back afterwards. The answer
    // only sets the step mode; the command itself is dropped.
    const OB_MODE mode = std::exchange(ctx->mode, OB_MODE_DESIGN);
    ask(ctx, &notice);
    ctx->mode = mode;
}

// Null when the calling thread has no context, or its context no log; the functions below then do
// nothing.
ShrLog* current_log() {
    const COB_THIS* ctx = rt_get_current_this();
    return ctx ? ctx->log : nullptr;
}

} // namespace

// --- Attaching ---------------------------------------------------------------------------------------------

uint32_t rt_start_debug(COB_THIS* ctx, const RT_DEBUG_CALLBACKS* callbacks, void* data) {
    // Watchpoints of an earlier session go before the new list takes their place. Without memory
    // for the list no debugger is attached, and the result is 0.
    rt_free_watchpoints(ctx);
    ctx->watchpoints = shr_list_create(ctx->heap, ctx->session_subpool);
    ctx->debugger = ctx->watchpoints ? std::make_shared<RT_DEBUGGER>(*callbacks, data) : nullptr;
    rt_start_run(ctx);
    ctx->mode = OB_MODE_DESIGN;
    // No line has been passed yet, so the first one counts as new.
    ctx->debug_line = NO_LINE;
    return rt_has_debugger(ctx);
}

uint32_t rt_stop_debug(COB_THIS* ctx) {
    // The debugger goes first: freeing watchpoints can run destructors, and their scripts then
    // find nobody listening.
    const bool was_attached = std::exchange(ctx->debugger, nullptr) != nullptr;
    rt_free_watchpoints(ctx);
    ctx->mode = OB_MODE_DESIGN;
    // The frames of a running script are still in use, so it is only told to stop.
    if (ctx->call_depth || ctx->curr_frame)
        ctx->stop = 1;
    else
        rt_stop_run(ctx);
    return was_attached;
}

// Only stores the line; it takes effect once the debugger answers with RT_RUN_TO_LINE.
void rt_set_run_to_line(COB_THIS* ctx, uint32_t line) {
    if (ctx->debugger)
        ctx->debugger->run_to_line = line;
}

// The caller makes sure that a debugger is attached.
void rt_debug_end_stepping(COB_THIS* ctx) {
    ctx->debugger->step_mode = RT_CONTINUE;
}

// --- Stops -------------------------------------------------------------------------------------------------

uint32_t rt_debug_line_hook(COB_THIS* ctx) {
    return !is_listening(ctx) || LineHook(ctx).goes_on();
}

void rt_debug_exception(COB_THIS* ctx) {
    // The instruction has already been fetched, so its line is used, not that of the next one.
    if (is_listening(ctx))
        interrupt(ctx, notice_at(ctx, rt_get_fetched_line(ctx), RT_STOP_EXCEPTION));
}

uint32_t rt_debug_break(COB_THIS* ctx, uint32_t) {
    // Comes first, so that the function has its empty result on every way out.
    ot_no_return_val(ctx);
    if (!is_listening(ctx))
        return 1;
    // Set even when the break is in a generated event: that one is passed over, and the run stops
    // at the next line where a step into can end.
    ctx->debugger->step_mode = RT_STEP_INTO;
    const RT_BREAKPOINT notice = notice_at(ctx, rt_get_fetched_line(ctx), RT_STOP_DEBUG_BREAK);
    if (is_generated(notice))
        return 1;
    // The debugger is to see the script's instance and result, not this function's.
    OB_OBJECT* const instance = ctx->curr_instance;
    // The instance is saved before this, as leaving the frame makes the caller's current. Frame,
    // result pointer and instance are all put back afterwards, since the call still has to end in
    // its own frame.
    OB_RTINST_FRAME* const own = ob_leave_rtinst_frame(ctx);
    interrupt(ctx, notice);
    ctx->rtinst_stack->top = own;
    ctx->return_value = &own->result;
    ctx->curr_instance = instance;
    return 1;
}

// --- The log -----------------------------------------------------------------------------------------------

void rt_dbg_set(uint32_t category) {
    if (ShrLog* log = current_log())
        shr_log_set_category(log, category, true);
}

void rt_dbg_del(uint32_t category) {
    if (ShrLog* log = current_log())
        shr_log_set_category(log, category, false);
}

void rt_dbg_on() {
    if (ShrLog* log = current_log())
        shr_log_enable(log, true);
}

void rt_dbg_off() {
    if (ShrLog* log = current_log())
        shr_log_enable(log, false);
}

// A file that can't be opened goes unreported.
void rt_dbg_outfile(const char16_t* path) {
    if (ShrLog* log = current_log())
        std::ignore = shr_log_open(log, path);
}
