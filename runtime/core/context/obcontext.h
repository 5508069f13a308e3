// The life of a runtime context: made, run, ended.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// A context bound to the calling thread, with an empty library list, group table and evaluation stack; null
// without memory. It owns neither the log object nor the heap. `engine_module` names the module that holds
// the system types.
KX_API COB_THIS* ob_mgr_init(ShrLog* log, ShrHeap* heap);
KX_API COB_THIS* ob_mgr_init_ex(ShrLog* log, ShrHeap* heap, const char16_t* engine_module);
// Shares the parent's libraries, groups and lock, and has a heap that ends with it (api/kxhosts.h).
KX_API int32_t ob_create_child_runtime(COB_THIS* parent, COB_THIS** out);
// Leaves the thread as it was, or without a context when it was bound to this one.
KX_API uint32_t ob_mgr_terminate(COB_THIS* ctx);
KX_API void ob_mgr_restart(COB_THIS* ctx);

// Runs `fn` when the context ends, the last one registered first, before any of its groups, pools or services
// go.
void ob_at_context_end(COB_THIS* ctx, void (*fn)(COB_THIS* ctx, void* data), void* data);

KX_API OB_MODE ob_get_mode(COB_THIS* ctx);
KX_API OB_MODE ob_set_mode(COB_THIS* ctx, OB_MODE mode); // returns the old one
KX_API void ob_set_runtime(COB_THIS* ctx, uint32_t on);
KX_API void ob_prepare_run(COB_THIS* ctx);
KX_API void ob_end_run(COB_THIS* ctx);

KX_API ShrList* ob_get_link_error_list(COB_THIS* ctx);
KX_API void ob_free_link_error_list(COB_THIS* ctx);

// The lock that all sessions of one chain of parents share. It nests.
KX_API void ob_enter_critical_section(COB_THIS* ctx);
KX_API void ob_leave_critical_section(COB_THIS* ctx);

class SessionLock {
public:
    explicit SessionLock(COB_THIS* ctx) : ctx_(ctx) { ob_enter_critical_section(ctx_); }
    ~SessionLock() { ob_leave_critical_section(ctx_); }
    SessionLock(const SessionLock&) = delete;
    SessionLock& operator=(const SessionLock&) = delete;

private:
    COB_THIS* ctx_;
};

KX_API void ob_push_level_mark(COB_THIS* ctx);
KX_API void ob_pop_level_mark(COB_THIS* ctx);
KX_API uint32_t ob_is_at_marked_level(COB_THIS* ctx);

// While a script waits for people or yields. What the events that run meanwhile leave uncaught is then dealt
// with at their end, and isn't raised in the script that waits.
class WaitingScope {
public:
    explicit WaitingScope(COB_THIS* ctx) : ctx_(ctx) { ob_push_level_mark(ctx_); }
    ~WaitingScope() { ob_pop_level_mark(ctx_); }
    WaitingScope(const WaitingScope&) = delete;
    WaitingScope& operator=(const WaitingScope&) = delete;

private:
    COB_THIS* ctx_;
};

// Gives what the body gives.
auto ob_wait_in(COB_THIS* ctx, const auto& body) {
    const WaitingScope waiting(ctx);
    return body();
}

// The session that a child runtime works for. One that only shares its parent's system types is its own root:
// it may outlive the parent, so nobody follows that link.
inline COB_THIS* ob_root_context(COB_THIS* ctx) {
    while (ctx->borrowed_tables)
        ctx = ctx->parent;
    return ctx;
}
