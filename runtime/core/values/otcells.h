// The cell's own operations: where its data is, what it starts with, and what it owns.
//
// A cell owns the out-of-line data that it points to, unless that is the slot's own room, lies in the
// evaluation stack, or is another's. A cell that points to a pool's or a variable's data carries OB_BORROWED
// in its flags: whoever puts the address there sets the mark, it goes wherever the flags go with the address,
// and it ends with the address. Freeing such a cell frees nothing. Data is taken over with ot_take_value
// (core/values/otassign.h), which copies what isn't the cell's own.
//
// Blocks live in the context's l-value sub-pool. Class handles are read in the group given. The functions
// that make a value give 0 without memory; the cell then is null and owns nothing.
#pragma once

#include "core/values/ottypes.h"

constexpr uint16_t OB_BORROWED = 0x4000;

// --- Data --------------------------------------------------------------------------------------------------

// The cell's value word, or the address of the constant that it refers to; 0 for one that isn't whole.
KX_API uintptr_t ot_get_valptr(COB_THIS* ctx, const OBDATA* node);
uintptr_t ot_get_valptr_in_group(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group);
// As the data lies in a pool. An OB_STATEMENT is larger than its constant.
uint32_t ot_node_data_size(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group);

// The out-of-line data behind the cell, null when there is none.
inline const void* ot_node_data(COB_THIS* ctx, const OBDATA* node) {
    if (node->storage() == OB_KIND_POINTER)
        return node->data;
    return node->storage() == OB_KIND_CONSTANT ? reinterpret_cast<const void*>(ot_get_valptr(ctx, node))
                                               : nullptr;
}

// Whether it has data that can be copied and stored as it is: no array, instance or packet.
bool ot_has_built_in_data(const OBDATA* node);
void* ot_copy_data(COB_THIS* ctx, uint16_t type, const void* data); // in the sub-pool of script values

// --- Initial values of variables, fields and elements ------------------------------------------------------
// Initialising writes what the cell's declaration says too, so it isn't for slots.

KX_API void ot_init_data_node(COB_THIS* ctx, OBDATA* node, uint16_t type, uint16_t flags);
uint32_t ot_init_node_value(COB_THIS* ctx, OBDATA* node, OB_GROUP* group, ShrSubpool subpool);
// From the declaration: a constant is copied, any other value made anew. Arrays are made by ob_init_array.
KX_API uint32_t ot_init_var_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);

// --- Ownership ---------------------------------------------------------------------------------------------

bool ot_owns_data(const COB_THIS* ctx, const OBDATA* node);
// Whether it is a slot or its room. Such memory isn't allocated and never freed.
inline bool ot_lies_on_stack(const COB_THIS* ctx, const void* address) {
    const auto* slot = static_cast<const OB_VALUE_SLOT*>(address);
    return slot >= ctx->stack_base && slot < ctx->stack_base + ctx->stack_capacity;
}
KX_API uint32_t ot_dup_node_data(COB_THIS* ctx, OBDATA* node); // gives the cell a copy of its own

KX_API void ot_free_val_ptr(COB_THIS* ctx, OBDATA* node); // built-in data; clears the value word
// Whatever the cell owns; can run a destructor script.
KX_API void ot_free_out_node(COB_THIS* ctx, OBDATA* node);
