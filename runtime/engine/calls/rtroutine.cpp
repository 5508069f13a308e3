/*
 * Runs a routine of whatever kind: script, external, remote, built-in, native or compiled.
 * rt_routine_in_slot turns a slot number into an RT_ROUTINE; rt_execute_routine runs that on a
 * level of its own, with logging, and rt_run_routine on the level of its caller. Both pass through
 * run_recorded and run_on, which put the current instance and the return slot in place before Call
 * chooses by kind. Whoever raises call_depth has to expect that it is 0 afterwards, because the
 * run can be ended during a call. The rest evaluates single expressions, leaves levels and lifts a
 * stop for a while.
 */
#include "engine/calls/rtroutine.h"

#include "classes/calls/obframe.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtargs.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rterror.h"
#include "engine/external/rtexternal.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "h/kxmethod.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "h/rtdb.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "numbers/slots.h"
#include "shr/text/shr_text.h"

#include <utility>

// A plus sign at the start is a mark in the stored name: "+open" gives "open". The result points
// into the stored text, behind the mark.
const char16_t* RT_ROUTINE::name() const {
    const char16_t* name = ob_proto_name(group, &prototype());
    return name && *name == u'+' ? name + 1 : name;
}

// Other kinds have no script to lack, so they give false. A script is missing when the prototype
// has no routine or when its module isn't among those of the defining class.
bool RT_ROUTINE::lacks_script() const {
    return is_script() &&
           (prototype().routine == OB_NO_ID || !ob_looksym_entry(&type->modules, prototype().module));
}

bool rt_routine_in_slot(COB_THIS* ctx, OB_RUNTIME_CLASS* called, uint32_t vtable_id, RT_ROUTINE* out) {
    const std::span<const OB_VTABLE_SLOT> slots = ob_class_slots(ctx, *called);
    // Slots count from 0, so a class with 12 of them has no slot 12.
    if (vtable_id >= slots.size())
        return false;
    // The slot names the group and class that define the routine, which can differ from `called`.
    // RT_ROUTINE keeps both: the called class with the slot number for the call, the defining one
    // for script, names and types.
    const OB_VTABLE_SLOT& slot = slots[vtable_id];
    OB_GROUP* group = ob_group_data(ctx, slot.group);
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, slot.handle);
    *out = {called, vtable_id, group, type, ob_class_prototype(type, slot.prototype)};
    // A slot without a prototype gives false, although `out` has been filled.
    return out->entry;
}

void ot_dbg_funccall(COB_THIS* ctx, const char16_t* text, const OB_GROUP* group, uint16_t handle,
                     const char16_t* name) {
    // The copies in upper case are made for the log alone, so they are saved when nothing is
    // logged.
    if (!shr_log_wanted(ctx->log))
        return;
    const auto upper = [](const char16_t* part) {
        std::u16string copy = part ? part : u"";
        rt_wcs_upper(copy.data());
        return copy;
    };
    // The temporary strings last until the end of this statement, so their pointers are valid
    // during the call.
    kx_log(ctx, OB_LOG_CALLS, u"%s %s for class %s, lib entry %s\n", text, upper(name).c_str(),
           upper(ob_declared_name(group, handle)).c_str(), upper(group ? group->name_text() : u"").c_str());
}

// --- Around every call -------------------------------------------------------------------------------------

bool rt_begin_call(COB_THIS* ctx, OB_OBJECT** instance) {
    // The caller's variable itself becomes the holder, so it has to stay in place until
    // rt_end_call. After false rt_end_call mustn't be called.
    if (!ob_set_curr_rtinst_and_return(ctx, *instance))
        return false;
    if (*instance)
        ob_insert_instance_ref(ctx, *instance, instance);
    return true;
}

// The holder goes while the frame still counts as one, or new instances would end with their create event:
// what nothing holds then is left to the collector.
void rt_end_call(COB_THIS* ctx, OB_OBJECT** instance) {
    if (*instance)
        ob_clear_instance_ref_no_del(ctx, instance);
    ob_unset_curr_rtinst_and_return(ctx);
}

