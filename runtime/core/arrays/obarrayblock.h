// The blocks in which an unbounded array keeps its elements. Each is twice as large as the one before, so
// that a long array is all but one piece of memory, and still no element ever moves.
#pragma once

#include "kx_tables.h"

constexpr uint32_t OB_FIRST_BLOCK_BITS = 3; // scripts mostly have short arrays

constexpr uint32_t ob_block_size(uint32_t block) {
    return 1u << (block + OB_FIRST_BLOCK_BITS);
}
// The index of its first element.
constexpr uint32_t ob_block_start(uint32_t block) {
    return ob_block_size(block) - ob_block_size(0);
}

// An element that has its room, counted from 0.
inline uint8_t* ob_dynarray_element(const OB_DYNARRAY* array, uint32_t index, size_t element_size) {
    const uint32_t number = index + ob_block_size(0);
    const size_t top_bit = 31 ^ static_cast<uint32_t>(__builtin_clz(number));
    return array->blocks[top_bit - OB_FIRST_BLOCK_BITS] + (number ^ 1u << top_bit) * element_size;
}
inline uint8_t* ob_dynarray_element(const OB_DYNARRAY* array, uint32_t index) {
    return ob_dynarray_element(array, index, array->elementSize);
}
inline OBDATA* ob_unbounded_cell(const OB_NARRAY* array, uint32_t index) {
    return reinterpret_cast<OBDATA*>(ob_dynarray_element(array->dynamic, index, sizeof(OBDATA)));
}
