// Class references: from a handle and the group that goes with it to the group and handle that really define
// the class; and classes found by name as a group sees them.
//
// Every handle that comes from a value, a declaration or a table is resolved here before its index is used.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// 1: the pair now names the defining group and class. Otherwise the class isn't there, and the handle becomes
// OB_NO_CLASS; a result other than 0 is what the check of an external reference answered, with the pair as it
// was.
KX_API uint32_t ob_class_indirect(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle);

// Of the references that the engine makes for a group, which only names the class.
constexpr uint32_t OB_REFERENCE_ACCESS = 2;

// The handle under which the group knows a class of that name, making a reference to a global class of
// another group when there is one; OB_NO_CLASS when nothing is found. `status` receives 0 found here, 2 not
// found, else what ob_add_external_class_ref gave.
KX_API uint16_t ob_get_local_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t access,
                                   uint32_t* status);
KX_API uint16_t ob_add_external_class_ref(COB_THIS* ctx, const char16_t* name, OB_GROUP* group,
                                          uint32_t defining_group, uint16_t handle, uint32_t access,
                                          uint32_t* status);
KX_API uint16_t ob_get_primary_class(COB_THIS* ctx, OB_GROUP** group, uint16_t handle); // the outermost one
char16_t* ob_build_qual_sec_class_name(COB_THIS* ctx, const char16_t* outer, const char16_t* inner);
KX_API uint16_t ob_decl_indirect_sec_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* outer,
                                           const char16_t* inner, uint32_t* status);
KX_API uint16_t ob_declare_class_ref_in_group(COB_THIS* ctx, uint32_t group, uint16_t handle,
                                              OB_GROUP* target, uint32_t* status);

// Where the caller stands to the class that has the member.
enum OB_RELATION : uint32_t {
    OB_UNRESTRICTED = 0,
    OB_SAME_CLASS = 1,
    OB_DESCENDANT = 2,
    OB_OUTSIDE = 3,
};
KX_API uint32_t ob_is_class_member_accessable(COB_THIS* ctx, uint32_t level, uint32_t relation, bool a,
                                              bool b);

KX_API OB_RUNTIME_CLASS* ob_get_system_func_class(COB_THIS* ctx);

struct OB_VALUE_CLASS {
    uint16_t group; // OB_NO_GROUP for plain types
    uint16_t type;
    bool array;
};
// Of the value that the node holds or, by reference, leads to. `group` is where the node's own type is read,
// for class types that no instance, array or packet tells more about.
OB_VALUE_CLASS ob_get_value_class_info(COB_THIS* ctx, const OBDATA* node, uint16_t group = OB_NO_GROUP);
