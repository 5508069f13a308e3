/*
 * Compiles each case of a table, runs it and compares what comes out with the outcomes that the
 * table expects. TableRun::check leads the way: it compiles the table's sources once into a shared
 * library, then the case into a library of its own, and crosses the compiler's messages off the
 * expected outcomes. A case that compiles goes on to run_case, which calls its function in a new
 * session, compares the outcome as text and repeats the call to look for leaks. Unmet expectations
 * become failures of the current googletest test, placed at lines of the table.
 */
#include "run.h"

#include "classes/instances/obrtclass.h"
#include "classes/instances/obspares.h"
#include "com/hosted_object.h"
#include "com/test_server.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obversions.h"
#include "h/rtdb.h"
#include "host/run/obprocess.h"
#include "numbers/classes.h"
#include "rowboard/fnrblibrary.h"
#include "show.h"
#include "support/default_transaction.h"
#include "support/running_session.h"
#include "support/test_database.h"
#include "support/working_folder.h"
#include "user.h"

#include <algorithm>

namespace {

// --- Compiling ---------------------------------------------------------------------------------------------

constexpr char16_t FUNCTION[] = u"f_case";
constexpr char BODY_ENTRY[] = "f_case.fun";
// The function returns any, so that a body can return a value of whatever type the case is about.
constexpr std::string_view BEFORE_BODY = "global type f_case from function_object\n"
                                         "end type\n"
                                         "forward prototypes\n"
                                         "global function any f_case ()\n"
                                         "end prototypes\n"
                                         "global function any f_case ();\n";
constexpr uint32_t LINES_BEFORE_BODY = std::ranges::count(BEFORE_BODY, '\n');

using Libraries = std::vector<const char16_t*>;

struct Message {
    std::string place; // as outcomes write it
    std::string text;
    uint32_t table_line;
};

// The case's own sources are searched before the table's, so a case can replace the table's
// application. An entry "shop.apl" gives "shop".
std::u16string application_of(const Table& table, const Case& test) {
    for (const std::vector<Source>* sources : {&test.sources, &table.sources}) {
        for (const Source& source : *sources) {
            if (source.entry.ends_with(".apl"))
                return shr_from_utf8(source.entry.substr(0, source.entry.rfind('.')));
        }
    }
    return RunningSession::DEFAULT_APPLICATION;
}

// Into the first library. A source without an entry is a case's body.
std::vector<Message> compile(const Libraries& libraries, const std::vector<Source>& all,
                             const std::u16string& application) {
    const RunningSession session(libraries);
    std::vector<Source> sources;
    for (const Source& source : all) {
        const auto store = source.entry.ends_with(".srd")   ? FN_RowboardStore
                           : source.entry.ends_with(".srp") ? FN_PipelineStore
                                                            : nullptr;
        // Sources with a store function are stored at once, ahead of all compiling, and the first
        // mistake ends the whole attempt. The others are gathered for one common compilation, in
        // which they can refer to each other.
        if (!store) {
            sources.push_back(source);
            continue;
        }
        const std::u16string name = shr_from_utf8(source.entry.substr(0, source.entry.rfind('.')));
        const std::u16string mistake =
            store(session.ctx, libraries.front(), name, shr_from_utf8(source.text));
        if (!mistake.empty())
            return {{source.entry + " 0:0", shr_to_utf8(mistake), source.line}};
    }
    // Kept in the same order as sources, because an index found here is used there to place an
    // error.
    std::vector<OB_ENTRY_SOURCE> entries;
    for (const Source& source : sources) {
        const bool is_body = source.entry.empty();
        entries.push_back({shr_from_utf8(is_body ? BODY_ENTRY : source.entry),
                           shr_from_utf8(is_body ? std::string(BEFORE_BODY) + source.text + "end function\n"
                                                 : source.text)});
    }
    // Scripts see the application's global variables.
    const bool is_own = std::ranges::count(entries, application + u".apl", &OB_ENTRY_SOURCE::entry);
    const bool is_default = application == RunningSession::DEFAULT_APPLICATION;
    // The application is looked for where it was put: in the first library if it is compiled right
    // now, and in the last one, the table's shared library, if it came with the table's sources.
    // When the shared sources themselves are compiled, both are the same library.
    ob_set_default_appl(session.ctx,
                        is_own       ? libraries.front()
                        : is_default ? u"kxvm126.dll"
                                     : libraries.back(),
                        application.c_str());
    const bool compiled = ob_compile_sources(session.ctx, libraries.front(), entries);

    std::vector<Message> messages;
    for (const OB_COMPILE_ERROR& error : ob_cm_errors(session.ctx)) {
        if (error.warning)
            continue;
        // An error in an entry that isn't among these is put down to the first source, which for a
        // case is its body.
        const auto entry = std::ranges::find(entries, error.entry, &OB_ENTRY_SOURCE::entry);
        const Source& source = sources[entry == entries.end() ? 0 : entry - entries.begin()];
        const uint32_t line = error.line - std::min(error.line, source.entry.empty() ? LINES_BEFORE_BODY : 0);
        const std::string name = source.entry.empty() ? "" : source.entry + ' ';
        messages.push_back({name + std::to_string(line) + ':' + std::to_string(error.column),
                            shr_to_utf8(error.text), source.line + line - 1});
    }
    // Callers take an empty list for success, so a failure without errors needs a message too.
    if (!compiled && messages.empty())
        messages.push_back({"0:0", "the compiler failed without a message", sources.front().line});
    return messages;
}

// Crosses off the outcome that foresees the message.
bool cross_off(std::vector<std::string>& expected, const Message& message) {
    // The blank at the end keeps "compile 2:5" from matching a message at 2:51. An outcome that is
    // just "compile 2:5" foresees any text there, while "compile 2:5 unknown" asks for "unknown"
    // somewhere in the text.
    const std::string head = "compile " + message.place + ' ';
    const auto found = std::ranges::find_if(expected, [&](const std::string& outcome) {
        return outcome + ' ' == head ||
               (outcome.starts_with(head) && message.text.find(outcome.substr(head.size())) != head.npos);
    });
    if (found == expected.end())
        return false;
    // Each outcome serves for one message, so two messages at the same place need two outcomes.
    expected.erase(found);
    return true;
}

void report(const Table& table, const Message& message) {
    ADD_FAILURE_AT(table.file.c_str(), static_cast<int>(message.table_line))
        << "compile " << message.place << ' ' << message.text;
}

// --- Running -----------------------------------------------------------------------------------------------

struct Outcome {
    std::string text;
    std::string qualified; // another way to expect it
    std::string detail;

