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

    void handle_key(XKeyEvent event);
    void handle_focus(const XFocusChangeEvent& event, XTopWindow& window);
    bool has_focus(Window window) const { return focused == window; }
    void set_caret(const XTopWindow& window, const WsRect& caret); // on the screen
    void forget(const XTopWindow& window);                         // before it goes

    // The focus passes from one of our windows to the next by way of none. So that this isn't taken for a
    // turn to another program, a loss is only reported when it has lasted until the deadline.
    XClock::time_point deadline() const { return loss_deadline; }
    void report_loss();

private:
    uint32_t key_of_event(const XKeyEvent& event);
    void open_method();
    XIC context_of(Window window); // null when there is no input method at all
    static void place_caret(XIC context, XPoint spot);
    std::u16string typed_text(XKeyEvent& event);
    void lose_focus();

    XConnection& x;
    WsDisplayEvents& layer;
    XIM method = nullptr; // It is opened when it is first needed, and again after it has died.
    std::map<Window, XIC> contexts;
    std::map<Window, XPoint> carets; // They are often known before their window has a context.
    Window focused = None;
    XClock::time_point loss_deadline = X_NEVER;
    std::bitset<WS_KEY_COUNT> held;
    std::optional<XKeyPlaces> places; // They are read when a key is pressed that no layout names.
};
