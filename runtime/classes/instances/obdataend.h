// The short way to end an instance of which no event tells, and with which no other one ends
// (rt_ends_quietly): what it has is freed without a search for each value.
#pragma once

#include "classes/instances/obobjloc.h"

// Does so to an instance whose last holder has gone, if the stacks refer to nothing that it might have; who
// knows that they don't says so. False with nothing done when it has to end as every instance does.
bool ob_end_data(COB_THIS* ctx, OB_OBJECT* instance, bool is_on_no_stack = false);

// The same in two steps, for who knows that it ends quietly: whether nothing else is in the way, but for its
// last holder, and the end itself.
bool ob_can_end_at_once(COB_THIS* ctx, OB_OBJECT* instance, bool is_on_no_stack = false);
void ob_end_at_once(COB_THIS* ctx, OB_OBJECT* instance);

// Whether the value, which isn't an l-value, may be the instance or something that it has.
bool ob_may_have(OB_OBJECT_LOCAL* instance, const OBDATA& value);
