/*
 * Answers the interpreter's debugger hooks. Where watchpoints would matter, or an exception or hit
 * counts are to be handled, it only reports that the feature isn't built.
 */
#include "engine/rtdbging.h"

#include "kx_trace.h"

uint32_t rt_debug_line_hook(COB_THIS* ctx) {
    // The list must exist here, as rt_is_debugged tells; it may be empty.
    if (!ctx->watchpoints->count)
        return 1;
    return KX_NOT_BUILT(ctx, "the debugger"), 0;
}

void* rt_find_watchpoint_for_address(COB_THIS* ctx, const OBDATA*) {
    if (ctx->watchpoints && ctx->watchpoints->count)
        KX_NOT_BUILT(ctx, "watchpoints");
    return nullptr;
}

void rt_debug_exception(COB_THIS* ctx) {
    ctx->debugger_callback = nullptr; // or it would be told of this error too
    KX_NOT_BUILT(ctx, "the debugger");
}

void rt_debug_reset_hit_counts(COB_THIS* ctx) {
    KX_NOT_BUILT(ctx, "the debugger");
}

void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t) {
    if (ctx->watchpoints->count)
        KX_NOT_BUILT(ctx, "watchpoints");
}
