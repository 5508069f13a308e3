// Update regions, clipping, scrolling, printing and the composed screen.
#include "support/window_test.h"

#include <random>

namespace {

// Checks which pixels reach the screen after windows are painted, moved, scrolled, printed or laid
// over each other. Patches fill themselves with one colour kept in their user data, so the colour
// of a pixel tells which window painted it last. The fixture's recolor changes that colour and
// asks for painting, which comes later, when messages are handled or an update is forced. One test
// compares the screen with a print after each of many random changes; the others each hold a few
// rules to exact pixels and rectangles.
constexpr WsColor RED = ws_rgb(255, 0, 0);
constexpr WsColor BLUE = ws_rgb(0, 0, 255);

// It fills itself with the colour in its user data.
class Patch : public WsControl {
    void paint(WsPainter& painter) override {
        painter.fill(client_rect(), static_cast<WsColor>(ws_user_data(window())));
    }
};
const WsBuiltinClass registration(u"patch", ws_control_proc<Patch>);

class Painting : public WindowTest {
public:
    WsWindow patch(const WsRect& rect, WsColor color, uint32_t style = 0) {
        const WsWindow window = add(u"patch", rect, style);
        recolor(window, color);
        return window;
    }
    // New user data alone repaints nothing; it is the invalidation that asks for it.
    static void recolor(WsWindow window, WsColor color) {
        ws_set_user_data(window, color);
        ws_invalidate(window);
    }
};

TEST_F(Painting, TheScreenAlwaysShowsWhatAPrintWould) {
    const WsWindow top = open_window({120, 120}, WS_POPUP);
    // The seed is fixed, so that a failing step comes again in the next run.
    std::mt19937 random(1);
    const auto below = [&](size_t limit) {
        return static_cast<int32_t>(random() % limit);
    };
    const auto some_rect = [&] {
        // Corners run from -10 to 59 and sides from 0 to 69 in a window of 120, so some patches
        // stick out over an edge and some are empty.
        return WsRect::at({below(70) - 10, below(70) - 10}, {below(70), below(70)});
    };
    std::vector<WsWindow> all = {top};
    for (uint32_t bits = 0; bits < 12; bits++) {
        const uint32_t style =
            (bits & 1 ? WS_CLIPSIBLINGS : 0) | (bits & 2 ? WS_CLIPCHILDREN : 0) | (bits & 4 ? WS_BORDER : 0);
        // The parent is top or one of the first two patches, so that patches also lie inside
        // patches.
        all.push_back(ws_create_window({u"patch", u"", nullptr, WS_CHILD | WS_VISIBLE | style,
                                        bits % 3 ? 0 : WS_EX_ON_FRAME, some_rect(),
                                        all[below(std::min<size_t>(all.size(), 3))]}));
    }
    for (int32_t step = 0; step < 300; step++) {
        // Index 0 is top, which the actions reach only as a parent.
        const WsWindow window = all[1 + below(all.size() - 1)];
        const int32_t action = below(7);
        switch (action) {
        case 0: ws_move_window(window, some_rect()); break;
        case 1: ws_set_window_pos(window, below(2), {}, SWP_NOMOVE | SWP_NOSIZE); break;
        case 2: ws_show_window(window, below(4) ? SW_SHOW : SW_HIDE); break;
        case 3: ws_scroll_window(ws_parent(window), {below(7) - 3, below(7) - 3}); break;
        case 4: ws_invalidate_frame(window); break;
        case 5:
            ws_set_edges(ws_parent(window), {below(9), below(9), below(9), below(9)});
            ws_frame_changed(ws_parent(window));
            break;
        default: recolor(window, below(0x1000000));
        }
        ws_update_window(all[below(all.size())]); // Ahead of those it lies on.
        ASSERT_TRUE(shown(top) == printed(top)) << "step " << step << ", action " << action << "\n"
                                                << door.tree();
    }
}

TEST_F(Painting, ComesBackUntilItIsValidated) {
    ws_invalidate(form(), WsRect{10, 10, 20, 20});
    ws_invalidate(form(), WsRect{30, 30, 40, 40});
    int32_t paints = 0;
    // A WM_PAINT answered without validating leaves the region as it was, so the message comes
    // again: two are let pass and the third paints.
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number != WM_PAINT)
            return std::nullopt;
        if (++paints < 3)
            return 0;
        const WsPaint paint(message.window);
        // The rectangle encloses both pieces, but drawing is clipped to the pieces themselves, so
        // {25, 25} between them keeps its colour.
        EXPECT_EQ(paint.rect(), (WsRect{10, 10, 40, 40}));
        ws_fill_color(paint.dc(), {0, 0, 100, 100}, RED);
        return std::nullopt; // Default processing finds nothing left to erase.
    };
    EXPECT_EQ(color_at(form(), {15, 15}), RED);
    EXPECT_EQ(color_at(form(), {25, 25}), ws_color(COLOR_BTNFACE));
    EXPECT_EQ(paints, 3);
}

