// What is done to a group right after it was read, and the binding of groups compiled to machine code.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// 1, or the failure; then the loader discards the group.
uint32_t ob_prepare_loaded_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* entry,
                                 const char16_t* library, bool skip);
uint32_t ob_resolve_inherited_classes(COB_THIS* ctx, OB_GROUP* group);
uint32_t ob_validate_group_classes(COB_THIS* ctx, OB_GROUP* group, bool flag);
uint32_t ob_build_group_vtables(COB_THIS* ctx, OB_GROUP* group, bool flag);
void ob_bind_group_runtime_classes(COB_THIS* ctx, OB_GROUP* group, const char16_t* library);
KX_API uint32_t ob_group_get_next_index(uint32_t unused);
