/*
 * Exercises a session's context from its start to its end: how it is bound to a thread, how modes
 * and runs change it, and what it keeps in between, such as marks, the evaluation stack, requests,
 * hooks and the pending error. Apart from the test of attaching the module, a test works on the
 * context of a Session, which is bound to the thread as it is made and can be ended early with
 * end(). Runs go through ob_prepare_run and ob_end_run, and the checks look at the context's own
 * fields as well as at what the calls return.
 */
#include "api/kxmodules.h"
#include "classes/calls/obframe.h"
#include "core/context/kxthread.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "host/run/kxmodule.h"
#include "host/run/obicontext.h"
#include "kx_log.h"
#include "support/session.h"

#include <thread>
#include <vector>

TEST(Context, StartsInDesign) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(rt_get_current_this(), ctx);
    EXPECT_EQ(ob_get_mode(ctx), OB_MODE_DESIGN);
    EXPECT_EQ(rt_is_running_exe(), 0u);
    EXPECT_EQ(ctx->gc_interval, 500u);
    EXPECT_EQ(ctx->owner_thread, 0xFFFFFFFF);
    // No application class is known before a run, so its key has no type.
    EXPECT_EQ(ob_key_type(ctx->appl_class), OB_NO_CLASS);

    void* self = nullptr;
    EXPECT_EQ(ctx->QueryInterface(IID_IUnknown, &self), KX_OK);
    EXPECT_EQ(self, ctx);
    // An interface id made up for the test is refused with a result of its own, while IUnknown
    // gives the context itself.
    EXPECT_EQ(ctx->QueryInterface({1, 2, 3, {}}, &self), KX_NO_INTERFACE);
}

TEST(Context, ModuleIsAttachedOnce) {
    EXPECT_NE(vmGetInstance(), nullptr); // since the program started
    // Attaching again adds no count: the single detach below already takes the instance away.
    kx_attach();
    kx_detach();
    EXPECT_EQ(vmGetInstance(), nullptr);
    // A second detach in a row is harmless and leaves no debt, as one attach then brings the
    // instance back. The test must end attached, as it began, since the instance is shared by the
    // whole program.
    kx_detach();
    kx_attach();
    EXPECT_NE(vmGetInstance(), nullptr);
}

// --- Threads -----------------------------------------------------------------------------------------------

TEST(Context, ThreadBindingNests) {
    Session outer;
    int info = 0;
    rt_set_current_task_info(0, &info);
    rt_set_current_task_info(3, &info);
    // The slots run from 0 to 3. Slot 4 is refused with 0 on writing and reads as null.
    EXPECT_EQ(rt_set_current_task_info(4, &info), 0u);
    EXPECT_EQ(rt_get_current_task_info(4), nullptr);
    // The binding belongs to a thread, so a new thread has no current context although this one
    // does.
    std::thread([] { EXPECT_EQ(rt_get_current_this(), nullptr); }).join();

    Session inner; // as rt_add_task: the task information stays
    EXPECT_EQ(rt_get_current_this(), inner.ctx);
    EXPECT_EQ(rt_get_current_task_info(3), &info);
    {
        // Binding another context for a while gives it empty task information: slot 0 reads null
        // here, although it held &info just before.
        const ContextScope enter(outer.ctx);
        EXPECT_EQ(rt_get_current_this(), outer.ctx);
        EXPECT_EQ(rt_get_current_task_info(0), nullptr);
        rt_set_current_task_info(0, &outer);
        {
            // A scope for the context that is already current changes nothing: the information set
            // above is seen inside it and is still there after it ends.
            const ContextScope again(outer.ctx);
            EXPECT_EQ(rt_get_current_task_info(0), &outer);
        }
        EXPECT_EQ(rt_get_current_task_info(0), &outer);

        inner.end(); // not the current one: the thread stays bound
        EXPECT_EQ(rt_get_current_this(), outer.ctx);
    }
    // The inner session has ended by now, so the outer one is bound by hand. The task information
    // from before the scope is back, since leaving the scope restored it and rt_add_task leaves it
    // as it is.
    rt_add_task(outer.ctx);
    EXPECT_EQ(rt_get_current_task_info(0), &info);
    // Ending the session that is current unbinds the thread and also drops its task information.
    outer.end();
    EXPECT_EQ(rt_get_current_this(), nullptr);
    EXPECT_EQ(rt_get_current_task_info(0), nullptr);
}

