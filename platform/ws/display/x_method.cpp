#include "ws/display/x_method.h"

#include "ws/graphics/graphics_unicode.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>

#include <poll.h>
#include <thread>
#include <unistd.h>

// Xlib's own header has them, but also macros that would spoil others.
using XTranslation = Bool(Display*, XEvent*, union _xEvent*);
extern "C" XTranslation _XWireToEvent;
extern "C" XTranslation* XESetWireToEvent(Display*, int, XTranslation*);

namespace {

// While the user types, the caret moves with each key.
constexpr std::chrono::milliseconds TYPING_PAUSE(100);

Window create_hidden_window(XConnection& x) {
    XSetWindowAttributes attributes = {};
    attributes.override_redirect = True;
    const Window window = XCreateWindow(x.display, x.root, 0, 0, 1, 1, 0, 0, InputOnly, CopyFromParent,
                                        CWOverrideRedirect, &attributes);
    // Some methods keep a state for each application.
    x.set_numbers(window, "_NET_WM_PID", XA_CARDINAL, {static_cast<unsigned long>(getpid())});
    return window;
}

// Some methods leave shortcuts alone, and go on composing.
bool types(XKeyEvent& key) {
    return key.type == KeyPress && !(key.state & ControlMask) && !IsModifierKey(XLookupKeysym(&key, 0));
}

// The program owns the selection of that name. The user's choice is written "@im=fcitx".
Atom chosen_program(Display* display) {
    constexpr std::string_view CHOICE = "@im=";
    const char* modifiers = XSetLocaleModifiers("");
    std::string name = modifiers ? modifiers : "";
    const size_t choice = name.find(CHOICE);
    name.erase(0, choice == name.npos ? choice : choice + CHOICE.size());
    name.erase(std::min(name.find('@'), name.size()));
    return XInternAtom(display, ("@server=" + name).c_str(), False);
}

} // namespace

XInputMethod::XInputMethod(XConnection& connection)
    : x(connection), own{create_hidden_window(x)}, program{create_hidden_window(x)},
      program_name(chosen_program(x.display)) {}

XInputMethod::~XInputMethod() {
    if (own.method)
        XCloseIM(own.method);
    unanswered.clear();
    part();
    reader = nullptr;
}

// --- The program -------------------------------------------------------------------------------------------

thread_local XInputMethod* XInputMethod::reader = nullptr;

// Xlib waits for ever for the answer of a program that dies meanwhile, but takes an empty one. So that is
// what it reads when the program's window goes.
void XInputMethod::watch() {
    reader = this;
    owner = XGetSelectionOwner(x.display, program_name);
    XSelectInput(x.display, owner, StructureNotifyMask);
    XESetWireToEvent(x.display, DestroyNotify, [](Display* display, XEvent* event, union _xEvent* wire) {
        const Bool counts = _XWireToEvent(display, event, wire);
        if (reader && event->xdestroywindow.window == reader->owner)
            reader->death = std::exchange(*event, reader->x.empty_answer);
        return counts;
    });
}

// While Xlib connects to the program, it waits for other answers, too. So behind each of its requests the
// program gives a sign of life, before which it has answered the request. If none comes, Xlib gets all that
// it may wait for. They aren't refusals, since after one Xlib frees a text twice. (It still does if the
// server goes just while Xlib asks for the transport.)
int XInputMethod::check_connecting(Display* display) {
    XSetAfterFunction(display, nullptr);
    const bool waits_for_server = LastKnownRequestProcessed(display) + 1 == NextRequest(display);
    if (waits_for_server || reader->answers()) {
        XSetAfterFunction(display, check_connecting);
        return 0;
    }
    XConnection& x = reader->x;
    const Window gone = create_hidden_window(x);
    XDestroyWindow(display, gone);
    const Window asking = gone - 1; // Xlib has made it last.
    x.set_bytes(asking, x.atom("LOCALES"), x.atom("LOCALES"), "@locale=");
    x.set_bytes(asking, x.atom("TRANSPORT"), x.atom("TRANSPORT"), "@transport=X/");
    XEvent connected = x.empty_answer, converted = {};
    connected.xclient.message_type = x.atom("_XIM_XCONNECT");
    connected.xclient.data.l[0] = gone;
    converted.xselection = {SelectionNotify, 0, False, display, asking, None, None, XA_STRING, CurrentTime};
    x.answers_at_loss = {x.empty_answer, connected, converted};
    for (XEvent& answer : x.answers_at_loss)
        XPutBackEvent(display, &answer);
    return 0;
}

