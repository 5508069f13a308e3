// Executables, delivered libraries, reports and generated classes, from real sources.
#include "api/kxtools.h"
#include "classes/types/obfield.h"
#include "engine/errors/rterror.h"
#include "groups/building/obdeliver.h"
#include "groups/building/obexecutable.h"
#include "groups/building/obinterface.h"
#include "groups/loading/obprepare.h"
#include "groups/reports/obreport.h"
#include "kx_counted.h"
#include "kxi.h"
#include "numbers/classes.h"
#include "support/source_library.h"

#include <fstream>

namespace fs = std::filesystem;

namespace {

using Names = std::vector<std::u16string>;
using Sources = std::vector<std::pair<std::u16string, std::string>>;

// With the defaults, "n_z" gives "global type n_z from nonvisualobject", an empty line and "end
// type". Variables go inside the type block, so they become its fields.
std::string user_object(const std::string& name, const std::string& variables = "",
                        const std::string& ancestor = "nonvisualobject") {
    return "global type " + name + " from " + ancestor + "\n" + variables + "\nend type\n";
}

// The ids of a build follow the references: z, f, m. Its entries stand in another order.
const Sources APPLICATION = {
    {u"app.apl",
     "global type app from application\nend type\n"
     "public function long main ();\nn_z z\nz = create n_z\nreturn z.get() + f_two()\nend function\n"},
    {u"n_z.udo", user_object("n_z") + "public function long get ();\nreturn f_two() * 10\nend function\n"},
    {u"f_two.fun", "global type f_two from function_object\nend type\n"
                   "global function long f_two ();\nn_m m\nm = create n_m\nreturn m.two\nend function\n"},
    {u"n_m.udo", user_object("n_m", "long two = 2")},
    {u"n_unused.udo", user_object("n_unused")},
};

// Two files are named here, main.ico twice and logo.bmp once, along with the pointer "Arrow!". The
// launcher test expects one entry per file and no message about the pointer.
const std::string WINDOW = R"(global type w_main from window
string icon = "main.ico"
string pointer = "Arrow!"
end type
on w_main.create
p_1 = create p_1
control = {p_1}
end on
type p_1 from picture within w_main
string picturename = "logo.bmp"
string dragicon = "main.ico"
end type
)";

// Gives the entry names in the order in which the library enumerates them. A library that can't be
// opened gives an empty list, so a missing output shows up as a failed comparison.
Names entries_of(const std::u16string& path) {
    Names names;
    ShrLibrary* library = shr_lib_open(path.c_str(), ShrLibMode::Read);
    // Captures nothing; the list to fill comes in through the data pointer that is handed to the
    // enumeration below.
    const auto add = [](const ShrLibEntry& entry, void* data) {
        static_cast<Names*>(data)->push_back(entry.name);
        return true;
    };
    if (library) {
        EXPECT_EQ(shr_lib_enumerate(library, u".*", add, &names), 0);
    }
    shr_lib_close(library);
    return names;
}

// A development session with two libraries on its list.
class Builders : public testing::Test, protected Session {
protected:
    // The order of these members matters: folder is taken from the path of first, and file() needs
    // folder to make output and launcher.
    LibraryFile first, second;
    const fs::path folder = fs::path(first.path()).parent_path();
    // Output is just a path, since no content is given and so no file is made. The launcher is
    // really written, because a build needs something to start from.
    const std::u16string output = file("out"), launcher = file("launcher", "program");
    // Borrows the characters of output and launcher, so those two strings must not be changed or
    // moved while the record is in use.
    OB_BUILD_RECORD record = {.output_file = output.c_str(), .launcher = launcher.c_str()};

