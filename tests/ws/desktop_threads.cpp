// The whole layer on an X server of its own, with real keys and a real mouse.
#include "os/os_thread.h"
#include "support/fresh_process.h"
#include "support/virtual_desktop.h"
#include "ws/dialogs/ws_message_box.h"
#include "ws/ws_control.h"
#include "ws/ws_menu.h"

#include <future>

#include "support/desktop_peer.h"
#include "support/input_method.h"

namespace {

constexpr char16_t CLASS_NAME[] = u"Notes";
// The address points to the sender's own function object. It stays valid because ws_send returns
// only after the procedure has run it; a posted ASK would find it gone.
constexpr uint32_t ASK = WM_USER; // lparam: a function to run on the window's thread
// These arrive as the whole wparam of WM_COMMAND. The field's notifications carry its number, 1,
// in the low word and so can't be equal to 7 or 8.
constexpr uint32_t SHOUT = 7;
constexpr uint32_t WARN = 8;
constexpr uint16_t FIELD = 1;

// A thread with a window, a menu and a text field. The menu adds an exclamation mark, or shows a box.
class Notes {
public:
    // Returns once the window and its field exist. The promise also orders the memory: both
    // handles are written before set_value and may be read here after wait without a lock.
    Notes(const char16_t* title, WsPoint at) {
        std::promise<void> opened;
        // The title and the place are copied into the thread, while the promise is shared by
        // reference and lives until the wait below is over.
        thread = std::thread([&, title, at] {
            open(title, at);
            opened.set_value();
            // The loop ends when the window is gone, whether the destructor, Alt+F4 or anything
            // else has closed it.
            ws_run_until([this] { return !ws_is_window(window); });
        });
        opened.get_future().wait();
    }
    // The window has to be destroyed by its own thread, so it is asked by a message. If it has
    // already gone, the loop has ended and the join has nothing left to wait for.
    ~Notes() {
        ws_post(window, WM_CLOSE);
        thread.join();
    }

    // Runs the condition on the window's thread, where ws_focus, ws_capture and ws_create_window
    // speak for that thread. A false result makes it run again, so a condition that creates
    // something must return true at the first go or it creates another.
    bool comes_true(const std::function<bool()>& condition) const {
        return eventually([&] { return ws_send(window, ASK, 0, ws_address(&condition)); });
    }
    bool comes_to_hold(std::u16string_view text) const {
        return comes_true([&] { return ws_window_text(field) == text; });
    }
    // The rectangle is empty until the menu is laid out, so this also waits for a popup that a
    // click has just opened. The window's thread fills in rect before ws_send returns, and so it
    // can be read here.
    WsPoint middle(WsMenu of, uint32_t position) const {
        WsRect rect;
        EXPECT_TRUE(comes_true([&] {
            rect = ws_menu_item_rect(window, of, position);
            return !rect.empty();
        }));
        return rect.center();
    }

    // Both menus are made on the test's thread, before the constructor's body starts the other
    // one. open() then fills them and hangs menu into bar.
    const WsMenu bar = ws_create_menu();
    const WsMenu menu = ws_create_menu();
    WsWindow window = 0;
    WsWindow field = 0;
    // The procedure is static and has no Notes at hand, so the windows of a process share this
    // count. It is atomic because a window's thread writes it and the test's thread reads it.
    static inline std::atomic<int> sessions_ended = 0;
    // Carries the answer from WM_QUERYENDSESSION over to the later WM_ENDSESSION.
    static inline std::atomic<bool> answered_yes = false;

private:
    // Must run on the new thread, as a window belongs to the thread that creates it and gets its
    // messages there.
    void open(const char16_t* title, WsPoint at) {
        // The result isn't looked at, so a second Notes can register the same name again. The
        // brush gives the bare client area COLOR_BTNFACE, which the tests look for near a corner
        // to see that a window is painted.
        ws_register_class({CLASS_NAME, procedure, 0, 0, 0, ws_system_brush(COLOR_BTNFACE)});
        ws_append_menu_item(menu, {SHOUT, u"&Shout"});
        ws_append_menu_item(menu, {WARN, u"&Warn"});
        ws_append_menu_item(bar, {0, u"&Text", menu});
        // At {50, 50} this gives {50, 50, 350, 210}, on which many points in the tests rely.
        // WS_CLIPCHILDREN keeps the background from being painted over the field.
        window = ws_create_window({.class_name = CLASS_NAME,
                                   .title = title,
                                   .style = WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN | WS_VISIBLE,
                                   .rect = WsRect::at(at, {300, 160}),
                                   .menu = bar});
        field = ws_create_window({u"edit",
                                  u"",
                                  nullptr,
                                  WS_CHILD | WS_VISIBLE,
                                  WS_EX_CLIENTEDGE,
                                  {10, 50, 280, 74},
                                  window,
                                  FIELD});
    }