// The next program would get them.
void XInputMethod::drop_empty_answers() {
    for (XEvent answer; XCheckTypedWindowEvent(x.display, None, ClientMessage, &answer);)
        continue;
}

// Xlib frees the method.
void XInputMethod::bury() {
    if (XEvent event = std::exchange(death, {}); event.type == DestroyNotify) {
        XFilterEvent(&event, None);
        drop_empty_answers();
    }
    if (program.method)
        return;
    for (XKeyEvent& key : std::exchange(unanswered, {})) {
        key.window = own.window;
        pass(key, false);
    }
}

// At each step of a farewell Xlib would wait for the program. So it gets none, as when a client has died.
void XInputMethod::part() {
    death.xdestroywindow = {DestroyNotify, 0, False, x.display, owner, owner};
    bury();
}

// Xlib waits for ever for a program that hangs. So the program is asked for nothing before it has given a
// sign of life.
bool XInputMethod::answers() {
    constexpr std::chrono::seconds LONGEST_WAIT(1);
    const XClock::time_point end = owes_sign ? XClock::now() : XClock::now() + LONGEST_WAIT;
    if (!owes_sign)
        ask_for_sign();
    XEvent sign;
    while (!XCheckTypedWindowEvent(x.display, program.window, SelectionNotify, &sign)) {
        const int64_t left = std::chrono::ceil<std::chrono::milliseconds>(end - XClock::now()).count();
        if (left <= 0 || x.lost || is_dead())
            return false;
        pollfd source = {ConnectionNumber(x.display), POLLIN, 0};
        poll(&source, 1, left);
    }
    return take_sign(sign.xselection) && !is_dead();
}

void XInputMethod::ask_for_sign() {
    owes_sign = true;
    XConvertSelection(x.display, program_name, x.atom("TRANSPORT"), x.atom("TRANSPORT"), program.window,
                      CurrentTime);
}

// Nothing comes in its place when the program has ended.
bool XInputMethod::take_sign(const XSelectionEvent& sign) {
    owes_sign = false;
    if (sign.property == None)
        forget();
    return sign.property != None;
}

void XInputMethod::open(Method& opened, const char* modifiers) {
    opened.method = XSetLocaleModifiers(modifiers) ? XOpenIM(x.display, nullptr, nullptr, nullptr) : nullptr;
    if (!opened.method)
        return;
    const XIMCallback on_death = {reinterpret_cast<XPointer>(this), [](XIM dead, XPointer self, XPointer) {
                                      auto& known = *reinterpret_cast<XInputMethod*>(self);
                                      if (known.program.method == dead)
                                          known.forget(); // Xlib has freed it with its context.
                                  }};
    XSetIMValues(opened.method, XNDestroyCallback, &on_death, nullptr);
    opened.context = XCreateIC(opened.method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                               XNClientWindow, opened.window, XNFocusWindow, opened.window, nullptr);
}

void XInputMethod::forget() {
    program.method = nullptr;
    program.context = nullptr;
    attends = is_behind = owes_sign = false;
    kept_since = X_NEVER;
}

// The program may be started later than the application, and end or hang while that runs. It never hears an
// untrusted connection, and Xlib would wait for ever.
void XInputMethod::attend() {
    if (!own.method) {
        open(own, "@im=none");
        if (own.context)
            XSetICFocus(own.context);
    }
    if (owes_sign)
        ask_for_sign(); // The one that was asked may have ended, and another have been started.
    if (!program.method && x.reaches_desktop && answers()) {
        attends = false; // It hasn't heard of the focus.
        watch();
        XSetAfterFunction(x.display, check_connecting);
        open(program, "");
        XSetAfterFunction(x.display, nullptr);
        drop_empty_answers();
        if (!program.context)
            part(); // It was too slow, and is met anew when its sign comes.
    }
    if (!std::exchange(attends, true))
        ask([&] { XSetICFocus(program.context); });
}

