/*
 * Runs the stacks behind routine calls without an interpreter: the current instance and result
 * slot, the routine's frame with its variables, and the current group. The fixture's call and
 * leave push and pop all three, and have to be paired; some tests use one stack alone. The checks
 * cover what comes back after a return, what the debugger's view sets aside, and which instances
 * the collector can reach. All state hangs on one context, so tests clear pointers to their own
 * locals before they end.
 */
#include "api/kxtools.h"
#include "classes/calls/obframe.h"
#include "classes/calls/obrtstack.h"

#include "core/context/objapi.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtroutine.h"
#include "numbers/classes.h"
#include "support/plain_instance.h"
#include "support/script_class.h"
#include "support/typed_values.h"

namespace {

// Notes that the collector came by.
class Marked : public OB_OBJECT {
public:
    // Counts instead of setting a flag, so that a test can tell one visit from two.
    void markUsed() override { ++marks; }
    int marks = 0;
};

class Frames : public ::testing::Test {
protected:
    // The members below are built from this one, so it has to stay first.
    TypeLibrary session{TypeLibrary::ROUTINES};
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"n_main", u".udo");
    ScriptClass type{session, group, u"n_main", classes::userobject};

    // The routine f takes no arguments and has two variables: local(0) holds an instance and
    // local(1) a long.
    Frames() {
        type.declare(u"f", {}, {{u"object", type.handle}, {u"number", OB_LONG}});
        type.complete();
        ot_init_eval_stack(ctx);
    }
    // Runs before the members are destroyed, so the context is still there while its stacks are
    // freed.
    ~Frames() override {
        ob_free_routine_frames(ctx);
        ob_free_rtinst_stack(ctx);
        ot_free_eval_stack(ctx);
        shr_list_destroy(ctx->routines_in_use);
    }

    // As the interpreter begins and ends the call of a routine.
    void call(OB_OBJECT* instance) {
        // The instance comes first, then the routine, then the group; leave takes them off in the
        // opposite order.
        ob_set_curr_rtinst_and_return(ctx, instance);
        ASSERT_EQ(ob_open_routine_inst(ctx, group, type.type, 0, nullptr, sizeof(OBDATA), 0, 1), 1u);
        ob_push_current_group(ctx, group);
    }
    void leave() {
        ob_pop_current_group(ctx);
        ob_close_routine_inst(ctx);
        ob_unset_curr_rtinst_and_return(ctx);
    }
    // Goes through the current routine, so the same id means another variable after a call, a
    // return or a move of the debugger's view.
    OBDATA& local(uint32_t id) { return ctx->curr_routine->variables.lookup->entries[id].node; }
};

OBDATA object(OB_OBJECT* instance) {
    return ob_node(instance, OB_NEW_POINTER, classes::korvobject);
}

} // namespace

TEST_F(Frames, EachCallHasASlotForItsResult) {
    Marked outer, inner;
    OBDATA native[2] = {ob_node(uint64_t{0}, 0, OB_VOID), object(&outer)};
    EXPECT_EQ(ob_unset_curr_rtinst_and_return(ctx), nullptr); // nothing to leave
    ctx->curr_instance = &outer;
    ctx->native_frame = native;
    ctx->native_call_kind = 2;

    std::vector<OB_VALUE_SLOT*> slots;
    // Enough calls to make the stack grow. The slot addresses are kept, and must stay good while
    // more calls are added.
    for (uint32_t i = 0; i < 100; ++i) {
        slots.push_back(ob_set_curr_rtinst_and_return(ctx, &inner));
        EXPECT_EQ(ctx->curr_instance, &inner);
        // The native frame is set aside on entry, so a called routine doesn't see its caller's; it
        // comes back with the last return.
        EXPECT_EQ(ctx->native_frame, nullptr);
        EXPECT_EQ(tell(slots.back()->node), "any null");
        slots.back()->node.value = i;
    }
    // Leaving gives back the caller's slot and keeps the finished one as call_return. For i = 99
    // that is slots[98] and slots[99], which still holds 99; for i = 0 there is no caller and the
    // answer is null.
    for (uint32_t i = 100; i-- > 0;) {
        EXPECT_EQ(ctx->return_value, slots[i]);
        EXPECT_EQ(ob_unset_curr_rtinst_and_return(ctx), i ? slots[i - 1] : nullptr);
        EXPECT_EQ(ctx->call_return, slots[i]);
        EXPECT_EQ(ctx->call_return->node.value, i); // where it always was
    }
    EXPECT_EQ(ctx->curr_instance, &outer);
    EXPECT_EQ(ctx->native_frame, native);
    EXPECT_EQ(ctx->native_call_kind, 2u);
    // The array ends with this test, the context later.
    ctx->native_frame = nullptr;
}

