// What the recorder writes, and what becomes of a recording that doesn't end in the ordinary way.
#include "activity/analysis/obgroupmap.h"
#include "api/kxhosts.h"
#include "native/values/kxiruntime.h"
#include "recorded.h"

#include <sys/resource.h>

namespace {

using namespace std::string_literals;

class Recording : public Recorded {
protected:
    // Each kind of record is there, one tick after the other.
    void record_everything(uint32_t timer) {
        const auto after_a_tick = [&](uint32_t result) {
            EXPECT_EQ(result, SUCCESS);
            ++now;
        };
        ob_set_default_appl(ctx, library(), u"a_name_that_is_too_long_for_its_field");
        ASSERT_EQ(ob_open_trace(ctx, u"trace", timer), SUCCESS);
        after_a_tick(ob_begin_trace(ctx, u"go"));
        after_a_tick(_ob_trace_event(ctx, OB_ACTIVITY_CALL, IN, ob_class_key(2, 0x8001), 19, 7));
        after_a_tick(_ob_trace_event(ctx, OB_ACTIVITY_LINE, OB_ACTIVITY_PASSING, 12));
        after_a_tick(_ob_trace_event(ctx, OB_ACTIVITY_SQL, OUT, 450));
        after_a_tick(_ob_trace_event(ctx, OB_ACTIVITY_CREATE, IN, ob_class_key(2, 0x8001), 8));
        after_a_tick(ob_activity_user(ctx, 70000, u""));
        after_a_tick(ob_activity_error(ctx, -2, u"字"));
        after_a_tick(_ob_trace_event(ctx, OB_ACTIVITY_COLLECT, OUT));
        ASSERT_EQ(ob_close_trace(ctx), SUCCESS);
    }
};

TEST_F(Recording, WritesTheStoredForm) {
    record_everything(NO_TIMER);
    // clang-format off
    const std::string records = "\x09\x01" "\x02\0\0\0" "g\0o\0"
                                "\x01\x01" "\x02\0\x01\x80" "\x13\0\0\0" "\x07\0\0\0"
                                "\x02\x03" "\x0C\0\0\0"
                                "\x04\x02" "\xC2\x01\0\0"
                                "\x05\x01" "\x02\0\x01\x80" "\x08\0\0\0"
                                "\x07\x03" "\x70\x11\x01\0" "\0\0\0\0"
                                "\x08\x03" "\xFE\xFF\xFF\xFF" "\x01\0\0\0" "\x57\x5B"
                                "\x0A\x02"
                                "\x09\x02"s;
    // clang-format on
    EXPECT_EQ(records_of("trace"), records);

    const std::string file = bytes_of("trace");
    const auto word = [&](size_t offset) {
        uint32_t value;
        std::memcpy(&value, &file.at(offset), sizeof value);
        return value;
    };
    EXPECT_EQ(file.substr(0, 16), "K\0X\0T\0R\0A\0C\0E\0\0\0"s);
    EXPECT_EQ(file.substr(186, 10), "t\0s\0_\0\0\0\0\0"s);
    EXPECT_EQ(word(196), 264 + records.size());
    EXPECT_EQ(word(204), 1u);
    EXPECT_EQ(word(212), ctx->group_slots->count);
    EXPECT_EQ(word(232), NO_TIMER);
    EXPECT_EQ(word(236), 9u);
    EXPECT_EQ(word(word(200)), std::u16string_view(library()).size());
    EXPECT_EQ(word(200) + 4 + 2 * word(word(200)), file.size());
}

TEST_F(Recording, IsDumpedWithoutItsOwnTime) {
    cost_of_writing = 1000;
    record_everything(PROCESS_TIMER);
    ASSERT_EQ(ob_dump_trace(ctx, u"trace", u"text"), SUCCESS);
    std::string text = shr_to_utf8(shr_to_wide(bytes_of("text"), shr_code_page()));
    std::erase(text, '\r');
    EXPECT_TRUE(text.starts_with("Magic:           KXTRACE\n"
                                 "Version:         INTEL 01 334\n"
                                 "Application Name:a_name_that_is_too_long_for_its_\n"
                                 "Time stamp:      OB_TIMER_PROCESS\n"
                                 "Platform:        WINTEL32\n"
                                 "Group count:     1\n"))
        << text;
    EXPECT_NE(text.find("Total Time Skew: 9000\n"
                        "Ticks Per Sec:   10000000\n"
                        "Num Activities:  9\n\n\n"
                        "Group Table:\n\n"
                        "Group ID:   0   Mod Time: "),
              text.npos)
        << text;
    EXPECT_EQ(text.substr(text.find("   Name: ")),
              "   Name: _typedef.grp\n\n\nLibrary Name: " + shr_to_utf8(library()) +
                  "\n\n\n"
                  "Begin Entry    0000000000000000   00000002 go\n"
                  "Routine Entry  0000000000000001   80010002 00000013 00000007 \n"
                  "Line           0000000000000002   0000000C \n"
                  "ESQL Exit      0000000000000003   000001C2 \n"
                  "Object Create Entry 0000000000000004   80010002 00000008 \n"
                  "User           0000000000000005   00011170 \n"
                  "Error          0000000000000006   FFFFFFFE 字\n"
                  "Garbage Collect Exit 0000000000000007   \n"
                  "Begin Exit     0000000000000008   \n");
}

TEST_F(Recording, IsRefusedWhenItIsCutShort) {
    record_everything(PROCESS_TIMER);
    for (std::string bytes = bytes_of("trace"); !bytes.empty();) {
        bytes.pop_back();
        write("cut", bytes);
        EXPECT_EQ(ActivityFile().open(u"cut"), ActivityResult::fileinvalidformaterror) << bytes.size();
        EXPECT_EQ(ActivityResult(ob_dump_trace(ctx, u"cut", u"text")), ActivityResult::filereaderror)
            << bytes.size();
    }
}

constexpr char WORKER[] = R"(global type n_worker from nonvisualobject
event type long ticked (long n)
end type
type variables
boolean tracing, failing
end variables
event ticked; return n + 1
end event
public function long leaf (long n); if failing and n = 2 then return n / (n - n)
return f_plain(n) + event ticked(n) + Len(Space(1))
end function
public function long inner (); long i, sum
if tracing then TraceBegin("")
for i = 1 to 3; sum += leaf(i); next
return sum
end function
public function long middle (); return inner() + leaf(1)
end function
public function long outer (); try
return middle() + leaf(1)
catch (runtimeerror problem)
return leaf(1)
end try
end function
)";
constexpr char PLAIN[] = "global type f_plain from function_object\nend type\n"
                         "global function long f_plain (long n); return n\nend function\n";