    // A table may write "5" or, to pin down the type as well, "5 as " with the type's name. The
    // comparison is exact, letter for letter.
    bool is(const std::string& expected) const { return expected == text || expected == qualified; }
};

// A session with the case's application started in it. The loop is chosen before
// start_application, so that the application's own scripts run under the same settings as the
// case.
class Run : public RunningSession {
public:
    Run(const Libraries& libraries, const std::u16string& application, bool slow)
        : RunningSession(libraries) {
        if (slow) { // a log of lines is written by the slow loop alone
            constexpr uint32_t LINES = 31;
            // The writer drops what it is given: the log is open only so that its category can be
            // turned on.
            shr_log_open_writer(
                log, [](uint32_t, const char16_t*, void*) {}, nullptr);
            shr_log_set_category(log, LINES, true);
        } else { // as while an executable runs, or structures would take the slow roads
            ctx->clear_new_data = OB_ONE_FILE;
        }
        start_application(application.c_str());
        FN_ProcessRegisterMain(ctx);
    }
    // Runs before the destructor of RunningSession, so the other sessions end while this one still
    // exists.
    ~Run() { ob_end_other_sessions(ctx); }

    // Can be called again and again on one Run. With a database, each call drops the connections
    // of the call before and sets the login anew, so that repeats start alike.
    Outcome call_case(const std::string& database) {
        if (!database.empty()) {
            rtdb_disconnect_all(ctx);
            set_default_login(ctx, empty_database(database));
        }
        const uint32_t group = ob_group_reference(ctx, nullptr, FUNCTION, classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, FUNCTION);
        OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key));
        if (!type || ctx->pending_exception)
            return failure();
        // A call can go wrong in three ways: by a negative status, by an exception left pending or
        // by a stop of the session. Each has to be asked for, since failure() tells them apart.
        const int32_t status = type->invokeDynamic(ctx, nullptr, 0, FUNCTION, 0, nullptr, nullptr);
        if (status < 0 || ctx->pending_exception || ctx->stop)
            return failure();