void XInputMethod::leave() {
    catch_up();
    third_level = NO_LEVEL; // The other program hears of its release.
    if (std::exchange(attends, false))
        ask([&] { XUnsetICFocus(program.context); });
}

// --- Questions, for whose answers Xlib waits ---------------------------------------------------------------

template <class Question>
void XInputMethod::ask(Question question) {
    if (program.context && answers()) {
        question();
        gather();
    }
    bury();
}

// What else the program sends meanwhile, Xlib puts before all other events, the latest first.
void XInputMethod::gather() {
    std::vector<Typed> latest_first;
    for (XEvent event; XCheckWindowEvent(x.display, program.window, KeyPressMask | KeyReleaseMask, &event);) {
        if (latest_first.empty())
            XFilterEvent(&event, None); // It tells the program that they have come, once for all.
        latest_first.push_back({event.xkey, text_of(event.xkey)});
    }
    is_behind |= !latest_first.empty();
    if (latest_first.empty() && !is_dead())
        unanswered.clear();
    std::for_each(latest_first.rbegin(), latest_first.rend(),
                  [&](Typed& each) { let_out(each.event, std::move(each.text)); });
}

void XInputMethod::set_caret(WsPoint foot) {
    caret = {static_cast<short>(foot.x), static_cast<short>(foot.y)};
    caret_deadline = XClock::now() + TYPING_PAUSE;
}

void XInputMethod::tell_caret() {
    caret_deadline = X_NEVER;
    ask([&] {
        const Owned<void, XFree> attributes(XVaCreateNestedList(0, XNSpotLocation, &caret, nullptr));
        XSetICValues(program.context, XNPreeditAttributes, attributes.get(), nullptr);
    });
}

// The program sends the next key only when it knows that the last one has come. So it has answered all of
// them once it answers a question without sending any.
void XInputMethod::catch_up() {
    while (std::exchange(is_behind, false))
        tell_caret();
    unanswered.clear(); // If it hangs. What comes next may belong to another place.
}

// --- Keys --------------------------------------------------------------------------------------------------

bool XInputMethod::filter(XEvent& event) {
    if (XFilterEvent(&event, None))
        return true;
    if (is_dead())
        bury();
    if (event.type != SelectionNotify || event.xany.window != program.window)
        return false;
    if (take_sign(event.xselection) && std::exchange(attends, false))
        attend(); // The program goes on, and may not have heard of the focus.
    return true;
}

void XInputMethod::pass(XKeyEvent key, bool types_text) {
    if (!has_sent(key)) {
        if (key.keycode == 0)
            return; // Another program has sent it. Xlib would look for a composed text, and there is none.
        if (is_dead())
            bury(); // What was typed before comes first.
        if (!attends)
            attend();
        note_alt_gr(key);
        const bool is_for_program = types_text && !owes_sign;
        if (is_for_program && !is_behind && caret_deadline != X_NEVER)
            tell_caret(); // A text may begin there, and is shown at once.
        key.window = is_for_program && program.context ? program.window : own.window;
        if (key.window == own.window)
            catch_up(); // These keys were typed before.
    }
    XEvent event = {.xkey = key};
    const XClock::time_point now = XClock::now(); // The program may compose it before Xlib returns.
    // Xlib's own method would take a brace for the accent that some keys have without AltGr.
    const bool is_third = key.window == own.window && third_symbol(key) != NoSymbol;
    if (is_third || !XFilterEvent(&event, None)) {
        let_out(event.xkey, text_of(event.xkey));
        return;
    }
    if (types(key))
        kept_since = std::min(kept_since, now);
    if (key.window == program.window) {
        unanswered.push_back(key);
        is_behind = true;
        caret_deadline = XClock::now() + TYPING_PAUSE; // It is soon noticed when the program hangs.
    }
}

