// Values as text for people.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// Writes what String makes of the value without a format, or "null", cut to fit: the capacity counts the
// terminator. 0, with the text empty, for a type that has none.
KX_API uint32_t FN_FormatData(COB_THIS* ctx, const OBDATA* value, char16_t* out, uint32_t capacity);
