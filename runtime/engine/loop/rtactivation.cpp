#include "engine/loop/rtactivation.h"

#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "core/context/kxthread.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/values/ottools.h"
#include "engine/calls/rtcall.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "h/obactivity.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

#include <span>
#include <utility>

namespace {

std::span<OB_LOOKUP_ENTRY> variables_of(const OB_ROUTINE_ENTRY* routine) {
    return {routine->variables.lookup->entries, routine->variables.lookup->used};
}

bool is_plain(const OBDATA& declared, bool is_parameter) {
    if (declared.flags & (OB_REFERENCE | OB_IS_ARRAY | OB_BORROWED) || !(declared.flags & OB_DEFINED))
        return false;
    if (declared.is_object())
        return !declared.value && !(declared.flags & (OB_SUBKIND | OB_NULL));
    if (declared.type == OB_DOUBLE || declared.type == OB_STRING)
        return declared.storage() == OB_KIND_POINTER && !declared.value;
    return declared.storage() != OB_KIND_POINTER && declared.storage() != OB_KIND_CONSTANT &&
           declared.type != OB_BINARY && declared.type != OB_ANY && !(is_parameter && declared.is_null());
}

void make_variables(COB_THIS* ctx, RT_INNER_CALL* call, const OB_ROUTINE_ENTRY* routine) {
    auto* place = reinterpret_cast<uint8_t*>(call + 1);
    call->record.frame.routine = ob_copy_routine_entry(routine, place, ctx->lvalue_subpool);
    auto* room = reinterpret_cast<double*>(place + ob_routine_copy_size(routine));
    for (OB_LOOKUP_ENTRY& variable : variables_of(call->record.frame.routine)) {
        if (variable.node.type == OB_DOUBLE) {
            variable.node.number = room++;
            variable.node.flags &= ~OB_NULL;
        }
    }
}

bool is_lent_text(const OBDATA& variable) {
    return variable.type == OB_STRING && (variable.flags & (OB_BORROWED | OB_REFERENCE)) == OB_BORROWED;
}

// Handlers take a variable's data for a block of its own. Without memory it is null.
void give_variables_their_own(COB_THIS* ctx, const OB_ROUTINE_ENTRY* copy) {
    for (OB_LOOKUP_ENTRY& variable : variables_of(copy)) {
        OBDATA& cell = variable.node;
        if (cell.type == OB_DOUBLE || is_lent_text(cell))
            ot_dup_node_data(ctx, &cell);
        else if (cell.is_object() && cell.instance)
            cell.instance->insertReference(&cell.instance, OB_HOLDER_TRACED);
    }
}

bool accepts_object(const OB_RUNTIME_CLASS* wanted, const OBDATA& argument) {
    if (!argument.is_object() || argument.is_null() || argument.is_packet() ||
        ob_subkind(argument.flags) & OB_CLASS_AUTOMATIC)
        return false;
    if (!argument.instance)
        return true;
    const OB_OBJECT_LOCAL* instance = ob_as_local(argument.instance);
    return instance && instance->holderCount() && rt_descends(instance->runtimeClass(), wanted);
}

bool accepts(const RT_CALLEE::Parameter& parameter, const OBDATA& declared, const OBDATA& argument) {
    if (parameter.type)
        return accepts_object(parameter.type, argument);
    if (declared.type == OB_STRING)
        return rt_holds_text(&argument);
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    return argument.type == declared.type &&
           (argument.flags & SHAPE) == (declared.flags & SHAPE & ~OB_NULL) &&
           (argument.type != OB_DOUBLE || argument.number);
}

void set_text(OBDATA* variable, const OBDATA& declared, char16_t* text, uint16_t how) {
    variable->text = text;
    variable->flags = (declared.flags & ~OB_NULL) | how;
}

bool enter(COB_THIS* ctx, RT_INNER_CALL* call) {
    ctx->pc = call->step->pc;
    ctx->stack_top = call->slots() - 1;
    call->called = call->callee->routine.called_key();
    call->vtable_id = call->callee->routine.vtable_id;
    call->serial = call->instance ? call->instance->serial : 0;
    if (!rt_begin_call(ctx, &call->instance))
        return false;
    OB_ROUTINE_ENTRY* copy = call->record.frame.routine;
    give_variables_their_own(ctx, copy);
    ob_push_call_record(ctx, &call->record);
    ctx->curr_routine = copy;
    ob_push_current_group(ctx, call->group);
    // It can't fail: the block has its translation and its slots.
    rt_begin_run(ctx, &call->own_run, call->callee->routine.type, copy->pcode);
    call->is_entered = true;
    return true;
}

} // namespace

// The application's events of these names have rules of their own.
bool rt_prepare_callee(COB_THIS* ctx, RT_CALLEE* callee) {
    const RT_ROUTINE& routine = callee->routine;
    const OB_PROTOTYPE& prototype = routine.prototype();
    const uint32_t count = prototype.argument_count();
    const std::span variables = variables_of(callee->entry);
    if (variables.size() < count || (prototype.is_event() && (shr_names_equal(routine.name(), u"close") ||
                                                              shr_names_equal(routine.name(), u"destroy"))))
        return false;
    for (uint32_t id = 0; id < variables.size(); ++id) {
        const OBDATA& declared = variables[id].node;
        if (!is_plain(declared, id < count))
            return false;
        callee->has_only_numbers &= declared.type != OB_STRING && !(id < count && declared.is_object());
        if (id >= count)
            continue;
        const OB_PASSING passing = ob_proto_arguments(routine.group, &prototype)[id].passing();
        const bool is_read_only = passing == OB_READ_ONLY && declared.type == OB_STRING;
        const OB_RUNTIME_CLASS* type =
            declared.is_object() ? rt_known_class(ctx, routine.group, declared.type) : nullptr;
        if ((passing != OB_BY_VALUE && !is_read_only) || (declared.is_object() && !type))
            return false;
        callee->parameters.push_back({type, is_read_only});
    }
    return true;
}

