// Types declared, deleted and renamed.
#include "classes/routines/obproto.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/symbols/obsymtab.h"
#include "kx_log.h"

namespace {

constexpr uint32_t MAX_TYPES = 0x4000; // as many as handles can name

// Sets the status and supplies the matching handle, so that the two can't disagree in a refusal.
uint16_t refuse(uint32_t* status) {
    *status = OB_TYPE_REFUSED;
    return OB_NO_CLASS;
}

bool is_type(const OB_LOOKUP_ENTRY& entry) {
    // Both external entries and types are stored in the table, but the value of an external one is
    // a symbol. Callers must ask this before they use the value as a slot number.
    return entry.node.storage() == OB_KIND_TABLE && (entry.node.flags & OB_ENTRY_KIND) != OB_ENTRY_EXTERNAL;
}

// `entry_kind` settles how the value is read later: as a symbol for an external entry, otherwise
// as a slot number.
void set_entry(OB_LOOKUP_ENTRY* entry, uint32_t value, uint16_t entry_kind) {
    entry->node = ob_node(uint64_t{value}, OB_ENTRY_FLAGS | entry_kind, 0);
}

// `group` is a copy, so resolving the handle doesn't move the caller's. A class without an
// ancestor gives false.
bool is_automatic(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    return type && type->decl->flags & OB_DECL_AUTOMATIC;
}

// The type's entry with a slot behind it, new or as it was; null when the name is refused.
OB_TYPE_DESCRIPT* declare_slot(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION& declaration,
                               uint16_t* handle) {
    LookSymTable* classes = &group->types->classes;
    // The temporary LowerName lives until the call returns, which keeps its text valid for the
    // lookup.
    const uint32_t id = ob_looksym_declare(ctx, classes, LowerName(declaration.name).text(), nullptr);
    if (id == OB_NO_ID)
        return nullptr;
    OB_LOOKUP_ENTRY* entry = ob_looksym_entry(classes, id);
    *handle = ob_make_handle(declaration.handle_kind, id);
    // The name is already a type. The same kind gets its existing slot back with all its parts,
    // another kind is refused, and so is a class whose stored parts prove unsound.
    if (is_type(*entry)) {
        OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, *handle);
        return type && type->decl->kind() == declaration.kind ? type : nullptr;
    }
    // Ids count from 0, so 0x3FFF is the last one accepted. From 0x4000 on no slot is made.
    const uint32_t slot =
        id < MAX_TYPES ? ob_add_type_descript(ctx, group, declaration.kind, *handle) : OB_NO_ID;
    if (slot == OB_NO_ID) {
        // A name entered just now has no table storage yet and is removed again, so a refused
        // declaration leaves no trace.
        if (entry->node.storage() != OB_KIND_TABLE) // a reference of that name stays
            ob_looksym_delete(ctx, classes, id);
        return nullptr;
    }
    // Comes last, once the slot exists. A reference under this name is overwritten and from now on
    // leads to the group's own type, under the same id.
    set_entry(entry, slot, declaration.kind == OB_TYPE_INHERITED ? OB_ENTRY_INHERITED : OB_ENTRY_DECLARED);
    return group->types->types->descriptors[slot];
}

} // namespace

// --- Declaring ---------------------------------------------------------------------------------------------

uint16_t ob_type_declare(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                         uint32_t* status) {
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_type_declare, declaring type: %s", declaration->name);
    const uint16_t handle = ob_type_declare_class(ctx, group, declaration, status);
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_type_declare, class id returned: %4x", handle);
    // The lock taken in ob_type_declare_class is free again by now. The virtual table reports
    // through the same `status`, so a valid handle alone doesn't mean success.
    if (declaration->kind == OB_TYPE_CLASS && handle != OB_NO_CLASS)
        ob_type_declare_vtab(ctx, group, handle, declaration->ancestor, status);
    return handle;
}