    // The library list comes first, then the typedef group, which has to get id 1, and then app as
    // default application. App needs no entry yet: the tests compile it later, or leave it out.
    Builders() {
        const char16_t* libraries[] = {first.path(), second.path()};
        ob_set_liblist(rt_init(ctx), libraries, 2, false);
        EXPECT_EQ(ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0), 1u);
        ob_set_default_appl(ctx, first.path(), u"app");
    }

    // Empty content means "just the path". Otherwise the file is written anew, and the temporary
    // stream closes it at the end of its statement, so the content is on disk when the path is
    // returned.
    std::u16string file(const std::string& name, const std::string& content = "") const {
        if (!content.empty())
            std::ofstream(folder / name) << content;
        return (folder / name).u16string();
    }

    // Hands the texts over in a single call, so sources that refer to one another, like those of
    // APPLICATION, can stand in any order. What they need from another library must be compiled
    // before.
    void compile(const LibraryFile& library, const Sources& texts) {
        std::vector<OB_ENTRY_SOURCE> sources;
        for (const auto& [entry, text] : texts)
            sources.push_back({entry, crlf(text)});
        EXPECT_TRUE(ob_compile_sources(ctx, library.path(), sources)) << shr_to_utf8(ob_cm_error_report(ctx));
    }

    // Copies the texts before the list that holds them is freed. Taking them empties the list, so
    // the next call reports just what came after this one.
    Names take_messages() {
        Names messages;
        for (auto* node = ctx->link_errors ? ctx->link_errors->first : nullptr; node; node = node->next)
            messages.push_back(static_cast<char16_t*>(node->element));
        ob_free_link_error_list(ctx);
        return messages;
    }

    // Reads record at the time of the call, so a test adjusts its fields first and then builds.
    bool build() { return ob_create_executable(ctx, &record, nullptr, 0); }
};

// A session as the host of executables makes it.
struct Started : Session {
    // Errors have to go to the caller here, because run() picks up their number with rt_take_error
    // and turns it into its result.
    Started() {
        ob_set_mode(ctx, OB_MODE_DEPLOYED);
        rt_init(ctx)->error_policy = RT_ERRORS_TO_CALLER;
    }
    ~Started() { rt_stop_run(ctx); }

    // The instance is set as the handle of its class before main is invoked, in a run that has
    // already been started. The result slot is narrowed to 32 bits, which is enough for the small
    // numbers the scripts return.
    int32_t call_main(OB_CLASS_KEY application) {
        rt_start_run(ctx);
        OB_OBJECT* instance = ob_create_obinst(ctx, application);
        rt_set_class_handle(ctx, application, instance);
        OB_VALUE_SLOT result = {};
        EXPECT_GE(instance->invokeDynamic(nullptr, 0, u"main", 0, nullptr, &result.node), 0)
            << shr_to_utf8(rt_pending_error_text(ctx));
        return static_cast<int32_t>(result.node.value);
    }
    // A failure to load comes back negative, error 25000 as -25000, so it can't be mistaken for
    // the 22 that main returns.
    int32_t run(const std::u16string& path) {
        const OB_CLASS_KEY application = ob_init_executable(ctx, path.c_str());
        return application == OB_NO_APPLICATION ? -static_cast<int32_t>(rt_take_error(ctx))
                                                : call_main(application);
    }
};

// --- Executables -------------------------------------------------------------------------------------------

TEST(ExeInfo, HasItsStoredFormAndRefusesEveryTruncation) {
    using namespace std::literals;
    const OB_EXE_INFO info = {true, u"a.apl", {u"x.kxd"}, {u"_t", u"", u"a.apl"}};
    const std::u16string stored = ob_store_exe_info(info);
    // The flag is stored as \1, strings end with a zero, and both lists begin with their count,
    // here \1 and \3. The empty second name is kept as a lone zero, so the names after it hold
    // their positions. The s suffix is needed because the literal has zeros inside.
    EXPECT_EQ(stored, u"\1a.apl\0\1x.kxd\0\3_t\0\0a.apl\0"s);
    EXPECT_EQ(ob_load_exe_info(stored), info);
    // Tries the lengths from zero up to one character short of the whole, so a cut within a name,
    // after a count or before the last zero is refused alike.
    for (size_t size = 0; size < stored.size(); ++size)
        EXPECT_FALSE(ob_load_exe_info(stored.substr(0, size))) << size;
}

