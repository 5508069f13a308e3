// Whether a script leaves a variable's array or structure as it is. A call can lend it such an argument,
// where the code would have copied it. The instruction at `filled_at`, if there is one, doesn't count.
#pragma once

#include "engine/loop/rtprogram.h"

bool rt_only_reads(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable,
                   std::optional<uint32_t> filled_at = std::nullopt);
