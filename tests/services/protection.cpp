/*
 * Runs small scripts under a service mark and checks how the text they return begins. The scripts
 * are compiled together, so a case's place in the table is also the index that calls its script.
 */
#include "engine/calls/fncall.h"
#include "support/script_caller.h"

namespace {

using ProtectedSession = ScriptCaller;

TEST_F(ProtectedSession, RefusesByTheFunctionsName) {
    constexpr uint32_t ANY_MARK = 0x01, NO_PRINTING = 0x40;
    // A message may name a function otherwise than the script does: PrintSetupPrinter is expected
    // as SetupPrint.
    const std::tuple<std::string, uint32_t, std::string> cases[] = {
        {"return PrintX(0)", ANY_MARK, "-1"},
        {"return PrintX(0)", NO_PRINTING, "関数 PrintX を"},
        {"return PrintSetupPrinter()", NO_PRINTING, "関数 SetupPrint を"},
        {"return OpenChannel('a', 'b')", ANY_MARK, "-1"},
        {"return RespondRemote(true)", ANY_MARK, "-1"},
        {"return ExecRemote('a', 1)", ANY_MARK, "関数 ExecRemote を"},
        {"return StartServerDDE('a', 'b')", ANY_MARK, "関数 StartServerDDE を"},
        {"return Sign(Len(GetLibraryList()))", ANY_MARK, "1"},
        {"return AddToLibraryList('a')", ANY_MARK, "関数 AddToLibraryList  を"},
        {"mailsession m\nm = create mailsession\nreturn m.MailGetMessages()", ANY_MARK,
         "関数 mailGetMessage を"},
    };
    std::vector<std::string> scripts;
    for (const auto& each : cases)
        scripts.push_back(std::get<0>(each));
    compile_scripts(scripts);
    for (size_t index = 0; const auto& [script, marks, beginning] : cases) {
        ctx->service_flags = marks;
        // Comparing a prefix leaves the rest of a message free to change.
        EXPECT_EQ(call(index++).substr(0, beginning.size()), beginning) << script;
    }
}

} // namespace
