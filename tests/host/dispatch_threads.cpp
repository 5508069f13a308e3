// Request queues and dispatch loops, with requests that are functions of the test.
#include "api/kxdrivers.h"
#include "api/kxhosts.h"
#include "core/context/kxthread.h"
#include "host/descriptors/fntask.h"
#include "host/run/fnpump.h"
#include "host/run/fnrun.h"
#include "host/run/obprocess.h"
#include "os/os_thread.h"
#include "support/running_session.h"
#include "ws/ws_window.h"

#include <filesystem>
#include <future>
#include <thread>

namespace {

using Work = std::function<int32_t(COB_THIS*)>;

// The request carries its work as a function, so a test can state in place what a queue is to run.
// The kind passed to the base decides when it gets its turn. The result of the work is what
// execute() returns.
struct Posted final : OB_REQUEST {
    Posted(Kind kind, Work work) : OB_REQUEST(kind), work(std::move(work)) {}
    int32_t execute(COB_THIS* ctx) override { return work(ctx); }
    Work work;
};

// The counterpart of Posted for calls that wait: serve() runs the work in the called session, and
// its result travels back to the caller.
struct Sent final : OB_LOCAL_REQUEST {
    explicit Sent(Work work) : work(std::move(work)) {}
    int32_t serve(COB_THIS* ctx) override { return work(ctx); }
    Work work;
};

// Blocks until the other session has answered or the wait has failed, so the result is either that
// of the work or a code such as KX_FAIL or OB_NO_REPLY. The Counted temporary lives until the end
// of the full expression and so holds the request during the whole exchange.
int32_t call(COB_THIS* from, OB_REQUEST_QUEUE& to, Work work) {
    return Counted(new Sent(std::move(work)))->exchange(from, to);
}

class Dispatch : public testing::Test, public RunningSession {
protected:
    Dispatch() {
        start_application();
        EXPECT_EQ(FN_ProcessRegisterMain(ctx), 1u);
    }
    // This body runs before the base class RunningSession is destroyed, so the process manager and
    // the sessions left to it go while ctx still exists.
    ~Dispatch() override {
        ob_destroy_process_mgr();
        FN_ProcessMgrDelete();
    }

    // Gives a session that serves its queue on a thread of its own. It is already activated here,
    // and activating it again fails, as CallsNest checks.
    Counted<OB_LOCAL_SESSION> second_session() {
        Counted<OB_LOCAL_SESSION> session;
        EXPECT_EQ(ob_process_mgr().CreateSessionLikeMain(&session), KX_OK);
        EXPECT_EQ(session->activate(), KX_OK);
        return session;
    }

    // The mark shows in the log when the request was served, and the result is what the request
    // returns. Mark and result are copied into the function, but the log is reached through the
    // test object, so the request must not run after the test.
    OB_REQUEST* noting(char mark, OB_REQUEST::Kind kind = OB_REQUEST::LOCAL, int32_t result = KX_OK) {
        return new Posted(kind, [=, this](COB_THIS*) { return log += mark, result; });
    }

    // Members are initialized after the base classes but before the constructor's body, so this
    // binds to the queue that ctx has before start_application() is called.
    OB_REQUEST_QUEUE& queue = *ctx->request_queue;
    std::string log;
};

} // namespace

