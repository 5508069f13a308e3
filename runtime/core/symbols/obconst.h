// Constant pools: the names, literals and initial values of groups, routines and property lists, in the
// layout in which libraries store them. References are byte offsets and stay valid while the pool grows.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

OB_CONPOOL* ob_init_conpool(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // null without memory
void ob_del_conpool(COB_THIS* ctx, OB_CONPOOL* pool);

// Adds `count` items of a kind, `size` bytes in all, and gives their offset, or OB_NO_CONST when the pool
// can't grow. An untyped constant equal to an earlier one, byte for byte, is shared.
KX_API uint32_t ob_add_const_data(COB_THIS* ctx, OB_CONPOOL* pool, const void* data, OB_CONST_KIND kind,
                                  uint32_t count, uint32_t size);
KX_API uint32_t ob_add_const_text(COB_THIS* ctx, OB_CONPOOL* pool, const char16_t* text);

// The constant's address when `size` bytes from it lie in the pool, else null: for references read from a
// file.
const uint8_t* ob_checked_const(const OB_CONPOOL* pool, uint32_t reference, uint32_t size);
// The same for text, whose terminator must lie in the pool too.
const char16_t* ob_checked_text(const OB_CONPOOL* pool, uint32_t reference);
// Any text that begins at an even offset below this one has its terminator in the pool.
uint32_t ob_texts_end(const OB_CONPOOL* pool);

// The stored form, to and from the open entry. Writing gives 0 or an OB_LAST_ERROR; reading gives null when
// the entry is cut short or damaged.
uint32_t ob_const_write(COB_THIS* ctx, const OB_CONPOOL* pool);
OB_CONPOOL* ob_const_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool);
// The same for constants that running code never changes. Those of an entry that stays in memory aren't
// copied before one is added.
OB_CONPOOL* ob_const_view(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool);
bool ob_const_skip(COB_THIS* ctx); // false when the entry is cut short
OB_CONPOOL* ob_const_read_chg(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // mapping of older entries
OB_CONPOOL* ob_old_const_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool); // data alone
