// The arrays that components exchange. They own their elements as a variant owns its value.
//
// Dimensions count from 1. Of the indexes of an element the first belongs to dimension 1, and varies fastest.
#pragma once

#include "com/com_variant.h"

#include <span>

struct ComBounds {
    uint32_t count;
    int32_t low;

    bool operator==(const ComBounds&) const = default;
};

constexpr uint16_t FADF_BSTR = 0x100, FADF_UNKNOWN = 0x200, FADF_DISPATCH = 0x400, FADF_VARIANT = 0x800;

// Its elements are zero or empty. Null for an unknown type, without dimensions, or when it would be too
// large.
ComArray* com_array_make(uint16_t type, std::span<const ComBounds> bounds);
ComArray* com_array_copy(const ComArray* array); // It is null without memory.
int32_t com_array_destroy(ComArray* array);      // Null is allowed; one that is locked stays.
ComVariant com_variant(ComArray* array);         // It takes the array over.

uint16_t com_array_type(const ComArray* array);
uint16_t com_array_features(const ComArray* array);
size_t com_array_count(const ComArray* array); // of all elements
std::span<const ComBounds> com_array_bounds(const ComArray* array);
uint32_t com_array_dimensions(const ComArray* array);

// Both copy. What lay at `out` isn't freed. `value` is the text or the interface itself, and else the address
// of the value.
[[nodiscard]] int32_t com_array_get(const ComArray* array, const int32_t* indexes, void* out);
[[nodiscard]] int32_t com_array_put(ComArray* array, const int32_t* indexes, const void* value);

// The element at a position below the count, as a reference: com_variant_value reads it, and
// com_variant_store replaces it.
ComVariant com_array_element(ComArray* array, size_t position);

// Locks nest. The result is the address of the first element.
void* com_array_lock(ComArray* array);
int32_t com_array_unlock(ComArray* array);