TEST_F(Dispatch, ServesByPriorityAndMode) {
    EXPECT_EQ(ob_run_dispatch_loop(ctx, 1, 1), OB_NOTHING_DISPATCHED);
    // A synchronous request added on the session's own thread is not queued: the 7 is the result
    // of the work itself. A local one is queued even there, as '3' is below.
    EXPECT_EQ(ob_add_request(ctx, noting('d', OB_REQUEST::SYNCHRONOUS, 7)), 7); // on its own thread: at once
    // Added from a foreign thread, all of these have to wait in the queue, whatever their kind.
    os_thread_start([this] {
        ob_add_request(ctx, noting('r', OB_REQUEST::REMOTE));
        ob_add_request(ctx, noting('s', OB_REQUEST::SYNCHRONOUS));
        ob_add_request(ctx, noting('1', OB_REQUEST::LOCAL, KX_FAIL)); // which ends no loop
        ob_add_request(ctx, noting('2'));
        OB_REQUEST* nested = noting('n', OB_REQUEST::SYNCHRONOUS);
        // With the queue's current id the request counts as part of what the session is doing now.
        // That is why 'n' is served in the first loop below, while 's', which has no such id set,
        // stays behind.
        nested->id = queue.currentId();
        ob_add_request(ctx, nested);
        // A loop can be run only by the session's own thread; here it fails and serves nothing.
        EXPECT_EQ(ob_run_dispatch_loop(ctx, 0, 1), KX_FAIL);
    });
    // With the thread joined, all five requests are queued before the first is served, so the
    // order in the log comes from the priorities and not from timing.
    os_threads_join_all();
    ob_run_dispatch_loop(ctx, 1, 1);
    // After 'd', the nested synchronous call goes first although it was added last, then the local
    // ones in their order. The failure that '1' returns doesn't keep '2' from its turn. 's' and
    // 'r' are held back by the second argument, 1.
    EXPECT_EQ(log, "dn12");
    ob_add_request(ctx, noting('3'));
    ob_run_dispatch_loop(ctx, 0, 1);
    // With 0 as the second argument the rest is served too: 's', then the local '3', and 'r' last,
    // although 'r' was the first of all to be added.
    EXPECT_EQ(log, "dn12s3r");

    EXPECT_EQ(ob_deactivate_session(ctx, 0), KX_OK);
    // The session can be deactivated only once, and from then on its queue refuses requests.
    EXPECT_EQ(ob_deactivate_session(ctx, 0), KX_FAIL);
    EXPECT_EQ(ob_add_request(ctx, noting('x')), KX_FAIL);
}

// A call that goes on posting itself, and callers who never pause, leave the others their turns.
TEST_F(Dispatch, PostedCallsAreNotOvertakenForEver) {
    constexpr int32_t ROUNDS = 500;
    int32_t rounds = 0;
    size_t done = 0;
    // Each request holds a copy of this function, but the copy posts itself again through the
    // reference to the local variable. The variable needs its type spelled out, since a lambda
    // can't name itself in an initializer with auto.
    std::function<int32_t(COB_THIS*)> again = [&](COB_THIS*) {
        // Four marks in the log mean that the remote requests have all been served. The test of
        // done keeps the first such round; rounds doesn't yet count the present one.
        if (log.size() == 4 && !done)
            done = rounds;
        // Rounds 1 to 499 post a successor and round 500 doesn't, which lets the loop run dry and
        // end.
        if (++rounds < ROUNDS)
            ob_add_request(ctx, new Posted(OB_REQUEST::LOCAL, again));
        return KX_OK;
    };
    os_thread_start([&] {
        ob_add_request(ctx, new Posted(OB_REQUEST::LOCAL, again));
        for (const char mark : {'1', '2', '3', '4'})
            ob_add_request(ctx, noting(mark, OB_REQUEST::REMOTE));
    });
    os_threads_join_all();
    ob_run_dispatch_loop(ctx, 0, 1);
    EXPECT_EQ(log, "1234");
    EXPECT_GT(done, 4u); // What is posted within the session has the first turns.
    // All 500 rounds would have passed first if local requests had plain priority over remote
    // ones.
    EXPECT_LT(done, 100u);

    // Now the other way round: one local request against 500 synchronous ones, which otherwise go
    // before it.
    log.clear();
    os_thread_start([&] {
        ob_add_request(ctx, noting('p'));
        for (int32_t i = 0; i < ROUNDS; ++i)
            ob_add_request(ctx, noting('s', OB_REQUEST::SYNCHRONOUS));
    });
    os_threads_join_all();
    ob_run_dispatch_loop(ctx, 0, 1);
    EXPECT_EQ(log.size(), ROUNDS + 1u);
    // Fewer than 100 synchronous requests may go before 'p'. If it were missing, find() would give
    // npos, which is far greater than 100, and the check would fail too.
    EXPECT_LT(log.find('p'), 100u);
}

