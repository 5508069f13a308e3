#include "trace/obactivity.h"

#include "kx_trace.h"

uint32_t _ob_trace_event(COB_THIS* ctx, OB_ACTIVITY, OB_ACTIVITY_SIDE, uint32_t, uint32_t, uint32_t) {
    constexpr uint32_t NO_TRACE = 8;
    return KX_NOT_BUILT(ctx, "writing the execution trace"), NO_TRACE;
}
