// A routine called: prepared, run by what implements it, and cleaned up after.
#include "classes/obcallarg.h"
#include "classes/obframe.h"
#include "classes/obobjloc.h"
#include "classes/obproto.h"
#include "classes/obprotoquery.h"
#include "classes/obrtclass.h"
#include "classes/obtype.h"
#include "core/objapi.h"
#include "core/obroutine.h"
#include "core/otassign.h"
#include "core/ottools.h"
#include "engine/rtargs.h"
#include "engine/rterror.h"
#include "engine/rtexternal.h"
#include "engine/rtposted.h"
#include "engine/rtroutine.h"
#include "kx_trace.h"
#include "native/kxmethod.h"
#include "rowboard/otrpc.h"
#include "shr/shr_text.h"
#include "trace/obactivity.h"

#include <string>
#include <utility>

namespace {

// Calls routines of classes, at once or posted for later. A slot or name becomes an
// OB_CALL_REQUEST; invoke sets a pending exception aside, has ob_prepare_call find the routine and
// ready the arguments, lets Call run it by its kind, then takes the result, frees the arguments
// and puts the exception back. Sessions running machine code branch off to invoke_compiled, and
// invokeAsync queues the call after preparing it. Steps share state through the session:
// call_return carries the result, args the argument list of a built-in function, and stop turns
// success into failure. What a step changes there for one call it restores afterwards, since calls
// nest.
constexpr uint32_t MACHINE_CODE = 1;

// A null long with the declared type OB_ANY. invoke stores it first, so a caller that passed a
// result pointer reads a defined value even when the call fails or returns nothing.
OBDATA no_result() {
    return ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
}

OB_CALL_REQUEST request_for(const OB_CLASS_REF& type, uint32_t count, OBDATA* arguments) {
    OB_CALL_REQUEST request = {};
    request.group = type.group;
    request.handle = type.handle;
    request.arguments = arguments;
    request.count = count;
    return request;
}

// The compiler has matched the arguments.
OB_CALL_REQUEST by_slot(const OB_CLASS_REF& type, uint32_t vtable_id, uint32_t count, OBDATA* arguments) {
    OB_CALL_REQUEST request = request_for(type, count, arguments);
    request.vtable_id = vtable_id;
    request.event = OB_CALL_BY_SLOT;
    return request;
}

// Nothing has matched these arguments to a declaration yet, so convert is set. OB_BY_NAME is no
// usable slot: ob_prepare_call has to replace it with the number of the routine found before
// anything indexes by it.
OB_CALL_REQUEST by_name(const OB_CLASS_REF& type, uint32_t event, const char16_t* name, uint32_t count,
                        OBDATA* arguments) {
    OB_CALL_REQUEST request = request_for(type, count, arguments);
    request.vtable_id = OB_BY_NAME;
    request.name = name;
    request.event = event;
    request.convert = true;
    return request;
}

// --- Around every call -------------------------------------------------------------------------------------

// Sets an exception aside that is pending when a call begins.
class OuterException {
public:
    // With nothing pending, the members stay zero and null, and restore then leaves the session's
    // exception as the call left it.
    explicit OuterException(COB_THIS* ctx) : ctx_(ctx) {
        if (!ob_is_exception_pending(ctx))
            return;
        error_ = std::exchange(ctx->raised_error, 0);
        text_ = std::move(ctx->raised_text);
        exception_ = std::exchange(ctx->pending_exception, nullptr);
        // The session's pointer has just been cleared, so this reference keeps the exception
        // object alive while the call runs.
        if (exception_)
            ob_insert_instance_ref(ctx, exception_, &exception_);
    }
    OuterException(const OuterException&) = delete;
    OuterException& operator=(const OuterException&) = delete;

