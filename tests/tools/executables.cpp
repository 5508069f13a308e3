// The whole road as people take it: kxbuild, the launcher and the engine's shared object, as processes.
#include "groups/storage/obexeinfo.h"
#include "os/os_module.h"
#include "shr/files/shr_library.h"
#include "support/child_process.h"
#include "support/virtual_desktop.h"
#include "ws/draw/ws_surface.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Builds applications from sources written into a temporary folder, runs them as processes, and
// judges them by exit status and error output. The fixture Executables keeps that folder: write
// puts a source into it, kxbuild or build makes the program from the sources, and shell runs any
// command there and returns an Outcome. Scripts add up what they find in a number that becomes the
// exit status, so one run can check several things. Sources must be written before the build and
// the program built before it runs, but many tests then remove or move files to see what the
// program still needs.
struct Outcome {
    // The exit status of the whole command, from 0 to 255. The shell gives 128 and the signal's
    // number for a program that a signal has ended.
    int status;
    // All that the command has written to its standard error, which is also where tests send other
    // output that they want to compare.
    std::string errors;

    bool tells(std::string_view text) const { return errors.find(text) != errors.npos; }
};

// The open event leaves its findings in the global variable result, and the close event passes
// them on as the exit status. A script may therefore return early and what it has in result still
// counts. Tests that need other events append them to this text or write an application of their
// own.
std::string application(const std::string& open_event) {
    return "global variables\nlong result\nend variables\n"
           "global type app from application\nend type\n"
           "event open;\n" +
           open_event +
           "\nend event\n"
           "event close;\nmessage.longparm = result\nend event\n";
}

class Executables : public testing::Test {
protected:
    // The test program lies two levels below the folder with the engine and kxbuild.
    const fs::path engine = fs::path(os_program_path()).parent_path().parent_path();
    fs::path folder;

    Executables() {
        // mkdtemp writes the folder's name over the six X, so this must be an array and not a
        // pointer to a literal. The name is new each time, which keeps tests that run side by side
        // apart.
        char name[] = "/tmp/kxtestXXXXXX";
        folder = mkdtemp(name);
        fs::create_directory(folder / "sources");
    }
    // Links in the folder are removed as links, so what they point to outside of it stays.
    ~Executables() override { fs::remove_all(folder); }

    void write(const std::string& file, const std::string& text) const {
        // The stream is a temporary and closes at the end of the statement, so the source is
        // complete before a build reads it. A name may contain a folder, but that folder must
        // exist already.
        std::ofstream(folder / "sources" / file) << text;
    }

    Outcome shell(const std::string& command) const {
        // The parentheses make the redirection cover every part of a compound command. The file is
        // opened before the command runs, so a cd inside doesn't move it, and each call overwrites
        // what the last one left. A program started with & can outlive the call unless the command
        // waits for it.
        const int status = std::system(("cd " + folder.string() + " && (" + command + ") 2>errors").c_str());
        return {WEXITSTATUS(status), (std::stringstream() << std::ifstream(folder / "errors").rdbuf()).str()};
    }

    Outcome kxbuild(const std::string& arguments = "sources") const {
        // The path is quoted, but the arguments are not, so they can hold several folders and
        // options. They are relative to the test's folder.
        return shell("'" + (engine / "kxbuild").string() + "' " + arguments);
    }

    // For builds that have to succeed without so much as a warning. The program gets its name from
    // the application, hence ./app in the tests.
    void build(const std::string& open_event) const {
        write("app.sra", application(open_event));
        const Outcome outcome = kxbuild();
        EXPECT_EQ(outcome.status, 0);
        EXPECT_EQ(outcome.errors, "");
    }
};

TEST_F(Executables, RunAloneFromAnyFolder) {
    write("n_named.sru", "global type n_named from nonvisualobject\nend type\n"
                         "public function long three ();\nreturn 3\nend function\n");
    // The class is named in a string alone, which no declaration vouches for, and still has to be
    // in the program. The script also sees how arguments are joined again: one with a space in it
    // comes back in double quotes, whatever quotes the shell had.
    build(R"(nonvisualobject named
             named = create using "n_named"
             if commandline = 'one "two 漢字"' then result = named.dynamic three()
             if commandline = "256" then result = 256)");
    // From here on the program has neither its sources nor its old name to rely on.
    fs::remove_all(folder / "sources");
    fs::rename(folder / "app", folder / "moved");
    // 256 doesn't fit into the eight bits of an exit status and would arrive as 0, which means
    // success. The program has to end with 1 instead.
    const std::pair<const char*, int> cases[] = {{"one 'two 漢字'", 3}, {"", 0}, {"256", 1}};
    for (const auto& [arguments, status] : cases) {
        const Outcome outcome = shell("cd / && " + (folder / "moved ").string() + arguments);
        EXPECT_EQ(outcome.status, status) << arguments;
        EXPECT_EQ(outcome.errors, "");
    }
}

TEST_F(Executables, WithoutWindowsMapNoGraphicsLibrary) {
    build("Yield()\nresult = 4");
    // LD_DEBUG makes the dynamic loader write the files it opens to the error output. No display
    // has this number, so an attempt to reach one would fail.
    const Outcome outcome = shell("DISPLAY=:99999 LD_DEBUG=files ./app");
    EXPECT_EQ(outcome.status, 4);
    // The engine's own name proves that the loader has reported at all; without that, the absence
    // of the others would say nothing.
    EXPECT_TRUE(outcome.tells("kxvm126"));
    for (const char* library :
         {"kxgfx", "libcairo", "libpango", "libgdk", "libglib", "libfontconfig", "libX11"})
        EXPECT_FALSE(outcome.tells(library)) << library;
}

TEST_F(Executables, BringTheirApplicationsIcon) {
    // With originalsize the control takes the width of its picture, so the width tells whether
    // there is an icon and how large it is.
    const char* const script = R"(Open(w_main)
        w_main.p_1.originalsize = true
        result = w_main.p_1.width
        Close(w_main))";
    write("w_main.srw", R"(global type w_main from window
        end type
        type p_1 from picture within w_main
        integer width = 200
        integer height = 200
        string picturename = "AppIcon!"
        end type)");
    build(script);
    // There is no app.ico yet, so the declared width stays.
    EXPECT_EQ(shell("DISPLAY= ./app").status, 200);
    write("app.ico", ws_encode_png(WsSurface({8, 8})));
    build(script);
    // One pixel is four units wide: 16 * 4 is 64. The 8 by 8 picture isn't taken at its own size,
    // which would give 32.
    EXPECT_EQ(shell("DISPLAY= ./app").status, 64); // a small icon's 16 pixels
}

