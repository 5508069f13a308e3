// A program's own connection to the desktop, for test programs that talk to others there. Xlib's macros would
// spoil other headers, so this one is included last.
#pragma once

#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

class DesktopClient {
protected:
    // A lost server would end the test.
    DesktopClient() {
        XSetIOErrorExitHandler(
            display, [](Display*, void*) {}, nullptr);
    }
    ~DesktopClient() { XCloseDisplay(display); }

    Atom atom(const char* name) { return XInternAtom(display, name, False); }

    void set_text(Window of, Atom property, Atom type, std::string_view text) {
        XChangeProperty(display, of, property, type, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(text.data()), text.size());
    }

    // The property is deleted.
    std::string take_text(Atom property) {
        constexpr long MOST_WORDS = 10000;
        Atom type;
        int format;
        unsigned long length, left;
        unsigned char* bytes = nullptr;
        XGetWindowProperty(display, window, property, 0, MOST_WORDS, True, AnyPropertyType, &type, &format,
                           &length, &left, &bytes);
        const std::string text(bytes, bytes + length);
        XFree(bytes);
        return text;
    }

    void send(Window to, const char* type, std::initializer_list<long> items) {
        XEvent event = {};
        event.xclient.type = ClientMessage;
        event.xclient.window = to;
        event.xclient.message_type = atom(type);
        event.xclient.format = 32;
        std::copy(items.begin(), items.end(), event.xclient.data.l);
        XSendEvent(display, to, False, NoEventMask, &event);
        XFlush(display);
    }

    // Tells the one who asked for the selection that it lies in his property.
    void answer(const XSelectionRequestEvent& request) {
        XEvent event = {};
        event.xselection.type = SelectionNotify;
        event.xselection.requestor = request.requestor;
        event.xselection.selection = request.selection;
        event.xselection.target = request.target;
        event.xselection.property = request.property;
        XSendEvent(display, request.requestor, False, NoEventMask, &event);
        XFlush(display);
    }

    Display* const display = XOpenDisplay(nullptr);
    const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
};