// Follows the references from app: n_z and f_two directly, n_m through f_two. Nothing refers to
// n_unused, so it stays out. The .bin entry beside the user object n_z comes along, the one beside
// the function f_two does not.
TEST_F(Builders, AnExecutableHasWhatTheApplicationReaches) {
    compile(first, APPLICATION);
    first.add({u"n_z.bin", u"f_two.bin"});
    for (int round = 0; round < 2; ++round) { // the first one leaves its marks in the session
        ASSERT_TRUE(build());
        EXPECT_EQ(entries_of(output),
                  (Names{u"app.apl", u"f_two.fun", u"n_m.udo", u"n_z.bin", u"n_z.udo", u"ob.exe"}));
        // A build must hand the session back in design mode, or the second round and any later
        // compilation would start in the wrong one.
        EXPECT_EQ(ctx->mode, OB_MODE_DESIGN);
    }
    // With the source library gone, the run below can take its groups from the executable alone.
    fs::remove(first.path());
    Started started;
    // f_two returns 2 from n_m, get returns 2 * 10 = 20, and main adds f_two once more: 20 + 2 =
    // 22. A call that landed in another group would change the sum.
    EXPECT_EQ(started.run(output), 22);
    EXPECT_FALSE(started.ctx->flags & OB_FLAG_NO_ACTIVITIES);
}

// With a library list of its own it gives the groups other ids than the build did.
TEST_F(Builders, CallsLandInASessionThatNumbersGroupsItself) {
    compile(first, APPLICATION);
    ASSERT_TRUE(build());
    Started other;
    // Here the executable is an ordinary library on the list and isn't started through
    // ob_init_executable, so its stored numbering is not taken over.
    const char16_t* libraries[] = {output.c_str(), second.path()};
    ob_set_liblist(other.ctx, libraries, 2, false);
    ob_open_typedef_group(other.ctx, u"kxvm126.dll", u"_typedef.grp", 0);
    // Asking for n_m before app gives it an earlier id than it had in the build, where it came
    // after n_z and f_two. The calls in the compiled scripts must still find their targets.
    ob_group_reference(other.ctx, nullptr, u"n_m", classes::userobject);
    const uint32_t application = ob_group_reference(other.ctx, nullptr, u"app", classes::application);
    EXPECT_EQ(other.call_main(ob_class_reference(other.ctx, application, u"app")), 22);
}

TEST_F(Builders, DynamicLibrariesStayOutsideAndAreFoundBeside) {
    // f_two and n_m go first, because app and n_z call f_two and it must be known when they are
    // compiled.
    compile(second, {APPLICATION[2], APPLICATION[3]});
    compile(first, {APPLICATION[0], APPLICATION[1]});
    OB_BUILD_LIBRARY dynamic = {1, second.path()};
    // The list and the local it refers to must last until the build is done, which is why the list
    // is destroyed only after it.
    ShrList* libraries = shr_list_create(heap, SHR_BASE_POOL);
    EXPECT_TRUE(shr_list_add(libraries, &dynamic));
    record.libraries = libraries;
    // Set in the building session to see it travel: the executable carries the flag, and the
    // started session must show it at the end. The first executable test checks the opposite case.
    ctx->flags |= OB_FLAG_NO_ACTIVITIES;
    EXPECT_TRUE(build());
    shr_list_destroy(libraries);
    // f_two and n_m are reached by the application but live in the library declared dynamic, so
    // they are missing here.
    EXPECT_EQ(entries_of(output), (Names{u"app.apl", u"n_z.udo", u"ob.exe"}));

    // Lies in the same folder as the output. The started session is told no other path, so it has
    // to find the library next to the executable.
    const std::u16string delivered = file("test.kxd");
    OB_BUILD_RECORD library = {.output_file = delivered.c_str(), .source_library = second.path()};
    ASSERT_EQ(ob_create_library(ctx, &library), 1u);
    Started started;
    EXPECT_EQ(started.run(output), 22);
    EXPECT_TRUE(started.ctx->flags & OB_FLAG_NO_ACTIVITIES);
}

// Both failures come after a good build to the same path. A build must therefore not touch the old
// file until the new one is complete.
TEST_F(Builders, AFailedBuildLeavesTheLastGoodExecutable) {
    compile(first, APPLICATION);
    ASSERT_TRUE(build());
    // Returning zero cancels the build. The start call is let through without a look at the entry;
    // after that the build goes on until n_m.udo comes up.
    record.progress = [](OB_BUILD_RECORD* build) -> uint32_t {
        return build->progress_kind == OB_PROGRESS_START ||
               build->progress_entry != std::u16string(u"n_m.udo");
    };
    EXPECT_FALSE(build());
    EXPECT_EQ(take_messages(), Names{kx_message(25955)});
    // Assigning a whole new record also clears the progress callback and the launcher, so this
    // failure can't come from the cancellation above.
    record = {.machine_code = 1, .output_file = output.c_str()}; // which our compiler refuses
    EXPECT_FALSE(build());
    EXPECT_EQ(take_messages().at(1), kx_message(25951));
    EXPECT_EQ(Started().run(output), 22);
    // The three files are the library of first, the launcher and the last good output. A leftover
    // temporary file would make it four.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 3); // no draft is left
}

