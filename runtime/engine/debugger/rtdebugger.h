// What a context keeps of its debugger, for the files that serve it.
#pragma once

#include "engine/debugger/rtdbging.h"

#include <list>
#include <utility>

struct RT_KEPT_BREAKPOINT : RT_BREAKPOINT {
    std::u16string condition_text;
    std::u16string error_text;
};

// Who calls the debugger keeps a share of this: the callback may detach it.
struct RT_DEBUGGER {
    RT_DEBUG_CALLBACKS callbacks;
    void* data;
    std::list<RT_KEPT_BREAKPOINT> breakpoints = {};

    RT_DEBUG_COMMAND step_mode = RT_CONTINUE;
    uint32_t run_to_line = 0;
    uint32_t base_level = 0;                        // at the last stop
    const OB_ROUTINE_ENTRY* last_routine = nullptr; // the call in which the hook last ran
    bool is_busy = false;                           // it has the word, or a condition is being evaluated
};

// While it lives, scripts don't stop, and leave the place of the one that has stopped as it is.
class DebuggerTurn {
public:
    explicit DebuggerTurn(COB_THIS* ctx)
        : ctx_(ctx), debugger_(ctx->debugger), was_busy_(std::exchange(debugger_->is_busy, true)),
          debug_line_(ctx->debug_line), reported_line_(ctx->reported_line) {}
    ~DebuggerTurn() {
        debugger_->is_busy = was_busy_;
        ctx_->debug_line = debug_line_;
        ctx_->reported_line = reported_line_;
    }
    DebuggerTurn(const DebuggerTurn&) = delete;
    DebuggerTurn& operator=(const DebuggerTurn&) = delete;

    RT_DEBUGGER* operator->() const { return debugger_.get(); }

private:
    COB_THIS* ctx_;
    std::shared_ptr<RT_DEBUGGER> debugger_;
    bool was_busy_;
    uint32_t debug_line_;
    uint32_t reported_line_;
};

// The breakpoint that stops the run at this place, its hit counted. It may lie up to the next line with code.
RT_BREAKPOINT* rt_hit_breakpoint(COB_THIS* ctx, const RT_BREAKPOINT& place);

// The first one whose value has changed, which now has the new one. Those whose instance is gone end here.
RT_WATCHPOINT* rt_changed_watchpoint(COB_THIS* ctx);
void rt_free_watchpoints(COB_THIS* ctx);