// --- Modes -------------------------------------------------------------------------------------------------

// The first library's cached directory shows whether the directories were cleared.
class Directories {
public:
    // Makes sure there is a directory to lose: without one, cleared() would be true before
    // anything had happened. The list must have a first library.
    explicit Directories(COB_THIS* ctx) : library_(*static_cast<OB_LIBRARY*>(shr_list_first(ctx->lib_list))) {
        if (!library_.directory)
            library_.directory = shr_list_create(ctx->heap, ctx->table_subpool);
    }
    bool cleared() const { return !library_.directory; }

private:
    // Refers to the entry in the context's list, so an object of this class must not be used after
    // the session ends.
    OB_LIBRARY& library_;
};

TEST(Context, EnteringAndLeavingSomeModesClearsDirectories) {
    Session session;
    struct {
        OB_MODE from;
        OB_MODE to;
        // In these rows the directories go when the mode really changes and either the old mode is
        // EVALUATE or MINIMUM or the new one is MINIMUM. Entering EVALUATE from DESIGN keeps them,
        // and so does setting the same mode again.
        bool cleared;
    } const cases[] = {
        {OB_MODE_DESIGN, OB_MODE_DEPLOYED, false}, {OB_MODE_RUN, OB_MODE_BUILD, false},
        {OB_MODE_DESIGN, OB_MODE_EVALUATE, false}, {OB_MODE_EVALUATE, OB_MODE_EVALUATE, false},
        {OB_MODE_EVALUATE, OB_MODE_DESIGN, true},  {OB_MODE_EVALUATE, OB_MODE_MINIMUM, true},
        {OB_MODE_DEPLOYED, OB_MODE_MINIMUM, true}, {OB_MODE_MINIMUM, OB_MODE_MINIMUM, false},
        {OB_MODE_MINIMUM, OB_MODE_EVALUATE, true}, {OB_MODE_MINIMUM, OB_MODE_DESIGN, true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.from << " to " << row.to);
        // Comes before the directory is made, because the step from the last row's mode to this
        // one may clear directories itself.
        ob_set_mode(session.ctx, row.from);
        const Directories directories(session.ctx);
        // The call gives back the mode it replaces.
        EXPECT_EQ(ob_set_mode(session.ctx, row.to), row.from);
        EXPECT_EQ(ob_get_mode(session.ctx), row.to);
        EXPECT_EQ(directories.cleared(), row.cleared);
    }
}

TEST(Context, RunsChangeTheMode) {
    struct {
        OB_MODE before;
        // Only DESIGN switches to RUN for the run; the other three modes stay as they are while it
        // lasts.
        OB_MODE running;
        OB_MODE after;
        // A run begun in EVALUATE ends in DESIGN like one begun in MINIMUM, and this flag is what
        // tells them apart afterwards.
        bool returns_to_evaluate;
    } const cases[] = {
        {OB_MODE_DESIGN, OB_MODE_RUN, OB_MODE_DESIGN, false},
        {OB_MODE_DEPLOYED, OB_MODE_DEPLOYED, OB_MODE_DEPLOYED, false},
        {OB_MODE_MINIMUM, OB_MODE_MINIMUM, OB_MODE_DESIGN, false},
        {OB_MODE_EVALUATE, OB_MODE_EVALUATE, OB_MODE_DESIGN, true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.before);
        // Made anew for each row, so that the mode, the flag and the group slots left by one run
        // can't affect the next.
        Session session;
        COB_THIS* const ctx = session.ctx;
        ob_set_mode(ctx, row.before);
        ob_prepare_run(ctx);
        EXPECT_EQ(ctx->mode, row.running);
        EXPECT_EQ(ctx->runtime_on, 1u);

        const uint32_t groups = ctx->group_slots->count;
        // Made after the run is prepared, so that a cleared directory can only be the work of
        // ob_end_run.
        const Directories directories(ctx);
        ob_end_run(ctx);
        EXPECT_EQ(ctx->mode, row.after);
        EXPECT_EQ(ctx->returns_to_evaluate, row.returns_to_evaluate);
        EXPECT_EQ(ctx->runtime_on, 0u);
        // The end of a run leaves ten group slots more than there were while it ran.
        EXPECT_EQ(ctx->group_slots->count, groups + 10);
        // Holds for the DEPLOYED row too, where the mode is the same before and after, so the
        // clearing doesn't depend on a change of mode.
        EXPECT_TRUE(directories.cleared());
    }
}