    // Puts it back in place of one that the call has left. The result is the call's, or a failure in that
    // case.
    int32_t restore(int32_t result) {
        // A call that reports success but leaves an exception becomes OB_LEFT_EXCEPTION; a
        // negative result is kept, as it already tells of a failure. This test must come before
        // the outer exception is put back, or that one would be mistaken for the call's.
        if (ob_is_exception_pending(ctx_) && result >= 0)
            result = OB_LEFT_EXCEPTION;
        if (error_ || exception_) {
            ctx_->raised_error = error_;
            ctx_->raised_text = std::move(text_);
            ctx_->pending_exception = exception_;
            // The object is pending in the session again, so the reference is dropped by the
            // variant that doesn't delete; an ordinary release could end the exception just
            // restored.
            ob_clear_instance_ref_no_del(ctx_, &exception_);
        }
        return result;
    }

private:
    COB_THIS* ctx_;
    uint32_t error_ = 0;
    std::u16string text_;
    OB_OBJECT* exception_ = nullptr;
};

// Runs `body` with the instance current, and held even if the routine drops the last reference to it. The
// holder goes while the frame still counts as one, or new instances would end with their create event: what
// nothing holds then is left to the collector.
template <class Body>
int32_t run_on(COB_THIS* ctx, OB_OBJECT* instance, uint32_t count, Body body) {
    // Without a frame the body isn't run and nothing is left to undo. A null instance is allowed:
    // the frame is still made, and only the holding is skipped.
    if (!ob_set_curr_rtinst_and_return(ctx, instance))
        return KX_OUT_OF_MEMORY;
    OB_OBJECT* held = instance;
    if (held)
        ob_insert_inst_ref_dbg(ctx, held, &held, "obclass", __LINE__);
    const int32_t result = body();
    // The raised release_skip applies to this one release and is put back right after, so that
    // enclosing calls find their own value. For a call with two arguments it is 3 here, while
    // script() uses 2 when it closes the routine.
    const uint32_t release_skip = std::exchange(ctx->release_skip, count + 1);
    ob_clear_instance_ref(ctx, &held);
    ctx->release_skip = release_skip;
    ob_unset_curr_rtinst_and_return(ctx);
    return result;
}

// The routine's result becomes the caller's.
void take_result(COB_THIS* ctx, OBDATA* result) {
    if (!result || !ctx->call_return)
        return;
    OBDATA* value = &ctx->call_return->node;
    // The copy is to belong to the caller, so the flags that mark a reference or a borrowed value
    // are removed. A null that is no array has nothing to take over and is passed on as it is. If
    // ot_take_value fails, *result keeps what it held before, which is the null from invoke.
    OBDATA taken = ob_node(uint64_t{0}, value->flags & ~(OB_REFERENCE | OB_BORROWED), value->type);
    if ((value->is_null() && !value->is_array()) || ot_take_value(ctx, value, &taken.value))
        *result = taken;
}

// Installs the arguments for a built-in function and restores those of the function that is calling.
template <class Call>
int32_t with_arguments(COB_THIS* ctx, const RT_ARGUMENTS& arguments, Call call) {
    // The outer list is saved by value and put back after the call, because a built-in function
    // may itself lead to another one that installs its own list in the same place.
    const RT_ARGUMENTS outer = ctx->args;
    ot_set_arglist(ctx, arguments);
    const int32_t result = call();
    ctx->args = outer;
    return result;
}

// --- A prepared call ---------------------------------------------------------------------------------------

class Call {
public:
    // Keeps references to the request and the prepared call, so both must outlive it. The request
    // has been through ob_prepare_call by now: its group and handle are those of the routine
    // found, whereas type is still the class on which the call was made.
    Call(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, const OB_CALL_REQUEST& request,
         OB_PREPARED_CALL& prepared)
        : ctx_(ctx), type_(type), instance_(instance), request_(request), prepared_(prepared) {}

