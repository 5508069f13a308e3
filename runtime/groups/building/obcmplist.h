// What a build has to compile and in which order, and who inherits from whom: told from what the compiled
// groups of the session's library list say about themselves.
//
// The lists are the caller's; null with a count of 0 when they are empty. Making the ordered list or a
// hierarchy removes the session's unlocked groups.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// --- Sources to compile ------------------------------------------------------------------------------------

struct OB_CMPLIST_ITEM {
    char16_t* library;
    char16_t* entry; // of the source: w_main.srw
};

enum OB_BUILD_KIND : uint32_t {
    OB_BUILD_INCREMENTAL = 0,
    OB_BUILD_FULL = 1,           // also what is up to date; the Rowboard sources come first
    OB_BUILD_WITH_ROWBOARDS = 2, // incremental, behind the Rowboard sources; as is any other value
};

// Why some entries of the list are there.
constexpr uint32_t OB_INCONSISTENT_VERSION = 1; // unreadable, of an older format, or the build is a full one
constexpr uint32_t OB_INCONSISTENT_BUILD = 2;   // partially built, or without an ancestor

// The sources of the compiled entries that are out of date, each behind those that it inherits from. Times
// count whole seconds, so a change in the very second in which others were compiled isn't noticed.
KX_API OB_CMPLIST_ITEM* ob_build_ordered_compile_list(COB_THIS* ctx, uint32_t build_kind, uint32_t* count,
                                                      uint32_t* inconsistencies);
// A rebuild from scratch takes all sources, library by library. This DELETES the compiled entries that have
// one.
KX_API OB_CMPLIST_ITEM* ob_build_compile_list(COB_THIS* ctx, uint32_t* count);
KX_API void ob_free_ordered_compile_list(COB_THIS* ctx, OB_CMPLIST_ITEM* items,
                                         uint32_t count); // either list

// --- Inheritance -------------------------------------------------------------------------------------------

constexpr uint32_t OB_NO_PARENT = 0xFFFF;

struct OB_HIERLIST_ITEM {
    char16_t* name; // without extension
    uint16_t group;
    uint16_t handle;
    uint32_t parent; // an earlier item; OB_NO_PARENT for heirs of system classes
};

// All user objects, applications, windows or menus, ancestors first. Empty for any other system class.
KX_API OB_HIERLIST_ITEM* ob_build_hierarchy_list(COB_THIS* ctx, uint32_t* count, uint32_t system_class);
KX_API void ob_free_hierarchy_list(COB_THIS* ctx, OB_HIERLIST_ITEM* items, uint32_t count);

// --- The callbacks of the hash tables in which the entries met are kept meanwhile --------------------------

KX_API ShrKey ob_get_cmplist_hash_key(const void* node, const void* owner);
KX_API bool ob_clear_cmplist_hash_node(void* node, void* ctx);
KX_API ShrKey ob_get_hierlist_hash_key(const void* node, const void* owner);
KX_API bool ob_clear_hierlist_hash_node(void* node, void* ctx);