        // A reference into the return value, so both texts are made before rtReturnValFree.
        const OBDATA& result = rtReturnValGet(ctx)->node;
        const std::string text = show_value(ctx, result, result.slot.group);
        const Outcome outcome = {text, text + " as " + show_type(ctx, result, result.slot.group), ""};
        rtReturnValFree(ctx);
        // Requests that the case has left waiting are part of it: an exception in one of them
        // replaces the outcome of a call that went well.
        while (!ctx->pending_exception && execute_request(ctx)) {
        }
        return ctx->pending_exception ? failure() : outcome;
    }

    // Other sessions let go of this one's objects in their own time, so they are ended first.
    uint32_t blocks_in_use() {
        // The count comes last, after waiting requests have run, garbage is collected and spares
        // are freed. Memory that merely waits for one of these steps would look like a leak.
        ob_end_other_sessions(ctx);
        FN_ProcessRegisterMain(ctx);
        while (execute_request(ctx)) {
        }
        rt_hit_level_0(ctx);
        ob_run_garbage_collection(ctx, 1);
        ob_free_spares(ctx);
        return shr_get_memory_stats(heap).blocks;
    }

private:
    Outcome failure() {
        if (!ctx->pending_exception)
            return {ctx->stop ? "halted" : "(failed without an error)", "", ""};
        // The class and the text are read first, because rt_take_error takes the error out of the
        // context.
        const std::string thrown = "throws " + show_class(ctx->pending_exception);
        const std::string detail = shr_to_utf8(rt_pending_error_text(ctx));
        const uint32_t error = rt_take_error(ctx);
        // A runtime error can be expected by its number, as "error 2", or by the class thrown. For
        // other exceptions both texts are the same.
        return {error == RT_NO_RUNTIME_ERROR ? thrown : "error " + std::to_string(error), thrown, detail};
    }
};

// Empty when all is as expected.
std::string run_case(const Table& table, const Case& test, const Libraries& libraries, bool slow,
                     const std::string& database) {
    const bool is_of_ole = std::filesystem::absolute(table.file).parent_path().filename() == "ole";
    // Declared before run and so destroyed after it: the folder outlasts the session that works in
    // it. In the same way user is let go before the session ends.
    const WorkingFolder folder;
    if (is_of_ole) {
        register_test_server();
        register_hosted_class();
    }
    Run run(libraries, application_of(table, test), slow);
    const std::shared_ptr<void> user = needs_user(table) ? provide_user(run.ctx) : nullptr;
    const Outcome outcome = run.call_case(database);
    // A run has one outcome, so a case with several expected ones can't pass here. The list isn't
    // empty, since the table's reader demands an outcome for each case.
    if (test.expected.size() != 1 || !outcome.is(test.expected.front()))
        return "expected " + test.expected.front() + "\n  but got  " + outcome.text + "  (" +
               outcome.qualified + ") " + outcome.detail;
    // After a halt the case isn't called again, so its blocks aren't compared.
    if (run.ctx->stop)
        return "";
    // A slow case can differ by a block from one run to the next, but only a leak grows with each.
    constexpr int MOST_REPEATS = 3;
    // The first count follows a call already made, so what is set up once on first use isn't held
    // against the case. Counts of 100, 101, 101 pass at the second repeat, while 100, 101, 102,
    // 103 fail with the last growth, 1 block.
    uint32_t before = 0;
    uint32_t after = run.blocks_in_use();
    for (int repeat = 0; repeat < MOST_REPEATS; ++repeat) {
        run.call_case(database);
        before = std::exchange(after, run.blocks_in_use());
        if (after <= before)
            return "";
    }
    return "each run leaves " + std::to_string(after - before) + " blocks behind";
}

} // namespace

