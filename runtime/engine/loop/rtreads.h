// Whether a script leaves a variable's array or structure as it is. A call can lend it such an argument,
// where the code would have copied it.
#pragma once

#include "engine/loop/rtprogram.h"

bool rt_only_reads(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable);
