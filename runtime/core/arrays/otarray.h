// Operations on whole script arrays: access, copies, and the conversions that run when an array is assigned
// to a declaration of another element type or shape.
//
// An array belongs to the cell that holds it. Element numbers count from 0 here; null stands for an element
// that isn't there. The type words of an array's elements are read in the group that its element type names.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API OBDATA* ot_array_index(COB_THIS* ctx, OB_NARRAY* array, uint32_t index); // a dynamic array grows to it
KX_API uint32_t ot_array_num_dimensions(COB_THIS* ctx, const OB_NARRAY* array);
KX_API uint32_t ot_array_num_items(COB_THIS* ctx, const OB_NARRAY* array);
KX_API uint32_t ot_is_array_unbounded(COB_THIS* ctx, const OB_NARRAY* array);

// Element flags that name no storage get that of the type. The elements have their initial values.
KX_API OB_NARRAY* ot_array_create_bounded(COB_THIS* ctx, uint32_t count, OB_CLASS_KEY element_type,
                                          uint16_t flags, uint32_t dimensions, const OB_BOUNDS* bounds);
KX_API OB_NARRAY* ot_array_create_unbounded(COB_THIS* ctx, OB_CLASS_KEY element_type, uint16_t flags);

// The shape of a bounded declaration.
struct OT_SHAPE {
    uint32_t count;
    uint32_t dimensions;
    const OB_BOUNDS* bounds;
};
// For callers that fill the cells themselves: they are still zero. Without a shape the array is unbounded and
// has `count` of them.
OB_NARRAY* ot_array_create_cells(COB_THIS* ctx, OB_CLASS_KEY element_type, uint16_t flags,
                                 const OT_SHAPE* shape, uint32_t count);

KX_API OB_NARRAY* ot_copy_array(COB_THIS* ctx, OB_NARRAY* array); // null after a run-time error
KX_API void ot_free_array(COB_THIS* ctx, OBDATA* node);
// Of a copied array with automatic instances both end with a script, so nobody may spare the copy. Structures
// have none, and don't count unless there are other automatic classes.
bool ot_has_automatic_instances(const OB_NARRAY* array);
KX_API uint32_t ot_reset_array(COB_THIS* ctx, OBDATA* node, uint32_t count); // a new empty one in its place

// A new array of elements of that type. The source stays the caller's, and null means that a run-time error
// was raised.
OB_NARRAY* ot_convert_bounded_to_bounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type,
                                         const OT_SHAPE& shape);
OB_NARRAY* ot_convert_bounded_to_unbounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type);
OB_NARRAY* ot_convert_unbounded_to_bounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type,
                                           const OT_SHAPE& shape);
OB_NARRAY* ot_convert_unbounded_to_unbounded(COB_THIS* ctx, OB_NARRAY* source, OB_CLASS_KEY type);
// The array that the ANY value holds is freed once it is converted or found unfit, and its word is cleared.
OB_NARRAY* ot_convert_any_to_bounded(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type, const OT_SHAPE& shape);
OB_NARRAY* ot_convert_any_to_unbounded(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type);
// For an array's cell, whose type is read in the group, gives the value the cell's type and shape. The value
// is the caller's own, and null after a run-time error.
bool ot_convert_for_cell(COB_THIS* ctx, const OBDATA* cell, const OB_GROUP* group, OBDATA* value);
// A new instance that nobody holds yet, its own fields filled from the elements in order.
KX_API OB_OBJECT* ot_convert_array_to_object(COB_THIS* ctx, OB_NARRAY* array, uint32_t handle);
