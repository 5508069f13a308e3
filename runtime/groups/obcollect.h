// The collector: destroys the instances that nothing refers to, and lets go of the groups that nobody uses.
//
// Its roots are the stacks, the results and exceptions under way, queued requests, what extension modules
// refer to, instances with root holders or not whole yet, and the shared variables of groups that stay.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// Runs scripts: the destructor events of what it collects. Unforced calls act only after the context's
// interval; while one runs, others do nothing. The result is always 0.
KX_API uint32_t ob_run_garbage_collection(COB_THIS* ctx, uint32_t forced);

// Marks the group, and the loaded ones that its resolved references need.
void ob_mark_group_used(COB_THIS* ctx, const OB_GROUP* group);

// Keeps instances that only something still being built holds: the collector doesn't run meanwhile. It nests.
class CollectorPause {
public:
    explicit CollectorPause(COB_THIS* ctx) : ctx_(ctx), running_(ctx->gc_running) { ctx->gc_running = 1; }
    ~CollectorPause() { ctx_->gc_running = running_; }
    CollectorPause(const CollectorPause&) = delete;
    CollectorPause& operator=(const CollectorPause&) = delete;

private:
    COB_THIS* ctx_;
    uint32_t running_;
};
