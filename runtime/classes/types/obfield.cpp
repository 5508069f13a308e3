// The fields that a class declares itself.
#include "classes/types/obfield.h"

#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "kx_log.h"
#include "numbers/classes.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr uint16_t NESTED_CLASS_FLAGS = 0x0D3E;
constexpr uint16_t CONSTANT_VALUE = OB_DEFINED | OB_SHARED_KIND | OB_KIND_CONSTANT << 10;

std::span<OB_LOOKUP_ENTRY> entries_of(const LookSymTable* fields) {
    return {fields->lookup->entries, fields->lookup->used};
}

// Names of deleted fields are found too in a group read from a library.
uint32_t find(COB_THIS* ctx, LookSymTable* fields, const char16_t* name) {
    uint32_t id = ob_looksym_reference(ctx, fields, name);
    while (id != OB_NO_ID && !ob_looksym_entry(fields, id))
        id = ob_looksym_next_reference(ctx, fields, id);
    return id;
}

LookSymTable* fields_of(const OB_CLASS_REF& type) {
    OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    return descriptor && descriptor->class_decl ? &descriptor->fields : nullptr;
}

OB_LOOKUP_ENTRY* field_at(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field) {
    const LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
    return fields ? ob_looksym_entry(fields, field) : nullptr;
}

uint32_t count_places(std::span<const OB_LOOKUP_ENTRY> fields) {
    return static_cast<uint32_t>(std::ranges::count_if(fields, [](const OB_LOOKUP_ENTRY& field) {
        return field.is_defined() && !(field.declaration & OB_FIELD_NO_PLACE);
    }));
}

// Counted anew each time, since an ancestor's fields change while it is edited.
uint32_t count_inherited_places(COB_THIS* ctx, const OB_CLASS_REF& type) {
    uint32_t count = 0;
    AncestorWalk walk(ctx, type);
    while (walk.up()) {
        if (const LookSymTable* fields = fields_of(walk.at()))
            count += count_places(entries_of(fields));
    }
    return count;
}

// --- Declarations ------------------------------------------------------------------------------------------

enum class Inherited { None, Fits, Conflict };

bool fits(COB_THIS* ctx, OB_GROUP* group, const OB_FIELD_DECLARATION& field, OB_GROUP* ancestor,
          const OBDATA& inherited) {
    const uint16_t differing = field.flags ^ inherited.flags;
    return !(differing & field.flags & OB_SHARED_KIND) && !(differing & OB_IS_ARRAY) &&
           ot_class_ref_eq(ctx, group, field.type, ancestor, inherited.type);
}

// Whether an ancestor has a field of that name, and the declaration may repeat it.
Inherited check_ancestors(COB_THIS* ctx, const OB_CLASS_REF& type, const OB_FIELD_DECLARATION& field) {
    AncestorWalk walk(ctx, type);
    while (walk.up()) {
        LookSymTable* fields = fields_of(walk.at());
        const uint32_t id = fields ? find(ctx, fields, field.name) : OB_NO_ID;
        if (id != OB_NO_ID)
            return fits(ctx, type.group, field, walk.at().group, fields->lookup->entries[id].node)
                       ? Inherited::Fits
                       : Inherited::Conflict;
    }
    return walk.is_broken() && ctx->mode != OB_MODE_MINIMUM ? Inherited::Conflict : Inherited::None;
}

bool has_ancestor(const OB_CLASS_REF& type) {
    return ob_declared_descriptor(type.group, type.handle)->class_decl->ancestor != OB_NO_CLASS;
}

} // namespace

