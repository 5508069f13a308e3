/*
 * Builds an application that creates service objects without using them, and checks its thread
 * count and the libraries the loader reports.
 */
#include "services/application.h"

namespace {

using StartUp = ApplicationTest;

TEST_F(StartUp, AnApplicationThatUsesNoServiceLoadsNone) {
    // After "Threads:" and a tab the number begins at character 10, hence Mid(line, 10).
    build("app", R"(mailsession post_office
        twsync sync
        integer file
        string line
        post_office = create mailsession
        sync = create twsync
        file = FileOpen("/proc/self/status")
        do while FileRead(file, line) > 0
            if Left(line, 8) = "Threads:" then say(Mid(line, 10))
        loop)");
    // Its own thread, and the one that waits for SIGTERM.
    EXPECT_EQ(Command("LD_DEBUG=files ./app 2>loaded").rest(), "2");
    const std::string loaded = read("loaded");
    // This match proves that the log has content; an empty one would pass the checks below.
    EXPECT_NE(loaded.find("kxvm126"), loaded.npos);
    for (const char* library : {"libcups", "kxmail", "libgmime", "libcurl", "libcairo"})
        EXPECT_EQ(loaded.find(library), loaded.npos) << library;
    EXPECT_EQ(Command("ls -d kx-dde* 2>/dev/null").rest(), "");
}

} // namespace
