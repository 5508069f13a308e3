// The mouse and its cursor.
#pragma once

#include "ws/display/x_connection.h"

class XMouse {
public:
    XMouse(XConnection& connection, WsDisplayEvents& events) : x(connection), layer(events) {}

    // `window` is the one of ours to which the event came; while the pointer is held, any of ours.
    void handle_event(const XEvent& event, WsWindow window);

    // The pointer passes from one of our windows to the next by way of none, so that it has left is only
    // reported here, when no more events are waiting.
    void report_leaving();

    // While the mouse is held, we hear of it wherever the pointer is. A button that the user has pressed
    // before we let go keeps it held until its release, which we would miss otherwise.
    void hold(bool wanted);
    void let_go(); // at once, for a window manager that takes over

    struct Pointer {
        WsPoint place;
        unsigned buttons;
    };
    Pointer pointer() const;
    void move(WsPoint point) { XWarpPointer(x.display, None, x.root, 0, 0, 0, 0, point.x, point.y); }

    // The cursor for all our windows. It lasts until the next change.
    Cursor cursor() const { return current; }
    bool change_cursor(const WsCursorShape& wanted); // false when it has that shape already

private:
    Cursor load_cursor();
    void handle_button(const XButtonEvent& event, WsWindow window);

    XConnection& x;
    WsDisplayEvents& layer;
    WsCursorShape shape;
    Cursor current = None;
    std::map<uint32_t, Cursor> stock_cursors; // Loading one takes a while, so they stay.
    Cursor drawn = None;                      // the present one, if it has an image of its own
    bool holding = false;                     // as the layer wants it
    bool grabbed = false;                     // as the server has it
    bool has_left = false;
};