TEST_F(Frames, GroupsComeBackInOrder) {
    OB_GROUP* const other = session.make_group(u"w_other");
    ctx->curr_group = nullptr;
    ob_push_current_group(ctx, group); // there is nothing to come back to
    ob_pop_current_group(ctx);
    EXPECT_EQ(ctx->curr_group, nullptr);

    // The null in the middle takes a level like any other group; if it were skipped, the later
    // pops would be off by one.
    OB_GROUP* const order[] = {group, other, nullptr, other, group};
    for (int round = 0; round < 2; ++round) {
        for (OB_GROUP* next : order)
            ob_push_current_group(ctx, next);
        // Checks order[4] down to order[1], each before its pop. The fourth pop leaves order[0],
        // and one more brings back the null from before the first push.
        for (int i = 4; i > 0; --i) {
            EXPECT_EQ(ctx->curr_group, order[i]);
            ob_pop_current_group(ctx);
        }
        EXPECT_EQ(ctx->curr_group, group);
        ob_pop_current_group(ctx);
        EXPECT_EQ(ctx->curr_group, nullptr);
    }
}

TEST_F(Frames, TellWhereTheRunIs) {
    EXPECT_EQ(ob_get_current_stack_location(ctx), nullptr);
    OB_PCODE_LINE lines[] = {{3, 0}, {5, 8}};
    OB_PCODE_BLOCK block{};
    block.lines = lines;
    block.line_count = 2;
    ctx->pcode_block = &block;
    call(nullptr);
    OB_STACK_LOCATION* location = ob_get_current_stack_location(ctx);
    EXPECT_EQ(location->group, group->id);
    EXPECT_EQ(location->handle, type.handle);
    EXPECT_EQ(location->vtable_id, type.type->prototypes[0].vtable_id);
    EXPECT_EQ(location->line, 3u);
    EXPECT_EQ(location->context, ctx);
    // The location is allocated from the context's heap and is the caller's to free.
    shr_subpool_free(ctx->heap, location);

    EXPECT_EQ(ob_find_routine_frame(ctx, group->id, type.handle, 0), ctx->curr_routine);
    EXPECT_EQ(ob_find_routine_frame(ctx, group->id, type.handle, 1), nullptr);
    leave();
    ctx->pcode_block = nullptr;
}

// Three calls deep, the debugger looks at the outermost one, evaluates something there that makes calls
// itself, and comes back.
TEST_F(Frames, TheDebuggersViewLeavesTheCallsAlone) {
    Marked instances[3], evaluated;
    OB_PCODE_BLOCK blocks[3] = {};
    for (uint32_t i = 0; i < 3; ++i) {
        call(&instances[i]);
        ctx->return_value->node.value = i;
        local(1).value = i;
        ctx->pcode_block = &blocks[i];
        ctx->pc = 10 * i;
        ctx->exec_class = i;
        ctx->debug_line = 100 + i;
    }
    OB_ROUTINE_ENTRY* const newest = ctx->curr_routine;
    OB_VALUE_SLOT* const result = ctx->return_value;

    ASSERT_EQ(ob_dbg_pop_call_stack_ntimes(ctx, 2), 1u);
    EXPECT_EQ(ctx->curr_instance, &instances[0]);
    EXPECT_EQ(ctx->return_value->node.value, 0u);
    EXPECT_EQ(local(1).value, 0u);
    EXPECT_EQ(ctx->pcode_block, &blocks[0]);
    EXPECT_EQ(ctx->pc, 0u);
    EXPECT_EQ(ctx->exec_class, 0u);
    EXPECT_EQ(ctx->debug_line, 100u);
    EXPECT_EQ(ctx->call_depth, 1u);
    // These calls start from the outermost level and go as deep as the ones set aside, which they
    // must not overwrite.
    for (int i = 0; i < 3; ++i)
        call(&evaluated);
    EXPECT_EQ(ob_find_routine_frame(ctx, group->id, type.handle, 0), ctx->curr_routine);
    for (int i = 0; i < 3; ++i)
        leave();
    EXPECT_EQ(ctx->curr_instance, &instances[0]);
    // The newest call is hidden from the view but still to be resumed, so its instance has to be
    // marked too.
    ob_mark_object_references_in_stacks(ctx);
    EXPECT_GT(instances[2].marks, 0);

    // Two calls are set aside, so the request for five stops after two, and the newest call
    // returns with the same frame, the same result slot and pc 20.
    ob_dbg_push_call_stack_ntimes(ctx, 5); // as many as there are
    EXPECT_EQ(ctx->curr_routine, newest);
    EXPECT_EQ(ctx->return_value, result);
    EXPECT_EQ(result->node.value, 2u);
    EXPECT_EQ(local(1).value, 2u);
    EXPECT_EQ(ctx->pc, 20u);
    EXPECT_EQ(ctx->exec_class, 2u);
    EXPECT_EQ(ctx->call_depth, 3u);
    EXPECT_EQ(ctx->rtinst_stack->saved_views, nullptr);
    // Nine is more than the three calls there are, so the answer is 0. The push that follows has
    // to leave the newest call current again, as the loop confirms.
    EXPECT_EQ(ob_dbg_pop_call_stack_ntimes(ctx, 9), 0u);
    ob_dbg_push_call_stack_ntimes(ctx, 9);
    for (uint32_t i = 3; i-- > 0;) {
        EXPECT_EQ(ctx->curr_instance, &instances[i]);
        EXPECT_EQ(local(1).value, i);
        leave();
    }
    ctx->pcode_block = nullptr;
}

