// Heaps and their sub-pools, in which all script data lives, and the plain allocator.
//
// A block is freed by its address alone, and destroying a sub-pool or a heap frees every block in it; so
// nothing with a destructor is kept there. Blocks are aligned to 16 bytes and not cleared. A sub-pool's
// number is unique in the process and carries its heap: where a call takes a heap and a number other than
// SHR_BASE_POOL, the number decides. A heap made for one session has no lock and is used by one thread at a
// time; one made by shr_heap_create_shared is open to all threads, with all its sub-pools.
//
// Under the address sanitizer every block is watched by itself, and a heap that nobody destroys is a leak.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

struct ShrHeap;
struct ShrLog;

using ShrSubpool = uint32_t;
constexpr ShrSubpool SHR_BASE_POOL = 0; // the pool that every heap has from the start

// The hint is the number of bytes that the caller expects to need at first. Null when there is no memory.
ShrHeap* shr_heap_create(uint32_t size_hint);
ShrHeap* shr_heap_create_shared(uint32_t size_hint);
void shr_heap_set_label(ShrHeap* heap, const char16_t* label);
void shr_heap_destroy(ShrHeap* heap);

// The base pool's number when no other can be made. The base pool itself is only destroyed with its heap.
ShrSubpool shr_subpool_create(ShrHeap* heap);
void shr_subpool_set_label(ShrHeap* heap, ShrSubpool subpool, const char16_t* label);
// The sub-pool takes memory from the system in steps of at least this many bytes.
void shr_subpool_set_growth(ShrHeap* heap, ShrSubpool subpool, uint32_t bytes);
void shr_subpool_destroy(ShrHeap* heap, ShrSubpool subpool);

// Null when the memory can't be had; a request above 2^31 - 1 bytes never can. Nor is there any in a sub-pool
// that was destroyed.
void* shr_subpool_alloc(ShrHeap* heap, size_t bytes, ShrSubpool subpool);
// A null block is allocated in the sub-pool; any other stays where it was made. On failure the old block
// stands.
void* shr_subpool_realloc(ShrHeap* heap, void* block, size_t bytes, ShrSubpool subpool);
void* shr_subpool_alloc_beside(void* block, size_t bytes); // in the sub-pool of that block
void shr_subpool_free(ShrHeap* heap, void* block);         // null is allowed

size_t shr_block_size(void* block); // as it was asked for
// A large block has a number for its owner's use, which is 0 when the block is made or resized. Null for a
// small one.
uint32_t* shr_block_note(void* block);
// The same for any address, if it is that of one of the sub-pool's `among` large blocks that were made or
// found last.
uint32_t* shr_find_block_note(ShrHeap* heap, ShrSubpool subpool, const void* address, size_t among);

template <class T>
T* shr_alloc_array(ShrHeap* heap, size_t count, ShrSubpool subpool) {
    static_assert(std::is_trivially_destructible_v<T>);
    const size_t bytes = count > SIZE_MAX / sizeof(T) ? SIZE_MAX : count * sizeof(T);
    return static_cast<T*>(shr_subpool_alloc(heap, bytes, subpool));
}

// A zeroed record.
template <class T>
T* shr_new_record(ShrHeap* heap, ShrSubpool subpool) {
    static_assert(std::is_trivially_destructible_v<T>);
    void* block = shr_subpool_alloc(heap, sizeof(T), subpool);
    return block ? new (block) T{} : nullptr;
}

// The plain allocator, for blocks that outlive sessions or belong to none. The same limit holds; statistics
// and reports leave these blocks out.
void* shr_mem_new(size_t bytes);
void* shr_mem_renew(void* block, size_t bytes);
void shr_mem_delete(void* block);

struct ShrMemoryStats {
    uint64_t allocated; // taken from the system
    uint64_t in_use;    // in live blocks
    uint64_t free;
    uint32_t blocks;
    uint32_t subpools;
};
ShrMemoryStats shr_get_memory_stats(ShrHeap* heap); // null: all heaps of the process

// Debugging: each block remembers the generation in which it was made. The reports cover the live blocks of
// all heaps, also of those that other threads are using; they go to the selected log (category 7) and tell
// addresses and sizes, never contents.
uint32_t shr_memory_next_generation();
void shr_memory_report_since(uint32_t generation);
void shr_memory_report_all();