TEST(Context, RunEndsWithCallsInProgress) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    ob_prepare_run(ctx);
    OB_ROUTINE_ENTRY routine{};
    ASSERT_TRUE(ob_init_looksym(ctx, &routine.variables, 8, 16, 100, ctx->session_subpool));
    ob_var_declare(ctx, &routine.variables, u"text", 0x0C00, 0, OB_STRING, nullptr);
    // Three calls are entered and none is left, so it is up to ob_end_run to unwind the list, the
    // current frame and the depth.
    for (int i = 0; i < 3; ++i)
        ob_push_routine(ctx, &routine, ctx->lvalue_subpool, OB_NO_GROUP, OB_NO_CLASS, 0, 1, 0);
    EXPECT_EQ(shr_list_count(ctx->routines_in_use), 3u);
    ob_end_run(ctx);
    EXPECT_EQ(shr_list_count(ctx->routines_in_use), 0u);
    EXPECT_EQ(ctx->curr_frame, nullptr);
    EXPECT_EQ(ctx->call_depth, 0u);
    // The routine is the test's own and its table isn't released by the run's end. It must outlast
    // the calls made with it, so this comes after ob_end_run.
    ob_del_looksym(ctx, &routine.variables);
}

// --- What a session keeps ----------------------------------------------------------------------------------

TEST(Context, LevelMarksTellWhereAMessageBegan) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(ob_is_at_marked_level(ctx), 0u);
    // Marks the depths 0 to 10 and stops at depth 11, which has no mark. The check after the loop
    // therefore finds none, although eleven marks exist.
    for (ctx->call_depth = 0; ctx->call_depth < 11; ++ctx->call_depth)
        ob_push_level_mark(ctx);
    EXPECT_EQ(ob_is_at_marked_level(ctx), 0u);
    while (ctx->call_depth > 0) {
        // The depth goes down before the check, since a mark counts only at the depth where it was
        // pushed. Marks are popped in the reverse order of pushing, and after the last pop depth 0
        // is unmarked again.
        --ctx->call_depth;
        EXPECT_EQ(ob_is_at_marked_level(ctx), 1u);
        ob_pop_level_mark(ctx);
    }
    EXPECT_EQ(ob_is_at_marked_level(ctx), 0u);
}

TEST(Context, EvaluationStackGrowsInPlace) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    OB_VALUE_SLOT* const base = ctx->stack_base;
    // Makes room for at least one slot, so that the base can be written to.
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 1));
    base->node.value = 5;
    // Moves the top to the end of the present capacity, so that the next request can't be met from
    // what is already there.
    ctx->stack_top = base + ctx->stack_capacity;
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 10'000));
    // Writes the last of the 10,000 new slots, to show that the room is there to its end.
    ctx->stack_top[9'999].node.value = 6;
    // The stack must not move as it grows, as pointers into it would be left behind. The 5 written
    // before the growth is still in place.
    EXPECT_EQ(ctx->stack_base, base);
    EXPECT_EQ(base->node.value, 5u);
    // More than the stack can ever hold is refused with false.
    EXPECT_FALSE(rt_grow_eval_stack(ctx, UINT32_MAX));
    // Preparing a run empties the stack by setting the top back to the base.
    ob_prepare_run(ctx);
    EXPECT_EQ(ctx->stack_top, base);
}

TEST(Context, FindsTheLineOfTheCode) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    // Without a block of code the line is 0.
    EXPECT_EQ(rt_get_current_line(ctx), 0u);
    // Pairs of a line and the position where its code begins, in rising order of position.
    OB_PCODE_LINE lines[] = {{3, 0}, {5, 8}, {9, 20}};
    OB_PCODE_BLOCK block{};
    block.lines = lines;
    block.line_count = 3;
    ctx->pcode_block = &block;
    const uint32_t cases[][2] = {{0, 3}, {7, 3}, {8, 5}, {20, 9}, {999, 9}};
    for (const auto& [pc, line] : cases) {
        ctx->pc = pc;
        EXPECT_EQ(rt_get_current_line(ctx), line);
    }
    EXPECT_EQ(ctx->line_index, 2u);
}

