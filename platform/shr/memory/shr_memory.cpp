#include "shr/memory/shr_memory.h"

#include "os/os_handle.h"
#include "shr/services/shr_log.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <mutex>
#include <string>
#include <vector>

// A small block lies among others in a chunk; once freed, it waits in a list for the next of its size. A
// larger block is an allocation of its own.
//
// The owner of a session heap works without a lock, while a report on another thread may look at the heap. So
// what reports read is either atomic or changes under the heap's `shape` lock, which chunks, large blocks and
// labels take but small blocks never do.

constexpr size_t MAX_BLOCK = std::numeric_limits<int32_t>::max();

// Under the address sanitizer every block is an allocation of its own, which it can watch.
#ifdef __SANITIZE_ADDRESS__
constexpr bool USE_CHUNKS = false;
#else
constexpr bool USE_CHUNKS = true;
#endif

// Small blocks have one of these sizes: 16 steps of 16 bytes, then four steps to each doubling.
constexpr auto CLASS_SIZES = [] {
    std::array<uint16_t, 32> sizes{};
    for (uint32_t i = 0; i < sizes.size(); ++i)
        sizes[i] = static_cast<uint16_t>(i < 16 ? 16 * (i + 1) : (i % 4 + 5) << (i / 4 + 2));
    return sizes;
}();
constexpr size_t MAX_SMALL_BLOCK = CLASS_SIZES.back();

constexpr auto CLASSES = [] {
    std::array<uint8_t, MAX_SMALL_BLOCK / 16 + 1> classes{};
    for (uint32_t i = 1; i < classes.size(); ++i)
        classes[i] = static_cast<uint8_t>(classes[i - 1] + (16 * i > CLASS_SIZES[classes[i - 1]]));
    return classes;
}();

static uint32_t class_of(size_t size) {
    return CLASSES[(size + 15) / 16];
}

constexpr size_t FIRST_CHUNK = 1024; // each is twice as large as the one before
constexpr size_t MAX_CHUNK = 64 * 1024;
constexpr size_t MAX_HINT = 1024 * 1024;

constexpr uint32_t LIVE = 0x80000000;
constexpr uint32_t REPORT_CATEGORY = 7;

// The system's allocator gives freed memory back at once until it has seen a large block go, and getting it
// again costs more than most uses of it: each page is cleared anew. That would befall every session and every
// larger value. So it sees one go, which nobody has touched.
[[maybe_unused]] static const bool keeps_freed_memory = [] {
    constexpr size_t LARGEST = 31 * 1024 * 1024; // that the allocator ever keeps
    void* volatile block = std::malloc(LARGEST);
    std::free(block);
    return true;
}();

static std::atomic<uint32_t> current_generation{1};

namespace {

// A value with one writer at a time and readers on any thread.
template <class T>
class Watched {
public:
    operator T() const { return value_.load(std::memory_order_relaxed); }
    void operator=(T value) { value_.store(value, std::memory_order_relaxed); }
    void operator+=(T value) { *this = *this + value; }
    void operator-=(T value) { *this = *this - value; }

private:
    std::atomic<T> value_{};
};

struct Pool;

// In front of each block's data.
struct alignas(16) Block {
    Pool* pool;
    Watched<uint32_t> size;
    Watched<uint32_t> made; // LIVE and the generation; 0 while the block is free

    void* data() { return this + 1; }
    Block*& next_free() { return *static_cast<Block**>(data()); }
    static Block* of(void* data) { return static_cast<Block*>(data) - 1; }
};
static_assert(sizeof(Block) == 16);

struct alignas(16) Chunk {
    Chunk* next;
    std::atomic<uint8_t*> top; // behind the last block
    uint8_t* end;

    size_t room() const { return static_cast<size_t>(end - top.load(std::memory_order_relaxed)); }
};

struct LargeBlock {
    LargeBlock* previous;
    LargeBlock* next;
    uint32_t note = 0;
    Block block;

    static LargeBlock* of(Block* block) { return static_cast<LargeBlock*>(block->data()) - 1; }
};
static_assert(sizeof(LargeBlock) == 48);

struct Pool {
    ShrHeap* heap = nullptr;
    std::mutex* lock = nullptr; // null in a session heap
    Chunk* chunks = nullptr;    // new blocks come from the first
    std::array<Block*, CLASS_SIZES.size()> free_lists{};
    LargeBlock* large = nullptr;

