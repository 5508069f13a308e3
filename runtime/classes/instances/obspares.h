// What a session keeps of a class for its next instances: how their fields begin, and the memory of some that
// have ended, with the blocks of their texts, dates and wide numbers. To make those would be most of the work
// of making an instance.
#pragma once

#include "classes/instances/obrtclass.h"

#include <span>
#include <utility>

// The memory of an instance that has ended, with its fields at the end.
struct OB_SPARE {
    OB_SPARE* next;
    std::span<OBDATA> fields;
};

// Good for one generation of the code (obgeneration.h).
struct OB_CLASS_SPARES {
    const OB_RUNTIME_CLASS* type;
    uint64_t generation;
    std::span<OBDATA> first_fields;
    OB_SPARE* first;
    uint32_t count;
};

// The fields of a new instance. Those are void that an instance has to make for itself: arrays and
// structures. They are good until another instance is made. Null without memory.
const OBDATA* ob_first_fields(COB_THIS* ctx, const OB_RUNTIME_CLASS* type);

// Null when there is none. A field may have a block for its next value.
void* ob_take_spare(COB_THIS* ctx, const OB_RUNTIME_CLASS* type);
// The fields have nothing but such blocks.
void ob_keep_spare(COB_THIS* ctx, const OB_RUNTIME_CLASS* type, void* memory, std::span<OBDATA> fields);
void ob_free_spares(COB_THIS* ctx); // when the session ends

inline void ob_free_block(COB_THIS* ctx, OBDATA* field) { // what is no array or instance
    if (field->storage() == OB_KIND_POINTER)
        shr_subpool_free(ctx->heap, std::exchange(field->data, nullptr));
}
