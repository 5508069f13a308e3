/*
 * Turns arguments into descriptions and finds the routine that accepts them. Each argument is
 * described from its value class, and an array also from the cell behind its references. The
 * search takes these descriptions, and its outcome says whether there is a routine and whether it
 * has a script to run.
 */
#include "engine/rtfind.h"

#include "classes/obclass.h"
#include "core/obroutine.h"
#include "core/otassign.h"

const OBDATA* rt_argument_cell(COB_THIS* ctx, const OBDATA* argument) {
    // A reference may lead to another one, so this goes on until a cell holds a value itself or
    // the chain breaks off.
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
    // Other arrays keep 0 dimensions and null bounds.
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
    ob_type_proto_ref(ctx, group, handle, name, event, OB_UNRESTRICTED, arguments, count, EXACT_BOUNDS,
                      &out->search);
    const bool found = out->search.status == OB_FOUND;
    // The pair names the declaring class only after a successful search, so `found` is tested
    // first.
    out->has_script = found && (!event || ob_does_event_script_exist(ctx, ob_class_key((*group)->id, *handle),
                                                                     out->search.vtable_id));
    return found;
}
