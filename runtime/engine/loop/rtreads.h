// Whether a script leaves a variable's array or structure as it is. A call can lend it such an argument,
// where the code would have copied it. The instruction at `filled_at`, if there is one, doesn't count.
#pragma once

#include "engine/loop/rtprogram.h"

bool rt_only_reads(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable,
                   std::optional<uint32_t> filled_at = std::nullopt);

// Whether the script has the variable as a target, or passes it by reference.
bool rt_stores_into(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable);

// Whether an array that others than the script can reach stays as it is, too, while the script runs: it
// changes no element of any array, and calls no other script.
bool rt_leaves_arrays_alone(COB_THIS* ctx, const OB_PCODE_BLOCK& block, const RT_PROGRAM& program);
bool rt_leaves_arrays_alone(uint16_t opcode); // Calls don't.
// And whether such a script leaves structures alone, too: it changes no fields, or only the running
// instance's where that isn't a structure itself.
bool rt_leaves_structures_alone(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, bool in_structure);
// Behind an instruction that does, or the call of a built-in function that only computes; 0 for any other.
uint32_t rt_behind_harmless(COB_THIS* ctx, const OB_PCODE_BLOCK& block, uint32_t pc);