    // Serves each window of the class, also the kiosk, the large window and the palette, which
    // have no field. Apart from ASK, messages go on to the default procedure after their own step.
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
        const WsWindow field = ws_child_by_id(window, FIELD);
        // The function's bool becomes the result of ws_send, and thereby what eventually() sees.
        if (number == ASK)
            return (*ws_record<const std::function<bool()>>(lparam))();
        // The character goes in as if typed, at the caret, and would replace a selection.
        if (number == WM_COMMAND && wparam == SHOUT)
            ws_send(field, WM_CHAR, u'!');
        if (number == WM_COMMAND && wparam == WARN)
            ws_message_box(window, u"Take care.", u"Warning", MB_OK);
        // When the display is lost, the box has to return IDYES by itself, or the count below
        // stays at 0 and the test of the lost display fails.
        if (number == WM_QUERYENDSESSION) // Nobody is there to answer any more.
            answered_yes = ws_message_box(window, u"Save the notes?", u"Notes", MB_YESNO) == IDYES;
        // Adds 1 after a yes and 0 otherwise.
        if (number == WM_ENDSESSION)
            sessions_ended += answered_yes;
        return ws_default_proc(window, number, wparam, lparam);
    }

    // Starts out empty and is assigned in the constructor's body, after the members above are
    // ready. It must be joined before it is destroyed, or the process would be terminated.
    std::thread thread;
};

// Painting reaches the screen some time after the call that caused it, hence the repeated look.
// The colour has to match exactly, so a point must not fall on text or an edge.
bool shows(const VirtualDesktop& desktop, WsPoint point, WsColorIndex color) {
    return eventually([&] { return desktop.color_at(point) == ws_color(color); });
}

// For a window at {50, 50} this is {230, 62}: right of a short title and left of the buttons,
// where the caption shows its bare colour.
WsPoint on_caption(const Notes& notes) {
    return ws_window_rect(notes.window).origin() + WsPoint{180, 12};
}

// Gives the field the keys and returns when both the layer and the screen say so. Keys that a test
// sends afterwards therefore can't arrive too early.
void click_into(VirtualDesktop& desktop, const Notes& notes) {
    const WsPoint point = ws_window_rect(notes.field).center();
    // A click before the field is on the screen would go to whatever lies there.
    EXPECT_TRUE(shows(desktop, point, COLOR_WINDOW));
    desktop.click(point);
    EXPECT_TRUE(notes.comes_true([&] { return ws_focus() == notes.field; }));
    EXPECT_TRUE(shows(desktop, on_caption(notes), COLOR_ACTIVECAPTION));
}

