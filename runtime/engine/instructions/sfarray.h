// The elements of arrays as instructions find them.
#pragma once

#include "kx_context.h"
#include "numbers/errors.h"

// Positions count elements from 0, the first subscript varying fastest.
constexpr uint32_t SF_NO_POSITION = 0xFFFFFFFF; // after a subscript that was refused

inline uint32_t sf_position(const OB_VALUE_SLOT* slot) {
    return slot->node.is_null() ? SF_NO_POSITION : static_cast<uint32_t>(slot->node.value);
}

// Null for a cell that holds none.
inline OB_NARRAY* sf_array(const OBDATA& node) {
    return node.is_array() && node.storage() == OB_KIND_POINTER ? node.array : nullptr;
}

// The error for a position at which an array neither has an element nor could make one.
inline uint32_t sf_no_element_error(const OB_NARRAY* array) {
    return array && array->kind == OB_NARRAY_DYNAMIC ? errors::out_of_memory : errors::array_bounds;
}
