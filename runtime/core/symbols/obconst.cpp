/*
 * Keeps constants packed in one block of bytes: an addition is padded to its kind's alignment,
 * copied behind the last constant and known from then on by its offset, and typed kinds also get a
 * mapping record. A block that has become too small is replaced by a larger one but kept until the
 * pool is deleted, so addresses taken from it still work. Pools read from an entry start out
 * pointing at the entry's bytes with nothing reserved, and get a block of their own either at once
 * or at the first addition. Only ob_init_conpool creates the hash through which equal untyped
 * constants are shared.
 */
#include "core/symbols/obconst.h"

#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <string>

namespace {

constexpr uint32_t UNTYPED_BUCKETS = 43;
constexpr uint32_t MAPPING_GROWTH = 20; // entries

// Takes the first offset of every pool, so that no other constant is found at 0.
constexpr char16_t FILLER[] = u"       ";

// Indexed by OB_CONST_KIND. The values must be powers of two for the padding arithmetic in
// ob_add_const_data to hold.
constexpr uint8_t ALIGNMENT[] = {2, 2, 4, 4, 8, 4, 4, 4, 4, 4, 2, 2, 4, 4, 2, 4, 4, 4, 4, 4, 4, 4, 2, 8};
static_assert(std::size(ALIGNMENT) == OB_CONST_KINDS);

// What stands before the data in its block.
struct alignas(16) DataBlock {
    // Chains the outgrown blocks, newest first, for ob_del_conpool to free. The struct's alignment
    // makes the header 16 bytes long, so the data behind it keeps the block's alignment up to 16.
    DataBlock* older;

