// The input method. Japanese, Chinese and Korean are typed with another program: each key goes there first,
// and comes back later, or a text comes in its place. Xlib has a method of its own, which makes accents.
//
// The program sends the next key back only when the last one has been acknowledged. Xlib does that as long as
// the key's context is there and has the focus. So all windows share one context, which keeps the focus while
// the application has it, and the program answers all keys before it's taken away.
#pragma once

#include "ws/display/x_connection.h"

class XInputMethod {
public:
    explicit XInputMethod(XConnection& connection);
    XInputMethod(const XInputMethod&) = delete;
    ~XInputMethod();

    // For each event. True for those that are for the method or from it, and for no window.
    bool filter(XEvent& event);

    bool has_sent(const XKeyEvent& key) const { // It comes back.
        return key.window == own.window || key.window == program.window;
    }

    // Where a key types no text, it goes past the program.
    void pass(XKeyEvent key, bool types_text);

    // What has come out, in the order in which it was typed. A text without a key has the key code 0.
    struct Typed {
        XKeyEvent event;
        std::u16string text;
    };
    std::vector<Typed> take_typed() { return std::exchange(typed, {}); }

    // Makes the program answer the keys that it has got. What it still keeps then, it composes.
    void catch_up();
    XClock::time_point composing_since() const { return kept_since; } // or X_NEVER

    std::u16string finish(); // ends what is composed, when all that has come out has been taken

    void attend(); // The keys are ours.
    void leave();  // They are another program's.

    void set_caret(WsPoint foot); // on the screen
    XClock::time_point deadline() const { return caret_deadline; }
    void tell_caret();

private:
    struct Method {
        const Window window; // It is never shown. The context has it, and so has all that comes back.
        XIM method = nullptr;
        XIC context = nullptr;
    };

    void watch();
    bool is_dead() const { return death.type == DestroyNotify; }
    static int check_connecting(Display* display);
    void drop_empty_answers();
    void bury();
    void part();
    bool answers();
    void ask_for_sign();
    bool take_sign(const XSelectionEvent& sign);
    void open(Method& opened, const char* modifiers);
    void forget();
    template <class Question>
    void ask(Question question);
    void gather();
    void let_out(XKeyEvent& event, std::u16string text);
    std::u16string text_of(XKeyEvent& event);
    void note_alt_gr(XKeyEvent key);
    KeySym third_symbol(XKeyEvent event) const;

    XConnection& x;
    Method own;
    Method program; // It has no context while the program isn't there.
    const Atom program_name;
    Window owner = None; // the program's own window
    XEvent death = {};   // the event that told of its end, until the method is freed
    static thread_local XInputMethod* reader;
    bool owes_sign = false; // It hangs, if this lasts. The keys go past it then.
    bool attends = false;
    bool is_behind = false; // It may have keys to answer.

    static constexpr int NO_LEVEL = 0;
    int third_level = NO_LEVEL; // While AltGr is held: where the server tells what that makes of a key.

    std::vector<XKeyEvent> unanswered; // what the program may still have got when it died
    std::vector<Typed> typed;
    XClock::time_point kept_since = X_NEVER; // No key has been answered since then.
    XPoint caret = {};
    XClock::time_point caret_deadline = X_NEVER;
};
