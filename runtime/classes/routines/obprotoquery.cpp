#include "classes/routines/obprotoquery.h"

#include "classes/calls/obframe.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/symbols/obconst.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"

#include <optional>
#include <span>

namespace {

constexpr const char16_t* UNKNOWN_EVENT = u"<UNKNOWN EVENT>";

const OB_TYPE_DESCRIPT* descriptor_of(const OB_CLASS_REF& type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    return descriptor && descriptor->class_decl ? descriptor : nullptr;
}

// Null beyond the class's slots.
const OB_VTABLE_SLOT* slot_of(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id) {
    const std::span<const OB_VTABLE_SLOT> slots = ob_class_slots(ctx, type);
    return vtable_id < slots.size() ? &slots[vtable_id] : nullptr;
}

// The routine in a slot and the group that defines it.
struct SlotRoutine {
    const OB_GROUP* group;
    const OB_PROTOTYPE* prototype;
};
std::optional<SlotRoutine> routine_in(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    uint16_t handle = ob_key_type(key);
    const uint32_t index = ob_type_vtable_module_srch(ctx, &group, &handle, vtable_id);
    const OB_PROTO_ENTRY* entry = ob_class_prototype(descriptor_of({group, handle}), index);
    if (!entry)
        return {};
    return SlotRoutine{group, entry->prototype};
}

} // namespace

const OB_ARRAYDEF* ob_argument_array(const OB_GROUP* group, const OB_ARGUMENT* argument) {
    if (!argument->arraydef)
        return nullptr;
    const OB_CONPOOL* pool = group->types->pool;
    const auto* definition =
        reinterpret_cast<const OB_ARRAYDEF*>(ob_checked_const(pool, argument->arraydef, sizeof(OB_ARRAYDEF)));
    const uint32_t bounds =
        definition && definition->is_bounded() ? definition->dimensions() * uint32_t{sizeof(OB_BOUNDS)} : 0;
    return definition && ob_checked_const(pool, argument->arraydef, sizeof(OB_ARRAYDEF) + bounds) ? definition
                                                                                                  : nullptr;
}

// --- Slots -------------------------------------------------------------------------------------------------

uint32_t ob_type_vtable_module_srch(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, uint32_t vtable_id) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, *group, *handle);
    if (!descriptor_of(type))
        return OB_NO_ID;
    const OB_VTABLE_SLOT* slot = slot_of(ctx, type, vtable_id);
    *group = slot ? ob_group_data(ctx, slot->group) : nullptr;
    *handle = slot ? slot->handle : OB_NO_ID;
    return slot ? slot->prototype : OB_NO_ID;
}

OB_PROTO_ENTRY* ob_get_prototype(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, uint32_t vtable_id) {
    const uint32_t index = ob_type_vtable_module_srch(ctx, group, handle, vtable_id);
    const OB_CLASS_REF definer = {*group, *handle};
    OB_PROTO_ENTRY* entry = ob_class_prototype(descriptor_of(definer), index);
    if (!entry || entry->prototype->is_local())
        return entry;

    // It only gives the routine a script. The first class that has the slot declares it.
    AncestorWalk walk(ctx, definer);
    while (walk.up()) {
        const OB_VTABLE_SLOT* slot = slot_of(ctx, walk.at(), vtable_id);
        if (!slot)
            break;
        *group = walk.at().group;
        *handle = walk.at().handle;
        entry = ob_class_prototype(descriptor_of(walk.at()), slot->prototype);
    }
    return entry;
}

uint32_t ob_get_routid_from_vtable_id(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const OB_VTABLE_SLOT* slot = slot_of(ctx, ob_resolve_class(ctx, key), vtable_id);
    return slot ? slot->routine : OB_NO_ID;
}

// --- Names -------------------------------------------------------------------------------------------------

const char16_t* ob_get_routine_name(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const std::optional<SlotRoutine> routine = routine_in(ctx, key, vtable_id);
    return routine ? ob_proto_name(routine->group, routine->prototype) + routine->prototype->is_event()
                   : UNKNOWN_EVENT;
}

uint16_t ob_resolve_type_name(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    const uint16_t built_in = ot_type_srch(name);
    if (built_in != OB_NO_ID)
        return built_in;
    uint32_t status;
    const uint16_t local = ob_get_local_class(ctx, group, name, OB_REFERENCE_ACCESS, &status);
    return local != OB_NO_CLASS ? local : ob_type_reference(ctx, ctx->sys_group, name);
}

// --- Access ------------------------------------------------------------------------------------------------

uint32_t ob_get_proto_access_type(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b,
                                  uint16_t b) {
    const OB_CLASS_REF caller = ob_resolve_class(ctx, group_a, a);
    if (!caller.group)
        return OB_UNRESTRICTED;
    const OB_CLASS_REF callee = ob_resolve_class(ctx, group_b, b);
    OB_CLASS_REF primary = caller;
    primary.handle = ob_get_primary_class(ctx, &primary.group, caller.handle);
    if (ob_is_same_class(ctx, caller, callee) || ob_is_same_class(ctx, primary, callee))
        return OB_SAME_CLASS;
    if (caller.group != callee.group) {
        const auto descends = [&](const OB_CLASS_REF& type) {
            const int32_t relation =
                ob_find_type_ancestor(ctx, callee.group, callee.handle, type.group, type.handle);
            return relation == 1 || relation == -1;
        };
        return descends(caller) || descends(primary) ? OB_DESCENDANT : OB_OUTSIDE;
    }
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(caller.group, caller.handle);
    return descriptor && descriptor->decl->kind() == OB_TYPE_VAR_BLOCK ? OB_SAME_CLASS : OB_OUTSIDE;
}
