/*
 * Tests the formatter and the log that uses it. The first tests compare what shr_format() makes of
 * typed arguments, and shr_format_arguments() of a plain argument list, with the expected text.
 * The fixture then makes a new log for each test, which writes to a file or, after keep_lines(),
 * into `lines`. Lines go to whichever log was chosen last with shr_log_select(), so the tests
 * choose before they write. Whether a line comes out also depends on its category, on the log's
 * own switch and, without a log, on the switch of the process.
 */
#include "os/os_guard.h"
#include "shr/services/shr_log.h"
#include "shr/text/shr_format_arguments.h"

#include <fstream>
#include <gtest/gtest.h>
#include <limits>
#include <sstream>
#include <stdexcept>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// Makes a pointer of a number, since the formatter treats pointers differently from numbers of the
// same value.
const void* address(uintptr_t value) {
    return reinterpret_cast<const void*>(value);
}

TEST(Format, WritesWhatTheTemplatesMean) {
    constexpr int64_t wide = 0x1'2345'6789;
    const struct {
        std::u16string text;
        const char16_t* expected;
    } cases[] = {
        // Addresses print in full, whatever their template was written for.
        {shr_format(u"Addr = %#08lX", address(0x7F12'3456'789A)), u"Addr = 0X7F123456789A"},
        {shr_format(u"%#08lX|%08X|%s", address(0x12), address(0x12), address(0xAB)), u"0X000012|00000012|AB"},
        // Numbers have the width that the template says.
        {shr_format(u"%ld %lu %lX", wide, wide, wide), u"591751049 591751049 23456789"},
        {shr_format(u"%I64d %I64u", wide, uint64_t{0} - 1), u"4886718345 18446744073709551615"},
        {shr_format(u"%d %X %hX", int16_t{-1}, int16_t{-1}, 0x12345678), u"-1 FFFFFFFF 5678"},
        {shr_format(u"%ld", 0xFFFFFFFFu), u"-1"},
        {shr_format(u"%I64d", std::numeric_limits<int64_t>::min()), u"-9223372036854775808"},
        // Fields.
        {shr_format(u"%6ld|%-6lu|%+d|% d|%06d|%04.4d", 42, 42, 42, 42, -42, 7),
         u"    42|42    |+42| 42|-00042|0007"},
        {shr_format(u"%02.2hX%8.3x|%#x|%#x|%.0d|%#o", 0xA, 0xB, 0, 255, 0, 8), u"0A     00b|0|0xff||010"},
        {shr_format(u"%*d|%-*d|%.*s|%*d", 4, 1, 4, 1, 2, u"text", -3, 1), u"   1|1   |te|1  "},
        {shr_format(u"%.3s|%6s|%-6s|%c%c", u"text", u"日本", u"ab", u'x', 'y'), u"tex|    日本|ab    |xy"},
        {shr_format(u"%f %.2f %e %g %G", 1.5, -2.345, 12345.678, 1e20, 1e-10),
         u"1.500000 -2.35 1.234568e+04 1e+20 1E-10"},
        {shr_format(u"%08.3f|%6.1f|%08f", -1.5, 2.25, std::numeric_limits<double>::infinity()),
         u"-001.500|   2.2|     inf"},
        {shr_format(u"%.2f", 3), u"3.00"},
        // What doesn't fit does no harm.
        {shr_format(u"%s %d %s", 42), u"42 ? ?"},
        {shr_format(u"%d %s %.1s %x", u"text", 2.5, -7, static_cast<const char16_t*>(nullptr)),
         u"text 2.5 -7 (null)"},
        {shr_format(u"100%% of %q, %n, %5", 1), u"100% of %q, %n, %5"},
        {shr_format(u"%"), u"%"},
        {shr_format(u"[%c]", 0), u"[]"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text, expected);
}

// In a plain argument list nothing tells the types, so here the template alone decides what is
// fetched, unlike with shr_format().
std::u16string format_plainly(const char16_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::u16string text = shr_format_arguments(format, arguments);
    va_end(arguments);
    return text;
}

TEST(Format, TakesTheArgumentsOfAnExportedFunction) {
    EXPECT_EQ(format_plainly(u"%s %d %I64d %*.1f %ld %c %s %%", u"漢", -1, int64_t{1} << 40, 5, 2.25, 7L, 'x',
                             static_cast<const char16_t*>(nullptr)),
              u"漢 -1 1099511627776   2.2 7 x (null) %");
}

TEST(Format, FieldsHaveAnEnd) {
    const size_t longest = 1'000'000;
    EXPECT_EQ(shr_format(u"%.99999999999d", 1).size(), longest);
    EXPECT_EQ(shr_format(u"%99999999999s", u"").size(), longest);
    // This lowest number has no positive counterpart in 64 bits, so turning the width round must
    // not overflow before the limit applies.
    EXPECT_EQ(shr_format(u"%*d", std::numeric_limits<int64_t>::min(), 1).size(), longest);
    // The largest double has 309 digits before the point. Decimals end at 1100, which loses
    // nothing, as no double has more than 1074.
    EXPECT_EQ(shr_format(u"%.99999f", std::numeric_limits<double>::max()).size(), 309 + 1 + 1100u);
}

TEST(Format, ReadsNoFurtherThanThePrecision) {
    // There is no zero at the end, so looking for one after the second character would read
    // outside the array.
    const std::vector<char16_t> unterminated = {u'a', u'b'};
    EXPECT_EQ(shr_format(u"%.2s", unterminated.data()), u"ab");
}

class Log : public testing::Test {
protected:
    ShrLog* log = shr_log_create();
    const std::string path = testing::TempDir() + "log" + std::to_string(getpid());
    std::vector<std::u16string> lines;

    ~Log() override {
        shr_log_destroy(log);
        std::remove(path.c_str());
    }

    std::u16string wide_path() const { return {path.begin(), path.end()}; }
    std::string file_text() const {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }
    void keep_lines() {
        const auto keep = [](uint32_t, const char16_t* line, void* data) {
            static_cast<Log*>(data)->lines.emplace_back(line);
            // A line written from within a writer has to be dropped, or the writer would call
            // itself again and again. The tests that compare `lines` would show it.
            shr_log_printf(0, u"dropped");
        };
        shr_log_open_writer(log, keep, this);
    }
};

TEST_F(Log, FileLinesHaveCategoryAndIndentation) {
    EXPECT_FALSE(shr_log_wanted(log));
    ASSERT_TRUE(shr_log_open(log, wide_path().c_str()));
    EXPECT_TRUE(shr_log_wanted(log));
    shr_log_set_category(log, 3, true);
    shr_log_select(log);

    shr_log_enter(3, "obReallocDebug");
    // Category 4 is off, so this neither writes nor indents: the lines that follow are indented by
    // one level only.
    shr_log_enter(4, "unseen");
    shr_log_leave(4, "unseen");
    shr_log_printf(3, u"Reallocation:\n%IFree: %s\n", u"日本");
    shr_log_printf(0, u"no line end");
    shr_log_leave(3, "obReallocDebug");
    shr_log_outdent(); // one too many does nothing
    shr_log_printf(3, u"blank line\n\n");
    EXPECT_EQ(file_text(), "   3  Entering: obReallocDebug\n"
                           "   3    Reallocation:\n"
                           "   3    Free: 日本\n"
                           "   0    no line end\n"
                           "   3  Leaving:  obReallocDebug\n"
                           "   3  blank line\n"
                           "   3  \n");

    EXPECT_FALSE(shr_log_open(log, u"/no/such/folder/log"));
    EXPECT_TRUE(shr_log_wanted(log)) << "what can't be opened replaces nothing";
    // Opening the same file once more empties it.
    ASSERT_TRUE(shr_log_open(log, wide_path().c_str()));
    EXPECT_EQ(file_text(), "");
    // This name can be opened but counts as no output, so nobody needs to prepare lines for it.
    ASSERT_TRUE(shr_log_open(log, u"NUL"));
    EXPECT_FALSE(shr_log_wanted(log));
}

TEST_F(Log, AFaultIsToldWithItsReason) {
    keep_lines();
    shr_log_select(log);
    const auto report = [](void (*body)()) {
        const std::optional<OsFault> fault = os_run_guarded(body);
        ASSERT_TRUE(fault);
        shr_report_exception(*fault, u"weigh");
    };
    report([] { throw std::runtime_error("größer als 60 kg"); });
    // What is thrown has no text, so the line must not end in a colon with no reason after it.
    report([] { throw 1; });
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_NE(lines[0].find(u"C++ exception in weigh: größer als 60 kg"), lines[0].npos);
    EXPECT_EQ(lines[1].find(u"weigh:"), lines[1].npos);
}

TEST_F(Log, CategoriesAndTheSwitchDecide) {
    keep_lines();
    shr_log_select(log);
    // 1023, the highest category that can be switched. The number after it and SHR_LOG_ALL are no
    // categories for a line, so lines under them are dropped.
    const uint32_t last = SHR_LOG_CATEGORIES - 1;
    const auto write = [&] {
        lines.clear();
        for (const uint32_t category : {0u, 1u, last, last + 1, SHR_LOG_ALL})
            shr_log_printf(category, u"%lu", category);
        return lines;
    };
    using Lines = std::vector<std::u16string>;
    EXPECT_EQ(write(), Lines{u"0"});
    shr_log_set_category(log, SHR_LOG_ALL, true);
    shr_log_set_category(log, 0, false);
    shr_log_set_category(log, last + 1, true);
    EXPECT_EQ(write(), (Lines{u"1", u"1023"}));
    EXPECT_TRUE(shr_log_category_on(log, 1));
    EXPECT_FALSE(shr_log_category_on(log, 0));
    EXPECT_FALSE(shr_log_category_on(nullptr, 1));
    // This switch leaves the categories as they are: after it is on again, the same two lines come
    // out.
    shr_log_enable(log, false);
    EXPECT_FALSE(shr_log_wanted(log));
    EXPECT_EQ(write(), Lines{});
    shr_log_enable(log, true);
    EXPECT_EQ(write().size(), 2u);
}

TEST_F(Log, WithoutALogLinesGoNowhereUnlessTheProcessLogs) {
    testing::internal::CaptureStderr();
    shr_log_select(nullptr);
    shr_log_printf(0, u"nowhere");
    shr_log_switch = 1;
    EXPECT_TRUE(shr_log_wanted(nullptr));
    shr_log_printf(500, u"to standard error");
    // The switch of the process is still on, but a selected log goes first: its line doesn't
    // appear on standard error.
    keep_lines();
    shr_log_select(log);
    shr_log_printf(0, u"to the log");
    shr_log_switch = 0;
    // The report must be called on the line right below the one with __LINE__; anything put
    // between them breaks the comparison. It goes to standard error as well as to the log,
    // although the switch is off by then.
    const std::string report =
        "Internal error: Bad state (log.cpp, line " + std::to_string(__LINE__ + 1) + ")";
    shr_report_internal_error(u"Bad state");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), " 500  to standard error\n" + report + "\n");
    EXPECT_EQ(lines, (std::vector<std::u16string>{u"to the log", {report.begin(), report.end()}}));
}

} // namespace
