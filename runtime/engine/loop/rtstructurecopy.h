// Assigning a structure without making another one: the target's own takes over the values.
#pragma once

#include "classes/instances/obobjloc.h"
#include "engine/loop/rttextcells.h"

// Nobody can tell that the target has kept its instance, which nobody else may refer to. False when a handler
// has to assign the structure; some fields may have their new values then.
bool rt_overwrite_structure(COB_THIS* ctx, OB_OBJECT_LOCAL* kept, OB_OBJECT_LOCAL* value,
                            RT_BORROWERS borrowers);