uint32_t ob_type_field_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                            const OB_FIELD_DECLARATION* declaration, uint32_t* has_value, uint32_t* status) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_field_decl");
    *has_value = 0;
    *status = 0;
    const OB_CLASS_REF type = ob_resolve_class(ctx, group, handle);
    LookSymTable* fields = fields_of(type);
    if (!fields)
        return OB_NO_ID;
    const uint32_t known = find(ctx, fields, declaration->name);
    if (known != OB_NO_ID) {
        *has_value = (fields->lookup->entries[known].node.flags & OB_SHARED_KIND) != 0;
        return OB_NO_ID;
    }

    uint16_t bits = declaration->declaration;
    if (has_ancestor(type)) {
        if (ob_is_class_type(declaration->type) &&
            !ob_resolve_class(ctx, type.group, declaration->type).group)
            return OB_NO_ID;
        const Inherited inherited = check_ancestors(ctx, type, *declaration);
        if (inherited == Inherited::Conflict)
            return OB_NO_ID;
        if (inherited == Inherited::Fits) {
            bits |= OB_FIELD_REDECLARED;
            *status = (declaration->flags & OB_SHARED_KIND) != 0;
        }
    }

    // The access level is the field's own, not its elements'.
    const uint16_t flags = declaration->flags & ~OB_FIELD_ACCESS;
    uint32_t error;
    const uint32_t id = flags & OB_IS_ARRAY ? ob_array_declare(ctx, fields, declaration->name, flags, bits,
                                                               declaration->type, declaration->array, &error)
                                            : ob_var_declare(ctx, fields, declaration->name, flags, bits,
                                                             declaration->type, &error);
    if (id != OB_NO_ID)
        fields->lookup->entries[id].node.flags |= declaration->flags & OB_FIELD_ACCESS;
    return id;
}

uint32_t ob_type_field_add(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                           uint16_t type) {
    const OB_FIELD_DECLARATION declaration = {name, NESTED_CLASS_FLAGS, 0, type};
    uint32_t has_value;
    uint32_t status;
    return ob_type_field_decl(ctx, group, handle, &declaration, &has_value, &status);
}

void ob_type_field_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name) {
    if (LookSymTable* fields = ob_get_field_symtab(ctx, group, handle))
        ob_looksym_delete(ctx, fields, find(ctx, fields, name));
}

uint32_t ob_type_field_rename(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                              const char16_t* new_name) {
    LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
    return fields && ob_looksym_rename(ctx, fields, name, new_name) == OB_SYMBOL_OK;
}

bool ob_refit_fields(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    for (OB_LOOKUP_ENTRY& field : entries_of(&type->fields)) {
        if (!field.is_defined())
            continue;
        // One that repeats another has its value from elsewhere than a declaration of its own.
        const bool repeats = field.declaration & OB_FIELD_REDECLARED;
        const auto flags = static_cast<uint16_t>(field.node.flags & ~(repeats ? OB_SHARED_KIND : 0));
        const Inherited inherited =
            check_ancestors(ctx, {group, type->decl->handle},
                            {ob_looksym_name(&type->fields, &field), flags, 0, field.node.type});
        if (inherited == Inherited::Conflict)
            return false;
        field.declaration = static_cast<uint16_t>((field.declaration & ~OB_FIELD_REDECLARED) |
                                                  (inherited == Inherited::Fits ? OB_FIELD_REDECLARED : 0));
    }
    return true;
}

// --- Questions ---------------------------------------------------------------------------------------------

LookSymTable* ob_get_field_symtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    return fields_of(ob_resolve_class(ctx, group, handle));
}

std::span<const OB_BOUNDS> ob_field_bounds(const LookSymTable* fields, const OB_LOOKUP_ENTRY& field) {
    if (!field.node.is_array() || field.extra == OB_NO_CONST)
        return {};
    const auto* array = reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(fields->pool, field.extra));
    return {array->bounds(), array->is_bounded() ? array->dimensions() : 0};
}

uint32_t ob_type_field_search(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                              uint16_t* type, uint32_t* index) {
    const OB_CLASS_REF owner = ob_resolve_class(ctx, group, handle);
    LookSymTable* fields = fields_of(owner);
    const uint32_t id = fields ? find(ctx, fields, name) : OB_NO_ID;
    if (id == OB_NO_ID || fields->lookup->entries[id].declaration & OB_FIELD_REDECLARED)
        return OB_NO_ID;
    *type = fields->lookup->entries[id].node.type;
    *index = count_inherited_places(ctx, owner) + count_places(entries_of(fields).first(id));
    return id;
}

