// The compiled routines that a class itself defines, addressed by routine index. The top bit of an index is
// the caller's own mark. Deleted routines keep their index.
#pragma once

#include "kx_group.h"

constexpr uint16_t OB_ROUTINE_MARK = 0x8000;

OB_ROUTINE_LIST* ob_init_routlist(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool);
uint32_t ob_reserve_routines(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t count, ShrSubpool subpool);
uint32_t ob_add_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, bool mark, uint32_t prototype,
                        ShrSubpool subpool);
void ob_reuse_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t routine, uint32_t prototype,
                      ShrSubpool subpool, bool full);
OB_ROUTINE_ENTRY* ob_fetch_routine(const OB_TYPE_DESCRIPT* descriptor, uint32_t routine,
                                   bool* mark); // null: none
void ob_del_routine(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine);
void ob_del_routlist(COB_THIS* ctx, OB_ROUTINE_LIST* list);
uint32_t ob_routlist_clear_pcode(COB_THIS* ctx, OB_ROUTINE_LIST* list);
uint32_t ob_routlist_write(COB_THIS* ctx, OB_ROUTINE_LIST* list);
OB_ROUTINE_LIST* ob_routlist_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool);

// A call's own copy: code, names and constants are shared, the variables start anew.
OB_ROUTINE_ENTRY* ob_copy_routine_entry(COB_THIS* ctx, OB_GROUP* group, const OB_ROUTINE_ENTRY* routine,
                                        ShrSubpool subpool);
void ob_free_routine_copy(COB_THIS* ctx, OB_ROUTINE_ENTRY* copy);