// The windows cover x from 50 to 350 and from 400 to 700, so neither hides a point of the other
// that is looked at.
TEST(Desktop, TwoThreadsTakeKeysMenusAndTheClipboard) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const Notes left(u"left", {50, 50});
        const Notes right(u"right", {400, 50});

        click_into(desktop, left);
        desktop.type("aé漢");
        // Alt+T opens the menu by the letter marked in "&Text", and S picks "&Shout", which adds
        // the exclamation mark at the caret.
        desktop.press("alt+t s");
        EXPECT_TRUE(left.comes_to_hold(u"aé漢!"));
        // Shift+Home selects back to the start, so the whole text is copied. Another program then
        // reads it, which needs the left window's process to answer.
        desktop.press("shift+Home ctrl+c");
        EXPECT_TRUE(eventually([&] { return desktop.paste() == "aé漢!"; }));

        click_into(desktop, right);
        // The activation has to leave the left window although another thread owns the right one.
        EXPECT_TRUE(shows(desktop, on_caption(left), COLOR_INACTIVECAPTION));
        desktop.copy("from 外");
        desktop.press("ctrl+v");
        EXPECT_TRUE(right.comes_to_hold(u"from 外"));
        desktop.click(right.middle(right.bar, 0));
        // Forty to the right of the middle, the item shows its background and not its text, so the
        // colour can be compared.
        const WsPoint item = right.middle(right.menu, 0) + WsPoint{40, 0};
        desktop.move_to(item);
        EXPECT_TRUE(shows(desktop, item, COLOR_MENUHILIGHT));
        // Takes a picture for people to look at, if a folder is named. The part from {30, 30} to
        // {720, 230} holds both windows and the open menu's upper part.
        if (const char* folder = std::getenv("KX_PICTURES"))
            ws_write_png(desktop.screen().part({30, 30, 720, 230}), std::string(folder) + "/desktop.png");
        desktop.click(item);
        EXPECT_TRUE(right.comes_to_hold(u"from 外!"));
        // With the menu closed, what lay beneath it has to be painted again.
        EXPECT_TRUE(shows(desktop, item, COLOR_BTNFACE));

        desktop.press("alt+F4");
        EXPECT_TRUE(eventually([&] { return !ws_is_window(right.window); }));
        // The end of one window's thread leaves the other window answering.
        EXPECT_TRUE(left.comes_to_hold(u"aé漢!"));
    });
}

// Two thirds of its 1024 columns aren't a whole number.
TEST(Desktop, AKiosksWindowFillsADenseScreenToItsLastDot) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        // 144 dots per inch are 1.5 times the usual 96, so 1024 columns make 682.67 units. With
        // 682 units the window would cover 1023 dots and leave the last column bare.
        desktop.shell("xprop -root -f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER 'Xft.dpi: 144'");
        const Notes notes(u"notes", {50, 50});
        WsWindow kiosk = 0;
        // ws_show_window tells whether the window was visible before. It wasn't, so the condition
        // is true at once and no second kiosk is created.
        EXPECT_TRUE(notes.comes_true([&] {
            kiosk = ws_create_window({.class_name = CLASS_NAME, .title = u"kiosk", .style = WS_POPUP});
            return !ws_show_window(kiosk, SW_MAXIMIZE);
        }));
        EXPECT_TRUE(shows(desktop, {VirtualDesktop::SIZE.width - 1, 400}, COLOR_BTNFACE));
        EXPECT_TRUE(shows(desktop, {400, VirtualDesktop::SIZE.height - 1}, COLOR_BTNFACE));
        // A window can be destroyed only by the thread that owns it.
        EXPECT_TRUE(notes.comes_true([&] { return ws_destroy_window(kiosk); }));
    });
}

// Presses the keys and types a text right behind them, which the field is to get whole.
void type_behind(VirtualDesktop& desktop, const Notes& notes, const std::string& keys) {
    // One command sends it all, so no program start leaves a gap between the keys and the letters.
    // The text is compared as a whole: a lost, doubled or swapped letter fails.
    desktop.shell("xdotool key --delay 0 " + keys + " type --delay 0 abcdefgh");
    EXPECT_TRUE(notes.comes_to_hold(u"abcdefgh"));
    // Leaves the field empty for the next round.
    desktop.press("ctrl+a Delete");
}

