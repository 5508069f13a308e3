// A session as hosts make it: with a log and a heap of its own, bound to the thread. When it ends, nothing
// must be left in the heap.
#pragma once

#include "core/context/obcontext.h"
#include "host/requests/obdispatch.h"

#include <gtest/gtest.h>

#include <utility>

// False when there was none.
inline bool execute_request(COB_THIS* ctx) {
    uint32_t more;
    const bool any = ctx->request_queue->hasRequests(OB_DISPATCH_ALL);
    if (any)
        ob_execute_single_message(ctx, 0, 0, &more);
    return any;
}

class Session {
public:
    ShrLog* const log = shr_log_create();
    ShrHeap* const heap = shr_heap_create(0x10000);
    COB_THIS* ctx = ob_mgr_init(log, heap);

    Session() = default;
    ~Session() {
        if (ctx)
            end();
        shr_heap_destroy(heap);
        shr_log_destroy(log);
    }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    void end() {
        ob_mgr_terminate(std::exchange(ctx, nullptr));
        EXPECT_EQ(shr_get_memory_stats(heap).blocks, 0u) << "blocks that nobody freed";
    }
};