// Pictures go in, and libraries, modules and databases lie beside. A script names one picture that no class
// does.
TEST_F(Executables, FindAllThatBelongsToThemFromAnyFolder) {
    write("m_main.srm", R"(global type m_main from menu
        end type
        type m_new from menu within m_main
        string toolbaritemname = "new.png"
        string toolbaritemdownname = "down.png"
        string menuimage = "beside.png"
        end type)");
    write("w_main.srw", R"(global type w_main from window
        string menuname = "m_main"
        end type
        type p_1 from picture within w_main
        string picturename = "logo.png"
        boolean originalsize = true
        end type
        type tv_1 from treeview within w_main
        string picturename[] = {"leaf.png", "Custom007!", "twig.png"}
        string statepicturename[] = {"on.png"}
        end type
        type lv_1 from listview within w_main
        string largepicturename[] = {"large.png"}
        string smallpicturename[] = {"small.png"}
        end type
        type plb_1 from picturelistbox within w_main
        string picturename[] = {"item.png"}
        end type
        type am_1 from animation within w_main
        string animationname = "clip.png"
        end type
        type tab_1 from tab within w_main
        end type
        type page_1 from userobject within tab_1
        string picturename = "page.png"
        end type)");
    // Each picture that a property names is here once. "Custom007!" is not, since it is no file
    // but one of the engine's own pictures. The script's picture is in a folder below and is
    // expected with a slash, though the script writes a backslash.
    const std::set<std::string> pictures = {
        "beside.png", "clip.png", "down.png",        "item.png", "large.png", "leaf.png", "logo.png",
        "new.png",    "on.png",   "only/script.png", "page.png", "small.png", "twig.png"};
    fs::create_directory(folder / "sources/only");
    for (const std::string& picture : pictures)
        write(picture, ws_encode_png(WsSurface({24, 8})));
    // Each finding has a value of its own, so the status shows which one failed: 8 for the
    // picture's width of 24 * 4 = 96, 1 for the picture from the script, 2 for the class from the
    // added library, 4 for the database and 16 for the shared object. Together they are 31.
    // AddPicture returns 4 because the tree view has three pictures already. Changing the
    // directory in between shows that later names are not looked up in the working folder alone.
    write("app.sra", application(R"(korvobject part
        Open(w_main)
        if w_main.p_1.width = 96 then result = 8
        if w_main.tv_1.AddPicture("only\script.png") = 4 then result += 1
        Close(w_main)
        AddToLibraryList("part")
        ChangeDirectory("usr")
        part = create using "n_part"
        result += part.dynamic two()
        sqlca.database = "shop.db"
        connect;
        if sqlca.sqlcode = 0 then result += 4
        if SharedObjectRegister("n_part", "part") = success! then result += 16)"));
    // No class names the script's picture, so its folder is given as a source of its own.
    const Outcome outcome = kxbuild("sources sources/only");
    EXPECT_EQ(outcome.errors, "");

    std::set<std::string> entries;
    // The program file can be opened as a library too, which shows its entries without running it.
    ShrLibrary* library = shr_lib_open((folder / "app").u16string().c_str(), ShrLibMode::Read);
    const auto add = [](const ShrLibEntry& entry, void* names) {
        // The result true lets the enumeration go on to the next entry.
        static_cast<std::set<std::string>*>(names)->insert(fs::path(entry.name).string());
        return true;
    };
    EXPECT_EQ(shr_lib_enumerate(library, u"\\.png$", add, &entries), 0);
    shr_lib_close(library);
    EXPECT_EQ(entries, pictures);

    // The second build makes only the library "part". The first program is finished, and with its
    // sources gone its pictures can come from nowhere but itself.
    fs::remove_all(folder / "sources");
    fs::create_directory(folder / "sources");
    write("n_part.sru", "global type n_part from nonvisualobject\nend type\n"
                        "public function long two ();\nreturn 2\nend function\n");
    write("part.sra", "global type part from application\nend type\n");
    EXPECT_EQ(kxbuild().errors, "");
    fs::path home = folder;
    // The names try what a path may hold on this platform: a backslash that parts nothing, and a
    // byte that is no valid UTF-8. Each round takes the files from where the last one left them,
    // so home has to follow.
    for (const char* name : {"moved", "back\\slash", "latin\xE9"}) {
        const fs::path next = folder / name;
        fs::create_directory(next);
        for (const char* file : {"app", "part"})
            fs::rename(home / file, next / file);
        // The script connects without asking for the database to be created, so a file must be
        // there, and an empty one is enough.
        std::ofstream(next / "shop.db");
        // Starting in the root folder makes sure that the program's neighbours are found by its
        // own place.
        const Outcome moved = shell("cd / && DISPLAY= '" + (next / "app").string() + "'");
        EXPECT_EQ(moved.status, 31) << name << moved.errors;
        home = next;
    }
}

TEST_F(Executables, LoadTheModulesBesideThemUnlessAStrangerCanHavePutThemThere) {
    write("n_log.sru", R"(global type n_log from nonvisualobject
                          end type
                          type prototypes
                          function long ilogb (double x) library "planted.dll"
                          function long ilogbf (real x) library "./libplanted.so"
                          end prototypes)");
    // ilogb(8) is 3 and ilogbf(2) is 1, so 3 + 100 * 1 = 103 means that both modules were loaded.
    // If both are refused with error 14, the sum is 14 + 10 * 14 = 154.
    build(R"(n_log log
             log = create n_log
             try; result = log.ilogb(8); catch (runtimeerror e); result = e.number; end try
             try; result += 100 * log.ilogbf(2); catch (runtimeerror f); result += 10 * f.number; end try)");
    // The mathematics library serves as the module because it has these functions and is there on
    // any machine that runs this. It is loaded just to learn its path, and then copied under both
    // names' file.
    OsModule* const any_module = os_module_load(u"libm.so.6");
    const fs::path module = folder / "libplanted.so";
    fs::copy_file(os_module_path(any_module), module);
    os_module_release(any_module);
    const std::string run = "./app";
    EXPECT_EQ(shell(run).status, 103);

    constexpr uid_t STRANGER = 12345;
    // Anyone may now create files in the folder, as in /tmp, but the sticky bit keeps them from
    // replacing those of others. The module is still the user's own, so it is taken as before.
    fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
    EXPECT_EQ(shell(run).status, 103);
    if (chown(module.c_str(), STRANGER, STRANGER) == 0) { // It takes the right to do so.
        // With a foreign owner in such a folder both ways of naming the module are refused, the
        // bare name as well as the path.
        EXPECT_EQ(shell(run).status, 154);
    }
}

// As with a patch that the application's list names, but that isn't there yet.
TEST_F(Executables, TakeNoLibraryThatAStrangerHasPutIntoTheWorkingFolder) {
    write("n_patch.sru", "global type n_patch from nonvisualobject\nend type\n");
    // This program serves as the library: it is moved into the shared folder under the name that
    // the next one adds to its list.
    build("");
    const fs::path shared = folder / "shared";
    fs::create_directory(shared);
    fs::rename(folder / "app", shared / "patch");
    // Without this the next program would contain the class itself, and the library would make no
    // difference.
    fs::remove(folder / "sources/n_patch.sru");
    build(R"(string name = "n_patch"
             korvobject patch
             AddToLibraryList("patch")
             try; patch = create using name; result = 3; catch (runtimeerror e); result = e.number; end try)");
    // The working folder is the shared one, while the program lies above it, so the library can be
    // found only through the working folder.
    EXPECT_EQ(shell("cd shared && ../app").status, 3);

    constexpr uid_t STRANGER = 12345;
    fs::permissions(shared, fs::perms::all | fs::perms::sticky_bit);
    EXPECT_EQ(shell("cd shared && ../app").status, 3);
    if (chown((shared / "patch").c_str(), STRANGER, STRANGER) == 0) { // It takes the right to do so.
        // 30 is the error number of a class that can't be created, since its library has been left
        // out.
        EXPECT_EQ(shell("cd shared && ../app").status, 30);
        // This drops the sticky bit, as the permissions are replaced and not added to. The refusal
        // doesn't depend on it.
        fs::permissions(shared, fs::perms::all);
        EXPECT_EQ(shell("cd shared && ../app").status, 30);
    }
}

TEST_F(Executables, TakeNoEngineThatAStrangerHasPutBesideThem) {
    build("result = 3");
    // Both engine files are empty and belong to the user, as does the program beside them.
    ASSERT_EQ(
        shell("mkdir -m 1777 shared && mv app shared && cd shared && touch kxvm126.kxl libkxvm126.so").status,
        0);
    // That they can't be loaded shows that these files were tried, before an engine elsewhere.
    EXPECT_TRUE(shell("shared/app").tells("can't be loaded"));
    for (const char* file : {"libkxvm126.so", "kxvm126.kxl"}) {
        // One file at a time gets another owner. The pattern gives both engine files to root
        // first, which undoes the round before, and leaves the program alone, as its name has no
        // dot. Without the right to change owners the command fails and the case is passed over.
        if (shell(std::string("chown root shared/*.* && chown 12345 shared/") + file).status == 0) {
            // One foreign file of the two is enough for the program to pass over both and use its
            // usual engine.
            EXPECT_EQ(shell("shared/app").status, 3) << file;
        }
    }
}

// The command line says what the main window does once the application's open event is over.
TEST_F(Executables, RunUntilTheirLastWindowHasClosed) {
    // The work is posted, so it runs after the open events and outside the application's script.
    // Closing the window sets 7, while halt keeps the 5 set before it, since the window's close
    // event doesn't run then. The 6 would mean that the try around Open had caught an error of the
    // other window.
    write("w_main.srw", R"(global type w_main from window
        end type
        event open; post event work(); end event
        event work ()
        long zero
        choose case CommandParm()
        case "close"; Close(this)
        case "halt"; result = 5; halt close
        case "fail"; result = 1 / zero
        case "modal", "modalopen"
            try
                Open(w_faulty)
            catch (runtimeerror problem)
                result = 6
            end try
        end choose
        end event
        event close; result = 7; end event)");
    // The same division fails once in a posted event, while the window is open, and once inside
    // its open event.
    write("w_faulty.srw", R"(global type w_faulty from window
        windowtype windowtype = response!
        end type
        event open
        if CommandParm() = "modal" then post event work() else event work()
        end event
        event work (); long zero; result = 1 / zero; end event)");
    build("Open(w_main)");
    // In both modal cases the error ends the application with 1 and isn't caught by the script
    // that opened the window.
    const std::pair<std::string, int> cases[] = {
        {"close", 7}, {"halt", 5}, {"fail", 1}, {"modal", 1}, {"modalopen", 1}};
    for (const auto& [argument, status] : cases) {
        // A program that doesn't notice that its last window has closed is stopped by timeout,
        // whose status of 124 matches none of the cases.
        const Outcome outcome = shell("DISPLAY= timeout 100 ./app " + argument);
        EXPECT_EQ(outcome.status, status) << argument << outcome.errors;
        EXPECT_EQ(outcome.tells("R0001"), status == 1) << argument << outcome.errors;
        EXPECT_FALSE(outcome.tells("Sanitizer")) << argument << outcome.errors;
    }
}

// Each portion of the work leaves more messages than one, which must not pile up.
TEST_F(Executables, TakeWhatComesBetweenPortionsOfTheirWork) {
    // A portion keeps the processor busy for 3 milliseconds, sends the window five messages and
    // then posts the next portion. If posted events always went first, the messages would wait
    // until all portions were done and hardly any would be counted.
    write("w_main.srw", R"(global type w_main from window
        event heard kxm_custom01
        end type
        type variables
        long portions, messages
        end variables
        event open; post event work(); end event
        event heard; messages++; end event
        event work ()
        long start, index
        start = Cpu()
        do while Cpu() - start < 3
        loop
        for index = 1 to 5; Post(Handle(this), 1024, 0, 0); next
        portions++
        if portions < 100 then
            post event work()
        else
            result = Min(messages / 5, 90)
            Close(this)
        end if
        end event)");
    build("Open(w_main)");
    // Before the last portion 99 * 5 = 495 messages have been sent. The script counts fives and
    // stops at 90, so 450 of them must have been heard by then and the latest may be still on
    // their way.
    EXPECT_EQ(shell("DISPLAY= ./app").status, 90);
}

TEST_F(Executables, BringTheClassesOfTheirOtherSessions) {
    // The method runs in the session of the shared object, which has to find f_seven there
    // although the application's own session has no use for it.
    write("n_worker.sru", "global type n_worker from nonvisualobject\nend type\n"
                          "public function long work ();\nreturn f_seven()\nend function\n");
    write("f_seven.srf", "global type f_seven from function_object\nend type\n"
                         "global function long f_seven ();\nreturn 7\nend function\n");
    build(R"(n_worker worker
             SharedObjectRegister("n_worker", "w")
             SharedObjectGet("w", worker)
             result = worker.work())");
    const Outcome outcome = shell("./app");
    EXPECT_EQ(outcome.status, 7) << outcome.errors;
}

// They refer to the application's object and to each other, and say goodbye to whoever is still there.
TEST_F(Executables, OutliveTheDestructorsOfTheirOtherSessions) {
    // The destructor calls whoever is still valid, in whatever session that object lives. The
    // method work keeps a session busy for 100 milliseconds, so that the application's end meets a
    // call still running.
    write("n_news.sru", R"(global type n_news from nonvisualobject
                           end type
                           type variables
                           n_news others[]
                           end variables
                           public subroutine add (n_news other); others[UpperBound(others) + 1] = other
                           end subroutine
                           public subroutine hear (string text)
                           end subroutine
                           public subroutine work (); long start; start = Cpu(); do while Cpu() - start < 100; loop
                           end subroutine
                           event destructor; long n
                           for n = 1 to UpperBound(others)
                               if IsValid(others[n]) then others[n].hear("goodbye")
                           next
                           end event)");
    // own lives in the application's session, and each of the other two in one of its own.
    const std::string objects = R"(n_news own, far[2]
             own = create n_news
             SharedObjectRegister("n_news", "a"); SharedObjectGet("a", far[1])
             SharedObjectRegister("n_news", "b"); SharedObjectGet("b", far[2])
             result = 5
             )";
    // First all refer to one another in a circle, then only the second object to the first. In the
    // last case one call is running and another waits behind it when the application ends.
    for (const char* introductions :
         {"far[1].add(own); far[1].add(far[2]); far[2].add(own); far[2].add(far[1])", "far[2].add(far[1])",
          "far[1].post work(); far[1].post add(own)"}) {
        build(objects + introductions);
        const Outcome outcome = shell("./app");
        EXPECT_EQ(outcome.status, 5);
        // Ending in the wrong order would show as an error message or a changed status.
        EXPECT_EQ(outcome.errors, "") << introductions;
    }
}

