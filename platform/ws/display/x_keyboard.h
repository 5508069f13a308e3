// Keys, the focus and the input method.
#pragma once

#include "ws/display/x_window.h"

#include <array>
#include <bitset>

// The keys that an American keyboard has at the places of the server's key codes.
using XKeyPlaces = std::array<uint32_t, 256>;

class XKeyboard {
public:
    XKeyboard(XConnection& connection, WsDisplayEvents& events);
    XKeyboard(const XKeyboard&) = delete;
    ~XKeyboard();

    // For each event before all else. True when the input method keeps it.
    bool is_taken_by_method(XEvent& event);

    // False shortly after a key, which may only be on its way through the method.
    bool is_composing() const;

    // What is being composed belongs where it was typed. So the method is made to finish it when the user
    // goes elsewhere, unless it was begun after that moment.
    void finish_composing(const XTopWindow& window, WsWindow place, XClock::time_point moment);

    void handle_key(XKeyEvent event, const XTopWindow& window);
    void handle_focus(const XFocusChangeEvent& event, XTopWindow& window);
    bool has_focus(Window window) const { return focused == window; }
    void set_caret(const XTopWindow& window, const WsRect& caret); // on the screen
    void forget(const XTopWindow& window);                         // before it goes

    XClock::time_point deadline() const { return std::min(loss_deadline, caret_deadline); }
    void keep_deadlines();

private:
    uint32_t key_of_event(const XKeyEvent& event);
    void open_method();
    XIC context_of(Window window); // null when there is no input method at all
    static void place_caret(XIC context, XPoint spot);
    void place_moved_caret();
    std::u16string typed_text(XKeyEvent& event);
    std::u16string composed_text(Window window, XIC context);
    void lose_focus();
    void report_loss();

    XConnection& x;
    WsDisplayEvents& layer;
    XIM method = nullptr; // It is opened when it is first needed, and again after it has died.
    std::map<Window, XIC> contexts;
    std::map<Window, XPoint> carets;              // They are often known before their window has a context.
    XClock::time_point composing_since = X_NEVER; // The method has kept the keys from then on.
    XClock::time_point last_kept = X_NEVER;       // when it kept the last one
    Window left_composing = None;                 // Its text may still come, though the focus has left it.
    Window focused = None;

    // The focus passes from one of our windows to the next by way of none. So that this isn't taken for a
    // turn to another program, a loss is only reported when it has lasted until the deadline.
    XClock::time_point loss_deadline = X_NEVER;

    // Telling the method of the caret waits for its answer. What else it sends meanwhile, Xlib hands out in
    // the wrong order. So the caret waits until nothing is typed.
    XClock::time_point last_typed = {};
    XClock::time_point caret_deadline = X_NEVER;
    Window moved_caret = None; // its window
    std::bitset<WS_KEY_COUNT> held;
    std::optional<XKeyPlaces> places; // They are read when a key is pressed that no layout names.
};
