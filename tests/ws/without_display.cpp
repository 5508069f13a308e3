// What a process does that has neither a display nor a test door. Each test runs in a process of its own.
#include "ws/dialogs/ws_message_box.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_icon.h"
#include "ws/draw/ws_painter.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

// Runs windows in a process that has no display, and checks that they load no graphics needlessly,
// warn once and don't wait for anybody. Each test packs its work into a lambda that a death test
// runs in a child process, so that its environment and loaded libraries don't touch the other
// tests. The lambda's result becomes the exit code, so 1 means success here, and the pattern is
// matched against what the child wrote to the standard error stream.
class WithoutDisplay : public testing::Test {
public:
    // In this style the child starts the program anew instead of going on from a fork, so it
    // doesn't inherit what this process has loaded or which threads it has.
    WithoutDisplay() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    static WsWindow create(uint32_t style, const WsRect& rect) {
        // This has to come before the first window, or the child would find the display of whoever
        // runs the tests.
        unsetenv("DISPLAY");
        ws_register_class(
            {u"bare", ws_default_proc, 0, 0, ws_stock_cursor(IDC_ARROW), ws_system_brush(COLOR_WINDOW)});
        return ws_create_window({u"bare", u"", nullptr, style, 0, rect});
    }

    static bool maps_graphics() {
        // The kernel lists each mapped file here with its path, so a loaded library is found by a
        // part of its name.
        std::ifstream maps("/proc/self/maps");
        const std::string all(std::istreambuf_iterator<char>(maps), {});
        return std::ranges::any_of(std::array{"kxgfx", "libcairo", "libpango", "libX11", "pixbuf"},
                                   [&](const char* name) { return all.find(name) != all.npos; });
    }
};

TEST_F(WithoutDisplay, AMessageWindowLoadsNothing) {
    const auto run = [] {
        return ws_destroy_window(create(0, {})) && !ws_user_is_present() && !maps_graphics();
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true), "^$");
}

TEST_F(WithoutDisplay, WindowsWarnOnceAndWaitForNobody) {
    const auto run = [] {
        create(WS_POPUP | WS_VISIBLE, {0, 0, 10, 10});
        create(WS_POPUP | WS_VISIBLE, {0, 0, 10, 10});
        // The condition never comes true, so the run ends only because no user can be expected. It
        // then reports false.
        return !ws_run_until([] { return false; });
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true),
                "^There is no display, so windows aren't visible.\n$");
}

// They are asked to paint, but what they draw goes nowhere, and loads nothing. Whoever prints them gets their
// picture.
TEST_F(WithoutDisplay, WindowsPaintForNobodyAndPrint) {
    // The procedure captures nothing, so that it can serve as a function pointer. Its count is
    // therefore static.
    static int paints = 0;
    const auto procedure = [](WsWindow window, uint32_t message, uintptr_t first, intptr_t second) {
        if (message == WM_PAINT) {
            const WsPaint paint(window);
            WsPainter(paint.dc()).text(u"unseen", paint.rect(), ws_rgb(0, 0, 0), 0);
            ++paints;
        }
        return ws_default_proc(window, message, first, second);
    };
    const auto run = [&] {
        unsetenv("DISPLAY");
        ws_register_class({u"painting", procedure, 0, 0, 0, ws_system_brush(COLOR_WINDOW)});
        const WsWindow window =
            ws_create_window({u"painting", u"", nullptr, WS_POPUP | WS_VISIBLE, 0, {0, 0, 90, 20}});
        ws_update_window(window);
        // This must be looked at before the offscreen picture is made, since real drawing may load
        // the libraries.
        const bool is_unseen = paints == 1 && !maps_graphics();
        const WsOffscreen picture({90, 20});
        ws_print_window(window, picture.dc(), PRF_CLIENT | PRF_ERASEBKGND);
        // The last pixel lies far from the short text, so it shows the background that printing
        // has erased with.
        return is_unseen && ws_get_pixel(picture.dc(), {89, 19}) == ws_color(COLOR_WINDOW);
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true), "");
}

// The session ends just before their thread would wait, and again while they are asked, as when the display
// goes then.
TEST_F(WithoutDisplay, WindowsAreAskedOnceAboutTheSessionsEnd) {
    // It starts with the other answer, so that IDYES can only come from the box, which writes its
    // text and answers by itself.
    static WsAnswer answer = IDNO;
    const auto procedure = [](WsWindow window, uint32_t message, uintptr_t first, intptr_t second) {
        if (message == WM_QUERYENDSESSION) {
            ws_end_session();
            answer = ws_message_box(window, u"Save it?", u"Notes", MB_YESNO);
        }
        return ws_default_proc(window, message, first, second);
    };
    const auto run = [&] {
        unsetenv("DISPLAY");
        ws_register_class({u"asking", procedure});
        ws_create_window({u"asking", u"", nullptr, WS_POPUP, 0, {}});
        int looks = 0; // The second comes when no message has been found.
        // The run must return false although its condition never holds: the end of the session
        // stops it. The box's text is expected just once, so the second end, from inside the
        // question, doesn't ask again.
        return !ws_run_until([&] {
            if (++looks == 2)
                ws_end_session();
            return false;
        }) && answer == IDYES;
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true), "^Notes\nSave it\\?\n$");
}

// Boxes in place of letters tell nobody what is missing.
TEST_F(WithoutDisplay, TextsWithoutAFontWarnOnce) {
    const auto run = [] {
        // The variable has to be set already, because the file without fonts is looked for beside
        // the usual one.
        const std::filesystem::path usual = std::getenv("FONTCONFIG_FILE");
        setenv("FONTCONFIG_FILE", (usual.parent_path() / "no_fonts.conf").c_str(), true);
        const WsOffscreen picture({90, 20});
        // Two texts are drawn, but the pattern allows a single line of warning.
        for (const char16_t* text : {u"one", u"two"})
            WsPainter(picture.dc()).text(text, {0, 0, 90, 20}, ws_rgb(0, 0, 0), 0);
        return true;
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true), "^There are no fonts[^\n]*\n$");
}

} // namespace
