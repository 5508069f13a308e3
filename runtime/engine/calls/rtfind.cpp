/*
 * Matches a call to a routine by the types of its actual arguments, and finds classes that are
 * named while the program runs. For a call, rt_describe_arguments turns each value into a
 * description, first settling the class of enumerated values and null references;
 * rt_find_routine_for_args then searches with these and adds whether a script exists.
 * ot_find_new_class stands apart from this and tries several scopes in a fixed order.
 */
#include "engine/calls/rtfind.h"

#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "numbers/classes.h"

// A packet can lead to another packet, so the chain is followed to its end. An empty packet on the
// way gives null, and an argument that is no packet is its own cell.
const OBDATA* rt_argument_cell(COB_THIS* ctx, const OBDATA* argument) {
    while (argument && argument->is_packet())
        argument = argument->packet ? ot_packet_cell(ctx, argument->packet) : nullptr;
    return argument;
}

OB_ACTUAL rt_describe_argument(COB_THIS* ctx, const OBDATA* argument, uint16_t group) {
    const OB_VALUE_CLASS value = ob_get_value_class_info(ctx, argument, group);
    OB_ACTUAL actual = {value.type, value.group, value.array, argument->is_packet(), 0, nullptr};
    if (!value.array)
        return actual;
    const OBDATA* cell = rt_argument_cell(ctx, argument);
    const OB_NARRAY* array = cell && cell->is_array() ? cell->array : nullptr;
    // Only an array of fixed size reports its dimensions and bounds. For others they stay 0 and
    // null, as they do for a packet that leads nowhere.
    if (array && array->kind == OB_NARRAY_STATIC) {
        actual.dimensions = array->dimensions;
        actual.bounds = array->bounds();
    }
    return actual;
}

uint32_t rt_find_routine_for_args(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                  bool event, const OB_ACTUAL* arguments, uint32_t count,
                                  RT_FOUND_ROUTINE* out) {
    constexpr bool EXACT_BOUNDS = true; // variables keep their arrays as they are
    // The group and the handle go in by address, and the question about the script below reads
    // them after the search.
    ob_type_proto_ref(ctx, group, handle, name, event, OB_UNRESTRICTED, arguments, count, EXACT_BOUNDS,
                      &out->search);
    const bool found = out->search.status == OB_FOUND;
    // A function counts as having a script once it is found. An event may be declared without one,
    // so it is asked about separately.
    out->has_script = found && (!event || ob_does_event_script_exist(ctx, ob_class_key((*group)->id, *handle),
                                                                     out->search.vtable_id));
    return found;
}

// An enumerated value or a null reference has only its own type to be matched by. It is expressed where the
// type is defined; a null reference to a class of a script fits parameters of any class.
void rt_resolve_argument_type(COB_THIS* ctx, OBDATA* argument, uint16_t* group) {
    // Arrays, packets and references to a living instance are left alone, as are types that name
    // no class.
    if (!ob_names_class(argument->type) || argument->is_array() || argument->is_packet() ||
        (argument->is_object() && argument->instance))
        return;
    // A system handle is looked up in the system group, whatever group came with the argument.
    OB_GROUP* known_in =
        ob_handle_kind(argument->type) == OB_HANDLE_SYSTEM ? ctx->sys_group : ob_group_data(ctx, *group);
    OB_CLASS_REF type = ob_resolve_class(ctx, known_in, argument->type);
    if (argument->is_object() && ob_handle_kind(type.handle) != OB_HANDLE_SYSTEM)
        type = {ctx->sys_group, classes::korvobject};
    argument->type = type.handle;
    *group = type.group ? type.group->id : uint16_t{OB_NO_GROUP};
}

std::vector<OB_ACTUAL> rt_describe_arguments(COB_THIS* ctx, const RT_ARGUMENTS& arguments) {
    std::vector<OB_ACTUAL> actuals(arguments.count);
    for (uint32_t i = 0; i < arguments.count; ++i) {
        // Works on a copy, because settling the type rewrites it and the slot on the stack must
        // keep its own.
        OBDATA argument = *rt_argument(arguments, i);
        uint16_t group = rt_argument_group(arguments, i);
        // Must precede the description, which reads the type by the group that is set here.
        rt_resolve_argument_type(ctx, &argument, &group);
        actuals[i] = rt_describe_argument(ctx, &argument, group);
    }
    return actuals;
}

uint32_t rt_find_routine_for_values(COB_THIS* ctx, OB_CLASS_REF type, const char16_t* name, bool event,
                                    const RT_ARGUMENTS& arguments, RT_FOUND_ROUTINE* out) {
    // The class is held by value, so what the search does to its group and handle doesn't reach
    // the caller. The descriptions last until the search returns.
    return rt_find_routine_for_args(ctx, &type.group, &type.handle, name, event,
                                    rt_describe_arguments(ctx, arguments).data(), arguments.count, out);
}

// --- Classes named at run time -----------------------------------------------------------------------------

void ot_find_new_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                       OB_GROUP** out_group, uint16_t* out_handle) {
    const LogScope log(ctx, OB_LOG_TYPES, "ot_find_new_class");
    OB_GROUP* primary_group = group;
    const uint16_t primary = ob_get_primary_class(ctx, &primary_group, handle);
    OB_GROUP* scope = group;
    const bool is_nested = primary_group != group || primary != handle;
    // For a nested class the walk moves the scope towards the primary class's group. If it finds
    // nothing, the search begins in the class's own group.
    if (is_nested && ob_walk_sec_class_chain(ctx, &scope, handle, primary_group, primary) == OB_NO_CLASS)
        scope = group;

    *out_group = scope;
    *out_handle = ob_type_reference(ctx, scope, name);
    if (*out_handle != OB_NO_CLASS)
        return;

    // A nested class that descends from a user's class may declare members of its own.
    *out_group = group;
    *out_handle = scope != group ? ob_type_reference(ctx, group, name) : OB_NO_CLASS;
    // The own group is searched only if the scope was another one; otherwise that search has just
    // failed.
    if (*out_handle != OB_NO_CLASS)
        return;
    // The last resort starts from the class's own group again and can replace it with the group
    // where the name is found.
    kx_log(ctx, OB_LOG_TYPES, u"Search for secondary class: %s \n", name);
    *out_handle = ob_find_inherited_type(ctx, out_group, handle, name);
    // The failure is only logged here; the caller recognises it by OB_NO_CLASS in the handle.
    if (*out_handle == OB_NO_CLASS)
        kx_log(ctx, OB_LOG_ERRORS, u"Class being instantiated no longer exists: %s\n", name);
}
