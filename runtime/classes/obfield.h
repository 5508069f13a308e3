// The fields of classes, their numbers in an instance, and the images from which new instances are made.
//
// In the entries of a field table `declaration` has these bits. A field with any of the first three takes no
// place in an instance.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

constexpr uint16_t OB_FIELD_INDIRECT = 0x0002; // reached through functions
constexpr uint16_t OB_FIELD_CONSTANT = 0x0004;
constexpr uint16_t OB_FIELD_REDECLARED = 0x0008; // gives an inherited field another initial value
constexpr uint16_t OB_FIELD_NO_PLACE = 0x000E;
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
uint32_t ob_type_field_search(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                              uint16_t* type, uint32_t* index);

struct OB_FIELD_REFERENCE {
    uint16_t type;
    bool array;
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

struct OB_FIELD_INFO {
    const char16_t* name;
    OBDATA value; // the initial one, borrowed
    uint16_t group;
    uint16_t asked_group;
    uint16_t handle; // of the declaring class
    const OB_ARRAYDEF* array;
    uint32_t access;
    uint32_t read_access;
    uint32_t write_access;
    uint32_t flags;
    const char16_t* functions[5]; // set first, get second
};
// Ancestors' fields first. The caller frees the array.
KX_API OB_FIELD_INFO* ob_get_type_field_info(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count,
                                             uint32_t* status, bool instance_only);

void ob_set_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                             uint32_t constant);
OBDATA* ob_get_field_init_value(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field);
void ob_type_field_clear_instvars(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
void ob_convert_fields_to_const(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
void ob_field_decl_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t field,
                                 const OB_INDIRECT_FUNCTION* records, uint32_t count);
const OB_INDIRECT_FUNCTION* ob_field_get_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                       uint32_t field, uint16_t* type);
uint32_t ob_field_requires_update_notification(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                               uint32_t field);
LookSymTable* ob_get_field_symtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);

// Builds the class's image anew and installs it only when it is complete; 0, or the failure with the old one
// in place.
uint32_t ob_build_instance_image(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
void ob_del_instance_image(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor);

// Outer class names on the way from the class asked for to an ancestor, newest first.
struct OB_OUTER_NAME {
    const char16_t* name;
    const OB_OUTER_NAME* next;
};
uint16_t ob_promote_class(COB_THIS* ctx, OB_GROUP* group, uint16_t type, OB_GROUP* target,
                          const OB_OUTER_NAME* outer, uint32_t* status);
