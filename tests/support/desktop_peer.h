// Another program on the desktop, for what the usual tools can't do: it drops files, and manages the
// clipboard and windows. Xlib's macros would spoil other headers, so this one is included last.
#pragma once

#include "support/eventually.h"

#include <gtest/gtest.h>

#include <optional>

#include "support/desktop_client.h"

class DesktopPeer : DesktopClient {
public:
    // Drags files to a point, and drops them if they are wanted there. It gives whether they have been taken.
    bool drop(int32_t x, int32_t y, const std::string& addresses) {
        XSetSelectionOwner(display, atom("XdndSelection"), window, CurrentTime);
        int inner_x, inner_y;
        Window target = None;
        XTranslateCoordinates(display, DefaultRootWindow(display), DefaultRootWindow(display), x, y, &inner_x,
                              &inner_y, &target);
        constexpr long VERSION = 5;
        send(target, "XdndEnter", {long(window), VERSION << 24, long(atom("text/uri-list"))});
        send(target, "XdndPosition",
             {long(window), 0, x << 16 | y, CurrentTime, long(atom("XdndActionCopy"))});
        if (!(next(ClientMessage).xclient.data.l[1] & 1)) {
            send(target, "XdndLeave", {long(window)});
            return false;
        }
        send(target, "XdndDrop", {long(window), 0, CurrentTime});
        const XSelectionRequestEvent request = next(SelectionRequest).xselectionrequest;
        set_text(request.requestor, request.property, request.target, addresses);
        answer(request);
        return next(ClientMessage).xclient.data.l[1] & 1;
    }

    // Sends the window at a point what the server sends it when the user types.
    struct Key {
        unsigned code = 0;
        unsigned state = 0;
        Time time = CurrentTime;
        int type = KeyPress;
    };
    void send_keys(int32_t x, int32_t y, std::initializer_list<Key> keys) {
        const Window root = DefaultRootWindow(display);
        int inner_x, inner_y;
        Window target = None;
        XTranslateCoordinates(display, root, root, x, y, &inner_x, &inner_y, &target);
        for (const Key& key : keys) {
            XEvent event = {};
            event.xkey.type = key.type;
            event.xkey.root = root;
            event.xkey.window = target;
            event.xkey.time = key.time;
            event.xkey.state = key.state;
            event.xkey.keycode = key.code;
            XSendEvent(display, target, False, KeyPressMask, &event);
        }
        XSync(display, False);
    }

    // Draws a black dot over whatever is there, which hears nothing of it.
    void blacken(int32_t x, int32_t y) {
        const GC pen = DefaultGC(display, DefaultScreen(display));
        XSetSubwindowMode(display, pen, IncludeInferiors);
        XDrawPoint(display, DefaultRootWindow(display), pen, x, y);
        XSync(display, False);
    }

    void manage_clipboard() {
        XSetSelectionOwner(display, atom("CLIPBOARD_MANAGER"), window, CurrentTime);
        XSync(display, False);
    }

    // The text that the next program to end leaves behind.
    std::string take_over_text() {
        const XSelectionRequestEvent request = next(SelectionRequest).xselectionrequest;
        EXPECT_EQ(request.target, atom("SAVE_TARGETS"));
        XConvertSelection(display, atom("CLIPBOARD"), atom("UTF8_STRING"), atom("INBOX"), window,
                          CurrentTime);
        next(SelectionNotify);
        const std::string text = take_text(atom("INBOX"));
        answer(request);
        return text;
    }

    void manage_windows() {
        XSelectInput(display, DefaultRootWindow(display), SubstructureRedirectMask);
        XSync(display, False);
    }

    // What the user does with Alt and this key or button isn't reported to others.
    void keep_with_alt(const char* key, unsigned button) {
        const Window root = DefaultRootWindow(display);
        XGrabKey(display, XKeysymToKeycode(display, XStringToKeysym(key)), Mod1Mask, root, False,
                 GrabModeAsync, GrabModeAsync);
        XGrabButton(display, button, Mod1Mask, root, False, ButtonPressMask, GrabModeAsync, GrabModeAsync,
                    None, None);
        XSync(display, False);
    }

    // From now on programs ask the window manager, which this one is, to activate their windows.
    void activate_windows() {
        const Atom offered = atom("_NET_ACTIVE_WINDOW");
        XChangeProperty(display, DefaultRootWindow(display), atom("_NET_SUPPORTED"), XA_ATOM, 32,
                        PropModeReplace, reinterpret_cast<const unsigned char*>(&offered), 1);
        manage_windows();
    }
    Time time_of_wish() { return next(ClientMessage).xclient.data.l[1]; } // that of the user's last input

    long direction_of_drag() { return next(ClientMessage).xclient.data.l[2]; }

    // The user turns to another program, where he types at the time that this gives.
    Time take_keys() {
        XSetInputFocus(display, None, RevertToNone, CurrentTime);
        XSelectInput(display, window, PropertyChangeMask);
        set_text(window, XA_WM_NAME, XA_STRING, "typed");
        return next(PropertyNotify).xproperty.time;
    }

    // As a window manager does, it puts the next window into a frame in the corner, and gives it the keys
    // unless it doesn't want them. `looks_on` runs before the frame comes to its place, of which the window
    // hears nothing.
    template <class Function>
    void frame_next_window(int32_t x, int32_t y, Function looks_on) {
        const Window client = next(MapRequest).xmaprequest.window;
        const Window frame =
            XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 300, 300, 0, 0, 0);
        XReparentWindow(display, client, frame, 1, 1);
        XMoveWindow(display, client, 0, 0);
        XSync(display, False);
        looks_on();
        XMoveWindow(display, frame, x, y);
        XMapWindow(display, frame);
        XMapWindow(display, client);
        if (number(client, "_NET_WM_USER_TIME") != 0)
            XSetInputFocus(display, client, RevertToPointerRoot, CurrentTime);
        XSync(display, False);
        last_frame = frame;
    }

    // Some managers don't tell the window of it.
    void move_last_frame(int32_t x, int32_t y) {
        XMoveWindow(display, last_frame, x, y);
        XSync(display, False);
    }

    // The window that has asked for another place hears that it is where it was.
    void refuse_next_place() {
        XEvent event = {};
        event.xconfigure.type = ConfigureNotify;
        event.xconfigure.event = event.xconfigure.window = next(ConfigureRequest).xconfigurerequest.window;
        XSendEvent(display, event.xconfigure.window, False, StructureNotifyMask, &event);
        XSync(display, False);
    }

private:
    // The first number of a property; nothing when it isn't there.
    std::optional<long> number(Window of, const char* property) {
        Atom type;
        int format;
        unsigned long length, left;
        unsigned char* items = nullptr;
        XGetWindowProperty(display, of, atom(property), 0, 1, False, XA_CARDINAL, &type, &format, &length,
                           &left, &items);
        const std::optional first = length ? std::optional(*reinterpret_cast<long*>(items)) : std::nullopt;
        XFree(items);
        return first;
    }

    XEvent next(int type) {
        XEvent event = {};
        EXPECT_TRUE(eventually([&] { return XCheckTypedEvent(display, type, &event); }));
        return event;
    }

    Window last_frame = None;
};
