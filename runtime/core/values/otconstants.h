// The way of a cell's data into the constant pools of groups and routines, and back.
#pragma once

#include "core/values/ottypes.h"

#include <optional>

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
