// The blocks in which an unbounded array of script values keeps its elements.
#pragma once

#include "kx_tables.h"

constexpr uint32_t OB_ARRAY_BLOCK = 10; // elements; scripts mostly have short arrays

// An element that exists, found without a division.
inline OBDATA* ob_unbounded_cell(const OB_NARRAY* array, uint32_t index) {
    return reinterpret_cast<OBDATA*>(array->dynamic->blocks[index / OB_ARRAY_BLOCK]) + index % OB_ARRAY_BLOCK;
}
