// The shared variables of a group, made ready for its library.
#pragma once

#include "kx_group.h"

// The variables as the session has them, with whatever lies out of line as constants of the group's pool: so
// this comes before the pool is written. The session's own values stay live, instances are left out. A
// variable that is still as declared keeps its old constant, so that saving a group again changes nothing.
// Null when the pool refuses.
OB_LOOKUP* ob_storable_variables(COB_THIS* ctx, OB_GROUP* group, const LookSymTable* variables);
