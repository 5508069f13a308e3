// Single bytes of blobs, where they lie.
#pragma once

#include "core/values/otcells.h"

// The byte at a position counted from 1; null without a blob that has one there.
inline uint8_t* rt_byte_at(const OBDATA& blob, uint32_t position) {
    constexpr uint16_t SHAPE = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    const bool holds_blob = blob.type == OB_BINARY && (blob.flags & SHAPE) == (OB_NEW_POINTER & SHAPE) &&
                            !blob.is_packet() && blob.blob;
    const uint32_t offset = position - 1;
    return holds_blob && offset < blob.blob->size ? blob.blob->bytes() + offset : nullptr;
}
