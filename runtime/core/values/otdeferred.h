// Data that loses its owner while the evaluation stack still reads it.
//
// A push borrows the variable's text or array, and what runs before the slot is used up can assign to the
// variable or end its instance: `name + rename()`. Such data is kept, and freed when a block ends and no slot
// has it any more.
#pragma once

#include "kx_context.h"

// Whether the evaluation stack reads the node's data from where it lies.
bool ot_is_borrowed(COB_THIS* ctx, const OBDATA* node);

// Before the node's text, blob, date or array is freed: true when it has been taken over instead.
bool ot_defer_if_borrowed(COB_THIS* ctx, const OBDATA* node);
// False when no slot borrows anything, so that a lot of data can be freed without asking for each. Arrays are
// to be asked for all the same.
bool ot_may_be_borrowed(const COB_THIS* ctx);
void ot_release_deferred(COB_THIS* ctx); // what is no longer borrowed; can run destructors
