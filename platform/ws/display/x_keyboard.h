// Keys and the focus.
#pragma once

#include "ws/display/x_method.h"
#include "ws/display/x_window.h"

#include <array>
#include <bitset>
#include <set>

// The keys that an American keyboard has at the places of the server's key codes.
using XKeyPlaces = std::array<uint32_t, 256>;

class XKeyboard {
public:
    XKeyboard(XConnection& connection, WsDisplayEvents& events);

    bool handle_event(XEvent& event); // each, before all else; false when it is for others
    void handle_focus(const XFocusChangeEvent& event, XTopWindow& window);
    bool has_focus(Window window) const { return focused == window; }
    void forget(const XTopWindow& window); // before it goes

    // What is being composed belongs where it was typed. So the method is made to finish it when the user
    // goes elsewhere, unless it was begun after a given moment. False when there was nothing.
    bool finish_composing(WsWindow place, XClock::time_point moment = X_NEVER);
    void set_typing(const XTopWindow& window, bool typing);
    void set_caret(WsPoint foot) { method.set_caret(foot); } // on the screen

    XClock::time_point deadline() const { return std::min(loss_deadline, method.deadline()); }
    void keep_deadlines();

private:
    uint32_t key_of_event(const XKeyEvent& event);
    void report_typed();
    void report_withheld();
    bool enter_composed(WsWindow place);
    void lose_focus(bool to_other_program);
    void report_loss();

    XConnection& x;
    WsDisplayEvents& layer;
    const int state_changed; // the type of the events that tell of buttons, whoever gets them
    XInputMethod method;
    Window focused = None;
    WsWindow last_focused = 0;     // It stays when the keys go to another program.
    std::set<Window> without_text; // Keys only press buttons there, and choose from menus.

    // The focus passes from one of our windows to the next by way of none. So that this isn't taken for a
    // turn to another program, a loss is only reported when it has lasted until the deadline.
    XClock::time_point loss_deadline = X_NEVER;
    bool lost_to_other_program = false; // and not because the window has gone
    std::bitset<WS_KEY_COUNT> held;
    std::optional<XKeyPlaces> places; // They are read when a key is pressed that no layout names.
};