// The keys pass through an input method, which has a use for Alt, too.
TEST(Desktop, WhatOthersUseWithAltDoesntLeadToTheMenu) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const InputMethod method;
        DesktopPeer manager;
        // Makes another program keep Alt with F9 and with the first mouse button for itself.
        manager.keep_with_alt("F9", 1);
        const Notes notes(u"notes", {50, 50});
        click_into(desktop, notes);
        // In each case something happens while Alt is down. If its release still opened the menu
        // bar, "t s" would pick Shout and add "!". As it is, the letters reach the input method,
        // which enters them as capitals on Return.
        for (const std::string use : {"click 1", "key F9", "key grave", "keydown F9 keyup alt keyup F9"}) {
            desktop.shell("xdotool keydown alt " + use + " keyup alt key t s Return");
            EXPECT_TRUE(notes.comes_to_hold(u"TS")) << use;
            desktop.press("ctrl+a Delete");
        }
        // End goes down before Alt and comes up in the midst of it, which must not confuse the
        // count of keys. The last Alt is pressed alone and so has to open the menu again.
        desktop.shell("xdotool keydown End keydown alt keydown F9 keyup End keyup alt keyup F9 key alt");
        EXPECT_TRUE(notes.comes_true(ws_menu_is_open));
        desktop.press("t s");
        EXPECT_TRUE(notes.comes_to_hold(u"!"));
    });
}

// The desktop passes the focus on only after the box has closed.
TEST(Desktop, NothingIsLostThatIsTypedWhileABoxCloses) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const Notes notes(u"notes", {50, 50});
        click_into(desktop, notes);
        // A failure ends the rounds, since each further one would wait out its time again.
        for (int round = 0; round < 12 && !testing::Test::HasFailure(); round++) {
            desktop.press("alt+t w");
            // The box must have the desktop's focus first. Return then closes it, and the letters
            // right behind may still be sent to a window that is going away.
            EXPECT_TRUE(eventually(
                [&] { return desktop.shell("xdotool getwindowfocus getwindowname") == "Warning\n"; }));
            type_behind(desktop, notes, "Return");
        }
    });
}

// The box has gone before the desktop gives it the keys.
TEST(Desktop, NothingIsLostThatIsTypedWhileABoxComesAndGoes) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const Notes notes(u"notes", {50, 50});
        click_into(desktop, notes);
        // Nothing waits for the box here, so Return and the letters may still be sent to the main
        // window while the box is the one to be closed.
        for (int round = 0; round < 40 && !testing::Test::HasFailure(); round++)
            type_behind(desktop, notes, "alt+t w Return");
    });
}

// A script that the first character has posted opens a window, while the next character waits and another is
// being composed.
TEST(Desktop, TextThatWaitsAndTextThatIsComposedGoOnInTheNextWindow) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const InputMethod method;
        const Notes notes(u"notes", {50, 50});
        click_into(desktop, notes);
        WsWindow next = 0;
        // While this runs, the window's thread handles no messages, so what is typed piles up
        // until it is fetched by hand.
        EXPECT_TRUE(notes.comes_true([&] {
            desktop.press("a b Return c");
            // By now "A" and "B" have been entered and "c" is still with the input method.
            EXPECT_TRUE(eventually([&] { return method.composes(1); }));
            WsMessage message = {};
            // Dispatches until the first character has gone into the field. The second one stays
            // in the queue.
            EXPECT_TRUE(eventually([&] {
                if (ws_peek(&message, WsPeek::Remove))
                    ws_dispatch(message);
                return message.number == WM_CHAR;
            }));
            // Posted messages are taken before waiting input, so the next peek fetches this one
            // and leaves "B" where it is.
            ws_post(notes.window, WM_USER + 1);
            EXPECT_TRUE(ws_peek(&message, WsPeek::Remove));
            next = ws_create_window(
                {.class_name = u"edit", .style = WS_POPUP | WS_VISIBLE, .rect = {400, 50, 600, 74}});
            // ws_set_focus gives the window that had the focus before, which may be none; the
            // second question covers that case.
            return ws_set_focus(next) || ws_focus() == next;
        }));
        // "B" was waiting and "C" was still being composed. Both follow the focus, in the order in
        // which they were typed.
        EXPECT_TRUE(notes.comes_true([&] { return ws_window_text(next) == u"BC"; }));
        EXPECT_TRUE(notes.comes_to_hold(u"A"));
    });
}