TEST_F(Builders, NamesThatNobodyDeclaresAreWarnings) {
    compile(first, APPLICATION);
    // Deleted after compiling, so f_two still holds a reference that no longer leads anywhere.
    ob_lib_entry_delete_all(ctx, first.path(), u"n_m.udo");
    // Makes the session read the directories of its libraries again; otherwise it could go on with
    // the entry just deleted.
    ob_liblist_clear_dirs(ctx);
    EXPECT_TRUE(build());
    // One message made of two texts: the name that was not found, then the entry that refers to
    // it. The build succeeds all the same.
    EXPECT_EQ(take_messages(),
              Names{shr_format(kx_message(25905), u"n_m") + shr_format(kx_message(25800), u"f_two.fun")});
}

TEST_F(Builders, DamagedInformationIsRefused) {
    compile(first, APPLICATION);
    // In turn: text cut off in the first name, no groups, the typedef group in second place,
    // another group in its place, an application that is not there, and an intact list. The last
    // one shows that an empty name between two groups is allowed.
    const std::pair<std::u16string, int32_t> cases[] = {
        {u"\1app.apl", -25000},
        {ob_store_exe_info({true, u"app.apl", {}, {}}), -25001},
        {ob_store_exe_info({true, u"app.apl", {}, {u"app.apl", u"_typedef.grp"}}), -25001},
        {ob_store_exe_info({true, u"app.apl", {}, {u"_other.grp"}}), -25001},
        {ob_store_exe_info({true, u"none.apl", {}, {u"_typedef.grp"}}), -25000},
        {ob_store_exe_info({true, u"app.apl", {}, {u"_typedef.grp", u"", u"app.apl"}}), 22},
    };
    // Any library can be started as long as it has the information entry, so these cases need no
    // build.
    EXPECT_EQ(Started().run(first.path()), -25000); // has none
    for (const auto& [stored, result] : cases) {
        // Replaces the entry of the case before. The size is in bytes, two for each UTF-16 unit.
        first.write(ctx, OB_EXE_INFO_ENTRY, [&] { ob_write(ctx, stored.data(), stored.size() * 2); });
        EXPECT_EQ(Started().run(first.path()), result);
    }
}

// The list names just the window, yet the default application and what it reaches are delivered
// too. The window brings the files its properties name.
TEST_F(Builders, ALauncherBringsItsWindowsWithTheirResources) {
    compile(first, APPLICATION);
    compile(second, {{u"w_main.win", WINDOW}});
    OB_LAUNCHER_OBJECT window = {second.path(), u"w_main", 0, classes::window};
    ShrList* objects = shr_list_create(heap, SHR_BASE_POOL);
    EXPECT_TRUE(shr_list_add(objects, &window));
    // Just one of the two pictures exists at first. The missing one makes the launcher fail, where
    // a missing group is merely a warning in a build.
    file("main.ico", "icon");
    EXPECT_FALSE(ob_create_launcher(ctx, &record, objects));
    EXPECT_EQ(take_messages(), Names{shr_format(kx_message(25902), u"logo.bmp") +
                                     shr_format(kx_message(25800), u"w_main.win")});
    EXPECT_FALSE(fs::exists(output));

    file("logo.bmp", "picture");
    EXPECT_TRUE(ob_create_launcher(ctx, &record, objects));
    EXPECT_EQ(entries_of(output), (Names{u"app.apl", u"f_two.fun", u"logo.bmp", u"main.ico", u"n_m.udo",
                                         u"n_z.udo", u"ob.exe", u"w_main.win"}));
    shr_list_destroy(objects);
}

