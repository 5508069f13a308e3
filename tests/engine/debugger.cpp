/*
 * Compiles one script class, runs its routines under a debug session and compares where they stop.
 * A test sets breakpoints, watchpoints and a queue of commands and then calls run(). At each stop
 * the engine calls stopped(), which notes the place as text in stops and answers with the next
 * command, or lets the run continue once the queue is empty. Work that needs a halted script, such
 * as watching a local variable, is done in at_first_stop.
 */
#include "api/kxtools.h"
#include "engine/debugger/rtdebugger.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obvarinfo.h"
#include "core/context/objapi.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompiler.h"
#include "support/script_values.h"
#include "support/source_library.h"

#include <deque>
#include <functional>

namespace {

const char* const SOURCE = R"(global type n_till from nonvisualobject
long total
end type

public function long twice (long n);
long result
result = n * 2
return result
end function

public function long sum ();
long i, parts[]
// the loop
for i = 1 to 7
    total += twice(i)
    parts[1] = i / 3
next
total++
return total
end function

public function long trouble ();
string word = "a"
DebugBreak()
try
    total = 1 / total
catch (runtimeerror e)
    word += "b"
end try
return Len(word)
end function

public function long descend (long levels, long pass);
double half
half = levels / 2
if levels > 0 then return descend(levels - 1, pass) + half * 2
if pass = 3 then DebugBreak()
return twice(pass)
end function

public function long passes ();
long pass
for pass = 1 to 3
    total += descend(2, pass)
next
return total
end function
)";

class Debugger : public SourceLibrary {
protected:
    using Stops = std::vector<std::string>;

    OB_OBJECT* till = nullptr;
    OB_CLASS_KEY type = 0;
    Stops stops;                           // "routine:line", with the reason unless it is a step
    std::deque<RT_DEBUG_COMMAND> commands; // after them the run continues
    std::u16string shown;                  // an expression whose value is noted at each stop
    std::function<void()> at_first_stop;

    // The session starts before the class is compiled. The instance is held through a registered
    // reference, which TearDown clears before it ends the session.
    void SetUp() override {
        const RT_DEBUG_CALLBACKS callbacks = {
            [](RT_BREAKPOINT* notice, void* self) { return static_cast<Debugger*>(self)->stopped(*notice); },
            [](RT_WATCHPOINT* one, void* self) {
                static_cast<Debugger*>(self)->stops.push_back("ended " + std::to_string(one->id));
            }};
        ASSERT_EQ(rt_start_debug(ctx, &callbacks, this), 1u);
        compile({{u"n_till.udo", SOURCE}});
        type = key(u"n_till");
        till = ob_create_obinst(ctx, type);
        ob_insert_instance_ref(ctx, till, &till);
    }
    void TearDown() override {
        ob_clear_instance_ref(ctx, &till);
        rt_stop_debug(ctx);
    }

    // Turns a notice into text such as "sum:5 #1 6": routine and line, the reason unless it is a
    // step, an error in the condition, and the value of shown. A notice without a context is noted
    // as "end". Watchpoints appear with a negative id.
    RT_DEBUG_COMMAND stopped(const RT_BREAKPOINT& notice) {
        std::string text;
        for (const char16_t* name : {u"sum", u"twice", u"trouble", u"descend"}) {
            if (notice.routine == slot(type, name))
                text = shr_to_utf8(name);
        }
        text += ":" + std::to_string(notice.line);
        if (notice.id != RT_STOP_STEP)
            text += notice.id == RT_STOP_DEBUG_BREAK ? " break"
                    : notice.id == RT_STOP_EXCEPTION ? " exception"
                                                     : " #" + std::to_string(notice.id);
        if (notice.error)
            text += " " + shr_to_utf8(notice.error);
        if (!shown.empty() && notice.context)
            text += " " + evaluated(shown);
        stops.push_back(notice.context ? text : "end");
        // Emptied before it runs, so it acts at one stop only, even if it causes others.
        if (at_first_stop)
            std::exchange(at_first_stop, nullptr)();
        if (commands.empty())
            return RT_CONTINUE;
        const RT_DEBUG_COMMAND command = commands.front();
        commands.pop_front();
        return command;
    }

    // A failed evaluation gives the error text as its value, so it turns up in the comparison of
    // stops. The value is freed only after it has been written out.
    std::string evaluated(const std::u16string& expression) {
        OBDATA value;
        if (!ob_cm_evaluate_expression(ctx, expression.c_str(), &value))
            return errors();
        const std::string text = show(ctx, value);
        ot_free_out_node(ctx, &value);
        return text;
    }

