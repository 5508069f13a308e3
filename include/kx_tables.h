// The tables of names, constants and values that groups, classes, routines and variables are built from, and
// the exact bytes in which libraries hold them. What lies in memory only has its natural layout; stored
// records have a size that is checked here. All of it lives in sub-pools.
#pragma once

#include "kx_types.h"
#include "shr/memory/shr_containers.h"

#include <atomic>

// --- Constant pools ----------------------------------------------------------------------------------------

enum OB_CONST_KIND : uint16_t {
    OB_CONST_TEXT = 0, // wide strings and blobs; the only kind without a mapping entry
    OB_CONST_U16 = 1,
    OB_CONST_U32 = 2,
    OB_CONST_U32_SECOND = 3,
    OB_CONST_DOUBLE = 4,
    OB_CONST_DECIMAL = 5,
    OB_CONST_DATETIME = 6,
    OB_CONST_RECORD_7 = 7,
    OB_CONST_ARRAYDEF = 8,
    OB_CONST_STATEMENT = 9,
    OB_CONST_WORDS = 10,
    OB_CONST_RECORD_11 = 11,
    OB_CONST_RECORD_12 = 12,
    OB_CONST_RECORD_13 = 13,
    OB_CONST_RECORD_14 = 14,
    OB_CONST_NODES = 15,
    OB_CONST_RECORD_16 = 16,
    OB_CONST_INDIRECT_FUNCTIONS = 17,
    OB_CONST_RECORD_18 = 18,
    OB_CONST_ARRAY = 19,
    OB_CONST_U32_THIRD = 20,
    OB_CONST_INDIRECT = 21,
    OB_CONST_U16_SECOND = 22,
    OB_CONST_LONGLONG = 23,
    OB_CONST_KINDS = 24,
};

// A constant reference is an offset into a pool. Bit 31 tells whose: set, the group's; clear, that of the
// open routine. Names carry it as a mark without meaning, so it is always masked off.
constexpr uint32_t OB_GROUP_CONST = 0x80000000;
constexpr uint32_t OB_NO_CONST = 0xFFFF;

struct OB_CONST_MAPPING {
    uint32_t offset;
    uint16_t kind;
    uint16_t count;
};
static_assert(sizeof(OB_CONST_MAPPING) == 8);

// A pool's data block is replaced when it grows, but the old one stays readable until the pool ends: other
// sessions, and callers who hold a name, may still point into it.
struct OB_CONPOOL {
    uint32_t capacity; // of the data, in whole growth steps; what is really reserved may be more
    uint32_t mapping_capacity;
    std::atomic<uint8_t*> data;
    OB_CONST_MAPPING* mapping;
    uint32_t growth;
    uint32_t used;
    uint32_t mapping_used; // bytes
    ShrSubpool subpool;
    ShrHash* untyped; // finds equal untyped constants; null in pools read from a library
    uint32_t reserved;
    void* outgrown; // data blocks kept for those who still read them, chained through their first word
};

inline uint8_t* ob_pool_data(const OB_CONPOOL* pool, uint32_t reference) {
    return pool->data.load(std::memory_order_acquire) + (reference & ~OB_GROUP_CONST);
}
inline const char16_t* ob_pool_text(const OB_CONPOOL* pool, uint32_t reference) {
    return reinterpret_cast<const char16_t*>(ob_pool_data(pool, reference));
}

// --- Symbols -----------------------------------------------------------------------------------------------

// An entry of a lookup table: a name with its cell. The class table, routine names and enumerated values use
// the same record with meanings of their own.
struct OB_LOOKUP_ENTRY {
    uint16_t declaration;
    uint16_t reserved;
    uint32_t extra; // reference of more data in the pool, such as an array definition; OB_NO_CONST without
    uint32_t name;  // reference of the name in the pool
    OBDATA node;    // OB_DEFINED in its flags: the entry exists

    bool is_defined() const { return node.flags & OB_DEFINED; }
};
static_assert(sizeof(OB_LOOKUP_ENTRY) == 32);

struct OB_STORED_LOOKUP_ENTRY {
    uint16_t declaration;
    uint16_t reserved;
    uint32_t extra;
    uint32_t name;
    OB_STORED_NODE node;
};
static_assert(sizeof(OB_STORED_LOOKUP_ENTRY) == 20);

struct OB_SYMTAB; // finds the ids of a name

// There is always one entry more than `used`, and it is undefined.
struct OB_LOOKUP {
    OB_LOOKUP_ENTRY* entries;
    uint32_t allocated;
    uint32_t used;   // one more than the highest id
    uint32_t growth; // entries
    OB_CONPOOL* pool;
    ShrSubpool subpool;
};
constexpr uint32_t OB_LOOKUP_MAX_STORED = 3276; // entries; the stored size in bytes has 16 bits

// Names indexed by 16-bit ids. The symbol table is built when a name is first looked for, so tables that are
// only used by id never pay for it.
struct LookSymTable {
    uint16_t lookup_growth; // as stored; the tables grow by at least 1
    uint16_t pool_growth;
    uint32_t buckets;
    OB_LOOKUP* lookup;
    OB_CONPOOL* pool;
    std::atomic<OB_SYMTAB*> symtab;
};

// The entry, or null for an id that the table doesn't define.
inline OB_LOOKUP_ENTRY* ob_looksym_entry(const LookSymTable* table, uint32_t id) {
    OB_LOOKUP* lookup = table->lookup;
    return lookup && id < lookup->used && lookup->entries[id].is_defined() ? &lookup->entries[id] : nullptr;
}
inline const char16_t* ob_looksym_name(const LookSymTable* table, const OB_LOOKUP_ENTRY* entry) {
    return ob_pool_text(table->pool, entry->name);
}

