// What no compiled script shows: the bodies of functions that have opcodes, results that come with an error,
// other code pages, what needs the process's help, and the functions that C code calls.
#include "builtins/system/fnfile.h"
#include "builtins/values/fnformat.h"
#include "classes/calls/obframe.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnunits.h"
#include "shr/text/shr_text.h"
#include "support/running_session.h"
#include "support/working_folder.h"

#include <fcntl.h>

namespace {

class Direct : public testing::Test, protected RunningSession {
protected:
    template <class T>
    OBDATA cell(const T& value) {
        // Strings and values of eight bytes or more are lent by pointer and marked read-only, so
        // the function must not free or change them. The original has to outlive the node. Smaller
        // integers are stored in the node itself.
        constexpr uint16_t LENT = OB_NEW_POINTER | OB_REF_READONLY;
        if constexpr (std::is_array_v<T>) {
            return ob_node(value, LENT, OB_STRING);
        } else if constexpr (sizeof(T) >= 8) {
            return ob_node(&value, LENT, FN_NUMBER_TYPE<T>);
        } else {
            // The unsigned type keeps the sign bit from spreading into the wider parameter: an
            // int16_t of -1 is passed as 65535.
            return ob_node(std::make_unsigned_t<T>(value), sizeof(T) == 4 ? OB_NEW_LONG : OB_NEW_WORD,
                           FN_NUMBER_TYPE<T>);
        }
    }

    std::string shown(const OBDATA& value, uint32_t capacity = 64) {
        // The filling of '#' makes it visible if the formatter reports success but leaves the
        // buffer unwritten.
        std::vector<char16_t> text(capacity, u'#');
        return FN_FormatData(ctx, &value, text.data(), capacity) ? shr_to_utf8(text.data()) : "no text";
    }

