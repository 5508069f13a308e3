// Lists of a class's routines, for the compiler, the debugger and the development environment.
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/context/obresult.h"
#include "kx_log.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <vector>

namespace {

struct ListRules {
    uint32_t kind;
    bool local_events;

    bool lists(const OB_PROTOTYPE& prototype) const {
        if (kind != OB_LIST_BOTH && prototype.is_event() != (kind == OB_LIST_EVENTS))
            return false;
        return kind != OB_LIST_EVENTS || !local_events || prototype.is_local();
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
    name.external = prototype.kind() == OB_ROUTINE_DLL || prototype.kind() == OB_ROUTINE_SYSTEM_DLL;
    name.remote = prototype.kind() == OB_ROUTINE_REMOTE_PROCEDURE;
    name.event_id = prototype.is_event() ? prototype.event_id : OB_NO_ID;
    name.return_type = prototype.return_type;
    name.arguments = ob_proto_arguments(type.group, &prototype);
    name.argument_count = prototype.argument_count();
    return name;
}

// A supplied script whose slot an ancestor keeps is none to anybody.
bool is_idle(const OB_CLASS_REF& type, const OB_TYPE_DESCRIPT* descriptor, const OB_PROTOTYPE& prototype) {
    if (!(prototype.flags2 & OB_PROTO_SUPPLIED) || !descriptor->vtable ||
        prototype.vtable_id >= descriptor->class_decl->slots)
        return false;
    const OB_VTABLE_SLOT& slot = descriptor->vtable[prototype.vtable_id];
    return slot.group != type.group->id || slot.handle != type.handle;
}

void add_class(std::vector<OB_PROTO_NAME>& names, const OB_CLASS_REF& type, const ListRules& rules) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    for (uint32_t i = 0; const OB_PROTO_ENTRY* entry = ob_class_prototype(descriptor, i); ++i) {
        if (rules.lists(*entry->prototype) && !is_idle(type, descriptor, *entry->prototype))
            names.push_back(describe(type, i, *entry->prototype));
    }
}

// `complete` becomes false when a class isn't there.
std::vector<OB_PROTO_NAME> list_names(COB_THIS* ctx, const OB_CLASS_REF& type, bool ancestors,
                                      const ListRules& rules, bool* complete) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_proto_names");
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

} // namespace

OB_PROTO_NAME* ob_get_type_proto_names(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t kind,
                                       bool ancestors, bool local_events, uint32_t* count, uint32_t* error) {
    bool complete;
    const auto names =
        list_names(ctx, ob_resolve_class(ctx, group, handle), ancestors, {kind, local_events}, &complete);
    *error = !complete;
    return ob_result_list(ctx, names, count, ctx->session_subpool);
}
