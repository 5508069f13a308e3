// Routines found by name and by what they are to be called with; and classes named at run time.
#pragma once

#include "classes/calls/obsearch.h"

#include <vector>

// The cell that has the argument's value: itself, or the variable that it is a reference to; null when that
// isn't there.
const OBDATA* rt_argument_cell(COB_THIS* ctx, const OBDATA* argument);

// An argument as the search wants to know it. The bounds are the array's own. `group` is where the type of a
// null reference or an enumerated value is read.
OB_ACTUAL rt_describe_argument(COB_THIS* ctx, const OBDATA* argument, uint16_t group = OB_NO_GROUP);
// Gives an enumerated value or a null reference the type and group by which it is matched.
void rt_resolve_argument_type(COB_THIS* ctx, OBDATA* argument, uint16_t* group);
std::vector<OB_ACTUAL> rt_describe_arguments(COB_THIS* ctx, const RT_ARGUMENTS& arguments);

struct RT_FOUND_ROUTINE {
    OB_SEARCH_RESULT search;
    bool has_script; // functions always; events when the class that declares them has one
};
// 1 when a routine fits: the pair becomes the class that declares it. Access isn't checked.
KX_API uint32_t rt_find_routine_for_args(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                         const char16_t* name, bool event, const OB_ACTUAL* arguments,
                                         uint32_t count, RT_FOUND_ROUTINE* out);
uint32_t rt_find_routine_for_values(COB_THIS* ctx, OB_CLASS_REF type, const char16_t* name, bool event,
                                    const RT_ARGUMENTS& arguments, RT_FOUND_ROUTINE* out);

// The class that a name means where `handle` creates an instance of it: also one nested in the creating class
// or its ancestors. Without any the out handle is OB_NO_CLASS.
void ot_find_new_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                       OB_GROUP** out_group, uint16_t* out_handle);