void rt_close_script(COB_THIS* ctx, uint32_t stack_depth, uint32_t stacked_arguments) {
    // A script that breaks off can leave operands above the depth at which it began.
    if (rt_stack_depth(ctx) > stack_depth) [[unlikely]]
        rt_cut_eval_stack(ctx, stack_depth);
    ob_pop_current_group(ctx);
    // Of the stack only the call's own arguments hold nothing any more.
    const uint32_t release_skip = std::exchange(ctx->release_skip, stacked_arguments);
    // Closing releases what the routine held and looks at release_skip meanwhile. The former
    // number returns afterwards for an outer closing that may be under way.
    ob_close_routine_inst(ctx);
    ctx->release_skip = release_skip;
}

namespace {

template <class Body>
int32_t run_on(COB_THIS* ctx, OB_OBJECT* instance, Body body) {
    // `instance` is this function's own copy, and its address is the holder while the body runs.
    if (!rt_begin_call(ctx, &instance))
        return KX_OUT_OF_MEMORY;
    const int32_t result = body();
    rt_end_call(ctx, &instance);
    return result;
}

// The same between two records of the recording.
template <class Body>
int32_t run_recorded(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance, Body body) {
    // Serial and key are read in advance, because the instance may be gone when the exit is
    // recorded.
    const uint32_t serial = instance ? instance->serial : 0;
    const OB_CLASS_KEY key = routine.called_key();
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CALL))
        ob_activity_call(ctx, OB_ACTIVITY_ENTRY, key, routine.vtable_id, serial);
    const int32_t result = run_on(ctx, instance, body);
    // Asked again, since the routine may have switched the recording on or off.
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CALL))
        ob_activity_call(ctx, OB_ACTIVITY_EXIT, key, routine.vtable_id, serial);
    return result;
}

int32_t call_function(COB_THIS* ctx, OB_NATIVE_FUNCTION function, const RT_ARGUMENTS& arguments) {
    // The function is given just the count; the arguments themselves reach it through the context.
    // A stop set while it ran turns its success into a failure.
    const ArgumentScope scope(ctx, arguments);
    return function(ctx, arguments.count) && !ctx->stop ? KX_OK : KX_FAIL;
}

OB_NATIVE_FUNCTION compiled_function(const OB_RUNTIME_CLASS* type, uint32_t vtable_id) {
    // The table of compiled functions can be shorter than the class's slots. A slot beyond it
    // counts like an empty entry.
    return vtable_id < type->native_function_count ? type->native_functions[vtable_id] : nullptr;
}

// Compiled code runs with the called class's group as the current one, and the former group
// returns after a failure too.
int32_t call_compiled(COB_THIS* ctx, OB_GROUP* group, OB_NATIVE_FUNCTION function,
                      const RT_ARGUMENTS& arguments) {
    OB_GROUP* const outer = std::exchange(ctx->curr_group, group);
    const int32_t result = call_function(ctx, function, arguments);
    ctx->curr_group = outer;
    return result;
}

// --- Each kind of routine ----------------------------------------------------------------------------------

// Runs with the call's instance and return slot in place.
class Call {
public:
    // Arguments with the stride of a stack slot lie on the stack themselves, so all of them are
    // stacked. Otherwise copied_slots tells how many slots have the same values: three arguments
    // with another stride and a copied_slots of 2 give 2. The routine and the arguments are kept
    // as references and must outlive the call.
    Call(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance, const RT_ARGUMENTS& arguments,
         uint32_t copied_slots = 0)
        : ctx_(ctx), routine_(routine), instance_(instance), arguments_(arguments),
          stacked_(arguments.stride == sizeof(OB_VALUE_SLOT) ? arguments.count : copied_slots) {}

