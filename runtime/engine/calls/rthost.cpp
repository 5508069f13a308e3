/*
 * Runs, finds and describes routines on behalf of a host, and frames a call that comes in while a
 * script waits. An RT_CALL is resolved to a runtime class, a slot number or a name picks the
 * routine there, and a HostCall prepares the arguments and passes them to rt_execute_routine. The
 * HostCall is made before the routine is looked up, so that a failed search can still drop the
 * arguments. A described routine is made callable by rtInitializeInfoForCall; then
 * rtCleanupInfoAfterCall has to come before rtRoutineInfoFree, which frees no more than the
 * arrays.
 */
#include "engine/calls/rthost.h"

#include "classes/calls/obcallarg.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtfind.h"
#include "groups/loading/obgrptab.h"
#include "h/obhost.h"
#include "numbers/errors.h"

#include <utility>

namespace {

// A class key in `as` goes before the instance's own class, so the slots searched needn't be those
// of the instance's class. With neither the result is null, which callers treat as a routine that
// doesn't exist.
OB_RUNTIME_CLASS* class_of(COB_THIS* ctx, const RT_CALL* call) {
    if (call->as)
        return ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(call->as)), ob_key_type(call->as));
    return call->instance ? ob_get_obinst_class_ref(ctx, call->instance) : nullptr;
}

bool find_routine(COB_THIS* ctx, const RT_CALL* call, uint32_t vtable_id, RT_ROUTINE* out) {
    OB_RUNTIME_CLASS* type = class_of(ctx, call);
    return type && rt_routine_in_slot(ctx, type, vtable_id, out);
}

// --- Running -----------------------------------------------------------------------------------------------

// One call of a host's, from its arguments to what it leaves in the context.
class HostCall {
public:
    // A null pointer means no arguments, whatever the count says. The scopes are set up in the
    // order in which the members are declared, so the stop is lifted before anything else and
    // comes back last.
    HostCall(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count)
        : ctx_(ctx), call_(call), arguments_{arguments, sizeof(OBDATA), arguments ? count : 0},
          unstopped_(ctx), outer_(ctx),
          errors_(ctx->error_policy, call->host_call ? RT_ERRORS_TO_HOST : RT_ERRORS_TO_APPLICATION) {}
    // This body runs before the members are destroyed, so the outer exception is restored while
    // the call's error policy still holds.
    ~HostCall() { outer_.restore(); }
    HostCall(const HostCall&) = delete;
    HostCall& operator=(const HostCall&) = delete;

    // `prepare` allows the arguments to be converted. `reports_arguments` decides whether unfit
    // ones raise an error with the routine's name or just give RT_UNFIT_ARGUMENTS.
    RT_EXEC_RESULT run(const RT_ROUTINE& routine, bool prepare, bool reports_arguments) {
        OB_CALL_REQUEST request = {};
        // The request names the called class and its slot, not the class that defines the routine,
        // which may be another one.
        request.group = routine.called->group;
        request.handle = routine.called->handle;
        request.vtable_id = routine.vtable_id;
        request.event = OB_CALL_BY_SLOT;
        request.arguments = arguments_.first;
        request.count = arguments_.count;
        request.convert = prepare;
        OB_PREPARED_CALL prepared;
        if (ob_prepare_call(ctx_, &request, &prepared) != KX_OK)
            return refuse(RT_UNFIT_ARGUMENTS, reports_arguments ? routine.name() : nullptr);
        const RT_EXEC_RESULT result =
            rt_execute_routine(ctx_, routine, call_->instance,
                               {prepared.arguments, sizeof(OBDATA), request.count, prepared.groups});
        // The call used the prepared nodes and their groups, so they can't be freed before it has
        // ended.
        ob_free_call_arguments(ctx_, &prepared, request.count);
        return result;
    }

