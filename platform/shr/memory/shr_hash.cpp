// A table is two arrays in one block: the nodes in the order in which they came, and the buckets, each with
// the index of the first node of its chain. There are as many of one as of the other. New nodes go to the end
// of their chain, which keeps entries with equal keys in order.
#include "shr/memory/shr_containers.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <string_view>

namespace {

constexpr uint32_t NONE = 0xFFFFFFFF;
constexpr uint32_t IN_USE = 0x80000000; // set in the hash of a node that has an entry

struct HashNode {
    void* entry;
    uint32_t hash;
    uint32_t next; // in the chain, or among the free nodes
};

} // namespace

struct ShrHash {
    ShrHeap* heap;
    ShrSubpool subpool;
    ShrKeyFunction key;
    const void* owner;

    HashNode* nodes;
    uint32_t* buckets;
    uint32_t capacity; // a power of two; 0 before the first entry
    uint32_t first_capacity;
    uint32_t used; // nodes behind these were never used
    uint32_t free;
    uint32_t count;

    uint32_t found;      // by the last shr_hash_find or shr_hash_find_next
    bool is_found_ahead; // that one was removed, and `found` is the next to be given
};

static std::string_view bytes_of(ShrKey key) {
    return {static_cast<const char*>(key.data), key.size};
}

static uint32_t hash_of(ShrKey key) {
    return static_cast<uint32_t>(std::hash<std::string_view>()(bytes_of(key))) | IN_USE;
}

static uint32_t& bucket_of(const ShrHash* hash, uint32_t code) {
    return hash->buckets[code & (hash->capacity - 1)];
}

// The first node of that key in a chain, from `index` on.
static uint32_t find_in_chain(const ShrHash* hash, uint32_t index, uint32_t code, ShrKey key) {
    for (; index != NONE; index = hash->nodes[index].next) {
        const HashNode& node = hash->nodes[index];
        if (node.hash == code && bytes_of(hash->key(node.entry, hash->owner)) == bytes_of(key))
            break;
    }
    return index;
}

static uint32_t find(const ShrHash* hash, uint32_t code, ShrKey key) {
    return hash->count ? find_in_chain(hash, bucket_of(hash, code), code, key) : NONE;
}

static void* entry_at(const ShrHash* hash, uint32_t index) {
    return index == NONE ? nullptr : hash->nodes[index].entry;
}

// Doubles the table. Each old chain divides into two that keep its order.
static bool grow(ShrHash* hash) {
    const uint32_t old_capacity = hash->capacity;
    const size_t capacity = old_capacity ? 2 * static_cast<size_t>(old_capacity) : hash->first_capacity;
    auto* nodes = static_cast<HashNode*>(
        shr_subpool_alloc(hash->heap, capacity * (sizeof(HashNode) + sizeof(uint32_t)), hash->subpool));
    if (!nodes)
        return false;
    auto* buckets = reinterpret_cast<uint32_t*>(nodes + capacity);
    std::fill_n(buckets, capacity, NONE);
    std::copy_n(hash->nodes, old_capacity, nodes);
    for (uint32_t bucket = 0; bucket < old_capacity; ++bucket) {
        uint32_t* ends[] = {&buckets[bucket], &buckets[bucket + old_capacity]};
        for (uint32_t index = hash->buckets[bucket]; index != NONE; index = nodes[index].next) {
            uint32_t*& end = ends[(nodes[index].hash & old_capacity) != 0];
            *end = index;
            end = &nodes[index].next;
        }
        *ends[0] = *ends[1] = NONE;
    }
    shr_subpool_free(hash->heap, hash->nodes);
    hash->nodes = nodes;
    hash->buckets = buckets;
    hash->capacity = static_cast<uint32_t>(capacity);
    return true;
}