// The click waits too, while a script moves the focus.
TEST(Desktop, TextThatIsComposedAfterAClickGoesWhereThatLeads) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const InputMethod method;
        const Notes notes(u"notes", {50, 50});
        WsWindow clicked = 0, next = 0;
        // Both fields lie below the first one, which ends at 74, and side by side. Returning true
        // creates them just once.
        EXPECT_TRUE(notes.comes_true([&] {
            const auto add_field = [&](const WsRect& rect) {
                return ws_create_window({.class_name = u"edit",
                                         .style = WS_CHILD | WS_VISIBLE,
                                         .rect = rect,
                                         .parent = notes.window});
            };
            clicked = add_field({10, 80, 140, 104});
            next = add_field({150, 80, 280, 104});
            return true;
        }));
        click_into(desktop, notes);
        // The click can't be handled while this runs, so it waits in the queue and "c" is composed
        // after it.
        EXPECT_TRUE(notes.comes_true([&] {
            desktop.click(ws_window_rect(clicked).center());
            desktop.press("c");
            EXPECT_TRUE(eventually([&] { return method.composes(1); }));
            ws_post(notes.window, WM_USER + 1);
            WsMessage message;
            EXPECT_TRUE(ws_peek(&message, WsPeek::Remove));
            // The posted message comes out first, which shows that the click is still waiting.
            EXPECT_EQ(message.number, WM_USER + 1);
            // The first field had the focus until now. The click is handled later and takes it on
            // to the clicked field, where "C" belongs.
            return ws_set_focus(next) == notes.field;
        }));
        EXPECT_TRUE(notes.comes_true([&] { return ws_window_text(clicked) == u"C"; }));
        EXPECT_TRUE(notes.comes_to_hold(u""));
    });
}

TEST(Desktop, TheMouseMovesAndSizesAWindowUntilTheDisplayIsLost) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const Notes notes(u"notes", {50, 50});
        // Drags in two steps. The window has to follow the first while the button is still down,
        // and be at its goal with the mouse released after the second.
        const auto drag = [&](WsPoint from, WsPoint by, const WsRect& expected) {
            desktop.move_to(from);
            desktop.shell("xdotool mousedown 1");
            const WsRect before = ws_window_rect(notes.window);
            desktop.move_to(from + WsPoint{by.x / 2, by.y / 2});
            EXPECT_TRUE(notes.comes_true([&] { return ws_window_rect(notes.window) != before; }));
            desktop.move_to(from + by);
            desktop.shell("xdotool mouseup 1");
            EXPECT_TRUE(
                notes.comes_true([&] { return ws_window_rect(notes.window) == expected && !ws_capture(); }));
            EXPECT_TRUE(shows(desktop, {expected.right - 10, expected.bottom - 10}, COLOR_BTNFACE));
        };
        click_into(desktop, notes);
        // The caption moves the window by {400, 300}. Then {748, 508}, two dots inside the lower
        // right corner, is pulled by {100, 60}, so 300 by 160 becomes 400 by 220.
        drag(on_caption(notes), {400, 300}, {450, 350, 750, 510});
        drag({748, 508}, {100, 60}, {450, 350, 850, 570});

        // Nobody could bring it back.
        EXPECT_TRUE(notes.comes_true([&] {
            // Without a window manager there is nothing to restore it from, so the command must
            // leave the window at its width of 850 - 450 = 400.
            ws_send(notes.window, WM_SYSCOMMAND, SC_MINIMIZE);
            return !ws_is_minimized(notes.window) && ws_window_rect(notes.window).width() == 400;
        }));

        desktop.end_server();
        // Read straight from the count and not by ASK, as the window may already be gone.
        EXPECT_TRUE(eventually([] { return Notes::sessions_ended == 1; }));
    });
}

