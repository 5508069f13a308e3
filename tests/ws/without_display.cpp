// What a process does that has neither a display nor a test door. Each test runs in a process of its own.
#include "ws/draw/ws_icon.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

class WithoutDisplay : public testing::Test {
public:
    WithoutDisplay() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    static WsWindow create(uint32_t style, const WsRect& rect) {
        unsetenv("DISPLAY");
        ws_register_class(
            {u"bare", ws_default_proc, 0, 0, ws_stock_cursor(IDC_ARROW), ws_system_brush(COLOR_WINDOW)});
        return ws_create_window({u"bare", u"", nullptr, style, 0, rect});
    }

    static bool maps_graphics() {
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

TEST_F(WithoutDisplay, WindowsPaintWarnOnceAndWaitForNobody) {
    const auto run = [] {
        create(WS_POPUP | WS_VISIBLE, {0, 0, 10, 10});
        const WsWindow window = create(WS_POPUP | WS_VISIBLE, {0, 0, 10, 10});
        return !ws_run_until([] { return false; }) &&
               ws_get_pixel(ws_client_dc(window), {}) == ws_color(COLOR_WINDOW);
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(true),
                "^There is no display, so windows aren't visible.\n$");
}

} // namespace