// One client's shared object speaks to the server at its end. Another client stays until the server ends,
// whose own shared object hears of that, and no longer takes him or the server's main session for there.
TEST_F(Executables, LetSharedObjectsSayGoodbyeOverLinks) {
    // One class plays every part. host is the object at the other end, main the server's object as
    // the ledger knows it. serve runs until the file "served" exists, enter repeats the connection
    // until the server is up, and hear leaves a file named after its text, which is how the test
    // learns what was said.
    write("n_guest.sru", R"(global type n_guest from nonvisualobject
        end type
        type prototypes
        function long StartServer (string driver, string location, string name, string options, string trace, &
            ulong idle_ms) library "kxvm126.dll" alias for "DKXStartServer"
        end prototypes
        type variables
        connection link
        n_guest host, main
        end variables
        public subroutine serve (); n_guest ledger
        SharedObjectRegister("n_guest", "ledger"); SharedObjectGet("ledger", ledger); ledger.main = this
        StartServer("NamedPipes", "", "shop", "PipeFolder='.'", "", 0)
        do while not FileExists("served")
            Yield()
        loop
        end subroutine
        public subroutine enter (string user);
        link = create connection
        link.driver = "NamedPipes"; link.application = "shop"; link.options = "PipeFolder='.'"
        link.userid = user
        do while link.ConnectToServer() <> 0
        loop
        link.CreateInstance(host)
        end subroutine
        public subroutine meet (n_guest other); n_guest ledger
        SharedObjectGet("ledger", ledger); ledger.host = other
        end subroutine
        public subroutine hear (string text); if IsValid(main) then main.hear(text)
        FileClose(FileOpen(text, linemode!, write!))
        end subroutine
        event destructor; long start; start = Cpu()
        do while Cpu() - start < 100 // The links of an application that ends are told so meanwhile.
        loop
        if IsValid(host) then host.hear("goodbye")
        end event)");
    // As "shared" the guest lives in a session of its own and says goodbye through the link when
    // the application ends. As "stay" the client gives himself to the server's ledger, then lets
    // the server end by making the file "served", and waits until his host is no longer valid. The
    // connectionend event tells the ledger whose connection is over.
    write("app.sra", application(R"(n_guest guest
        guest = create n_guest
        choose case commandline
        case "serve"
            guest.serve()
        case "shared"
            SharedObjectRegister("n_guest", "guest"); SharedObjectGet("guest", guest)
            guest.enter("ann")
        case "stay"
            guest.enter("bob")
            guest.host.meet(guest); guest.host.hear("served")
            do while IsValid(guest.host)
                Yield()
            loop
        end choose)") + R"(event connectionend; n_guest ledger
        SharedObjectGet("ledger", ledger); ledger.hear("end of " + userid)
        end event)");
    EXPECT_EQ(kxbuild().errors, "");
    const Outcome outcome =
        shell("export DISPLAY=; ./app serve & ./app shared; ./app stay; touch served; wait");
    EXPECT_EQ(outcome.errors, "");
    // This comes from the shared object of the first client, whose host on the server must still
    // have been there to hear it.
    EXPECT_TRUE(fs::exists(folder / "goodbye"));
    // The ledger was still able to hear of the last client's end while the server itself was
    // ending.
    EXPECT_TRUE(fs::exists(folder / "end of bob"));
}

// The build makes the window and the DataStore once, without an application.
TEST_F(Executables, BringTheirRowboardObjects) {
    // The query gives its one row without a table, so the choices need no database of their own.
    write("d_cities.srd", "rowboard 1\nquery \"select 7, '京都'\"\nfield id long\nfield name string\n");
    // d_cities and f_twice are named only inside this text, as choices and in a formula, and have
    // to be found there.
    write("d_items.srd", R"text(rowboard 1
        query "select city, price
               from item"
        field city long, choices from d_cities show name store id
        field price long
        formula doubled long, is "f_twice(price)"
    )text");
    write("p_copy.srp", "pipeline 1\nquery \"select price from item\"\ninto copied create\n");
    write("crosstab.srd", "rowboard 1\nfield a long\n"); // The engine has one of that name for itself.
    write("f_twice.srf", "global type f_twice from function_object\nend type\n"
                         "global function long f_twice (long n);\nreturn 2 * n\nend function\n");
    write("n_store.sru", "global type n_store from datastore\nstring dataobject = \"d_cities\"\nend type\n");
    write("w_main.srw", R"(global type w_main from window
        end type
        type rb_1 from rowboard within w_main
        string dataobject = "d_items"
        end type)");
    // The row's price of 20 gives a doubled value of 40, if the choice list knows the city.
    // Inserting a row returns 1. The Rowboard with field a adds 100, and the pipeline adds 2 for
    // its single row: 143. The name "crosstab" is put together at run time, so it isn't in the
    // script as a whole, and the application's own one has to be used.
    build(R"(rowboardchild cities
             datastore store
             pipeline pipe
             sqlca.database = "shop.db"; sqlca.dbparm = "create=1"; sqlca.autocommit = true
             connect;
             execute immediate "create table item as select 7 city, 20 price";
             Open(w_main)
             w_main.rb_1.SetTransObject(sqlca); w_main.rb_1.Retrieve(); w_main.rb_1.GetChild("city", cities)
             if cities.GetItemString(1, "name") = "京都" then result = w_main.rb_1.GetItemNumber(1, "doubled")
             Close(w_main)
             store = create n_store
             result += store.InsertRow(0)
             store.dataobject = "cross" + "tab"
             if store.Describe("fields") = "a" then result += 100
             pipe = create pipeline
             pipe.dataobject = "p_copy"
             if pipe.Start(sqlca, sqlca, store) = 1 then result += 2 * pipe.rowswritten)");
    fs::remove_all(folder / "sources");
    const Outcome outcome = shell("DISPLAY= ./app");
    EXPECT_EQ(outcome.status, 143) << outcome.errors;
}

// A build makes windows, user objects and DataStores to look at them, and no application that they could use.
TEST_F(Executables, AreBuiltWithoutTheScriptsOfTheirObjects) {
    // Each object counts when it is made and when it goes, through a transaction that exists only
    // in a running application.
    const std::string counted = "event constructor; sqlca.sqlnrows ++; end event\n"
                                "event destructor; sqlca.sqlnrows ++; end event\n";
    write("n_rows.sru", "global type n_rows from datastore\nend type\n" + counted);
    write("n_part.sru", "global type n_part from nonvisualobject autoinstantiate\nend type\n" + counted);
    write("w_main.srw", "global type w_main from window\nend type\n"
                        "type variables\nn_part part\nend variables\n"
                        "type rows from n_rows within w_main\nend type\n"
                        "type notes from richtextedit within w_main\nstring first = \"no file\"\nend type\n");
    // build expects no messages, so it also shows that no constructor has run there without sqlca.
    build("Open(w_main)\nClose(w_main)\nresult = sqlca.sqlnrows");
    // Two objects with two events each make 4. The window has to be closed first, as the
    // destructors count too.
    EXPECT_EQ(shell("DISPLAY= ./app").status, 4);
}

TEST_F(Executables, NeedSoundRowboardObjects) {
    write("app.sra", application(""));
    write("d_items.srd", "rowboard 1\n\nfield city lung\n");
    // The positions are row and column, both starting at 1. Each write below removes one mistake
    // and so brings up the next.
    EXPECT_TRUE(kxbuild().tells("sources/d_items.srd:3:1: unknown"));
    write("d_items.srd", "rowboard 1\nfield city long, choices from d_cities show name store id\n");
    // Column 31 is where the name d_cities begins.
    EXPECT_TRUE(kxbuild().tells("sources/d_items.srd:2:31: there is no Rowboard \"d_cities\""));
    write("d_cities.srd", "rowboard 1\nfield id long\nfield town string\n");
    EXPECT_TRUE(kxbuild().tells("sources/d_items.srd:2:45: there is no field \"name\""));
    write("d_cities.srd", "rowboard 1\nfield id long\nfield name string\n");
    write("n_store.sru", "global type n_store from datastore\nstring dataobject = \"d_lost\"\nend type\n");
    // The name is marked at its first letter, just after the quotation mark.
    EXPECT_TRUE(kxbuild().tells("sources/n_store.sru:2:22: there is no Rowboard \"d_lost\""));
    // None of the failed builds may leave a program behind.
    EXPECT_FALSE(fs::exists(folder / "app"));
}

// A missing picture of a list shows as one, while a picture control without its picture is a fault. The
// create event uses what only the running application has.
TEST_F(Executables, TellWhereTheirSourcesNameWhatIsNotThere) {
    // The window's create event reads a global variable, which nothing has filled while the window
    // is only being built.
    write("app.sra", "global variables\nn_state state\nend variables\n" + application("Open(w_main)"));
    write("n_state.sru", "global type n_state from nonvisualobject\nend type\n"
                         "type variables\nstring name\nend variables\n");
    write("w_main.srw", R"(global type w_main from window
end type
on w_main.create
title = state.name
this.tv_1 = create tv_1
end on
type tv_1 from treeview within w_main
string picturename[] = {"Custom007!", "leaf.png"}
end type
)");
    // A file without content gets a warning, and the build goes on.
    write("n_lost.udo", "");
    const Outcome warned = kxbuild();
    EXPECT_EQ(warned.status, 0) << warned.errors;
    EXPECT_TRUE(warned.tells("sources/n_lost.udo: warning: ")) << warned.errors;
    // The script's failure during the build is no more than a warning, because it may well succeed
    // once the application runs.
    EXPECT_TRUE(warned.tells("sources/w_main.srw:4:1: warning: this fails")) << warned.errors;
    // The position is that of the second name in the list. "Custom007!" before it brings no
    // complaint.
    EXPECT_TRUE(warned.tells("sources/w_main.srw:8:40: warning: there is no file \"leaf.png\""))
        << warned.errors;
    // The menu and the icon are both lost here, and the complaint about the menu is the one looked
    // for. It points at the quotation mark, in column 19.
    write("w_main.srw", "global type w_main from window\nstring icon = \"main.ico\"\n"
                        "string menuname = \"m_lost\"\nend type\n");
    EXPECT_TRUE(kxbuild().tells("sources/w_main.srw:3:19: ")) << kxbuild().errors;
    write("w_main.srw", "global type w_main from window\nstring icon = \"main.ico\"\nend type\n");
    // The output gets another name here. A lost icon is an error and not a warning, so the status
    // is 1.
    const Outcome failed = kxbuild("sources -o other");
    EXPECT_EQ(failed.status, 1);
    EXPECT_TRUE(failed.tells("sources/w_main.srw:2:16: there is no file \"main.ico\"")) << failed.errors;
}

// A build reads each group in a mode of its own, and writes it anew.
TEST_F(Executables, KeepWhatTheirGroupsDeclare) {
    write("s_point.srs", "global type s_point from structure\nlong x\nstring label\nend type\n");
    write("e_mood.srs", "global type e_mood enumerated\ncalm!, eager! = 7\nend type\n");
    // Shared variables, a structure, an enumerated default and an inner type all have to survive
    // being written and read again, since the descendants below rely on them.
    write("n_zero.sru", R"(shared variables
        string names[] = {"one", "two"}
        s_point origin
        end variables
        global type n_zero from nonvisualobject
        string title = "zero"
        e_mood mood = eager!
        end type
        public function string describe (); origin.x ++
        return title + names[2] + String(origin.x) + kind()
        end function
        public function string kind (); return "?"
        end function
        type part from nonvisualobject within n_zero
        long size = 4
        end type)");
    // The second kind calls the first through super, which must still find its ancestor after the
    // build.
    write("n_middle.sru", R"(global type n_middle from n_zero
        string title = "middle"
        end type
        type stage enumerated
        early!, late!
        end type
        public function string kind (); return "m" + super::kind()
        end function
        public function boolean is_late (stage now); return now = late!
        end function)");
    // Sorted by name, each of these classes comes before its ancestor, so the order of the files
    // can't be the order of the inheritance. Its create event makes the inner part that the first
    // ancestor declares.
    write("a_last.sru", R"(global type a_last from n_middle
        end type
        on a_last.create
        part = create part
        end on)");
    write("shop::n_spaced.sru", "namespace shop\nend namespace\n"
                                "global type n_spaced from nonvisualobject\nlong n = 5\nend type\n");
    // describe puts together "middle", "two", the origin's x after it has become 1, and "m?" from
    // the two kinds. If this and the mood are right, the result is 4 + 5 = 9. If is_late is wrong,
    // the script returns early with 0.
    build(R"(a_last last
             shop::n_spaced spaced
             last = create a_last
             spaced = create shop::n_spaced
             if not last.is_late(late!) then return
             if last.describe() = "middletwo1m?" and last.mood = eager! then result = last.part.size + spaced.n)");
    const Outcome outcome = shell("./app");
    EXPECT_EQ(outcome.status, 9) << outcome.errors;
}

TEST_F(Executables, AreMadeOfAllExamples) {
    for (const fs::path& example : fs::directory_iterator(KX_EXAMPLES)) {
        // These need a module, a host and a second process, and have tests of their own.
        static const std::set<fs::path> OTHERS = {"extension", "host", "remote"};
        // What is no folder in the examples is passed over as well.
        if (!fs::is_directory(example) || OTHERS.contains(example.filename()))
            continue;
        const Outcome built = kxbuild("'" + example.string() + "' -o example");
        EXPECT_EQ(built.errors, "");
        const auto is_window = [](const fs::path& file) {
            return file.extension() == ".srw";
        };
        // The default iterator in the middle is the end of the folder. A single window source is
        // enough to keep the example from being run, though it has been built.
        if (std::any_of(fs::directory_iterator(example), {}, is_window)) // It would wait for a user.
            continue;
        // Removing the program lets the next example be built under the same name. The status is
        // the program's own unless it succeeds and the removal fails.
        const Outcome outcome = shell("./example >output && rm example");
        EXPECT_EQ(outcome.status, 0) << example << outcome.errors;
        // An example may speak on either output, but it has to say something.
        EXPECT_TRUE(fs::file_size(folder / "output") || !outcome.errors.empty())
            << example << " says nothing";
    }
}

TEST_F(Executables, ServeEachOther) {
    EXPECT_EQ(kxbuild("'" KX_EXAMPLES "/remote/server' -o server").errors, "");
    EXPECT_EQ(kxbuild("'" KX_EXAMPLES "/remote/client' -o client").errors, "");
    // The folder's name is different for each run, so servers of tests that run at the same time
    // don't meet.
    const std::string pipe = folder.filename();
    // The client's output goes where it can be compared. Its success is needed before wait, which
    // then gives the server's status as that of the whole.
    const Outcome outcome = shell("./server " + pipe + " & ./client " + pipe + " >&2 && wait $!");
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.errors, "stranger gets error 50\n"
                              "4 apples cost 1.40, and 6 are left.\n"
                              "The server says: Only 6 apples are left.\n"
                              "2 clients; the other one is customer.\n"
                              "customer gets error 75\n"
                              "manager gets error 75\n");
}