// --- Beneath a window manager ------------------------------------------------------------------------------

// A window that the desktop is just bringing back can't be asked yet.
bool is_held(VirtualDesktop& desktop, const std::string& title, const std::string& state,
             const std::string& property = "_NET_WM_STATE") {
    // Looks at the property on the window that other programs see. If no visible window has
    // exactly this title, xargs runs nothing, the output is empty and the answer is no.
    const std::string window = "xdotool search --onlyvisible --name '^" + title + "$'";
    return desktop.shell(window + " | xargs -rI{} xprop -id {} " + property).find(state) != std::string::npos;
}

// Both say the same, and the window is painted to its corner.
void expect_place(VirtualDesktop& desktop, const Notes& notes, const std::string& state,
                  const WsRect& place) {
    // An empty state stands for a window that is neither maximized nor full. A full one counts as
    // maximized for the layer, and so only the desktop's property tells the two apart.
    EXPECT_TRUE(notes.comes_true([&] {
        return ws_window_rect(notes.window) == place && ws_is_maximized(notes.window) == !state.empty();
    })) << state;
    EXPECT_TRUE(eventually([&] {
        return state.empty() ? !is_held(desktop, "notes", "MAXIMIZED") && !is_held(desktop, "notes", "FULL")
                             : is_held(desktop, "notes", state);
    })) << state;
    EXPECT_TRUE(shows(desktop, {place.right - 10, place.bottom - 10}, COLOR_BTNFACE)) << state;
}

TEST(ManagedDesktop, WhoeverMaximizesAWindowEitherSideCanRestoreIt) {
    in_fresh_process([] {
        constexpr WsRect NORMAL = {50, 50, 350, 210};
        const WsRect all = WsRect::of(VirtualDesktop::SIZE);
        VirtualDesktop desktop;
        desktop.start_manager();
        const Notes notes(u"notes", NORMAL.origin());
        expect_place(desktop, notes, "", NORMAL);
        // Sends the command that a caption button would send.
        const auto by_button = [&](uint32_t command) {
            ws_post(notes.window, WM_SYSCOMMAND, command);
        };
        const auto by_desktop = [&](const std::string& change) {
            desktop.shell("wmctrl -r notes -b " + change);
        };
        // Each side undoes what the other did. The second round shows that the first left neither
        // side with a wrong idea of the window's state or its normal place.
        for (int round = 0; round < 2; round++) {
            by_desktop("add,maximized_vert,maximized_horz");
            expect_place(desktop, notes, "MAXIMIZED", all);
            by_button(SC_RESTORE);
            expect_place(desktop, notes, "", NORMAL);
            by_button(SC_MAXIMIZE);
            expect_place(desktop, notes, "MAXIMIZED", all);
            by_desktop("remove,maximized_vert,maximized_horz");
            expect_place(desktop, notes, "", NORMAL);
        }
        by_desktop("add,fullscreen");
        expect_place(desktop, notes, "FULLSCREEN", all);
        by_button(SC_RESTORE);
        expect_place(desktop, notes, "", NORMAL);

        const auto open_maximized = [](uint32_t style) {
            return ws_create_window({.class_name = CLASS_NAME,
                                     .title = u"large",
                                     .style = style | WS_MAXIMIZE | WS_VISIBLE,
                                     .rect = {400, 300, 600, 400}});
        };
        // A window with a caption is maximized, and one without is made full. The rest is the same
        // for both.
        for (const auto& [style, state] : {std::pair{WS_OVERLAPPEDWINDOW, "MAXIMIZED"},
                                           {WS_POPUP, "FULLSCREEN"}}) { // The second is a kiosk's.
            WsWindow large = 0;
            EXPECT_TRUE(notes.comes_true([&] { return (large = open_maximized(style)) != 0; }));
            // {1004, 748} lies outside the window's normal place, so its colour tells whether the
            // window is large.
            const WsPoint corner = {all.right - 20, all.bottom - 20};
            EXPECT_TRUE(shows(desktop, corner, COLOR_BTNFACE)) << state;
            EXPECT_TRUE(eventually([&] { return is_held(desktop, "large", state); })) << state;
            EXPECT_TRUE(notes.comes_true([&] { return ws_show_window(large, SW_RESTORE); }));
            EXPECT_TRUE(eventually([&] { return desktop.color_at(corner) != ws_color(COLOR_BTNFACE); }))
                << state;
            // Ten dots inside the lower right corner of {400, 300, 600, 400}, the place given at
            // creation, though the window has been large from the start.
            EXPECT_TRUE(shows(desktop, {590, 390}, COLOR_BTNFACE)) << state;
            EXPECT_TRUE(notes.comes_true([&] { return ws_destroy_window(large); }));
        }
    });
}

