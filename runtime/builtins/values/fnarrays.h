// Arrays that built-in functions make.
#pragma once

#include "engine/calls/fncall.h"

FnNewArray<OB_STRING> fn_new_texts(COB_THIS* ctx, std::span<const std::u16string> texts); // an unbounded one
