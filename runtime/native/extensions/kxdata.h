// Where native code finds script data: groups and classes, fields, variables and the items of arrays.
//
// Null, and an index that names nothing, give null, KX_NO_INDEX or a place without a cell.
#pragma once

#include "native/extensions/kxstate.h"

// --- Groups and classes ------------------------------------------------------------------------------------

OB_GROUP* kx_find_group(COB_THIS* ctx, const char16_t* name, uint32_t kind);
OB_RUNTIME_CLASS* kx_find_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name);
int32_t kx_enum_value(COB_THIS* ctx, const char16_t* enumeration, const char16_t* item);
const char16_t* kx_enum_name(COB_THIS* ctx, const char16_t* enumeration, int32_t value);

// --- Fields ------------------------------------------------------------------------------------------------

struct KXFieldInfo {
    const char16_t* name;
    uint16_t type; // A class that the asking class's group doesn't know is told as the root class.
    bool is_array;
    const char16_t* getter; // Only an indirect field can have one.
};
uint16_t kx_find_field(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name);
std::optional<KXFieldInfo> kx_describe_field(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field);
uint16_t kx_field_type(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field);
bool kx_is_field_array(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field);

KXPlace kx_field(OB_OBJECT* instance, uint16_t field);
// Reading runs the function of an indirect field, whose result then lies in the current frame.
KXPlace kx_read_field(KX_EXTENSION_STATE& state, OB_OBJECT* instance, uint16_t field);

// --- Variables ---------------------------------------------------------------------------------------------

OB_GROUP* kx_application_group(COB_THIS* ctx);
uint16_t kx_find_variable(COB_THIS* ctx, OB_GROUP* group, const char16_t* name);
KXPlace kx_variable(COB_THIS* ctx, OB_GROUP* group, uint16_t variable);

// --- Arrays ------------------------------------------------------------------------------------------------

// Without bounds the array is unbounded. It is null when the type or the bounds make no array.
OB_NARRAY* kx_create_array(COB_THIS* ctx, OB_CLASS_KEY element, std::span<const OB_BOUNDS> bounds);
// The caller frees the description.
KXArrayDescription* kx_describe_array(KX_EXTENSION_STATE& state, const OB_NARRAY* array);

KXPlace kx_item(OB_NARRAY* array, const int32_t* subscripts);
// An unbounded array grows to the item. Outside the bounds nothing is stored, which counts as done.
kxResult kx_store_item(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts, const OBDATA& value);
void kx_nullify_item(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts); // It grows likewise.
