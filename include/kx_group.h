// Groups: compiled library entries in memory, and the table by which a session names them.
//
// A loaded group belongs to its loader's reference and is shared by all sessions with the same library list;
// what a session has of its own are the slot's shared variables and instances.
#pragma once

#include "kx_class.h"

struct OB_PROPERTY_SET;
struct OsModule;

enum OB_BUILD_STATE : uint16_t { OB_BUILD_NEW = 0, OB_BUILD_PARTIAL = 1, OB_BUILD_COMPLETE = 2 };
constexpr uint32_t OB_GROUP_VERSION = 0x3014E;
constexpr uint16_t OB_GROUP_IS_WINDOW = 0x0002;

struct OB_GROUP {
    uint32_t name;         // in the pool
    int64_t modified_time; // seconds since 1970
    int64_t ancestor_time;
    uint16_t flags;
    uint16_t id;         // OB_NO_GROUP while it has none
    LookSymTable shared; // the shared variables as stored
    OB_CONPOOL* pool;
    OB_TYPEDEF_TABLE* types;
    OB_GLBSYM_TABLE* globals;
    ShrSubpool subpool; // of everything in the group
    uint32_t version;
    bool shared_copied;
    uint16_t system_class; // of the main class
    std::atomic<OB_PROPERTY_SET*> properties;
    void* native_module;
    ShrList* extra_blocks;
    const char16_t* entry_name;         // in the group's sub-pool
    std::atomic<std::mutex*> first_use; // held while something in the group is built on its first use
    OsModule* code_module;              // with the functions of a group compiled to machine code
    OB_GROUP* reduced;                  // what was read of it before; callers may still have that
    // Classes in memory that inherit from another group's, whose structure they keep: it ends when whoever
    // made it and all of these have let go.
    std::atomic<OB_RUNTIME_CLASS*> heirs;
    std::atomic<uint32_t> holders = 1;

    const char16_t* name_text() const { return ob_pool_text(pool, name); }
    OB_BUILD_STATE build_state() const { return static_cast<OB_BUILD_STATE>(flags >> 2 & 7); }
    void set_build_state(OB_BUILD_STATE state) {
        flags = static_cast<uint16_t>((flags & ~0x1C) | state << 2);
    }
};

enum OB_LOAD_STATE : uint32_t {
    OB_LOAD_NONE = 0,
    OB_LOAD_REDUCED = 1, // header, global symbols and constants only
    OB_LOAD_PARTIAL = 2, // a partially built group
    OB_LOAD_FULL = 3,
};

enum OB_LOCK_STATE : uint32_t {
    OB_LOCK_READ = 0,
    OB_LOCK_SYSTEM = 1, // the shared system type group: never locked, unlocked or removed
    OB_LOCK_NONE = 2,
    OB_LOCK_WRITE = 3,
};

struct OB_GroupLoader;

// The one copy of a group that the sessions of a loader share. All but `group` and `load_state` belongs to
// the loader lock.
struct OB_GroupReference {
    uint16_t id = OB_NO_GROUP;
    char16_t* entry_name = nullptr;
    uint32_t count = 0; // slots that have it; the last one to let go ends the group
    std::atomic<OB_GROUP*> group = nullptr;
    std::atomic<OB_LOAD_STATE> load_state = OB_LOAD_NONE; // set after `group`, when that is ready for use
    OB_LOCK_STATE lock_state = OB_LOCK_NONE;
    bool sources_loaded = false;
    OB_GroupLoader* loader = nullptr; // null when a slot has outlived it
};

// The instances of a group's classes that the session has, each at an index that it keeps. A free entry holds
// the index of the next one, marked in bit 0.
struct OB_INSTANCE_LIST {
    ShrArray entries;    // of uintptr_t
    uint32_t first_free; // index + 1
    uint32_t live;

    OB_OBJECT* at(uint32_t index) const { // null for a free entry
        const uintptr_t entry = reinterpret_cast<const uintptr_t*>(entries.data)[index];
        return entry & 1 ? nullptr : reinterpret_cast<OB_OBJECT*>(entry);
    }
};

struct OB_LIBRARY {
    uint32_t kind; // 0 of the list, 1 the engine's own module, 2 outside the list
    char16_t* name;
    ShrList* ids; // of the groups from this library, each as id + 1
    ShrList* directory;
    bool marked;
};

struct OB_GROUP_SLOT {
    char16_t* entry_name;         // null: the slot is free
    OB_GroupReference* reference; // null: the group isn't loaded; written by ob_set_slot_reference
    OB_LIBRARY* library;
    int64_t modified_time;
    OB_LOCK_STATE lock_state;
    uint32_t sources_loaded;
    uint32_t lock_count;
    uint32_t validated; // the ancestors were found to fit; goes with the group
    uint32_t linked;    // by the last project link; stays
    uint32_t ships_whole;
    void* resolved_copy;
    LookSymTable* shared; // this session's values of the group's shared variables
    OB_INSTANCE_LIST instances;
    uint32_t used; // by the collector
};

// Slots never move, so a child runtime may use its parent's table while it grows. The table, the library list
// and what hangs on them lie in a sub-pool that is open to both threads.
constexpr uint32_t OB_SLOTS_PER_BLOCK = 256;
struct OB_GROUP_TABLE {
    std::atomic<uint32_t> count;
    uint32_t growth;
    ShrSubpool subpool;
    std::atomic<uint32_t> borrowers; // child runtimes: while there are any, no group leaves the table
    bool list_changes;               // the library list is being replaced
    ShrArray uninitialised;          // ids of the groups whose shared variables wait for their initial values
    OB_GROUP* set_aside;             // a group that a tool keeps while another one has its place
    OB_GROUP_SLOT* blocks[0x10000 / OB_SLOTS_PER_BLOCK];
};

// Null for an id beyond the table.
inline OB_GROUP_SLOT* ob_group_slot(const COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_TABLE* table = ctx->group_slots;
    if (!table || id >= table->count.load(std::memory_order_acquire))
        return nullptr;
    return &table->blocks[id / OB_SLOTS_PER_BLOCK][id % OB_SLOTS_PER_BLOCK];
}
