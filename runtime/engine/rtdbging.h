// The debugger, as the interpreter sees it.
#pragma once

#include "kx_context.h"

// Whether the context has a list of breakpoints or of watchpoints, be it empty.
inline bool rt_is_debugged(const COB_THIS* ctx) {
    return ctx->watchpoints;
}

// Before each instruction of a debugged script that has lines, with `pc` still at the instruction. 1: run it,
// or go to `pending_jump` if that was set; 0: the block fails.
uint32_t rt_debug_line_hook(COB_THIS* ctx);

// The watchpoint on that cell, or null.
void* rt_find_watchpoint_for_address(COB_THIS* ctx, const OBDATA* cell);

inline bool rt_has_debugger(const COB_THIS* ctx) {
    return ctx->debugger_callback;
}
void rt_debug_exception(COB_THIS* ctx); // one has just become pending
void rt_debug_reset_hit_counts(COB_THIS* ctx);
void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level);