    // The routine has its script where the instance really is.
    RT_EXEC_RESULT forward(const RT_ROUTINE& routine) {
        // The arguments go out as the host gave them, without ob_prepare_call.
        ++ctx_->call_depth;
        const int32_t status = call_->instance->invokeStatic(routine.called, routine.vtable_id,
                                                             arguments_.count, arguments_.first, nullptr);
        // Leaving the level can run scripts, and the host has yet to read the result of this call.
        const KeptResult kept(ctx_);
        rt_leave_level(ctx_);
        return status < 0 ? RT_FAILED : RT_RAN;
    }

    // With a name, that is an error as if the routine had raised it.
    RT_EXEC_RESULT refuse(RT_EXEC_RESULT result, const char16_t* name) {
        // Dropping the arguments and raising the error happen on a level of their own, so that
        // rt_leave_level does the work due after them. The null result is set last, where nothing
        // that ran on the level can replace it.
        ++ctx_->call_depth;
        ob_drop_arguments(ctx_, arguments_);
        if (name)
            _rt_formatted_error(ctx_, errors::bad_argument_list, name);
        rt_leave_level(ctx_);
        rt_skip_call(ctx_, OB_ANY);
        return result;
    }

private:
    COB_THIS* ctx_;
    const RT_CALL* call_;
    const RT_ARGUMENTS arguments_;
    const UnstoppedScope unstopped_;
    OuterException outer_;
    const ErrorPolicyScope errors_;
};

} // namespace

// A slot that the class doesn't have gives RT_FAILED for an event and RT_NOT_OPENED for a
// function, both without an error, since no name is passed. Unfit arguments raise one for
// functions.
uint32_t rtRoutineExec(COB_THIS* ctx, const RT_CALL* call, OBDATA* arguments, uint32_t count,
                       uint32_t vtable_id, uint32_t is_event, uint32_t prepare) {
    HostCall host(ctx, call, arguments, count);
    RT_ROUTINE routine;
    return find_routine(ctx, call, vtable_id, &routine)
               ? host.run(routine, prepare, !is_event)
               : host.refuse(is_event ? RT_FAILED : RT_NOT_OPENED, nullptr);
}

uint32_t rtRoutineExecByName(COB_THIS* ctx, const char16_t* name, const RT_CALL* call, OBDATA* arguments,
                             uint32_t count, uint32_t is_event, uint32_t prepare) {
    HostCall host(ctx, call, arguments, count);
    uint16_t vtable_id;
    RT_ROUTINE routine;
    // The search and the opening both start from the class that `call` names, so the slot number
    // found by one is valid for the other. A failure of either is reported with the name, for
    // events too.
    if (!rtRoutineSearch(ctx, call, name, arguments, count, is_event, &vtable_id) ||
        !find_routine(ctx, call, vtable_id, &routine))
        return host.refuse(RT_UNFIT_ARGUMENTS, name);
    // A function without a script here may have one behind the proxy. An event isn't forwarded:
    // rt_execute_routine skips it when there is no script.
    if (!is_event && routine.lacks_script() && call->instance && call->instance->isProxy())
        return host.forward(routine);
    return host.run(routine, prepare, true);
}

// --- Questions ---------------------------------------------------------------------------------------------

uint32_t rtRoutineSearch(COB_THIS* ctx, const RT_CALL* call, const char16_t* name, OBDATA* arguments,
                         uint32_t count, uint32_t is_event, uint16_t* routine) {
    // A class that can't be resolved and a routine that doesn't fit look the same to the caller.
    // `found` is read after a success and not otherwise.
    const OB_RUNTIME_CLASS* type = class_of(ctx, call);
    RT_FOUND_ROUTINE found;
    const bool exists = type && rt_find_routine_for_values(ctx, *type, name, is_event,
                                                           {arguments, sizeof(OBDATA), count}, &found);
    *routine = exists ? static_cast<uint16_t>(found.search.vtable_id) : OB_NO_ID;
    return exists;
}

