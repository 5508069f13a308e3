// Files that the user drags from another program, by the protocol that desktops have for it (XDND).
#pragma once

#include "ws/display/x_clipboard.h"

class XDrop {
public:
    static constexpr unsigned long VERSION = 5; // Our windows carry it as their property XdndAware.

    XDrop(XConnection& connection, XClipboard& clipboard, WsDisplayEvents& events)
        : x(connection), fetcher(clipboard), layer(events) {}

    // For a message to one of our windows; false when it is about something else.
    bool handle_message(const XClientMessageEvent& message, WsWindow window);

private:
    void enter(const XClientMessageEvent& message);
    void move(const XClientMessageEvent& message, WsWindow window);
    void drop(const XClientMessageEvent& message, WsWindow window);

    XConnection& x;
    XClipboard& fetcher;
    WsDisplayEvents& layer;

    // What is being dragged over us.
    bool has_files = false;
    bool accepted = false;
    WsPoint point;
};
