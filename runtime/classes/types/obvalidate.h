// Whether the classes of a group still fit their ancestors, which may have been compiled again or be gone.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

enum OB_MISFIT : uint32_t { OB_ANCESTOR_MISSING = 8, OB_ANCESTOR_CHANGED = 9 };
struct OB_VALIDATION {
    OB_MISFIT kind;
    const char16_t* group;
    const char16_t* ancestor_group;
    const char16_t* name; // of the class under test
};
// The caller frees the array; null with a count of 0 when all is well.
OB_VALIDATION* ob_collect_modified_ancestors(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                             uint32_t* count);
