#include "core/arrays/obarray.h"

#include <algorithm>
#include <cstring>

static void free_blocks_from(OB_DYNARRAY* array, uint32_t first) {
    while (array->numBlocks > first)
        shr_subpool_free(array->alloc_obthis->heap, array->blocks[--array->numBlocks]);
}

// Up to room for `count` elements; false without memory, and then there are as many blocks as before.
static bool add_blocks(OB_DYNARRAY* array, uint32_t count) {
    uint32_t needed = array->numBlocks;
    while (ob_block_start(needed) < count)
        ++needed;
    if (needed == array->numBlocks)
        return true;
    ShrHeap* heap = array->alloc_obthis->heap;
    void* table = shr_subpool_realloc(heap, array->blocks, needed * sizeof(uint8_t*), array->alloc_subpool);
    if (!table)
        return false;
    array->blocks = static_cast<uint8_t**>(table);
    for (const uint32_t old_count = array->numBlocks; array->numBlocks < needed; ++array->numBlocks) {
        const size_t size = size_t{array->elementSize} * ob_block_size(array->numBlocks);
        void* block = shr_subpool_alloc(heap, size, array->alloc_subpool);
        if (!block) {
            free_blocks_from(array, old_count);
            return false;
        }
        array->blocks[array->numBlocks] = static_cast<uint8_t*>(block);
    }
    return true;
}

// Calls `visit` with the index and the size in bytes of each piece of memory that those elements lie in.
static void for_each_run(const OB_DYNARRAY* array, uint32_t first, uint32_t end, auto visit) {
    for (uint32_t block = 1; first < end; ++block) {
        const uint32_t stop = std::clamp(ob_block_start(block), first, end);
        if (stop > first)
            visit(first, size_t{stop - first} * array->elementSize);
        first = stop;
    }
}

static bool grow_to(COB_THIS* ctx, OB_DYNARRAY* array, uint64_t count, bool initialise) {
    if (count <= array->usedSize)
        return true;
    if (count * array->elementSize > INT32_MAX)
        return false;
    if (!add_blocks(array, static_cast<uint32_t>(count)))
        return false;

    if (!initialise || !array->init) {
        for_each_run(array, array->usedSize, static_cast<uint32_t>(count), [&](uint32_t first, size_t size) {
            std::memset(ob_dynarray_element(array, first), 0, size);
        });
        array->usedSize = static_cast<uint32_t>(count);
        return true;
    }
    if (array->owner && ob_has_word_elements(array->owner)) {
        for (; array->usedSize < count; ++array->usedSize)
            *ob_unbounded_cell(array->owner, array->usedSize) = ob_new_word_element(array->owner);
        return true;
    }
    // An initialiser can run a script that uses the array: it finds the elements made so far.
    while (array->usedSize < count) {
        if (!add_blocks(array, array->usedSize + 1)) // it may have emptied the array
            return false;
        void* element = std::memset(ob_dynarray_element(array, array->usedSize++), 0, array->elementSize);
        if (!array->init(ctx, array, element)) {
            --array->usedSize;
            return false;
        }
    }
    return true;
}

OB_DYNARRAY* ob_dynarray_create(COB_THIS* ctx, ShrSubpool subpool, uint32_t element_size,
                                OB_DYNARRAY_INIT init, OB_NARRAY* owner) {
    auto* array = shr_new_record<OB_DYNARRAY>(ctx->heap, subpool);
    if (!array)
        return nullptr;
    array->alloc_obthis = ctx;
    array->alloc_subpool = subpool;
    array->elementSize = static_cast<uint16_t>(element_size);
    array->init = init;
    array->owner = owner;
    return array;
}

void ob_dynarray_free(COB_THIS* ctx, OB_DYNARRAY* array) {
    ob_dynarray_clear(ctx, array);
    shr_subpool_free(ctx->heap, array);
}

void ob_dynarray_clear(COB_THIS*, OB_DYNARRAY* array) {
    free_blocks_from(array, 0);
    shr_subpool_free(array->alloc_obthis->heap, array->blocks);
    array->blocks = nullptr;
    array->usedSize = 0;
}

void* ob_dynarray_index(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t index, bool grow) {
    if (index >= array->usedSize && !(grow && grow_to(ctx, array, uint64_t{index} + 1, true)))
        return nullptr;
    return ob_dynarray_element(array, index);
}

bool ob_dynarray_grow(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t count, bool initialise) {
    return grow_to(ctx, array, count, initialise);
}

uint32_t ob_dynarray_copy(COB_THIS* ctx, OB_DYNARRAY* to, const OB_DYNARRAY* from) {
    if (to->elementSize != from->elementSize || !grow_to(ctx, to, from->usedSize, false))
        return 0;
    for_each_run(from, 0, from->usedSize, [&](uint32_t first, size_t size) {
        std::memcpy(ob_dynarray_element(to, first), ob_dynarray_element(from, first), size);
    });
    return 1;
}
