// The cell's own operations: where its data is, what it starts with, what it owns, and its way into constant
// pools and back.
//
// A cell owns the out-of-line data that it points to, unless that is the slot's own room or lies in the
// evaluation stack. Blocks live in the context's l-value sub-pool. Class handles are read in the group given.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

struct OB_TYPE_NAME {
    const char16_t* name;
    uint16_t type;
};
constexpr uint32_t OB_TYPE_KEYWORDS = 30;
extern const OB_TYPE_NAME ob_type_keywords[OB_TYPE_KEYWORDS]; // in code-point order
extern const char16_t* const ob_type_names[OB_VALUE_TYPES];

// The cell's value word, or the address of the constant that it refers to.
KX_API uintptr_t ot_get_valptr(COB_THIS* ctx, const OBDATA* node);
KX_API uintptr_t ot_get_valptr_in_pool(COB_THIS* ctx, const OBDATA* node, uint32_t group);
uintptr_t ot_get_valptr_in_group(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group);
uint32_t ot_node_data_size(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group);

KX_API void ot_init_data_node(COB_THIS* ctx, OBDATA* node, uint16_t type, uint16_t flags);
KX_API uint16_t ot_type_node_flags(COB_THIS* ctx, OB_CLASS_KEY type_and_group);
KX_API OB_STORAGE_KIND ot_type_storage_kind(COB_THIS* ctx, OB_GROUP* group, uint16_t type);
KX_API void ot_init_node_of_type(COB_THIS* ctx, OBDATA* node, uint16_t type);
void ot_init_node_value(COB_THIS* ctx, OBDATA* node, OB_GROUP* group, ShrSubpool subpool);
KX_API void ot_init_var_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);

KX_API void ot_free_val_ptr(COB_THIS* ctx, OBDATA* node); // built-in data; clears the value word
KX_API void ot_free_out_node(COB_THIS* ctx,
                             OBDATA* node); // whatever the cell owns; can run a destructor script

// A constant reference becomes an owned copy, or a borrowed pointer; the result is the data.
KX_API void* ot_resolve_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);
KX_API void* ot_deref_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node);
KX_API void ot_dup_node_data(COB_THIS* ctx, OBDATA* node); // gives the cell a copy of its own

// Into the current group's pool, giving the reference; `ok` is 0 when the pool refuses, with the cell as it
// was.
uint32_t ot_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok);       // frees the block
uint32_t ot_image_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok); // leaves it to its owner
void ot_image_make_indirect_const(COB_THIS* ctx, OBDATA* node, uint32_t group, uint32_t* ok);
void* ot_copy_const_from_group(COB_THIS* ctx, OBDATA* node, uint32_t group);