// --- Initial values ----------------------------------------------------------------------------------------

void ob_set_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                             uint32_t constant) {
    constexpr uint16_t OF_THE_FIELD = OB_FIELD_ACCESS | OB_IS_ARRAY | OB_SUBKIND;
    if (OB_LOOKUP_ENTRY* entry = field_at(ctx, group, handle, field)) {
        entry->node.value = constant;
        entry->node.flags = (entry->node.flags & OF_THE_FIELD) | CONSTANT_VALUE;
    }
}

OBDATA* ob_get_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field) {
    OB_LOOKUP_ENTRY* entry = field_at(ctx, group, handle, field);
    return entry ? &entry->node : nullptr;
}

uint32_t ob_convert_fields_to_const(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, group, handle);
    LookSymTable* fields = fields_of(type);
    if (!fields)
        return 0;
    std::vector<uint16_t> access;
    for (OB_LOOKUP_ENTRY& field : entries_of(fields)) {
        access.push_back(field.node.flags & OB_FIELD_ACCESS);
        field.node.flags &= ~OB_FIELD_ACCESS;
    }
    OB_ROUTINE_ENTRY* const routine = std::exchange(ctx->curr_routine, nullptr); // whose pool isn't meant
    const uint32_t result = ob_convert_var_table_to_const(ctx, type.group, fields);
    ctx->curr_routine = routine;
    for (uint32_t id = 0; id < access.size(); ++id)
        fields->lookup->entries[id].node.flags |= access[id];
    return result;
}

// --- Fields reached through functions ----------------------------------------------------------------------

void ob_field_decl_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                                 const OB_INDIRECT_FUNCTION* records, uint32_t count) {
    const LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
    OB_LOOKUP_ENTRY* entry = fields ? ob_looksym_entry(fields, field) : nullptr;
    if (!entry)
        return;
    ot_free_val_ptr(ctx, &entry->node);
    entry->node.flags = ob_with_storage(entry->node.flags, OB_KIND_TABLE); // nobody takes it for an address
    entry->node.value = ob_add_const_data(ctx, fields->pool, records, OB_CONST_INDIRECT_FUNCTIONS, count,
                                          count * uint32_t{sizeof *records});
}

const OB_INDIRECT_FUNCTION* ob_field_get_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                       uint32_t field, uint32_t* count) {
    const LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
    const OB_LOOKUP_ENTRY* entry = fields ? ob_looksym_entry(fields, field) : nullptr;
    std::span<const OB_INDIRECT_FUNCTION> functions;
    if (entry)
        functions = ob_indirect_functions(fields, *entry);
    *count = static_cast<uint32_t>(functions.size());
    return functions.data();
}

std::span<const OB_INDIRECT_FUNCTION> ob_indirect_functions(const LookSymTable* fields,
                                                            const OB_LOOKUP_ENTRY& field) {
    const OB_CONPOOL* pool = fields->pool;
    const std::span mapping(pool->mapping, pool->mapping_used / sizeof(OB_CONST_MAPPING));
    const auto reference = static_cast<uint32_t>(field.node.value) & ~OB_GROUP_CONST;
    const auto at = std::ranges::lower_bound(mapping, reference, {}, &OB_CONST_MAPPING::offset);
    if (!(field.declaration & OB_FIELD_INDIRECT) || at == mapping.end() || at->offset != reference ||
        at->kind != OB_CONST_INDIRECT_FUNCTIONS)
        return {};
    const uint8_t* records = ob_checked_const(pool, reference, at->count * sizeof(OB_INDIRECT_FUNCTION));
    return {reinterpret_cast<const OB_INDIRECT_FUNCTION*>(records), records ? at->count : 0u};
}
