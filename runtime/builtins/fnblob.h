// Text out of bytes.
#pragma once

#include "builtins/fncall.h"
#include "core/ottext.h"

// Without its byte-order mark, and up to the first zero; empty for an encoding that isn't one.
std::u16string fn_decode_blob(FnBytes bytes, OT_ENCODING encoding);