    RT_BREAKPOINT* break_at(const char16_t* routine, uint32_t line, const char16_t* condition = nullptr,
                            uint32_t hits = 0) {
        return rt_breakpoint(ctx, true, type, slot(type, routine), line, hits, condition, 1);
    }
    // Takes the variable description over and frees it once the watchpoint exists. Item 0 watches
    // the variable as a whole, another number that item of an array.
    RT_WATCHPOINT* watch(OB_VAR_INFO* variable, RT_WATCH_KIND kind, int32_t id, uint32_t item = 0) {
        variable->item = item;
        RT_WATCHPOINT* watchpoint = rt_create_watchpoint(ctx, variable, kind, UINT32_MAX, id);
        ob_free_memory(ctx, variable);
        return watchpoint;
    }

    uint32_t run(const char16_t* routine) {
        const RT_CALL call = {0, till};
        return rtRoutineExec(ctx, &call, nullptr, 0, slot(type, routine), 0, 0);
    }
};

TEST_F(Debugger, AConditionalBreakpointThenStepsOverACall) {
    break_at(u"sum", 5, u"i = 3 and twice(total) = 12");
    shown = u"total";
    commands = {RT_STEP_OVER, RT_STEP_OVER};
    EXPECT_EQ(run(u"sum"), RT_RAN);
    EXPECT_EQ(stops, (Stops{"sum:5 #1 6", "sum:6 12", "sum:7 12"}));
}

// Stepping out of twice returns to sum:5, not sum:6, because the addition on that line is still to
// be done. Stepping out of sum itself ends the run.
TEST_F(Debugger, StepsIntoAndOutOfACallAndToALine) {
    break_at(u"sum", 5, u"i = 1");
    // Setting the line has no effect by itself; it counts only once RT_RUN_TO_LINE is given.
    rt_set_run_to_line(ctx, 8);
    commands = {RT_STEP_INTO, RT_STEP_INTO, RT_STEP_OUT, RT_STEP_OVER, RT_STEP_OUT};
    run(u"sum");
    EXPECT_EQ(stops, (Stops{"sum:5 #1", "twice:3", "twice:4", "sum:5", "sum:6", "end"}));

    stops.clear();
    commands.assign(100, RT_RUN_TO_LINE);
    run(u"sum");
    std::erase(stops, "end");
    EXPECT_EQ(stops, (Stops{"sum:5 #1", "sum:8"}));
}

TEST_F(Debugger, GoesOnAtAnotherLine) {
    break_at(u"sum", 8);
    shown = u"total";
    commands = {RT_STEP_OVER};
    at_first_stop = [&] {
        EXPECT_EQ(rt_set_pcode_to_line(ctx, 9), 1u);
    };
    EXPECT_EQ(run(u"sum"), RT_RAN);
    EXPECT_EQ(stops, (Stops{"sum:8 #1 56", "sum:9 56"})); // `total++` has been left out.
}

TEST_F(Debugger, HitsAreCountedOnceForEachPass) {
    break_at(u"sum", 5, nullptr, 3);
    shown = u"i";
    run(u"sum");
    EXPECT_EQ(stops, (Stops{"sum:5 #1 3", "sum:5 #1 6"}));
}

// The run stops with the error beside the place when a condition isn't boolean or names an unknown
// variable, instead of passing the line silently.
TEST_F(Debugger, AConditionThatCannotDecideStops) {
    break_at(u"sum", 8, u"\"text\"");
    break_at(u"sum", 9, u"nothing = 1");
    run(u"sum");
    ASSERT_EQ(stops.size(), 2u);
    EXPECT_EQ(stops[0], "sum:8 #1 Unexpected Non-Boolean Expression");
    EXPECT_NE(stops[1].find("'nothing'"), std::string::npos) << stops[1];
}

TEST_F(Debugger, BreakpointsLieOnLinesWithCodeAndOutlastSessionsByName) {
    const uint32_t sum = slot(type, u"sum");
    EXPECT_FALSE(rt_is_line_executable(ctx, type, sum, 3));
    EXPECT_TRUE(rt_is_line_executable(ctx, type, sum, 4));
    EXPECT_EQ(rt_closest_executable_line(ctx, type, sum, 3), 4);
    EXPECT_EQ(rt_closest_executable_line(ctx, type, sum, 99), 10);
    EXPECT_EQ(rt_closest_executable_line(ctx, type, 999, 1), -1);

    const RT_BREAKPOINT* set = break_at(u"sum", 1, u"");
    EXPECT_EQ(set->condition, nullptr);
    const char16_t *name, *entry;
    uint32_t routine, line;
    int32_t id;
    // Class and entry are written as names and looked up again, and the way back must give the
    // same class, routine and line. A class name that doesn't exist fails.
    ASSERT_EQ(rt_translateBreakToString(ctx, set, &name, &entry, &routine, &line, &id), KX_OK);
    RT_BREAKPOINT back;
    ASSERT_EQ(rt_translateStringToBreak(ctx, name, entry, routine, line, id, &back), KX_OK);
    EXPECT_EQ(std::tuple(ob_class_key(back.group, back.handle), back.routine, back.line),
              std::tuple(type, sum, 4u));
    EXPECT_EQ(rt_translateStringToBreak(ctx, u"n_other", entry, routine, line, id, &back), KX_FAIL);

    rt_breakpoint(ctx, false, type, sum, 2, 0, nullptr, 0);
    run(u"sum");
    EXPECT_EQ(stops, Stops{});
}

