// The collector: destroys the instances that nothing refers to, and lets go of the groups that nobody uses.
//
// Its roots are the stacks, the results and exceptions under way, queued requests, what extension modules
// refer to, instances with root holders or not whole yet, and the shared variables of groups that stay.
#pragma once

#include "groups/loading/obgrptab.h"

// Runs scripts: the destructor events of what it collects. Unforced calls come whenever a session's calls
// have returned to level 0, and act only after its gc_interval; while one runs, others do nothing. The result
// is always 0.
KX_API uint32_t ob_run_garbage_collection(COB_THIS* ctx, uint32_t forced);

// Marks the group, and the loaded ones that its resolved references need.
void ob_mark_group_used(COB_THIS* ctx, const OB_GROUP* group);

// Locks a group, so that its runtime classes, names and prototypes stay good. One without instances and
// variables, as that of a global function, can otherwise go whenever a call returns to the host. A write lock
// isn't taken on a group that is locked already.
class KeptGroup {
public:
    KeptGroup(COB_THIS* ctx, const OB_GROUP* group, OB_LOCK_STATE lock = OB_LOCK_READ)
        : ctx_(ctx), id_(group->id), writes_(lock == OB_LOCK_WRITE),
          locked_(writes_ ? ob_lock_group(ctx, id_, true) : ob_lock_group_readwrite(ctx, id_)) {}
    ~KeptGroup() {
        if (locked_)
            (writes_ ? ob_unlock_group : ob_unlock_group_readlock)(ctx_, id_);
    }
    KeptGroup(const KeptGroup&) = delete;
    KeptGroup& operator=(const KeptGroup&) = delete;

private:
    COB_THIS* ctx_;
    uint32_t id_;
    bool writes_;
    bool locked_;
};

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
