// The type table of a group: types declared, found, renamed and deleted, and the descriptors behind their
// handles.
//
// Class names are kept in lower case and found whatever their case. A slot's number never changes; a deleted
// type keeps its slot. Types are only declared by who has the group to himself, but for the references that
// the run adds to loaded groups.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <span>

// --- The table ---------------------------------------------------------------------------------------------

// Null without memory, with nothing left behind.
OB_TYPEDEF_TABLE* ob_init_typedef(COB_THIS* ctx, uint32_t classes, uint32_t enum_values, ShrSubpool subpool);
OB_TYPE_DESCRIPT_TABLE* ob_init_type_descript(COB_THIS* ctx, uint32_t classes, ShrSubpool subpool);
void ob_del_typedef(COB_THIS* ctx, OB_TYPEDEF_TABLE* table);
// A new slot with that declaration and none of a class's parts, for readers; null without memory.
OB_TYPE_DESCRIPT* ob_add_type_slot(COB_THIS* ctx, OB_TYPE_DESCRIPT_TABLE* table, const OB_TYPE_DECL& decl);
uint32_t ob_add_type_descript(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_KIND kind,
                              uint16_t handle); // OB_NO_ID: full
void ob_del_type_descript(COB_THIS* ctx, OB_GROUP* group, uint32_t slot);

// Held while a loaded group gets something new, since other sessions may do the same. It is taken last, and
// never while groups are loaded or scripts run.
std::unique_lock<std::mutex> ob_lock_first_use(COB_THIS* ctx, OB_GROUP* group);

// The group's own entry, descriptor and name for an index, without resolution; null when not defined there.
inline OB_LOOKUP_ENTRY* ob_class_table_entry(const OB_GROUP* group, uint16_t handle) {
    return group && group->types && ob_names_class(handle)
               ? ob_looksym_entry(&group->types->classes, ob_handle_index(handle))
               : nullptr;
}
KX_API OB_TYPE_DESCRIPT* ob_declared_descriptor(const OB_GROUP* group, uint16_t handle);
KX_API const char16_t* ob_declared_name(const OB_GROUP* group, uint16_t handle);
// The descriptor behind a handle, resolved; null when there is none.
KX_API OB_TYPE_DESCRIPT* ob_get_class_entry(COB_THIS* ctx, OB_GROUP** group, uint16_t handle);

// A type of the class kind, with the group that defines it.
struct DeclaredClass {
    OB_GROUP* group;
    OB_TYPE_DESCRIPT* type; // null: there is none

    DeclaredClass(COB_THIS* ctx, OB_GROUP* from, uint16_t handle);
    DeclaredClass(COB_THIS* ctx, OB_CLASS_KEY key);
    std::span<OB_PROTOTYPE> prototypes() const { // none without a class
        return type ? std::span(type->prototypes, type->class_decl->prototypes) : std::span<OB_PROTOTYPE>();
    }
};

// The class's runtime class, made on first use; null when the class isn't there. Threads may ask at once.
KX_API OB_RUNTIME_CLASS* ob_get_runtime_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
OB_RUNTIME_CLASS* ob_new_runtime_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                                       ShrSubpool subpool);
void ob_free_class_reflection(COB_THIS* ctx, OB_GROUP* group);

// --- Declaring ---------------------------------------------------------------------------------------------

struct OB_TYPE_DECLARATION {
    const char16_t* name;
    OB_HANDLE_KIND handle_kind;
    OB_TYPE_KIND kind;
    uint16_t ancestor = OB_NO_CLASS;
    uint16_t enclosing = OB_NO_CLASS;
    bool automatic = false; // an automatic ancestor makes the class automatic too
};
// The handle, or OB_NO_CLASS with status 1 when the name is refused, also because it names a type of another
// kind. Declared again, a class keeps its parts. ob_type_declare also builds the class's virtual table.
KX_API uint16_t ob_type_declare(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                                uint32_t* status);
KX_API uint16_t ob_type_declare_class(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                                      uint32_t* status);
uint16_t ob_inherited_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                   OB_HANDLE_KIND handle_kind, uint16_t real_class, uint16_t real_group,
                                   uint32_t* status);
uint16_t ob_indirect_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t symbol,
                                  uint32_t* status);

// What the compiler does before and after it declares a class's members; `rebuild` is for enumerations.
KX_API void ob_type_init_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, bool rebuild);
KX_API void ob_type_decl_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);

void ob_type_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle); // whatever refers to it

// --- Types of an ancestor ----------------------------------------------------------------------------------

// Makes the types of an ancestor's fields and nested classes visible in the class's group; 0, or the first
// failure.
uint32_t ob_set_inherited_types(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor);
// A class of its own for the nested class `name` of the ancestor named `outer`.
uint16_t ob_declare_actual_inherited_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                           const char16_t* outer, uint16_t enclosing, uint32_t* status);

// --- Names and relations -----------------------------------------------------------------------------------
// Names belong to the group and are null for what isn't there, unless it is said otherwise.

KX_API uint16_t ob_type_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name);
KX_API OB_CLASS_KEY ob_class_reference(COB_THIS* ctx, uint32_t group, const char16_t* name);
const char16_t* ob_without_namespace(const char16_t* name); // what stands after the last ':'
KX_API const char16_t* ob_class_name(COB_THIS* ctx, uint32_t group, uint16_t handle);
KX_API char16_t* ob_get_full_qualified_typename(COB_THIS* ctx, uint32_t group,
                                                uint16_t handle); // the caller's

uint32_t ob_is_class_indirect(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
KX_API uint16_t ob_get_nested_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle); // the enclosing class
KX_API OB_CLASS_KEY ob_get_parent_class(COB_THIS* ctx, uint32_t group, uint16_t handle);

// Walk the types that the group declares: the name, or null at the end. A position of 0 is the beginning.
KX_API const char16_t* ob_get_next_type(COB_THIS* ctx, OB_GROUP* group, uint32_t* position, uint16_t* handle,
                                        OB_TYPE_KIND* kind);
