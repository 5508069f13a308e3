// The desktop's back end alone, on an X server of its own.
#include "shr/text/shr_text.h"
#include "support/virtual_desktop.h"
#include "ws/graphics/ws_graphics.h"
#include "ws/screen/ws_display.h"

#include <deque>
#include <future>

#include "support/desktop_peer.h"
#include "support/input_method.h"

namespace {

// Drives the display back end directly, with no window layer above it. The tests show, paint and
// activate windows through WsDisplay, act as the user or as another program through the virtual
// desktop and its helpers, and read what the display reports. The display calls Events on its own
// thread, which writes each report down as a line; a test then takes the lines up to one it
// expects and compares those before it. Lines that are taken are gone, so each check covers what
// has happened since the last. Most tests start with one red window that has the focus, and the
// later group adds an input method.
constexpr WsWindow FIRST = 1;
// The numbers appear in the lines as they are, as in "focus 2". A 0 there means none of our
// windows.
constexpr WsWindow SECOND = 2;
constexpr WsColor RED = ws_rgb(200, 10, 20);
constexpr WsColor BLUE = ws_rgb(30, 40, 220);

// It writes each event down as a line.
class Events final : public WsDisplayEvents {
public:
    // Takes the lines up to the given one, and gives those before it that begin with `about`.
    std::string until(const std::string& last, const std::string& about = "") {
        // Collects over several attempts. Lines that don't begin with `about` are dropped for
        // good, and the last line isn't part of the result: until("up 35", "key") may give "key 65
        // 'a'; key 35 ''; ".
        std::string before;
        const bool came = eventually([&] {
            // Held for one attempt at a time, so the display's thread can add lines between two.
            const std::lock_guard lock(mutex);
            while (!lines.empty()) {
                const std::string line = lines.front();
                lines.pop_front();
                if (line == last)
                    return true;
                if (line.starts_with(about))
                    before += line + "; ";
            }
            return false;
        });
        // On a timeout the test goes on with what has come, and the message shows it.
        EXPECT_TRUE(came) << last << " after " << before;
        return before;
    }

    // The number of the latest report. A test hands it back as `heard` to say that it knows of all
    // changes so far.
    std::atomic<uint32_t> last_report = 0;

    // The display's own thread does it, and so gets all that it asks of the display at once.
    void at_next_key(std::function<void()> work) {
        // There is room for one piece of work, so a second call before the next key replaces the
        // first.
        const std::lock_guard lock(mutex);
        next_work = std::move(work);
    }

private:
    template <class... Parts>
    void note(const Parts&... parts) {
        const std::lock_guard lock(mutex);
        // Inserting into a temporary stream gives the same stream back with its own type, so str()
        // can be called on the whole chain.
        lines.push_back((std::ostringstream() << ... << parts).str());
    }
    static std::string held(WsModifiers with) {
        // Each name brings its own leading space, so a line without modifiers ends right after its
        // text.
        return std::string(with.shift ? " shift" : "") + (with.control ? " ctrl" : "") +
               (with.alt ? " alt" : "");
    }

    void pointer_moved(WsWindow window, WsPoint at, WsModifiers) override {
        note("pointer ", window, " ", at.x, ",", at.y);
    }
    // Button 0 is the left one, as in "button 0 down 1 150,160", where the window and the place
    // follow.
    void button_changed(WsWindow window, WsPoint at, WsButton button, bool down, WsModifiers with) override {
        note("button ", int(button), down ? " down " : " up ", window, " ", at.x, ",", at.y, held(with));
    }
    void wheel_turned(WsWindow, WsPoint, int32_t distance, WsModifiers) override { note("wheel ", distance); }
    void pointer_left() override { note("left"); }
    // Writes the line first and then does the work left by at_next_key, on a press as well as a
    // release.
    void key_changed(uint32_t key, bool down, std::u16string_view text, WsModifiers with) override {
        if (down)
            note("key ", key, " '", shr_to_utf8(text), "'", held(with));
        else
            note("up ", key, held(with));
        std::unique_lock lock(mutex);
        // The slot is emptied and the lock released before the work runs, because the work may
        // itself call at_next_key. That would otherwise block on the mutex, or have its new work
        // wiped out.
        const std::function<void()> work = std::exchange(next_work, nullptr);
        lock.unlock();
        if (work)
            work();
    }
    void input_withheld() override { note("withheld"); }
    // Text that belongs to no single key has no number, as in "key 'é'". It begins with "key" too,
    // so a test sees it in order among the keys. A window follows when the text is meant for a
    // certain one.
    void text_entered(std::u16string_view text, WsWindow place) override {
        note("key '", shr_to_utf8(text), "'", place ? " for " + std::to_string(place) : "");
    }
    void focus_changed(WsWindow window) override { note("focus ", window); }
    void window_changed(WsWindow window, WsDisplayState state, const WsRect& to, uint32_t number) override {
        // Set before the line is written, so a test that has seen the line finds at least this
        // number.
        last_report = number;
        // Indexed by the value of WsDisplayState, so the words must keep the order of its members.
        constexpr const char* STATES[] = {"moved ", "minimized ", "maximized ", "full "};
        note(STATES[int(state)], window, " ", to.left, ",", to.top, " ", to.width(), "x", to.height());
    }
    void close_requested(WsWindow window) override { note("close ", window); }
    void work_areas_changed(const std::vector<WsRect>& before) override {
        // Tells only the top of the first area as it was before the change. The new areas are
        // asked of the display.
        note("area was ", before.front().top, " from the top");
    }
    // The first window reaches from 100 to 300, so its left half takes files and its right half
    // refuses them.
    bool takes_files(WsWindow, WsPoint at) override { return at.x < 200; }
    void files_dropped(WsWindow window, WsPoint at, std::vector<std::u16string> paths) override {
        std::string all;
        for (const std::u16string& path : paths)
            all += " '" + shr_to_utf8(path) + "'";
        note("files ", window, " ", at.x, ",", at.y, all);
    }
    void display_lost() override { note("lost"); }

