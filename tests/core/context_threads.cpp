/*
 * Runs contexts on several threads at once to show what they share and what they keep apart. A
 * parent and its child go through the same run side by side, each allocating and marking levels
 * for itself, while a plain counter shows that their session lock is one and the same. A second
 * test lets three threads add requests to one context while the test's own thread executes them.
 */
#include "api/kxmodules.h"
#include "core/context/kxthread.h"
#include "core/context/obmemory.h"
#include "host/requests/obrequest.h"
#include "kx_group.h"
#include "support/session.h"

#include <thread>
#include <vector>

namespace {

constexpr int ROUNDS = 2000;

// A run with all that a session keeps for itself, and `shared`, which only the session lock guards.
void run(COB_THIS* ctx, int& shared) {
    // The context is bound to whichever thread calls this: the child's first run is on a thread of
    // its own, its second on the test's thread.
    const ContextScope bind(ctx);
    ob_prepare_run(ctx);
    const ShrSubpool own = shr_subpool_create(ctx->heap);
    for (ctx->call_depth = 1; ctx->call_depth <= 11; ++ctx->call_depth)
        ob_push_level_mark(ctx);
    for (int round = 0; round < ROUNDS; ++round) {
        // The three strings end in different ways: this one is left to the session, the next goes
        // with its sub-pool after the loop, and the third is freed in each round.
        ob_dup_string(ctx, u"ends with the session");
        ob_dup_string_in_subpool(ctx, u"ends with its sub-pool", own);
        char16_t* const name = ob_dup_string_in_subpool(ctx, u"ends here", ctx->session_subpool);
        {
            const SessionLock lock(ctx);
            // The same thread takes the lock twice, so it has to be recursive; otherwise the
            // thread would wait for itself here.
            const SessionLock nested(ctx);
            // A plain int, so the lock taken through the child must also keep out the parent. With
            // separate locks, increments could be lost and the sum could fall short of 4000.
            ++shared;
        }
        ob_free_memory(ctx, name);
    }
    for (; ctx->call_depth > 0; --ctx->call_depth)
        ob_pop_level_mark(ctx);
    // Frees all strings of the 2000 rounds at once with their sub-pool.
    obFreeSubpoolDebug(ctx, own);
    ob_end_run(ctx);
}

} // namespace

TEST(ContextThreads, ParentAndChildRunSideBySide) {
    Session parent;
    COB_THIS* child = nullptr;
    ASSERT_EQ(ob_create_child_runtime(parent.ctx, &child), KX_OK);
    // Creating the child makes this 1; for a new session without a child it is 0.
    EXPECT_EQ(rt_is_running_exe(), 1u);
    EXPECT_EQ(ob_root_context(child), parent.ctx);
    EXPECT_FALSE(std::u16string_view(child->module_path).empty());

    int shared = 0;
    std::thread other([&] { run(child, shared); });
    run(parent.ctx, shared);
    // The counter may be read only after the join, since the other thread writes to it until then.
    other.join();
    EXPECT_EQ(shared, 2 * ROUNDS);

    // The child's runs leave the parent's groups alone, and so does its end.
    const uint32_t groups = parent.ctx->group_slots->count;
    run(child, shared);
    ob_mgr_terminate(child);
    // The thread is left without a current context, although the parent is still alive.
    EXPECT_EQ(rt_get_current_this(), nullptr);
    // A run of the parent's own would have added slots to this count when it ended.
    EXPECT_EQ(parent.ctx->group_slots->count, groups);
    EXPECT_EQ(shr_list_count(parent.ctx->lib_list), 1u);
    parent.end();
}

TEST(ContextThreads, RequestsComeFromAnyThread) {
    struct Request : OB_REQUEST {
        Request(int& last, int number) : last(last), number(number) {}
        int32_t execute(COB_THIS*) override {
            // Order is kept for each sender, not between senders, whose requests may mix freely.
            // All requests run on the test's thread, so the counters need no lock.
            EXPECT_EQ(last, number - 1);
            last = number;
            return KX_OK;
        }
        int& last;
        int number;
    };
    Session session;
    int last[3] = {};
    std::vector<std::thread> senders;
    for (int& sender : last) {
        // Captures the reference, which stands for an element of the array and not for the loop's
        // variable, so it stays valid after the loop has gone on.
        senders.emplace_back([&] {
            for (int number = 1; number <= ROUNDS; ++number)
                ob_add_request(session.ctx, new Request(sender, number));
        });
    }
    // Begins while the senders are still adding. An empty queue adds 0 and the loop tries again;
    // it ends only when all 6000 requests have run.
    for (int executed = 0; executed < 3 * ROUNDS;)
        executed += execute_request(session.ctx);
    for (std::thread& sender : senders)
        sender.join();
    // As each number had to follow its predecessor, this sum means that each sender got to 2000.
    EXPECT_EQ(last[0] + last[1] + last[2], 3 * ROUNDS);
}