uint32_t rtRoutineCount(COB_THIS* ctx, const RT_CALL* call, uint16_t* slots, uint16_t* functions,
                        uint16_t* events) {
    // Without a class the counts come from an empty declaration, so the three outs are set to 0.
    const OB_RUNTIME_CLASS* type = class_of(ctx, call);
    const OB_CLASS_DECL counts =
        type ? *ob_declared_descriptor(type->group, type->handle)->class_decl : OB_CLASS_DECL{};
    *slots = counts.slots;
    *functions = counts.function_slots;
    *events = counts.event_slots;
    return type != nullptr;
}

static OBDATA declared_value(COB_THIS* ctx, const OB_GROUP* group, const OB_ARGUMENT& parameter) {
    uint16_t flags = ot_type_node_flags(ctx, ob_class_key(group->id, parameter.type));
    // A type that isn't a class has its sub-kind in the parameter's flags, above the lowest three
    // bits: flags of 0x2A give 0x2A >> 3 = 5.
    if (!ob_names_class(parameter.type))
        flags = ob_with_subkind(flags, parameter.flags >> 3);
    // An array is held by pointer whatever its elements are, so its storage is replaced before the
    // array flag is added.
    if (parameter.is_array())
        flags = ob_with_storage(flags, OB_KIND_POINTER) | OB_IS_ARRAY;
    else if (ob_storage(flags) == OB_KIND_CONSTANT)
        flags = ob_with_storage(flags, OB_KIND_POINTER);
    // By value adds no flag. Whatever isn't by reference counts as read-only here, which would
    // include a variable list; rtRoutineInfo cuts that off beforehand.
    if (parameter.passing() != OB_BY_VALUE)
        flags |= parameter.passing() == OB_BY_REFERENCE ? OB_REF_PACKET : OB_REF_READONLY;
    return ob_node(uint64_t{0}, flags, parameter.type);
}

static bool describe_parameters(COB_THIS* ctx, const OB_GROUP* group, std::span<const OB_ARGUMENT> parameters,
                                RT_ROUTINE_INFO* info) {
    info->arguments = shr_alloc_array<OBDATA>(ctx->heap, parameters.size(), ctx->lvalue_subpool);
    info->argument_names =
        shr_alloc_array<const char16_t*>(ctx->heap, parameters.size(), ctx->lvalue_subpool);
    info->array_bounds =
        shr_alloc_array<const OB_ARRAYDEF*>(ctx->heap, parameters.size(), ctx->lvalue_subpool);
    // Arrays that were allocated before the one that failed stay in `info`, where rtRoutineInfo
    // has them freed.
    if (!info->arguments || !info->argument_names || !info->array_bounds)
        return false;
    const OB_ARRAYDEF** bounds = info->array_bounds;
    for (const OB_ARGUMENT& parameter : parameters) {
        // The count serves as the index while the arrays are filled. It starts at 0 because
        // rtRoutineInfo cleared the info, and goes up once for each parameter, with the name.
        info->arguments[info->argument_count] = declared_value(ctx, group, parameter);
        info->argument_names[info->argument_count++] =
            parameter.name == OB_NO_CONST ? nullptr : ob_checked_text(group->types->pool, parameter.name);
        // Bounds are packed, not indexed by argument: for the parameters (long, string[], int[])
        // they are at 0 and 1, though the arrays are arguments 1 and 2.
        if (parameter.is_array())
            *bounds++ = ob_argument_array(group, &parameter);
    }
    return true;
}