    int32_t run() {
        switch (prepared_.kind) {
        case OB_ROUTINE_SCRIPT:
        case OB_ROUTINE_SCRIPT_EVENT: return script();
        case OB_ROUTINE_DLL: return external_function();
        case OB_ROUTINE_REMOTE_PROCEDURE: return remote_procedure();
        case OB_ROUTINE_SYSTEM_DLL: return built_in_function();
        case OB_ROUTINE_NATIVE: return native_method();
        default:
            kx_internal_error(ctx_, u"We should never be executing an OB_SYSTEM_FUNC_DEF", "obclass", 2422);
            return OB_SYSTEM_DEFINITION;
        }
    }

private:
    const OB_PROTOTYPE& prototype() const { return *prepared_.prototype->prototype; }

    // For example, "+close" gives "close", which is the form that begin_application_event compares
    // with. A missing name stays null.
    const char16_t* name() const { // without an event's "+"
        const char16_t* name = ob_proto_name(request_.group, &prototype());
        return name && *name == u'+' ? name + 1 : name;
    }

    template <class Body>
    int32_t on_instance(Body body) {
        return run_on(ctx_, instance_, request_.count, body);
    }

    // A missing descriptor, module or routine is found out before a frame is made. An event
    // without a script is an ordinary outcome, OB_NO_SCRIPT, for which invoke can supply a null; a
    // function without one is the failure OB_NO_ROUTINE.
    int32_t script() {
        OB_TYPE_DESCRIPT* type = ob_declared_descriptor(request_.group, request_.handle);
        if (!type || !ob_looksym_entry(&type->modules, prototype().module) || prototype().routine == OB_NO_ID)
            return prototype().is_event() ? OB_NO_SCRIPT : OB_NO_ROUTINE;
        return on_instance([&]() -> int32_t {
            constexpr uint32_t FUNCTION = 1;
            constexpr uint32_t EVENT = 2;
            // On failure this leaves before the stop flag and the current group are touched, so
            // there is nothing to put back. After success the order matters: the group is pushed
            // once the routine is open and popped before it is closed.
            if (ob_open_routine_inst(ctx_, request_.group, type, prototype().module, prepared_.arguments,
                                     sizeof(OBDATA), request_.count,
                                     prototype().is_event() ? EVENT : FUNCTION) != 1)
                return KX_FAIL;
            const bool closes = begin_application_event();
            ob_push_current_group(ctx_, request_.group);
            const int32_t result = rt_run_block(ctx_, type, ctx_->curr_routine->pcode);
            ob_pop_current_group(ctx_);
            const uint32_t release_skip = std::exchange(ctx_->release_skip, request_.count);
            ob_close_routine_inst(ctx_);
            ctx_->release_skip = release_skip;
            // Close events can nest, so only the outermost sets the flag again: with one inside
            // another the depth goes 1, 2, 1, 0, and stop becomes 1 at 0. invoke looks at stop
            // afterwards, so it reports KX_FAIL even for a close event that ran well.
            if (closes && --ctx_->halt_close_depth == 0)
                ctx_->stop = 1;
            return result;
        });
    }

    // The close event of the application runs although a halt has stopped everything else; true: the stop
    // flag is to be set again.
    bool begin_application_event() {
        // Compares with the class of the routine found, which ob_prepare_call has put into the
        // request, not with the class on which the call was made. Functions and the events of
        // other classes leave the flags alone.
        if (!prototype().is_event() || ctx_->appl_class != ob_class_key(request_.group->id, request_.handle))
            return false;
        if (ctx_->halting && shr_names_equal(name(), u"close")) {
            ++ctx_->halt_close_depth;
            ctx_->stop = 0;
            return true;
        }
        if (shr_names_equal(name(), u"destroy"))
            ctx_->dbg_break = 0;
        return false;
    }

    // True means that the call is refused and the error already raised. With any service flag set,
    // this holds for functions outside the system group. It is asked before a frame is made, and
    // only for external and built-in functions; the other kinds run regardless.
    bool is_protected() const {
        if (!ctx_->service_flags || request_.group == ctx_->sys_group)
            return false;
        _rt_formatted_error(ctx_, 20570, name());
        return true;
    }

