// Classes generated to stand for others: they have the same public face, and an instance elsewhere behind it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// Writes the source of the class `name` into the library and compiles it; 0 or KX_FAIL. `comment` and
// `proxy_name` may be null.
KX_API int32_t ob_create_interface_class(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                         const char16_t* library, const char16_t* comment,
                                         const char16_t* proxy_name);