// One program is both. The first client halts while it is connected, and the second one's call kills the
// server.
TEST_F(Executables, OutliveTheirPeers) {
    // Signal 9 ends the process at once, with no chance to tidy up or to answer the call.
    write("n_doom.sru", R"(global type n_doom from nonvisualobject
                           end type
                           type prototypes
                           function long raise (long signal) library "libc.so.6" alias for "raise"
                           function long serve (string d, string l, string a, string o, string t, ulong i) &
                               library "kxvm126.dll" alias for "DKXStartServer"
                           end prototypes
                           public function long die (); return raise(9)
                           end function)");
    // The server only sleeps after starting, long enough for both clients. Each client repeats its
    // attempt until the server answers, since it may start first. The one that halts leaves its
    // connection open, and the last one turns the failure of its call into the status.
    build(R"(connection link
             n_doom doom
             if commandline = "server" then
                 doom = create n_doom
                 doom.serve("NamedPipes", "", "doom", "PipeFolder=pipes", "", 0)
                 Sleep(300)
             end if
             link = create connection
             link.driver = "NamedPipes"; link.application = "doom"; link.options = "PipeFolder=pipes"
             do until link.ConnectToServer() = 0; Sleep(0); loop
             link.CreateInstance(doom)
             if commandline = "halt" then halt
             try; doom.die(); catch (runtimeerror e); result = e.number; end try)");
    // The second client runs only if the first has ended with 0. That it connects at all shows
    // that the server has outlived the first.
    const Outcome outcome = shell("./app server & ./app halt && ./app");
    // 55 is the number of the error that a caller gets when the process at the other end is gone.
    EXPECT_EQ(outcome.status, 55) << outcome.errors;
}

