// Keys, the mouse, focus, capture and modal loops.
#include "support/window_test.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_desktop.h"

namespace {

// It takes the focus when it is clicked, and writes down what its handlers hear.
class Probe : public WsControl {
public:
    // A press adds d, a double click D, and the pointer's coming and going add the two brackets.
    // The tests compare the whole string, so the order counts as well.
    std::string heard;
    std::u16string typed;

private:
    void paint(WsPainter&) override {}
    bool on_char(char16_t unit) override {
        typed += unit;
        return true;
    }
    void on_mouse_down(const WsMouseEvent& event) override {
        heard += event.double_click ? "D" : "d";
        ws_set_focus(window());
    }
    // This reaches the parent as the w:273 that the first test expects after the release.
    void on_mouse_up(const WsMouseEvent&) override { command(0); }
    void on_hover(bool inside) override { heard += inside ? "(" : ")"; }
    WsCursor cursor_at(WsPoint) const override { return ws_stock_cursor(IDC_IBEAM); }
};
// Being at namespace scope, it registers the class before a test creates its first probe. Without
// CS_DBLCLKS a second quick press would arrive as a plain one.
const WsBuiltinClass registration(u"probe", ws_control_proc<Probe>, CS_DBLCLKS);

class Input : public WindowTest {
public:
    // The names are the labels in the log. The body runs after the members below are set up, so a
    // and b already exist here.
    Input() { names = {{form(), "w"}, {a, "a"}, {b, "b"}}; }

    static Probe& probe(WsWindow window) { return *WsControl::of<Probe>(window); }