    int32_t run() {
        switch (routine_.prototype().kind()) {
        case OB_ROUTINE_SCRIPT:
        case OB_ROUTINE_SCRIPT_EVENT: return script();
        case OB_ROUTINE_DLL: return external_function();
        case OB_ROUTINE_REMOTE_PROCEDURE: return remote_procedure();
        case OB_ROUTINE_SYSTEM_DLL: return built_in_function();
        case OB_ROUTINE_NATIVE: return ob_call_native_method(ctx_, routine_, instance_, arguments_);
        case OB_ROUTINE_SYSTEM_DEFINITION:
            kx_internal_error(ctx_, u"We should never be executing an OB_SYSTEM_FUNC_DEF");
            return OB_SYSTEM_DEFINITION;
        }
        // A kind that isn't listed does nothing and counts as a success.
        return KX_OK;
    }

    // Tells a routine that couldn't be started from one that ran and failed, as both may return
    // KX_FAIL. It means something after run() and not before.
    bool is_opened() const { return opened_; }

private:
    // The defining class's handle, to be read together with routine_.group.
    uint16_t handle() const { return routine_.type->decl->handle; }

    int32_t not_opened() {
        opened_ = false;
        return KX_FAIL;
    }

    int32_t script() {
        const OB_PROTOTYPE& prototype = routine_.prototype();
        for (uint32_t i = 0; i < arguments_.count; ++i) // their parameters may be of type any
            ob_name_enum_class(rt_argument(arguments_, i), rt_argument_group(arguments_, i));
        // A failure here leaves before a group is pushed, so rt_close_script, which pops one,
        // mustn't run.
        if (ob_open_routine_inst(ctx_, routine_.group, routine_.type, prototype.module, arguments_.first,
                                 arguments_.stride, arguments_.count,
                                 prototype.is_event() ? RT_EVENT_CALL : RT_FUNCTION_CALL) != 1)
            return not_opened();
        leave_slots_to_parameters();
        // Comes before the script runs, because it may lift the stop that would keep the script
        // from running.
        const bool closes = prototype.is_event() && begin_application_event();
        ob_push_current_group(ctx_, routine_.group);
        // Measured with the arguments on the stack, so cutting back to this depth leaves them
        // there for rt_close_script to skip.
        const uint32_t depth = rt_stack_depth(ctx_);
        const int32_t result = rt_run_pcode(ctx_, routine_.type, ctx_->curr_routine->pcode);
        rt_close_script(ctx_, depth, stacked_);
        if (ctx_->pending_exception) [[unlikely]]
            ot_no_return_val(ctx_); // a destructor may have failed behind the return statement
        if (closes)
            rt_handle_uncaught_exception(ctx_); // or the halt would discard it
        // Close events can be nested during a halt. Just the outermost one, which takes the count
        // from 1 to 0, sets the stop again; `closes` is tested first so that other events don't
        // lower the count.
        if (closes && --ctx_->halt_close_depth == 0) {
            ctx_->stop = 1;
            ctx_->halting = 0;
        }
        return result;
    }

    void leave_slots_to_parameters() {
        // The routine's variables begin with its parameters, in the order of the arguments. With
        // two stacked slots, stack_top - 2 goes with entry 0 and stack_top - 1 with entry 1. From
        // then on the parameters answer for the values, which is why rt_close_script gets the same
        // number of slots to skip.
        const OB_LOOKUP_ENTRY* parameter = ctx_->curr_routine->variables.lookup->entries;
        for (OB_VALUE_SLOT* slot = ctx_->stack_top - stacked_; slot != ctx_->stack_top; ++slot, ++parameter)
            ob_leave_to_parameter(&slot->node, parameter->node);
    }

    // The close event of the application runs although a halt has stopped everything else; true: the stop
    // flag is to be set again.
    bool begin_application_event() {
        // The defining class is compared, so an event of the same name elsewhere leaves the stop
        // alone.
        if (ctx_->appl_class != ob_class_key(routine_.group->id, handle()))
            return false;
        if (ctx_->halting && shr_names_equal(routine_.name(), u"close")) {
            ++ctx_->halt_close_depth;
            ctx_->stop = 0;
            return true;
        }
        // Stepping ends before the application's destroy script begins, not after it.
        if (rt_has_debugger(ctx_) && shr_names_equal(routine_.name(), u"destroy"))
            rt_debug_end_stepping(ctx_);
        return false;
    }