TEST_F(Executables, LeaveATraceThatCanBeReadElsewhere) {
    write("f_twice.srf", "global type f_twice from function_object\nend type\n"
                         "global function long f_twice (long n);\nreturn 2 * n\nend function\n");
    // Without an argument the program writes a trace, and with one it reads that file. The first
    // run returns without ending the trace, so the application's end has to complete it. The
    // library that isn't there must not hinder reading later. The nested call makes two hits of
    // f_twice, and space adds 10 for being known by name: 12.
    build(R"(profiling profile
             profileroutine routines[]
             long i
             if commandline = "" then
                 AddToLibraryList("patch") // which isn't there yet
                 TraceOpen("run.trace", clock!)
                 TraceEnableActivity(actprofile!)
                 TraceBegin("")
                 f_twice(f_twice(Len(Space(1))))
                 return
             end if
             profile = create profiling
             profile.SetTraceFileName(commandline)
             if profile.BuildModel() <> success! then result = 100
             profile.RoutineList(routines)
             for i = 1 to UpperBound(routines)
                 if routines[i].name = "f_twice(long) long" then result += routines[i].hitcount
                 if routines[i].name = "space(long) string" then result += 10
             next)");
    // Program and trace have both moved before the reading, so paths noted in the trace lead
    // nowhere any more.
    EXPECT_EQ(shell("./app && mkdir moved && mv app run.trace moved && moved/app moved/run.trace").status,
              12);
}

TEST_F(Executables, TellAnUncaughtError) {
    // The event's first row holds its head, so the throw is in row 5: declaration, creation and
    // message lie between.
    const auto thrower = [](const std::string& type) {
        return "event open;\n" + type + " e\ne = create " + type +
               "\ne.SetMessage('だめ')\nthrow e\nend event\n";
    };
    const std::pair<std::string, const char*> cases[] = {
        {"event open;\nlong none[]\nnone[1] = none[5]\nend event\n", "イベント open の 3 行目 (app"},
        {thrower("exception"), "exception: だめ イベント open の 5 行目 (app"},
        {thrower("runtimeerror"), "runtimeerror: だめ イベント open の 5 行目 (app"},
        {"event open;\nhalt close\nend event\nevent close;\nlong z\nz = 1 / z\nend event\n",
         "close の 3 行目"},
    };
    for (const auto& [events, message] : cases) {
        write("app.sra", "global type app from application\nend type\n" + events);
        EXPECT_EQ(kxbuild().errors, "");
        const Outcome outcome = shell("./app");
        EXPECT_EQ(outcome.status, 1);
        EXPECT_TRUE(outcome.tells("実行エラー (R0") && outcome.tells(message)) << outcome.errors;
    }
    // For a language without texts of its own the message is in English.
    const Outcome outcome = shell("LC_ALL=de_DE.UTF-8 ./app"); // the last of them
    EXPECT_TRUE(outcome.tells("(R0001)\nThe application has ended.\n\nError 1 in app.close, line 3:\n"))
        << outcome.errors;
}

// What it has committed stays, and so does the rest when it ends by itself.
TEST_F(Executables, LeaveNothingHalfDoneAfterAnUncaughtError) {
    // The count is taken before the insertion, so a run tells what earlier runs have left. The
    // table is committed first and stays in any case. The error comes when the new row is there
    // but not committed.
    write("app.sra", R"text(global type app from application
        end type
        event open
        long none[], count
        sqlca.database = "shop.db"; sqlca.dbparm = "create=1"
        connect;
        execute immediate "create table if not exists item (price integer)";
        commit;
        select count(*) into :count from item;
        insert into item values (1);
        if commandline = "fail" then none[1] = none[5]
        message.longparm = count
        end event
        event close
        disconnect;
        end event)text");
    EXPECT_EQ(kxbuild().errors, "");
    EXPECT_EQ(shell("./app fail").status, 1);
    // The failed run's row is gone, so this run counts 0. It then ends by itself, and its own row
    // is kept.
    EXPECT_EQ(shell("./app").status, 0);
    // The program counts 1, the row of the previous successful run, and nothing from the failure
    // in between.
    EXPECT_EQ(shell("./app fail; ./app").status, 1);
}

// One program is both. A client's pallet has two parcels, and `how` tells where he dies; only one who logs
// off, or whose posted calls complete the pallet, leaves something.
TEST_F(Executables, LeaveNothingHalfDoneForAClientWhoHasDied) {
    // add leaves a row uncommitted and finish commits. die ends the process in which the object
    // lives, so a call on the client's object takes the client away in the middle of the server's
    // work. The loops wait for the file "ended", which appears when the server has noticed the
    // client's end.
    write("n_pallet.sru", R"text(global type n_pallet from nonvisualobject
        end type
        type prototypes
        function long raise (long signal) library "libc.so.6" alias for "raise"
        end prototypes
        public subroutine add (); insert into parcel values (1);
        end subroutine
        public subroutine finish (); commit;
        end subroutine
        public subroutine load (n_pallet client); add(); client.die(); add(); finish()
        end subroutine
        public subroutine load_slowly (n_pallet client)
        add()
        try; client.die(); catch (runtimeerror e); end try
        do until FileExists("ended"); Yield(); loop
        client.die()
        add(); finish()
        end subroutine
        public subroutine outlive (n_pallet client, boolean finishes); add()
        try; client.die(); catch (runtimeerror e); end try
        post go_on(finishes)
        end subroutine
        public subroutine go_on (boolean finishes)
        do until FileExists("ended"); Yield(); loop
        add()
        if finishes then finish()
        end subroutine
        public subroutine die (); raise(9)
        end subroutine)text");
    // connectionend inserts a farewell row of its own before it makes the file "ended". This row
    // shares the fate of whatever is still open then, which is why the counts can be 0. The server
    // disconnects from the database before it serves, and runs until that file exists.
    write("app.sra", R"text(global type app from application
        end type
        type prototypes
        function long serve (string d, string l, string a, string o, string t, ulong i) &
            library "kxvm126.dll" alias for "DKXStartServer"
        end prototypes
        event open
        connection link
        n_pallet pallet, mine
        choose case commandline
        case "count"
            open_depot()
            select count(*) into :message.longparm from parcel;
            return
        case "server"
            open_depot()
            execute immediate "create table if not exists parcel (code integer)";
            execute immediate "delete from parcel";
            disconnect;
            serve("NamedPipes", "", "depot", "PipeFolder=pipes", "", 0)
            do until FileExists("ended"); Sleep(0); loop
            return
        end choose
        link = create connection
        link.driver = "NamedPipes"; link.application = "depot"; link.options = "PipeFolder=pipes"
        do until link.ConnectToServer() = 0; Sleep(0); loop
        link.CreateInstance(pallet)
        mine = create n_pallet
        choose case commandline
        case "between"; pallet.add(); mine.die()
        case "within"; pallet.load(mine)
        case "yielding"; pallet.load_slowly(mine)
        case "posted"; pallet.add(); pallet.post add(); pallet.post finish(); pallet.post add(); mine.die()
        case "outlived", "unfinished"; pallet.post outlive(mine, commandline = "outlived")
            do while true; Yield(); Sleep(0); loop
        case "logged_off"; pallet.add(); link.DisconnectServer()
        case "ended"; pallet.add()
        end choose
        end event
        private subroutine open_depot (); sqlca.database = "depot.db"; sqlca.dbparm = "create=1"
        connect;
        end subroutine
        event connectionbegin; open_depot()
        return connectprivilege!
        end event
        event connectionend; long file
        insert into parcel values (0);
        file = FileOpen("ended", linemode!, write!)
        FileClose(file)
        end event)text");
    EXPECT_EQ(kxbuild().errors, "");
    // The farewell row alone is 1. In "yielding" and "unfinished" it falls with the work that was
    // still going on, so nothing stays. In "posted" the commit keeps two parcels, the one after it
    // is lost, and the farewell makes 3. "outlived" commits its two parcels together with the
    // farewell. Logging off or ending in order keeps the one parcel and the farewell.
    const std::pair<const char*, int> cases[] = {{"between", 1},    {"within", 1},   {"yielding", 0},
                                                 {"posted", 3},     {"outlived", 3}, {"unfinished", 0},
                                                 {"logged_off", 2}, {"ended", 2}};
    for (const auto& [how, count] : cases) {
        // The old file has to go first, or the new server would end at once. wait lets the server
        // finish before the rows are counted, and the counting run gives the status.
        const Outcome outcome =
            shell("rm -f ended; ./app server & ./app '" + std::string(how) + "'; wait; ./app count");
        EXPECT_EQ(outcome.status, count) << how << outcome.errors;
    }
}

TEST_F(Executables, GoOnAfterAnErrorOfAnEventThatRanMeanwhile) {
    // The posted event runs during Yield, inside the try. Its error belongs to systemerror and not
    // to that catch, which would have set the result to 1.
    write("app.sra",
          application("post event fails()\ntry\nYield()\ncatch (throwable of_another)\nresult = 1\nend try\n"
                      "result += 2") +
              "event fails ();\nlong none[]\nnone[1] = none[5]\nend event\n"
              "event systemerror;\nresult += 10 * error.number\nend event\n");
    ASSERT_EQ(kxbuild().status, 0);
    // Error 3 gives 30 and the script goes on to add its 2.
    EXPECT_EQ(shell("./app").status, 32);
}