    int32_t external_function() {
        if (is_protected())
            return KX_FAIL;
        return on_instance([&] {
            return ot_run_dllfunccall(ctx_, request_.group, request_.handle, name(), prepared_.arguments,
                                      request_.count, prepared_.prototype)
                       ? KX_OK
                       : KX_FAIL;
        });
    }

    int32_t remote_procedure() {
        if (!instance_)
            return KX_FAIL;
        kx_trace(ctx_, OB_TRACE_CALLS, u"Executing rpc function\n");
        return on_instance([&] {
            return ot_run_rpcfunccall(ctx_, instance_, request_.group, request_.handle, name(),
                                      prepared_.arguments, request_.count, prepared_.prototype,
                                      ob_proto_alias(request_.group, &prototype()))
                       ? KX_OK
                       : KX_FAIL;
        });
    }

    int32_t built_in_function() {
        if (is_protected())
            return KX_FAIL;
        kx_trace(ctx_, OB_TRACE_CALLS, u"Executing system dll function\n");
        return on_instance([&]() -> int32_t {
            // Null means that the function isn't bound yet. The entry is read with acquire because
            // another thread may bind it: a thread that sees an address published with release
            // also sees what was written before it.
            void* function = prepared_.prototype->entry_point.load(std::memory_order_acquire);
            if (!function)
                function = ot_bind_dll_function(ctx_, request_.group, prepared_.prototype, name());
            if (!function)
                return KX_FAIL;
            const RT_ARGUMENTS arguments = {prepared_.arguments, sizeof(OBDATA), request_.count,
                                            prepared_.groups, 0};
            return with_arguments(ctx_, arguments, [&] {
                const auto built_in = reinterpret_cast<OB_NATIVE_FUNCTION>(function);
                // A built-in function can succeed and still have set the stop flag on the way;
                // that counts as a failure too.
                return built_in(ctx_->rt_self, request_.count) && !ctx_->stop ? KX_OK : KX_FAIL;
            });
        });
    }

    // This kind alone uses type_, the class on which the call was made, together with the slot
    // number that preparation left in the request.
    int32_t native_method() {
        return on_instance([&] {
            return ob_call_native_method(ctx_, type_, prepared_.prototype, request_.vtable_id, instance_,
                                         prepared_.arguments, request_.count);
        });
    }

