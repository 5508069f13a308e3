// The cell's own operations: where its data is, what it starts with, what it owns, and its way into constant
// pools and back.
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

#include "kx_context.h"
#include "kx_export.h"

constexpr uint16_t OB_BORROWED = 0x4000;

// --- Types -------------------------------------------------------------------------------------------------

enum OT_TYPE_ATTR : uint32_t { OT_ATTR_OPEN = 0, OT_ATTR_NUMBER = 1, OT_ATTR_EXACT = 2, OT_ATTR_TEXT = 3 };

struct OB_TYPE_INFO {
    const char16_t* name; // in scripts; what scripts can't name begins with U+0001
    OT_TYPE_ATTR attribute;
    OB_STORAGE_KIND storage; // of a declared variable
    uint32_t data_size;      // of out-of-line data; 0 when each value has its own
    OB_CONST_KIND constant;  // which out-of-line data becomes

    bool is_out_of_line() const { return storage == OB_KIND_POINTER || storage == OB_KIND_CONSTANT; }
};
extern const OB_TYPE_INFO ob_type_table[OB_VALUE_TYPES];
inline const OB_TYPE_INFO& ob_type_info(uint16_t type) { // that of void for classes and unknown types
    return ob_type_table[type < OB_VALUE_TYPES ? type : 0];
}

struct OB_TYPE_NAME {
    const char16_t* name;
    uint16_t type;
};
constexpr uint32_t OB_TYPE_KEYWORDS = 30;
extern const OB_TYPE_NAME ob_type_keywords[OB_TYPE_KEYWORDS]; // in code-point order

KX_API uint16_t ot_type_node_flags(COB_THIS* ctx, OB_CLASS_KEY type_and_group);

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

// --- Initial values of variables, fields and elements ------------------------------------------------------
// These write what the cell's declaration says too, so they aren't for slots.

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

// --- Constants ---------------------------------------------------------------------------------------------

// A constant reference becomes an owned copy, or a borrowed pointer; the result is the data. Without the
// constant it is null. Arrays are made by ob_array_from_const.
KX_API void* ot_resolve_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);
KX_API void* ot_deref_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);
// The declaration that a constant of type CURSOR or PROC stands for; none when it isn't whole.
std::optional<OB_STATEMENT> ot_constant_statement(COB_THIS* ctx, OB_GROUP* group, const OBDATA& node);

// Into the current group's pool, giving the reference; `ok` is 0 when the pool refuses, with the cell as it
// was.
uint32_t ot_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok);       // frees the block
uint32_t ot_image_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok); // leaves it to its owner
// Makes a constant of another group's pool one that the current group can refer to.
void ot_image_make_indirect_const(COB_THIS* ctx, OBDATA* node, uint32_t group, uint32_t* ok);
