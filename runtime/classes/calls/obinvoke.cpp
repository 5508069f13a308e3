// A routine called through its class: prepared, run, and cleaned up after.
#include "classes/calls/obcallarg.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/instances/obtraits.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "h/rtposted.h"
#include "kx_log.h"
#include "numbers/slots.h"

void ob_take_call_result(COB_THIS* ctx, OBDATA* result) {
    if (!result || !ctx->call_return)
        return;
    OBDATA* value = &ctx->call_return->node;
    // The copy becomes the caller's own, so the marks of a reference or of borrowed data are
    // dropped. A null value that isn't an array has no data to take and is passed on with its
    // type. If taking the data fails, `result` isn't written.
    OBDATA taken = ob_node(uint64_t{0}, value->flags & ~(OB_REFERENCE | OB_BORROWED), value->type);
    if ((value->is_null() && !value->is_array()) || ot_take_value(ctx, value, &taken.value))
        *result = taken;
}

namespace {

// A null value of type ANY. invoke stores it before doing anything that can fail, so it is what
// the caller finds after a failure.
OBDATA no_result() {
    return ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
}

OB_CALL_REQUEST request_for(const OB_CLASS_REF& type, uint32_t count, OBDATA* arguments) {
    // Clearing leaves `convert`, `posted` and `outside` false and the event required, until one of
    // the functions below says otherwise.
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

OB_CALL_REQUEST by_name(const OB_CLASS_REF& type, uint32_t event, const char16_t* name, uint32_t count,
                        OBDATA* arguments) {
    OB_CALL_REQUEST request = request_for(type, count, arguments);
    request.vtable_id = OB_BY_NAME;
    request.name = name;
    request.event = event;
    // The routine is known after the search by name at the earliest, so the arguments have to be
    // fitted to its types at run time.
    request.convert = true;
    return request;
}

// --- Around every call -------------------------------------------------------------------------------------

// The call's result, or a failure when it has left an exception.
int32_t finish(OuterException& outer, int32_t result) {
    // restore stands on the left so that it runs whatever the result is. A failure keeps its own
    // code, even if there is an exception as well.
    return outer.restore() && result >= 0 ? OB_LEFT_EXCEPTION : result;
}

// The lines about a call in the log; what the call itself writes is indented.
class CallLog {
public:
    // When no log is wanted the context isn't kept, and the null pointer tells the destructor to
    // do nothing.
    CallLog(COB_THIS* ctx, const OB_OBJECT* instance, const OB_CALL_REQUEST& request)
        : ctx_(shr_log_wanted(ctx->log) ? ctx : nullptr), is_object_(instance) {
        if (!ctx_) [[likely]]
            return;
        ot_dbg_funccall(ctx, instance ? u"Executing object function" : u"Executing class function",
                        request.group, request.handle, request.name);
        indented_ = ctx->log && shr_log_category_on(ctx->log, OB_LOG_CALLS) &&
                    !shr_log_category_on(ctx->log, OB_LOG_INVOKE);
        if (indented_)
            shr_log_indent();
    }
    ~CallLog() {
        if (!ctx_) [[likely]]
            return;
        // The decision from the start of the call is used again, so the indentation is undone even
        // if the log's categories changed meanwhile.
        if (indented_)
            shr_log_outdent();
        kx_log(ctx_, OB_LOG_CALLS, is_object_ ? u"End object function\n" : u"End class function\n");
    }
    CallLog(const CallLog&) = delete;
    CallLog& operator=(const CallLog&) = delete;

private:
    COB_THIS* ctx_;
    bool is_object_;
    bool indented_ = false;
};

// Runs after ob_prepare_call, because the group, handle and slot in the request are by then those
// of the routine found, not those that the caller asked for.
int32_t run_prepared(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance,
                     const OB_CALL_REQUEST& request, OB_PREPARED_CALL& prepared) {
    const CallLog log(ctx, instance, request);
    const RT_ROUTINE routine = {type, request.vtable_id, request.group,
                                ob_declared_descriptor(request.group, request.handle), prepared.prototype};
    // The last value counts the arguments that came from the evaluation stack: three arguments
    // without an array give 3, three in the caller's array give 0.
    return rt_run_routine(ctx, routine, instance,
                          {prepared.arguments, sizeof(OBDATA), request.count, prepared.groups},
                          request.arguments ? 0 : request.count);
}

// A run that was stopped must not look like a success. Failures pass unchanged.
int32_t unless_stopped(const COB_THIS* ctx, int32_t result) {
    return result >= 0 && ctx->stop ? KX_FAIL : result;
}

// --- Groups compiled to machine code -----------------------------------------------------------------------

int32_t run_compiled(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, uint32_t vtable_id,
                     const RT_ARGUMENTS& arguments, OBDATA* result) {
    const int32_t status = rt_call_native(ctx, type, vtable_id, instance, arguments);
    // The result is taken before the callers free the arguments, since that may end instances, and
    // a destructor's call would use the result's slot again.
    if (status >= 0)
        ob_take_call_result(ctx, result);
    return status;
}

// Without conversion the arguments go to the routine as they were given, and what was passed by
// value is dropped afterwards. Otherwise they are prepared first and freed through the prepared
// call.
int32_t invoke_compiled(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, OB_CALL_REQUEST* request,
                        OBDATA* result) {
    if (!request->convert) {
        const RT_ARGUMENTS arguments = request->given(ctx);
        const int32_t status = run_compiled(ctx, type, instance, request->vtable_id, arguments, result);
        ob_drop_arguments(ctx, arguments);
        return unless_stopped(ctx, status);
    }

    // Worked out before the preparation, which overwrites `event` in the request.
    const int32_t not_found = request->event == OB_CALL_OPTIONAL ? OB_NO_SCRIPT : OB_NO_ROUTINE;
    OB_PREPARED_CALL prepared = {};
    // Whatever the reason, the caller is told that there is no routine, or no script for an
    // optional call. Nothing is left to free then.
    if (ob_prepare_call(ctx, request, &prepared) != 0)
        return not_found;
    const RT_ARGUMENTS arguments = {prepared.arguments, sizeof(OBDATA), request->count, prepared.groups, 0};
    const int32_t status = run_compiled(ctx, type, instance, request->vtable_id, arguments, result);
    ob_free_call_arguments(ctx, &prepared, request->count);
    // A missing script is a normal answer to an optional call, but for a required one it becomes
    // OB_NO_ROUTINE.
    return status == OB_NO_SCRIPT ? not_found : status;
}

} // namespace

// --- Invocation --------------------------------------------------------------------------------------------

bool OB_RUNTIME_CLASS::ignoresEvent(COB_THIS* ctx, uint32_t vtable_id) {
    // These cases answer no without looking at the traits, so the event isn't reported as one to
    // ignore, even if its routine does nothing.
    if (ctx->code_kind == RT_MACHINE_CODE || ctx->records_activities || shr_log_wanted(ctx->log))
        return false;
    const OB_CLASS_TRAITS& traits = ob_class_traits(ctx, this);
    // The traits speak for creation and destruction. Other slots give false.
    return vtable_id == slots::korvobject::on_create    ? traits.ignores_create
           : vtable_id == slots::korvobject::on_destroy ? traits.ignores_destroy
                                                        : false;
}

// Status runs through the whole function: negative is a failure, KX_OK lets the routine run, and a
// positive value is the answer of an optional call that found nothing to do. Apart from a failed
// preparation, these paths share the cleaning up at the end.
int32_t OB_RUNTIME_CLASS::invoke(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request,
                                 OBDATA* result) {
    const LogScope log(ctx, OB_LOG_INVOKE, "OB_RUNTIME_CLASS::invoke");
    if (result)
        *result = no_result();
    // Must exist before the call starts, since finish asks it at the end whether the call left an
    // exception.
    OuterException outer(ctx);
    if (ctx->code_kind == RT_MACHINE_CODE)
        return finish(outer, invoke_compiled(ctx, this, instance, request, result));

    // Cleared, because an optional call may come back without a prototype, which is tested below.
    OB_PREPARED_CALL prepared = {};
    int32_t status = ob_prepare_call(ctx, request, &prepared);
    if (status < 0)
        return finish(outer, status);
    // The collector may take the routine's group when the outermost call ends.
    const uint16_t return_type =
        prepared.prototype ? prepared.prototype->prototype->return_type : uint16_t{OB_VOID};
    if (status == KX_OK)
        status = run_prepared(ctx, this, instance, *request, prepared);

    // A call without a prototype is skipped as OB_VOID, and one whose routine returns something is
    // skipped with that type, so that the next step finds a result to take. A void routine that
    // was found needs neither.
    if (status > KX_OK && (return_type != OB_VOID || !prepared.prototype))
        rt_skip_call(ctx, return_type); // an optional call that didn't take place gives null
    if (status >= 0 && return_type != OB_VOID)
        ob_take_call_result(ctx, result);
    // Comes after the result is taken: freeing arguments can end instances, whose destructors may
    // make calls that reuse the return slot.
    ob_free_call_arguments(ctx, &prepared, request->count);
    // Once the outermost call is over the evaluation stack is emptied, so that nothing a failed
    // call left there stays behind.
    if (!ctx->call_depth)
        ctx->stack_top = ctx->stack_base;
    return finish(outer, unless_stopped(ctx, status));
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

// For calls from outside the running scripts. The instance must not be null, since it is used even
// when no class is found for it.
int32_t ob_invoke_checked(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, const char16_t* name,
                          uint32_t event, uint32_t count, OBDATA* arguments, OBDATA* result) {
    const bool has_name = vtable_id == OB_BY_NAME;
    OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    // The call is handed on with a null context, by name or by slot as it came.
    if (!type || instance->isProxy()) // the session that has the instance checks the call
        return has_name ? instance->invokeDynamic(nullptr, event, name, count, arguments, result)
                        : instance->invokeStatic(nullptr, vtable_id, count, arguments, result);
    OB_CALL_REQUEST request = has_name ? by_name(*type, event, name, count, arguments)
                                       : by_slot(*type, vtable_id, count, arguments);
    // by_slot leaves conversion off, trusting the compiler's match. There was none here, so
    // arguments for a slot are converted too.
    request.convert = request.outside = true;
    return type->invoke(ctx, instance, &request, result);
}

// --- Posted calls ------------------------------------------------------------------------------------------

int32_t OB_RUNTIME_CLASS::invokeAsync(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request) {
    const LogScope log(ctx, OB_LOG_INVOKE, "OB_RUNTIME_CLASS::invokeAsync");
    RT_POSTED_CALL call = {{0, instance}, 0, 0, request->count};
    OB_RUNTIME_CLASS* own_class = nullptr;
    // The arguments passed by value are the call's already, so they must be dropped before giving
    // up. After a failed ob_prepare_call that isn't needed.
    if (instance && instance->getClassRef(&own_class) < 0) {
        ob_drop_arguments(ctx, request->given(ctx));
        return KX_FAIL;
    }
    // The class is noted if it isn't the instance's own, as in a call to an ancestor's routine.
    // Without an instance `own_class` stays null, so a call to the class itself gets its class
    // here too.
    if (own_class != this)
        call.target.as = ob_class_key(group->id, handle);

    OB_PREPARED_CALL prepared = {};
    // Set before the preparation, which has to give the call arguments that are still there when
    // the caller has gone on.
    request->posted = true;
    const int32_t status = ob_prepare_call(ctx, request, &prepared);
    // Positive answers end here too: an optional call without a routine posts nothing.
    if (status != KX_OK)
        return status;
    ot_dbg_funccall(ctx, u"Executing POSTED function", request->group, request->handle, request->name);
    // Read after the preparation, which has put the slot and the event of the routine found into
    // the request.
    call.vtable_id = request->vtable_id;
    call.event = request->event;
    OB_REQUEST* posted = create_posted_call_info(ctx, call, prepared);
    if (!posted)
        return KX_FAIL;
    ob_add_request(ctx, posted); // A session that is ending drops it.
    // The caller goes on at once and the routine's result can't reach it, so the call is skipped
    // as one without a result, whatever the routine returns.
    rt_skip_call(ctx, OB_VOID);
    return KX_OK;
}

int32_t OB_RUNTIME_CLASS::invokeStaticAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id,
                                            uint32_t count, OBDATA* arguments) {
    OB_CALL_REQUEST request = by_slot(*this, vtable_id, count, arguments);
    return invokeAsync(ctx, instance, &request);
}

int32_t OB_RUNTIME_CLASS::invokeDynamicAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                                             const char16_t* routine, uint32_t count, OBDATA* arguments) {
    // The name is looked up while posting, not when the call runs, so an unknown routine is
    // reported to the caller.
    OB_CALL_REQUEST request = by_name(*this, event, routine, count, arguments);
    return invokeAsync(ctx, instance, &request);
}
