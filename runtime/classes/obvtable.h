// Virtual tables: the numbered slots by which a class's routines are called, its ancestors' included, and the
// map from system events to slots. A routine that overrides another keeps its slot.
#pragma once

#include "classes/obrtclass.h"

uint32_t ob_build_proto_vtable(COB_THIS* ctx, OB_GROUP* group,
                               OB_TYPE_DESCRIPT* descriptor); // from prototypes
void ob_type_declare_vtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                          uint32_t* status);
uint32_t ob_build_class_vtable(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor,
                               bool free_overrides);
uint32_t ob_build_class_vtables(COB_THIS* ctx, OB_GROUP* group, bool free_overrides); // from stored overrides
// Before a class is written: sets its override list and count.
void ob_collect_class_vtable_overrides(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor);
KX_API OB_NATIVE_FUNCTION ob_get_func_vtable_entry(COB_THIS* ctx, OB_OBJECT* instance, uint32_t slot);