void XInputMethod::let_out(XKeyEvent& event, std::u16string text) {
    if (event.subwindow == program.window)
        return; // It was made by `finish`.
    if (event.window == program.window) {
        // A text without a key answers several.
        const auto answered = std::ranges::find_if(unanswered, [&](const XKeyEvent& key) {
            return std::tie(key.type, key.keycode, key.time) ==
                   std::tie(event.type, event.keycode, event.time);
        });
        unanswered.erase(unanswered.begin(), answered == unanswered.end() ? answered : answered + 1);
    }
    if (event.type == KeyPress && event.keycode == 0)
        kept_since = XClock::now(); // The last key may have begun the next syllable.
    else if (types(event))
        kept_since = X_NEVER;
    typed.push_back({event, std::move(text)});
}

// Its modifier also stands for the keyboard's second group, and so tells that only before it is pressed. The
// server tells what AltGr makes of a key beside the two groups, for the second one behind what the first has.
void XInputMethod::note_alt_gr(XKeyEvent key) {
    constexpr int BESIDE_GROUPS = 4, BEHIND_FIRST = 6;
    const bool in_second = key.state & Mod5Mask;
    const auto is_alt_gr = [&](bool second) {
        return XLookupKeysym(&key, 2 * second) == XK_ISO_Level3_Shift;
    };
    if (!is_alt_gr(in_second))
        return;
    if (key.type == KeyRelease)
        third_level = NO_LEVEL;
    else if (third_level == NO_LEVEL)
        third_level = in_second && is_alt_gr(false) ? BEHIND_FIRST : BESIDE_GROUPS;
}

// What AltGr makes of a key where Xlib doesn't know it.
KeySym XInputMethod::third_symbol(XKeyEvent event) const {
    return third_level != NO_LEVEL && !x.has_keyboard_extension && event.state & Mod5Mask
               ? XLookupKeysym(&event, third_level + bool(event.state & ShiftMask))
               : NoSymbol;
}

// One event can bring a whole word.
std::u16string XInputMethod::text_of(XKeyEvent& event) {
    constexpr size_t USUAL_ROOM = 64;
    if (event.type != KeyPress)
        return {};
    const XIC context = event.window == own.window ? own.context : program.context;
    std::string bytes(USUAL_ROOM, '\0');
    Status status = XLookupNone;
    KeySym third = third_symbol(event);
    const auto look_up = [&] {
        if (third != NoSymbol)
            return XkbTranslateKeySym(x.display, &third, 0, bytes.data(), bytes.size(), nullptr);
        return context ? Xutf8LookupString(context, &event, bytes.data(), bytes.size(), nullptr, &status)
                       : XLookupString(&event, bytes.data(), bytes.size(), nullptr, nullptr);
    };
    bytes.resize(look_up());
    if (status == XBufferOverflow)
        bytes.resize(look_up());
    std::u16string text = from_utf8(bytes);
    std::erase_if(text, [](char16_t unit) { return g_unichar_iscntrl(unit); });
    return text;
}

// Some programs drop what they compose when they lose the focus, but all of them send it at the Return key.
// They may have to ask others first. An accent that waits for its letter is dropped.
std::u16string XInputMethod::finish() {
    constexpr std::chrono::milliseconds LONGEST_WAIT(100);
    constexpr std::chrono::milliseconds BETWEEN_QUESTIONS(2);
    kept_since = X_NEVER;
    if (own.context)
        XFree(Xutf8ResetIC(own.context));
    if (!program.context || owes_sign)
        return {};
    XEvent event = {};
    event.xkey.type = KeyPress;
    event.xkey.display = x.display;
    event.xkey.root = x.root;
    event.xkey.window = event.xkey.subwindow = program.window;
    event.xkey.time = x.input_time;
    event.xkey.keycode = XKeysymToKeycode(x.display, XK_Return);
    event.xkey.same_screen = True;
    XFilterEvent(&event, None);
    const XClock::time_point end = XClock::now() + LONGEST_WAIT;
    for (tell_caret(); program.context && typed.empty() && XClock::now() < end; tell_caret())
        std::this_thread::sleep_for(BETWEEN_QUESTIONS);
    kept_since = X_NEVER;
    std::u16string text;
    for (const Typed& each : take_typed())
        text += each.text;
    return text;
}