uint16_t ob_type_declare_class(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                               uint32_t* status) {
    // Asked before the lock is taken, since it can load groups.
    const bool automatic = declaration->automatic || (declaration->kind == OB_TYPE_CLASS &&
                                                      is_automatic(ctx, group, declaration->ancestor));

    *status = 0;
    // Held until the return, so the slot and the fields set below appear as one step to others who
    // declare.
    const auto lock = ob_lock_first_use(ctx, group);
    uint16_t handle;
    OB_TYPE_DESCRIPT* type = declare_slot(ctx, group, *declaration, &handle);
    if (!type)
        return refuse(status);
    // For this kind the declaration's fields are used differently: `ancestor` carries the real
    // class and `enclosing` the real group, as ob_inherited_type_declare fills them in.
    if (declaration->kind == OB_TYPE_INHERITED) {
        type->decl->target = declaration->ancestor;
        type->decl->target_group = declaration->enclosing;
    } else if (declaration->kind == OB_TYPE_CLASS) {
        type->class_decl->ancestor = declaration->ancestor;
        type->class_decl->enclosing = declaration->enclosing;
        // The automatic flag is replaced and not just added, so a class declared again without an
        // automatic ancestor loses it. The other flags stay.
        type->decl->flags = static_cast<uint16_t>((type->decl->flags & ~OB_DECL_AUTOMATIC) |
                                                  (automatic ? OB_DECL_AUTOMATIC : 0));
    }
    return handle;
}

uint16_t ob_inherited_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                   OB_HANDLE_KIND handle_kind, uint16_t real_class, uint16_t real_group,
                                   uint32_t* status) {
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_inherited_type_declare, declaring type: %s", name);
    const OB_TYPE_DECLARATION declaration = {name, handle_kind, OB_TYPE_INHERITED, real_class, real_group};
    const uint16_t handle = ob_type_declare_class(ctx, group, &declaration, status);
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_inherited_type_declare, class id returned: %4x", handle);
    return handle;
}

// A name can refer to several symbols, as when groups that declare it were exchanged: each has its own entry.
uint16_t ob_indirect_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t symbol,
                                  uint32_t* status) {
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_indirect_type_declare, declaring type: %s", name);
    *status = 0;
    const auto lock = ob_lock_first_use(ctx, group);
    LookSymTable* classes = &group->types->classes;
    const LowerName key(name);
    uint32_t id = ob_looksym_reference(ctx, classes, key.text());
    // Searches the entries of this name for one with the same symbol. If the name refers to
    // symbols 5 and 9, asking for 9 returns the second entry, while asking for 7 passes both and
    // adds a third below.
    for (; id != OB_NO_ID; id = ob_looksym_next_reference(ctx, classes, id)) {
        const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(classes, id);
        if (entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL &&
            static_cast<uint16_t>(entry->node.value) == symbol)
            break;
    }
    if (id == OB_NO_ID) {
        // Adds a further entry even though the name exists; the plain declaration would hand back
        // the one that is there.
        id = ob_dup_looksym_declare(ctx, classes, key.text(), nullptr);
        if (id == OB_NO_ID)
            return refuse(status);
        if (id >= MAX_TYPES) {
            // The id can't be put into a handle, so the new entry is taken out again before the
            // refusal.
            ob_looksym_delete(ctx, classes, id);
            return refuse(status);
        }
        set_entry(ob_looksym_entry(classes, id), symbol, OB_ENTRY_EXTERNAL);
    }
    const uint16_t handle = ob_make_handle(OB_HANDLE_GROUP, id);
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_indirect_type_declare, class_id returned: %4x", handle);
    return handle;
}

// Clears what an earlier declaration left, so it must run before the members are declared. An
// enumeration needs only its own work area reset; a class loses its field symbols and the
// collected prototypes.
void ob_type_init_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, bool rebuild) {
    if (rebuild) {
        ob_reset_enum_work(ctx);
        return;
    }
    if (LookSymTable* fields = ob_get_field_symtab(ctx, group, handle))
        ob_looksym_reset(ctx, fields);
    ob_reset_proto_work(ctx);
}

void ob_type_decl_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    // Prototypes are processed where the class is defined, so a reference is followed first. When
    // it leads nowhere, nothing is done.
    if (ob_class_indirect(ctx, &group, &handle) == 1)
        ob_type_process_protos(ctx, group, handle);
}

// --- At run time -------------------------------------------------------------------------------------------

void ob_type_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    // Following the handle first means that deleting through a reference ends the type in the
    // group that defines it.
    if (!group || ob_class_indirect(ctx, &group, &handle) != 1)
        return;
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    if (!entry)
        return;
    // The slot number is known only from the entry, so the descriptor must be ended before the
    // name is deleted below.
    if (is_type(*entry))
        ob_del_type_descript(ctx, group, static_cast<uint16_t>(entry->node.value));
    ob_looksym_delete(ctx, &group->types->classes, ob_handle_index(handle));
}
