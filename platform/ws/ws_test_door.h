// The door through which a test stands in for the user. While it is open, windows live on the screen in
// memory, a user counts as present, and the clock stands still. Input is only queued: the threads retrieve it
// as ever. tests/support/window_test.h wraps all this for the usual case.
#pragma once

#include "ws/draw/ws_surface.h"
#include "ws/ws_keys.h"
#include "ws/ws_message.h"

#include <optional>
#include <string>

class WsTestDoor {
public:
    // There is one at a time, opened before any window is shown. Closing it brings back the theme's colours
    // and empties the clipboard.
    WsTestDoor();
    ~WsTestDoor();
    WsTestDoor(const WsTestDoor&) = delete;
    WsTestDoor& operator=(const WsTestDoor&) = delete;

    static bool is_open();

    // --- Input ---------------------------------------------------------------------------------------------

    // A key types what it does on an American keyboard. Shift, Ctrl and Alt are keys like the others.
    void key(uint32_t key, bool down);
    void press_for(uint32_t key, std::u16string_view text);  // The user's layout has that text on the key.
    void text(std::u16string_view text, WsWindow place = 0); // as from an input method
    void move_pointer(WsPoint point);                        // on the screen
    void button(WsButton button, bool down);
    void wheel(int32_t notches);
    void forget_click(); // The next click is no double click, however soon it comes.
    // Drops files of another program where the pointer is; false when nobody takes them there.
    bool drop_files(std::vector<std::u16string> paths);
    void switch_away();              // The user turns to another program.
    void switch_to(WsWindow window); // The desktop gives the keys to this window, as from its task bar.

    void advance_clock(uint32_t ms);

    // A modal loop of the opening thread that has nothing left to do runs the next of these steps. When there
    // is none, the loop gives up, as it does without a user.
    void when_waiting(std::function<void()> step);

    // The user chooses another density. Pictures are then of so many dots; all points stay in pixels.
    void set_density(int32_t dots_per_inch);

    void turn_screen();                              // from landscape to portrait, or back
    void show_bar(int32_t height);                   // The desktop keeps the screen's upper edge for itself.
    void set_monitors(std::vector<WsRect> monitors); // They show these parts of the screen.

    // --- Output --------------------------------------------------------------------------------------------

    WsSurface screen() const;              // all windows as they were last shown, over the desktop's colour
    WsColor color_at(WsPoint point) const; // the same for one point
    WsSurface picture(WsWindow window) const; // the window's rectangle, without other top-level windows
    std::string tree() const;                 // a line for each window, indented by its depth
    uint32_t beeps() const;
    std::optional<WsRect> composing_place() const; // on the screen; nothing where keys type no text

    // Sees each message, of any thread, before its procedure does; null ends that.
    void watch_messages(std::function<void(const WsMessage&)> watcher);

    // Changes the theme, and tells and repaints the top-level windows.
    void set_system_color(WsColorIndex index, WsColor color);
};
