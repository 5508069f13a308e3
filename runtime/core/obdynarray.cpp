// The block table has room for the power of two at or above the number of blocks, so that growing by one
// element is constant time on the average and the room needs no word of its own.
#include "core/obarray.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Goes from the end and lowers the count before each free, so numBlocks never includes a freed
// block.
static void free_blocks_from(OB_DYNARRAY* array, uint32_t first) {
    while (array->numBlocks > first)
        shr_subpool_free(array->alloc_obthis->heap, array->blocks[--array->numBlocks]);
}

// Up to `count` zeroed blocks; false without memory, and then there are as many as before.
static bool add_blocks(OB_DYNARRAY* array, uint32_t count) {
    ShrHeap* heap = array->alloc_obthis->heap;
    const uint32_t old_count = array->numBlocks;
    // The room follows from the block count: going from 4 blocks to 5 makes room for 8, and 6 to 8
    // need no new table. A missing table is tested separately, because bit_ceil gives 1 for both 0
    // and 1.
    if (!array->blocks || std::bit_ceil(count) > std::bit_ceil(old_count)) {
        const size_t room = std::bit_ceil(count) * sizeof(uint8_t*);
        void* table = shr_subpool_realloc(heap, array->blocks, room, array->alloc_subpool);
        if (!table)
            return false;
        array->blocks = static_cast<uint8_t**>(table);
    }

    const size_t size = size_t{array->elementSize} * array->blockSize;
    while (array->numBlocks < count) {
        void* block = shr_subpool_alloc(heap, size, array->alloc_subpool);
        if (!block) {
            free_blocks_from(array, old_count);
            return false;
        }
        array->blocks[array->numBlocks++] = static_cast<uint8_t*>(std::memset(block, 0, size));
    }
    return true;
}

static bool grow_to(COB_THIS* ctx, OB_DYNARRAY* array, uint64_t count, bool initialise) {
    if (count <= array->usedSize)
        return true;
    // The count has 64 bits, so neither an index of UINT32_MAX plus 1 nor this product wraps
    // round.
    if (count * array->elementSize > INT32_MAX)
        return false;
    if (count > uint64_t{array->numBlocks} * array->blockSize &&
        !add_blocks(array, static_cast<uint32_t>((count + array->blockSize - 1) / array->blockSize)))
        return false;

    if (!initialise || !array->init) {
        array->usedSize = static_cast<uint32_t>(count);
        return true;
    }
    // An initialiser can run a script that uses the array: it finds the elements made so far.
    while (array->usedSize < count) {
        // The element is counted before its initialiser runs. If that fails, only this one is
        // taken back; those made earlier stay.
        if (!array->init(ctx, array, ob_dynarray_element(array, array->usedSize++))) {
            --array->usedSize;
            return false;
        }
    }
    return true;
}

// No block is allocated until the array grows. Both sizes are kept in 16 bits and must fit.
OB_DYNARRAY* ob_dynarray_create(COB_THIS* ctx, ShrSubpool subpool, uint32_t element_size, uint32_t block_size,
                                OB_DYNARRAY_INIT init, OB_NARRAY* owner) {
    auto* array = shr_new_record<OB_DYNARRAY>(ctx->heap, subpool);
    if (!array)
        return nullptr;
    array->alloc_obthis = ctx;
    array->alloc_subpool = subpool;
    array->elementSize = static_cast<uint16_t>(element_size);
    array->blockSize = static_cast<uint16_t>(block_size);
    array->init = init;
    array->owner = owner;
    return array;
}

void ob_dynarray_free(COB_THIS* ctx, OB_DYNARRAY* array) {
    ob_dynarray_clear(ctx, array);
    shr_subpool_free(ctx->heap, array);
}

// Frees the blocks alone: whatever the elements own must have been ended before. The array can be
// used again afterwards.
void ob_dynarray_clear(COB_THIS*, OB_DYNARRAY* array) {
    free_blocks_from(array, 0);
    shr_subpool_free(array->alloc_obthis->heap, array->blocks);
    array->blocks = nullptr;
    array->usedSize = 0;
}

// Growing moves the block table but not the blocks, so element pointers handed out earlier stay
// valid until the array is cleared.
void* ob_dynarray_index(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t index, bool grow) {
    if (index >= array->usedSize && !(grow && grow_to(ctx, array, uint64_t{index} + 1, true)))
        return nullptr;
    return ob_dynarray_element(array, index);
}

bool ob_dynarray_grow(COB_THIS* ctx, OB_DYNARRAY* array, uint32_t count, bool initialise) {
    return grow_to(ctx, array, count, initialise);
}

// Copies the bytes as they are, so data out of line is then shared. A longer target keeps its
// further elements.
uint32_t ob_dynarray_copy(COB_THIS* ctx, OB_DYNARRAY* to, const OB_DYNARRAY* from) {
    if (to->elementSize != from->elementSize || to->blockSize != from->blockSize ||
        !grow_to(ctx, to, from->usedSize, false))
        return 0;
    // Elements are contiguous only within a block: 25 of them in blocks of 10 are copied as 10, 10
    // and 5.
    for (uint32_t first = 0; first < from->usedSize; first += from->blockSize) {
        const uint32_t count = std::min<uint32_t>(from->usedSize - first, from->blockSize);
        std::memcpy(ob_dynarray_element(to, first), ob_dynarray_element(from, first),
                    size_t{count} * from->elementSize);
    }
    return 1;
}