void TableRun::check(const Case& test) {
    const auto fail = [&](const std::string& difference) {
        ADD_FAILURE_AT(table_.file.c_str(), static_cast<int>(test.line)) << test.name << "\n  " << difference;
    };
    // Empty until the first case that runs, which compiles the shared sources for all and reports
    // their messages. Later cases only look at the result, so the messages appear once.
    if (!shared_compiled_) {
        std::vector<Source> shared = needs_user(table_) ? user_sources() : std::vector<Source>();
        for (const Source& source : table_.sources) {
            // The configuration isn't compiled. It starts the server, whose functions take its
            // place among the shared sources, and the server stays up with this TableRun for the
            // cases to come.
            if (source.entry == "zepd.conf")
                std::ranges::copy(server_.emplace(source, shr_to_utf8(shared_.path())).functions(),
                                  std::back_inserter(shared));
            else
                shared.push_back(source);
        }
        // The empty case has no sources, so only the table's own can name the application. A table
        // without sources counts as compiled.
        const std::vector<Message> messages =
            shared.empty() ? std::vector<Message>()
                           : compile({shared_.path()}, shared, application_of(table_, {}));
        for (const Message& message : messages)
            report(table_, message);
        shared_compiled_ = messages.empty();
    }
    // GTEST_SKIP returns from check, so nothing below runs.
    if (!*shared_compiled_)
        GTEST_SKIP() << "the table's sources don't compile";

    // New for each case, so that one case's f_case and sources don't meet another's. It stands
    // first because compile writes into the first library.
    const LibraryFile own;
    const Libraries libraries = {own.path(), shared_.path()};
    std::vector<Source> sources = test.sources;
    // The body goes first, where compile looks for the source of an error it can't place.
    sources.insert(sources.begin(), test.body);
    const std::vector<Message> messages = compile(libraries, sources, application_of(table_, test));
    std::vector<std::string> unmet = test.expected;
    for (const Message& message : messages) {
        if (!cross_off(unmet, message))
            report(table_, message);
    }
    // The first outcome decides what kind of case this is. One that expects messages isn't run,
    // even if the compiler reported nothing.
    if (test.expected.front().starts_with("compile ")) {
        for (const std::string& outcome : unmet)
            fail("the compiler didn't report: " + outcome);
        return;
    }
    // The messages were unforeseen and are reported already, so there is nothing fit to run.
    if (!messages.empty())
        return;
    const auto passes = [&](bool slow, const std::string& database) {
        const std::string difference = run_case(table_, test, libraries, slow, database);
        if (!difference.empty())
            fail(difference + (slow ? "\n  in the slow loop alone" : "") +
                 (database.empty() ? "" : "\n  on " + database));
        return difference.empty();
    };
    // Without databases there is one round with an empty name, for which call_case leaves the
    // login alone.
    const std::vector<std::string> databases =
        table_.databases.empty() ? std::vector<std::string>(1) : table_.databases;
    // Stops at the first database that fails. The slow loop has its turn only after all of them
    // pass, which is what makes "in the slow loop alone" true, and it uses just the first
    // database.
    if (std::ranges::all_of(databases, [&](const std::string& each) { return passes(false, each); }))
        passes(true, databases.front());
}