    // The two squares share the area from 40 to 60 both ways, so a click at {50, 50} shows which
    // one lies on top, and one at {5, 5} meets this one alone.
    const WsWindow a = add(u"probe", {0, 0, 60, 60});
    const WsWindow b = add(u"probe", {40, 40, 100, 100}); // It lies below the other.
};

TEST_F(Input, AClickGoesItsWay) {
    ws_set_focus(a);
    // The pointer is brought here before the logging starts, so that the log holds the press and
    // not the way to it.
    move_to(b, {30, 30});
    log_messages({132, 33, 32, 528, 513, 8, 7, 514, 273});
    door.button(WsButton::Left, true);
    settle();
    // The focus changes hands after b:513 because Probe asks for it in its own press handler.
    // Reading the log also empties it, so the next check sees just the release.
    EXPECT_EQ(log(), "b:132 b:33 w:33 b:32 w:32 w:528 b:513 a:8 b:7");
    mouse_up();
    EXPECT_EQ(log(), "b:132 b:32 w:32 b:514 w:273");
    EXPECT_EQ(ws_cursor(), ws_stock_cursor(IDC_IBEAM));
}

TEST_F(Input, TheUpperSiblingIsHit) {
    click(form(), {50, 50});
    EXPECT_EQ(ws_focus(), a);
    ws_bring_to_top(b);
    click(form(), {50, 50});
    EXPECT_EQ(ws_focus(), b);
    // The closing bracket comes although the pointer stays at the same place: once b is on top,
    // the pointer is no longer over a.
    EXPECT_EQ(probe(a).heard, "(d)");
}

TEST_F(Input, PassesByWhatIsDisabledOrTransparent) {
    ws_enable_window(a, false);
    log_messages({WM_LBUTTONDOWN, WM_CHAR});
    click(a, {5, 5});
    type(u"x");
    // Number 513 is WM_LBUTTONDOWN and 258 is WM_CHAR. The press falls through the disabled child
    // to its parent, and the letter goes to the form too.
    EXPECT_EQ(log(), "w:513 w:258");

    const WsWindow pane = add(PLAIN_CLASS, {0, 0, 200, 200});
    ws_bring_to_top(pane);
    // The pane covers both probes, but its answer to the hit test sends the search on to what lies
    // below it. The middle of b, {70, 70}, is outside a, so b gets the press.
    handler = [=](const WsMessage& message) {
        return message.window == pane && message.number == WM_NCHITTEST
                   ? std::optional<intptr_t>(HTTRANSPARENT)
                   : std::nullopt;
    };
    click(b);
    EXPECT_EQ(log(), "b:513");
}

TEST_F(Input, DoubleClicksNeedTheClassStyleAndHaste) {
    // The result reads as follows: the pointer enters, then d and D for the double click, d for
    // the third quick press, which starts a new count, d for the press after the wait, and two
    // more for the double click without the class style.
    double_click(a, {5, 5});
    click(a, {5, 5});
    wait(WS_DOUBLE_CLICK_MS + 10);
    door.button(WsButton::Left, true);
    mouse_up();
    ws_set_class_style(a, 0);
    double_click(a, {5, 5});
    // The style belongs to the class and not to this window, so it is put back for the tests that
    // come after.
    ws_set_class_style(a, CS_DBLCLKS);
    EXPECT_EQ(probe(a).heard, "(dDdddd");
}

TEST_F(Input, KeysType) {
    ws_set_focus(a);
    log_messages({256, 257, 258, 260, 261, 262});
    press('Q');
    EXPECT_EQ(log(), "a:256 a:258 a:257");
    press('Q', SHIFT);
    press('C', CTRL);
    press(VK_RETURN);
    press(VK_LEFT);
    // The second character lies outside the 16-bit range and arrives as two calls of on_char.
    // Before it, Ctrl+C gave \x03 and Return \r, while the arrow gave no character.
    type(u"漢😀");
    EXPECT_EQ(probe(a).typed, u"qQ\x03\r漢😀");
    log();
    press('Q', ALT);
    // Alt's own press and release are the first 260 and the last 261, with those of Q between
    // them.
    EXPECT_EQ(log(), "a:260 a:260 a:262 a:261 a:261");
}

// An input method may send it when the user is elsewhere.
TEST_F(Input, AComposedTextStaysWhereItWasTyped) {
    ws_set_focus(a);
    ws_set_focus(b);
    door.text(u"한", a);
    // The form is not where text was typed, so it passes the text to the child that has its focus,
    // b. After the dialog has taken the focus, text for the form still goes to b, and text without
    // a window goes to the dialog.
    door.text(u"국", form());
    settle();
    const WsWindow dialog =
        ws_create_window({u"probe", u"", nullptr, WS_POPUP | WS_VISIBLE, 0, {0, 0, 50, 50}});
    ws_set_focus(dialog);
    door.text(u"어", form());
    door.text(u"로");
    settle();
    EXPECT_EQ(probe(a).typed, u"한");
    EXPECT_EQ(probe(b).typed, u"국어");
    EXPECT_EQ(probe(dialog).typed, u"로");
    // It has no owner, so it would not go when the form does.
    ws_destroy_window(dialog);
}

TEST_F(Input, ComesInItsTurnWithItsKeyState) {
    ws_timer_set(a, 1, 10);
    door.advance_clock(10);
    ws_invalidate(a);
    door.key(VK_SHIFT, true);
    ws_post_quit(0);
    ws_post(a, WM_USER);
    EXPECT_TRUE(ws_key_is_down_now(VK_SHIFT));
    // The key state goes with the messages that have been taken: Shift is already down, but its
    // message still waits in the queue. After the loop the same question gives true.
    EXPECT_FALSE(ws_key_is_down(VK_SHIFT));
    std::vector<uint32_t> order;
    for (WsMessage message; ws_peek(&message, WsPeek::Remove); ws_dispatch(message))
        order.push_back(message.number);
    // The kind of message decides and not the order of the calls: what was posted, the wish to
    // quit, input, painting, and last the timer, although it was due first.
    EXPECT_EQ(order, (std::vector<uint32_t>{WM_USER, WM_QUIT, WM_KEYDOWN, WM_PAINT, WM_TIMER}));
    EXPECT_TRUE(ws_key_is_down(VK_SHIFT));
    // It stays empty if WM_ACTIVATE does not come, and then the comparison with false fails as
    // well.
    std::optional<bool> is_down_when_left;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number == WM_ACTIVATE)
            is_down_when_left = ws_key_is_down(VK_SHIFT);
        return std::nullopt;
    };
    door.switch_away(); // Another program will hear of the release.
    settle();
    EXPECT_EQ(is_down_when_left, false);
}

TEST_F(Input, WindowsThatAlwaysChangeLeaveTheTimersATurn) {
    ws_timer_set(a, 1, 10);
    door.advance_clock(10);
    ws_invalidate(b);
    std::vector<uint32_t> order;
    // The loop needs its limit of four, because b is made invalid again after each message and
    // painting would go on for ever. The timer gets its turn after one WM_PAINT, and then not
    // again, as the clock stands still.
    for (WsMessage message; order.size() < 4 && ws_peek(&message, WsPeek::Remove); ws_invalidate(b)) {
        ws_dispatch(message);
        order.push_back(message.number);
    }
    EXPECT_EQ(order, (std::vector<uint32_t>{WM_PAINT, WM_TIMER, WM_PAINT, WM_PAINT}));
}

TEST_F(Input, AFilterLeavesTheRest) {
    door.move_pointer(ws_window_rect(a).center());
    door.key('A', true);
    WsMessage message;
    // The key is taken before the older mouse move. The move must stay in the queue and come out
    // next with its window and point, which is in a alone: its middle is {30, 30} and b begins at
    // 40.
    ASSERT_TRUE(ws_peek(&message, WsPeek::Remove, {0, WM_KEYFIRST, WM_KEYLAST}));
    EXPECT_EQ(message.wparam, uintptr_t{'A'});
    ASSERT_TRUE(ws_peek(&message, WsPeek::Remove));
    EXPECT_EQ(message.window, a);
    EXPECT_EQ(message.point, ws_window_rect(a).center());
}