TEST_F(Executables, OutliveAFailedBuild) {
    build("result = 3");
    // In turn a script mistake, bytes that are no UTF-8, and a pointer whose file isn't there. All
    // are written to the same file, so one replaces the other.
    const std::pair<std::string, const char*> mistakes[] = {
        {"global type n_x from nonvisualobject\nend type\nevent constructor;\n  nothing = 1\nend event\n",
         "sources/n_x.sru:4:3: "},
        {"// fine\n// \x8A\xBF\n", "sources/n_x.sru:2:1: "},
        {"global type n_x from userobject\nstring pointer = \"lost.cur\"\nend type\n", "lost.cur"},
    };
    for (const auto& [source, message] : mistakes) {
        write("n_x.sru", source);
        const Outcome outcome = kxbuild();
        EXPECT_EQ(outcome.status, 1);
        EXPECT_TRUE(outcome.tells(message)) << outcome.errors;
    }
    // The program of the first build is still there and still works.
    EXPECT_EQ(shell("./app").status, 3);
    // The output may not replace one of the sources it is made from.
    EXPECT_TRUE(kxbuild("sources -o sources/app.sra").tells("is a source"));
    // The two names differ in nothing but capitals, and names of classes are the same without
    // regard to these.
    write("N_X.sru", "");
    EXPECT_TRUE(kxbuild().tells("but for case"));
}

TEST_F(Executables, HaveNoTwoClassesOfOneName) {
    write("app.sra", application(""));
    // Rowboards may share a name with the application, and with pipelines too, whatever the
    // capitals.
    write("app.srd", "rowboard 1\nfield a long\n");
    write("stock.srd", "rowboard 1\nfield a long\n");
    write("Stock.srp", "pipeline 1\nquery \"select a from b\"\ninto c append\n");
    EXPECT_EQ(kxbuild().errors, "");
    for (const auto& [file, other] : {std::pair("app.srw", "app.sra"), {"stock.srw", "stock.srd"}}) {
        // A window may share its name with neither. Each is removed again, so the next round has
        // only its own clash.
        write(file, "global type " + fs::path(file).stem().string() + " from window\nend type\n");
        const Outcome outcome = kxbuild();
        EXPECT_TRUE(outcome.tells("has the name of sources/") && outcome.tells(other)) << outcome.errors;
        fs::remove(folder / "sources" / file);
    }
    // A function may have a name that no class may: "Line" is refused below.
    write("line.srf", "global type line from function_object\nend type\n"
                      "global function long line ();\nreturn 2\nend function\n");
    EXPECT_EQ(kxbuild().errors, "");
    fs::remove(folder / "sources/line.srf");
    // These names belong to the engine itself, so the complaint is about the new class.
    for (const std::string name : {"error", "Line", "direction"}) {
        write(name + ".sru", "global type " + name + " from nonvisualobject\nend type\n");
        const Outcome outcome = kxbuild();
        EXPECT_TRUE(outcome.tells("sources/" + name + ".sru: has the name")) << outcome.errors;
        fs::remove(folder / "sources" / (name + ".sru"));
    }
}

TEST_F(Executables, AskForRoomWhereTemporaryFilesLie) {
    write("app.sra", application(""));
    // The size limit makes writing a file of any length fail. The signal that comes with it would
    // end the builder, so it is ignored, which the builder inherits, and the write returns an
    // error instead. TMPDIR puts the temporary files under the same limit.
    const Outcome outcome =
        shell("trap '' XFSZ && ulimit -f 1 && TMPDIR=. '" + (engine / "kxbuild").string() + "' sources");
    EXPECT_TRUE(outcome.tells("TMPDIR")) << outcome.errors;
    // The message must speak of the room and not put the blame on a source.
    EXPECT_FALSE(outcome.tells("source")) << outcome.errors;
}

TEST_F(Executables, AreBuiltFromTheFolderAbove) {
    fs::create_directory(folder / "sources/more");
    // The capitals of the extension don't matter. The application has the name of its folder, so
    // the program can't take that name beside it.
    write("sources.SRA", "global type sources from application\nend type\n"
                         "event open;\nmessage.longparm = f_two()\nend event\n");
    write("more/f_two.srf", "global type f_two from function_object\nend type\n"
                            "global function long f_two ();\nreturn 2\nend function\n");
    EXPECT_EQ(kxbuild().errors, "");
    // The program is put into the folder of that name instead. The function from the folder below
    // has been found as well.
    EXPECT_EQ(shell("sources/sources").status, 2);
    EXPECT_TRUE(kxbuild("sources -o /nonexistent/x").tells("No such file or directory"));
}

// Two applications share sources in a folder that both have a link to.
TEST_F(Executables, TakeEachLinkedFolderOnce) {
    fs::create_directory(folder / "shared");
    // The targets are relative to the folder that the link lies in. The third link leads back to
    // the sources, so following links without remembering them would never end.
    fs::create_directory_symlink("../shared", folder / "sources/first");
    fs::create_directory_symlink("../shared", folder / "sources/second");
    fs::create_directory_symlink("../sources", folder / "shared/back");
    write("first/f_two.srf", "global type f_two from function_object\nend type\n"
                             "global function long f_two ();\nreturn 2\nend function\n");
    build("result = f_two()");
    // Had the folder been read through both links, the function would have been there twice.
    EXPECT_EQ(shell("./app").status, 2);
}

TEST_F(Executables, ClearAwayWhatAKilledBuildLeft) {
    write("app.sra", application(""));
    // The name holds the number of this process, which is alive, so the draft counts as one in
    // use.
    const std::string live_draft = "app." + std::to_string(getpid()) + "-1.new";
    // The inner shell prints its number and has ended by the time the file is made, so this draft
    // belongs to nobody. The folder is what a builder leaves among its temporary files.
    shell("mkdir kxbuild-abcdef && touch kxbuild-abcdef/application.kxl.new app.$(sh -c 'echo $$')-1.new " +
          live_draft);
    // This folder has a similar name and also something of its own in it, and has to stay as it
    // is.
    shell("mkdir kxbuild-notes && touch kxbuild-notes/list kxbuild-notes/application.kxl.new");
    EXPECT_EQ(shell("TMPDIR=. '" + (engine / "kxbuild").string() + "' sources").errors, "");
    // The shell lists the names in order, so this also shows that nothing else has been left.
    EXPECT_EQ(shell("echo *.new kxbuild*/* >&2").errors,
              live_draft + " kxbuild-notes/application.kxl.new kxbuild-notes/list\n");
}

TEST_F(Executables, TakeThePlaceOfNothingElseUnlessToldTo) {
    write("app.sra", application("result = 3"));
    std::ofstream(folder / "app") << "a text";
    EXPECT_TRUE(kxbuild().tells("app: is there")) << "and still is";
    // The file still has its six letters, so the refusal came before anything was written.
    EXPECT_EQ(fs::file_size(folder / "app"), 6u);
    // Naming the output says that whatever is there may go.
    EXPECT_EQ(kxbuild("sources -o app").status, 0);
    // Now the place is taken by a program from an earlier build, which may be replaced without
    // being told to.
    EXPECT_EQ(kxbuild().errors, "");
    EXPECT_EQ(shell("./app").status, 3);
}

TEST_F(Executables, NeedAnApplication) {
    write("app.sra", "global type app from nonvisualobject\nend type\n");
    // The file's extension promises an application, but the type inside decides.
    const Outcome outcome = kxbuild();
    EXPECT_EQ(outcome.status, 1);
    EXPECT_TRUE(outcome.tells("app.sra: its type doesn't descend from application")) << outcome.errors;
}

TEST_F(Executables, AreRefusedWhenDamaged) {
    build("result = 3");
    ShrLibrary* library = shr_lib_open((folder / "app").u16string().c_str(), ShrLibMode::Update);
    // The entry is written over in place. The rest of the library stays whole, so the program
    // starts and fails only when it reads its own description.
    EXPECT_EQ(shr_lib_open_entry(library, OB_EXE_INFO_ENTRY, ShrLibMode::Update, nullptr), 0);
    // Ten units of two bytes each; the zero that ends the literal is not among them.
    shr_lib_write(library, u"\1app.apl\0\xFFFF", 20);
    EXPECT_EQ(shr_lib_close_entry(library), 0);
    shr_lib_close(library);
    const Outcome outcome = shell("./app");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_TRUE(outcome.tells("アプリケーションを参照できません")) << outcome.errors;
}

// The compiler's command is the one that docs/extensions.md gives.
TEST_F(Executables, UseAModuleBuiltAgainstTheInstalledHeader) {
    // The header and the library are used as installed, from a folder of the test's own. The
    // compiler's command is taken out of the document and evaluated, so PREFIX has to be set by
    // then. The second compilation has an empty input and includes the header alone, to see that
    // it stands on its own in C++20. At last the program is run from the root folder, where OLDPWD
    // still gives its place.
    const Outcome outcome =
        shell("cmake --install '" + engine.string() + "' --prefix usr >/dev/null && " +
              "cp -rL '" KX_EXAMPLES "/extension' . && PREFIX=$PWD/usr && cd extension && " +
              "eval \"$(grep '^c++ .*tally' '" KX_EXAMPLES "/../docs/extensions.md')\" && " +
              "c++ -std=c++20 -fsyntax-only -I\"$PREFIX/include\" -include kxi.h -x c++ /dev/null && " +
              "../usr/bin/kxbuild . && cd / && $OLDPWD/counting >&2");
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.errors, "new: to\nnew: be\nto: 2\nadd has refused a null\n");
}