    uint8_t* data() { return reinterpret_cast<uint8_t*>(this + 1); }
    static DataBlock* of(uint8_t* data) { return reinterpret_cast<DataBlock*>(data) - 1; }
};
// Header and data together stay within 0x7FFFFFFF bytes.
constexpr uint64_t MAX_DATA = 0x7FFFFFFF - sizeof(DataBlock);

// The hash of the untyped constants needs no memory for its entries: offset and size are the entry.
void* untyped_entry(uint32_t offset, uint32_t size) {
    // Size goes into the upper half and offset into the lower: 10 bytes at offset 0x40 give
    // 0xA00000040. The filler at offset 0 still makes a non-null entry because its size isn't 0.
    return reinterpret_cast<void*>(uint64_t{size} << 32 | offset);
}
uint32_t untyped_offset(const void* entry) {
    return static_cast<uint32_t>(reinterpret_cast<uint64_t>(entry));
}
ShrKey untyped_key(const void* entry, const void* pool) {
    // The address is worked out from the offset at every call, so entries stay right after the
    // data has moved to a larger block.
    return {ob_pool_data(static_cast<const OB_CONPOOL*>(pool), untyped_offset(entry)),
            static_cast<uint32_t>(reinterpret_cast<uint64_t>(entry) >> 32)};
}

OB_CONPOOL* new_pool(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    auto* pool = shr_new_record<OB_CONPOOL>(ctx->heap, subpool);
    if (pool) {
        pool->growth = std::max(growth, 1u);
        pool->subpool = subpool;
    }
    return pool;
}

// Else it has none yet, or it reads the constants where they lie in their library.
bool has_own_data(const OB_CONPOOL* pool) {
    return pool->reserved;
}

// Room for data up to `capacity`. The memory grows at least twofold, so that the blocks kept for readers
// never add up to more than the present one.
bool reserve_data(COB_THIS* ctx, OB_CONPOOL* pool, uint64_t capacity) {
    if (capacity > MAX_DATA)
        return false;
    // `capacity` counts growth steps, `reserved` the memory really there. With 1000 bytes
    // reserved, a request for 1200 allocates 2000, and later requests up to 2000 only raise
    // `capacity`. An empty pool that asks for 0 gets no block.
    if (capacity > pool->reserved) {
        const uint64_t size = std::min(std::max(capacity, uint64_t{pool->reserved} * 2), MAX_DATA);
        auto* block =
            static_cast<DataBlock*>(shr_subpool_alloc(ctx->heap, sizeof(DataBlock) + size, pool->subpool));
        if (!block)
            return false;
        if (uint8_t* data = pool->data.load(std::memory_order_relaxed)) {
            std::copy_n(data, pool->used, block->data());
            // Bytes that still belong to the entry are copied but not chained, since the pool must
            // not free them.
            if (has_own_data(pool)) {
                DataBlock* old = DataBlock::of(data);
                old->older = static_cast<DataBlock*>(pool->outgrown);
                pool->outgrown = old;
            }
        }
        // Stored only after the copy, with release order, so that whoever loads the new address
        // finds the constants already in place.
        pool->data.store(block->data(), std::memory_order_release);
        pool->reserved = static_cast<uint32_t>(size);
    }
    pool->capacity = static_cast<uint32_t>(capacity);
    return true;
}

// Makes room for `size` bytes behind `pad`, in whole growth steps. A constant that would just fill the pool
// makes it grow too.
bool grow_data(COB_THIS* ctx, OB_CONPOOL* pool, uint32_t pad, uint32_t size) {
    const uint64_t needed = uint64_t{pad} + size;
    const uint64_t begin = uint64_t{pool->used} + pad;
    const uint64_t room = pool->capacity > begin ? pool->capacity - begin : 0;
    // With growth 100, capacity 100, 90 bytes used, a pad of 2 and a size of 8, `needed` is 10 and
    // `room` is 8, which gives one step and a capacity of 200.
    if (needed < room)
        return true;
    const uint64_t steps = (needed - room) / pool->growth + 1;
    return reserve_data(ctx, pool, pool->capacity + steps * pool->growth);
}

bool grow_mapping(COB_THIS* ctx, OB_CONPOOL* pool) {
    // Both fields count bytes, not records.
    if (pool->mapping_used < pool->mapping_capacity)
        return true;
    const uint32_t capacity = pool->mapping_capacity + MAPPING_GROWTH * sizeof(OB_CONST_MAPPING);
    void* mapping = shr_subpool_realloc(ctx->heap, pool->mapping, capacity, pool->subpool);
    if (!mapping)
        return false;
    pool->mapping = static_cast<OB_CONST_MAPPING*>(mapping);
    pool->mapping_capacity = capacity;
    return true;
}

// A pool that has the next `size` bytes of the entry as its data where they lie, until it reserves some.
OB_CONPOOL* view_data(COB_THIS* ctx, uint32_t size, uint32_t growth, ShrSubpool subpool) {
    const uint8_t* bytes = ob_entry_take(ctx, size, OB_SECTION_CONPOOL);
    OB_CONPOOL* pool = bytes ? new_pool(ctx, growth, subpool) : nullptr;
    if (pool && size) {
        pool->data.store(const_cast<uint8_t*>(bytes), std::memory_order_relaxed); // which nobody writes to
        // `reserved` stays 0, which marks the bytes as borrowed. With no room left, the first
        // addition must go through reserve_data, which copies them before anything is written.
        pool->capacity = pool->used = size;
    }
    return pool;
}

// Gives the pool a copy of the data that it has from the entry. It is deleted when there is no memory.
OB_CONPOOL* copy_data(COB_THIS* ctx, OB_CONPOOL* pool) {
    if (!pool || reserve_data(ctx, pool, pool->used))
        return pool;
    ob_del_conpool(ctx, pool);
    return nullptr;
}

bool is_aligned(const OB_CONPOOL* pool) {
    // Offsets are aligned relative to the start of the pool, so the start itself must suit the
    // strictest kind present. Kinds come from the file; the remainder keeps an unknown one inside
    // the table.
    uintptr_t alignment = ALIGNMENT[OB_CONST_TEXT];
    for (const OB_CONST_MAPPING& constants :
         std::span(pool->mapping, pool->mapping_used / sizeof(OB_CONST_MAPPING)))
        alignment = std::max<uintptr_t>(alignment, ALIGNMENT[constants.kind % OB_CONST_KINDS]);
    return reinterpret_cast<uintptr_t>(pool->data.load(std::memory_order_relaxed)) % alignment == 0;
}

// Sizes in bytes. The data follows the header, then the mapping records.
struct StoredPoolHeader {
    uint32_t data;
    uint32_t mapping;
};
static_assert(sizeof(StoredPoolHeader) == 8);

// The same eight bytes per record, but with the kind first. Packing is needed because the offset
// then begins at byte 2.
struct [[gnu::packed]] OlderMapping {
    uint16_t kind;
    uint32_t offset;
    uint16_t count;
};
static_assert(sizeof(OlderMapping) == sizeof(OB_CONST_MAPPING));

OB_CONPOOL* view_pool(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    StoredPoolHeader header;
    if (!ob_entry_read(ctx, &header, OB_SECTION_CONPOOL) || header.mapping % sizeof(OB_CONST_MAPPING) != 0)
        return nullptr;
    OB_CONPOOL* pool = view_data(ctx, header.data, growth, subpool);
    if (pool && header.mapping) {
        // The mapping is copied even where the data is only viewed, so the pool owns it and can
        // enlarge or free it.
        pool->mapping = ob_entry_read_array<OB_CONST_MAPPING>(ctx, header.mapping / sizeof(OB_CONST_MAPPING),
                                                              subpool, OB_SECTION_CONPOOL);
        if (!pool->mapping) {
            ob_del_conpool(ctx, pool);
            return nullptr;
        }
        pool->mapping_used = pool->mapping_capacity = header.mapping;
    }
    return pool;
}

OB_CONPOOL* read_pool(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    return copy_data(ctx, view_pool(ctx, growth, subpool));
}

} // namespace