// --- Global symbols ----------------------------------------------------------------------------------------

enum OB_GLBSYM_KIND : uint16_t { OB_GLBSYM_VAR = 0, OB_GLBSYM_CLASS = 1, OB_GLBSYM_FUNC = 2 };
enum OB_GLBSYM_SCOPE : uint16_t { OB_GLBSYM_REFERENCE = 0, OB_GLBSYM_DECLARATION = 1 };
constexpr uint16_t OB_GLBSYM_RESOLUTION = 0x0060; // bits 5-6
constexpr uint16_t OB_GLBSYM_RESOLVED = 0x0020;
constexpr uint16_t OB_GLBSYM_ACCESS_LOWERED = 0x0400;
constexpr uint16_t OB_GLBSYM_AUTOMATIC = 0x0800; // the class is autoinstantiated

// A name that the group shares with others: one that it declares, or one that it refers to.
struct OB_GLBSYM_ENTRY {
    uint32_t name;
    uint16_t group; // classes and resolved references: the defining group
    uint16_t type;  // classes: their system ancestor; variables: their type; functions: their class
    uint16_t id;    // classes: the class handle; resolved references: the id in the defining group
    uint16_t flags;

    OB_GLBSYM_KIND kind() const { return static_cast<OB_GLBSYM_KIND>(flags & 7); }
    OB_GLBSYM_SCOPE scope() const { return static_cast<OB_GLBSYM_SCOPE>(flags >> 3 & 3); }
    uint16_t access() const { return flags >> 7 & 7; }
    bool is_resolved() const { return (flags & OB_GLBSYM_RESOLUTION) == OB_GLBSYM_RESOLVED; }
};
static_assert(sizeof(OB_GLBSYM_ENTRY) == 12);

struct OB_GLBSYM_TABLE {
    OB_GLBSYM_ENTRY* entries;
    uint32_t capacity;
    uint32_t used;
    uint32_t growth; // entries
    ShrSubpool subpool;
};

// --- Arrays ------------------------------------------------------------------------------------------------

struct OB_BOUNDS {
    int32_t lower;
    int32_t upper;
};

// The declaration of an array: header, flags, then one pair of bounds per dimension. Also its stored form.
struct OB_ARRAYDEF {
    uint16_t header; // bits 14-15: 0 for unbounded; the rest: number of dimensions
    uint16_t flags;  // of the elements

    bool is_bounded() const { return header >> 14; }
    uint32_t dimensions() const { return header & 0x3FFF; }
    OB_BOUNDS* bounds() { return reinterpret_cast<OB_BOUNDS*>(this + 1); }
    const OB_BOUNDS* bounds() const { return reinterpret_cast<const OB_BOUNDS*>(this + 1); }
};
static_assert(sizeof(OB_ARRAYDEF) == 4 && sizeof(OB_BOUNDS) == 8);

// Elements in blocks that never move, so that holders and packets may point at them while the array grows.
struct OB_DYNARRAY;
using OB_DYNARRAY_INIT = bool (*)(COB_THIS* ctx, OB_DYNARRAY* array, void* element); // false ends the growing

struct OB_DYNARRAY {
    COB_THIS* alloc_obthis;
    ShrSubpool alloc_subpool;
    uint16_t elementSize;
    uint32_t usedSize;
    uint32_t numBlocks;
    OB_DYNARRAY_INIT init;
    OB_NARRAY* owner;
    uint8_t** blocks;
};

enum OB_NARRAY_KIND : uint16_t { OB_NARRAY_STATIC = 0, OB_NARRAY_DYNAMIC = 1 };
using OB_NARRAY_INIT = bool (*)(COB_THIS* ctx, OB_NARRAY* array, void* element);

// An array value. A static one is a single block: this header, the bounds, the elements, the null flags.
struct OB_NARRAY {
    OB_CLASS_KEY element_type; // OB_NO_GROUP for built-in types
    OB_NARRAY_KIND kind;
    uint16_t flags; // OB_NULL: the whole array is null; the rest: of the elements
    uint32_t count; // static arrays; dynamic ones count in their OB_DYNARRAY
    uint16_t element_size;
    uint16_t dimensions;
    OB_NARRAY_INIT init;
    union {
        uint8_t* elements;    // static
        OB_DYNARRAY* dynamic; // dynamic
    };
    union {
        uint32_t* null_flags;
        OB_DYNARRAY* dynamic_null_flags;
    };
    uint16_t owns_values; // freeing the array frees the elements' data
    uint16_t unused[3];

    OB_BOUNDS* bounds() { return reinterpret_cast<OB_BOUNDS*>(this + 1); }
    const OB_BOUNDS* bounds() const { return reinterpret_cast<const OB_BOUNDS*>(this + 1); }
    uint32_t used() const { return kind == OB_NARRAY_DYNAMIC ? dynamic->usedSize : count; }
};
static_assert(sizeof(OB_NARRAY) % alignof(OBDATA) == 0);

// The constant of kind OB_CONST_ARRAY: this, the bounds, then an OB_STORED_NODE per element.
struct OB_STORED_ARRAY {
    OB_CLASS_KEY element_type;
    uint16_t kind;
    uint16_t flags;
    uint32_t count;
    uint16_t element_size; // 8
    uint16_t dimensions;
    uint32_t zero[3];
    uint16_t owns_values;
    uint16_t reserved;
};
static_assert(sizeof(OB_STORED_ARRAY) == 32);
