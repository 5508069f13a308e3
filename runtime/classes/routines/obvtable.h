// Virtual tables: the numbered slots by which a class's routines are called, its ancestors' included, and the
// map from system events to slots. A routine that overrides another keeps its slot, and new ones follow in
// the order of their prototypes.
//
// Libraries hold only the slots that a class defines itself, its overrides. A table is built aside and
// replaces the old one when it is complete: results are 1, or 0 with the class as it was. Functions compiled
// to machine code are bound to the same slots by the runtime classes (obrtclass.h).
#pragma once

#include "classes/instances/obrtclass.h"
#include "kx_export.h"

// Builds the table from the class's prototypes, which learn their slots.
uint32_t ob_build_proto_vtable(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor);
// The same, and the types of the ancestor's members become visible in the group; a status of 0, or the
// failure.
KX_API void ob_type_declare_vtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                                 uint32_t* status);

// Builds it from the ancestor's table and the overrides, which fit each other as long as no ancestor changed.
uint32_t ob_build_class_vtable(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor,
                               bool free_overrides);
uint32_t ob_build_class_vtables(COB_THIS* ctx, OB_GROUP* group,
                                bool free_overrides); // for the classes without a table
// Sets the class's override list and count; without memory the count alone.
void ob_collect_class_vtable_overrides(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor);
void ob_free_class_vtable_overrides(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor);
