#include "com/com_array.h"

#include "com/values/com_place.h"
#include "os/os_assert.h"

#include <cstdlib>
#include <vector>

struct ComArray {
    uint16_t type;
    std::vector<ComBounds> bounds;
    size_t count;
    std::byte* data;
    uint32_t locks = 0;

    std::byte* place(size_t position) const { return data + position * com_type_size(type); }
    ComVariant lend(size_t position) const { return com_read_place(place(position), type); }
};

static int64_t high_of(const ComBounds& bounds) {
    return int64_t{bounds.low} + bounds.count - 1;
}

static std::optional<size_t> position_of(const ComArray& array, const int32_t* index) {
    size_t position = 0, stride = 1;
    for (const ComBounds& bounds : array.bounds) {
        if (*index < bounds.low || *index > high_of(bounds))
            return std::nullopt;
        position += stride * static_cast<size_t>(int64_t{*index++} - bounds.low);
        stride *= bounds.count;
    }
    return position;
}

static int32_t copy_to_place(const ComVariant& value, uint16_t type, void* place) {
    ComVariant copy;
    const int32_t result = com_variant_copy(&copy, value);
    com_write_place(place, type, copy);
    return result;
}

ComArray* com_array_make(uint16_t type, std::span<const ComBounds> bounds) {
    constexpr uint64_t MOST_BYTES = UINT32_MAX;
    const size_t size = type & VT_ARRAY ? 0 : com_type_size(type);
    if (!size || bounds.empty())
        return nullptr;
    uint64_t count = 1;
    for (const ComBounds& each : bounds) {
        count *= each.count;
        if (count > MOST_BYTES / size || !std::in_range<int32_t>(high_of(each)))
            return nullptr;
    }
    auto* data = static_cast<std::byte*>(std::calloc(std::max<size_t>(count, 1), size));
    return data ? new ComArray{type, {bounds.begin(), bounds.end()}, count, data} : nullptr;
}

ComArray* com_array_copy(const ComArray* array) {
    ComArray* copy = com_array_make(array->type, array->bounds);
    if (!copy)
        return nullptr;
    if (!com_array_features(array)) {
        std::memcpy(copy->data, array->data, array->count * com_type_size(array->type));
        return copy;
    }
    for (size_t position = 0; position < array->count; ++position) {
        if (copy_to_place(array->lend(position), array->type, copy->place(position)) < 0) {
            com_array_destroy(copy);
            return nullptr;
        }
    }
    return copy;
}

int32_t com_array_destroy(ComArray* array) {
    if (!array)
        return S_OK;
    if (array->locks)
        return DISP_E_ARRAYISLOCKED;
    for (size_t position = 0; com_array_features(array) && position < array->count; ++position) {
        ComVariant element = array->lend(position);
        com_variant_clear(&element);
    }
    std::free(array->data);
    delete array;
    return S_OK;
}

ComVariant com_variant(ComArray* array) {
    return array ? com_read_place(&array, VT_ARRAY | array->type) : ComVariant();
}

uint16_t com_array_type(const ComArray* array) {
    return array->type;
}

uint16_t com_array_features(const ComArray* array) {
    switch (array->type) {
    case VT_BSTR: return FADF_BSTR;
    case VT_UNKNOWN: return FADF_UNKNOWN;
    case VT_DISPATCH: return FADF_DISPATCH;
    case VT_VARIANT: return FADF_VARIANT;
    default: return 0;
    }
}

size_t com_array_count(const ComArray* array) {
    return array->count;
}

std::span<const ComBounds> com_array_bounds(const ComArray* array) {
    return array->bounds;
}

uint32_t com_array_dimensions(const ComArray* array) {
    return static_cast<uint32_t>(array->bounds.size());
}

int32_t com_array_get(const ComArray* array, const int32_t* indexes, void* out) {
    const std::optional<size_t> position = position_of(*array, indexes);
    const int32_t result = copy_to_place(position ? array->lend(*position) : ComVariant(), array->type, out);
    return position ? result : DISP_E_BADINDEX;
}

int32_t com_array_put(ComArray* array, const int32_t* indexes, const void* value) {
    const std::optional<size_t> position = position_of(*array, indexes);
    if (!position)
        return DISP_E_BADINDEX;
    const bool is_pointer = com_array_features(array) & ~FADF_VARIANT;
    ComVariant element = array->lend(*position);
    const int32_t result =
        com_variant_copy(&element, com_read_place(is_pointer ? &value : value, array->type));
    com_write_place(array->place(*position), array->type, element);
    return result;
}

ComVariant com_array_element(ComArray* array, size_t position) {
    KX_ASSERT(position < array->count);
    return com_variant_reference(array->type, array->place(position));
}

void* com_array_lock(ComArray* array) {
    ++array->locks;
    return array->data;
}

int32_t com_array_unlock(ComArray* array) {
    if (!array->locks)
        return E_UNEXPECTED;
    --array->locks;
    return S_OK;
}
