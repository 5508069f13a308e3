// Classes generated to stand for others: they have the same public face, and no code of their own.
//
// Their source is written into a library as name.srx and compiled there into name.xxy.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

struct KXIClassDef;

// A proxy class `name`, whose SetConnect has a connection create an instance of the class `proxy_name`
// elsewhere; with null, of the class that the key names. 0 or KX_FAIL. `comment` may be null.
KX_API int32_t ob_create_interface_class(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                         const char16_t* library, const char16_t* comment,
                                         const char16_t* proxy_name);

// Interface classes, named and derived like the classes themselves, in the session of the first definition.
// The library is created with the comment when it isn't there or is to be replaced. A class that fails is
// passed over.
KX_API void ob_create_interface_in_library(KXIClassDef* const* definitions, uint32_t count,
                                           const char16_t* library, const char16_t* comment, bool replace);
