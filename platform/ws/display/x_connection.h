// The connection to the X server, and what all parts of the back end ask of it. Once the display thread runs,
// it alone uses anything declared in this folder, unless a comment says otherwise.
#pragma once

#include "ws/graphics/graphics_parts.h"
#include "ws/screen/ws_display.h"

// Xlib's macros (None, Status, Bool) would spoil our headers, so it comes after them.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <chrono>
#include <map>

using XClock = std::chrono::steady_clock;
constexpr XClock::time_point X_NEVER = XClock::time_point::max();

class XConnection {
public:
    // Null when `DISPLAY` can't be opened or has no true colour.
    static std::unique_ptr<XConnection> open();
    ~XConnection();

    Display* const display;
    const Window root;
    const XVisualInfo visual;
    const Colormap colors; // of all windows, since an old screen shows those of one map at a time

    // Without it, as on an untrusted connection, Xlib knows two groups of two levels, and a key that is held
    // is released before each repetition.
    const bool has_keyboard_extension;

    bool reaches_desktop = false;    // The server drops the messages of an untrusted connection ("ssh -X").
    bool lost = false;               // Xlib's calls then do nothing.
    Time input_time = CurrentTime;   // of the user's last key or button
    bool user_is_elsewhere = false;  // He has turned from a window of ours to another program.
    Window next_focus = None;        // It is to get the keys as soon as it is on the screen.
    Window asked_focus = None;       // the last that the desktop was asked to give them
    unsigned long focus_request = 0; // the number of that request, if the server itself has got it
    uint32_t reports = 0;            // of changes of our windows
    Window dragged = None;           // by the manager, until the user lets go of the mouse

    // Xlib waits for ever for an answer of an input method that has gone. But it takes this message for one.
    XEvent empty_answer;
    std::vector<XEvent> answers_at_loss; // all that Xlib may still wait for when the server goes

    Atom atom(const char* name); // The name is a literal.

    // A property of 32-bit items, which Xlib passes as longs, or of bytes. One that isn't there is empty.
    std::vector<unsigned long> numbers(Window window, Atom property);
    std::vector<unsigned long> numbers(Window window, const char* property) {
        return numbers(window, atom(property));
    }
    void set_numbers(Window window, Atom property, Atom type, std::span<const unsigned long> items);
    void set_numbers(Window window, const char* property, Atom type,
                     std::initializer_list<unsigned long> items);
    void set_bytes(Window window, Atom property, Atom type, std::string_view bytes);

    struct Bytes {
        Atom type = None;
        std::string data;
    };
    Bytes take_bytes(Window window, Atom property); // The property is deleted.

    // Where each lies on the screen; none when the server can't tell. The root window gets an event of that
    // type when they change.
    std::vector<WsRect> monitors();
    const int monitors_changed;

    // A message of up to five items, to another program's window.
    void send_message(Window to, const char* type, std::initializer_list<unsigned long> items);

    // A setting of the user's, as it is now; empty when there is none.
    std::string resource(const char* name, const char* class_name);

    bool has_manager(); // one that hears us

    // A window manager is asked for a thing by a message of that name, if it has said that it knows it.
    bool manager_offers(const char* request);
    void ask_manager(Window window, const char* request, std::initializer_list<unsigned long> arguments);
    void end_drag(); // when the user has let go

private:
    XConnection(Display* opened, const XVisualInfo& true_color);
    void lose();
    XEvent message(Window about, const char* type, std::initializer_list<unsigned long> items);

    std::map<std::string_view, Atom> atoms;
};

WsModifiers modifiers_of(unsigned state);
bool x_has_our_pixels(const XVisualInfo& visual); // those of a WsSurface