    // The result, and behind it the error.
    std::string call(KX_BUILTIN_FUNCTION function, const auto&... values) {
        OBDATA cells[] = {cell(values)...};
        // This opens a place for the return value without a current instance. It must be undone
        // below, after the arguments' scope has ended.
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        {
            const ArgumentScope scope(ctx, {cells, sizeof(OBDATA), sizeof...(values)});
            EXPECT_EQ(function(ctx, sizeof...(values)), 1u);
        }
        ob_unset_curr_rtinst_and_return(ctx);
        // The result is turned into text before it is freed. The error is taken last, which also
        // clears it for the next call.
        const std::string result = shown(rtReturnValGet(ctx)->node);
        rtReturnValFree(ctx);
        const uint32_t error = rt_take_error(ctx);
        return error ? result + " " + std::to_string(error) : result;
    }
};

TEST_F(Direct, Mathematics) {
    // Int keeps the low 16 bits: 70000 - 65536 = 4464, and INT64_MAX, whose low bits are all ones,
    // gives -1. Abs of INT32_MIN needs a wider result than its argument. Max must not compare -1
    // with 5u as unsigned, or -1 would win. Mod of INT32_MIN and -1 would overflow in a plain C++
    // division, and INT64_MAX mod 10 is 7 only if the value isn't rounded through a double. 170!
    // still fits a double, 171! doesn't.
    const std::pair<std::string, const char*> cases[] = {
        {call(fnAbs, INT32_MIN), "2147483648"},
        {call(fnAbs, int64_t{-5000000000}), "5000000000"},
        {call(fnAbs, u"7"), "0"},
        {call(fnCeiling, -1.5), "-1"},
        {call(fnInt, -3.2), "-4"},
        {call(fnInt, 70000), "4464"},
        {call(fnInt, INT64_MAX), "-1"},
        {call(fnIntHigh, 0x12345678), "4660"},
        {call(fnIntLow, 0x12345678), "22136"},
        {call(fnSin, 0), "0"},
        {call(fnCos, 0), "1"},
        {call(fnTan, 0.25), "0.255341921221036"},
        {call(fnPi, 2), "6.28318530717959"},
        {call(fnArcCos, 1.5), "0 20607"},
        {call(fnLog, 0), "0 20505"},
        {call(fnLogTen, 0), "0"},
        {call(fnSqrt, -4), "-4 20505"},
        {call(fnExp, 1), "2.71828182845905"},
        {call(fnFact, 170), "7.257415615308E+306"},
        {call(fnFact, 171), "null"},
        {call(fnFact, -3), "1"},
        {call(fnMax, int16_t{3}, 2.5), "3"},
        {call(fnMax, -1, 5u), "5"},
        {call(fnMin, int64_t{-5000000000}, 1), "-5000000000"},
        {call(fnMod, -7, 3), "-1"},
        {call(fnMod, 5.5, 2), "1.5"},
        {call(fnMod, INT32_MIN, -1), "0"},
        {call(fnMod, INT64_MAX, 10), "7"},
        {call(fnMod, 5, 0), "null 20501"},
        {call(fnMod, shr_dec_from_longlong(5), 0), "null 20501"},
        {call(fnRand, 1.9), "1"},
        {call(fnRand, -5), "0"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(row.first, row.second) << "row " << &row - cases;
}

TEST_F(Direct, Text) {
    // Only the plain Latin letters change case. The accented and the full-width ones stay as they
    // are, in both directions.
    EXPECT_EQ(call(fnUpper, u"aéｚz"), "AéｚZ");
    EXPECT_EQ(call(fnLower, u"AÉＺZ"), "aÉＺz");
    EXPECT_EQ(call(fnAsc, u""), "0");
    EXPECT_EQ(call(fnLen, u"日本語"), "3");
    // The result is an empty string, so only the blank that call() puts before the error is left
    // of it.
    EXPECT_EQ(call(fnSpace, INT32_MAX), " 20608");
}

TEST_F(Direct, Questions) {
    EXPECT_EQ(call(fnIsNull, 0), "false");
    // Two answers are joined into one string, so that a pair of a valid and an invalid text takes
    // a single comparison.
    EXPECT_EQ(call(fnIsNumber, u"-1.5") + call(fnIsNumber, u"1x"), "truefalse");
    EXPECT_EQ(call(fnIsDate, u"2004-02-29") + call(fnIsDate, u"2005-02-29"), "truefalse");
    EXPECT_EQ(call(fnIsDate, u"31-Jan-2024") + call(fnIsTime, u"1 PM"), "truetrue")
        << "as Date and Time read";
    EXPECT_EQ(call(fnIsTime, u"23:59") + call(fnIsTime, u"24:00"), "truefalse");
}

TEST_F(Direct, LeftReadsOnlyWhatItGives) {
    // The array has no final zero. A search for the end of the string would run past it, so Left
    // may look at no more than the two characters asked for.
    const char16_t without_end[] = {u'a', u'b', u'c', u'd'};
    EXPECT_EQ(call(fnLeft, without_end, 2), "ab");
}

TEST_F(Direct, BytesOfUtf8) {
    // The code page is set without a context, so it would stay in force for later tests. The
    // checks between are EXPECT, which lets a failing one still reach the line that restores it.
    const uint32_t before = shr_code_page();
    EXPECT_TRUE(shr_set_code_page(SHR_UTF8));
    EXPECT_EQ(call(fnLenA, u"日本語"), "9");
    // Each of these characters takes three bytes, and half a character isn't given. Eight bytes
    // from the left hold two whole ones, five from the right hold one. Byte 6 is the last of the
    // second character's bytes 4 to 6, and Mid gives that character whole.
    EXPECT_EQ(call(fnLeftA, u"日本語", 8), "日本");
    EXPECT_EQ(call(fnRightA, u"日本語", 5), "語");
    EXPECT_EQ(call(fnMidA, u"日本語", 6, 4), "本");
    EXPECT_TRUE(shr_set_code_page(before));
}

TEST_F(Direct, FormatData) {
    EXPECT_EQ(shown(ob_node(u'A', OB_NEW_WORD, OB_CHAR)), "A");
    // The capacity includes the final zero: 4 leaves room for three characters, and 1 for none,
    // which is still a success. A blob has no text form, so it fails instead.
    EXPECT_EQ(shown(cell(u"abcdef"), 4), "abc");
    EXPECT_EQ(shown(cell(INT64_MIN), 1), "");
    const OB_BLOB blob = {};
    EXPECT_EQ(shown(ob_node(&blob, OB_NEW_POINTER, OB_BINARY)), "no text");
}

TEST(Units, UnknownDirections) {
    // A direction that isn't known gives 0, not the 10 that was passed in.
    EXPECT_EQ(FN_ConvertUnits(10, FN_CONVERSION{0}), 0);
    EXPECT_EQ(FN_ConvertUnits(10, FN_CONVERSION{5}), 0);
}

TEST_F(Direct, ProtectedSessionsReachNothingOutside) {
    ctx->service_flags = 1;
    const std::pair<KX_BUILTIN_FUNCTION, std::u16string> cases[] = {
        {fnFileOpen, u"FileOpen"},         {fnFileReadEx, u"FileRead"},
        {fnFileLength64, u"FileLength"},   {fnRemoveDirectory, u"RemoveDirectory"},
        {fnProfileInt, u"ProfileInt"},     {fnRegistrySet2, u"RegistrySet"},
        {fnRegistryKeys, u"RegistryKeys"},
    };
    for (const auto& [function, name] : cases) {
        // No arguments are prepared, so the refusal has to come before the function looks at any.
        // The message names the function as scripts do: fnFileReadEx reports FileRead.
        function(ctx, 0);
        // The text has to be read first, because taking the error clears it.
        EXPECT_TRUE(rt_pending_error_text(ctx).starts_with(u"関数 " + name + u' ')) << shr_to_utf8(name);
        EXPECT_EQ(rt_take_error(ctx), 20569u);
    }
}

TEST_F(Direct, XmlArgumentsThatNoOverloadHas) {
    EXPECT_EQ(call(fnXMLParseString, u"<a/>", 1), "-2");
    // Here both the parser's error and the message box write to the standard error stream. One
    // capture over the two calls checks their order as well.
    testing::internal::CaptureStderr();
    EXPECT_EQ(call(fnXMLParseString, u"<a>"), "-1");
    EXPECT_EQ(call(fnMessageBox, u"題", 2.5), "1");
    const std::string boxes = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(boxes.starts_with("XML パーサー エラー\n") && boxes.ends_with("桁\n題\n2.5\n")) << boxes;
}

// In a terminal, a pipe and a file, behind what is there already.
TEST_F(Direct, StandardOutput) {
    const WorkingFolder folder;
    // O_NOCTTY keeps the terminal from becoming the controlling one of the test process.
    const int terminal = posix_openpt(O_RDWR | O_NOCTTY);
    int ends[2];
    ASSERT_TRUE(terminal >= 0 && unlockpt(terminal) == 0 && pipe(ends) == 0);
    const int file = open("out", O_WRONLY | O_CREAT, 0600);
    // Each row has the end to write to, the end to read from and the expected bytes. The terminal
    // itself puts a carriage return before the line feed; the pipe and the file get the line feed
    // alone.
    const std::tuple<int, int, std::string> cases[] = {
        {open(ptsname(terminal), O_WRONLY | O_NOCTTY), terminal, "<日本\r\n>"},
        {ends[1], ends[0], "<日本\n>"},
        {file, open("out", O_RDONLY), "<日本\n>"},
    };
    for (const auto& [writer, reader, expected] : cases) {
        // Text still buffered in stdout would otherwise be flushed into the replaced descriptor
        // and appear among the expected bytes.
        fflush(stdout);
        const int own = dup(STDOUT_FILENO);
        dup2(writer, STDOUT_FILENO);
        // This byte is there before the file is opened. Although the mode is to replace, opening
        // must neither remove nor overwrite it.
        EXPECT_EQ(::write(writer, "<", 1), 1);
        const std::string number = call(fnFileOpen, u"/dev/stdout", 0, 1, 0, 1); // lines, alone, replacing
        const std::string count = call(fnFileWrite, 1, u"日本");
        const int32_t handle = FN_FileGetHandle(ctx, 1);
        FN_FileCloseAll(ctx);
        // Writing through the standard descriptor shows that closing the script's file left it
        // open.
        EXPECT_EQ(::write(STDOUT_FILENO, ">", 1), 1);
        // The real output comes back before the assertions, so that their messages don't end up in
        // the pipe or file.
        dup2(own, STDOUT_FILENO);
        ASSERT_EQ(number + count, "16");
        // The script's file had a descriptor of its own, above the three standard ones. After the
        // close, fcntl fails on it and the file number is unknown.
        EXPECT_TRUE(handle > STDERR_FILENO && fcntl(handle, F_GETFD) < 0 && FN_FileGetHandle(ctx, 1) == -1);

        std::string shown;
        // The loop ends at '>' and doesn't wait for the end of input. The writer is still open in
        // this process, so a pipe would block at that point.
        for (char c = 0; c != '>' && ::read(reader, &c, 1) == 1;)
            shown += c;
        EXPECT_EQ(shown, expected);
        for (const int descriptor : {own, writer, reader})
            close(descriptor);
    }
}

} // namespace
