// Definition objects, by which scripts and tools look at classes.
#pragma once

#include "kx_context.h"

// The classes' data is about to change: lets go of the session's definitions of one class of the group, or
// with OB_NO_CLASS of all.
void ob_drop_reflection(COB_THIS* ctx, uint16_t group, uint16_t handle);