TEST_F(Builders, EntryPointsThatClashAreReported) {
    char16_t identifier[9];
    // Room for eight characters: A becomes a, the blank X20, @ becomes A, and あ (U+3042) X42 from
    // its low byte. That makes eight, so the two blanks at the end are cut off.
    ob_sanitize_kx_name(nullptr, identifier, std::size(identifier), u"A @あ  ");
    EXPECT_EQ(identifier, std::u16string(u"aX20AX42"));
    // Room for five: the first blank takes three as X20, and since no further group of three fits,
    // the last two places get a plain X.
    ob_sanitize_kx_name(nullptr, identifier, 6, u"    ");
    EXPECT_EQ(identifier, std::u16string(u"X20XX"));
    // The low bytes 42 and 44 keep these two apart. U+4E42 ends in 42 like あ, so the next pair
    // gets the same identifier and is reported with one message.
    EXPECT_TRUE(ob_check_entry_points(ctx, Names{u"あ.udo", u"い.udo"}));
    EXPECT_FALSE(ob_check_entry_points(ctx, Names{u"あ.udo", u"\u4E42.udo"}));
    EXPECT_EQ(take_messages().size(), 1u);
}

// --- Libraries ---------------------------------------------------------------------------------------------

TEST_F(Builders, ADynamicLibraryHasNoSourcesAndKeepsWhatItHad) {
    // The forms .srw, .srd, .prp and .pra stay behind, while .srp, .srq in either case and .rbo
    // are delivered like compiled objects.
    first.add({u"w.win", u"w.srw", u"w.prp", u"a.pra", u"p.srp", u"q.SRQ", u"d.rbo", u"d.srd"});
    // Three bytes of its own make the old w.win recognizable. They are still there afterwards, so
    // an entry the target already has is not replaced.
    second.write(ctx, u"w.win", [&] { ob_write(ctx, "old", 3); });
    record = {.output_file = second.path(), .source_library = first.path()};
    EXPECT_EQ(ob_create_library(ctx, &record), 1u);
    EXPECT_EQ(second.entries(), (Names{u"d.rbo", u"p.srp", u"q.SRQ", u"w.win"}));
    EXPECT_EQ(second.read(u"w.win").size(), 3u);
    // No file was made at the output path in this test, so the source library can't be opened and
    // the result is 0.
    record.source_library = output.c_str();
    EXPECT_EQ(ob_create_library(ctx, &record), 0u);
}

TEST_F(Builders, AConsolidatedLibraryTakesByKind) {
    compile(first, APPLICATION);
    first.add({u"d.rbo"});
    // n_z.udo is in both libraries on purpose: it is the duplicate reported when everything is
    // taken from both.
    second.add({u"n_z.udo", u"e.rbo", u"p.srp", u"x.udo"});
    // No reference leads to n_unused, so it gets into the library by its name alone.
    const char16_t* by_name[] = {u"n_unused"};
    const Names used = {u"app.apl", u"f_two.fun", u"n_m.udo", u"n_unused.udo", u"n_z.udo"};
    // The names in more are those expected beyond used. Delivering used objects and rowboards adds
    // d.rbo from the first library, data adds e.rbo and p.srp from the second, and x.udo needs
    // everything.
    const struct {
        OB_DELIVERY first, second;
        Names more;
    } cases[] = {
        {OB_DELIVER_USED, OB_DELIVER_APART, {}},
        {OB_DELIVER_USED_AND_ROWBOARDS, OB_DELIVER_DATA, {u"d.rbo", u"e.rbo", u"p.srp"}},
        {OB_DELIVER_ALL, OB_DELIVER_ALL, {u"d.rbo", u"e.rbo", u"p.srp", u"x.udo"}},
    };
    // Taken by value, because expected is extended and sorted for the comparison with the sorted
    // directory.
    for (auto [of_first, of_second, expected] : cases) {
        const OB_DELIVERED_LIBRARY libraries[] = {{first.path(), of_first}, {second.path(), of_second}};
        const OB_CONSOLIDATION wanted = {output.c_str(), libraries, by_name};
        Names dynamic;
        std::u16string duplicates;
        ASSERT_TRUE(ob_create_consolidated_library(ctx, &wanted, &dynamic, &duplicates));
        expected.insert(expected.end(), used.begin(), used.end());
        std::ranges::sort(expected);
        EXPECT_EQ(entries_of(output), expected);
        // Compares a count with a condition: one name when the second library is delivered apart,
        // otherwise none.
        EXPECT_EQ(dynamic.size(), of_second == OB_DELIVER_APART);
        EXPECT_EQ(duplicates, of_second == OB_DELIVER_ALL
                                  ? shr_format(u"%sn_z.udo (%s)\r\n", kx_message(25961), second.path())
                                  : u"");
        // An existing target is refused, not overwritten. Removing it below is therefore also what
        // lets the next case begin.
        EXPECT_FALSE(ob_create_consolidated_library(ctx, &wanted, nullptr, nullptr)); // it exists
        EXPECT_TRUE(fs::remove(output));
    }
}

