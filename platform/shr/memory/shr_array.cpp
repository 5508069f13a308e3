/*
 * Keeps elements of equal size in one block of a sub-pool and enlarges it when an index lies
 * beyond the capacity. Appending is a store at the count. A store makes room before it changes any
 * element, so one that fails leaves the array as it was. Clearing takes the block out of the
 * record first and then frees it.
 */
#include "shr/memory/shr_containers.h"

#include <algorithm>
#include <cstring>
#include <utility>

static void* element_at(const ShrArray* array, uint32_t index) {
    return array->data + static_cast<size_t>(index) * array->element_size;
}

// Makes room for `count` elements.
static bool reserve(ShrArray* array, uint32_t count) {
    if (count <= array->capacity)
        return true;
    // Grows by half or by `growth`, whichever is more: with a growth of 4, a capacity of 8 becomes
    // 12 and one of 100 becomes 150. The clamp raises this to `count` for a far index and keeps it
    // within 32 bits.
    const uint64_t step = std::max(array->growth, array->capacity / 2);
    const uint64_t capacity = std::clamp<uint64_t>(array->capacity + step, count, SHR_ARRAY_FULL);
    void* data =
        shr_subpool_realloc(array->heap, array->data, capacity * array->element_size, array->subpool);
    // The old block is still valid here, so the record must keep it.
    if (!data)
        return false;
    array->data = static_cast<uint8_t*>(data);
    array->capacity = static_cast<uint32_t>(capacity);
    return true;
}

void shr_array_init(ShrArray* array, ShrHeap* heap, ShrSubpool subpool, uint32_t growth,
                    uint32_t element_size) {
    *array = {nullptr, 0, 0, growth, element_size, heap, subpool};
}

void shr_array_clear(ShrArray* array) {
    shr_subpool_free(array->heap, shr_array_take(array));
}

ShrArray* shr_array_create(ShrHeap* heap, ShrSubpool subpool, uint32_t growth, uint32_t element_size) {
    auto* array = shr_new_record<ShrArray>(heap, subpool);
    if (array)
        shr_array_init(array, heap, subpool, growth, element_size);
    return array;
}

void shr_array_destroy(ShrArray* array) {
    if (!array)
        return;
    shr_array_clear(array);
    shr_subpool_free(array->heap, array);
}

uint32_t shr_array_append(ShrArray* array, const void* element) {
    const uint32_t index = array->count;
    return shr_array_store(array, index, element) ? index : SHR_ARRAY_FULL;
}

bool shr_array_store(ShrArray* array, uint32_t index, const void* element) {
    // The element may be one of the array's own, which move when it grows.
    const size_t offset = reinterpret_cast<uintptr_t>(element) - reinterpret_cast<uintptr_t>(array->data);
    // An address below the data wraps to a huge offset, so one comparison checks both ends.
    const bool is_own = offset < static_cast<size_t>(array->count) * array->element_size;
    // SHR_ARRAY_FULL is refused first, since index + 1 would wrap to 0 and seem to fit.
    if (index == SHR_ARRAY_FULL || !reserve(array, index + 1))
        return false;
    if (index >= array->count) {
        // With 2 elements, a store at index 5 zeroes 2 to 4 and makes the count 6.
        std::memset(element_at(array, array->count), 0,
                    static_cast<size_t>(index - array->count) * array->element_size);
        array->count = index + 1;
    }
    // An element of the array's own is found again by its offset. It may be the very one at
    // `index`, hence memmove.
    std::memmove(element_at(array, index), is_own ? array->data + offset : element, array->element_size);
    return true;
}

void* shr_array_at(const ShrArray* array, uint32_t index) {
    return index < array->count ? element_at(array, index) : nullptr;
}

void shr_array_remove(ShrArray* array, uint32_t index) {
    if (index >= array->count)
        return;
    --array->count;
    // The count is already one less: removing index 1 of 5 elements moves three, and removing the
    // last moves none.
    std::memmove(element_at(array, index), element_at(array, index + 1),
                 static_cast<size_t>(array->count - index) * array->element_size);
}

void* shr_array_take(ShrArray* array) {
    // The capacity goes too, so that the next store allocates a new block; growth, element size
    // and heap stay.
    array->count = array->capacity = 0;
    return std::exchange(array->data, nullptr);
}
