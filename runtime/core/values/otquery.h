// Equality of values, arrays and structures; and stores into the fields of instances for callers outside the
// script.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

// How a null compares: with nothing, not even with another null. The result is null too, which a condition
// takes for false. The other operators on two values have the same rule, but for "or".
constexpr bool ot_either_null(const OBDATA& a, const OBDATA& b) {
    return (a.flags | b.flags) & OB_NULL;
}

// Whether it is compared by its fields. The flags don't tell that of a structure that was `this`.
bool ot_is_structure(const OBDATA& value);

// 1 or 0; `null` receives 1 when a null value was met, and then the result means nothing.
// Null elements in arrays of ANY are compared like the others, and don't count for that.
KX_API uint32_t ot_is_value_eq(COB_THIS* ctx, const OBDATA* a, const OBDATA* b,
                               uint32_t* null); // of one type
KX_API uint32_t ot_is_array_eq(COB_THIS* ctx, OB_NARRAY* a, OB_NARRAY* b, uint32_t* null);
KX_API uint32_t ot_is_struct_eq(COB_THIS* ctx, OB_OBJECT* const* a, OB_OBJECT* const* b, uint32_t* null);
// The out-of-line values of two nodes of one type. One that is null or has no data equals only its like; as a
// number it is 0.
uint32_t ot_is_node_value_eq(COB_THIS* ctx, const OBDATA* a, const OBDATA* b);

// 1, or 0 for what isn't there or refuses; then the value's data is still the caller's. Items count from 1.
KX_API uint32_t ot_set_obinst_var(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* value);
KX_API uint32_t ot_set_obinst_array_item(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item,
                                         OBDATA* value);
uint32_t ot_set_array_item(COB_THIS* ctx, const OBDATA* cell, uint32_t item, OBDATA* value);