    size_t next_chunk = FIRST_CHUNK;
    size_t growth = 0;
    Watched<uint64_t> allocated;
    Watched<uint64_t> in_use;
    Watched<uint32_t> blocks;

    ShrSubpool number = SHR_BASE_POOL;
    Pool* previous = nullptr; // among the heap's pools
    Pool* next = nullptr;
    std::u16string label; // changes under the heap's `shape`

    ~Pool();
};

} // namespace

// A heap is its own base pool, and the first in the chain of its pools.
struct ShrHeap : Pool {
    std::mutex access; // of a shared heap
    std::mutex shape;
};

static Pool* find_pool(ShrHeap* heap, ShrSubpool subpool) {
    return subpool == SHR_BASE_POOL ? heap
                                    : static_cast<Pool*>(os_handle_object(subpool, OsHandleKind::Subpool));
}

static bool is_small(size_t size) {
    return USE_CHUNKS && size <= MAX_SMALL_BLOCK;
}

// Hands a block out.
static void* start_block(Block* block, size_t size) {
    Pool* pool = block->pool;
    block->size = static_cast<uint32_t>(size);
    block->made = current_generation.load(std::memory_order_relaxed) | LIVE;
    pool->in_use += size;
    pool->blocks += 1;
    return block->data();
}

// --- Chunks ------------------------------------------------------------------------------------------------

static Chunk* add_chunk(Pool* pool, size_t block_size) {
    const size_t size = std::max({pool->next_chunk, pool->growth, sizeof(Chunk) + block_size});
    void* memory = std::malloc(size);
    if (!memory)
        return nullptr;
    auto* chunk = new (memory) Chunk;
    chunk->top = reinterpret_cast<uint8_t*>(chunk + 1);
    chunk->end = static_cast<uint8_t*>(memory) + size;
    pool->next_chunk = std::min(2 * pool->next_chunk, MAX_CHUNK);
    pool->allocated += size;

    // The old first chunk stays first when it will have more room left.
    std::lock_guard guard(pool->heap->shape);
    const bool is_second = pool->chunks && pool->chunks->room() > chunk->room() - block_size;
    Chunk*& place = is_second ? pool->chunks->next : pool->chunks;
    chunk->next = place;
    place = chunk;
    return chunk;
}

static void* alloc_from_chunk(Pool* pool, size_t size) {
    const uint16_t class_size = CLASS_SIZES[class_of(size)];
    const size_t room = sizeof(Block) + class_size;
    Chunk* chunk = pool->chunks;
    if (!chunk || chunk->room() < room) {
        chunk = add_chunk(pool, room);
        if (!chunk)
            return nullptr;
    }
    uint8_t* place = chunk->top.load(std::memory_order_relaxed);
    auto* block = new (place) Block;
    block->pool = pool;
    block->size = class_size;
    chunk->top.store(place + room, std::memory_order_release);
    return start_block(block, size);
}

// --- Large blocks ------------------------------------------------------------------------------------------

// The two below are called with the heap's `shape` held.
static void link_large(Pool* pool, LargeBlock* large) {
    large->previous = nullptr;
    large->next = pool->large;
    if (large->next)
        large->next->previous = large;
    pool->large = large;
    pool->allocated += sizeof(LargeBlock) + large->block.size;
}

static void unlink_large(Pool* pool, LargeBlock* large) {
    (large->previous ? large->previous->next : pool->large) = large->next;
    if (large->next)
        large->next->previous = large->previous;
    pool->allocated -= sizeof(LargeBlock) + large->block.size;
}

static void* alloc_large(Pool* pool, size_t size) {
    void* memory = std::malloc(sizeof(LargeBlock) + size);
    if (!memory)
        return nullptr;
    auto* large = new (memory) LargeBlock;
    large->block.pool = pool;
    large->block.size = static_cast<uint32_t>(size);
    {
        std::lock_guard guard(pool->heap->shape);
        link_large(pool, large);
    }
    return start_block(&large->block, size);
}