// --- Instances that the stacks refer to --------------------------------------------------------------------

// Also at call level 0, and below the innermost level mark.
TEST_F(Frames, AllThatTheStacksReferToIsMarked) {
    Marked current, caller, result, last_result, temporary, variable, native, below;
    ctx->curr_instance = &below;
    // After the return the result is still referred to as call_return and gets marked, while the
    // instance that was called is no longer on the stack.
    ob_set_curr_rtinst_and_return(ctx, &caller)->node = object(&last_result);
    ob_unset_curr_rtinst_and_return(ctx);
    ob_mark_object_references_in_stacks(ctx);
    EXPECT_EQ(last_result.marks, 1);
    EXPECT_EQ(caller.marks, 0);

    ob_set_curr_rtinst_and_return(ctx, &caller)->node = object(&result);
    OBDATA cells[] = {object(&native)};
    ctx->native_frame = cells;
    ctx->native_call_kind = 1;
    call(&current);
    local(0).instance = &variable;
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 3));
    OBDATA shared = object(&temporary);
    OB_VALUE_SLOT* slots = ctx->stack_top;
    // The first slot holds temporary itself, the second reaches it through the address of shared,
    // and the third is an address that leads nowhere and has to be skipped. That makes two marks
    // for temporary.
    slots[0].node = object(&temporary);
    slots[1].node = object(nullptr); // the address of a variable
    slots[1].node.cell = &shared;
    slots[1].node.slot.flags = OB_SLOT_LVALUE;
    slots[2].node = slots[1].node;
    slots[2].node.cell = nullptr;
    ctx->stack_top += 3;
    ctx->level_marks = {ctx->call_depth};
    ob_mark_object_references_in_stacks(ctx);
    ctx->level_marks.clear();
    EXPECT_EQ(temporary.marks, 2);
    for (const Marked* instance : {&current, &caller, &result, &variable, &native, &below})
        EXPECT_GT(instance->marks, 0);

    // Forgetting an instance clears the references to it, even in the native cells. The variable
    // is not in this list and is emptied by hand below.
    for (OB_OBJECT* instance : {&current, &caller, &result, &native, &below}) {
        EXPECT_EQ(ob_is_rtinst_in_stack(ctx, instance), 1u);
        ob_forget_rtinst_in_stack(ctx, instance);
        EXPECT_EQ(ob_is_rtinst_in_stack(ctx, instance), 0u);
    }
    EXPECT_EQ(cells[0].instance, nullptr);
    // These instances live on the test's own stack and were stored without a registered holder, so
    // nothing may be left for the closing call to release.
    ctx->stack_top = ctx->stack_base;
    local(0).instance = nullptr;
    leave();
    // The return restores the caller's instance, which was forgotten above and is therefore null.
    EXPECT_EQ(ctx->curr_instance, nullptr);
    ob_unset_curr_rtinst_and_return(ctx);
}

// An instance that only a local variable holds ends with the call; its destructor event makes calls too.
TEST_F(Frames, VariablesAreReleasedWhileTheCallLasts) {
    call(nullptr);
    OB_ROUTINE_FRAME* const frame = ctx->curr_frame;
    auto* instance = new PlainInstance(ctx, {});
    bool ended = false;
    // Runs while leave is closing the call. The frame has to be current still, and to be so again
    // after the nested call has come and gone.
    instance->on_destroy = [&] {
        EXPECT_EQ(ctx->curr_frame, frame);
        call(nullptr);
        leave();
        EXPECT_EQ(ctx->curr_frame, frame);
        ended = true;
    };
    OBDATA value = object(instance);
    // A plain store would not make the variable a holder; this assignment does, and so the
    // instance ends when the variable is released.
    ASSERT_TRUE(ot_assign_lvalue_obinst(ctx, &local(0), value.instance, 0));
    leave();
    EXPECT_TRUE(ended);
    EXPECT_EQ(ctx->call_depth, 0u);
    EXPECT_EQ(PlainInstance::alive, 0);
}
