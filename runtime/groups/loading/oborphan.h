// The items of an inherited menu whose ancestors were deleted from the menu that it inherits from. Entries
// other than menus are left alone. The group isn't loaded afterwards.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

enum OB_ORPHANS : uint32_t { OB_NO_ORPHANS = 0, OB_ORPHANS_HERE = 1, OB_ORPHANS_IN_ANCESTOR_TOO = 2 };

KX_API OB_ORPHANS ob_find_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                       bool recurse);
// Deletes them with the classes nested in them, and saves the group.
KX_API void ob_nuke_orphan_class(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
