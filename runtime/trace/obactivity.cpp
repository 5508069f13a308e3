/*
 * Passes an error's number on to the common event function as an entry, once tracing is off; -1
 * travels as 0xFFFFFFFF.
 */
#include "h/obactivity.h"

#include "kx_trace.h"

uint32_t _ob_trace_event(COB_THIS* ctx, OB_ACTIVITY, OB_ACTIVITY_SIDE, uint32_t, uint32_t, uint32_t) {
    constexpr uint32_t NO_TRACE = 8;
    return KX_NOT_BUILT(ctx, "writing the execution trace", NO_TRACE);
}

uint32_t ob_trace_error(COB_THIS* ctx, int32_t number, const char16_t*) {
    ctx->trace_on = 0; // or its own error would be recorded too
    return _ob_trace_event(ctx, OB_ACTIVITY_ERROR, OB_ACTIVITY_ENTRY, static_cast<uint32_t>(number));
}
