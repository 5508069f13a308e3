/*
 * Derives what is asked about an instance from its runtime class, whose group id and type handle
 * together form the class key. An instance without a runtime class yields the key of OB_NO_GROUP
 * and OB_NO_CLASS, which the group and system class queries then work from.
 */
#include "classes/queries/obclassinfo.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgrptab.h"

OB_CLASS_KEY ob_get_obinst_class_hndl(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    return type ? ob_class_key(type->group->id, type->handle) : ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
}

uint32_t ob_get_obinst_group_hndl(COB_THIS* ctx, OB_OBJECT* instance) {
    return ob_key_group(ob_get_obinst_class_hndl(ctx, instance));
}

const char16_t* ob_get_obinst_class_name(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    return type ? type->name : nullptr;
}

uint16_t ob_get_obinst_system_class(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_CLASS_KEY key = ob_get_obinst_class_hndl(ctx, instance);
    return ob_get_system_class(ctx, ob_key_group(key), ob_key_type(key));
}

uint16_t ob_get_system_class(COB_THIS* ctx, uint32_t id, uint16_t type) {
    // Value types are answered before any group is looked up, so the id doesn't matter for them.
    if (!ob_names_class(type))
        return type;
    OB_GROUP* group = ob_group_data(ctx, id);
    return ob_get_ancestor_system_class(ctx, &group, type);
}

const char16_t* ob_get_method_signature(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    OB_CLASS_REF owner = ob_resolve_class(ctx, key);
    // The call is given the addresses of both owner fields and may change them, so the signature
    // is read from the group that stands there afterwards.
    const OB_PROTO_ENTRY* entry =
        owner.group ? ob_get_prototype(ctx, &owner.group, &owner.handle, vtable_id) : nullptr;
    return entry ? ob_checked_text(owner.group->types->argument_pool, entry->prototype->signature) : nullptr;
}