    // Guards the lines and the next work, which the display's thread and the test's thread both
    // use.
    std::mutex mutex;
    std::deque<std::string> lines;
    std::function<void()> next_work;
};

class Display : public testing::Test {
protected:
    // Some tests call it a second time to connect anew, after they have reset the display.
    void SetUp() override {
        display = ws_graphics()->open_desktop(events);
        ASSERT_TRUE(display);
        open(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"}, RED);
        display->activate(FIRST);
        // Taking this line means that a later "focus 1" is a new event.
        events.until("focus 1");
    }

    void open_untrusted() {
        // Makes a key file whose connections the server treats as untrusted, and prints its full
        // path.
        const std::string file = desktop.shell("xauth -f u generate $DISPLAY . untrusted; printf %s $PWD/u");
        setenv("XAUTHORITY", file.c_str(), true);
        // The old connection ends first, and its windows with it. A test that needs the first
        // window has to open it again.
        display.reset();
        display = ws_graphics()->open_desktop(events);
        unsetenv("XAUTHORITY");
    }

    void open(WsWindow window, const WsDisplayWindow& state, WsColor color) {
        // The window is shown before it has a picture; paint() then waits until the picture is on
        // the screen.
        display->show(window, state);
        paint(window, state.rect, color);
    }
    void paint(WsWindow window, const WsRect& rect, WsColor color) {
        // Only the size of rect matters to the picture, which begins at the window's own corner.
        // Its centre on the screen is where the colour is looked for.
        const WsSurface picture(rect.size(), ws_pixel(color));
        display->present(window, picture, picture.bounds());
        EXPECT_TRUE(shows(rect.center(), color));
    }
    bool shows(WsPoint point, WsColor color) {
        return eventually([&] { return desktop.color_at(point) == color; });
    }

    // Destroyed in reverse order: the display goes first, while the events it reports to and the
    // server it talks to still exist.
    VirtualDesktop desktop;
    Events events;
    std::unique_ptr<WsDisplay> display;
};

TEST_F(Display, ShowsPicturesAndRepaintsThemUnasked) {
    EXPECT_TRUE(display->screen_size() == VirtualDesktop::SIZE);
    EXPECT_TRUE(display->work_areas() == std::vector{WsRect::of(VirtualDesktop::SIZE)});
    WsSurface picture({200, 100}, ws_pixel(BLUE));
    // The area counts from the window's corner, so on the screen it covers 110 to 130 and 120 to
    // 140. {129, 139} is its last dot, and {130, 139} just outside must stay red.
    display->present(FIRST, picture, {10, 20, 30, 40});
    EXPECT_TRUE(shows({129, 139}, BLUE));
    EXPECT_EQ(desktop.color_at({130, 139}), RED);

    // Covers the first window by ten dots on each side, so nothing of it remains in sight.
    open(SECOND, {.rect = {90, 90, 310, 210}, .title = u"", .role = WsDisplayRole::Passive, .owner = FIRST},
         0x123456);
    // Nobody presents the first window again after this, so both its red and the blue patch must
    // come from what the display has kept.
    display->hide(SECOND);
    EXPECT_TRUE(shows({299, 199}, RED));
    EXPECT_EQ(desktop.color_at({110, 120}), BLUE);
}

TEST_F(Display, WhatLiesBetweenTwoChangesIsntSentAgain) {
    // Another program paints over the middle of the window behind the display's back. This mark
    // would vanish if the middle were sent again.
    DesktopPeer().blacken(200, 150);
    // Both changes are made within one piece of work, so they are pending together. One rectangle
    // around them would be {0, 0, 200, 100} and would cover the mark.
    events.at_next_key([&] {
        const WsSurface picture({200, 100}, ws_pixel(BLUE));
        display->present(FIRST, picture, {0, 0, 10, 10});
        display->present(FIRST, picture, {190, 90, 200, 100});
    });
    desktop.press("a");
    // Lies in the second patch, which reaches from 290 to 300 and from 190 to 200 on the screen.
    EXPECT_TRUE(shows({295, 195}, BLUE));
    EXPECT_EQ(desktop.color_at({200, 150}), ws_rgb(0, 0, 0));
}

TEST(Depths, AScreenWithFewerColoursShowsTheNearestOnes) {
    const VirtualDesktop desktop(16);
    Events events;
    const std::unique_ptr<WsDisplay> display = ws_graphics()->open_desktop(events);
    ASSERT_TRUE(display);
    display->show(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"});
    const WsSurface picture({200, 100}, ws_pixel(RED));
    display->present(FIRST, picture, picture.bounds());
    // 200 * 31 / 255 is 24.3, so the nearest red is 24, whereas cutting off the low three bits
    // would give 25. Green is 10 * 63 / 255 = 2.5, a little below the half, and blue 20 * 31 / 255
    // = 2.4.
    constexpr uint16_t NEAREST = 24 << 11 | 2 << 5 | 2; // Red and blue have five bits, and green six.
    EXPECT_TRUE(eventually([&] { return desktop.bits_at({200, 150}) == NEAREST; }));
}

// It has one table of colours at a time, which nobody exchanges without a window manager.
TEST(Depths, AnOldScreenHasTheColoursOfAllWindows) {
    VirtualDesktop desktop(8);
    Events events;
    const std::unique_ptr<WsDisplay> display = ws_graphics()->open_desktop(events);
    ASSERT_TRUE(display);
    display->show(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"});
    display->show(SECOND, {.rect = {400, 100, 600, 200}, .title = u"second"});
    for (const std::string title : {"first", "second"}) {
        desktop.with_window(title, "getwindowname");
        // xwininfo writes this beside a table of colours that is in force. Both windows can have
        // it at once only if they share the table.
        EXPECT_NE(desktop.shell("xwininfo -name " + title).find("(installed)"), std::string::npos) << title;
    }
}

TEST_F(Display, FollowsTheDensityOfTheDesktopsSettings) {
    EXPECT_TRUE(display->scale().is_one());
    // The scale is the setting divided by 96: 144 gives 1.5 and 192 gives 2. A name with a star
    // counts as well, and an empty value leads back to 1.
    for (const auto& [setting, factor] :
         {std::pair{"Xft.dpi: 144", 1.5}, {"*dpi: 192", 2}, {"Xft.dpi:", 1}}) {
        desktop.shell("xprop -root -f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER '" + std::string(setting) +
                      "'");
        EXPECT_TRUE(eventually([&] { return display->scale().factor() == factor; })) << setting;
    }
}

TEST_F(Display, TellsOfTheDesktopsBars) {
    // The line tells the area before the change. It was at 0 when the bar of 30 comes, and at 30
    // when the bar goes, which is 30 - bar in both rounds.
    for (const int32_t bar : {30, 0}) {
        desktop.shell("xprop -root -f _NET_WORKAREA 32c -set _NET_WORKAREA 0," + std::to_string(bar) +
                      ",300,200");
        events.until("area was " + std::to_string(30 - bar) + " from the top");
        EXPECT_EQ(display->work_areas(), (std::vector{WsRect::at({0, bar}, {300, 200})}));
    }
}

TEST_F(Display, TellsOfEachMonitor) {
    const std::vector<WsRect> whole = display->work_areas();
    // A bar of 20 at the top of the whole screen: 20 + 748 = 768.
    desktop.shell("xprop -root -f _NET_WORKAREA 32c -set _NET_WORKAREA 0,20,1024,748");
    events.until("area was 0 from the top");
    desktop.shell("xrandr --setmonitor left 400/100x600/150+0+0 screen");
    desktop.shell("xrandr --setmonitor right 600/150x700/175+424+68 none");
    // Each monitor's area is its part of the common one. The left one loses its upper 20 rows,
    // while the right one begins at 68 and loses nothing. Asked repeatedly, as the monitors come
    // one after the other.
    EXPECT_TRUE(eventually([&] {
        return display->work_areas() == std::vector<WsRect>{{0, 20, 400, 600}, {424, 68, 1024, 768}};
    }));
}

TEST_F(Display, KeysBringTheirNumbersAndText) {
    desktop.type("aé漢");
    desktop.press("dead_circumflex o shift+Tab ctrl+c alt+f exclam Prior KP_Enter End");
    // Characters that the layout lacks, and the accent with its letter, arrive as text without a
    // number. Ctrl+C has a number but no text, and "exclam" brings a Shift of its own. Releases
    // are left out by the filter.
    EXPECT_EQ(events.until("up 35", "key"),
              "key 65 'a'; key 'é'; key '漢'; key 'ô'; key 16 ''; key 9 '' shift; key 17 ''; key 67 '' ctrl; "
              "key 18 ''; key 70 'f' alt; key 16 ''; key 49 '!' shift; key 33 ''; key 13 ''; key 35 ''; ");
}

TEST_F(Display, AnotherProgramsKeyWithoutACodeIsNoText) {
    DesktopPeer().send_keys(150, 160, {{.code = 0}}); // Only input methods mean something by it.
    desktop.press("a End");
    // The key without a code leaves no line at all, not even an empty text.
    EXPECT_EQ(events.until("up 35", "key"), "key 65 'a'; key 35 ''; ");
}

TEST_F(Display, AnAccentDoesntWaitForALetterElsewhere) {
    desktop.press("dead_circumflex");
    // The click ends the wait for a letter, so the "o" that follows is a plain key 79 and not 'ô'.
    desktop.click({150, 160});
    desktop.press("o End");
    EXPECT_EQ(events.until("up 35", "key"), "key 79 'o'; key 35 ''; ");
}

TEST_F(Display, KeysAreKnownByTheirPlaceWhereNoLayoutHasLatinLetters) {
    // xdotool takes these numbers as key codes, which name a place on the keyboard whatever the
    // layout says.
    constexpr char LETTER_C[] = "54", BESIDE_ONE[] = "49", BESIDE_L[] = "47", BESIDE_P[] = "34";
    desktop.shell("setxkbmap ru");
    desktop.press(std::string("ctrl+") + LETTER_C + " alt+" + LETTER_C + " alt+" + BESIDE_ONE);
    desktop.shell("setxkbmap de");
    desktop.press(std::string("alt+") + BESIDE_L + " " + BESIDE_P + " End");
    // The number follows the place where the layout has no Latin letter, and the text follows the
    // layout: the C key gives 67 with a Cyrillic 'с'. Ctrl with it brings no text.
    EXPECT_EQ(events.until("up 35", "key"),
              "key 17 ''; key 67 '' ctrl; key 18 ''; key 67 'с' alt; key 18 ''; key 192 'ё' alt; key 18 ''; "
              "key 186 'ö' alt; key 219 'ü'; key 35 ''; ");
}

TEST_F(Display, KeysAreKnownWithoutTheServersKeyboardExtension) {
    display.reset();
    // Xlib reads this when it connects, so it is set around SetUp and taken away before the other
    // programs start.
    setenv("XKB_DISABLE", "1", true); // An untrusted connection doesn't have it either.
    SetUp();
    unsetenv("XKB_DISABLE");
    desktop.press("a ctrl+s BackSpace Tab exclam End");
    EXPECT_EQ(events.until("up 35", "key"), "key 65 'a'; key 17 ''; key 83 '' ctrl; key 8 ''; key 9 ''; "
                                            "key 16 ''; key 49 '!' shift; key 35 ''; ");
    // AltGr with the Q key gives '@' in the German layout. Then S is held down with repetition
    // switched on.
    desktop.shell("setxkbmap -layout de,us; xdotool key ISO_Level3_Shift+24; xset r on; xdotool keydown s");
    EXPECT_EQ(events.until("key 83 's'", "key"), "key 81 '@'; ");
    // No filter here, so a release written between two repetitions would show.
    EXPECT_EQ(events.until("key 83 's'"), ""); // It is held, and not pressed again.
    desktop.shell("xdotool keyup s");
    desktop.shell("setxkbmap -layout es; xdotool key ISO_Level3_Shift+34");
    events.until("key '['"); // That key has an accent without AltGr.
}

TEST_F(Display, KeysAreKnownAsOtherServersWithoutTheExtensionSendThem) {
    constexpr unsigned RIGHT_ALT = 108, LETTER_Q = 24, LETTER_S = 39, SPARE = 191;
    // The same steps as in the test before, so that the display works from the plain key events
    // which the peer then sends.
    display.reset();
    setenv("XKB_DISABLE", "1", true);
    SetUp();
    unsetenv("XKB_DISABLE");
    DesktopPeer peer;
    const auto type = [&](std::initializer_list<DesktopPeer::Key> keys) {
        peer.send_keys(150, 160, keys);
    };

    // The second layout is chosen. Its AltGr may be an Alt key in the first one.
    for (const auto& [layouts, typed] :
         {std::pair("us,de,fr", "key 81 '@'"), std::pair("de,fr", "key 65 'æ'")}) {
        desktop.shell(std::string("setxkbmap -layout ") + layouts);
        type({{.code = RIGHT_ALT, .state = Mod5Mask},
              {.code = LETTER_Q, .state = Mod5Mask},
              {.code = RIGHT_ALT, .state = Mod5Mask, .type = KeyRelease}});
        // The press of AltGr itself must not leave a line, or it would be found here.
        EXPECT_EQ(events.until(typed, "key"), "");
    }

    // Behind a viewer each repetition of a held key has its own time, and Tab with Shift is another key.
    type({{.code = LETTER_S, .time = 100},
          {.code = LETTER_S, .time = 130, .type = KeyRelease},
          {.code = LETTER_S, .time = 132}});
    events.until("key 83 's'");
    // The second press is written, and no "up 83" before it.
    EXPECT_EQ(events.until("key 83 's'"), "");
    // Puts ISO_Left_Tab on a key of its own, the one that SPARE names. With Shift it has to arrive
    // as an ordinary Tab.
    desktop.shell("xkbcomp -w 0 - $DISPLAY", R"(xkb_keymap {
        xkb_keycodes { include "evdev" }; xkb_types { include "complete" }; xkb_compat { include "complete" };
        xkb_symbols { include "pc+us" key <FK13> { [ ISO_Left_Tab ] }; }; };)");
    type({{.code = SPARE, .state = ShiftMask}});
    events.until("key 9 '' shift");
}

TEST_F(Display, AManagerIsAskedForNothingOverAnUntrustedConnection) {
    desktop.start_manager();
    open_untrusted();
    // The manager is running, but the display must not offer what it couldn't ask of it. A true
    // result would make the caller leave the drag to nobody.
    EXPECT_FALSE(display->can_minimize());
    EXPECT_FALSE(display->begin_drag(FIRST, HTCAPTION, {150, 110}));
}

TEST_F(Display, AManagerItselfGivesTheKeysToANewWindowOverAnUntrustedConnection) {
    open_untrusted();
    open(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"}, RED);
    desktop.click({150, 160});
    events.until("button 0 up 1 150,160");
    DesktopPeer manager;
    manager.manage_windows();
    // No activate() follows, so the focus reported below can come only from the manager's own
    // choice.
    display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
    manager.frame_next_window(400, 100, [] {});
    events.until("focus 2");
}

TEST_F(Display, AManagerLearnsOfAnOwnerThatIsShownLater) {
    // The owned window is shown while its owner is hidden, and its tie to the owner must still be
    // right after the owner comes back.
    display->hide(FIRST);
    open(SECOND,
         {.rect = {400, 100, 500, 200}, .title = u"second", .role = WsDisplayRole::Owned, .owner = FIRST},
         BLUE);
    open(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"}, RED);
    const std::string owner = desktop.shell("printf %x $(xdotool search --name '^first$')");
    // The property holds the owner's number in hexadecimal, so grep finds it only if it names the
    // window shown last.
    desktop.shell("xprop -id $(xdotool search --name '^second$') WM_TRANSIENT_FOR | grep " + owner);
}

TEST_F(Display, TheMouseIsHeardOutsideOnlyWhileItIsHeld) {
    display->set_cursor({.stock = IDC_IBEAM});
    // The X server's button 3 is the right one, which is reported as 1. Its button 5 is the wheel
    // turned down by one notch, reported as -120.
    desktop.click({150, 160}, 3);
    EXPECT_EQ(events.until("button 1 up 1 150,160", "button"), "button 1 down 1 150,160; ");
    desktop.click({150, 160}, 5);
    events.until("wheel -120");
    desktop.click({500, 500});
    // The click at {500, 500} is outside, so the pointer leaves the window and no button is
    // reported.
    EXPECT_EQ(events.until("left", "button"), "");

    desktop.move_to({700, 400});
    // The position can still be asked for, though no movement out there is reported.
    EXPECT_TRUE(display->pointer_position() == WsPoint(700, 400));

    display->hold_pointer(true);
    display->set_cursor({.image = WsSurface({8, 8}), .hot_spot = {4, 4}});
    // By the time the answer is here, the server has handled the hold that was asked for before
    // it.
    display->clipboard_text(); // Its answer comes after the commands before it.
    desktop.click({600, 600});
    // With the pointer held, a click outside arrives too. It belongs to none of our windows, hence
    // the 0.
    EXPECT_EQ(events.until("button 0 up 0 600,600", "button"), "button 0 down 0 600,600; ");
}

TEST_F(Display, OnlyTheDesktopsOwnMovesAreReported) {
    // What the layer believes of the window. `heard` stays as it is throughout, as with a layer
    // that hasn't yet dealt with any report.
    WsDisplayWindow known = {.rect = {100, 100, 300, 200}, .title = u"first"};
    const auto change = [&](const WsRect& rect, const char16_t* title) {
        const WsDisplayWindow before = known;
        known.rect = rect;
        known.title = title;
        display->change(FIRST, before, known);
    };
    // Fifty moves in quick succession, whose echoes from the server arrive late. {349, 150} is the
    // last column at the final place, as 150 + 200 = 350.
    for (int32_t x = 101; x <= 150; x++)
        change(WsRect::at({x, 100}, {200, 100}), u"renamed");
    EXPECT_TRUE(shows({349, 150}, RED));
    desktop.with_window("renamed", "windowmove 400 300");
    // None of our own fifty moves may turn up before the one made by the desktop.
    EXPECT_EQ(events.until("moved 1 400,300 200x100", "moved"), "");
    desktop.with_window("renamed", "windowmove 500 300");
    events.until("moved 1 500,300 200x100");

    // A layer that hasn't heard of the moves doesn't pull the window back.
    change(known.rect, u"late");
    desktop.with_window("late", "windowsize 220 120");
    EXPECT_EQ(events.until("moved 1 500,300 220x120", "moved"), "");

    // It will follow them, and so is told what has become of its own wish. One for a size alone moves
    // nothing.
    change(WsRect::at(known.rect.origin(), {210, 110}), u"late");
    events.until("moved 1 500,300 210x110");
    // A new corner is a wish to move, and it wins over the desktop's place. Its outcome is
    // reported although it is our own doing.
    change({600, 100, 700, 200}, u"late");
    events.until("moved 1 600,100 100x100");
    known.rect = {600, 100, 700, 200};
    change({400, 300, 600, 400}, u"back"); // where it has been before
    EXPECT_TRUE(shows({410, 310}, RED));

    // So it is when the window has come back meanwhile to where the layer has it.
    for (const std::string place : {"500 310", "400 300"}) {
        desktop.with_window("back", "windowmove " + place);
        // Turns "500 310", as xdotool wants it, into "500,310", as the line has it.
        events.until("moved 1 " + std::string(place).replace(3, 1, ",") + " 200x100");
    }
    // The desktop has left the window exactly at the layer's place, 400,300. The next wish is
    // still answered with a report, as the layer has yet to work through the older ones.
    change({600, 300, 800, 400}, u"again");
    events.until("moved 1 600,300 200x100");
}

TEST_F(Display, AWindowIsntTakenForMovedWhileItsFrameIsStillOnItsWay) {
    DesktopPeer manager;
    manager.manage_windows();
    display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
    // The round trip in the midst of the framing makes the display handle the events that have
    // come so far. Half-finished places among them must not be reported.
    manager.frame_next_window(400, 100, [&] { display->clipboard_text(); });
    EXPECT_EQ(events.until("focus 2", "moved"), "");
}

TEST_F(Display, AWindowThatAManagerLeavesAsItIsIsReported) {
    DesktopPeer manager;
    manager.manage_windows();
    WsDisplayWindow known = {.rect = {100, 100, 300, 200}, .title = u"first"};
    // A move, a new size, and the same size once more. The manager refuses each, and each wish
    // needs an answer of its own, even if nothing has changed on the screen.
    for (const WsRect& wish : {WsRect{-50, 100, 150, 200}, {100, 100, 400, 150}, {100, 100, 400, 150}}) {
        // Says that the layer knows of all earlier reports, so the line awaited below answers this
        // wish.
        known.heard = events.last_report;
        WsDisplayWindow wanted = known;
        wanted.rect = wish;
        display->change(FIRST, known, wanted);
        manager.refuse_next_place();
        events.until("moved 1 100,100 200x100");
    }
    // The manager names just this one ability, which is too little for either wish below.
    desktop.shell("xprop -root -f _NET_SUPPORTED 32a -set _NET_SUPPORTED _NET_WM_STATE_MAXIMIZED_VERT");
    for (const WsDisplayState state : {WsDisplayState::Minimized, WsDisplayState::Maximized}) {
        known.heard = events.last_report;
        WsDisplayWindow wanted = known;
        wanted.state = state;
        display->change(FIRST, known, wanted);
        // The display has to tell by itself that the window is as it was, or the layer would go on
        // believing in the new state.
        events.until("moved 1 100,100 200x100"); // Here the manager says nothing.
    }
}

TEST_F(Display, AClickTellsWhereAManagerHasSilentlyTakenTheWindow) {
    DesktopPeer manager;
    manager.manage_windows();
    display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
    manager.frame_next_window(400, 100, [] {});
    events.until("focus 2");
    // Moves the frame and leaves the window at the same place within it, so the window gets no
    // event of its own.
    manager.move_last_frame(600, 300);
    desktop.click({650, 350});
    // The new place must be told before the button, so that the layer finds the right spot under
    // {650, 350}.
    EXPECT_EQ(events.until("button 0 down 2 650,350", "moved"), "moved 2 600,300 100x100; ");
}

TEST_F(Display, AManagerLeavesTheKeysToWhomTheLayerHasGivenThem) {
    DesktopPeer manager;
    manager.manage_windows();
    desktop.press("a");
    events.until("up 65");
    display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
    display->activate(SECOND);
    // The second window isn't framed yet when the focus is already wished back to the first. The
    // later wish counts, even if the manager would give a new window the keys.
    display->activate(FIRST);
    manager.frame_next_window(400, 100, [] {});
    desktop.press("b");
    // The key has arrived and no change of focus was written, so the first window has kept it.
    EXPECT_EQ(events.until("up 66", "focus"), "");
    display->activate(SECOND);
    events.until("focus 2");
}

TEST_F(Display, AManagerThatHasEndedIsAskedForNothing) {
    // The property outlives the manager that set it. Trusting it, the display would send its wish
    // to nobody, and the focus would not change.
    desktop.shell("xprop -root -f _NET_SUPPORTED 32a -set _NET_SUPPORTED _NET_ACTIVE_WINDOW"); // It stays.
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    display->activate(SECOND);
    events.until("focus 2");
}

TEST_F(Display, AManagerHearsThatTheUserHasLetGoBeforeItTakesOver) {
    // Directions that the standard for _NET_WM_MOVERESIZE defines: 8 moves the window, and 11
    // calls the drag off.
    constexpr long MOVE = 8, CANCEL = 11;
    DesktopPeer manager;
    manager.manage_windows();
    desktop.shell("xprop -root -f _NET_SUPPORTED 32a -set _NET_SUPPORTED _NET_WM_MOVERESIZE");
    desktop.shell("xdotool mousemove 150 150 mousedown 1");
    // Repeated, since the display may not have heard of the press yet.
    EXPECT_TRUE(eventually([&] { return display->begin_drag(FIRST, HTCAPTION, {150, 150}); }));
    EXPECT_EQ(manager.direction_of_drag(), MOVE);
    // The button comes up before the manager has taken the mouse. Without the second message it
    // would go on dragging with no button held.
    desktop.shell("xdotool mouseup 1");
    EXPECT_EQ(manager.direction_of_drag(), CANCEL);
}

// Or else a manager would refuse to activate the dialog, as one that interrupts what was typed elsewhere.
TEST_F(Display, WhoComesBackFromAnotherProgramCountsAsTyping) {
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    // Sets an early time for the last key typed here, before another program takes the keys.
    desktop.press("a");
    DesktopPeer manager;
    manager.activate_windows();
    const Time elsewhere = manager.take_keys();
    events.until("focus 0");
    desktop.with_window("first", "windowfocus");
    events.until("focus 1");
    display->activate(SECOND);
    // The wish must carry a time no earlier than the moment when the other program got the keys.
    // The time of the "a" would be too old.
    EXPECT_GE(manager.time_of_wish(), elsewhere);
}

TEST_F(Display, TheFocusPassesBetweenOurWindowsWithoutALoss) {
    open(SECOND,
         {.rect = {400, 100, 500, 200}, .title = u"second", .role = WsDisplayRole::Owned, .owner = FIRST},
         BLUE);
    desktop.with_window("second", "windowfocus");
    // A "focus 0" between the two would look as if the whole program had lost the keys.
    EXPECT_EQ(events.until("focus 2", "focus"), "");
    // No manager is there to pass the focus on, so it ends up with none of our windows.
    display->hide(SECOND);
    events.until("focus 0");
}

TEST_F(Display, AWindowThatIsStillOnItsWayDoesntTakeTheFocusFromALaterOne) {
    display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
    display->activate(SECOND);
    display->activate(FIRST);
    // Waits until the second window is on the screen, when a delayed wish for its focus could
    // still be carried out.
    paint(SECOND, {400, 100, 500, 200}, BLUE);
    desktop.press("a");
    // The focus may touch the second window in passing, but the last change before the key must
    // not lead there.
    EXPECT_FALSE(events.until("key 65 'a'", "focus").ends_with("focus 2; "));
}

TEST_F(Display, AWindowThatGetsTheFocusOnlyInPassingIsntReported) {
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    // Both wishes leave in one go, so their events come back close together. Only where the focus
    // settles is written, without a "focus 2" before it.
    events.at_next_key([&] {
        display->activate(SECOND);
        display->activate(FIRST);
    });
    desktop.press("b");
    EXPECT_EQ(events.until("focus 1", "focus"), "");
}

TEST_F(Display, TheClipboardCarriesShortAndLongTextsBothWays) {
    EXPECT_TRUE(display->clipboard_text().empty());
    std::u16string long_text;
    // The piece has 8 units of UTF-16 and 14 bytes of UTF-8, so 87,500 rounds give 700,000 units
    // and 1,225,000 bytes. Characters of one, three and four bytes are mixed, so a text sent in
    // parts may be cut inside one.
    while (long_text.size() < 700'000)
        long_text += u"行 a漢😀b\n";
    for (const std::u16string& text : {std::u16string(u"aé漢\n😀"), long_text}) {
        display->set_clipboard_text(text, {});
        // Our own text comes back, then others read it, then we read theirs.
        EXPECT_TRUE(display->clipboard_text() == text);
        EXPECT_TRUE(desktop.paste() == shr_to_utf8(text));
        desktop.copy("theirs " + shr_to_utf8(text));
        EXPECT_TRUE(display->clipboard_text() == u"theirs " + text);
    }
    desktop.copy("ill\xFF formed");
    // A byte that can't be UTF-8 turns into the replacement character, and the text around it
    // survives.
    EXPECT_TRUE(display->clipboard_text() == u"ill\uFFFD formed");
    display->set_clipboard_text(u"ours", "{\\rtf1 ours}");
    EXPECT_EQ(display->clipboard_rtf(), "{\\rtf1 ours}");
    // Both forms are on offer at once, and other programs choose by name.
    EXPECT_EQ(desktop.shell("xclip -o -selection clipboard -t TARGETS"),
              "TARGETS\nMULTIPLE\nUTF8_STRING\ntext/rtf\n");
    EXPECT_EQ(desktop.shell("xclip -o -selection clipboard -t text/rtf"), "{\\rtf1 ours}");
    desktop.shell("xclip -selection clipboard -t text/rtf", "{\\rtf1 theirs}");
    // Asked repeatedly, because the other program may take over the clipboard a little after its
    // command returns.
    EXPECT_TRUE(eventually([&] { return display->clipboard_rtf() == "{\\rtf1 theirs}"; }));
    display->set_clipboard_picture("pixels");
    // A picture replaces everything that was there before, so the text is gone.
    EXPECT_TRUE(display->clipboard_text().empty());
    EXPECT_EQ(display->clipboard_picture(), "pixels");
    EXPECT_EQ(desktop.shell("xclip -o -selection clipboard -t image/png"), "pixels");
    desktop.shell("xclip -selection clipboard -t image/png", "their pixels");
    EXPECT_TRUE(eventually([&] { return display->clipboard_picture() == "their pixels"; }));
    EXPECT_TRUE(display->clipboard_text().empty());
}

TEST_F(Display, WhatWasCopiedStaysWithTheDesktopsClipboardManager) {
    display->set_clipboard_text(u"nobody would save it", {});
    DesktopPeer manager;
    manager.manage_clipboard();
    display->set_clipboard_text(u"aé漢", {});
    // Runs beside the reset below, because the text can be handed over only while the display is
    // still there to answer for it.
    std::future<std::string> saved = std::async(std::launch::async, [&] { return manager.take_over_text(); });
    display.reset();
    EXPECT_EQ(saved.get(), "aé漢");
}

TEST_F(Display, FilesOfOtherProgramsAreDroppedWhereTheyAreTaken) {
    DesktopPeer files;
    // One line is a remark, one names another kind of address, and two name files: one with
    // percent signs, and one with the host written out.
    const std::string addresses =
        "# a list\r\nfile:///tmp/a%20%C3%A9.txt\r\nhttp://host/b\r\nfile://localhost/c\r\n";
    // x = 250 is in the half that takes_files refuses.
    EXPECT_FALSE(files.drop(250, 160, addresses));
    EXPECT_TRUE(files.drop(150, 160, addresses));
    // The remark and the http address are left out, %20 and %C3%A9 become a space and 'é', and the
    // host is dropped.
    events.until("files 1 150,160 '/tmp/a é.txt' '/c'");
    // The place would do, but no file is left in the list.
    EXPECT_FALSE(files.drop(150, 160, "http://host/b\r\n"));
}

TEST_F(Display, AModifierThatAnotherProgramHasSeenGoDownIsReleased) {
    desktop.shell("xdotool keydown ctrl");
    events.until("key 17 ''");
    // The window goes while Ctrl is still down, so the focus passes elsewhere and comes back with
    // the key held.
    display->hide(FIRST);
    events.until("focus 0");
    open(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"}, RED);
    display->activate(FIRST);
    events.until("focus 1");
    desktop.shell("xdotool keyup ctrl");
    // The release is told although the press belongs to the time before, so Ctrl doesn't stay down
    // for the layer.
    EXPECT_EQ(events.until("up 17", "up"), "");
}

// The keys go through another program.
class Composing : public Display {
protected:
    // Started before SetUp runs, so the display finds it when it connects. As an optional it can
    // be ended and started again in the middle of a test.
    std::optional<InputMethod> method = std::make_optional<InputMethod>();
};

TEST_F(Composing, KeysKeepTheirOrderWhileWindowsComeAndGo) {
    std::string expected;
    for (int round = 0; round < 5; round++) {
        // The windows change on the display's thread at the first digit, while the others are
        // still on their way through the input method.
        events.at_next_key([&] {
            display->show(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"});
            display->activate(SECOND);
        });
        desktop.shell("xdotool type --delay 0 1234567890");
        events.at_next_key([&] {
            display->activate(FIRST);
            display->hide(SECOND);
        });
        desktop.shell("xdotool type --delay 0 1234567890");
    }
    desktop.press("End");
    // Five rounds of twice ten digits. The key numbers equal the character codes, so '1' is
    // expected as "key 49 '1'".
    for (int key = 0; key < 100; key++) {
        const std::string digit(1, "1234567890"[key % 10]);
        expected += "key " + std::to_string(digit[0]) + " '" + digit + "'; ";
    }
    // One comparison over all of them finds any digit that is lost, doubled or out of place.
    EXPECT_EQ(events.until("up 35", "key"), expected + "key 35 ''; ");
}

TEST_F(Composing, ATextIsEnteredWhereItWasComposed) {
    constexpr WsWindow FIELD = 7;
    const auto compose = [&](const std::string& letters) {
        desktop.type(letters);
        // The letters must have reached the input method before the next step, or that step
        // wouldn't interrupt anything.
        EXPECT_TRUE(eventually([&] { return method->composes(letters.size()); }));
    };
    compose("ab");
    desktop.click({150, 160});
    // The text comes before the button, so it is entered where the caret was before the click.
    EXPECT_EQ(events.until("button 0 down 1 150,160", "key"), "key 'AB'; ");
    compose("cd");
    display->finish_composing(FIELD, 0);
    // The layer names the field itself, and the text is marked for it.
    EXPECT_EQ(events.until("key 'CD' for 7", "key"), "");
    compose("e");
    desktop.press("alt+f");
    // Alt is told first, then the composed text, and F last, so the text is entered before the
    // command is carried out.
    EXPECT_EQ(events.until("key 70 'f' alt", "key"), "key 18 ''; key 'E'; ");
    compose("g");
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    desktop.with_window("second", "windowfocus");
    // The focus already belongs to the second window, so the text says for which one it was
    // composed.
    EXPECT_EQ(events.until("focus 2", "key"), "key 'G' for 1; ");
}

// The program is still busy with the first key when the click has already come.
TEST_F(Composing, ASyllableThatEndsTheLastOneIsEnteredBeforeAClick) {
    // xdotool runs on the display's thread and holds it up, so both letters and the click are
    // waiting when the display goes on.
    events.at_next_key([&] { desktop.shell("xdotool key --delay 0 a k mousemove 150 160 click 1"); });
    desktop.press("1");
    // The K makes the input method enter the A, and then is composed itself. Both have to be out
    // before the button.
    EXPECT_EQ(events.until("button 0 down 1 150,160", "key"), "key 49 '1'; key 'A'; key 'K'; ");
}

TEST_F(Composing, KeysThatTypeNoTextGoPastTheProgram) {
    display->set_typing(FIRST, false);
    // The letter keeps its number, which shows that it didn't pass through the input method. The
    // accent still joins its letter without it.
    desktop.press("a dead_circumflex o End");
    EXPECT_EQ(events.until("up 35", "key"), "key 65 'a'; key 'ô'; key 35 ''; ");
    display->set_typing(FIRST, true);
    desktop.press("a End");
    EXPECT_EQ(events.until("up 35", "key"), "key 'A'; key 35 ''; ");
}

TEST_F(Composing, AProgramThatHangsOrEndsLeavesTheKeys) {
    method->hang();
    desktop.click({150, 160});
    desktop.press("a");
    // The input method still owes an answer for the "a". The display has to give up on it, or the
    // "b" would wait for good.
    desktop.click({150, 160});
    desktop.press("b");
    events.until("key 66 'b'");
    method.reset();
    desktop.press("c");
    events.until("key 67 'c'");

    method.emplace(); // The user starts it again.
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    // The change of focus gives the display an occasion to meet the new program. The capital D
    // shows that it composes again.
    desktop.with_window("second", "windowfocus");
    desktop.press("d Return");
    events.until("key 'D'");
    method.reset();
    method.emplace().hang(); // before the display has met it
    desktop.with_window("first", "windowfocus");
    // The small letter with its number shows that the key came past the program that hangs.
    desktop.press("e");
    events.until("key 69 'e'");
    method.reset();
    method.emplace();
    desktop.with_window("second", "windowfocus");
    // The display may meet the new program a little later, so letters are typed until one of them
    // is being composed.
    EXPECT_TRUE(eventually([&] {
        desktop.press("f");
        return !method->composes(0);
    }));
}

TEST_F(Composing, AKeyIsTypedAlthoughTheProgramEndsWithoutAnAnswer) {
    method->hang_at_next_key();
    desktop.press("1");
    EXPECT_TRUE(eventually([&] { return method->hangs(); }));
    // The program ends with the key in its hands. The display must have kept a copy, to be typed
    // once and before the click.
    method.reset();
    desktop.click({150, 160});
    EXPECT_EQ(events.until("button 0 down 1 150,160", "key"), "key 49 '1'; ");
}

// One key is on its way back, and others are with the program.
TEST_F(Composing, EachKeyIsTypedOnceWhenAnotherProgramTakesOver) {
    events.at_next_key([&] {
        desktop.shell("xdotool keydown 1 keydown 2 keydown 3 keyup 1 keyup 2 keyup 3 keyup 0");
        // Set from within the first work, so it runs at the next key, which is the first to come
        // back. The other two have been sent back by then but not handled.
        events.at_next_key([&] {
            EXPECT_TRUE(eventually([&] { return method->has_sent_back(3); }));
            method.reset();
            method.emplace();
        });
    });
    desktop.shell("xdotool keydown 0");
    // Neither the answers of the old program nor the display's own copies may type a digit a
    // second time.
    EXPECT_EQ(events.until("up 48", "key"), "key 48 '0'; key 49 '1'; key 50 '2'; key 51 '3'; ");
    desktop.press("a");
    EXPECT_TRUE(eventually([&] { return method->composes(1); }));
}

TEST_F(Composing, NobodyWaitsForAProgramThatEndsWhileItIsMet) {
    constexpr int QUESTIONS = 8;
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    for (int last = 1; last <= QUESTIONS; last++) {
        method.reset();
        desktop.press("1");
        events.until("key 49 '1'");
        // Hangs at the first question of the greeting, then at the second, and so on, so that a
        // wait at any of these steps would be noticed.
        method.emplace().hang_at_question(last);
        // Odd rounds go to the second window and even ones to the first, so the focus really
        // changes each time.
        desktop.with_window(last % 2 ? "second" : "first", "windowfocus");
        EXPECT_TRUE(eventually([&] { return method->hangs(); })) << last;
    }
    desktop.end_server();
    // The last program still hangs, and even so the loss of the server has to be noticed.
    events.until("lost");
}

TEST_F(Composing, NobodyWaitsForAProgramThatNeverHearsAnUntrustedConnection) {
    open_untrusted();
    open(FIRST, {.rect = {100, 100, 300, 200}, .title = u"first"}, RED);
    desktop.with_window("first", "windowfocus");
    desktop.press("a dead_circumflex o End");
    // The display can't talk to the input method here, so the keys come with their numbers and the
    // accent is joined without it.
    EXPECT_EQ(events.until("up 35", "key"), "key 65 'a'; key 'ô'; key 35 ''; ");
}

TEST_F(Composing, AProgramThatWasTooSlowIsMetAgain) {
    method.reset();
    method.emplace().hang_at_next_context();
    desktop.press("1");
    // The key comes through although the program has stopped during the greeting.
    events.until("key 49 '1'");
    EXPECT_TRUE(method->hangs());
    method->go_on();
    // Once the program goes on, the display has to try it again and not leave it out for good.
    EXPECT_TRUE(eventually([&] {
        desktop.press("a");
        return !method->composes(0);
    }));
}

TEST_F(Composing, NobodyWaitsForAProgramOrAServerThatEndsWhenAsked) {
    const auto ask = [&] {
        method->hang_when_asked();
        desktop.press("1");
        // The click makes the display ask the input method for what it has composed, and this is
        // where the program stops.
        desktop.click({150, 160});
        EXPECT_TRUE(eventually([&] { return method->hangs(); }));
    };
    ask();
    method.reset();
    desktop.press("2");
    // The "1" is typed once, although the program ended without an answer.
    EXPECT_EQ(events.until("key 50 '2'", "key"), "key 49 '1'; ");

    method.emplace();
    open(SECOND, {.rect = {400, 100, 500, 200}, .title = u"second"}, BLUE);
    desktop.with_window("second", "windowfocus");
    ask();
    // Here the server goes while the display waits for the program's answer, and the wait must end
    // as well.
    desktop.end_server();
    events.until("lost");
}

TEST_F(Display, ALostServerIsReportedAndLaterCallsDoNothing) {
    desktop.end_server();
    events.until("lost");
    // The connection is gone, yet these calls have to return, and questions give an empty answer.
    display->show(SECOND, {.rect = {0, 0, 10, 10}, .title = u""});
    display->present(FIRST, WsSurface({200, 100}), {0, 0, 200, 100});
    EXPECT_TRUE(display->clipboard_text().empty());
    // Without a server there is no display to be had, and the result is null.
    EXPECT_FALSE(ws_graphics()->open_desktop(events));
}

} // namespace