// Waits form a stack: 2 is expected within 1, so 2 is the inner wait. A reply is accepted for
// either of them, but taken only when its own wait is the innermost.
TEST_F(Dispatch, RepliesGoToTheirWaits) {
    Counted<OB_REQUEST> reply;
    ob_expect_reply(ctx, 1);
    ob_expect_reply(ctx, 2);
    EXPECT_EQ(ob_add_request(ctx, new OB_REPLY_REQUEST(3, 30)), OB_REPLY_UNEXPECTED);
    EXPECT_EQ(ob_add_request(ctx, new OB_REPLY_REQUEST(1, 10)), KX_OK);
    // The reply to 1 has arrived, but the innermost wait is for 2, so there is nothing to take
    // yet.
    EXPECT_EQ(queue.takeReply(&reply), KX_FAIL);

    // The inner wait is given up, and must not hide the outer one's reply.
    ob_deactivate_session(ctx, 0);
    // This ends the wait for 2, which gets no reply since the session is deactivated. That
    // uncovers the wait for 1, whose reply has been kept and is found by the next call.
    EXPECT_EQ(ob_wait_for_reply(ctx, &reply), OB_NO_REPLY);
    ASSERT_EQ(ob_wait_for_reply(ctx, &reply), KX_OK);
    EXPECT_EQ(reply->execute(ctx), 10);

    EXPECT_TRUE(reply->setIdFromText(u"{0643C2D3-BF4A-11D1-97B1-00805F8A4832}"));
    // The last group is two digits short, so the text is refused. Its first digit differs from
    // that of the text above, so the comparison below would show an id that had been partly
    // overwritten.
    EXPECT_FALSE(reply->setIdFromText(u"{1643C2D3-BF4A-11D1-97B1-00805F8A48}"));
    EXPECT_EQ(reply->id,
              (KX_GUID{0x0643C2D3, 0xBF4A, 0x11D1, {0x97, 0xB1, 0, 0x80, 0x5F, 0x8A, 0x48, 0x32}}));
}

// Each session serves calls while it waits for its own. The main thread waits for b, serves b's
// call meanwhile, and calls into b again, which is itself waiting: 100, then 10 + 100, then 1 +
// 110 = 111.
TEST_F(Dispatch, CallsNest) {
    const auto other = second_session();
    const int32_t result = call(ctx, other->queue(), [&](COB_THIS* b) {
        // The current session belongs to the thread, so within the call it is the called session
        // and not the caller.
        EXPECT_EQ(rt_get_current_this(), b);
        return 1 + call(b, queue, [&](COB_THIS* a) {
                   return 10 + call(a, other->queue(), [](COB_THIS*) { return 100; });
               });
    });
    EXPECT_EQ(result, 111);
    EXPECT_EQ(ob_activate_session(other->getContext()), KX_FAIL);
}

// The calls are nested as in CallsNest, so this thread is inside two waits, one within the other,
// when the innermost work aborts them from the other thread.
TEST_F(Dispatch, AnAbortEndsAllWaits) {
    const auto other = second_session();
    // Holds the innermost work until both waits are over. Without it the work could return and
    // answer the inner call, and the result would depend on which thread was faster.
    std::promise<void> both_ended;
    int32_t inner = KX_OK;
    const int32_t outer = call(ctx, other->queue(), [&](COB_THIS* b) {
        return call(b, queue, [&](COB_THIS* a) {
            return inner = call(a, other->queue(), [&](COB_THIS*) {
                       queue.abortReplyWaits();
                       both_ended.get_future().wait();
                       return KX_OK;
                   });
        });
    });
    both_ended.set_value();
    EXPECT_EQ(inner, OB_NO_REPLY);
    EXPECT_EQ(outer, OB_NO_REPLY);
    // The abort ended only the waits that were open then: a new call between the same sessions is
    // answered as usual.
    EXPECT_EQ(call(ctx, other->queue(), [](COB_THIS*) { return 5; }), 5);
}

TEST_F(Dispatch, EveryCallGetsAnAnswer) {
    const auto other = second_session();
    // The exception must not leave the called session's thread. The caller gets KX_FAIL, and the
    // session goes on to serve the next call.
    EXPECT_EQ(call(ctx, other->queue(), [](COB_THIS*) -> int32_t { throw std::runtime_error("meant"); }),
              KX_FAIL);
    EXPECT_EQ(call(ctx, other->queue(), [](COB_THIS*) { return 5; }), 5);

    std::promise<void> busy;
    // Keeps the other session at work until the call below has reached its queue, and then cancels
    // that call before it is served. The caller must be told, or it would wait for ever.
    other->queue().add(new Posted(OB_REQUEST::REMOTE, [&](COB_THIS* b) {
        busy.set_value();
        while (!b->request_queue->hasRequests(OB_DISPATCH_ALL))
            std::this_thread::yield();
        b->request_queue->cancelAll();
        return KX_OK;
    }));
    // Only once the work is running can the next call be the one that it sees and cancels.
    busy.get_future().wait();
    EXPECT_EQ(call(ctx, other->queue(), [](COB_THIS*) { return 5; }), KX_FAIL);

    other->close();
    EXPECT_EQ(call(ctx, other->queue(), [](COB_THIS*) { return 5; }), KX_FAIL);
    // The failed calls have taken back their expected replies as well, so no wait is left on this
    // queue.
    EXPECT_EQ(queue.awaitedReply(), std::nullopt);
}

