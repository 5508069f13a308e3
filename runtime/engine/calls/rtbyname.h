// Dynamic calls that a call site remembers (loop/rtsites.h): what the routine that was found makes of later
// arguments. All others are matched anew, with a search through the class's routines.
#pragma once

#include "engine/calls/rtroutine.h"

struct RT_CALL_SITE;

// Of the call instruction whose handler is running, the first time that it meets an instance of the class.
void rt_remember_by_name(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, const char16_t* name,
                         bool is_event, uint32_t count);

// Whether the site's routine takes the arguments. Those of a routine that is the only one of its name get the
// values and types that it declares, which is all the same to whoever else takes them in the end.
bool rt_fit_arguments(COB_THIS* ctx, const RT_CALL_SITE& site, OB_VALUE_SLOT* arguments, uint32_t count);