TEST_F(Painting, RedrawOffStopsTheScreenButNotThePrint) {
    const WsWindow window = patch({0, 0, 20, 20}, RED);
    settle();
    ws_send(window, WM_SETREDRAW, false);
    recolor(window, BLUE);
    EXPECT_EQ(color_at(window, {5, 5}), RED);
    for (const uint32_t flags : {4, 12, 0x37, 0x3D, 0x3F}) {
        const WsOffscreen paper({40, 40});
        // The patch of 20 lands on 10 to 29: {29, 29} is its last pixel, and {30, 9} lies outside
        // and stays untouched.
        ws_set_viewport_origin(paper.dc(), {10, 10});
        ws_send(window, WM_PRINTCLIENT, paper.dc(), flags);
        EXPECT_EQ(paper.surface().color_at({29, 29}), BLUE);
        EXPECT_EQ(paper.surface().color_at({30, 9}), 0u);
    }
    ws_send(window, WM_SETREDRAW, true);
    ws_update_window(window);
    EXPECT_EQ(door.color_at(ws_window_rect(window).center()), BLUE);
}

TEST_F(Painting, ScrollingMovesPixelsAndUncoversTheRest) {
    // This is drawn straight into the window and not from WM_PAINT, so the red can reach its new
    // place only by being moved.
    ws_fill_color(ws_client_dc(form()), {0, 50, 10, 60}, RED);
    ws_scroll_window(form(), {0, -20});
    EXPECT_EQ(ws_update_rect(form()), (WsRect{0, 280, 400, 300}));
    EXPECT_EQ(color_at(form(), {5, 35}), RED);
    EXPECT_EQ(color_at(form(), {5, 55}), ws_color(COLOR_BTNFACE));
}

TEST_F(Painting, EdgesBelongToTheBarsOnThem) {
    const WsRect control = {0, 0, 50, 20};
    const WsWindow bar = add(u"patch", {0, 0, 400, 26}, 0, {}, WS_EX_ON_FRAME);
    recolor(bar, RED);
    const WsWindow below = patch(control, BLUE);
    const WsPoint corner = ws_client_screen_rect(form()).origin();
    std::vector<WsPoint> pressed;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_LBUTTONDOWN)
            pressed.push_back(ws_unpack_point(message.lparam));
        return std::nullopt;
    };

    // Edges of 26 above and 10 below leave 300 - 36 = 264 of client height. A child keeps its
    // client coordinates and so moves 26 down the screen, while the bar on the frame stays.
    ws_set_edges(form(), {0, 26, 0, 10});
    ws_frame_changed(form());
    EXPECT_EQ(ws_client_rect(form()), (WsRect{0, 0, 400, 264}));
    EXPECT_EQ(ws_rect_in_parent(below), control);
    EXPECT_EQ(ws_window_rect(below).origin(), (corner + WsPoint{0, 26}));
    ws_scroll_window(form(), {0, -10});
    settle();
    // Scrolled up by 10, the control covers rows 16 to 35 from the old corner. The bar hides those
    // above 26, so 26 to 35 show.
    EXPECT_EQ(door.color_at(corner + WsPoint{5, 25}), RED);
    EXPECT_EQ(door.color_at(corner + WsPoint{5, 26}), BLUE);
    EXPECT_EQ(door.color_at(corner + WsPoint{5, 36}), ws_color(COLOR_BTNFACE));
    EXPECT_EQ(ws_window_at(corner + WsPoint{5, 25}), bar);
    EXPECT_EQ(ws_window_at(corner + WsPoint{5, 26}), below);

    door.move_pointer(corner + WsPoint{100, 30});
    door.button(WsButton::Left, true);
    door.button(WsButton::Left, false);
    settle();
    // Points in messages count from the new client corner: 30 - 26 = 4.
    EXPECT_EQ(pressed, (std::vector{WsPoint{100, 4}}));
}

TEST_F(Painting, TheScreenIsComposed) {
    const WsWindow low = ws_create_window({u"patch", u"", nullptr, WS_POPUP | WS_VISIBLE, 0, {0, 0, 20, 20}});
    const WsWindow high =
        ws_create_window({u"patch", u"", nullptr, WS_POPUP | WS_VISIBLE, WS_EX_LAYERED, {10, 10, 30, 30}});
    recolor(low, RED);
    recolor(high, BLUE);
    EXPECT_EQ(color_at(0, {15, 15}), BLUE);
    ws_set_window_opacity(high, 128);
    // Blue gets 128 parts of 255, and the red beneath keeps the other 127.
    EXPECT_EQ(color_at(0, {15, 15}), ws_rgb(127, 0, 128));
    ws_bring_to_top(low);
    EXPECT_EQ(color_at(0, {15, 15}), RED);

    // Called for its effect alone: the window has to be there before the colour changes.
    form();
    door.set_system_color(COLOR_BTNFACE, BLUE);
    EXPECT_EQ(color_at(form(), {5, 5}), BLUE);
}

} // namespace