    COB_THIS* ctx_;
    OB_RUNTIME_CLASS* type_;
    OB_OBJECT* instance_;
    const OB_CALL_REQUEST& request_;
    OB_PREPARED_CALL& prepared_;
};

// An optional call that found nothing to run answers with a null of the type that the routine would return.
void return_null(COB_THIS* ctx, uint16_t type) {
    // Opens and closes a frame without an instance just to get a return slot, so that take_result
    // finds the null in call_return as if a routine had returned it. If no frame can be made, the
    // slot stays as it was.
    if (!ob_set_curr_rtinst_and_return(ctx, nullptr))
        return;
    ot_set_return_null(ctx, type);
    ob_unset_curr_rtinst_and_return(ctx);
}

// The lines about a call in the debug trace; what the call itself writes is indented.
class CallTrace {
public:
    // Whether to trace is decided once, here: ctx_ stays null otherwise, and indented_ records
    // whether the indentation was changed. The destructor goes by these two, so begin and end
    // lines and the indentation match even if the routine switches tracing on or off.
    CallTrace(COB_THIS* ctx, const OB_OBJECT* instance, const OB_CALL_REQUEST& request)
        : ctx_(shr_trace_wanted(ctx->trace) ? ctx : nullptr), is_object_(instance) {
        if (!ctx_) [[likely]]
            return;
        ot_dbg_funccall(ctx, instance ? u"Executing object function" : u"Executing class function",
                        request.group, request.handle, request.name);
        indented_ = ctx->trace && shr_trace_category_on(ctx->trace, OB_TRACE_CALLS) &&
                    !shr_trace_category_on(ctx->trace, OB_TRACE_INVOKE);
        if (indented_)
            shr_trace_indent();
    }
    ~CallTrace() {
        if (!ctx_) [[likely]]
            return;
        if (indented_)
            shr_trace_outdent();
        kx_trace(ctx_, OB_TRACE_CALLS, is_object_ ? u"End object function\n" : u"End class function\n");
    }
    CallTrace(const CallTrace&) = delete;
    CallTrace& operator=(const CallTrace&) = delete;

private:
    COB_THIS* ctx_;
    bool is_object_;
    bool indented_ = false;
};

int32_t run_prepared(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance,
                     const OB_CALL_REQUEST& request, OB_PREPARED_CALL& prepared) {
    // Key, serial number and the decision to record are taken before the call. The instance may be
    // gone afterwards, and entry and exit must come as a pair with the same values even if
    // recording is switched meanwhile.
    const OB_CLASS_KEY key = ob_class_key(type->group->id, type->handle);
    const uint32_t serial = instance ? instance->serial : 0;
    const bool recorded = ob_traces_activity(ctx, OB_ACTIVITY_CALL);
    if (recorded)
        _ob_trace_event(ctx, OB_ACTIVITY_CALL, OB_ACTIVITY_ENTRY, key, request.vtable_id, serial);
    int32_t result;
    {
        const CallTrace trace(ctx, instance, request);
        result = Call(ctx, type, instance, request, prepared).run();
    }
    if (recorded)
        _ob_trace_event(ctx, OB_ACTIVITY_CALL, OB_ACTIVITY_EXIT, key, request.vtable_id, serial);
    return result;
}

// Most create and destroy events are declared by the root class alone. Nothing of such a call is to be seen,
// unless calls are traced.
bool is_unscripted_event(COB_THIS* ctx, const OB_CALL_REQUEST& request) {
    // The shortcut is for calls by slot without arguments. For these the full path would end the
    // same way: script() would answer OB_NO_SCRIPT, and with a void return type invoke would
    // neither make a null nor take a result. A new condition must keep the two paths equal.
    if (request.count || request.vtable_id == OB_BY_NAME || ctx->trace_on || shr_trace_wanted(ctx->trace))
        return false;
    // Copies, because ob_get_prototype gets their addresses and may change them; the request must
    // reach ob_prepare_call unaltered if the answer is false.
    OB_GROUP* group = request.group;
    uint16_t handle = request.handle;
    const OB_PROTO_ENTRY* entry = ob_get_prototype(ctx, &group, &handle, request.vtable_id);
    if (!entry)
        return false;
    const OB_PROTOTYPE& event = *entry->prototype;
    const bool is_script = event.kind() == OB_ROUTINE_SCRIPT || event.kind() == OB_ROUTINE_SCRIPT_EVENT;
    return event.is_event() && is_script && event.routine == OB_NO_ID && event.return_type == OB_VOID &&
           !event.argument_count();
}

// A failure keeps its own code; a result of 0 or more becomes KX_FAIL once the session is to stop.
int32_t unless_stopped(const COB_THIS* ctx, int32_t result) {
    return result >= 0 && ctx->stop ? KX_FAIL : result;
}

// --- Groups compiled to machine code -----------------------------------------------------------------------

int32_t run_compiled(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, uint32_t vtable_id,
                     const RT_ARGUMENTS& arguments, OBDATA* result) {
    // Both a slot beyond the table and an empty entry count as having no script, so a slot number
    // that is out of range isn't used as an index.
    const OB_NATIVE_FUNCTION function =
        vtable_id < type->native_function_count ? type->native_functions[vtable_id] : nullptr;
    if (!function)
        return OB_NO_SCRIPT;
    const int32_t status = run_on(ctx, instance, arguments.count, [&] {
        // Compiled code gets its group through curr_group directly, without a routine frame, so
        // the caller's group has to be put back before run_on releases the instance.
        OB_GROUP* const outer = std::exchange(ctx->curr_group, type->group);
        const int32_t status =
            with_arguments(ctx, arguments, [&] { return function(ctx, arguments.count) ? KX_OK : KX_FAIL; });
        ctx->curr_group = outer;
        return status;
    });
    if (status >= 0)
        take_result(ctx, result);
    return status;
}

int32_t invoke_compiled(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, OB_CALL_REQUEST* request,
                        OBDATA* result) {
    if (!request->convert) {
        RT_ARGUMENTS arguments = {request->arguments, sizeof(OBDATA), request->count, nullptr, 0};
        // Arguments used where they lie, without copies or checks. stack_top is one past the last
        // slot, so three arguments start at stack_top[-3], and the step is a whole slot, not an
        // OBDATA. The count is widened before the minus: negating an unsigned 3 in 32 bits would
        // give 4294967293.
        if (!request->arguments && request->count)
            arguments = {&ctx->stack_top[-int64_t{request->count}].node, sizeof(OB_VALUE_SLOT),
                         request->count, nullptr, 0};
        return unless_stopped(ctx, run_compiled(ctx, type, instance, request->vtable_id, arguments, result));
    }

    const int32_t not_found = request->event == OB_CALL_OPTIONAL ? OB_NO_SCRIPT : OB_NO_ROUTINE;
    OB_PREPARED_CALL prepared = {};
    // Anything but 0 means that there is no prepared routine to run and nothing to free. Calls by
    // name come this way because by_name sets convert, and only after this does vtable_id hold a
    // real slot.
    if (ob_prepare_call(ctx, request, &prepared) != 0)
        return not_found;
    const RT_ARGUMENTS arguments = {prepared.arguments, sizeof(OBDATA), request->count, prepared.groups, 0};
    const int32_t status = run_compiled(ctx, type, instance, request->vtable_id, arguments, result);
    ob_free_call_arguments(ctx, &prepared, request->count);
    return status == OB_NO_SCRIPT ? not_found : status;
}

} // namespace