OB_CONPOOL* ob_init_conpool(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_init_conpool");
    OB_CONPOOL* pool = new_pool(ctx, growth, subpool);
    // The hash has to exist before the filler is added, so that the filler is entered in it as
    // well. Whatever fails, ob_del_conpool takes a null or half-built pool.
    if (pool)
        pool->untyped = shr_hash_create(ctx->heap, subpool, UNTYPED_BUCKETS, untyped_key, pool);
    if (!pool || !pool->untyped || ob_add_const_text(ctx, pool, FILLER) == OB_NO_CONST) {
        ob_del_conpool(ctx, pool);
        return nullptr;
    }
    return pool;
}

void ob_del_conpool(COB_THIS* ctx, OB_CONPOOL* pool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_del_conpool");
    if (!pool)
        return;
    if (pool->untyped)
        shr_hash_destroy(pool->untyped);
    // Viewed data belongs to the entry and is left alone. Addresses obtained from the pool's own
    // blocks, outgrown ones included, end here.
    if (has_own_data(pool))
        shr_subpool_free(ctx->heap, DataBlock::of(pool->data.load(std::memory_order_relaxed)));
    for (auto* block = static_cast<DataBlock*>(pool->outgrown); block;) {
        DataBlock* older = block->older;
        shr_subpool_free(ctx->heap, block);
        block = older;
    }
    shr_subpool_free(ctx->heap, pool->mapping);
    shr_subpool_free(ctx->heap, pool);
}

uint32_t ob_add_const_data(COB_THIS* ctx, OB_CONPOOL* pool, const void* data, OB_CONST_KIND kind,
                           uint32_t count, uint32_t size) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_add_const_data");
    const bool typed = kind != OB_CONST_TEXT;
    // Pools that were read have no hash, so text added to them is appended even if an equal one is
    // there.
    if (!typed && pool->untyped) {
        if (const void* equal = shr_hash_lookup(pool->untyped, {data, size}))
            return untyped_offset(equal);
    }

    // The negation wraps, which leaves the distance to the next multiple: 18 bytes used and an
    // alignment of 4 give a pad of 2 and offset 20. The count must fit the 16 bits of its mapping
    // record.
    const uint32_t pad = -pool->used % ALIGNMENT[kind];
    if (count > 0xFFFF || !grow_data(ctx, pool, pad, size) || (typed && !grow_mapping(ctx, pool)))
        return OB_NO_CONST;
    const uint32_t offset = pool->used + pad;
    // The pad lies within what ob_const_write stores, so it gets a defined value. The constant
    // must be in place before the hash insertion below, as untyped_key reads it from the pool.
    std::fill_n(ob_pool_data(pool, pool->used), pad, 0);
    std::copy_n(static_cast<const uint8_t*>(data), size, ob_pool_data(pool, offset));

    if (typed) {
        pool->mapping[pool->mapping_used / sizeof(OB_CONST_MAPPING)] = {offset, kind,
                                                                        static_cast<uint16_t>(count)};
        pool->mapping_used += sizeof(OB_CONST_MAPPING);
    } else if (pool->untyped &&
               shr_hash_insert(pool->untyped, untyped_entry(offset, size)) == SHR_HASH_FULL) {
        return OB_NO_CONST;
    }
    // Advanced last: when the hash refuses the entry, the bytes lie beyond `used` and the next
    // addition overwrites them.
    pool->used = offset + size;
    return offset;
}

