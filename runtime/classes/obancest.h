// Ancestry, and global objects found by name over the library list.
//
// Walks end at a limit, so that cyclic ancestors in stale libraries give "unresolved", not an endless loop.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// 1 when B is A or an ancestor of A; the second form only for a proper ancestor. `status` may be null.
KX_API uint32_t ob_is_an_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b,
                                  uint32_t* status);
uint32_t ob_is_an_ancestor_excl(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b,
                                uint32_t* status);
KX_API uint32_t ob_is_class_descendant(COB_THIS* ctx, OB_CLASS_KEY a, OB_CLASS_KEY b, uint32_t* status);
// 1 the same class or A above B, 2 B above A, negative when both are automatic, 0 unrelated.
int32_t ob_find_type_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b);
int32_t ob_classes_match(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b);
uint16_t ob_find_common_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP** group_b,
                                 uint16_t b);
KX_API uint16_t ob_get_ancestor_system_class(COB_THIS* ctx, OB_GROUP** group, uint16_t handle);
uint16_t ob_walk_sec_class_chain(COB_THIS* ctx, OB_GROUP** group_a, uint16_t a, OB_GROUP* group_b,
                                 uint16_t b);
uint32_t ob_is_ancestor_newer(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
uint16_t ob_find_inherited_type(COB_THIS* ctx, OB_GROUP** group, uint16_t handle, const char16_t* name);
KX_API uint32_t ob_is_inh_from_user_class(COB_THIS* ctx, uint32_t group, uint16_t handle);
KX_API uint32_t ob_is_class_inherited(COB_THIS* ctx, uint32_t group, uint16_t handle);

KX_API OB_CLASS_KEY ob_global_reference(COB_THIS* ctx, const char16_t* name, uint16_t* group);
KX_API OB_CLASS_KEY ob_global_reference_of_class(COB_THIS* ctx, const char16_t* name, uint16_t* group,
                                                 uint16_t system_class);
KX_API OB_CLASS_KEY ob_global_reference_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                               uint16_t* group, uint16_t system_class);

// Global declarations over the library list: the id, or the class, in the declaring group; OB_NO_ID, or
// OB_NO_CLASS in the key, when there is none.
uint32_t ob_global_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group);
OB_CLASS_KEY ob_global_class_search(COB_THIS* ctx, const char16_t* name);
uint32_t ob_global_func_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group, uint16_t* handle);

KX_API uint32_t ob_is_a_system_class(COB_THIS* ctx, const char16_t* name);
KX_API uint32_t ob_grp_srch_in_appl(COB_THIS* ctx,
                                    const char16_t* entry); // the library's number from 1, or 0
KX_API OB_GROUP* ob_get_appl_info(COB_THIS* ctx, uint16_t* handle);
