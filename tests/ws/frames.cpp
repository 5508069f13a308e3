// Frames, captions and scroll bars, as the user meets them.
#include "support/window_test.h"
#include "ws/ws_menu.h"

namespace {

// Drives windows with a simulated mouse and keyboard and checks their measures, hit codes and
// pixels, or the scroll codes they send. A press on a caption, an edge or a bar may hold the
// program in a loop until the button is up, so push and pull hand the later steps to meanwhile
// first and press last. The scroll bar tests build on the same helpers and add a handler that
// moves the bar and keeps its codes. Points given with window 0 are screen coordinates.
class Frames : public WindowTest {
protected:
    static WsHit hit(WsWindow window, WsPoint on_screen) {
        return static_cast<WsHit>(ws_send(window, WM_NCHITTEST, 0, ws_pack(on_screen)));
    }

    // The middle of the caption's nth button from the right.
    static WsPoint button(WsWindow window, int32_t nth) {
        // Counted from the right edge, so it holds for a maximized window too. With the right edge
        // at 408, the centres are at 392, 368 and 344, where the hit test below expects close,
        // maximize and minimize.
        const WsRect rect = ws_window_rect(window);
        return {rect.right - 16 - 24 * nth, rect.top + 12};
    }

    void push(WsPoint point) {
        meanwhile([this] { mouse_up(); });
        mouse_down(0, point);
    }