uint32_t ob_add_const_text(COB_THIS* ctx, OB_CONPOOL* pool, const char16_t* text) {
    // Counts the terminator, so "ab" takes 6 bytes. The 64-bit size is tested before it is
    // narrowed.
    const uint64_t size = (std::char_traits<char16_t>::length(text) + 1) * sizeof(char16_t);
    return size > MAX_DATA
               ? OB_NO_CONST
               : ob_add_const_data(ctx, pool, text, OB_CONST_TEXT, 1, static_cast<uint32_t>(size));
}

const uint8_t* ob_checked_const(const OB_CONPOOL* pool, uint32_t reference, uint32_t size) {
    const uint32_t offset = reference & ~OB_GROUP_CONST;
    // Testing the offset first keeps the subtraction from wrapping. With 100 bytes used, 8 bytes
    // at offset 96 are refused because only 4 remain.
    return offset <= pool->used && size <= pool->used - offset ? ob_pool_data(pool, offset) : nullptr;
}

const char16_t* ob_checked_text(const OB_CONPOOL* pool, uint32_t reference) {
    const uint32_t offset = reference & ~OB_GROUP_CONST;
    if (offset % sizeof(char16_t) != 0 || offset >= pool->used)
        return nullptr;
    const char16_t* text = ob_pool_text(pool, offset);
    return std::char_traits<char16_t>::find(text, (pool->used - offset) / sizeof(char16_t), u'\0') ? text
                                                                                                   : nullptr;
}

uint32_t ob_texts_end(const OB_CONPOOL* pool) {
    // An odd last byte is ignored. With 13 bytes used there are 6 units; if the last zero is unit
    // 4, the result is 10. Without any zero it is 0.
    uint32_t units = pool->used / sizeof(char16_t);
    const char16_t* data = ob_pool_text(pool, 0);
    while (units > 0 && data[units - 1] != 0)
        --units;
    return units * sizeof(char16_t);
}

uint32_t ob_const_write(COB_THIS* ctx, const OB_CONPOOL* pool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_const_write");
    // Only the bytes in use are stored, not the spare capacity. Empty parts are left out, and the
    // readers know that from the sizes.
    const StoredPoolHeader header = {pool->used, pool->mapping_used};
    uint32_t error = ob_write(ctx, &header, sizeof header);
    if (!error && header.data)
        error = ob_write(ctx, ob_pool_data(pool, 0), header.data);
    if (!error && header.mapping)
        error = ob_write(ctx, pool->mapping, header.mapping);
    return error;
}

OB_CONPOOL* ob_const_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_const_read");
    return read_pool(ctx, growth, subpool);
}

OB_CONPOOL* ob_const_view(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_const_view");
    OB_CONPOOL* pool = view_pool(ctx, growth, subpool);
    // The entry's bytes serve directly only if they stay in memory and are aligned for the kinds
    // present; otherwise the pool gets its copy now.
    return pool && ob_entry_stays(ctx) && is_aligned(pool) ? pool : copy_data(ctx, pool);
}

bool ob_const_skip(COB_THIS* ctx) {
    StoredPoolHeader header;
    // Added in 64 bits, so that two large sizes can't wrap to a small one.
    return ob_entry_read(ctx, &header, OB_SECTION_CONPOOL) &&
           ob_entry_take(ctx, uint64_t{header.data} + header.mapping, OB_SECTION_CONPOOL);
}

OB_CONPOOL* ob_const_read_chg(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_const_read_chg");
    OB_CONPOOL* pool = read_pool(ctx, growth, subpool);
    if (pool) {
        for (OB_CONST_MAPPING& entry :
             std::span(pool->mapping, pool->mapping_used / sizeof(OB_CONST_MAPPING))) {
            // Rewriting in place is possible because both record forms have the same size and the
            // mapping is the pool's own copy.
            const auto older = std::bit_cast<OlderMapping>(entry);
            entry = {older.offset, older.kind, older.count};
        }
    }
    return pool;
}

OB_CONPOOL* ob_old_const_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_old_const_read");
    // This form has a single size before the data and no mapping, so the pool has no typed
    // records.
    uint32_t size;
    return ob_entry_read(ctx, &size, OB_SECTION_CONPOOL)
               ? copy_data(ctx, view_data(ctx, size, growth, subpool))
               : nullptr;
}
