// Trees and profiles of traces whose times the test has chosen, as scripts read them.
#include "activity/analysis/obactivitytree.h"
#include "activity/analysis/obprofile.h"
#include "core/context/kxthread.h"
#include "recorded.h"

namespace {

constexpr char WORKER[] = R"(global type n_worker from nonvisualobject
event ticked ()
end type
public subroutine deep ();
end subroutine
)";

// It shows each routine with its lines and calls. Times are in seconds.
constexpr char SHOW_PROFILE[] = R"(profiling profile
profileroutine routines[], r
profileline lines[]
profilecall calls[]
string text = "~n"
long i, j
profile = create profiling
profile.SetTraceFileName("moved/trace")
if profile.BuildModel() <> success! then return "not built"
profile.RoutineList(routines)
for i = 1 to UpperBound(routines)
    r = routines[i]
    text += r.name + " x" + String(r.hitcount) + " self " + String(Long(r.absoluteselftime)) + " (" + &
        String(Long(r.minselftime)) + ".." + String(Long(r.maxselftime)) + ") total " + String(Long(r.absolutetotaltime)) + &
        " (" + String(Long(r.mintotaltime)) + ".." + String(Long(r.maxtotaltime)) + ") " + String(r.percentselftime) + "%~n"
    r.LineList(lines)
    for j = 1 to UpperBound(lines)
        text += "  line " + String(lines[j].linenumber) + " x" + String(lines[j].hitcount) + " " + &
            String(Long(lines[j].absoluteselftime)) + "/" + String(Long(lines[j].absolutetotaltime)) + "~n"
    next
    r.IncomingCallList(calls, true)
    for j = 1 to UpperBound(calls)
        text += "  from " + calls[j].callingroutine.name
        if IsValid(calls[j].callingline) then text += ":" + String(calls[j].callingline.linenumber)
        text += " x" + String(calls[j].hitcount) + " " + String(calls[j].percentcalleetotaltime) + "% of it, " + &
            String(calls[j].percentcallertotaltime) + "% of the caller~n"
    next
next
return text)";

class Analysis : public Recorded {
protected:
    Analysis() {
        compile_scripts({SHOW_PROFILE}, {{u"n_worker.udo", WORKER}});
        worker = key(u"n_worker");
        ob_open_trace(ctx, u"trace", PROCESS_TIMER);
        ob_begin_trace(ctx, u"");
    }

    void at(uint64_t seconds, OB_ACTIVITY kind, OB_ACTIVITY_SIDE side, uint32_t first, uint32_t second = 0) {
        now = seconds * SECOND;
        _ob_trace_event(ctx, kind, side, first, second);
    }
    void routine(uint64_t seconds, OB_ACTIVITY_SIDE side, const char16_t* name) {
        at(seconds, OB_ACTIVITY_CALL, side, worker, slot(worker, name));
    }
    void line(uint64_t seconds, uint32_t number) {
        at(seconds, OB_ACTIVITY_LINE, OB_ACTIVITY_PASSING, number);
    }

    // The routine calls itself from its lines 1 and 2, and the second of those calls runs an event.
    void record_recursion() {
        routine(0, IN, u"deep");
        line(1, 1);
        routine(2, IN, u"deep");
        routine(5, OUT, u"deep");
        line(6, 2);
        line(7, 2);
        routine(10, IN, u"deep");
        line(10, 3);
        routine(12, IN, u"+ticked");
        routine(22, OUT, u"+ticked");
        routine(24, OUT, u"deep");
        routine(30, OUT, u"deep");
        ob_close_trace(ctx);
    }

    template <class Model>
    std::shared_ptr<Model> build(const char16_t* name = u"trace",
                                 ActivityResult expected = ActivityResult::success) {
        ob_close_trace(ctx);
        const auto model = std::make_shared<Model>();
        ProgressTracker nobody;
        EXPECT_EQ(model->setFileName(name), ActivityResult::success);
        EXPECT_EQ(model->buildModel(ctx, nobody), expected);
        EXPECT_EQ(rt_get_current_this(), ctx);
        return model;
    }

    // Each entry is its kind, and the second of its exit if it has one.
    static std::string outline(const PointerArray<ActivityTreeEntry>& entries) {
        std::string text;
        for (const ActivityTreeEntry* entry : entries) {
            text += (text.empty() ? "" : " ") + std::to_string(entry->record.kind);
            text += entry->exit_time ? "@" + std::to_string(entry->exit_time / SECOND) : "";
            text += entry->children.empty() ? "" : "{" + outline(entry->children) + "}";
        }
        return text;
    }

    // The recording then lists a library that isn't there, and has a copy of it beside itself.
    std::filesystem::path move_away() {
        std::string bytes = bytes_of("trace");
        const std::filesystem::path original = library();
        bytes[bytes.size() - 2 * original.u16string().size() + 2] = '?';
        std::filesystem::create_directory("moved");
        write("moved/trace", bytes);
        std::filesystem::copy(original, "moved");
        return "moved" / original.filename();
    }

    OB_CLASS_KEY worker;
};

