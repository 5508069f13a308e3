// The execution trace: a record of what a session's scripts do, for the profiler.
#pragma once

#include "kx_context.h"

enum OB_ACTIVITY : uint32_t {
    OB_ACTIVITY_CALL = 1,    // class key, vtable id, instance
    OB_ACTIVITY_CREATE = 5,  // class key, instance
    OB_ACTIVITY_DESTROY = 6, // the same
    OB_ACTIVITY_COLLECT = 10,
};
enum OB_ACTIVITY_SIDE : uint32_t { OB_ACTIVITY_ENTRY = 1, OB_ACTIVITY_EXIT = 2 };

// What `trace_ctx` points to begins with this.
struct OB_ACTIVITY_TRACE {
    uint32_t activities; // the kinds to record: bit 1 << kind
};

// Instances are told by their serial number. 1, or why nothing was written.
uint32_t _ob_trace_event(COB_THIS* ctx, OB_ACTIVITY activity, OB_ACTIVITY_SIDE side, uint32_t first = 0,
                         uint32_t second = 0, uint32_t third = 0);

inline bool ob_traces_activity(const COB_THIS* ctx, OB_ACTIVITY activity) {
    return ctx->trace_on &&
           static_cast<const OB_ACTIVITY_TRACE*>(ctx->trace_ctx)->activities & 1u << activity;
}
