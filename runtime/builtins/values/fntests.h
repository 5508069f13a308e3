#pragma once

#include "kx_context.h"
#include "kx_export.h"

// A built-in function that the engine exports, though no script name leads to it. It gives 0.
KX_API uint32_t fnSizeOf(COB_THIS* ctx, uint32_t count);