static uint32_t add(ShrHash* hash, void* entry, uint32_t code) {
    uint32_t index = hash->free;
    if (index != NONE) {
        hash->free = hash->nodes[index].next;
    } else {
        if (hash->used == hash->capacity && !grow(hash))
            return SHR_HASH_FULL;
        index = hash->used++;
    }
    uint32_t* end = &bucket_of(hash, code);
    while (*end != NONE)
        end = &hash->nodes[*end].next;
    *end = index;
    hash->nodes[index] = {entry, code, NONE};
    ++hash->count;
    return SHR_HASH_ADDED;
}

static void* remove_at(ShrHash* hash, uint32_t index) {
    HashNode& node = hash->nodes[index];
    if (hash->found == index) {
        hash->found = find_in_chain(hash, node.next, node.hash, hash->key(node.entry, hash->owner));
        hash->is_found_ahead = true;
    }
    uint32_t* link = &bucket_of(hash, node.hash);
    while (*link != index)
        link = &hash->nodes[*link].next;
    *link = node.next;
    node.hash = 0;
    node.next = hash->free;
    hash->free = index;
    --hash->count;
    return node.entry;
}

ShrKey shr_text_key(const char16_t* text) {
    const std::u16string_view units(text);
    return {text, static_cast<uint32_t>(units.size() * sizeof(char16_t))};
}

ShrHash* shr_hash_create(ShrHeap* heap, ShrSubpool subpool, uint32_t buckets, ShrKeyFunction key,
                         const void* owner) {
    auto* hash = shr_new_record<ShrHash>(heap, subpool);
    if (hash) {
        hash->heap = heap;
        hash->subpool = subpool;
        hash->key = key;
        hash->owner = owner;
        hash->first_capacity = std::bit_ceil(std::clamp(buckets, 8u, 1u << 20));
        hash->free = hash->found = NONE;
    }
    return hash;
}

void shr_hash_destroy(ShrHash* hash) {
    if (!hash)
        return;
    shr_subpool_free(hash->heap, hash->nodes);
    shr_subpool_free(hash->heap, hash);
}

uint32_t shr_hash_insert(ShrHash* hash, void* entry) {
    const ShrKey key = hash->key(entry, hash->owner);
    const uint32_t code = hash_of(key);
    return find(hash, code, key) == NONE ? add(hash, entry, code) : SHR_HASH_PRESENT;
}

uint32_t shr_hash_insert_dup(ShrHash* hash, void* entry) {
    return add(hash, entry, hash_of(hash->key(entry, hash->owner)));
}

void* shr_hash_lookup(const ShrHash* hash, ShrKey key) {
    return entry_at(hash, find(hash, hash_of(key), key));
}

void* shr_hash_find(ShrHash* hash, ShrKey key) {
    hash->found = find(hash, hash_of(key), key);
    hash->is_found_ahead = false;
    return entry_at(hash, hash->found);
}

void* shr_hash_find_next(ShrHash* hash) {
    if (hash->found != NONE && !hash->is_found_ahead) {
        const HashNode& node = hash->nodes[hash->found];
        hash->found = find_in_chain(hash, node.next, node.hash, hash->key(node.entry, hash->owner));
    }
    hash->is_found_ahead = false;
    return entry_at(hash, hash->found);
}

void* shr_hash_remove_found(ShrHash* hash) {
    return hash->found == NONE || hash->is_found_ahead ? nullptr : remove_at(hash, hash->found);
}

bool shr_hash_remove(ShrHash* hash, const void* entry) {
    if (!hash->count)
        return false;
    uint32_t index = bucket_of(hash, hash_of(hash->key(entry, hash->owner)));
    while (index != NONE && hash->nodes[index].entry != entry)
        index = hash->nodes[index].next;
    if (index == NONE)
        return false;
    remove_at(hash, index);
    return true;
}

uint32_t shr_hash_count(const ShrHash* hash) {
    return hash->count;
}

void shr_hash_for_each(ShrHash* hash, bool (*visit)(void* entry, void* data), void* data) {
    for (uint32_t index = 0; index < hash->used; ++index) {
        const HashNode& node = hash->nodes[index];
        if (node.hash && !visit(node.entry, data))
            return;
    }
}
