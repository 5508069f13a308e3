// Lists of a class's routines, for the compiler, the debugger and the development environment.
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/context/obresult.h"
#include "groups/loading/obgrptab.h"
#include "kx_trace.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <vector>

namespace {

bool is_external(const OB_PROTOTYPE& prototype) {
    return prototype.kind() == OB_ROUTINE_DLL || prototype.kind() == OB_ROUTINE_SYSTEM_DLL;
}
bool is_remote(const OB_PROTOTYPE& prototype) {
    return prototype.kind() == OB_ROUTINE_REMOTE_PROCEDURE;
}

// --- Prototypes --------------------------------------------------------------------------------------------

struct ListRules {
    uint32_t kind;
    bool local_events;
    bool no_externals;

    bool lists(const OB_PROTOTYPE& prototype) const {
        if (kind != OB_LIST_BOTH && prototype.is_event() != (kind == OB_LIST_EVENTS))
            return false;
        if (kind == OB_LIST_EVENTS && local_events && !prototype.is_local())
            return false;
        return !no_externals || !is_external(prototype);
    }
};

OB_PROTO_NAME describe(const OB_CLASS_REF& type, uint32_t index, const OB_PROTOTYPE& prototype) {
    OB_PROTO_NAME name = {};
    name.group = type.group->id;
    name.handle = type.handle;
    name.prototype = static_cast<uint16_t>(index);
    name.vtable_id = prototype.vtable_id;
    name.event = prototype.is_event();
    name.name = ob_proto_name(type.group, &prototype);
    name.class_name = ob_declared_name(type.group, type.handle);
    name.external = is_external(prototype);
    name.remote = is_remote(prototype);
    name.event_id = prototype.is_event() ? prototype.event_id : OB_NO_ID;
    name.return_type = prototype.return_type;
    name.arguments = ob_proto_arguments(type.group, &prototype);
    name.argument_count = prototype.argument_count();
    return name;
}

void add_class(std::vector<OB_PROTO_NAME>& names, const OB_CLASS_REF& type, const ListRules& rules) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    for (uint32_t i = 0; const OB_PROTO_ENTRY* entry = ob_class_prototype(descriptor, i); ++i) {
        if (rules.lists(*entry->prototype))
            names.push_back(describe(type, i, *entry->prototype));
    }
}

// `complete` becomes false when a class isn't there.
std::vector<OB_PROTO_NAME> list_names(COB_THIS* ctx, const OB_CLASS_REF& type, bool ancestors,
                                      const ListRules& rules, bool* complete) {
    const TraceScope trace(ctx, OB_TRACE_DECLARATIONS, "ob_type_proto_names");
    *complete = ob_declared_descriptor(type.group, type.handle);
    std::vector<OB_PROTO_NAME> names;
    if (!*complete)
        return names;
    std::vector<OB_CLASS_REF> chain = {type};
    AncestorWalk walk(ctx, type);
    while (ancestors && walk.up())
        chain.push_back(walk.at());
    *complete = !walk.is_broken();
    for (const OB_CLASS_REF& from_root : std::views::reverse(chain))
        add_class(names, from_root, rules);
    return names;
}

OB_PROTO_NAME* list_for_caller(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, bool ancestors,
                               const ListRules& rules, uint32_t* count, uint32_t* error) {
    bool complete;
    const auto names = list_names(ctx, ob_resolve_class(ctx, group, handle), ancestors, rules, &complete);
    *error = !complete;
    return ob_result_list(ctx, names, count, ctx->session_subpool);
}

// --- Slots -------------------------------------------------------------------------------------------------

std::vector<uint16_t> own_function_slots(COB_THIS* ctx, const OB_CLASS_REF& type, bool externals,
                                         bool for_ide) {
    bool complete;
    std::vector<uint16_t> ids;
    for (const OB_PROTO_NAME& name :
         list_names(ctx, type, false, {OB_LIST_FUNCTIONS, false, for_ide}, &complete)) {
        if (externals || (!name.external && !name.remote))
            ids.push_back(name.vtable_id);
    }
    return ids;
}

std::vector<uint16_t> all_slots(COB_THIS* ctx, const OB_CLASS_REF& type, bool events, bool externals) {
    std::vector<uint16_t> ids;
    uint16_t id = 0;
    for (const OB_VTABLE_SLOT& slot : ob_class_slots(ctx, type)) {
        const OB_TYPE_DESCRIPT* owner = ob_declared_descriptor(ob_group_data(ctx, slot.group), slot.handle);
        const OB_PROTO_ENTRY* entry = ob_class_prototype(owner, slot.prototype);
        if (entry && entry->prototype->is_event() == events && !is_remote(*entry->prototype) &&
            (externals || !is_external(*entry->prototype)))
            ids.push_back(id);
        ++id;
    }
    return ids;
}

uint16_t* function_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable, bool for_ide,
                       uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    const std::vector<uint16_t> ids = by_vtable ? all_slots(ctx, type, false, externals)
                                                : own_function_slots(ctx, type, externals, for_ide);
    return ob_result_list(ctx, ids, count);
}

} // namespace

OB_PROTO_NAME* ob_get_type_proto_names(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t kind,
                                       bool ancestors, bool local_events, uint32_t* count, uint32_t* error) {
    return list_for_caller(ctx, group, handle, ancestors, {kind, local_events, false}, count, error);
}

OB_PROTO_NAME* ob_get_type_proto_names_for_ide(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t kind,
                                               bool ancestors, bool local_events, uint32_t* count,
                                               uint32_t* error) {
    return list_for_caller(ctx, group, handle, ancestors, {kind, local_events, true}, count, error);
}

uint16_t* ob_get_function_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable,
                                     uint32_t* count) {
    return function_ids(ctx, key, externals, by_vtable, false, count);
}

uint16_t* ob_get_function_vtable_ids_for_ide(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable,
                                             uint32_t* count) {
    return function_ids(ctx, key, externals, by_vtable, true, count);
}

uint16_t* ob_get_event_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, uint32_t* count) {
    return ob_result_list(ctx, all_slots(ctx, ob_resolve_class(ctx, key), true, externals), count);
}
