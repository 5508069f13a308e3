// The compiled routines that a class itself defines, addressed by routine index. The top bit of an index is
// the caller's own mark. Deleted routines keep their index, with a record that isn't in use.
#pragma once

#include "kx_group.h"

constexpr uint16_t OB_ROUTINE_MARK = 0x8000;

OB_ROUTINE_LIST* ob_init_routlist(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // null without memory
// The first of `count` new entries, none of them in use; OB_NO_ID when the list can't take them. Entries
// move; a routine that is open for declarations stays open.
uint32_t ob_reserve_routines(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t count, ShrSubpool subpool);
uint32_t ob_add_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, bool mark, uint32_t prototype,
                        ShrSubpool subpool); // OB_NO_ID when refused
// For a routine declared again: without its variables, and with `full` also without code and constants. False
// without memory, with the routine deleted.
bool ob_reuse_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t routine, uint32_t prototype,
                      ShrSubpool subpool, bool full);

// Null for an index that the class doesn't have. `mark` may be null.
inline OB_ROUTINE_ENTRY* ob_fetch_routine(const OB_TYPE_DESCRIPT* descriptor, uint32_t routine, bool* mark) {
    if (mark)
        *mark = routine & OB_ROUTINE_MARK;
    const OB_ROUTINE_LIST* list = descriptor->routines;
    const uint32_t index = routine & (OB_ROUTINE_MARK - 1);
    return list && index < list->used ? &list->entries[index] : nullptr;
}

void ob_del_routine(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine);
void ob_del_routlist(COB_THIS* ctx, OB_ROUTINE_LIST* list);
uint32_t ob_routlist_clear_pcode(COB_THIS* ctx, OB_ROUTINE_LIST* list);

uint32_t ob_routlist_write(COB_THIS* ctx, const OB_ROUTINE_LIST* list); // 0 or an OB_LAST_ERROR
OB_ROUTINE_LIST* ob_routlist_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // null when damaged
bool ob_routlist_skip(COB_THIS* ctx); // false when the entry is cut short

// --- A call's own copy -------------------------------------------------------------------------------------
// Code, names and constants are shared with the routine; the variables are as declared, still without their
// initial values. The copy lies in a block of the caller's.

size_t ob_routine_copy_size(const OB_ROUTINE_ENTRY* routine);
OB_ROUTINE_ENTRY* ob_copy_routine_entry(const OB_ROUTINE_ENTRY* routine, void* place, ShrSubpool subpool);
void ob_free_routine_copy(COB_THIS* ctx, OB_ROUTINE_ENTRY* copy); // all but its block