// --- Invocation --------------------------------------------------------------------------------------------

int32_t OB_RUNTIME_CLASS::invoke(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request,
                                 OBDATA* result) {
    const TraceScope trace(ctx, OB_TRACE_INVOKE, "OB_RUNTIME_CLASS::invoke");
    if (result)
        *result = no_result();
    // The destructor restores nothing, so each return from here on must pass through
    // outer.restore; one that didn't would lose the caller's exception and the reference held on
    // it.
    OuterException outer(ctx);
    if (ctx->code_kind == MACHINE_CODE)
        return outer.restore(invoke_compiled(ctx, this, instance, request, result));
    if (is_unscripted_event(ctx, *request))
        return outer.restore(unless_stopped(ctx, OB_NO_SCRIPT));

    OB_PREPARED_CALL prepared = {};
    // The request is rewritten in place, so what follows sees the routine found. A negative status
    // ends the call here; another value than KX_OK skips the run but still goes through the result
    // handling below.
    int32_t status = ob_prepare_call(ctx, request, &prepared);
    if (status < 0)
        return outer.restore(status);
    if (status == KX_OK)
        status = run_prepared(ctx, this, instance, *request, prepared);

    const uint16_t return_type =
        prepared.prototype ? prepared.prototype->prototype->return_type : uint16_t{OB_VOID};
    // A void event without a script needs no null. Without a prototype the type is unknown and
    // OB_VOID stands in for it, so a null is left in the return slot but not copied to result.
    if (status == OB_NO_SCRIPT && (return_type != OB_VOID || !prepared.prototype))
        return_null(ctx, return_type);
    if (status >= 0 && return_type != OB_VOID)
        take_result(ctx, result);
    ob_free_call_arguments(ctx, &prepared, request->count);
    // When the outermost call ends, nothing on the evaluation stack is in use any more, so it is
    // emptied. This has to wait until the result is taken and the arguments are freed, as they may
    // lie there.
    if (!ctx->call_depth)
        ctx->stack_top = ctx->stack_base;
    return outer.restore(unless_stopped(ctx, status));
}