bool rt_set_variables(const RT_CALLEE& callee, OB_LOOKUP_ENTRY* variables, OB_VALUE_SLOT* arguments) {
    static char16_t empty[] = u"";
    const size_t count = callee.parameters.size();
    for (size_t id = 0; id < count; ++id) {
        if (!accepts(callee.parameters[id], callee.declared[id].node, arguments[id].node))
            return false;
    }
    for (size_t id = 0; id < callee.variable_count; ++id) {
        const OBDATA& declared = callee.declared[id].node;
        OBDATA* variable = &variables[id].node;
        OBDATA* argument = id < count ? &arguments[id].node : nullptr;
        if (declared.type == OB_DOUBLE)
            *variable->number = argument ? *argument->number : 0;
        else if (declared.type != OB_STRING)
            variable->value = argument ? argument->value : declared.value;
        else if (!argument)
            set_text(variable, declared, empty, OB_BORROWED);
        else if (callee.parameters[id].is_read_only)
            set_text(variable, declared, argument->text, OB_REF_READONLY | (argument->flags & OB_BORROWED));
        else if (!rt_owns_text(argument))
            set_text(variable, declared, argument->text, OB_BORROWED);
        else
            set_text(variable, declared, std::exchange(argument->text, nullptr), 0);
    }
    return true;
}

void rt_free_texts(COB_THIS* ctx, RT_INNER_CALL* call) {
    for (const OB_LOOKUP_ENTRY& variable : std::span(call->variables(), call->callee->variable_count)) {
        if (variable.node.type == OB_STRING && rt_owns_text(&variable.node))
            shr_subpool_free(ctx->heap, variable.node.text);
    }
    const RT_STEP::CallSite& site = call->step->call_site;
    rt_free_temporaries(ctx, call->slots() - 1 - site.count, site.temporaries);
}

RT_INNER_CALL* rt_new_inner_call(COB_THIS* ctx, RT_CALLEE* callee) {
    void* block = shr_mem_new(sizeof(RT_INNER_CALL) + ob_routine_copy_size(callee->entry) +
                              callee->variable_count * sizeof(double));
    if (!block)
        return nullptr;
    auto* call = new (block) RT_INNER_CALL{};
    const RT_ROUTINE& routine = callee->routine;
    const OB_PROTOTYPE& prototype = routine.prototype();
    call->callee = callee;
    call->has_texts = !callee->has_only_numbers;
    call->group = routine.group;
    call->run = &call->own_run;
    call->record.frame.group = routine.group->id;
    call->record.frame.handle = routine.type->decl->handle;
    call->record.frame.module = prototype.module;
    call->record.frame.kind = prototype.is_event() ? RT_EVENT_CALL : RT_FUNCTION_CALL;
    call->record.frame.argument_count = prototype.argument_count();
    make_variables(ctx, call, callee->entry);
    rt_set_bases(&call->bases, call->record.frame.routine, routine.group->id, callee->program);
    return call;
}

RT_ACTIVATION* rt_enter_calls(COB_THIS* ctx, RT_ACTIVATION* innermost) {
    RT_INNER_CALL* call = nullptr;
    for (RT_ACTIVATION* at = innermost; !at->is_entered; at = at->caller) {
        static_cast<RT_INNER_CALL*>(at)->next = call;
        call = static_cast<RT_INNER_CALL*>(at);
    }
    while (call && enter(ctx, call))
        call = call->next;
    if (!call) [[likely]] {
        rt_set_current_task_info(RT_RUN_TASK_SLOT, ctx->run);
        return innermost;
    }
    RT_ACTIVATION* caller = call->caller;
    while (call)
        rt_give_back(std::exchange(call, call->next));
    rt_error(ctx, errors::out_of_memory);
    return caller;
}

uint32_t rt_leave_call(COB_THIS* ctx, RT_INNER_CALL* call, RT_FLOW flow) {
    const RT_STEP* step = call->step;
    const auto depth = static_cast<uint32_t>(call->own_run.scratch - ctx->stack_base);
    rt_set_current_task_info(RT_RUN_TASK_SLOT, nullptr);
    const int32_t status = rt_end_run(ctx, &call->own_run, flow);
    rt_close_script(ctx, depth, step->call_site.count);
    rt_end_call(ctx, &call->instance);
    if (ob_trace_wants(ctx, OB_ACTIVITY_CALL)) // the script has begun the trace
        ob_trace_call(ctx, OB_ACTIVITY_EXIT, call->called, call->vtable_id, call->serial);
    if (ctx->call_sites->takes_back(call)) {
        call->is_entered = false;
        make_variables(ctx, call, call->callee->entry);
        rt_give_back(call);
    }
    return rt_conclude_call(ctx, status);
}
