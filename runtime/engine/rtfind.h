// Routines found by name and by what they are to be called with.
#pragma once

#include "classes/obsearch.h"

// The cell that has the argument's value: itself, or the variable that it is a reference to; null when that
// isn't there.
const OBDATA* rt_argument_cell(COB_THIS* ctx, const OBDATA* argument);

// An argument as the search wants to know it. The bounds are the array's own. `group` is where the type of a
// null reference or an enumerated value is read.
OB_ACTUAL rt_describe_argument(COB_THIS* ctx, const OBDATA* argument, uint16_t group = OB_NO_GROUP);

struct RT_FOUND_ROUTINE {
    OB_SEARCH_RESULT search;
    bool has_script; // functions always; events when the class that declares them has one
};
// 1 when a routine fits: the pair becomes the class that declares it. Access isn't checked.
uint32_t rt_find_routine_for_args(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                  bool event, const OB_ACTUAL* arguments, uint32_t count,
                                  RT_FOUND_ROUTINE* out);
