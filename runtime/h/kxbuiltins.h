// The built-in functions: every C function that slots.tsv names as the engine's, declared and found by name.
//
// Each reads its arguments and stores its result through engine/calls/rtargs.h, and gives 1, or 0 after a
// run-time error.
#pragma once

#include "kx_export.h"

#include <cstdint>
#include <string_view>

struct COB_THIS;

#define KX_BUILTIN(name) KX_API uint32_t name(COB_THIS* ctx, uint32_t argument_count);
#include "typedef/kxbuiltins.inc"
#undef KX_BUILTIN

using KX_BUILTIN_FUNCTION = uint32_t (*)(COB_THIS* ctx, uint32_t argument_count);
KX_BUILTIN_FUNCTION kx_find_builtin(std::string_view name); // null for a name that the table lacks
