// Calls that are posted: they run when the session executes its requests.
#pragma once

#include "classes/calls/obcallarg.h"
#include "engine/calls/rtroutine.h"
#include "h/obhost.h"

struct RT_POSTED_CALL {
    RT_CALL target; // without an instance: a routine of the class alone
    uint32_t vtable_id;
    uint32_t event;
    uint32_t count;
    uint32_t prepare = 0;
};

// The request holds the instance and owns the arguments, which were prepared to outlive their caller; both go
// with it, whether it was executed or not. Null without memory, with the arguments freed.
KX_API OB_REQUEST* create_posted_call_info(COB_THIS* ctx, const RT_POSTED_CALL& call,
                                           OB_PREPARED_CALL& prepared);
