// Operators and checks for values whose type is known only at run time. The opcodes on ANY call them, and so
// do groups compiled to machine code.
//
// All answer 1, or what raising their error answered; after an operand of an unfit type or an array no result
// is written. The result may be the left operand. A DOUBLE, LONGLONG or DEC result lies in the room of a slot
// of the evaluation stack; any other cell gets a new block, unless the result is null.
//
// Text, blobs and dates that are joined or compared are freed, also beside a null, and their cells cleared.
// All other data stays the caller's.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// --- Arithmetic --------------------------------------------------------------------------------------------
// Numbers are computed in the type that ot_operand_type gives them.

KX_API uint32_t ot_add_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right); // joins too
KX_API uint32_t ot_sub_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_mul_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_div_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_pow_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_mod_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
// Also of texts, dates and times.
KX_API uint32_t ot_min_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_max_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);

KX_API uint32_t ot_neg_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand);
KX_API uint32_t ot_abs_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand);
KX_API uint32_t ot_ceiling_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand);

// The number changes where it is, in the cell or in its block; a constant gets a block first.
KX_API uint32_t ot_incr_any(COB_THIS* ctx, OBDATA* value);
KX_API uint32_t ot_decr_any(COB_THIS* ctx, OBDATA* value);

KX_API uint32_t ot_and_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_or_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_not_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand);

// Gives the cell a text, blob, date or array of its own; when that fails it is null. Always 1.
KX_API uint32_t ot_duplicate_any(COB_THIS* ctx, OBDATA* value);

// --- Comparisons -------------------------------------------------------------------------------------------
// A character, and an array of them, is compared with a string as the text that it makes. Structures are
// equal by their fields. An unfit array gives false.

KX_API uint32_t ot_eq_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_ne_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_gt_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_lt_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_ge_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);
KX_API uint32_t ot_le_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right);

// The smaller or the greater of two values that aren't numbers.
uint32_t ot_choose_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right, bool greater);

// --- Their errors ------------------------------------------------------------------------------------------

uint32_t ot_any_unfit_pair(COB_THIS* ctx, const OBDATA* left, const OBDATA* right);
uint32_t ot_any_unfit_operand(COB_THIS* ctx, const OBDATA* operand);
uint32_t ot_any_not_convertible(COB_THIS* ctx, OB_GROUP* from_group, uint16_t from, OB_GROUP* to_group,
                                uint16_t to);
// To a built-in type; an ANY that was never given a value has a message of its own.
KX_API uint32_t rt_any_conversion_error(COB_THIS* ctx, uint16_t from, uint16_t to);