    // Besides answering, this raises the error, so a caller that gets true has just to fail.
    // Functions defined in the system group are exempt.
    bool is_protected() const {
        if (!ctx_->service_flags || routine_.group == ctx_->sys_group)
            return false;
        _rt_formatted_error(ctx_, errors::forbidden_dll_function, routine_.name());
        return true;
    }

    int32_t external_function() {
        // The protection is tested first, so a forbidden function isn't reached.
        return !is_protected() && ot_run_dllfunccall(ctx_, routine_.group, handle(), routine_.name(),
                                                     arguments_.first, arguments_.count, routine_.entry)
                   ? KX_OK
                   : KX_FAIL;
    }

    int32_t remote_procedure() {
        // The procedure is run on an instance, so without one the call fails before it is logged.
        if (!instance_)
            return KX_FAIL;
        kx_log(ctx_, OB_LOG_CALLS, u"Executing rpc function\n");
        return ot_run_rpcfunccall(ctx_, instance_, routine_.group, handle(), routine_.name(),
                                  arguments_.first, arguments_.count, routine_.entry,
                                  ob_proto_alias(routine_.group, &routine_.prototype()))
                   ? KX_OK
                   : KX_FAIL;
    }

    int32_t built_in_function() {
        if (is_protected())
            return KX_FAIL;
        kx_log(ctx_, OB_LOG_CALLS, u"Executing system dll function\n");
        // A binding made earlier is used again; the name is looked up when there is none. If that
        // fails too, the call counts as not opened instead of failed.
        void* function = ot_bound_dll_function(ctx_, routine_.entry);
        if (!function)
            function = ot_bind_dll_function(ctx_, routine_.group, routine_.entry, routine_.name());
        return function ? call_function(ctx_, reinterpret_cast<OB_NATIVE_FUNCTION>(function), arguments_)
                        : not_opened();
    }

    COB_THIS* ctx_;
    const RT_ROUTINE& routine_;
    OB_OBJECT* instance_;
    const RT_ARGUMENTS& arguments_;
    const uint32_t stacked_; // slots on top of the stack that have the arguments too
    bool opened_ = true;
};

// --- On a level of its own ---------------------------------------------------------------------------------

// The call between its lines in the log; what a script writes itself is indented.
int32_t run_logged(COB_THIS* ctx, const RT_ROUTINE& routine, Call& call) {
    constexpr uint32_t LOG_EVENTS = 33;
    if (!ctx->log || !shr_log_wanted(ctx->log)) [[likely]]
        return call.run();
    const auto tell = [&](const char16_t* text) {
        ot_dbg_funccall(ctx, text, routine.group, routine.type->decl->handle, routine.name());
    };
    const auto is_on = [&](uint32_t category) {
        return shr_log_category_on(ctx->log, category);
    };
    const bool is_event = routine.prototype().is_event();
    // An external function gets this one line, without indentation or a line for its end.
    if (routine.prototype().kind() == OB_ROUTINE_DLL)
        tell(u"Executing external function");
    // Scripts are logged when calls are, and events also when their own category is on.
    if (!routine.is_script() || !(is_on(OB_LOG_CALLS) || (is_event && is_on(LOG_EVENTS))))
        return call.run();

    tell(is_event ? u"Executing event" : u"Executing function");
    // Decided once, before the call, so that indenting and outdenting match even if the script
    // changes the log's categories.
    const bool indents = !is_on(OB_LOG_INVOKE);
    if (indents)
        shr_log_indent();
    const int32_t result = call.run();
    if (indents)
        shr_log_outdent();
    // A call that fails has no closing line, but the indentation has been taken back already.
    if (result >= 0)
        tell(is_event ? u"End event" : u"End function");
    return result;
}