static void* resize_large(Block* block, size_t size) {
    Pool* pool = block->pool;
    LargeBlock* old = LargeBlock::of(block);
    const uint32_t old_size = block->size;
    std::lock_guard guard(pool->heap->shape);
    unlink_large(pool, old);
    auto* large = static_cast<LargeBlock*>(std::realloc(static_cast<void*>(old), sizeof(LargeBlock) + size));
    if (!large) {
        link_large(pool, old);
        return nullptr;
    }
    large->block.size = static_cast<uint32_t>(size);
    large->note = 0;
    link_large(pool, large);
    pool->in_use += size - old_size;
    return large->block.data();
}

[[gnu::noinline]] static void free_large(LargeBlock* large) {
    Pool* pool = large->block.pool;
    {
        std::lock_guard guard(pool->heap->shape);
        unlink_large(pool, large);
    }
    std::free(large);
}

// --- Blocks of any size ------------------------------------------------------------------------------------

[[gnu::noinline]] static void* alloc_new(Pool* pool, size_t size) {
    return is_small(size) ? alloc_from_chunk(pool, size) : alloc_large(pool, size);
}

static void* alloc_block(Pool* pool, size_t size) {
    if (is_small(size)) {
        Block*& list = pool->free_lists[class_of(size)];
        if (Block* block = list) {
            list = block->next_free();
            return start_block(block, size);
        }
    }
    return alloc_new(pool, size);
}

static void free_block(Block* block) {
    Pool* pool = block->pool;
    const uint32_t size = block->size;
    if (!block->made)
        return shr_report_internal_error(u"A block was freed twice");
    block->made = 0;
    pool->in_use -= size;
    pool->blocks -= 1;
    if (!is_small(size))
        return free_large(LargeBlock::of(block));
    Block*& list = pool->free_lists[class_of(size)];
    block->next_free() = list;
    list = block;
}

static void* resize_block(Block* block, size_t size) {
    const uint32_t old_size = block->size;
    if (!is_small(size) && !is_small(old_size))
        return resize_large(block, size);
    if (is_small(size) && is_small(old_size) && class_of(size) == class_of(old_size)) {
        block->size = static_cast<uint32_t>(size);
        block->pool->in_use += size - old_size;
        return block->data();
    }
    void* moved = alloc_block(block->pool, size);
    if (moved) {
        std::memcpy(moved, block->data(), std::min<size_t>(size, old_size));
        Block::of(moved)->made = static_cast<uint32_t>(block->made);
        free_block(block);
    }
    return moved;
}

// --- Allocation --------------------------------------------------------------------------------------------

namespace {

// Holds a shared heap's lock; does nothing for a session heap.
class Access {
public:
    explicit Access(const Pool* pool) : lock_(pool->lock) {
        if (lock_)
            lock_->lock();
    }
    ~Access() {
        if (lock_)
            lock_->unlock();
    }
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;

private:
    std::mutex* lock_;
};

} // namespace

[[gnu::noinline]] static void* alloc_shared(Pool* pool, size_t size) {
    Access access(pool);
    return alloc_block(pool, size);
}

[[gnu::always_inline]] inline static void* alloc_in(Pool* pool, size_t bytes) {
    if (!pool || bytes > MAX_BLOCK)
        return nullptr;
    return pool->lock ? alloc_shared(pool, bytes) : alloc_block(pool, bytes);
}

void* shr_subpool_alloc(ShrHeap* heap, size_t bytes, ShrSubpool subpool) {
    return alloc_in(find_pool(heap, subpool), bytes);
}

size_t shr_block_size(void* block) {
    return Block::of(block)->size;
}

// The sanitizer's small blocks have none either, so that their owners meet the same rules.
uint32_t* shr_block_note(void* block) {
    return shr_block_size(block) <= MAX_SMALL_BLOCK ? nullptr : &LargeBlock::of(Block::of(block))->note;
}

uint32_t* shr_find_block_note(ShrHeap* heap, ShrSubpool subpool, const void* address, size_t among) {
    Pool* pool = find_pool(heap, subpool);
    LargeBlock* large = pool && !pool->lock ? pool->large : nullptr;
    while (large && large->block.data() != address)
        large = --among ? large->next : nullptr;
    if (large && large != pool->large && large != pool->large->next) {
        std::lock_guard guard(pool->heap->shape);
        unlink_large(pool, large);
        link_large(pool, large);
    }
    return large ? shr_block_note(large->block.data()) : nullptr;
}

