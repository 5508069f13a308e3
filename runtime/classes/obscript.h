// The scripts of a class's routines, as the development environment stores and deletes them.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The slot, when the class itself defines it, becomes the ancestor's again. The prototype stays.
KX_API void ob_delete_routine(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