TEST_F(Input, TheCaptureTakesTheMouseUntilItIsLost) {
    ws_set_capture(a);
    log_messages({WM_LBUTTONDOWN, WM_CANCELMODE, WM_CAPTURECHANGED});
    click(0, {1, 1});
    // It is the parent that is disabled, not a itself, and still a must give up the mouse. It
    // hears WM_CANCELMODE first and then WM_CAPTURECHANGED.
    ws_enable_window(form(), false);
    EXPECT_EQ(log(), "a:513 a:31 a:533");
    EXPECT_EQ(ws_capture(), 0u);
}

TEST_F(Input, ActivationFollowsTheFocusAndCanBeRefused) {
    const WsWindow other = open_window({100, 100}, WS_POPUP, {700, 100});
    ws_set_focus(b);
    EXPECT_EQ(ws_active_window(), form());
    EXPECT_EQ(ws_first_child(0), form());

    // An answer of 0 refuses the change, so the click on the other window leaves the focus with b.
    // The handler is removed before the next steps, which need activation to work.
    handler = [](const WsMessage& message) {
        return message.number == WM_NCACTIVATE ? std::optional<intptr_t>(0) : std::nullopt;
    };
    click(other);
    EXPECT_EQ(ws_focus(), b);
    handler = nullptr;
    ws_show_window(b, SW_HIDE);
    EXPECT_EQ(ws_focus(), form());
    log_messages({WM_ACTIVATEAPP, WM_ACTIVATE});
    door.switch_away();
    settle();
    EXPECT_EQ(ws_focus(), 0u);
    EXPECT_EQ(log(), "w:28 w:6");
    click(other);
    EXPECT_EQ(ws_foreground_window(), other);
    // The form hears that the program is in front again, but gets no WM_ACTIVATE, as it is the
    // other window that becomes active.
    EXPECT_EQ(log(), "w:28");
}

TEST_F(Input, OnlyWhatCanBeTypedInHasTheFocus) {
    const WsWindow pane = add(PLAIN_CLASS, {150, 0, 300, 100});
    const WsWindow inner =
        ws_create_window({.class_name = PLAIN_CLASS, .style = WS_CHILD | WS_VISIBLE, .parent = pane});
    const WsWindow hidden =
        ws_create_window({.class_name = PLAIN_CLASS, .style = WS_CHILD, .parent = form()});
    EXPECT_EQ(ws_set_focus(hidden), 0u);
    EXPECT_EQ(ws_focus(), form());

    // Each pair makes inner unfit for the focus and then fit again, by a change to inner itself or
    // to the pane round it. The form gets the focus at once, and mending does not bring it back to
    // inner.
    const std::pair<std::function<void()>, std::function<void()>> changes[] = {
        {[=] { ws_enable_window(pane, false); },
         [=] {
             ws_enable_window(pane, true);
         }},
        {[=] { ws_show_window(inner, SW_HIDE); },
         [=] {
             ws_show_window(inner, SW_SHOW);
         }},
        {[=] { ws_show_window(pane, SW_MINIMIZE); },
         [=] {
             ws_show_window(pane, SW_RESTORE);
         }},
        {[=] { ws_set_style(pane, ws_style(pane) | WS_DISABLED); },
         [=] {
             ws_set_style(pane, ws_style(pane) & ~WS_DISABLED);
         }},
        {[=] { ws_set_parent(inner, hidden); },
         [=] {
             ws_set_parent(inner, pane);
         }},
    };
    for (const auto& [spoil, mend] : changes) {
        ws_set_focus(inner);
        ASSERT_EQ(ws_focus(), inner);
        spoil();
        EXPECT_EQ(ws_focus(), form());
        mend();
        EXPECT_EQ(ws_focus(), form());
    }
    ws_set_focus(inner);
    ws_destroy_window(pane);
    EXPECT_EQ(ws_focus(), form());

    ws_set_focus(a);
    // With the top window itself disabled there is nowhere left for the focus to go. Enabling it
    // gives the focus to the form and not back to a.
    ws_enable_window(form(), false);
    EXPECT_EQ(ws_focus(), 0u);
    ws_enable_window(form(), true);
    EXPECT_EQ(ws_focus(), form());
}