TEST_F(Builders, AFailedConsolidationLeavesOnlyTheSources) {
    first.add({u"d.rbo"});
    // The list has a blank after a name, an empty line and a rowboard written as library(object).
    // Delivered apart, first puts nothing into the output itself, so the d.rbo found there later
    // comes from this last line.
    const std::u16string dynamic = file("test.kxd"), list = file("list", "logo.bmp \r\n\r\ntest.kxl(d)\n");
    const OB_DELIVERED_LIBRARY libraries[] = {{first.path(), OB_DELIVER_APART},
                                              {dynamic.c_str(), OB_DELIVER_ALL}};
    // Takes the first of the two libraries for now; the whole array follows at the end of the
    // test.
    OB_CONSOLIDATION wanted = {output.c_str(), {libraries, 1}, {}, list.c_str()};
    EXPECT_FALSE(ob_create_consolidated_library(ctx, &wanted, nullptr, nullptr));
    EXPECT_EQ(take_messages().at(0), shr_format(kx_message(25902), u"logo.bmp"));
    // The missing picture undoes the dynamic library as well as the consolidated one.
    EXPECT_FALSE(fs::exists(output) || fs::exists(dynamic));

    file("logo.bmp", "picture");
    EXPECT_TRUE(ob_create_consolidated_library(ctx, &wanted, nullptr, nullptr));
    EXPECT_EQ(entries_of(output), (Names{u"d.rbo", u"logo.bmp"}));

    fs::remove(output);
    // A marker: if test.kxd were made again, it would now hold later.udo too. That it still has
    // d.rbo alone proves the file was left as it was.
    first.add({u"later.udo"});
    wanted.libraries = libraries; // the first one's dynamic library would replace the second
    EXPECT_FALSE(ob_create_consolidated_library(ctx, &wanted, nullptr, nullptr));
    EXPECT_EQ(entries_of(dynamic), Names{u"d.rbo"});
}

TEST_F(Builders, AConsolidationTellsWhatItCannotDeliver) {
    compile(first, APPLICATION);
    const OB_DELIVERED_LIBRARY libraries[] = {{second.path(), OB_DELIVER_ALL},
                                              {first.path(), OB_DELIVER_APART}};
    // Delivering first apart makes a test.kxd in its folder. Naming the same path as the target
    // asks for two libraries in one file, and this is refused.
    const std::u16string dynamic = file("test.kxd");
    const OB_CONSOLIDATION clashing = {dynamic.c_str(), libraries};
    EXPECT_FALSE(ob_create_consolidated_library(ctx, &clashing, nullptr, nullptr));
    EXPECT_EQ(take_messages().at(0), dynamic + u" would be made twice");

    const OB_DELIVERED_LIBRARY used[] = {{first.path(), OB_DELIVER_USED}};
    // A name asked for explicitly must exist, unlike a reference that leads nowhere, which is a
    // warning in a build.
    const char16_t* by_name[] = {u"n_none"};
    const OB_CONSOLIDATION lacking = {output.c_str(), used, by_name};
    EXPECT_FALSE(ob_create_consolidated_library(ctx, &lacking, nullptr, nullptr));
    EXPECT_EQ(take_messages().at(0), shr_format(kx_message(25905), u"n_none"));
}

// --- Reports -----------------------------------------------------------------------------------------------

// "?" marks a record without library.
std::string outline(const OB_REPORT* report) {
    // Goes down the tree and writes name:class in hexadecimal, children in parentheses with blanks
    // between them. A leaf gets no parentheses, so f_two with a missing n_m reads
    // "f_two:407D(?n_m:C000)".
    std::string children;
    for (const ShrListNode* node = report->children->first; node; node = node->next)
        children += (children.empty() ? "(" : " ") + outline(static_cast<OB_REPORT*>(node->element));
    return shr_to_utf8(
               shr_format(u"%s%s:%X", report->library ? u"" : u"?", report->name, report->system_class)) +
           (children.empty() ? "" : children + ")");
}

