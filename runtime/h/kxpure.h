// Some built-in functions only compute: given values that are neither objects nor arrays, they change
// nothing, run no script, and don't ask who has called them. Calling one twice does no harm. All are written
// with engine/calls/fncall.h, and so free no argument.
#pragma once

#include "h/kxbuiltins.h"

bool kx_is_pure_builtin(KX_BUILTIN_FUNCTION function);