    void pull(
        WsPoint from, WsPoint to, std::function<void()> before_release = [] {}) {
        // The move and the release are two steps, so that before_release runs after the move and
        // with the button still down. That is how a test presses Escape in the middle of a drag.
        meanwhile([=, this] { move_to(0, to); });
        meanwhile([=, this] {
            before_release();
            mouse_up();
        });
        mouse_down(0, from);
    }
};

TEST_F(Frames, EachStyleTakesItsRoom) {
    // The client is given relative to the window's outer corner. WS_CAPTION takes 3 on each side
    // and 18 more on top, which makes 21; the sizing tool window takes 4 and 15, which makes 19. A
    // bar takes 16, so a border and a bar leave 200 - 1 - 16 = 183.
    const struct {
        uint32_t style;
        uint32_t ex_style;
        WsRect client;
    } cases[] = {
        {0, 0, {0, 0, 200, 100}},
        {WS_BORDER, 0, {1, 1, 199, 99}},
        {0, WS_EX_CLIENTEDGE, {2, 2, 198, 98}},
        {0, WS_EX_DLGMODALFRAME, {3, 3, 197, 97}},
        {WS_CAPTION, 0, {3, 21, 197, 97}},
        {WS_CAPTION | WS_THICKFRAME, WS_EX_TOOLWINDOW, {4, 19, 196, 96}},
        {WS_BORDER | WS_VSCROLL | WS_HSCROLL, 0, {1, 1, 183, 83}},
        {WS_VSCROLL, WS_EX_LEFTSCROLLBAR, {16, 0, 200, 100}},
    };
    for (const auto& [style, ex_style, client] : cases) {
        const WsWindow child = add(PLAIN_CLASS, {0, 0, 200, 100}, style, u"Title", ex_style);
        EXPECT_EQ(ws_client_screen_rect(child).moved(-ws_window_rect(child).origin()), client) << style;
        // The way back from client to window is asked only where no bar takes room. Both cases
        // with bars have WS_VSCROLL, so this one test leaves them out.
        if (!(style & WS_VSCROLL)) {
            EXPECT_EQ(ws_frame_round(client, style, ex_style), (WsRect{0, 0, 200, 100}));
        }
        EXPECT_TRUE(printed(child) == shown(child)) << style;
        // Three pixels are less than some frames need: a caption's two sides take 6. The client
        // must then stop at nothing and not get a negative width.
        ws_move_window(child, {0, 0, 3, 3});
        EXPECT_GE(ws_client_rect(child).width(), 0);
        ws_destroy_window(child);
    }
}

TEST_F(Frames, TheHitTestNamesEachPart) {
    const WsWindow window = open_window({400, 300}, WS_OVERLAPPEDWINDOW | WS_HSCROLL | WS_VSCROLL, {0, 0});
    // A corner reaches further along the edge than the frame is thick, so {10, 324} is still
    // HTBOTTOMLEFT. The square where the two bars meet counts as HTBOTTOMRIGHT.
    const std::pair<WsPoint, WsHit> cases[] = {
        {{1, 1}, HTTOPLEFT},         {{200, 1}, HTTOP},        {{406, 100}, HTRIGHT},
        {{10, 324}, HTBOTTOMLEFT},   {{12, 12}, HTSYSMENU},    {{100, 12}, HTCAPTION},
        {{392, 12}, HTCLOSE},        {{368, 12}, HTMAXBUTTON}, {{344, 12}, HTMINBUTTON},
        {{100, 100}, HTCLIENT},      {{395, 100}, HTVSCROLL},  {{100, 315}, HTHSCROLL},
        {{395, 315}, HTBOTTOMRIGHT}, {{500, 100}, HTNOWHERE}};
    for (const auto& [point, part] : cases)
        EXPECT_EQ(hit(window, point), part) << point;
}

TEST_F(Frames, TheButtonsMaximizeRestoreAndClose) {
    const WsWindow window = form();
    const WsRect normal = ws_window_rect(window);
    push(button(window, 1));
    EXPECT_TRUE(ws_is_maximized(window));
    push(button(window, 1));
    EXPECT_EQ(ws_window_rect(window), normal);

    // A press on the close button that is released elsewhere does nothing. With SC_CLOSE disabled,
    // neither a click nor Alt+F4 may close the window, and the assertion below covers these three
    // attempts at once.
    pull(button(window, 0), normal.center());
    ws_enable_menu_item(ws_system_menu(window), ws_by_command(SC_CLOSE), false);
    click(0, button(window, 0));
    press(VK_F4, ALT);
    ASSERT_TRUE(ws_is_window(window));

    ws_enable_menu_item(ws_system_menu(window), ws_by_command(SC_CLOSE), true);
    // The handle is fetched while the window lives, to show afterwards that the system menu went
    // with it.
    const WsMenu menu = ws_system_menu(window);
    push(button(window, 0));
    EXPECT_FALSE(ws_is_window(window));
    EXPECT_FALSE(ws_is_menu(menu));
}

TEST_F(Frames, AButtonIsLitOnlyUnderThePointer) {
    const WsPoint edge = button(form(), 0) + WsPoint{9, 0};
    move_to(0, edge);
    EXPECT_EQ(color_at(0, edge), ws_color(COLOR_DANGER));
    move_to(0, {5, 5});
    EXPECT_EQ(color_at(0, edge), ws_color(COLOR_ACTIVECAPTION));
}

// A minimised child is all caption, whatever its style.
TEST_F(Frames, AMinimizedChildShowsItsNewTitle) {
    const WsWindow child = add(PLAIN_CLASS, {0, 0, 200, 100}, WS_BORDER, u"Old");
    ws_show_window(child, SW_MINIMIZE);
    const WsSurface before = shown(child);
    ws_set_window_text(child, u"New");
    EXPECT_FALSE(shown(child) == before);
}

TEST_F(Frames, TheUserMovesAndSizesWithinTheLimits) {
    const WsWindow child = add(PLAIN_CLASS, {20, 20, 220, 140}, WS_OVERLAPPEDWINDOW);
    const auto at = [&](WsPoint point) {
        return ws_client_to_screen(form(), point);
    };
    // The point is 12 below the child's top, in its caption. The drag goes 30 right and 10 down,
    // and the whole rectangle follows. The next drag is given up with Escape and must leave no
    // trace.
    pull(at({80, 32}), at({110, 42}));
    EXPECT_EQ(ws_rect_in_parent(child), (WsRect{50, 30, 250, 150}));
    pull(at({110, 42}), at({200, 200}), [&] { press(VK_ESCAPE); });
    EXPECT_EQ(ws_rect_in_parent(child), (WsRect{50, 30, 250, 150}));

    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_GETMINMAXINFO)
            ws_record<WsMinMax>(message.lparam)->min_track_size = {150, 100};
        if (message.number == WM_SIZING) {
            EXPECT_EQ(ws_capture(), child) << "What the mouse does outside the window would be missed.";
        }
        return std::nullopt;
    };
    // This takes the top left corner. The left edge would go to 239 and leave a width of 11, so it
    // stops at 250 - 150 = 100. The top moves by the full 10 to 20, as the height of 130 is above
    // its minimum.
    pull(at({51, 31}), at({240, 21}));
    EXPECT_EQ(ws_rect_in_parent(child), (WsRect{100, 20, 250, 150}));

    meanwhile([&] {
        for (const uint32_t key : {VK_RIGHT, VK_RIGHT, VK_RIGHT, VK_RETURN})
            press(key);
    });
    // The first arrow picks the right edge and the other two move it by 8 each, from 250 to 266.
    // Return accepts the size.
    ws_send(child, WM_SYSCOMMAND, SC_SIZE);
    EXPECT_EQ(ws_rect_in_parent(child), (WsRect{100, 20, 266, 150}));

    // The window is destroyed in the middle of its own move. The loop has to end and give the
    // capture back.
    meanwhile([&] { move_to(0, at({10, 10})); });
    meanwhile([&] { ws_destroy_window(child); });
    mouse_down(0, at({150, 32}));
    EXPECT_EQ(ws_capture(), 0u);
}