// Hosts are compiled by that document's command too.
TEST_F(Executables, AreHostedByProgramsBuiltAgainstTheInstalledHeaders) {
    write("app.sra", "global type app from application\nend type\n"
                     "event open; tell('open ' + commandline)\nend event\n"
                     "event close; tell('close')\nend event\n");
    // The file is opened and closed for each message, so the text is out at once and stays in
    // order with what the host writes itself.
    write("tell.srf", "global type tell from function_object\nend type\n"
                      "global subroutine tell (string what); long output\n"
                      "output = FileOpen('/dev/stdout', linemode!, write!)\n"
                      "FileWriteEx(output, what)\nFileClose(output)\nend subroutine\n");
    // The window closes itself after a moment, so hosts that wait for it can go on without a user.
    write("w_step.srw", "global type w_step from window\nend type\n"
                        "event open; tell('step')\nTimer(0.01, this)\nend event\n"
                        "event timer; Close(this)\nend event\n");
    write("n_sum.sru", "global type n_sum from nonvisualobject\nend type\n"
                       "public function long of_numbers ();\nreturn 40 + 2\nend function\n");
#ifdef __SANITIZE_ADDRESS__
    const std::string sanitizers =
        " -fsanitize=address,undefined"; // The engine needs what it was built with.
#else
    const std::string sanitizers;
#endif
    // The command is the document's own, with the sanitizers appended inside the quotation marks
    // so that they are evaluated with it. It is used twice, both times in a folder that has a
    // host.cpp.
    const std::string compile =
        "eval \"$(grep '^c++ .*host' '" KX_EXAMPLES "/../docs/extensions.md')" + sanitizers + "\"";
    // First the example's host runs, then the test's own one. Both append to the same file, which
    // is checked as a whole, so the order of the steps shows in it.
    const Outcome outcome =
        shell("cmake --install '" + engine.string() + "' --prefix usr >/dev/null && PREFIX=$PWD/usr && " +
              "cp -rL '" KX_EXAMPLES "/host' example && cd example && " + compile + " && " +
              "../usr/bin/kxbuild . && ./host >>../output && cd .. && " +
              "cp '" KX_EXAMPLES "/../tests/tools/programs/hosting.cpp' host.cpp && " + compile + " && " +
              "usr/bin/kxbuild sources && ./host >>output");
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    const std::string told = (std::stringstream() << std::ifstream(folder / "output").rdbuf()).str();
    EXPECT_EQ(told,
              "The page is closed.\nruntime: 1\nsum: 42\nopen \nclose\napplication: 1\nstep\nwindow: 1\n"
              "step\nform: 1\nits window: 1\nopen help\nhelper: 0\n");
}

TEST_F(Executables, FindTheEngineOrSayThatItIsMissing) {
    write("app.sra", application("result = 3"));
    // The installation goes below the test's folder, where parts of it can be taken away.
    const Outcome installed = shell("cmake --install '" + engine.string() + "' --prefix usr >/dev/null");
    ASSERT_EQ(installed.status, 0) << installed.errors;
    // The program is in another place than the engine and finds it through what the builder has
    // entered.
    EXPECT_EQ(shell("usr/bin/kxbuild -o tool sources && ./tool").status, 3);
    // The engine has left its place, but the program has come along and finds it beside itself.
    EXPECT_EQ(shell("mv usr/lib*/kxvm126 away && mv tool away && away/tool").status, 3);
    // Now it is neither beside the program nor in its old place. If the program still runs, it has
    // found one that the machine has, and there is nothing to test.
    if (shell("mv away/tool . && ./tool").status == 3)
        GTEST_SKIP() << "this machine has an engine installed";
    const Outcome outcome = shell("./tool");
    // The shell uses the same status for a command that it can't find.
    EXPECT_EQ(outcome.status, 127);
    EXPECT_TRUE(outcome.tells("libkxvm126.so is missing")) << outcome.errors;
}

// The row engine is loaded with the first DataStore.
TEST_F(Executables, StayWithTheirEngineWhenANewerOneTakesItsPlace) {
    // The script replaces the row engine's file before it makes the first DataStore, the moment at
    // which that engine is needed. InsertRow returns 1, so the result is 3 if the row engine that
    // fits is in use.
    build(R"(datastore rows
             FileDelete("libkxrbe126.so")
             FileCopy("other", "libkxrbe126.so")
             rows = create datastore
             if rows.Create("rowboard 1~nfield a long") = 1 then result = rows.InsertRow(0) + 2)");
    // The engine's files are linked beside the program, so that it takes them from there and the
    // script deletes a link, not the file of the build.
    for (const fs::directory_entry& file : fs::directory_iterator(engine)) {
        if (const std::string name = file.path().filename(); name.ends_with(".so") || name.ends_with(".kxl"))
            fs::create_symlink(file.path(), folder / name);
    }
    std::ofstream(folder / "other") << "an incompatible one";
    const Outcome outcome = shell("./app");
    EXPECT_EQ(outcome.status, 3) << outcome.errors;
    // The replacement has 19 letters. It is there under the engine's name, so the program has run
    // in spite of it.
    EXPECT_EQ(fs::file_size(folder / "libkxrbe126.so"), 19u);
}

// The folder that a program's builder has entered into it may have become anybody's.
TEST_F(Executables, TakeNoEngineThatOthersCanHavePlaced) {
    build("result = 3");
    // The length is given because the mark ends with a zero, which would otherwise be cut off.
    constexpr std::string_view MARK("kx-engine-home:\0", 16);
    std::string bytes = (std::stringstream() << std::ifstream(folder / "app").rdbuf()).str();
    // The path needs a zero at its end, since it overwrites the start of whatever path was there.
    const std::string planted = (folder / "planted").string() + '\0';
    const size_t at = bytes.find(MARK);
    ASSERT_NE(at, bytes.npos);
    // The new path covers as many bytes as it has, so nothing behind it moves. Opening the file
    // empties it, which is why its bytes were read beforehand.
    std::ofstream(folder / "app") << bytes.replace(at + MARK.size(), planted.size(), planted);
    // One file is there and the other is named as lacking: the folder from the program is used,
    // and both files are needed.
    EXPECT_TRUE(shell("mkdir planted && touch planted/libkxvm126.so && ./app").tells("planted/kxvm126.kxl"));
    // With both there the engine is tried, and fails because the files are empty. The message
    // serves below as the sign that this folder was used.
    EXPECT_TRUE(shell("touch planted/kxvm126.kxl && ./app").tells("can't be loaded"));
    std::vector<const char*> changes = {"chmod o+w planted"};
    if (geteuid() == 0) // Only root can give a folder away.
        changes.push_back("chmod o-w planted && chown 12345 planted");
    for (const char* change : changes) {
        // Each change alone makes the folder one that others can fill, by its permissions or by
        // its owner. The second takes back the first, so that only the owner is left to object to.
        const Outcome outcome = shell(std::string(change) + " && ./app");
        EXPECT_FALSE(outcome.tells("can't be loaded")) << change;
        EXPECT_TRUE(outcome.status == 3 || outcome.tells("not taken"))
            << change; // or there is an installed one
    }
    // The program now lies below that folder, beside whose engine it has been put. Then the engine
    // is tried again, whatever the folder's owner or permissions.
    EXPECT_TRUE(
        shell("mkdir planted/apps && mv app planted/apps && planted/apps/app").tells("can't be loaded"));
}

// An installed one lies in a folder of the administrator's.
TEST_F(Executables, LogWhereTheirUserCanWrite) {
    build("result = 3");
    // A folder stands where the log beside the program would be, so it can't be written there,
    // even by root.
    EXPECT_EQ(shell("mkdir app.dbg away && cd away && ../app /KXDEBUG").status, 3);
    // The log has gone to the working folder instead.
    EXPECT_TRUE(shell("cat away/app.dbg >&2").tells("Executing event OPEN for class APP"));
}

TEST_F(Executables, WriteOnlyWhereTheyAreToldTo) {
    // The file is opened before the message box, while all three standard channels are closed. It
    // could then get one of their numbers, and what is meant for the error output would end up in
    // it.
    build(R"(long file
             file = FileOpen("data", linemode!, write!)
             MessageBox("A title", "A text")
             FileWriteEx(file, "data")
             FileClose(file))");
    // Nothing but the script's own text and line end may be in the file.
    EXPECT_EQ(shell("DISPLAY= ./app <&- >&- 2>&-; cat data >&2").errors, "data\r\n");
}