TEST(ManagedDesktop, AClickMeetsAWindowWhoseMoveWasRefused) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        const Notes notes(u"notes", {50, 50});
        const WsPoint on_field = ws_window_rect(notes.field).center();
        EXPECT_TRUE(shows(desktop, on_field, COLOR_WINDOW));
        DesktopPeer manager;
        manager.manage_windows();
        // The layer already counts on the new place, while the window stays on the screen where it
        // was.
        EXPECT_TRUE(notes.comes_true([&] { return ws_move_window(notes.window, {450, 350, 750, 510}); }));
        manager.refuse_next_place();
        desktop.click(on_field);
        EXPECT_TRUE(notes.comes_true([&] { return ws_focus() == notes.field; }));
        // The click at the old place found the field, so the layer must have gone back to where
        // the window really is.
        EXPECT_EQ(ws_window_rect(notes.window).origin(), (WsPoint{50, 50}));
    });
}

TEST(ManagedDesktop, WhatTheDesktopHidesComesBackWithTheKeys) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        desktop.start_manager();
        const Notes notes(u"notes", {50, 50});
        click_into(desktop, notes);
        desktop.with_window("notes", "windowminimize");
        EXPECT_TRUE(notes.comes_true([&] { return ws_is_minimized(notes.window); }));
        desktop.shell("wmctrl -a notes");
        // The focus returns to the window itself and not to its field, which is why the field is
        // clicked once more.
        EXPECT_TRUE(
            notes.comes_true([&] { return !ws_is_minimized(notes.window) && ws_focus() == notes.window; }));
        click_into(desktop, notes);
        // Home does nothing in an empty field, but the letters behind it show that keys arrive
        // whole again.
        type_behind(desktop, notes, "Home");
    });
}

TEST(ManagedDesktop, ARestoredWindowHasItsPaletteAndItsLimitsAgain) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        desktop.start_manager();
        const Notes notes(u"notes", {50, 50});
        WsWindow palette = 0;
        EXPECT_TRUE(notes.comes_true([&] {
            // WS_POPUP with a parent makes an owned window and not a child, so it is minimized and
            // restored along with its owner.
            palette = ws_create_window({.class_name = CLASS_NAME,
                                        .title = u"palette",
                                        .style = WS_POPUP | WS_CAPTION | WS_VISIBLE,
                                        .rect = {400, 300, 600, 400},
                                        .parent = notes.window});
            return palette != 0;
        }));
        // {590, 390} lies in the palette and {340, 200} in its owner, each ten dots from the lower
        // right corner.
        const auto expect_both = [&] {
            EXPECT_TRUE(shows(desktop, {590, 390}, COLOR_BTNFACE));
            EXPECT_TRUE(shows(desktop, {340, 200}, COLOR_BTNFACE));
            EXPECT_TRUE(notes.comes_true(
                [&] { return !ws_is_minimized(notes.window) && !ws_is_minimized(palette); }));
        };
        expect_both();
        for (const bool by_desktop : {true, false}) {
            ws_post(notes.window, WM_SYSCOMMAND, SC_MINIMIZE);
            EXPECT_TRUE(
                notes.comes_true([&] { return ws_is_minimized(notes.window) && ws_is_minimized(palette); }));
            if (by_desktop)
                desktop.shell("wmctrl -a notes");
            else
                ws_post(notes.window, WM_SYSCOMMAND, SC_RESTORE);
            expect_both();
            // The smallest size is a hint on the window for the manager, and has to be there after
            // each return.
            EXPECT_TRUE(
                eventually([&] { return is_held(desktop, "notes", "minimum size", "WM_NORMAL_HINTS"); }));
        }
    });
}