// The other session calls this one, whose thread serves nothing because it is inside close().
// Closing must therefore end that wait instead of waiting for it in turn.
TEST_F(Dispatch, ShuttingDownFreesASessionThatWaitsForUs) {
    const auto other = second_session();
    int32_t result = KX_OK;
    other->queue().add(new Posted(OB_REQUEST::REMOTE, [&](COB_THIS* b) {
        return result = call(b, queue, [](COB_THIS*) { return KX_OK; });
    }));
    other->close();
    // The result is a plain variable written by the other thread, so reading it here relies on
    // close() returning only after that work has ended.
    EXPECT_EQ(result, OB_NO_REPLY);
}

TEST_F(Dispatch, SessionsComeAndGo) {
    // Counts the open descriptors of the process. The iterator's own descriptor is in every count
    // and so cancels out in the comparison.
    const auto descriptors = [] {
        return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
    };
    ws_wait(nullptr, WsWake::OnEvent, 0); // this thread's own queue
    const auto before = descriptors();
    for (int32_t round = 0; round < 200; ++round) {
        const auto session = second_session();
        ASSERT_EQ(call(ctx, session->queue(), [=](COB_THIS* own) { return FN_RtActive(own) ? round : -1; }),
                  round);
        // Rounds 0, 10, 20 and so on to 190 leave their sessions open, 20 of the 200. The manager
        // has to close these before the descriptors are counted again.
        if (round % 10) // the others are left to the process manager
            session->close();
    }
    EXPECT_EQ(rt_get_current_this(), ctx);
    // The main session is still registered, so this changes nothing and gives 0. After the manager
    // has been destroyed, registering gives 1 again.
    EXPECT_EQ(FN_ProcessRegisterMain(ctx), 0u);
    ob_destroy_process_mgr();
    EXPECT_EQ(descriptors(), before);

    Counted<OB_LOCAL_SESSION> late;
    // Without a registered main session there is none that a new one could be like.
    EXPECT_EQ(ob_process_mgr().CreateSessionLikeMain(&late), KX_FAIL);
    EXPECT_EQ(FN_ProcessRegisterMain(ctx), 1u);
}

// --- With messages -----------------------------------------------------------------------------------------

TEST_F(Dispatch, TheNotifyWindowServesForeignLoops) {
    ASSERT_EQ(ob_set_external_message_loop(ctx, 1), KX_OK);
    ob_add_request(ctx, noting('a'));
    ob_add_request(ctx, noting('b'));
    WsMessage message, second;
    // Two requests, but a single message to the notify window: the second peek finds none, and
    // dispatching the one message serves both.
    ASSERT_TRUE(ws_peek(&message, WsPeek::Remove));
    EXPECT_FALSE(ws_peek(&second, WsPeek::Remove));
    ws_dispatch(message);
    EXPECT_EQ(log, "ab");

    // One that is added while the loop is ending must not stay behind.
    constexpr size_t COUNT = 2000;
    std::atomic<size_t> served = 0;
    os_thread_start([&] {
        for (size_t sent = 0; sent < COUNT; ++sent) {
            // Sends the next request only when the last has been served, so it tends to arrive
            // just as the loop is about to finish. A wake-up lost at that moment would leave the
            // loop below waiting until its timeout.
            while (served < sent)
                std::this_thread::yield();
            ob_add_request(ctx, new Posted(OB_REQUEST::REMOTE, [&](COB_THIS*) { return ++served, KX_OK; }));
        }
    });
    while (served < COUNT && ws_wait(nullptr, WsWake::OnEventOrMessage, 20000) == WsWoken::Message) {
        ws_peek(&message, WsPeek::Remove);
        ws_dispatch(message);
    }
    // Reads the count and at the same time sets it to COUNT. If requests were lost, the sender
    // would otherwise spin on the count for ever and the join below would never return.
    EXPECT_EQ(served.exchange(COUNT), COUNT);
    os_threads_join_all();
}

