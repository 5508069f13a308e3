// The example of that name, as an executable that a user works with real keys and clicks.
#include "os/os_module.h"
#include "support/child_process.h"
#include "support/virtual_desktop.h"
#include "support/working_folder.h"

namespace fs = std::filesystem;

namespace {

std::string contents(const fs::path& file) {
    return (std::stringstream() << std::ifstream(file).rdbuf()).str();
}

// Writes the executable to the current folder, so each test puts its WorkingFolder in place first.
// A failed assertion leaves this function alone, which is why the callers wrap it in
// ASSERT_NO_FATAL_FAILURE.
void build() {
    // Two steps up from the test program's path: /out/tests/run gives /out, where kxbuild lies.
    const fs::path engine = fs::path(os_program_path()).parent_path().parent_path();
    ASSERT_EQ(ChildProcess({engine / "kxbuild", KX_EXAMPLES "/notes", "-o", "notes"}).finish(),
              std::pair(0, std::string()));
}

TEST(Notes, AreTypedAndSavedOnADesktop) {
    const WorkingFolder folder;
    ASSERT_NO_FATAL_FAILURE(build());

    VirtualDesktop desktop;
    ChildProcess notes({"./notes"});
    desktop.with_window("Notes", "windowfocus --sync");
    desktop.type("Café 漢");
    desktop.press("Tab Down");
    desktop.with_window("Notes", "mousemove --window %1 300 300 click 1");
    desktop.type("Beans");

    desktop.press("ctrl+q");
    desktop.with_window("Unsaved note", "windowfocus --sync");
    desktop.press("Return");
    desktop.with_window("Save the note", "windowfocus --sync");
    desktop.type("first");
    desktop.press("Return");

    EXPECT_EQ(notes.finish(), std::pair(0, std::string()));
    // "Ideas" is what Tab and Down chose; without them the line is "Home", as in the next test.
    // The accent and the Chinese character check that text gets from the keyboard to the file
    // unharmed.
    EXPECT_EQ(contents("first.note"), "Café 漢\nIdeas\nfalse\nfalse\nBeans");
}

TEST(Notes, AreKeptWhenTheirUserLogsOutWithoutAnAnswer) {
    const WorkingFolder folder;
    ASSERT_NO_FATAL_FAILURE(build());
    std::filesystem::create_directory("home");
    setenv("HOME", std::filesystem::absolute("home").c_str(), true);
    // Number 1 is taken, so the new note has to become number 2 and leave this text as it is.
    std::ofstream("home/Unsaved note 1.note") << "older";

    VirtualDesktop desktop;
    ChildProcess notes({"./notes"});
    desktop.with_window("Notes", "windowfocus --sync");
    desktop.type("Tea");
    desktop.press("ctrl+q");
    desktop.with_window("Unsaved note", "windowfocus --sync");
    desktop.end_server();

    EXPECT_EQ(notes.finish().first, 0);
    EXPECT_EQ(contents("home/Unsaved note 1.note"), "older");
    EXPECT_EQ(contents("home/Unsaved note 2.note"), "Tea\nHome\nfalse\nfalse\n");
}

} // namespace
