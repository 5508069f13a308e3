// Values that lie bare, in an array or behind a reference. Nothing is copied, counted or freed here.
#pragma once

#include "com/com_variant.h"

#include <cstring>

inline ComVariant com_read_place(const void* place, uint16_t type) {
    ComVariant value;
    const size_t size = com_type_size(type);
    std::memcpy(size == sizeof value ? static_cast<void*>(&value) : &value.ui8, place, size);
    if (type != VT_VARIANT)
        value.type = type;
    return value;
}

inline void com_write_place(void* place, uint16_t type, const ComVariant& value) {
    const size_t size = com_type_size(type);
    std::memcpy(place, size == sizeof value ? static_cast<const void*>(&value) : &value.ui8, size);
}