// The window's procedure waits for a reply, and so takes the signal of a request that it doesn't serve.
TEST_F(Dispatch, AWaitInsideASentMessageLeavesTheLoopAwake) {
    const auto other = second_session();
    // Static, because the window procedure is a lambda without captures and can't reach a local
    // variable otherwise. The function itself refers to locals of this test.
    static std::function<void()> on_message;
    on_message = [&] {
        // The call makes the loop's thread wait inside the window procedure. Meanwhile the other
        // session queues a remote request for it, and the sleep keeps the wait open long enough to
        // take that request's signal. Back in the loop, the request must still be found without a
        // new signal.
        call(ctx, other->queue(), [&](COB_THIS*) {
            queue.add(new Posted(OB_REQUEST::REMOTE,
                                 [&](COB_THIS*) { return log += 'r', ws_post_quit(0), KX_OK; }));
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            return KX_OK;
        });
    };
    ws_register_class({u"caller", [](WsWindow, uint32_t number, uintptr_t, intptr_t) -> intptr_t {
                           if (number == WM_USER)
                               on_message();
                           // A window is created only if WM_NCCREATE gets a nonzero answer; for
                           // the other messages this gives 0.
                           return number == WM_NCCREATE;
                       }});
    const WsWindow window = ws_create_window({u"caller", u""});
    const std::jthread sender([=] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // until the loop sleeps
        ws_send(window, WM_USER);
    });
    // Wakes a loop that has slept through the signal, so that the test fails at the limit of 9000
    // below instead of hanging.
    const uint32_t alarm = ws_timer_set(0, 0, 10000, [](WsWindow, uint32_t, uint32_t, uint32_t) {});
    const uint32_t start = os_tick_ms();
    FN_AppMessageLoop(ctx);
    EXPECT_EQ(log, "r");
    // The unsigned difference stays right even if the tick counter wraps around in between.
    EXPECT_LT(os_tick_ms() - start, 9000u);
    ws_timer_kill(0, alarm);
    ws_destroy_window(window);
}

TEST_F(Dispatch, LoopsEndWhenTheyAreTold) {
    FN_TASKINFO& task = *ctx->taskinfo;
    // None of these may be left when the loop has ended, and the request 'a' must be served
    // although the quit message is already posted.
    ws_post(0, FN_WM_POSTED_ROUTINE);
    ws_post(0, WM_USER);
    ws_post_quit(0);
    ob_add_request(ctx, noting('a'));
    FN_AppMessageLoop(ctx);
    WsMessage left;
    EXPECT_FALSE(ws_peek(&left, WsPeek::Keep));
    {
        // The handler lives only for this block. At the end of the test no handler may be left
        // installed in the session.
        RT_StandardDispatchHandler polling(ctx, true);
        ws_post(0, WM_USER);
        ob_run_dispatch_loop(ctx, 0, 0);
    }

    // Within an inner loop both loops are told to end, with one message to wake them.
    ob_add_request(ctx, new Posted(OB_REQUEST::LOCAL, [&](COB_THIS*) {
                       ob_add_request(ctx, new Posted(OB_REQUEST::LOCAL, [&](COB_THIS*) {
                                          // The outer loop serves the first request, which runs an
                                          // inner loop, which serves this one: the nesting is 2
                                          // and the log becomes "a2".
                                          log += std::to_string(task.loop_nesting);
                                          // The count and the flag together have to end both
                                          // loops. Only one message follows, so the outer loop
                                          // must not need one of its own.
                                          ++task.pending_exits;
                                          task.exit_loop = true;
                                          return ws_post(0, WM_NULL);
                                      }));
                       return FN_AppMessageLoop(ctx);
                   }));
    FN_AppMessageLoop(ctx);
    EXPECT_EQ(log, "a2");
    EXPECT_EQ(ctx->dispatch_handler, nullptr);
}

// --- Runtimes ----------------------------------------------------------------------------------------------

