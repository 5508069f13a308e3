#include "engine/calls/rtbyname.h"

#include "classes/calls/obcallarg.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtfind.h"
#include "engine/instructions/sfnumber.h"
#include "engine/instructions/sfpush.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "engine/operators/otanynumber.h"

#include <algorithm>
#include <functional>
#include <span>

namespace {

std::span<const OB_ARGUMENT> parameters_of(const RT_ROUTINE& routine) {
    const OB_PROTOTYPE& prototype = routine.prototype();
    return {ob_proto_arguments(routine.group, &prototype), prototype.argument_count()};
}

bool takes_single_values(const RT_ROUTINE& routine) {
    return std::ranges::all_of(parameters_of(routine), [](const OB_ARGUMENT& parameter) {
        return parameter.passing() == OB_BY_VALUE && !parameter.is_array();
    });
}

// For arguments of just the built-in types that it declares, a search finds the routine again whatever others
// there are, and there is nothing to convert.
bool has_declared_types(const RT_ROUTINE& routine, const RT_ARGUMENTS& arguments, auto value_of) {
    const std::span parameters = parameters_of(routine);
    for (uint32_t i = 0; i < arguments.count; ++i) {
        const OBDATA* argument = value_of(rt_argument(arguments, i));
        if (!argument || ob_is_class_type(parameters[i].type) || argument->type != parameters[i].type ||
            argument->flags & (OB_IS_ARRAY | OB_REFERENCE))
            return false;
    }
    return true;
}

bool is_only_one(COB_THIS* ctx, const OB_RUNTIME_CLASS& type, const char16_t* name, bool is_event) {
    const std::u16string stored_name = ob_stored_routine_name(name, is_event);
    NamedSlots routines(ctx, type, stored_name);
    return routines.next() && !routines.next();
}

// --- Fitting -----------------------------------------------------------------------------------------------

// The slot borrows the value of the variable to which its packet leads.
bool take_out_of_packet(COB_THIS* ctx, OB_VALUE_SLOT* slot) {
    OB_REFPAK* packet = slot->node.packet;
    if (!packet || packet->kind != OB_REFPAK_CELL || packet->cell->flags & (OB_REFERENCE | OB_IS_ARRAY))
        return false;
    const bool is_own = slot->node.slot.flags & OB_SLOT_OWNS_PACKET;
    sf_load(slot, packet->cell, packet->group);
    if (slot->node.data && sf_is_in_room(static_cast<OB_VALUE_TYPE>(slot->node.type)))
        sf_set(slot,
               std::memcpy(slot->room, slot->node.data,
                           slot->node.type == OB_DEC ? sizeof(ShrDecimal) : sizeof(int64_t)),
               OB_NEW_POINTER | slot->node.is_null(), slot->node.type);
    if (is_own)
        ot_free_refpak(ctx, packet);
    return true;
}

bool convert_number(COB_THIS* ctx, OB_VALUE_SLOT* slot, uint16_t type) {
    const OBDATA* from = &slot->node;
    switch (type) {
    case OB_INT: sf_set_number<OB_INT>(slot, static_cast<int16_t>(ot_get_int_value(ctx, from)), false); break;
    case OB_UINT:
        sf_set_number<OB_UINT>(slot, static_cast<uint16_t>(ot_get_uint_value(ctx, from)), false);
        break;
    case OB_LONG: sf_set_number<OB_LONG>(slot, ot_get_long_value(ctx, from), false); break;
    case OB_ULONG: sf_set_number<OB_ULONG>(slot, ot_get_ulong_value(ctx, from), false); break;
    case OB_LONGLONG: sf_set_number<OB_LONGLONG>(slot, ot_get_longlong_value(ctx, from), false); break;
    case OB_DOUBLE: sf_set_number<OB_DOUBLE>(slot, ot_get_double_value(ctx, from), false); break;
    case OB_DEC: {
        ShrDecimal* number = ot_get_dec_value(ctx, from);
        if (!number)
            return false;
        sf_set_number<OB_DEC>(slot, *number, false);
        ob_free_memory(ctx, number);
        break;
    }
    default: return false;
    }
    return true;
}

bool fits_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const OBDATA& argument) {
    if (!argument.is_object() || !argument.instance || !rt_holds_reference(&argument))
        return false;
    const OB_RUNTIME_CLASS* type = ob_as_local(argument.instance)->runtimeClass();
    const OB_RUNTIME_CLASS* wanted = rt_known_class(ctx, group, handle);
    return !type->is_automatic && wanted && rt_descends(type, wanted);
}

bool fit(COB_THIS* ctx, OB_GROUP* group, const OB_ARGUMENT& parameter, OB_VALUE_SLOT* slot) {
    if (slot->node.is_packet() && !take_out_of_packet(ctx, slot))
        return false;
    const OBDATA& argument = slot->node;
    if (argument.flags & (OB_IS_ARRAY | OB_REFERENCE | OB_NULL) || argument.storage() == OB_KIND_CONSTANT)
        return false;
    if (ob_is_class_type(parameter.type))
        return fits_class(ctx, group, parameter.type, argument);
    if (argument.type == parameter.type)
        return true;
    if (parameter.type == OB_ANY)
        return !ob_is_class_type(argument.type);
    return ot_is_number(argument.type) && argument.type != OB_HANDLE &&
           convert_number(ctx, slot, parameter.type);
}

} // namespace

void rt_remember_by_name(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, const char16_t* name,
                         bool is_event, uint32_t count) {
    const OB_OBJECT_LOCAL* local = ob_as_local(instance);
    if (!type || !local || rt_find_call_site(ctx, local->runtimeClass()))
        return;
    const RT_ARGUMENTS arguments = rt_stacked_arguments(ctx, count);
    RT_FOUND_ROUTINE found;
    RT_ROUTINE routine;
    if (!rt_find_routine_for_values(ctx, *type, name, is_event, arguments, &found))
        return;
    const auto value_of = [ctx](const OBDATA* argument) {
        return rt_argument_cell(ctx, argument);
    };
    const bool can_stay =
        rt_routine_in_slot(ctx, type, found.search.vtable_id, &routine) && routine.is_script() &&
        !routine.lacks_script() && takes_single_values(routine) &&
        routine.prototype().argument_count() == count &&
        ob_may_call_by_name(ctx, routine.group, routine.type->decl->handle, routine.prototype());
    const bool is_by_name = can_stay && is_only_one(ctx, *type, name, is_event);
    const bool stays = is_by_name || (can_stay && has_declared_types(routine, arguments, value_of));
    rt_remember_call_site(ctx, local->runtimeClass(), stays ? routine : RT_ROUTINE{},
                          is_by_name ? RT_SITE_KIND::ByName : RT_SITE_KIND::ByTypes);
}

bool rt_fit_arguments(COB_THIS* ctx, const RT_CALL_SITE& site, OB_VALUE_SLOT* arguments, uint32_t count) {
    const std::span parameters = parameters_of(site.routine);
    if (parameters.size() != count)
        return false;
    if (site.kind == RT_SITE_KIND::ByTypes)
        return has_declared_types(site.routine, {&arguments->node, sizeof *arguments, count},
                                  std::identity());
    for (uint32_t i = 0; i < count; ++i) {
        if (!fit(ctx, site.routine.group, parameters[i], &arguments[i]))
            return false;
    }
    return true;
}