TEST_F(Debugger, AWatchedItemIsFollowedUntilItsRoutineEnds) {
    break_at(u"sum", 6, u"i = 2");
    shown = u"parts[1]";
    at_first_stop = [&] {
        watch(ob_named_local_var_info(ctx, u"parts"), RT_WATCH_LOCAL, 7, 1);
    };
    run(u"sum");
    EXPECT_EQ(stops, (Stops{"sum:6 #1 0", "sum:7 #-7 1", "sum:7 #-7 2", "ended 7"}));
    EXPECT_EQ(rt_find_watchpoint_for_watchid(ctx, 7), nullptr);
}

TEST_F(Debugger, AWatchedArrayStopsWhenAnItemChanges) {
    break_at(u"sum", 6, u"i = 2");
    shown = u"parts[1]";
    at_first_stop = [&] {
        watch(ob_named_local_var_info(ctx, u"parts"), RT_WATCH_LOCAL, 7);
    };
    run(u"sum");
    EXPECT_EQ(stops, (Stops{"sum:6 #1 0", "sum:7 #-7 1", "sum:7 #-7 2", "ended 7"}));
}

// Destroying one instance ends its own watchpoint at once, while the other goes on. RT_END_RUN at
// the stop makes the call fail.
TEST_F(Debugger, AWatchedFieldEndsWithItsInstance) {
    OB_OBJECT* other = ob_create_obinst(ctx, type);
    watch(ob_named_field_info(ctx, other, u"total"), RT_WATCH_FIELD, 8);
    watch(ob_named_field_info(ctx, till, u"total"), RT_WATCH_FIELD, 9);
    other->destroy(false, true);
    commands = {RT_END_RUN};
    EXPECT_EQ(run(u"sum"), RT_FAILED);
    EXPECT_EQ(stops, (Stops{"ended 8", "sum:6 #-9"}));
}

TEST_F(Debugger, DebugBreakAndExceptionsShowTheScript) {
    shown = u"word + this.ClassName()";
    commands = {RT_CONTINUE, RT_STEP_INTO, RT_STEP_INTO};
    EXPECT_EQ(run(u"trouble"), RT_RAN);
    EXPECT_EQ(stops, (Stops{"trouble:3 break \"an_till\"", "trouble:5 exception \"an_till\"",
                            "trouble:6 \"an_till\"", "trouble:7 \"an_till\""}));
}

// Without the list of watchpoints the run begins in the fast copy, as it would have before the debugger came.
TEST_F(Debugger, CallsThatTheLoopHasMadeItselfAreSeenAndWatched) {
    ShrList* const watchpoints = std::exchange(ctx->watchpoints, nullptr);
    Stops callers;
    at_first_stop = [&] {
        ctx->watchpoints = watchpoints;
        for (uint32_t level = 0; level < 2; ++level) {
            ob_dbg_pop_call_stack(ctx);
            callers.push_back(std::to_string(rt_get_current_line(ctx)) + " " +
                              evaluated(u"levels + half + total"));
        }
        watch(ob_named_local_var_info(ctx, u"half"), RT_WATCH_LOCAL, 7);
        // Both levels popped for looking at the callers are pushed back before the run goes on.
        // The watch on half stays with the outer caller and ends when that one returns.
        ob_dbg_push_call_stack_ntimes(ctx, 2);
        break_at(u"twice", 3);
    };
    EXPECT_EQ(run(u"passes"), RT_RAN);
    EXPECT_EQ(callers, (Stops{"4 13.5", "4 15"}));
    EXPECT_EQ(stops, (Stops{"descend:5 break", "twice:3 #1", "ended 7"}));
    EXPECT_EQ(rtReturnValGet(ctx)->node.value, 21u);
}

// Stepping into is switched on, yet neither the destroy script nor the twice it calls may stop.
TEST_F(Debugger, SteppingEndsWithTheApplication) {
    compile({{u"shop.apl", "global type shop from application\nend type\n"
                           "on shop.destroy\nn_till till = create n_till\ntill.twice(1)\nend on\n"}});
    start_application(u"shop");
    ctx->debugger->step_mode = RT_STEP_INTO;
    ctx->appl_instance->destroy(false, true);
    EXPECT_EQ(stops, Stops{});
}

// The session is ended from inside its own callback. The script under way fails, and a later run
// of trouble passes its DebugBreak without a session.
TEST_F(Debugger, DetachingAtAStopEndsTheScript) {
    break_at(u"twice", 3);
    at_first_stop = [&] {
        EXPECT_EQ(rt_stop_debug(ctx), 1u);
    };
    EXPECT_EQ(run(u"sum"), RT_FAILED);
    EXPECT_EQ(stops.size(), 1u);
    ctx->stop = 0;
    EXPECT_EQ(run(u"trouble"), RT_RAN);
}

} // namespace
