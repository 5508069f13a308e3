// The debugger's side of the engine. A debugger attaches with two callbacks, sets breakpoints and
// watchpoints, is told of each stop and answers with a command.
//
// The callbacks run on the context's thread, in the midst of the script. They may use all of this, look at
// variables and evaluate expressions; the scripts that run meanwhile don't stop.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "shr/services/shr_log.h"

struct OB_VAR_INFO;

// --- Records -----------------------------------------------------------------------------------------------

enum RT_WATCH_KIND : uint32_t {
    RT_WATCH_LOCAL = 0,
    RT_WATCH_SHARED = 1,
    RT_WATCH_GLOBAL = 2,
    RT_WATCH_FIELD = 3
};

struct RT_WATCHPOINT {
    OBDATA last_value;   // owns its data; an instance is held weakly, and an array has none
    uint64_t last_items; // stands for those of an array
    OBDATA* cell;        // where the value was seen last; null when it is gone
    bool is_field;
    OB_OBJECT* instance; // of a field: a root holder for RT_WATCH_FIELD, else a weak one
    uint32_t level;      // of a local variable's routine, else 0
    int32_t id;

    // How the cell is found anew, since arrays and groups come and go.
    LookSymTable* locals;
    uint16_t group;
    uint16_t index;
    uint32_t item;
};

// Also the notice of a stop: a breakpoint is its own, for other stops one is made. A notice that is all zero
// tells a debugger that is stepping that the script is about to end.
struct RT_BREAKPOINT {
    uint16_t group;
    uint16_t handle;  // OB_NO_CLASS: whatever class, of whatever group
    uint16_t routine; // its slot
    uint32_t line;
    const char16_t* condition; // or null
    uint32_t hit_target;       // 0: every pass stops
    uint32_t hits;
    RT_WATCHPOINT* watchpoint; // that caused the stop
    int32_t id;                // of a stop at a watchpoint: minus that one's
    COB_THIS* context;
    const char16_t* error; // null, or why the condition couldn't decide this stop
};
constexpr int32_t RT_STOP_STEP = 0x7FFFFFFF;
constexpr int32_t RT_STOP_DEBUG_BREAK = 0x7FFFFFFE;
constexpr int32_t RT_STOP_EXCEPTION = 0x7FFFFFFD;

enum RT_DEBUG_COMMAND : int32_t {
    RT_END_RUN = -2, // not at DebugBreak and exceptions
    RT_CONTINUE = -1,
    RT_STEP_INTO = 1,
    RT_STEP_OVER = 2,
    RT_STEP_OUT = 3,
    RT_RUN_TO_LINE = 4,
};

struct RT_DEBUG_CALLBACKS {
    RT_DEBUG_COMMAND (*line)(RT_BREAKPOINT* notice, void* data);
    void (*watch)(RT_WATCHPOINT* watchpoint, void* data); // its variable has ended; it is deleted afterwards
};

// --- Attaching ---------------------------------------------------------------------------------------------

KX_API uint32_t rt_start_debug(COB_THIS* ctx, const RT_DEBUG_CALLBACKS* callbacks,
                               void* data); // starts a run
// Ends the run; while a script is running it only stops that, and rt_stop_run is left to the caller. 0 when
// no debugger was attached.
KX_API uint32_t rt_stop_debug(COB_THIS* ctx);
KX_API void rt_set_run_to_line(COB_THIS* ctx, uint32_t line); // for RT_RUN_TO_LINE

// --- Breakpoints -------------------------------------------------------------------------------------------

// Sets one at the closest executable line, or removes the one there. Null when none was set. With an id of 0
// it gets a new one.
KX_API RT_BREAKPOINT* rt_breakpoint(COB_THIS* ctx, bool set, OB_CLASS_KEY key, uint32_t routine,
                                    uint32_t line, uint32_t hit_target, const char16_t* condition,
                                    int32_t id);
KX_API uint32_t rt_is_line_executable(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t routine, uint32_t line);
// The last one at or before the line, else the first; -1 when the slot has no script.
KX_API int32_t rt_closest_executable_line(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t routine, uint32_t line);

// Between a breakpoint and the names by which it outlasts a session. The names given out are the group's.
KX_API int32_t rt_translateBreakToString(COB_THIS* ctx, const RT_BREAKPOINT* breakpoint,
                                         const char16_t** class_name, const char16_t** entry,
                                         uint32_t* routine, uint32_t* line, int32_t* id);
KX_API int32_t rt_translateStringToBreak(COB_THIS* ctx, const char16_t* class_name, const char16_t* entry,
                                         uint32_t routine, uint32_t line, int32_t id, RT_BREAKPOINT* out);

// --- Watchpoints -------------------------------------------------------------------------------------------

// It is null for constants and for fields that functions compute. The fourth argument has no meaning.
KX_API RT_WATCHPOINT* rt_create_watchpoint(COB_THIS* ctx, const OB_VAR_INFO* variable, RT_WATCH_KIND kind,
                                           uint32_t unused, int32_t id);
KX_API void rt_delete_watchpoint(COB_THIS* ctx, RT_WATCHPOINT* watchpoint); // can run a destructor
KX_API RT_WATCHPOINT* rt_find_watchpoint_for_watchid(COB_THIS* ctx, int32_t id);
RT_WATCHPOINT* rt_find_watchpoint_for_address(COB_THIS* ctx, const OBDATA* cell);

// --- The log of the calling thread's context ---------------------------------------------------------------

KX_API void rt_dbg_set(uint32_t category);
KX_API void rt_dbg_del(uint32_t category);
KX_API void rt_dbg_on();
KX_API void rt_dbg_off();
KX_API void rt_dbg_outfile(const char16_t* path);

// --- For the interpreter -----------------------------------------------------------------------------------

inline bool rt_is_debugged(const COB_THIS* ctx) {
    return ctx->watchpoints;
}
// Whether anybody records what scripts do. Then handlers make and end instances, since they report it.
inline bool rt_is_watched(const COB_THIS* ctx) {
    return ctx->records_activities || rt_is_debugged(ctx) || shr_log_wanted(ctx->log);
}
inline bool rt_has_debugger(const COB_THIS* ctx) {
    return ctx->debugger != nullptr;
}

// Before each instruction of a debugged script that has lines, with `pc` still at the instruction. 1: run it,
// or go to `pending_jump` if that was set; 0: the block fails.
uint32_t rt_debug_line_hook(COB_THIS* ctx);
void rt_debug_exception(COB_THIS* ctx); // one has just become pending
void rt_debug_end_stepping(COB_THIS* ctx);
void rt_debug_reset_hit_counts(COB_THIS* ctx);
void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level); // and those of deeper levels