// After a 0 the arrays are null and the count is 0, so the caller has nothing to free.
uint32_t rtRoutineInfo(COB_THIS* ctx, const RT_CALL* call, uint32_t vtable_id, RT_ROUTINE_INFO* info) {
    *info = {};
    RT_ROUTINE routine;
    if (!find_routine(ctx, call, vtable_id, &routine))
        return 0;
    const OB_PROTOTYPE& prototype = routine.prototype();
    std::span parameters(ob_proto_arguments(routine.group, &prototype), prototype.argument_count());
    info->group = routine.group->id;
    info->name = routine.name();
    info->alias = ob_proto_alias(routine.group, &prototype);
    info->library = ob_proto_library(routine.group, &prototype);
    info->return_type = prototype.return_type;
    info->is_event = prototype.is_event();
    info->access = prototype.access();
    // A variable list is looked for in the last parameter, and back() needs one to exist, hence
    // the test for an empty span first.
    info->has_variable_list = !parameters.empty() && parameters.back().passing() == OB_VARIABLE_LIST;
    info->system_event = prototype.is_event() ? FN_SysEvtName(prototype.event_id) : nullptr;
    // The flag counts as 1: of three parameters with a variable list at the end, two are
    // described.
    parameters = parameters.first(parameters.size() - info->has_variable_list);
    // A routine without parameters succeeds with null arrays and no allocation.
    if (parameters.empty() || describe_parameters(ctx, routine.group, parameters, info))
        return 1;
    rtRoutineInfoFree(ctx, info);
    return 0;
}

// The pointers are emptied as they are freed, so a second call finds no freed array. Variables
// made by rtInitializeInfoForCall are reached through these arrays and would be lost if they
// weren't freed before.
void rtRoutineInfoFree(COB_THIS* ctx, RT_ROUTINE_INFO* info) {
    ob_free_memory(ctx, std::exchange(info->arguments, nullptr));
    ob_free_memory(ctx, std::exchange(info->argument_names, nullptr));
    ob_free_memory(ctx, std::exchange(info->array_bounds, nullptr));
    info->argument_count = 0;
}

bool rt_declares_exactly(COB_THIS* ctx, OB_OBJECT* instance, uint32_t routine,
                         std::span<const uint16_t> types) {
    const RT_CALL call = {0, instance};
    RT_ROUTINE_INFO info;
    if (!rtRoutineInfo(ctx, &call, routine, &info))
        return false;
    // Number and order count as well: {int, string} isn't equal to {int}. The way of passing isn't
    // compared.
    const bool is_exact =
        std::ranges::equal(std::span(info.arguments, info.argument_count), types, {}, &OBDATA::type);
    rtRoutineInfoFree(ctx, &info);
    return is_exact;
}

// --- Arguments by reference --------------------------------------------------------------------------------

uint32_t rtReferenceArgCreate(COB_THIS* ctx, OBDATA* out, OBDATA* variable, uint16_t group) {
    // The new node describes the variable's value, so it takes the variable's flags without those
    // for a reference or a borrowed value. If no packet can be built, the node still has the
    // packet flag, with null behind it.
    OB_REFPAK* packet = ot_build_simple_refpak(ctx, variable, group);
    const uint16_t flags = packet ? variable->flags & ~(OB_REFERENCE | OB_BORROWED) : 0;
    *out = ob_node(packet, flags | OB_REF_PACKET, variable->type);
    return packet != nullptr;
}

uint32_t rtReferenceArgFree(COB_THIS* ctx, OBDATA* argument) {
    // The variable itself stays. The null left in the argument tells rtCleanupInfoAfterCall that
    // there is nothing more to free.
    ot_free_refpak(ctx, std::exchange(argument->packet, nullptr));
    return 1;
}

uint32_t rtInitializeInfoForCall(COB_THIS* ctx, RT_ROUTINE_INFO* info) {
    for (OBDATA& argument : std::span(info->arguments, static_cast<size_t>(info->argument_count))) {
        if (!argument.is_packet()) {
            argument.flags |= OB_NULL;
            continue;
        }
        // The variable has the argument's type and is null, but isn't marked as a reference, since
        // it is what the packet leads to.
        auto* variable = shr_new_record<OBDATA>(ctx->heap, ctx->lvalue_subpool);
        if (variable) {
            *variable = ob_node(uint64_t{0}, (argument.flags & ~OB_REFERENCE) | OB_NULL, argument.type);
            argument.packet = ot_build_simple_refpak(ctx, variable, info->group);
        }
        // The packet is null both when the variable and when the packet couldn't be allocated. No
        // packet leads to this variable yet, so the cleanup, which frees those of earlier
        // arguments, wouldn't find it.
        if (!argument.packet) {
            ob_free_memory(ctx, variable);
            rtCleanupInfoAfterCall(ctx, info);
            return 0;
        }
    }
    return 1;
}