void end_level(COB_THIS* ctx, uint32_t vtable_id, uint32_t stack_depth) {
    // rt_execute_routine raised the depth, so 0 here means that the run was ended during the call.
    // Then there is no level left to leave, and stack_depth belongs to a stack that no longer
    // counts.
    if (ctx->call_depth) {
        rt_cut_eval_stack(ctx, stack_depth); // a block that fails leaves its operands
        return rt_leave_level(ctx);
    }
    ctx->stack_top = ctx->stack_base; // the run was ended meanwhile
    // Create and destroy events start no collection, as their instance is still being made or
    // taken apart.
    if (vtable_id != slots::korvobject::on_create && vtable_id != slots::korvobject::on_destroy)
        ob_run_garbage_collection(ctx, 0);
}

} // namespace

int32_t rt_run_routine(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                       const RT_ARGUMENTS& arguments, uint32_t copied_slots) {
    // A missing script has a status of its own, different for events and functions. The return
    // slot isn't touched then, whereas rt_execute_routine leaves a null in it.
    if (routine.lacks_script())
        return routine.prototype().is_event() ? OB_NO_SCRIPT : OB_NO_ROUTINE;
    return run_recorded(ctx, routine, instance,
                        [&] { return Call(ctx, routine, instance, arguments, copied_slots).run(); });
}

int32_t rt_call_native(COB_THIS* ctx, OB_RUNTIME_CLASS* called, uint32_t vtable_id, OB_OBJECT* instance,
                       const RT_ARGUMENTS& arguments) {
    const OB_NATIVE_FUNCTION function = compiled_function(called, vtable_id);
    if (!function)
        return OB_NO_SCRIPT;
    // Unlike rt_execute_routine this just counts the level; the work of rt_leave_level isn't done
    // at its end.
    ++ctx->call_depth;
    const int32_t status =
        run_on(ctx, instance, [&] { return call_compiled(ctx, called->group, function, arguments); });
    ctx->call_depth -= ctx->call_depth != 0; // The run may have been ended meanwhile.
    return status;
}

RT_EXEC_RESULT rt_execute_routine(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                                  const RT_ARGUMENTS& arguments) {
    const OB_PROTOTYPE& prototype = routine.prototype();
    const bool is_compiled = ctx->code_kind == RT_MACHINE_CODE;
    const OB_NATIVE_FUNCTION function = compiled_function(routine.called, routine.vtable_id);
    // What counts as missing depends on the context: the class's entry in the function table for
    // machine code, the script otherwise.
    if (is_compiled ? !function : routine.lacks_script()) {
        // The host still finds a result, a null of the declared type. A routine that returns
        // nothing leaves a null of type any.
        rt_skip_call(ctx, prototype.return_type == OB_VOID ? uint16_t{OB_ANY} : prototype.return_type);
        return is_compiled && !prototype.is_event() ? RT_FAILED : RT_NOT_OPENED;
    }
    // A stopped context begins no compiled code, except during a halt.
    if (is_compiled && ctx->stop && !ctx->halting)
        return RT_FAILED;

    // Stays so if run_on can't set up the call and the body doesn't run; the status it returns
    // then isn't looked at.
    RT_EXEC_RESULT result = RT_FAILED;
    run_recorded(ctx, routine, instance, [&] {
        const uint32_t stack_depth = rt_stack_depth(ctx);
        ++ctx->call_depth;
        Call call(ctx, routine, instance, arguments);
        const int32_t status = is_compiled ? call_compiled(ctx, routine.called->group, function, arguments)
                                           : run_logged(ctx, routine, call);
        // Decided before end_level, which can run other scripts and so change the pending
        // exception.
        if (status >= 0 && !ctx->pending_exception)
            result = RT_RAN;
        else if (!call.is_opened() && !prototype.is_event())
            result = RT_NOT_OPENED;
        // Happens inside the body, while the instance is still held and current.
        end_level(ctx, routine.vtable_id, stack_depth);
        return status;
    });
    return result;
}

void rt_skip_call(COB_THIS* ctx, uint16_t type) {
    // A frame is set up and taken down with nothing called between, so the null is left where a
    // real call leaves its result. If that fails, no result is set.
    if (!ob_set_curr_rtinst_and_return(ctx, nullptr))
        return;
    ot_set_return_null(ctx, type);
    ob_unset_curr_rtinst_and_return(ctx);
}