TEST_F(Recording, SeesTheCallsThatTheFastLoopWouldHide) {
    const auto script = [](const std::string& failing) {
        return R"(n_worker worker
                  long i
                  worker = create n_worker
                  for i = 1 to 5; worker.outer(); next
                  TraceOpen("trace", timernone!)
                  TraceEnableActivity(actroutine!)
                  worker.tracing = true
                  worker.failing = )" +
               failing + R"(
                  worker.outer()
                  TraceClose())";
    };
    compile_scripts({script("false"), script("true")}, {{u"n_worker.udo", WORKER}, {u"f_plain.fun", PLAIN}});

    // Each run has a worker with a serial number of its own.
    const auto calls = [&](size_t index) {
        EXPECT_EQ(call(index), "0");
        ActivityFile file;
        file.open(u"trace");
        std::string text;
        while (std::optional<ActivityNode> record = file.nextActivity()) {
            record->words[2] = record->words[2] != 0;
            text += shr_to_utf8(record->textForm()) + "\n";
        }
        return text;
    };
    for (const auto& [index, records] : {std::pair(0, 48), {1, 30}}) {
        const std::string fast = calls(index);
        ctx->watchpoints = shr_list_create(heap, SHR_BASE_POOL);
        EXPECT_EQ(calls(index), fast);
        shr_list_destroy(std::exchange(ctx->watchpoints, nullptr));
        EXPECT_EQ(std::ranges::count(fast, '\n'), records) << fast;
    }
}

TEST_F(Recording, EndsWhereAWriteFails) {
    compile_scripts({R"(n_wordy wordy
                        TraceOpen("trace", clock!)
                        TraceEnableActivity(acttrace!)
                        TraceEnableActivity(actline!)
                        TraceBegin("")
                        wordy = create n_wordy
                        return String(wordy.result = filewriteerror! and TraceClose() = filenotopenerror!))"},
                    {{u"n_wordy.udo", "global type n_wordy from nonvisualobject\nend type\n"
                                      "type variables\nerrorreturn result\nend variables\n"
                                      "on n_wordy.create\ncall super::create\n"
                                      "result = TraceUser(1, Space(100000))\nresult = result\nend on\n"}});
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small = {1000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string outcome = call(0);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(outcome, "\"true\"");
    EXPECT_EQ(ActivityFile().open(u"trace"), ActivityResult::fileinvalidformaterror);
}

TEST_F(Recording, IsClosedWithItsRuntime) {
    compile({{u"f_plain.fun", PLAIN},
             {u"n_tracer.udo", "global type n_tracer from nonvisualobject\nend type\non n_tracer.create\n"
                               "f_plain(Len(Space(1)))\nend on\n"}});
    for (const bool ends_stretch : {false, true}) {
        kxi_keeping_binding([&] {
            const char16_t* libraries[] = {library()};
            uint32_t made;
            COB_THIS* runtime = FN_RuntimeCreate(nullptr, nullptr, libraries, 1, shr_heap_create(0), 0,
                                                 ends_stretch ? nullptr : ctx, &made);
            ASSERT_TRUE(runtime);
            ob_open_trace(runtime, u"trace", NO_TIMER);
            ob_enable_event_trace(runtime, OB_ACTIVITY_CALL);
            ob_begin_trace(runtime, u"");
            ob_create_obinst(runtime, ob_class_by_name(runtime, u"n_tracer"));
            ob_run_garbage_collection(runtime, 1);
            if (ends_stretch)
                ob_end_trace(runtime);
            kxi_destroy_runtime(runtime);
        });
        ActivityFile file;
        ASSERT_EQ(file.open(u"trace"), ActivityResult::success);
        const auto names = ActivityGroupMap::create(ctx, file);
        std::u16string called;
        while (const std::optional<ActivityNode> record = file.nextActivity()) {
            if (record->kind == OB_ACTIVITY_CALL && record->category == IN)
                called += names->routineName(record->type(), record->routine()).signature + u';';
        }
        EXPECT_TRUE(called.starts_with(u"create();space(long) string;f_plain(long) long;"))
            << shr_to_utf8(called);
    }
}

TEST_F(Recording, CanBeForbidden) {
    compile_scripts({R"(tracefile file
                        profiling profile
                        file = create tracefile
                        profile = create profiling
                        return String(TraceOpen("trace", clock!) = tracegeneralerror! and file.Open("trace") = tracegeneralerror! &
                            and profile.SetTraceFileName("trace") = tracegeneralerror!))"});
    ctx->flags |= OB_FLAG_NO_ACTIVITIES;
    EXPECT_EQ(call(0), "\"true\"");
}

} // namespace