TEST(ManagedDesktop, AMaximizedWindowComesBackOnTheMonitorToWhichItWasTaken) {
    in_fresh_process([] {
        const WsRect left = {0, 0, 512, 768}, right = {512, 0, 1024, 768};
        VirtualDesktop desktop;
        // Splits the one screen into two monitors of 512 columns. The second has no output of its
        // own, hence "none".
        desktop.shell("xrandr --setmonitor left 512/130x768/200+0+0 screen");
        desktop.shell("xrandr --setmonitor right 512/130x768/200+512+0 none");
        desktop.start_manager();
        const Notes notes(u"notes", {50, 50});
        const auto by_button = [&](uint32_t command) {
            ws_post(notes.window, WM_SYSCOMMAND, command);
        };
        by_button(SC_MAXIMIZE);
        expect_place(desktop, notes, "MAXIMIZED", left);
        // Moves the maximized window to x = 600, in the right half, and leaves its size alone by
        // the -1 values.
        desktop.shell("wmctrl -r notes -e 0,600,0,-1,-1");
        expect_place(desktop, notes, "MAXIMIZED", right);
        by_button(SC_MINIMIZE);
        EXPECT_TRUE(notes.comes_true([&] { return ws_is_minimized(notes.window); }));
        // The first restore leads from minimized back to maximized, and only the second to the
        // normal size.
        by_button(SC_RESTORE);
        expect_place(desktop, notes, "MAXIMIZED", right);
        by_button(SC_RESTORE);
        // The normal place has gone along to the other monitor: 50 + 512 = 562.
        expect_place(desktop, notes, "", WsRect::at({562, 50}, {300, 160}));
    });
}

TEST(ManagedDesktop, AWindowThatOpensMinimizedWaitsForTheUser) {
    in_fresh_process([] {
        VirtualDesktop desktop;
        desktop.start_manager();
        const Notes notes(u"notes", {50, 50});
        WsWindow later = 0;
        EXPECT_TRUE(notes.comes_true([&] {
            later = ws_create_window({.class_name = CLASS_NAME,
                                      .title = u"later",
                                      .style = WS_OVERLAPPEDWINDOW,
                                      .rect = {400, 300, 600, 400}});
            ws_show_window(later, SW_SHOWMINIMIZED);
            // The new title is set after the other window's requests, so whoever finds it knows
            // that those have been made.
            return later != 0 && ws_set_window_text(notes.window, u"ready");
        }));
        desktop.with_window("ready", ""); // It has got all that was asked of it before.
        EXPECT_TRUE(eventually([&] {
            // The search has no --onlyvisible here, since a minimized window isn't visible.
            return desktop.shell("xdotool search --name '^later$' | xargs -rn1 xprop _NET_WM_STATE -id")
                       .find("HIDDEN") != std::string::npos;
        }));
        EXPECT_TRUE(notes.comes_true([&] { return ws_is_minimized(later); }));
        desktop.shell("wmctrl -a later");
        EXPECT_TRUE(shows(desktop, {590, 390}, COLOR_BTNFACE));
        // The first place it takes on the screen is the one given at creation, although it was
        // minimized in between.
        EXPECT_TRUE(notes.comes_true([&] {
            return !ws_is_minimized(later) && ws_window_rect(later) == WsRect{400, 300, 600, 400};
        }));
    });
}

} // namespace