TEST_F(Builders, ReportsListWhatIsReferredTo) {
    // Turns the report into text before freeing it. A report that wasn't made reads "none".
    const auto take = [this](OB_REPORT* report) {
        const std::string text = report ? outline(report) : "none";
        ob_free_appl_report(ctx, report);
        return text;
    };
    EXPECT_EQ(take(ob_create_appl_report(ctx)), "none");
    compile(first, APPLICATION);
    second.add({u"d_list.rbo"});
    compile(second,
            {{u"u_list.udo", user_object("u_list", "string dataobject = \"d_list\"\nn_z z", "rowboard")}});
    // f_two is listed under both of its callers, but its own children follow only where it comes
    // first. The report of a single object below stops after one level, so n_z has no children
    // there.
    EXPECT_EQ(take(ob_create_appl_report(ctx)), "app:4086(n_z:4085(f_two:407D(n_m:4085)) f_two:407D)");
    EXPECT_EQ(take(ob_create_object_report(ctx, second.path(), u"u_list", classes::userobject)),
              "u_list:4085(n_z:4085 d_list:408F)");
    ob_lib_entry_delete_all(ctx, first.path(), u"n_m.udo");
    ob_liblist_clear_dirs(ctx);
    EXPECT_EQ(take(ob_create_object_report(ctx, first.path(), u"f_two", classes::function_object)),
              "f_two:407D(?n_m:C000)");
    // Unlike a build, a report shows the missing n_m in its tree and leaves no message.
    EXPECT_EQ(take_messages(), Names{});
}

// --- Generated classes -------------------------------------------------------------------------------------

const Sources SHOP = {
    {u"n_base.udo", user_object("n_base", "long inherited") + "public subroutine old ();\nend subroutine\n"},
    {u"n_shop.udo", R"(global type n_shop from n_base
event type long paid (decimal amount)
end type
type variables
constant string TEXT = "a~t~"~~"
constant double THIRD = 3.333333333333333e-1
constant integer LOW = -5
constant time MOMENT = 01:02:05.000123
constant date DAY = 2004-02-01
constant alignment WAY = right!
protectedread privatewrite long grid[0 to 4, 3]
private long hidden
end variables
public function long add (readonly string items[], ref long count);
return 0
end function
private subroutine clear ();
end subroutine
)"},
};

// What the generator makes of the variables above: names in lower case, 3.333333333333333e-1 as
// 0.3333333333333333, times and dates as calls without leading zeros. The private field hidden is
// left out, while grid stays, being private for writing only.
const std::string SHOP_MEMBERS = R"x(   Constant string text = "a~t~"~~"
   Constant double third = 0.3333333333333333
   Constant integer low = -5
   Constant time moment = Time("1:2:5.000123")
   Constant date day = Date("2004-2-1")
   Constant alignment way = right!
   ProtectedRead PrivateWrite long grid[0 TO 4, 3]
// events
   event type long paid (decimal amount)
end type
)x";
const std::string SHOP_FUNCTION = "   function long add (ReadOnly string items[], Ref long count)\n";

// Without empty lines: a source is laid out anew when it is compiled.
std::string source_of(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    // Drops the carriage returns, then shrinks each run of line feeds to one, then skips a line
    // feed at the start: starts_with gives 0 or 1 as the offset.
    std::u16string text;
    ob_export_source(ctx, library, entry, &text);
    std::erase(text, u'\r');
    text.erase(std::ranges::unique(text, [](char16_t a, char16_t b) { return a == u'\n' && b == a; }).begin(),
               text.end());
    return shr_to_utf8(text.substr(text.starts_with(u'\n')));
}