TEST_F(Dispatch, RuntimesForOtherHosts) {
    const std::unique_ptr<ShrHeap, decltype(&shr_heap_destroy)> own(shr_heap_create(0), shr_heap_destroy);
    uint32_t ok = 1;
    // Without a heap there is no runtime. ok starts as 1, so the check also shows that the failure
    // is written to it.
    EXPECT_FALSE(FN_RuntimeCreate(nullptr, nullptr, nullptr, 0, nullptr, 0, nullptr, &ok) || ok);
    for (const auto create : {FN_RuntimeCreate, FN_RuntimeCreateMinimum}) {
        // Both kinds of runtime are made with and without a session to share with, four cases in
        // all, and in the same heap.
        for (COB_THIS* sharing : {ctx, static_cast<COB_THIS*>(nullptr)}) {
            const bool full = create == FN_RuntimeCreate;
            EXPECT_FALSE(create(nullptr, u"missing", nullptr, 0, own.get(), 0, sharing, &ok) || ok);
            COB_THIS* runtime = create(nullptr, nullptr, nullptr, 0, own.get(), 0, sharing, &ok);
            ASSERT_TRUE(runtime && ok);
            EXPECT_EQ(runtime->mode, full ? OB_MODE_DEPLOYED : OB_MODE_MINIMUM);
            EXPECT_EQ(FN_GetApplicationObInst(runtime) != nullptr, full);
            EXPECT_EQ(runtime->log == ctx->log, full && sharing);
            // Each kind has its own function to destroy it.
            full ? FN_RuntimeDestroy(runtime) : FN_RuntimeDestroyMinimum(runtime);
            EXPECT_EQ(rt_get_current_this(), sharing);
            // Everything that the runtime took from the heap has been given back, so the next
            // round starts with an empty one.
            EXPECT_EQ(shr_get_memory_stats(own.get()).blocks, 0u);
        }
    }

    COB_THIS* child = nullptr;
    ASSERT_EQ(FN_RuntimeCreateFromParent(ctx, &child), KX_OK);
    EXPECT_NE(FN_GetApplicationObInst(child), FN_GetApplicationObInst(ctx));
    EXPECT_EQ(child->taskinfo->start_tick, ctx->taskinfo->start_tick);
    FN_RuntimeDestroy(child);
    EXPECT_EQ(rt_get_current_this(), ctx);
}

TEST_F(Dispatch, ChildrenOnManyThreadsLeaveTheParentsVariablesAlone) {
    // The address of the parent's transaction object is what the children must neither take over
    // nor replace.
    const OB_OBJECT* transaction = ob_get_global_var_data(ctx, u"sqlca")->instance;
    ASSERT_TRUE(transaction);
    const auto live_as_child = [&] {
        COB_THIS* child = nullptr;
        ASSERT_EQ(FN_RuntimeCreateFromParent(ctx, &child), KX_OK);
        EXPECT_NE(ob_get_global_var_data(child, u"sqlca")->instance, transaction);
        FN_RuntimeDestroy(child);
    };
    {
        // The threads run at the same time on one parent. The block joins them at its end, before
        // the parent's variable is looked at again.
        const std::jthread children[] = {std::jthread(live_as_child), std::jthread(live_as_child),
                                         std::jthread(live_as_child)};
    }
    EXPECT_EQ(ob_get_global_var_data(ctx, u"sqlca")->instance, transaction);
}

TEST_F(Dispatch, ARuntimeMayOutliveItsParent) {
    // Each runtime gets its own heap, so what the parent gives back to the first can't take memory
    // from the second.
    const std::unique_ptr<ShrHeap, decltype(&shr_heap_destroy)> first(shr_heap_create(0), shr_heap_destroy),
        second(shr_heap_create(0), shr_heap_destroy);
    uint32_t ok;
    COB_THIS* parent = FN_RuntimeCreate(nullptr, nullptr, nullptr, 0, first.get(), 0, nullptr, &ok);
    COB_THIS* runtime = FN_RuntimeCreate(nullptr, nullptr, nullptr, 0, second.get(), 0, parent, &ok);
    ASSERT_TRUE(parent && runtime);
    EXPECT_EQ(runtime->taskinfo->start_tick, parent->taskinfo->start_tick);
    FN_RuntimeDestroy(parent);

    rt_add_task(runtime);
    // With the parent gone, the runtime closes its application, creates it anew and runs a loop:
    // it may hold on to nothing of the parent's.
    FN_AppClose(runtime, 1);
    EXPECT_EQ(FN_AppCreate(runtime, runtime->taskinfo->application_class), 1u);
    ob_run_dispatch_loop(runtime, 0, 1);
    FN_RuntimeDestroy(runtime);
    EXPECT_EQ(rt_get_current_this(), nullptr);
    // Destroying the runtimes has left this thread without a current session, so ctx is put back
    // before the test object is torn down.
    rt_add_task(ctx);
}
