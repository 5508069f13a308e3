// The fields of classes, their numbers in an instance, and the images from which new instances are made.
//
// A field table's cells are declarations: their two upper flag bits tell the access level, where the cells of
// values have marks of their own. `declaration` has the bits below; a field with any of the first three takes
// no place in an instance.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <span>
#include <vector>

constexpr uint16_t OB_FIELD_INDIRECT = 0x0002; // reached through functions
constexpr uint16_t OB_FIELD_CONSTANT = 0x0004;
constexpr uint16_t OB_FIELD_REDECLARED = 0x0008; // gives an inherited field another initial value
constexpr uint16_t OB_FIELD_NO_PLACE = 0x000E;
constexpr uint16_t OB_FIELD_ACCESS = 0xC000; // in the flags of the cell
constexpr uint32_t ob_field_access(uint16_t flags) {
    return flags >> 14;
}
constexpr uint32_t ob_field_read_access(uint16_t declaration) {
    return declaration >> 4 & 3;
}
constexpr uint32_t ob_field_write_access(uint16_t declaration) {
    return declaration >> 6 & 3;
}

struct OB_FIELD_DECLARATION {
    const char16_t* name;
    uint16_t flags;       // of the value
    uint16_t declaration; // bits above
    uint16_t type;
    const OB_ARRAYDEF* array = nullptr;
};
// The field's id, or OB_NO_ID; `has_value` tells then whether the field that stands in the way has an initial
// value.
KX_API uint32_t ob_type_field_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                   const OB_FIELD_DECLARATION* declaration, uint32_t* has_value,
                                   uint32_t* status);
uint32_t ob_type_field_add(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                           uint16_t type);
void ob_type_field_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name);
uint32_t ob_type_field_rename(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                              const char16_t* new_name);
// For a group whose ancestors are others than when it was compiled: whether each field repeats an inherited
// one. False when one doesn't go with that.
bool ob_refit_fields(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type);
uint32_t ob_type_field_search(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                              uint16_t* type, uint32_t* index);

struct OB_FIELD_REFERENCE {
    OB_GROUP* type_group; // where `type` is read: as in OB_FIELD_INFO
    uint16_t type;
    bool array;
    std::span<const OB_BOUNDS> bounds;
    uint16_t declaration;
    OBDATA* value; // the initial one, in the field table
    uint32_t id;
    uint32_t access_context;
    uint32_t depth;
    uint32_t status; // 0 found or not there, 2 a class isn't resolved, 3 not accessible
};
// The field's number in an instance, or OB_NO_ID. The pair becomes the class that declares it.
KX_API uint32_t ob_type_field_ref(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                  OB_GROUP* calling_group, uint16_t calling_class, OB_FIELD_REFERENCE* out);

enum OB_FIELD_INFO_FLAG : uint32_t {
    OB_FIELD_IS_CONSTANT = 0x01,
    OB_FIELD_HAS_FUNCTIONS = 0x02,
    OB_FIELD_CAN_SET = 0x04, // indirect ones: through their function; others: unless constant
    OB_FIELD_CAN_GET = 0x08,
    OB_FIELD_INHERITED = 0x10,
    OB_FIELD_OF_SYSTEM_TYPE = 0x20,
};
struct OB_FIELD_INFO {
    const char16_t* name;
    OBDATA value; // the initial one, borrowed
    uint16_t group;
    uint16_t type_group; // where the value's type is read: the group asked, or the field's if that one alone
                         // knows the type
    uint16_t handle;     // of the class that declares the field or last gave it a value, as its group has it
    const OB_ARRAYDEF* array;
    uint32_t access;
    uint32_t read_access;
    uint32_t write_access;
    uint32_t flags;
    const char16_t* functions[5]; // set first, get second
};
// Ancestors' fields first; a question adds nothing to the group asked. The caller frees the array.
KX_API OB_FIELD_INFO* ob_get_type_field_info(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count,
                                             uint32_t* status, bool instance_only);
// The same with values as they are declared: a constant is a reference into the pool of the record's `group`.
// There are none when a class on the way up isn't there.
std::vector<OB_FIELD_INFO> ob_collect_fields(COB_THIS* ctx, const OB_CLASS_REF& type, bool instance_only);
// For those who are told a handle of that group alone, which is the one asked: a type that it doesn't know is
// the root class to them.
uint16_t ob_field_type_within(const OB_GROUP* group, const OB_FIELD_INFO& field);
// For a group that is being built: the fields that instances have, after the group got handles for all their
// types. `status` receives 0 or the failure.
std::vector<OB_FIELD_INFO> ob_declare_image_fields(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t* status);

void ob_set_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                             uint32_t constant);
OBDATA* ob_get_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field);
uint32_t ob_convert_fields_to_const(COB_THIS* ctx, OB_GROUP* group, uint16_t handle); // 1, or 0
KX_API void ob_field_decl_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                                        const OB_INDIRECT_FUNCTION* records, uint32_t count);
// Null with a count of 0 for a field that has none. Names are references into the field table's pool, to be
// read with ob_checked_text.
KX_API const OB_INDIRECT_FUNCTION* ob_field_get_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                              uint32_t field, uint32_t* count);
std::span<const OB_INDIRECT_FUNCTION> ob_indirect_functions(const LookSymTable* fields,
                                                            const OB_LOOKUP_ENTRY& field);
LookSymTable* ob_get_field_symtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
// Of an array with bounds; else none.
std::span<const OB_BOUNDS> ob_field_bounds(const LookSymTable* fields, const OB_LOOKUP_ENTRY& field);

// An image holds no data of its own: what doesn't fit the cells is a constant in the group's pool, and array
// cells always are. It is built aside and replaces the old one when it is complete; the result is 0, or the
// failure. Instances that live keep the fields that they have.
KX_API uint32_t ob_build_instance_image(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
void ob_del_instance_image(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor);

// Outer class names on the way from the class asked for to an ancestor, newest first.
struct OB_OUTER_NAME {
    const char16_t* name;
    const OB_OUTER_NAME* next;
};
// A field's type, declared in `group`, as the target group sees it, which is being built: a type that it
// doesn't know is declared there. OB_NO_CLASS with a status of 2 when that can't be.
uint16_t ob_promote_class(COB_THIS* ctx, OB_GROUP* group, uint16_t type, OB_GROUP* target,
                          const OB_OUTER_NAME* outer, uint32_t* status);
