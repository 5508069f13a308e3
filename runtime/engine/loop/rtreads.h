// Whether a script leaves a variable's array or structure as it is. A call can lend it such an argument,
// where the code would have copied it. The instruction at `filled_at`, if there is one, doesn't count.
#pragma once

#include "engine/loop/rtprogram.h"

bool rt_only_reads(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable,
                   std::optional<uint32_t> filled_at = std::nullopt);

// Whether the script has the variable as a target, or passes it by reference.
bool rt_stores_into(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable);

// What stays as it is while the script runs, of all that others than the script can reach. It calls no other
// script, and changes no element of any array, or nothing at all but its own variables and what it gets by
// reference.
enum class RT_LEFT_ALONE : uint8_t { Nothing, Arrays, Everything };
RT_LEFT_ALONE rt_left_alone(COB_THIS* ctx, const OB_PCODE_BLOCK& block, const RT_PROGRAM& program);
bool rt_leaves_arrays_alone(uint16_t opcode); // Calls don't.
// Behind an instruction that does, or the call of a built-in function that only computes; 0 for any other.
uint32_t rt_behind_harmless(COB_THIS* ctx, const OB_PCODE_BLOCK& block, uint32_t pc);
