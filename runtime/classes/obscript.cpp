/*
 * Takes a routine's code away from the class that defines it, then copies the ancestor's slot over
 * the class's own, so that calls through that slot number reach the inherited routine again.
 */
#include "classes/obscript.h"

#include "classes/obancest.h"
#include "classes/obroutlist.h"
#include "classes/obtype.h"
#include "core/obsymtab.h"
#include "groups/obgrptab.h"

#include <utility>

static const OB_VTABLE_SLOT* find_slot(const OB_TYPE_DESCRIPT* type, uint32_t vtable_id) {
    return type && type->vtable && vtable_id < type->class_decl->slots ? &type->vtable[vtable_id] : nullptr;
}

void ob_delete_routine(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const OB_CLASS_REF owner = ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(owner.group, owner.handle);
    auto* slot = const_cast<OB_VTABLE_SLOT*>(find_slot(type, vtable_id));
    // A slot filled by an ancestor names that ancestor as its owner, so only a slot naming this
    // very class gets past here.
    if (!slot || slot->group != owner.group->id || slot->handle != owner.handle ||
        slot->prototype >= type->class_decl->prototypes)
        return;

    OB_PROTOTYPE& prototype = type->prototypes[slot->prototype];
    if (OB_ROUTINE_ENTRY* routine = ob_fetch_routine(type, std::exchange(slot->routine, OB_NO_ID), nullptr)) {
        ob_del_routine(ctx, routine);
        prototype.routine = OB_NO_ID;
        ob_looksym_delete(ctx, &type->modules, std::exchange(prototype.module, OB_NO_ID));
    }
    // Slot numbers agree along the line of ancestors. Where the ancestor has no such slot, this
    // one keeps its prototype but no routine.
    const OB_CLASS_REF ancestor = ob_resolve_class(ctx, owner.group, type->class_decl->ancestor);
    if (const OB_VTABLE_SLOT* inherited =
            find_slot(ob_declared_descriptor(ancestor.group, ancestor.handle), vtable_id))
        *slot = *inherited;
}
