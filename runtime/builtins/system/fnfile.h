// The numbered files of a session, as hosts see them.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API int32_t FN_FileGetHandle(COB_THIS* ctx, int32_t number); // the system's descriptor, or -1
KX_API void FN_FileCloseAll(COB_THIS* ctx);
