// Classes, life, the tree and positions, with the orders of messages that the engine relies on.
#include "support/window_test.h"
#include "ws/ws_clipboard.h"
#include "ws/ws_stored_state.h"

namespace {

using Handles = std::vector<WsWindow>;

// Checks the life of windows from creation to their last message: classes, positions, monitors,
// rank, mirroring and stored data. Tests create windows of a plain class, act on them, call
// settle() so that pending work is done, and then compare rectangles, trees or logged messages.
// The logs are strings of message numbers, in which a name given beforehand tells the windows
// apart. A handler can answer a message in place of the window, and several tests use it to
// refuse, limit or destroy.
class Windows : public WindowTest {
public:
    static WsWindow create(uint32_t style, WsWindow parent = 0, const WsRect& rect = {10, 10, 210, 110},
                           std::u16string title = {}) {
        return ws_create_window({PLAIN_CLASS, std::move(title), nullptr, style, 0, rect, parent});
    }
    WsWindow named(const std::string& name, WsWindow window) {
        // This is the name that stands before the colon in the log, as in "w:70". The window is
        // returned, so that a call can wrap its creation.
        names[window] = name;
        return window;
    }
};

TEST_F(Windows, OpenInTheirOrder) {
    std::string heard;
    door.watch_messages([&](const WsMessage& message) {
        for (const uint32_t logged : {129, 1, 5, 3, 24, 134, 6, 7, 20, 15}) {
            if (message.number == logged)
                heard += (ws_parent(message.window) ? " c" : " ") + std::to_string(logged);
        }
    });
    handler = [](const WsMessage& message) -> std::optional<intptr_t> {
        // Only the top-level window gets a child. Without the test for a parent, the child's own
        // WM_CREATE would create a further one, and so on without end.
        if (message.number == WM_CREATE && !ws_parent(message.window))
            create(WS_CHILD, message.window);
        return std::nullopt;
    };
    create(WS_OVERLAPPEDWINDOW | WS_VISIBLE);
    heard += " |";
    settle();
    // The child is created inside the parent's message 1, so its four messages stand between that
    // and the parent's 5. What follows the bar comes only once messages are handled.
    EXPECT_EQ(heard, " 129 1 c129 c1 c5 c3 5 3 24 134 6 7 | 20 15");
    // The watcher writes to a local string, so it has to go before the test returns.
    door.watch_messages(nullptr);
}

TEST_F(Windows, FollowTheScreenWhenTheUserTurnsIt) {
    const WsRect landscape = ws_work_area(0), right = WsRect::at({1100, 10}, {100, 100});
    const WsWindow whole = create(WS_OVERLAPPEDWINDOW, 0, right), within = create(WS_POPUP, 0, right),
                   beyond = create(WS_POPUP, 0, right.moved({500, 0}));
    ws_show_window(whole, SW_MAXIMIZE);
    door.turn_screen();
    settle();
    EXPECT_EQ(ws_work_area(0).width(), landscape.height());
    EXPECT_EQ(ws_window_rect(whole), ws_work_area(0));
    // The window from 1100 to 1200 no longer fits the narrower screen and is moved left until its
    // right edge is at 1024. Its size stays.
    EXPECT_EQ(ws_window_rect(within), WsRect::at({924, 10}, {100, 100}));
    // This one began at 1600, outside the screen already before the turn, and is left there.
    EXPECT_EQ(ws_window_rect(beyond), right.moved({500, 0}));
    door.turn_screen();
    settle();
    EXPECT_EQ(ws_window_rect(whole), landscape);
    ws_show_window(whole, SW_RESTORE);
    // The restored position is the one from before the maximizing. Neither turn has changed it for
    // good.
    EXPECT_EQ(ws_window_rect(whole), right);
}

TEST_F(Windows, BelongToOneOfSeveralMonitors) {
    // A gap from 600 to 700 lies between the two, and their tops and bottoms differ.
    const WsRect left = {0, 0, 600, 500}, right = {700, 100, 1280, 1000};
    door.set_monitors({left, right});
    // The larger overlap decides, then the smaller distance. From 500 to 720, a window has 100
    // columns on the left monitor and 20 on the right one, so it belongs to the left. From 610 to
    // 640 it touches neither, but is 10 away from the left and 60 from the right. An empty
    // rectangle counts as the point where it lies.
    const struct {
        WsRect place, area;
    } rows[] = {
        {{10, 10, 100, 100}, left},        {{710, 110, 800, 200}, right},
        {{500, 200, 720, 300}, left},      {{580, 200, 900, 300}, right}, // They lie on both.
        {{610, 200, 640, 300}, left},      {{660, 200, 690, 300}, right}, // They lie between them.
        {{100, 700, 200, 900}, left},      {{500, 900, 690, 950}, right}, // or below one,
        {{5000, 0, 5100, 100}, right},                                    // or far away.
        {WsRect::at({599, 10}, {}), left}, {WsRect::at({700, 100}, {}), right},
    };
    for (const auto& [place, area] : rows) {
        EXPECT_EQ(ws_work_area_at(place), area) << place.left;
        EXPECT_EQ(ws_work_area(create(WS_POPUP, 0, place)), area) << place.left;
    }

    const WsWindow owner = create(WS_OVERLAPPEDWINDOW | WS_VISIBLE, 0, WsRect::at({680, 700}, {300, 200}));
    const WsWindow owned = create(WS_POPUP | WS_VISIBLE, owner), alone = create(WS_POPUP | WS_VISIBLE);
    ws_center_window(owned);
    ws_center_window(alone);
    // The owned window goes to the middle of its owner's monitor: the middle is at 990, 550, so it
    // begins at 890, 500. The one without an owner goes to the left monitor.
    EXPECT_EQ(ws_window_rect(owned), right.centered({200, 100}));
    EXPECT_EQ(ws_window_rect(alone), left.centered({200, 100}));
    ws_show_window(owner, SW_MINIMIZE);
    // A minimized window still belongs to the monitor that it was on.
    EXPECT_EQ(ws_work_area(owner), right);
    door.move_pointer({750, 150});
    settle();
    // Without a window to go by, the area is that of the monitor with the pointer.
    EXPECT_EQ(ws_work_area(0), right);
    ws_show_window(owner, SW_MAXIMIZE);
    EXPECT_EQ(ws_window_rect(owner), right);

    // It lies on both monitors, with 100 columns on the left one. When the right one goes, that
    // part is still in sight, so it isn't moved.
    const WsWindow across = create(WS_POPUP | WS_VISIBLE, 0, {500, 200, 800, 300});
    door.set_monitors({left});
    settle();
    EXPECT_EQ(ws_window_rect(owner), left);
    EXPECT_EQ(ws_window_rect(owned), right.centered({200, 100}).moved_into(left));
    EXPECT_EQ(ws_window_rect(across), (WsRect{500, 200, 800, 300}));
    ws_show_window(owner, SW_RESTORE);
    // The normal place, 680, 700, was on the monitor that has gone. It is moved into the left one
    // as far as needed: 600 - 300 and 500 - 200 give 300, 300.
    EXPECT_EQ(ws_window_rect(owner), WsRect::at({300, 300}, {300, 200}));
}

TEST_F(Windows, OnlyAKiosksWindowCoversTheDesktopsBar) {
    // Only the style differs. The bare popup is to cover the bar, while a frame or just a maximize
    // box makes a window keep clear of it.
    const WsWindow kiosk = create(WS_POPUP, 0), framed = create(WS_OVERLAPPEDWINDOW, 0),
                   plain = create(WS_POPUP | WS_MAXIMIZEBOX, 0);
    door.show_bar(30);
    for (const WsWindow window : {kiosk, framed, plain})
        ws_show_window(window, SW_MAXIMIZE);
    const WsRect whole = WsRect::of(ws_screen_size());
    EXPECT_EQ(ws_window_rect(kiosk), whole);
    EXPECT_EQ(ws_window_rect(framed), (WsRect{0, 30, whole.right, whole.bottom}));
    EXPECT_EQ(ws_window_rect(plain), ws_window_rect(framed));
    door.turn_screen();
    settle();
    EXPECT_EQ(ws_window_rect(kiosk), WsRect::of(ws_screen_size()));
    EXPECT_EQ(ws_window_rect(framed), ws_work_area(0));
    EXPECT_EQ(ws_work_area(0).top, 30);
}

TEST_F(Windows, MoveResizeAndMinimizeInTheirOrder) {
    const WsWindow window = named("w", form());
    log_messages({274, 70, 71, 3, 5, 20, 15});
    const auto log_of_move = [&](const WsRect& rect) {
        ws_move_window(window, rect);
        settle();
        return log();
    };
    const WsRect moved = ws_window_rect(window).moved({7, 9});
    EXPECT_EQ(log_of_move(moved), "w:70 w:71 w:3");
    // Moving to the same place still sends 70, but nothing has changed, so 71 and 3 stay away.
    EXPECT_EQ(log_of_move(moved), "w:70");
    const WsRect grown = WsRect::at(moved.origin(), {600, 500});
    // The origin is the same and only the size differs, so 5 comes in place of 3, and the window
    // is painted again, which the mere move didn't need.
    EXPECT_EQ(log_of_move(grown), "w:70 w:71 w:5 w:20 w:15");

    ws_show_window(window, SW_MAXIMIZE);
    EXPECT_EQ(ws_window_rect(window), ws_work_area(0));
    // Drops what the maximizing has logged, so that the next log begins with the minimizing.
    log();
    uintptr_t kind = 0;
    handler = [&](const WsMessage& message) {
        // Keeps the kind of the latest WM_SIZE and passes over all other messages.
        kind = message.number == WM_SIZE ? message.wparam : kind;
        return std::nullopt;
    };
    ws_send(window, WM_SYSCOMMAND, SC_MINIMIZE);
    settle();
    EXPECT_EQ(log(), "w:274 w:70 w:71 w:3 w:5");
    EXPECT_EQ(kind, SIZE_MINIMIZED);
    EXPECT_EQ(ws_active_window(), 0u);
    EXPECT_EQ(color_at(0, grown.center()), ws_color(COLOR_BACKGROUND));
    ws_show_window(window, SW_RESTORE);
    // The first restore leads from minimized back to maximized. It takes the second to reach the
    // normal rectangle.
    EXPECT_EQ(kind, SIZE_MAXIMIZED);
    ws_show_window(window, SW_RESTORE);
    EXPECT_EQ(ws_window_rect(window), grown);
    EXPECT_EQ(color_at(0, grown.center()), ws_color(COLOR_BTNFACE));
}

TEST_F(Windows, CloseInTheirOrder) {
    const WsWindow other = open_window();
    const WsWindow window = named("w", form());
    named("c", add(PLAIN_CLASS, {0, 0, 10, 10}));
    named("o", create(WS_POPUP, window));
    log_messages({274, 16, 24, 134, 6, 2, 130});
    ws_send(window, WM_SYSCOMMAND, SC_CLOSE);
    settle();
    // The window is deactivated first. Then the owned one ends completely before its owner begins
    // to, whereas the child ends between its parent's 2 and 130. Message 24 is listened for as
    // well, and must not come.
    EXPECT_EQ(log(), "w:274 w:16 w:134 w:6 o:2 o:130 w:2 c:2 c:130 w:130");
    EXPECT_EQ(ws_focus(), other);
}

TEST_F(Windows, MayGoInsideAnyMessage) {
    // The nth message of a whole life destroys its receiver, or that one's top-level window.
    for (const bool top_level : {false, true}) {
        // Each round lives the same life and destroys at the next message. A round that counts no
        // more messages than its fatal number is the last.
        for (int32_t fatal = 1, count = 1; count >= fatal; fatal++) {
            count = 0;
            std::map<WsWindow, int32_t> lives;
            handler = [&](const WsMessage& message) {
                // Adds one for a creation and takes one away for an end, so each window must come
                // out at 0. A missing or doubled last message would leave another number.
                lives[message.window] += (message.number == WM_NCCREATE) - (message.number == WM_NCDESTROY);
                if (++count == fatal)
                    ws_destroy_window(top_level ? ws_top_level(message.window) : message.window);
                return std::nullopt;
            };
            const WsWindow window = open_window({60, 40}, WS_POPUP);
            // From here on the windows may be gone already, so these calls also have to put up
            // with handles that no longer exist.
            const WsWindow child = create(WS_CHILD | WS_VISIBLE, window);
            ws_set_focus(child);
            click(child, {2, 2});
            ws_move_window(child, {0, 0, 20, 20});
            ws_destroy_window(window);
            settle();
            // The handler refers to this round's map and count, so it must not outlive them.
            handler = nullptr;
            ASSERT_EQ(door.tree(), "") << fatal;
            for (const auto& [each, open] : lives)
                ASSERT_EQ(open, 0) << fatal;
        }
    }
}

TEST_F(Windows, CanBeRefused) {
    // Zero refuses at WM_NCCREATE, and -1 at WM_CREATE. Either way the caller gets no window, and
    // nothing half made stays in the tree.
    for (const auto& [number, answer] : {std::pair{WM_NCCREATE, 0}, {WM_CREATE, -1}}) {
        handler = [=](const WsMessage& message) {
            return message.number == number ? std::optional<intptr_t>(answer) : std::nullopt;
        };
        EXPECT_EQ(create(WS_VISIBLE), 0u);
    }
    handler = nullptr;
    EXPECT_EQ(create(WS_CHILD), 0u);
    EXPECT_EQ(ws_create_window({u"unknown"}), 0u);
    EXPECT_EQ(door.tree(), "");
}

TEST_F(Windows, KeepTheirDataUntilTheLastMessage) {
    ASSERT_TRUE(ws_register_class({u"Mixed", ws_default_proc, 2}));
    // Class names are compared without regard to case, but a window reports the spelling that was
    // registered.
    EXPECT_FALSE(ws_register_class({u"MIXED", ws_default_proc}));
    const WsWindow window = ws_create_window({u"mixed", u"a😀"});
    EXPECT_EQ(ws_class_name(window), u"Mixed");
    EXPECT_FALSE(ws_unregister_class(u"Mixed"));
    // The class asks for two extra bytes, which hold one word at offset 0. A word at offset 2
    // would lie behind them.
    EXPECT_FALSE(ws_set_window_word(window, 2, 1));
    char16_t buffer[3];
    // Three units have room for two and the closing zero. The emoji needs two beside the "a", so
    // it is left out whole instead of being cut in half, and the length is 1.
    EXPECT_EQ(ws_send(window, WM_GETTEXT, 3, ws_address(std::span(buffer))), 1);
    EXPECT_EQ(ws_window_text(window), u"a😀");

    ws_set_property(window, u"key", UINTPTR_MAX);
    // The procedure below is a plain function pointer and can't capture, so the value is kept in a
    // static.
    static uintptr_t at_the_end;
    const auto before =
        ws_set_window_proc(window, [](WsWindow self, uint32_t number, uintptr_t, intptr_t) -> intptr_t {
            // Properties can still be read during WM_NCDESTROY. Once the window has been
            // destroyed, setting one fails.
            return number == WM_NCDESTROY ? at_the_end = ws_remove_property(self, u"Key") : 0;
        });
    EXPECT_EQ(before, ws_default_proc);
    EXPECT_EQ(ws_property(window, u"KEY"), UINTPTR_MAX);
    ws_destroy_window(window);
    EXPECT_EQ(at_the_end, UINTPTR_MAX);
    EXPECT_FALSE(ws_set_property(window, u"key", 1));
    EXPECT_FALSE(ws_move_window(window, {}));
    // This succeeds only now that the last window of the class has gone. It was refused above.
    EXPECT_TRUE(ws_unregister_class(u"Mixed"));
}

TEST_F(Windows, KeepTheirRank) {
    constexpr uint32_t RANK_ONLY = SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE;
    const WsWindow owner = create(0), owned = create(WS_POPUP, owner), other = create(0);
    // The list begins with the topmost window, and a new top-level window comes on top.
    EXPECT_EQ(ws_children(0), (Handles{other, owned, owner}));
    ws_set_window_pos(owner, WS_TO_TOP, {}, RANK_ONLY);
    // Raising the owner takes the owned window along, which stays above it.
    EXPECT_EQ(ws_children(0), (Handles{owned, owner, other}));
    ws_set_window_pos(other, WS_TO_TOPMOST, {}, RANK_ONLY);
    ws_set_window_pos(owner, WS_TO_TOP, {}, RANK_ONLY);
    // The topmost window stays in front, although another was raised after it.
    EXPECT_EQ(ws_children(0), (Handles{other, owned, owner}));

    const WsWindow a = create(WS_CHILD, owner), b = create(WS_CHILD, owner), c = create(WS_CHILD, owner);
    ws_set_window_pos(a, b, {}, RANK_ONLY);
    // New children go to the end, so the order was a, b, c. Putting a behind b gives b, a, c.
    EXPECT_EQ(ws_children(owner), (Handles{b, a, c}));
    EXPECT_TRUE(ws_set_parent(c, b));
    // By now c is a child of b, so the reverse would close a circle and is refused.
    EXPECT_FALSE(ws_set_parent(b, c));
    EXPECT_EQ(ws_descendants(owner), (Handles{b, c, a}));
}

TEST_F(Windows, OpenAsTheirStyleSaysAndHonourLimits) {
    const WsWindow window = create(WS_OVERLAPPEDWINDOW | WS_MAXIMIZE);
    // The first showing follows the style, which asks for maximized. Only the second gives the
    // normal rectangle.
    ws_show_window(window, SW_SHOWNORMAL);
    EXPECT_EQ(ws_window_rect(window), ws_work_area(0));
    ws_show_window(window, SW_SHOWNORMAL);
    EXPECT_EQ(ws_window_rect(window), (WsRect{10, 10, 210, 110}));

    handler = [](const WsMessage& message) {
        if (message.number == WM_GETMINMAXINFO)
            ws_record<WsMinMax>(message.lparam)->max_track_size = {300, 200};
        return std::nullopt;
    };
    // The largest possible size must be cut to the limit from the handler without overflowing on
    // the way.
    ws_move_window(window, {0, 0, INT32_MAX, INT32_MAX});
    EXPECT_EQ(ws_window_rect(window), (WsRect{0, 0, 300, 200}));
}

TEST_F(Windows, MirrorTheirChildren) {
    const WsWindow window =
        ws_create_window({PLAIN_CLASS, u"", nullptr, WS_POPUP, WS_EX_LAYOUTRTL, {100, 100, 300, 200}});
    const WsWindow child = create(WS_CHILD, window, {10, 20, 40, 50});
    // The parent reaches from 100 to 300, and its children are measured from the right: 300 - 40 =
    // 260 and 300 - 10 = 290. The vertical axis isn't mirrored.
    EXPECT_EQ(ws_window_rect(child), (WsRect{260, 120, 290, 150}));
    EXPECT_EQ(ws_map_rect(0, window, ws_window_rect(child)), ws_rect_in_parent(child));

    ws_set_edges(window, {20, 5, 0, 0});
    ws_frame_changed(window);
    // The left edge of 20 lies on the right in a mirrored window, so it pushes the child 20 to the
    // left, and the top edge pushes it 5 down.
    EXPECT_EQ(ws_window_rect(child), (WsRect{240, 125, 270, 155}));
    // These coordinates count from the window's outer corner and so include the edges: 10 + 20 =
    // 30 across and 20 + 5 = 25 down.
    EXPECT_EQ(ws_screen_to_edges(window, ws_window_rect(child)), (WsRect{30, 25, 60, 55}));
}

TEST_F(Windows, HearBroadcastsAndTimerZero) {
    const WsWindow window = named("w", form());
    named("c", add(PLAIN_CLASS, {}));
    log_messages({WM_SETTINGCHANGE, WM_TIMER});
    ws_post(-1, WM_SETTINGCHANGE);
    EXPECT_NE(ws_timer_set(window, 0, 100), 0u);
    wait(250);
    // The broadcast reaches the top-level window but not its child. In 250 ms, a timer of 100
    // fires twice, also when its number is 0.
    EXPECT_EQ(log(), "w:26 w:275 w:275");
}

TEST_F(Windows, StoreWhatScriptsReadBack) {
    EXPECT_TRUE(shr_ime_set_mode(form(), 11));
    // The refused mode leaves the stored 11 as it was.
    EXPECT_FALSE(shr_ime_set_mode(form(), 12));
    EXPECT_EQ(shr_ime_get_mode(form()), 11);
    EXPECT_EQ(shr_ime_get_mode(0), -1);
    ws_set_accessible(form(), WsAccessible{.name = u"Form"});
    EXPECT_EQ(ws_accessible(form()), WsAccessible{.name = u"Form"});
    ws_set_clipboard_text(u"a\r\nb\nc");
    // A lone line feed becomes a pair, while one that already follows a carriage return isn't
    // doubled.
    EXPECT_EQ(ws_clipboard_text(), u"a\r\nb\r\nc");
}

} // namespace