// The signal comes once the application has made the file "ready". Its notes tell who was closed.
TEST_F(Executables, EndInOrderWhenTheSessionOfTheirUserEnds) {
    write("f_note.srf", R"(global type f_note from function_object
        end type
        global subroutine f_note (string file, string text); long number
        number = FileOpen(file, linemode!, write!, shared!, append!)
        FileWriteEx(number, text)
        FileClose(number)
        end subroutine)");
    // The window refuses to close by returning 1, and asks through a window of its own. At the end
    // of the session neither may hold it up: the window isn't answered, which leaves the text
    // after "main" empty, and the close event runs all the same.
    write("w_main.srw", R"(global type w_main from window
        end type
        event open; Open(w_part, this); f_note("ready", ""); end event
        event closequery; OpenWithParm(w_ask, "yes"); f_note("notes", "asked: main" + message.stringparm); return 1; end event
        event close; f_note("notes", "main"); end event)");
    // The script asks in a loop until the answer is no. At the end of the session the open
    // question and the next one are both answered with 2, which ends the loop, while the question
    // of closequery gets its first button.
    write("w_work.srw", R"(global type w_work from window
        event delete ( )
        end type
        event open; Post event delete(); end event
        event delete
        f_note("ready", "")
        do until MessageBox("Delete", "This?", question!, yesno!) = 2
            Sleep(0)
        loop
        f_note("notes", "others deleted: " + String(MessageBox("Delete", "Others?", question!, yesno!)))
        end event
        event closequery; f_note("notes", "saved: " + String(MessageBox("Save", "It?", question!, yesno!))); end event)");
    // Disconnecting would commit what is open, and this destructor runs when the session ends.
    write("n_other.sru", R"(global type n_other from nonvisualobject
        end type
        type variables
        transaction made
        end variables
        event destructor; disconnect using made; end event)");
    write("w_ask.srw", R"(global type w_ask from window
        windowtype windowtype = response!
        end type)");
    write("w_part.srw", R"(global type w_part from window
        windowtype windowtype = popup!
        end type
        event closequery; f_note("notes", "asked: part " + String(MessageBox("Save?", "", question!, yesno!))); end event
        event close; f_note("notes", "part " + String(MessageBox("Save?", "", question!, yesno!, 2))); end event)");
    // Three connections, held by sqlca, by a local variable and by an object, each have a
    // committed row and one that isn't. The close event counts all three again and notes the
    // highest number, so a 1 says that none has kept its second row.
    write("app.sra", R"text(global type app from application
        end type
        public function transaction connected (string file)
        transaction made
        made = create transaction
        made.database = file; made.dbparm = "create=1"
        connect using made;
        execute immediate "create table if not exists item as select 1 price" using made;
        commit using made;
        return made
        end function
        event open
        transaction own // These end with this script.
        n_other other
        sqlca.database = "shop.db"; sqlca.dbparm = "create=1"
        connect;
        if commandline = "windows" then
            Open(w_main)
            return
        elseif commandline = "deleting" then
            Open(w_work)
            return
        elseif commandline = "closing" then
            return
        end if
        execute immediate "create table if not exists item as select 1 price";
        commit;
        execute immediate "insert into item values (2)";
        own = connected("own.db")
        execute immediate "insert into item values (2)" using own;
        other = create n_other
        other.made = connected("other.db")
        execute immediate "insert into item values (2)" using other.made;
        f_note("ready", "")
        if commandline = "sleeping" then Sleep(3600)
        do while true; loop
        end event
        event close
        long count, own_count, other_count
        transaction own, other
        if CommandParm() = "closing" or CommandParm() = "asking" then f_note("notes", "kept: " + String(MessageBox("Closing", "Keep it?", question!, yesno!)))
        select count(*) into :count from item;
        own = connected("own.db")
        select count(*) into :own_count from item using own;
        other = connected("other.db")
        select count(*) into :other_count from item using other;
        f_note("notes", "application " + String(Max(count, Max(own_count, other_count))))
        message.longparm = 7
        end event)text");
    EXPECT_EQ(kxbuild().errors, "");
    // The signal is sent once the file is there, so the script is known to be at work. The notes
    // lose their carriage returns and are sorted, as the order of windows doesn't matter. The
    // program's status is kept aside, since the commands after it would replace it.
    const std::string run = "rm -f ready notes; ./app $MODE & until [ -e ready ]; do sleep 0.01; done; "
                            "kill $!; wait $!; status=$?; tr -d '\\r' <notes | sort >&2; exit $status";
    // One script never lets go of the processor and the other sleeps for an hour, and both have to
    // stop.
    for (const char* mode : {"working", "sleeping"}) {
        const Outcome scripts = shell("DISPLAY= MODE=" + std::string(mode) + "; " + run);
        EXPECT_EQ(scripts.status, 7) << mode;
        EXPECT_TRUE(scripts.tells("application 1")) << mode << scripts.errors;
    }
    const Outcome windows = shell("DISPLAY= MODE=windows; " + run);
    EXPECT_EQ(windows.status, 7);
    // The last digits are answers: the first question of w_part gets its first button and the
    // second, which names button 2 as its default, gets that one.
    EXPECT_TRUE(windows.tells("application 1\nasked: main\nasked: part 1\nmain\npart 2\n")) << windows.errors;

    // Nothing more is done that its user would have been asked for.
    const std::string refused = "application 1\nothers deleted: 2\nsaved: 1\n";
    const Outcome before_a_question = shell("DISPLAY= MODE=deleting; " + run);
    EXPECT_TRUE(before_a_question.tells(refused)) << before_a_question.errors;
    // Programs started without an empty DISPLAY have a screen from here on.
    VirtualDesktop desktop;
    // The first question of all, which opens the display, comes when nobody is to be asked any more.
    const Outcome first_question = shell("MODE=asking; " + run);
    EXPECT_EQ(first_question.status, 7);
    EXPECT_TRUE(first_question.tells("application 1\nkept: 1\n")) << first_question.errors;
    fs::remove(folder / "notes");
    // exec puts the program in the place of the shell, so the number in the file is the program's.
    const std::string start = "cd " + folder.string() + " && echo $$ >id && exec ./app ";
    {
        // The signal comes when the application is closing already.
        ChildProcess app({"sh", "-c", start + "closing"});
        // Waiting for the question's window makes sure that the signal comes while it is open.
        desktop.with_window("Closing", "windowfocus --sync");
        shell("kill $(cat id)");
        EXPECT_EQ(app.finish().first, 7);
        // An open question is answered with 2 when the signal comes, while one asked afterwards
        // got 1 above. The notes aren't sorted, because here the answer has to come before the
        // count.
        EXPECT_EQ(shell("tr -d '\\r' <notes >&2; rm notes").errors, "kept: 2\napplication 1\n");
    }
    ChildProcess app({"sh", "-c", start + "deleting"});
    desktop.with_window("Delete", "windowfocus --sync");
    // The display goes away without a signal, and the outcome has to be the same as with one.
    desktop.end_server();
    app.finish();
    EXPECT_EQ(shell("tr -d '\\r' <notes | sort >&2").errors, refused);
}

// The last of these objects takes one connection along, which commits. The other stays.
TEST_F(Executables, KeepWhatDestructorsDoWhenTheSessionOfTheirUserEnds) {
    // The first insertion goes through a connection that the objects share, the second through the
    // application's own.
    write("n_guest.sru", R"text(global type n_guest from nonvisualobject
        end type
        type variables
        transaction hall
        end variables
        event destructor
        execute immediate "insert into item values ('left')" using hall;
        execute immediate "insert into item values ('said')";
        end event)text");
    // The rows "half done" are open in both databases when the signal comes. They have to be
    // undone before the destructors run, so that what these insert can be kept without them. The
    // close event reads one database through sqlca, then connects to the other, which works out
    // only if the last object has finished with it.
    write("app.sra", R"text(global type app from application
        end type
        event open
        n_guest guests[3]
        transaction hall
        long i
        hall = create transaction
        hall.database = "hall.db"; hall.dbparm = "create=1"
        connect using hall;
        execute immediate "create table item (what varchar(10))" using hall;
        commit using hall;
        sqlca.database = "yard.db"; sqlca.dbparm = "create=1"
        connect;
        execute immediate "create table item (what varchar(10))";
        commit;
        for i = 1 to 3
            guests[i] = create n_guest
            guests[i].hall = hall
        next
        execute immediate "insert into item values ('half done')" using hall;
        execute immediate "insert into item values ('half done')";
        FileClose(FileOpen("ready", linemode!, write!))
        do while true; loop
        end event
        event close; string left, said
        select group_concat(what) into :said from item;
        disconnect;
        sqlca.database = "hall.db"
        connect;
        select group_concat(what) into :left from item;
        MessageBox("kept", left + " " + said)
        end event)text");
    EXPECT_EQ(kxbuild().errors, "");
    const Outcome run = shell("DISPLAY= ./app & until [ -e ready ]; do sleep 0.01; done; kill $!; wait $!");
    // Each of the three objects has added its row to both databases. Without a display the message
    // box writes to the error output, where this finds it.
    EXPECT_TRUE(run.tells("left,left,left said,said,said")) << run.errors;
    EXPECT_FALSE(run.tells("half done")) << run.errors;
}

TEST_F(Executables, OfferTheirClassesOnceTheseAreRegistered) {
    // The settings go to a file in the test's folder, and not to those of the user. The programs
    // inherit the variable.
    setenv("KX_SETTINGS", (folder / "settings").c_str(), true);
    write("n_sum.sru", "global type n_sum from nonvisualobject\nend type\n"
                       "public function long add (long a, long b);\nreturn a + b\nend function\n");
    // With an argument the program writes a registration file for its own class, through an object
    // that the engine offers. Without one it asks for the class by the registered name and adds 3
    // and 4.
    build(R"(oleobject server
             string id
             server = create oleobject
             if commandline = "" then
                 result = server.ConnectToNewObject("Test.Sum")
                 if result = 0 then result = server.add(3, 4)
                 return
             end if
             server.ConnectToNewObject("Korvex.Application")
             server.LibraryList = GetLibraryList()
             server.GenerateGUID(ref id)
             result = server.GenerateRegFile(id, "n_sum", "Test.Sum", 1, 0, "Sums", "sum.reg"))");
    // The engine's own object has to be registered first, as the next step makes use of it.
    EXPECT_EQ(kxbuild("--register").status, 0);
    EXPECT_EQ(shell("./app write").status, 0);
    // Only after this does the name "Test.Sum" lead to the class in the program.
    EXPECT_EQ(kxbuild("--register sum.reg").status, 0);
    EXPECT_EQ(shell("./app").status, 7);
    EXPECT_TRUE(kxbuild("--register app").tells("app: is no registration file"));
    // The variable belongs to the test process and would reach the tests that follow.
    unsetenv("KX_SETTINGS");
}

} // namespace
