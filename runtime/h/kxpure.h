// Some built-in functions only compute: given values that are neither objects nor arrays, they change
// nothing, run no script, and don't ask who has called them. Calling one twice does no harm. All are written
// with engine/calls/fncall.h, and so free no argument.
#pragma once

#include "h/kxbuiltins.h"
#include "kx_context.h"

bool kx_is_pure_builtin(KX_BUILTIN_FUNCTION function);

// Some of them, and some that change a variable, have a short road besides. It takes its arguments from slots
// and leaves the result in one, a wide number or a moment in its room; false, with no change, when the
// ordinary road has to be taken. The result may go into the first argument's slot, and may take over the text
// that this slot owns.
using KX_SHORT_FUNCTION = bool (*)(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count,
                                   OB_VALUE_SLOT* result);
// Null for the others. Where the result is used at once, nothing runs before it has been read, so that it may
// borrow a text.
KX_SHORT_FUNCTION kx_short_builtin(KX_BUILTIN_FUNCTION function, bool is_used_at_once);
