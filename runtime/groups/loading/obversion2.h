// Objects from before the second version of the language, whose functions had no "forward prototypes".
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// 1 when the entry's header can be read and is neither older than the current format (OB_ERROR_VERSION) nor
// of a partial group (OB_ERROR_PARTIAL). `usable` is 0 when it can't be read, and for a newer format, which
// also leaves OB_ERROR_VERSION in last_error.
KX_API uint32_t ob_is_vers2_obj(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                uint32_t* usable);
// Rewrites the source of an old function; 1 also when there is nothing to do.
KX_API uint32_t ob_convert_to_ver2_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
