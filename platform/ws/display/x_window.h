// One top-level window on the desktop. It is undecorated, since the layer draws its own frames.
#pragma once

#include "ws/display/x_connection.h"

#include <deque>

constexpr long X_POINTER_EVENTS =
    ButtonPressMask | ButtonReleaseMask | PointerMotionMask | EnterWindowMask | LeaveWindowMask;

class XTopWindow {
public:
    // The window is shown. `owner` is the owner's window on the desktop, or None.
    XTopWindow(XConnection& connection, WsWindow handle, const WsDisplayWindow& state, Window owner);
    XTopWindow(const XTopWindow&) = delete;
    ~XTopWindow();

    const WsWindow handle;
    Window id() const { return window; }

    // Whether the window can become what the state asks; else it must be made anew.
    bool can_become(const WsDisplayWindow& state) const { return state.role == shown.role; }
    void change(const WsDisplayWindow& before, const WsDisplayWindow& state, Window owner);

    // The owner has just got that window, above which the desktop is to keep this one.
    void follow_owner(WsWindow owner, Window owner_id) const {
        if (shown.owner == owner)
            XSetTransientForHint(x.display, window, owner_id);
    }

    void raise() { XRaiseWindow(x.display, window); }
    void activate();
    void minimize() { XIconifyWindow(x.display, window, x.visual.screen); }
    bool is_minimized_from(WsWindow owner) const {
        return minimized_by_itself && known.state == WsDisplayState::Minimized && shown.owner == owner;
    }
    bool awaits_focus() const { return asked_for_focus; } // The desktop hasn't answered yet.
    void note_focus() { asked_for_focus = false; }
    void set_icon(const WsSurface& icon);
    void put(WsPoint at, WsSurface pixels);
    void begin_drag(WsHit part, WsPoint pointer);

    // It takes the events about the window itself, and tells the layer what wasn't the layer's own doing.
    void handle_event(const XEvent& event, WsDisplayEvents& layer);

    // A manager can refuse a wish: what isn't as the layer has it, and stays so until the deadline, is
    // reported then. Each event of the mouse tells where the window's corner is, and some managers tell it by
    // nothing else.
    void note_corner(WsPoint corner);
    XClock::time_point deadline() const { return settles_at; }
    void settle(WsDisplayEvents& layer);
    void settle_for_click(WsDisplayEvents& layer); // That can't wait.

private:
    bool is_managed() const {
        return shown.role == WsDisplayRole::Main || shown.role == WsDisplayRole::Owned;
    }
    void introduce();
    void set_type();
    void set_title();
    void set_limits();
    void set_opacity();
    void mark_as_waiting(bool waits);

    // Whether the manager finds the window's place in that state. Else the layer's own place stands for it.
    bool is_arranged(WsDisplayState state);
    void ask_for_state(WsDisplayState before);
    void ask_for_place(const WsDisplayWindow& before);
    std::optional<WsRect> place_on_desktop();
    WsDisplayState state_on_desktop();
    WsDisplayState state_to_desktop();
    void note_change(WsDisplayEvents& layer, bool must_settle = false);
    std::chrono::milliseconds time_to_settle() const;
    void doubt_place();
    void await_answer();

    XConnection& x;
    Window window;
    GC context;
    bool viewable = false;
    bool asked_for_focus = false;
    bool minimized_by_itself = false; // as the layer wished, and not hidden by the desktop with its owner

    // The layer and the desktop each hear late of the other's changes. An echo must not be taken for a new
    // wish, or the two would push the window to and fro.
    WsDisplayWindow shown; // as the desktop was last asked for it, or has shown it since
    struct {
        WsDisplayState state;
        WsRect rect;
    } known;                   // as the layer has it, or will when it has heard all that was reported
    uint32_t last_report;      // its number
    WsDisplayState state_then; // This and the next are as the desktop last had them.
    WsRect place_then;
    std::deque<WsRect> asked_of_desktop;
    XClock::time_point moved_at; // by the manager
    XClock::time_point settles_at = X_NEVER;
    struct { // the last of which the layer has heard
        WsRect wish;
        Time input_time;
        std::chrono::milliseconds took;
    } refusal = {};
};
