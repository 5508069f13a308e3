// Enumerations: named sets of 16-bit values. A name that a group doesn't know is looked up in the system type
// group.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The values of one enumeration are declared one by one, then processed together. Without an explicit value
// they are numbered by their position. 0 when the name is refused.
void ob_reset_enum_work(COB_THIS* ctx);
KX_API uint32_t ob_enum_entry_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                                   bool explicit_value, uint16_t value);
KX_API void ob_enum_decl_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
// 1, or 0 when neither the group nor the system type group knows the name.
KX_API uint32_t ob_enum_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, int32_t* value,
                                  uint16_t* handle, uint16_t* defining_group);

struct OB_ENUM_INFO {
    const char16_t* name;
    int32_t value;
};
// The values come in the order of their names. The caller frees the array; it is null for a count of 0.
KX_API OB_ENUM_INFO* ob_get_type_enum_info(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count);
KX_API uint32_t ob_is_type_enum(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
KX_API const char16_t* ob_get_enum_value_name(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                              uint32_t value);

// An ANY is read where nobody knows in which group its value's type is meant. So an enumerated value that is
// put into one names its class itself, in the upper half of its word, unless every group knows the class.
// Readers of the value take its 16 bits only.
constexpr uint32_t OB_ENUM_CLASS_SHIFT = 32;

inline bool ob_is_own_enumeration(const OBDATA& value) { // of a script
    return ob_handle_kind(value.type) == OB_HANDLE_GROUP && value.storage() == OB_KIND_WORD &&
           !value.is_packet();
}

inline void ob_name_enum_class(OBDATA* value, uint16_t group) {
    if (ob_is_own_enumeration(*value) && group != OB_NO_GROUP && !(value->value >> OB_ENUM_CLASS_SHIFT))
        value->value |= uint64_t{ob_class_key(group, value->type)} << OB_ENUM_CLASS_SHIFT;
}

// The class that the value names, or its type as the group means it.
inline OB_CLASS_KEY ob_enum_class(const OBDATA& value, uint16_t group) {
    const auto named = static_cast<OB_CLASS_KEY>(value.value >> OB_ENUM_CLASS_SHIFT);
    return named ? named : ob_class_key(group, value.type);
}