TEST(Context, RunsItsRequestsInOrder) {
    struct Request : OB_REQUEST {
        Request(std::vector<int>& log, int number) : log(log), number(number) {}
        // Logs the negative number, so the log shows when a request is deleted and whether it ran
        // before that.
        ~Request() override { log.push_back(-number); }
        int32_t execute(COB_THIS* ctx) override {
            log.push_back(number);
            // The request added during execution goes to the end of the queue, behind number 2
            // which was already waiting.
            if (number == 1)
                ob_add_request(ctx, new Request(log, 3));
            return KX_OK;
        }
        std::vector<int>& log;
        int number;
    };
    Session session;
    std::vector<int> log;
    ob_add_request(session.ctx, new Request(log, 1));
    ob_add_request(session.ctx, new Request(log, 2));
    // The result is nonzero as long as a request was taken from the queue.
    while (execute_request(session.ctx)) {
    }
    // Each request is deleted right after it has run and before the next one starts.
    EXPECT_EQ(log, (std::vector<int>{1, -1, 2, -2, 3, -3}));

    log.clear();
    ob_add_request(session.ctx, new Request(log, 4));
    // The end of a run deletes the waiting requests without executing them: -4 appears without a
    // 4.
    ob_end_run(session.ctx);
    EXPECT_EQ(log, std::vector<int>{-4});
    ob_add_request(session.ctx, new Request(log, 5));
    // Ended by hand, because the log is declared after the session and is destroyed before it,
    // while the waiting request still writes to the log as it is deleted.
    session.end();
    EXPECT_EQ(log, (std::vector<int>{-4, -5}));
}

TEST(Context, HooksRunWhileTheSessionIsWhole) {
    Session session;
    // Static, since the hook is a lambda passed as a plain function and so can't capture anything.
    // It therefore has to be emptied at the start, in case the test is repeated in the same
    // process.
    static std::vector<intptr_t> order;
    order.clear();
    const auto note = [](COB_THIS* ctx, void* data) {
        order.push_back(reinterpret_cast<intptr_t>(data));
        EXPECT_EQ(rt_get_current_this(), ctx);
        EXPECT_TRUE(ctx->lib_list && ctx->group_slots && ctx->request_queue && ctx->stack_base);
    };
    ob_at_context_end(session.ctx, note, reinterpret_cast<void*>(1));
    ob_at_context_end(session.ctx, note, reinterpret_cast<void*>(2));
    // Unbinds the thread first, so the check in the hook shows that the session's end binds the
    // context again for its hooks.
    rt_clear_thread();
    session.end();
    // Hooks run in the reverse order of their registration.
    EXPECT_EQ(order, (std::vector<intptr_t>{2, 1}));
}

// --- Errors ------------------------------------------------------------------------------------------------

TEST(Context, KeepsTheErrorRaisedLast) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(rt_error(ctx, 20502), 1u);
    EXPECT_EQ(_rt_formatted_error(ctx, 20523, u"w_main", u"long"), 1u);
    // The second error replaces the first, even though the first was never taken.
    EXPECT_EQ(rt_pending_error(ctx), 20523u);
    EXPECT_EQ(rt_pending_error_text(ctx),
              u"w_main 型のオブジェクトを long 型の変数に代入できません 関数 <no rout> の 0 行目");

    // Takes the pending error away, so that the checks below start without one.
    rt_take_error(ctx);
    ctx->error_policy = RT_ERRORS_TO_NOBODY;
    EXPECT_EQ(rt_error(ctx, 20502), 1u);
    ctx->error_policy = RT_ERRORS_TO_APPLICATION;
    ctx->stop = 1;
    // Once the context is told to stop, an error gives 0 instead of 1.
    EXPECT_EQ(rt_error(ctx, 20502), 0u);
    // Stands between the stop set by hand above and the check that the error itself sets it in
    // MINIMUM.
    ob_mgr_restart(ctx);
    ob_set_mode(ctx, OB_MODE_MINIMUM);
    EXPECT_EQ(rt_error(ctx, 20502), 0u);
    EXPECT_EQ(ctx->stop, 1u); // a minimum runtime ends with its first error
    EXPECT_EQ(rt_pending_error(ctx), 0u);

    // A number without a message gives an empty string, not null. It is allocated in the given
    // sub-pool, so the caller has to free it.
    char16_t* const message = rt_load_message(ctx, 1, ctx->session_subpool);
    EXPECT_EQ(std::u16string(message), u"");
    shr_subpool_free(ctx->heap, message);
}