uint32_t rtCleanupInfoAfterCall(COB_THIS* ctx, RT_ROUTINE_INFO* info) {
    // The host may not have read the call's result yet, and freeing the variables mustn't disturb
    // it.
    const KeptResult kept(ctx);
    for (OBDATA& argument : std::span(info->arguments, static_cast<size_t>(info->argument_count))) {
        const OB_REFPAK* packet = ot_arg_packet(&argument);
        if (!packet)
            continue;
        // The value goes first, then its cell, then the packet, because the cell is reached
        // through the packet.
        if (packet->kind == OB_REFPAK_CELL) {
            ot_free_out_node(ctx, packet->cell);
            ob_free_memory(ctx, packet->cell);
        }
        rtReferenceArgFree(ctx, &argument);
    }
    return 1;
}

// --- Calls that arrive in the midst of others --------------------------------------------------------------

void rt_host_call_begin(COB_THIS* ctx, RT_HOST_FRAME* frame, RT_ERROR_POLICY errors) {
    // The thread's binding is read before rt_move_thread can change it.
    frame->binding.context = rt_get_current_this();
    for (uint32_t slot = 0; slot < RT_TASK_SLOTS; ++slot)
        frame->binding.task_info[slot] = rt_get_current_task_info(slot);
    if (frame->binding.context != ctx)
        rt_move_thread(ctx);

    frame->errors.emplace(ctx->error_policy, errors);
    frame->pending.emplace(ctx);
    // The waiting script's exception moves to the frame, whose field is entered as a holder, so
    // the instance lives on while the context has none.
    frame->saved_exception = std::exchange(ctx->saved_exception, nullptr);
    if (frame->saved_exception)
        ob_insert_instance_ref(ctx, frame->saved_exception, &frame->saved_exception);
    frame->arguments.emplace(ctx, RT_ARGUMENTS{});
    frame->result.emplace(ctx);
    frame->stack_depth = rt_stack_depth(ctx);
    // With 0, all slots of the waiting scripts count as holding their values, even if a routine
    // was just being closed with some excepted.
    frame->release_skip = std::exchange(ctx->release_skip, 0);
    // The mark is set before the depth goes up. If scripts wait at depth 3, the call runs at 4,
    // and falling back to 3 makes rt_leave_level do the level's work although the depth isn't 0.
    ob_push_level_mark(ctx);
    ++ctx->call_depth;
}

void rt_host_call_end(COB_THIS* ctx, RT_HOST_FRAME* frame) {
    rt_cut_eval_stack(ctx, frame->stack_depth);
    // The mark must still be there, or the work would wait for the outer scripts to end. Scripts
    // run by it still have the frame's arguments and error policy.
    rt_leave_level(ctx);
    ob_pop_level_mark(ctx);
    ctx->release_skip = frame->release_skip;
    frame->result.reset();
    frame->arguments.reset();
    // The context gets its exception back before the frame's holder is cleared, and the clearing
    // doesn't delete the instance.
    ctx->saved_exception = frame->saved_exception;
    ob_clear_instance_ref_no_del(ctx, &frame->saved_exception);
    // What the inner call left pending is discarded before the outer exception returns.
    ctx->pending_exception = nullptr;
    frame->pending->restore();
    frame->pending.reset();
    // The error policy was set before the other scopes and goes back after them.
    frame->errors.reset();

    // The task slots are written after the context is set, so whatever rt_add_task may put there
    // doesn't last.
    rt_add_task(frame->binding.context);
    for (uint32_t slot = 0; slot < RT_TASK_SLOTS; ++slot)
        rt_set_current_task_info(slot, frame->binding.task_info[slot]);
}
