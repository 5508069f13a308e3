// Assigning a structure without making another one: the target's own takes over the values.
#pragma once

#include "classes/instances/obobjloc.h"
#include "engine/loop/rttextcells.h"

// Nobody can tell that the target has kept its instance, which nobody else may refer to. A structure that
// only the slot has takes its place. False when the value is no structure, or a handler has to assign it;
// some fields may have their new values then.
bool rt_assign_structure(COB_THIS* ctx, OBDATA* target, const OBDATA* value, const RT_BORROWERS& borrowers);

// The array gets a new last element with the variable's structure, or with that itself if nobody reads the
// variable again. False with nothing changed when a handler has to see to it.
bool rt_append_structure(COB_THIS* ctx, const OB_NARRAY* array, OBDATA* variable, bool is_last_use);

// Copies values between instances of one class, from the field `first` on, into the blocks that the target's
// fields have. Gives the index of the first field that it leaves to the caller: it is neither a text, number
// or date nor a reference to nothing.
uint32_t rt_copy_plain_fields(COB_THIS* ctx, OBDATA* to, const OBDATA* from, uint32_t first, uint32_t count);