class ScrollBars : public Frames {
protected:
    // The window follows its bar, and the codes are written down.
    void follow(WsWindow window, WsBar bar) {
        handler = [=, this](const WsMessage& message) -> std::optional<intptr_t> {
            if (message.number != WM_VSCROLL && message.number != WM_HSCROLL)
                return std::nullopt;
            // A bar that is a window of its own names itself in the message, while a window's own
            // bar gives 0.
            EXPECT_EQ(message.lparam, bar == WsBar::Control ? window : 0);
            codes.push_back(ws_low(message.wparam));
            ws_set_scroll_position(window, bar, ws_scroll_target(window, bar, message.wparam));
            return 0;
        };
    }
    Codes codes;
};

TEST_F(ScrollBars, ABarComesAndGoesWithItsRange) {
    const WsWindow child = add(PLAIN_CLASS, {0, 0, 100, 100});
    // The last position leaves one full page in view: 99 - 10 + 1 = 90, so 500 is cut to that.
    ws_set_scroll_state(child, WsBar::Vertical, {0, 99, 10, 500});
    EXPECT_EQ(ws_client_rect(child).width(), 84);
    EXPECT_EQ(ws_scroll_state(child, WsBar::Vertical).position, 90);
    // A page of 10 covers the 6 positions, so there is nothing to scroll. WsIdleBar::Disable keeps
    // the bar and its 16 pixels; the reversed range after it makes the bar go.
    ws_set_scroll_state(child, WsBar::Vertical, {0, 5, 10, 0}, WsIdleBar::Disable);
    EXPECT_EQ(ws_client_rect(child).width(), 84);
    ws_set_scroll_range(child, WsBar::Vertical, 7, 3);
    EXPECT_EQ(ws_client_rect(child).width(), 100);
    // The distance between these ends does not fit in 32 bits, and a line down from the last
    // position must stay there and not wrap round.
    ws_set_scroll_state(child, WsBar::Vertical, {INT32_MIN, INT32_MAX, 0, INT32_MAX});
    EXPECT_EQ(ws_scroll_target(child, WsBar::Vertical, SB_LINEDOWN), INT32_MAX);
    settle();
}

TEST_F(ScrollBars, ArrowsRepeatAndPagingStopsAtThePointer) {
    const WsWindow child = add(PLAIN_CLASS, {0, 0, 100, 232});
    ws_set_scroll_state(child, WsBar::Vertical, {0, 99, 10, 0});
    follow(child, WsBar::Vertical);
    const auto hold = [&](int32_t y, uint32_t ms) {
        meanwhile([=, this] {
            wait(ms);
            mouse_up();
        });
        mouse_down(child, {92, y});
    };
    hold(225, 420);
    EXPECT_EQ(codes, (Codes{SB_LINEDOWN, SB_LINEDOWN, SB_LINEDOWN, SB_ENDSCROLL}));
    // The track is 200 long and the thumb 20, so a position is 2 pixels. Pages lead from 3 to 43,
    // where the thumb covers 86 to 106, and on to 53, where it covers 106 to 126 and so holds the
    // pointer at 110. There the paging stops, however long the button is held.
    hold(16 + 110, 2000);
    EXPECT_EQ(ws_scroll_state(child, WsBar::Vertical).position, 53);
}

TEST_F(ScrollBars, TheThumbReachesPositionsBeyondSixteenBits) {
    const WsWindow bar = add(WS_SCROLL_BAR_CLASS, {0, 0, 200, 16}, SBS_HORZ | WS_TABSTOP);
    ws_set_scroll_range(bar, WsBar::Control, 0, 1'000'000);
    follow(bar, WsBar::Control);
    // The pointer ends beyond the bar's right end and below it, and the thumb still follows to the
    // last position, which is far more than the 65535 that half a wparam can carry.
    pull(ws_client_to_screen(bar, {20, 8}), ws_client_to_screen(bar, {300, 50}));
    EXPECT_EQ(std::exchange(codes, {}), (Codes{SB_THUMBTRACK, SB_THUMBPOSITION, SB_ENDSCROLL}));
    EXPECT_EQ(ws_scroll_state(bar, WsBar::Control).position, 1'000'000);
    press(VK_LEFT);
    press(VK_HOME);
    EXPECT_EQ(codes, (Codes{SB_LINEUP, SB_ENDSCROLL, SB_TOP, SB_ENDSCROLL}));
    EXPECT_TRUE(printed(bar) == shown(bar));

    // This handler replaces the one set by follow. The bar is destroyed by the first message it
    // sends, while it is still busy with the click.
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_HSCROLL)
            ws_destroy_window(bar);
        return std::nullopt;
    };
    click(bar);
    EXPECT_FALSE(ws_is_window(bar));
}

} // namespace