// --- Expressions -------------------------------------------------------------------------------------------

bool rt_move_out_of_room(COB_THIS* ctx, OB_VALUE_SLOT* slot) {
    OBDATA& node = slot->node;
    // A value in the slot's own room is pointed to from inside the slot, and that pointer would go
    // wrong once the node is copied or the slot used again. Other values can stay where they are.
    if (node.storage() != OB_KIND_POINTER || !ot_in_own_room(&node))
        return true;
    // A value is duplicated, which can fail for lack of memory. A null has nothing to copy, so
    // clearing its pointer is enough.
    if (!node.is_null())
        return ot_dup_node_data(ctx, &node);
    node.data = nullptr;
    return true;
}

OB_VALUE_SLOT* ot_eval_expr(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, OB_PCODE_BLOCK* block,
                            OBDATA* out) {
    // In evaluation mode the expression sees the current instance; otherwise it has none.
    if (!ob_set_curr_rtinst_and_return(ctx, ctx->mode == OB_MODE_EVALUATE ? ctx->curr_instance : nullptr))
        return nullptr;
    // The expression has to run even in a stopped context. The old stop is written back later if
    // there was one, so a stop that the expression sets itself isn't wiped out.
    const uint32_t stop = ctx->stop.exchange(0);
    const uint32_t stack_depth = rt_stack_depth(ctx);
    OuterException outer(ctx);
    ob_push_current_group(ctx, group);
    const DepthGuard level(ctx);
    // Success alone isn't enough: something must lie above the former depth, or there is no value
    // to take. The exception is tested here because outer.restore() later brings back the one from
    // before.
    const bool has_value =
        rt_run_pcode(ctx, type, block) >= 0 && !ctx->pending_exception && rt_stack_depth(ctx) > stack_depth;
    if (!has_value)
        rt_cut_eval_stack(ctx, stack_depth);
    ob_pop_current_group(ctx);
    ob_unset_curr_rtinst_and_return(ctx);
    outer.restore();
    if (stop)
        ctx->stop = stop;
    if (!has_value)
        return nullptr;

    // The popped slot can be read until the next push overwrites it, so the returned pointer is
    // short-lived.
    OB_VALUE_SLOT* slot = --ctx->stack_top;
    // Must come before the node is copied to `out`, or the copy could point into the popped slot.
    if (!rt_move_out_of_room(ctx, slot))
        return nullptr;
    *out = ob_node(slot->node.value, slot->node.flags, slot->node.type);
    return slot;
}

// --- Levels ------------------------------------------------------------------------------------------------

void rt_leave_level(COB_THIS* ctx) {
    // The depth is 0 already when the run was ended during the call; going below would wrap
    // around.
    if (ctx->call_depth == 0)
        return;
    --ctx->call_depth;
    // The work is due at the bottom, or at a depth marked by rt_host_call_begin. With a mark at 3,
    // going from 5 to 4 does nothing and going from 4 to 3 does it.
    if (ctx->call_depth == 0 || ob_is_at_marked_level(ctx))
        rt_hit_level_0(ctx);
}

UnstoppedScope::UnstoppedScope(COB_THIS* ctx) : ctx_(ctx), stop_(ctx->stop), suspended_(FN_RtSuspended(ctx)) {
    // What runs now may disconnect, and so commit. It completes its own work, so this is done only once.
    if (stop_ == RT_CUT_OFF) {
        rtdb_roll_back_all(ctx);
        stop_ = 1;
    }
    // Once rolled back, a cut-off is remembered as a plain stop of 1, and that is what the
    // destructor puts back.
    if (stop_)
        ctx->stop = 0;
    if (suspended_)
        FN_RtSuspend(ctx, 0);
}

UnstoppedScope::~UnstoppedScope() {
    // Both states return just where the code between has left none of its own. A stop that it set
    // keeps its value and isn't replaced by the older one.
    if (suspended_ && !FN_RtSuspended(ctx_))
        FN_RtSuspend(ctx_, 1);
    if (stop_ && !ctx_->stop)
        ctx_->stop = stop_;
}