void* shr_subpool_alloc_beside(void* data, size_t bytes) {
    return alloc_in(Block::of(data)->pool, bytes);
}

void* shr_subpool_realloc(ShrHeap* heap, void* data, size_t bytes, ShrSubpool subpool) {
    if (!data)
        return shr_subpool_alloc(heap, bytes, subpool);
    if (bytes > MAX_BLOCK)
        return nullptr;
    Block* block = Block::of(data);
    Access access(block->pool);
    return resize_block(block, bytes);
}

[[gnu::noinline]] static void free_shared(Block* block) {
    Access access(block->pool);
    free_block(block);
}

void shr_subpool_free(ShrHeap*, void* data) {
    if (!data)
        return;
    Block* block = Block::of(data);
    block->pool->lock ? free_shared(block) : free_block(block);
}

// --- Sub-pools and heaps -----------------------------------------------------------------------------------

Pool::~Pool() {
    while (Chunk* chunk = chunks) {
        chunks = chunk->next;
        std::free(chunk);
    }
    while (LargeBlock* block = large) {
        large = block->next;
        std::free(block);
    }
}

// Gives the pool its number. From then on reports look at it.
static bool publish_pool(Pool* pool, ShrHeap* heap, std::mutex* lock) {
    pool->heap = heap;
    pool->lock = lock;
    pool->number = os_handle_open(OsHandleKind::Subpool, pool);
    return pool->number != OS_NO_HANDLE;
}

static ShrHeap* create_heap(uint32_t size_hint, bool is_shared) {
    auto* heap = new (std::nothrow) ShrHeap;
    if (!heap)
        return nullptr;
    heap->next_chunk = std::clamp<size_t>(size_hint, FIRST_CHUNK, MAX_HINT);
    if (publish_pool(heap, heap, is_shared ? &heap->access : nullptr))
        return heap;
    delete heap;
    return nullptr;
}

ShrHeap* shr_heap_create(uint32_t size_hint) {
    return create_heap(size_hint, false);
}

ShrHeap* shr_heap_create_shared(uint32_t size_hint) {
    return create_heap(size_hint, true);
}

void shr_heap_destroy(ShrHeap* heap) {
    if (!heap)
        return;
    while (Pool* pool = heap->next)
        shr_subpool_destroy(heap, pool->number);
    os_handle_close(heap->number, OsHandleKind::Subpool);
    delete heap;
}

ShrSubpool shr_subpool_create(ShrHeap* heap) {
    auto* pool = new (std::nothrow) Pool;
    if (!pool)
        return SHR_BASE_POOL;
    if (!publish_pool(pool, heap, heap->lock)) {
        delete pool;
        return SHR_BASE_POOL;
    }
    Access access(heap);
    pool->previous = heap;
    pool->next = heap->next;
    if (pool->next)
        pool->next->previous = pool;
    heap->next = pool;
    return pool->number;
}

void shr_subpool_destroy(ShrHeap*, ShrSubpool subpool) {
    auto* pool = static_cast<Pool*>(os_handle_close(subpool, OsHandleKind::Subpool));
    if (!pool)
        return;
    {
        Access access(pool);
        pool->previous->next = pool->next;
        if (pool->next)
            pool->next->previous = pool->previous;
    }
    delete pool;
}

void shr_subpool_set_growth(ShrHeap* heap, ShrSubpool subpool, uint32_t bytes) {
    if (Pool* pool = find_pool(heap, subpool)) {
        Access access(pool);
        pool->growth = bytes;
    }
}

void shr_subpool_set_label(ShrHeap* heap, ShrSubpool subpool, const char16_t* label) {
    if (Pool* pool = find_pool(heap, subpool)) {
        std::lock_guard guard(pool->heap->shape);
        pool->label = label;
    }
}

void shr_heap_set_label(ShrHeap* heap, const char16_t* label) {
    shr_subpool_set_label(heap, SHR_BASE_POOL, label);
}