TEST_F(Input, TheWindowsRoundItChooseWhoGetsTheFocusNext) {
    const WsWindow pane = add(PLAIN_CLASS, {150, 0, 300, 100});
    const WsWindow inner =
        ws_create_window({.class_name = PLAIN_CLASS, .style = WS_CHILD | WS_VISIBLE, .parent = pane});
    names[pane] = "p";
    log_messages({WM_CHOOSEFOCUS});
    std::map<WsWindow, WsWindow> answers = {{pane, inner}, {form(), b}}; // The first is refused.
    handler = [&](const WsMessage& message) {
        // A window that is not in the map gets an entry of 0, so it names no choice.
        return message.number == WM_CHOOSEFOCUS ? std::optional<intptr_t>(answers[message.window])
                                                : std::nullopt;
    };
    ws_set_focus(inner);
    // The pane is asked first and names inner, which has just been disabled. So the question goes
    // on to the form, whose answer b is accepted.
    ws_enable_window(inner, false);
    EXPECT_EQ(ws_focus(), b);
    EXPECT_EQ(log(), "p:832 w:832");

    const WsWindow other = open_window();
    answers[form()] = a;
    ws_set_active_window(form());
    EXPECT_EQ(ws_focus(), a);
    // The answer lies in another top window, so it is refused and the form keeps the focus itself.
    answers[form()] = other;
    ws_enable_window(a, false);
    EXPECT_EQ(ws_focus(), form());
}

TEST_F(Input, TheDialogOverADisabledWindowGetsTheDesktopsFocus) {
    const WsWindow dialog = ws_create_window({.class_name = PLAIN_CLASS,
                                              .style = WS_POPUP | WS_VISIBLE,
                                              .rect = {0, 0, 50, 50},
                                              .parent = form()});
    const WsWindow box = ws_create_window({.class_name = PLAIN_CLASS,
                                           .style = WS_POPUP | WS_VISIBLE,
                                           .rect = {0, 0, 50, 50},
                                           .parent = dialog});
    ws_enable_window(form(), false);
    ws_enable_window(dialog, false);
    // This takes the activation away from the box. Otherwise the last check would hold even if
    // switch_to did nothing.
    const WsWindow other = open_window();
    EXPECT_EQ(ws_active_window(), other);
    door.switch_to(form());
    settle();
    EXPECT_EQ(ws_active_window(), box);
}

// As when the user clicks what the modal window keeps him from, or comes back by it from another program.
TEST_F(Input, TheDesktopsFocusLeavesTheUserInTheModalWindow) {
    const auto open_over = [](WsWindow owner) {
        return ws_create_window({.class_name = PLAIN_CLASS,
                                 .style = WS_POPUP | WS_VISIBLE,
                                 .rect = {0, 0, 50, 50},
                                 .parent = owner});
    };
    const WsWindow modal = open_over(form());
    ws_mark_modal(modal);
    ws_enable_window(form(), false);
    // This window is enabled and on top, so a search for the topmost enabled window would find it
    // and not the modal one.
    open_over(modal); // It always lies above its owner.
    ws_set_active_window(modal);
    door.switch_to(form());
    settle();
    EXPECT_EQ(ws_active_window(), modal);
    door.switch_away();
    settle();
    door.switch_to(form());
    settle();
    EXPECT_EQ(ws_active_window(), modal);
}

TEST_F(Input, ACaptionedChildFollowsTheFocus) {
    const WsWindow pane = add(PLAIN_CLASS, {150, 0, 300, 100}, WS_CAPTION);
    names[pane] = "p";
    log_messages({WM_NCACTIVATE, WM_SETFOCUS});
    ws_set_focus(pane);
    ws_set_focus(a);
    // The pane's caption is lit and put out with the focus: it hears WM_NCACTIVATE, number 134,
    // before it gets the focus and again before a gets it.
    EXPECT_EQ(log(), "p:134 p:7 p:134 a:7");
}

TEST_F(Input, ModalLoopsNestAndPassOnTheWishToQuit) {
    bool inner_done = false;
    // The first step runs in the outer loop and starts an inner one, in which the second step ends
    // it. Then the key goes to the outer loop's take_keys, and the wish to quit makes that loop
    // return false though its condition is never met. The quit message is left for the caller,
    // with its code of 3.
    meanwhile([&] {
        EXPECT_TRUE(ws_run_until([&] { return inner_done; }));
        press('A');
        ws_post_quit(3);
    });
    meanwhile([&] { inner_done = true; });
    int32_t keys = 0;
    const auto take_keys = [&](const WsMessage& message) {
        return message.number == WM_KEYDOWN && ++keys;
    };
    EXPECT_FALSE(ws_run_until([] { return false; }, take_keys));
    EXPECT_EQ(keys, 1);
    WsMessage quit;
    ASSERT_TRUE(ws_peek(&quit, WsPeek::Remove));
    EXPECT_EQ(quit.wparam, 3u);
}

} // namespace