int32_t OB_RUNTIME_CLASS::invokeStatic(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, uint32_t count,
                                       OBDATA* arguments, OBDATA* result) {
    OB_CALL_REQUEST request = by_slot(*this, vtable_id, count, arguments);
    return invoke(ctx, instance, &request, result);
}

int32_t OB_RUNTIME_CLASS::invokeDynamic(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                                        const char16_t* routine, uint32_t count, OBDATA* arguments,
                                        OBDATA* result) {
    OB_CALL_REQUEST request = by_name(*this, event, routine, count, arguments);
    return invoke(ctx, instance, &request, result);
}

int32_t ob_invoke_checked(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, const char16_t* name,
                          uint32_t event, uint32_t count, OBDATA* arguments, OBDATA* result) {
    const bool has_name = vtable_id == OB_BY_NAME;
    OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    // The instance is used even when its class can't be found, so it must not be null.
    if (!type || instance->isProxy()) // the session that has the instance checks the call
        return has_name ? instance->invokeDynamic(nullptr, event, name, count, arguments, result)
                        : instance->invokeStatic(nullptr, vtable_id, count, arguments, result);
    OB_CALL_REQUEST request = has_name ? by_name(*type, event, name, count, arguments)
                                       : by_slot(*type, vtable_id, count, arguments);
    // by_slot leaves convert off because it relies on a compiler's matching. Here the arguments
    // come from a caller without that, so they are converted for slots as well; in machine code
    // this also selects the path through ob_prepare_call.
    request.convert = request.outside = true;
    return type->invoke(ctx, instance, &request, result);
}

// --- Posted calls ------------------------------------------------------------------------------------------

int32_t OB_RUNTIME_CLASS::invokeAsync(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request) {
    const TraceScope trace(ctx, OB_TRACE_INVOKE, "OB_RUNTIME_CLASS::invokeAsync");
    RT_POSTED_CALL call = {{0, instance}, 0, 0, request->count};
    OB_RUNTIME_CLASS* own_class = nullptr;
    if (instance && instance->getClassRef(&own_class) < 0)
        return KX_FAIL;
    // The class is recorded only when it differs from the instance's own, as in a call to an
    // ancestor's version. Without an instance own_class stays null, so the class is recorded then
    // too.
    if (own_class != this)
        call.target.as = ob_class_key(group->id, handle);

    OB_PREPARED_CALL prepared = {};
    // Must be set before the preparation, which then makes arguments that outlive the caller.
    request->posted = true;
    const int32_t status = ob_prepare_call(ctx, request, &prepared);
    if (status != KX_OK)
        return status;
    ot_dbg_funccall(ctx, u"Executing POSTED function", request->group, request->handle, request->name);
    // Read only now, because ob_prepare_call replaces both with those of the routine found; for a
    // call by name the slot was OB_BY_NAME until then.
    call.vtable_id = request->vtable_id;
    call.event = request->event;
    OB_REQUEST* posted = create_posted_call_info(ctx, call, prepared);
    if (!posted || ob_add_request(ctx, posted) < 0)
        return KX_FAIL;
    // The routine hasn't run yet, but the caller expects a return slot as after any call, so it
    // gets a null.
    return_null(ctx, OB_VOID);
    return KX_OK;
}

int32_t OB_RUNTIME_CLASS::invokeStaticAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id,
                                            uint32_t count, OBDATA* arguments) {
    OB_CALL_REQUEST request = by_slot(*this, vtable_id, count, arguments);
    return invokeAsync(ctx, instance, &request);
}

// The name is looked up and the arguments are converted while posting, not when the call is run
// later, so a routine that can't be found is reported to the poster at once.
int32_t OB_RUNTIME_CLASS::invokeDynamicAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                                             const char16_t* routine, uint32_t count, OBDATA* arguments) {
    OB_CALL_REQUEST request = by_name(*this, event, routine, count, arguments);
    return invokeAsync(ctx, instance, &request);
}