// --- Plain allocator ---------------------------------------------------------------------------------------

void* shr_mem_new(size_t bytes) {
    return bytes > MAX_BLOCK ? nullptr : std::malloc(bytes);
}

void* shr_mem_renew(void* block, size_t bytes) {
    return bytes > MAX_BLOCK ? nullptr : std::realloc(block, std::max<size_t>(bytes, 1)); // 0 would free it
}

void shr_mem_delete(void* block) {
    std::free(block);
}

// --- Statistics and reports --------------------------------------------------------------------------------

ShrMemoryStats shr_get_memory_stats(ShrHeap* heap) {
    struct Query {
        ShrHeap* heap;
        ShrMemoryStats stats;
    } query{heap, {}};
    os_handle_for_each(
        OsHandleKind::Subpool,
        [](OsHandle, void* object, void* data) {
            auto& [heap, stats] = *static_cast<Query*>(data);
            const auto* pool = static_cast<const Pool*>(object);
            if (heap && pool->heap != heap)
                return;
            stats.allocated += pool->allocated;
            stats.in_use += pool->in_use;
            stats.blocks += pool->blocks;
            stats.subpools += pool != pool->heap;
        },
        &query);
    ShrMemoryStats& stats = query.stats;
    stats.free = stats.allocated - std::min(stats.in_use, stats.allocated);
    return stats;
}

uint32_t shr_memory_next_generation() {
    return (current_generation.fetch_add(1, std::memory_order_relaxed) + 1) & ~LIVE;
}

namespace {

struct BlockReport {
    const void* data;
    uint32_t size;
    uint32_t generation;
};

struct PoolReport {
    std::u16string heap;
    std::u16string label;
    ShrSubpool number;
    std::vector<BlockReport> blocks;
};

struct Report {
    uint32_t since;
    std::vector<PoolReport> pools;
};

} // namespace

static void report_block(Block* block, uint32_t since, std::vector<BlockReport>& blocks) {
    const uint32_t made = block->made;
    if (made && (made & ~LIVE) >= since)
        blocks.push_back({block->data(), block->size, made & ~LIVE});
}

static void report_pool(OsHandle number, void* object, void* data) {
    auto* pool = static_cast<Pool*>(object);
    auto* report = static_cast<Report*>(data);
    std::lock_guard guard(pool->heap->shape);
    std::vector<BlockReport> blocks;
    for (Chunk* chunk = pool->chunks; chunk; chunk = chunk->next) {
        const uint8_t* top = chunk->top.load(std::memory_order_acquire);
        for (auto* at = reinterpret_cast<uint8_t*>(chunk + 1); at < top;) {
            auto* block = reinterpret_cast<Block*>(at);
            report_block(block, report->since, blocks);
            at += sizeof(Block) + CLASS_SIZES[class_of(block->size)];
        }
    }
    for (LargeBlock* large = pool->large; large; large = large->next)
        report_block(&large->block, report->since, blocks);
    if (!blocks.empty())
        report->pools.push_back(
            {pool->heap->label, pool->label, pool == pool->heap ? SHR_BASE_POOL : number, std::move(blocks)});
}

// The blocks are written when all are found, since the log may take its time.
void shr_memory_report_since(uint32_t generation) {
    Report report{generation, {}};
    os_handle_for_each(OsHandleKind::Subpool, report_pool, &report);
    uint64_t bytes = 0;
    size_t count = 0;
    for (const PoolReport& pool : report.pools) {
        shr_log_printf(REPORT_CATEGORY, u"Heap \"%s\", sub-pool %lu \"%s\"", pool.heap.c_str(), pool.number,
                       pool.label.c_str());
        for (const BlockReport& block : pool.blocks) {
            shr_log_printf(REPORT_CATEGORY, u"  Addr = %#08lX, Len = %6lu, Generation = %lu", block.data,
                           block.size, block.generation);
            bytes += block.size;
        }
        count += pool.blocks.size();
    }
    shr_log_printf(REPORT_CATEGORY, u"Blocks since generation %lu: %I64u, %I64u bytes", generation, count,
                   bytes);
}

void shr_memory_report_all() {
    shr_memory_report_since(0);
}
