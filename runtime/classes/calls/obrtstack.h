// The runtime-instance stack from inside: what each call has set aside, and the slot for its result.
#pragma once

#include "kx_context.h"

struct OB_RTINST_FRAME {
    OB_RTINST_FRAME* next;  // in storage
    OB_RTINST_FRAME* below; // of the call before; in the debugger's view that needn't be the one in storage
    OB_OBJECT* instance;    // this and the native frame: those of the caller
    OBDATA* native_frame;
    uint32_t native_count;
    uint32_t number;          // in storage, from 0
    OB_VALUE_SLOT* stack_top; // when the call began
    OB_VALUE_SLOT result;
};

struct OB_RTINST_BLOCK {
    OB_RTINST_BLOCK* older;
    OB_RTINST_FRAME frames[20];
};

// The frames in use are those from the first one to `unused`, which always exists.
struct OB_RTINST_STACK {
    OB_RTINST_FRAME* first;
    OB_RTINST_FRAME* unused;
    OB_RTINST_FRAME* top; // null when no call is in progress
    OB_RTINST_BLOCK* blocks;
    struct OB_STACK_INDEX* index; // obstackindex.h
    uint32_t index_limit;
    struct OB_SAVED_VIEW* saved_views; // of the debugger that looks at a call below, the newest first
};

// Gives the context what the top frame has set aside, and makes the frame below the top one. Returns the
// frame, which stays in use, or null when there is none.
OB_RTINST_FRAME* ob_leave_rtinst_frame(COB_THIS* ctx);
