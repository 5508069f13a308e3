// Text out of bytes.
#pragma once

#include "core/values/ottext.h"
#include "engine/calls/fncall.h"

// Without its byte-order mark, and up to the first zero; empty for an encoding that isn't one.
std::u16string fn_decode_blob(FnBytes bytes, OT_ENCODING encoding);