TEST_F(Builders, AProxyClassHasThePublicFace) {
    compile(first, SHOP);
    uint16_t group;
    const OB_CLASS_KEY shop = ob_global_reference(ctx, u"n_shop", &group);
    // The last argument has a quote and a line break, which must come out as ~" and ~n in the
    // string and in the comment. Unescaped, they would break the generated source.
    ASSERT_EQ(ob_create_interface_class(ctx, shop, u"p_shop", second.path(), nullptr, u"a\"\nb"), KX_OK)
        << shr_to_utf8(ob_cm_error_report(ctx)) << source_of(ctx, second.path(), u"p_shop.xxy");
    // The proxy descends from NonVisualObject and not from n_base, so the inherited variable and
    // the inherited subroutine old have to be written out in it.
    EXPECT_EQ(source_of(ctx, second.path(), u"p_shop.xxy"),
              "global type p_shop from NonVisualObject\n   private string ProxyName = \"a~\"~nb\"\n"
              "public:\n// public instance variables\n   long inherited\n" +
                  SHOP_MEMBERS +
                  "forward prototypes\npublic:\n   function long SetConnect (connection theConnection)\n"
                  "   // public scripts from a~\"~nb\n   subroutine old ()\n" +
                  SHOP_FUNCTION +
                  "end prototypes\npublic function long SetConnect (connection theConnection)\n"
                  "   return theConnection.CreateInstanceFromProxy(this)\nend function\n");
    EXPECT_EQ(ob_create_interface_class(ctx, OB_NO_CLASS_KEY, u"p", second.path(), nullptr, nullptr),
              KX_FAIL);

    // No generator is called here: compiling a type with a proxyname makes p_named in the same
    // library, with the name of the type as its ProxyName.
    compile(first, {{u"n_named.udo", user_object("n_named", "string proxyname = \"p_named\"")}});
    EXPECT_NE(source_of(ctx, first.path(), u"p_named.xxy").find("ProxyName = \"n_named\""),
              std::string::npos);
}

// The compiler refuses such a constant, but a stored group may have one.
TEST_F(Builders, AConstantArrayIsWrittenWithItsItems) {
    compile(first, {{u"n_steps.udo", user_object("n_steps", "string steps[] = {\"a\", \"b~n\"}")}});
    uint16_t group;
    const OB_CLASS_KEY steps = ob_global_reference(ctx, u"n_steps", &group);
    const OB_CLASS_REF type = ob_resolve_class(ctx, steps);
    // Marks the last field, which is steps, as constant in the loaded group, since no source could
    // bring this about.
    const OB_LOOKUP* fields = ob_declared_descriptor(type.group, type.handle)->fields.lookup;
    fields->entries[fields->used - 1].declaration |= OB_FIELD_CONSTANT;
    // Fails because the generated source doesn't compile, yet that source stays in the library and
    // can be read below.
    EXPECT_EQ(ob_create_interface_class(ctx, steps, u"p_steps", second.path(), nullptr, nullptr), KX_FAIL);
    EXPECT_NE(
        source_of(ctx, second.path(), u"p_steps.xxy").find("Constant string steps[] = {\"a\", \"b~n\"}\n"),
        std::string::npos);
}

TEST_F(Builders, InterfaceClassesGoIntoALibraryOfTheirOwn) {
    compile(first, SHOP);
    KXIClassDef* definitions[1];
    ASSERT_EQ(OBFindClassDefinition(ctx, nullptr, u"n_shop", definitions), 0);
    const Counted shop(definitions[0]);
    LibraryFile faces;
    faces.add({u"other.xxy"});
    // n_shop takes two entries. With other.xxy that makes three, and a second round without
    // replace overwrites its own two. Replacing starts the library over, so other.xxy is gone and
    // two are left.
    for (const bool replace : {false, false, true}) {
        ob_create_interface_in_library(definitions, 1, faces.path(), nullptr, replace);
        EXPECT_EQ(faces.entries().size(), replace ? 2u : 3u) << shr_to_utf8(ob_cm_error_report(ctx));
        // An interface class keeps its ancestor, so what n_base declares is not repeated, unlike
        // in the proxy.
        EXPECT_EQ(source_of(ctx, faces.path(), u"n_shop.xxy"),
                  "global type n_shop from n_base\npublic:\n// public instance variables\n" + SHOP_MEMBERS +
                      "forward prototypes\npublic:\n   // public scripts from n_shop\n" + SHOP_FUNCTION +
                      "end prototypes\n");
    }
    // The library was not on the list before, and generating into it must not leave it there.
    EXPECT_EQ(ob_liblist_find(faces.path(), ctx->lib_list), nullptr);
}

} // namespace