TEST_F(Analysis, CountsOnlyTheOutermostTimeOfARecursion) {
    record_recursion();
    move_away();
    EXPECT_EQ(call(0), R"("
<System> x1 self 0 (0..0) total 30 (30..30) 0%
  line 0 x0 0/0
deep() x3 self 20 (3..13) total 30 (3..30) 66.666%
  line 0 x3 4/4
  line 1 x1 2/5
  line 2 x1 10/24
  line 3 x1 4/14
  from deep() x2 56.666% of it, 56.666% of the caller
  from <System>:0 x1 100% of it, 0% of the caller
ticked() x1 self 10 (10..10) total 10 (10..10) 33.333%
  line 0 x1 10/10
  from deep():3 x1 100% of it, 33.333% of the caller
")");
    EXPECT_EQ(outline(build<ActivityTree>(u"moved/trace")->topLevel()), "1@30{2 1@5 2 2 1@24{2 1@22}}");
}

TEST_F(Analysis, NeedsTheLibrariesButNotTheirContent) {
    record_recursion();
    const std::filesystem::path copy = move_away();
    std::filesystem::resize_file(copy, 100);
    EXPECT_EQ(shr_to_utf8(build<Profiling>(u"moved/trace")->routineList()[1]->getName()), "<unknown>");

    std::filesystem::remove(copy);
    const auto tree = build<ActivityTree>(u"moved/trace", ActivityResult::sourcekxlerror);
    std::filesystem::copy(library(), copy);
    ProgressTracker nobody;
    EXPECT_EQ(tree->buildModel(ctx, nobody), ActivityResult::success);
}

TEST_F(Analysis, GivesTheParentWhatHappensWithinAStatement) {
    routine(1, IN, u"deep");
    at(2, OB_ACTIVITY_SQL, IN, 6);
    ob_activity_error(ctx, 1, u"refused");
    routine(3, IN, u"+ticked");
    routine(4, OUT, u"+ticked");
    at(5, OB_ACTIVITY_SQL, OUT, 6);
    routine(6, OUT, u"deep");
    EXPECT_EQ(outline(build<ActivityTree>()->topLevel()), "1@6{4@5 8 1@4}");

    const auto profile = build<Profiling>();
    ProfClass& statements = *profile->classList()[0];
    EXPECT_EQ(statements.getName(), u"<ESQL>");
    EXPECT_EQ(statements.routineList()[0]->getName(), u"DB Commit");
    EXPECT_EQ(statements.routineList()[0]->self.sum, 2 * SECOND);
}

TEST_F(Analysis, GivesUpWhatIsOpenAtAnExitThatDoesNotFit) {
    routine(1, OUT, u"deep");
    routine(2, IN, u"deep");
    at(3, OB_ACTIVITY_CREATE, IN, worker);
    at(4, OB_ACTIVITY_DESTROY, OUT, worker);
    at(5, OB_ACTIVITY_CALL, IN, ob_class_key(999, 0x8000));
    routine(6, IN, u"+ticked");
    routine(8, OUT, u"+ticked");
    at(9, OB_ACTIVITY_CALL, OUT, OB_ACTIVITY_NO_CLASS, OB_ACTIVITY_NO_ROUTINE);
    EXPECT_EQ(outline(build<ActivityTree>()->topLevel()), "1{5} 1@9{1@8}");

    const auto profile = build<Profiling>();
    EXPECT_EQ(profile->routineList()[1]->hits, 0u);
    EXPECT_EQ(profile->root().total.sum, 4 * SECOND);
    EXPECT_EQ(profile->routineList().back()->incomingCalls(false)[0]->caller.getName(), u"<unknown>");
}

TEST_F(Analysis, TakesAnyDepth) {
    const uint32_t deep = slot(worker, u"deep");
    for (const OB_ACTIVITY_SIDE side : {IN, OUT}) {
        for (int level = 0; level < 100'000; ++level)
            ob_activity_call(ctx, side, worker, deep, 0);
    }
    EXPECT_EQ(build<ActivityTree>()->topLevel().size(), 1u);
    EXPECT_EQ(build<Profiling>()->routineList()[1]->hits, 100'000u);
}

TEST_F(Analysis, SurvivesAnyDamagedByte) {
    ob_activity_user(ctx, 1, u"text");
    at(1, OB_ACTIVITY_CREATE, IN, worker);
    routine(2, IN, u"deep");
    line(3, 1);
    routine(4, OUT, u"deep");
    at(5, OB_ACTIVITY_CREATE, OUT, worker);
    ob_close_trace(ctx);
    constexpr size_t FIRST_NUMBER = 192;
    const std::string whole = bytes_of("trace");
    const size_t first_group = OB_ACTIVITY_HEADER_SIZE + records_of("trace").size();
    for (size_t offset = FIRST_NUMBER; offset < first_group + 16; ++offset) {
        std::string bytes = whole;
        bytes[offset] ^= offset % 3 ? 0xFF : 0x01;
        write("damaged", bytes);
        ob_dump_trace(ctx, u"damaged", u"text");
        const auto profile = std::make_shared<Profiling>();
        ProgressTracker nobody;
        profile->setFileName(u"damaged");
        if (profile->buildModel(ctx, nobody) != ActivityResult::success)
            continue;
        for (ProfRoutine* each : profile->routineList())
            EXPECT_NE(each->getName(), u"") << offset;
        for (const ProfClass* each : profile->classList())
            each->getName();
        build<ActivityTree>(u"damaged");
    }
    EXPECT_FALSE(ctx->pending_exception);
}

} // namespace
