// All that lives as long as the connection does. The display thread also ends it, because Xlib leaves a lost
// connection locked to the thread that met the loss.
#pragma once

#include "ws/display/x_pictures.h"

#include "ws/display/x_drop.h"
#include "ws/display/x_keyboard.h"
#include "ws/display/x_mouse.h"

// What the layer may ask at any time about the desktop.
struct XFacts {
    WsScale scale;
    WsSize screen;
    std::vector<WsRect> work_areas = {WsRect()}; // There is always one.
    bool has_manager = false;
    bool manager_drags = false;
    bool manager_arranges = false;
};

class XSession {
    const std::unique_ptr<XConnection> connection; // It goes last.

public:
    XSession(std::unique_ptr<XConnection> opened, WsDisplayEvents& events, XPictures& shared_pictures);
    ~XSession();

    XConnection& x = *connection;
    XKeyboard keyboard;
    XMouse mouse;
    XClipboard clipboard;
    XDrop drop;

    const XFacts& facts() const { return known; }
    void learn_facts();

    XTopWindow* find(WsWindow window);
    void show(WsWindow window, const WsDisplayWindow& state);
    void change(WsWindow window, const WsDisplayWindow& before, const WsDisplayWindow& state);
    void activate(WsWindow window);
    void hide(WsWindow window);
    void set_cursor(const WsCursorShape& shape);

    // Handles the events that have come, and brings the windows' pictures up to date.
    void work();

    // Returns when there is work again, or the descriptor can be read.
    void wait(int descriptor);

    // Before the end, while the connection is there: what has been copied stays with the desktop.
    void leave_clipboard_behind();

private:
    // Who types goes on while a window closes. It stays until the desktop has given the focus to the next
    // one, since nobody would get the keys in between.
    struct Leaving {
        std::map<WsWindow, XTopWindow>::node_type window;
        XClock::time_point deadline;
    };
    Window id_of(WsWindow window);                  // None for one that isn't shown
    bool gets_keys(const XTopWindow& window) const; // now, or as soon as the desktop has heard of the wish
    void let_go_of_left();
    void handle_left_event(const XEvent& event);

    void handle_event(XEvent& event);
    void handle_root_event(const XEvent& event);
    void settle_places();

    WsDisplayEvents& layer;
    XPictures& pictures;
    std::map<WsWindow, XTopWindow> windows;
    std::vector<Leaving> leaving;
    XFacts known;
};
