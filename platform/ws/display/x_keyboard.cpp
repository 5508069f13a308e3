#include "ws/display/x_keyboard.h"

#include "ws/graphics/graphics_unicode.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>

#include <charconv>
#include <thread>

namespace {

constexpr std::chrono::milliseconds FOCUS_GRACE(150);
constexpr std::chrono::milliseconds TYPING_PAUSE(100);
constexpr uint32_t NO_KEY = 0;

// A row stands for `count` symbols and keys that follow each other.
constexpr struct {
    KeySym symbol;
    uint32_t key;
    uint32_t count = 1;
} KEYS[] = {
    {XK_a, 'A', 26},
    {XK_0, '0', 10},
    {XK_F1, VK_F1, 24},
    {XK_KP_0, VK_NUMPAD0, 10},
    {XK_Left, VK_LEFT, 4},
    {XK_KP_Left, VK_LEFT, 4},
    {XK_Prior, VK_PRIOR, 3},
    {XK_KP_Prior, VK_PRIOR, 3},
    {XK_Home, VK_HOME},
    {XK_KP_Home, VK_HOME},
    {XK_Insert, VK_INSERT},
    {XK_KP_Insert, VK_INSERT},
    {XK_Delete, VK_DELETE},
    {XK_KP_Delete, VK_DELETE},
    {XK_Return, VK_RETURN},
    {XK_KP_Enter, VK_RETURN},
    {XK_KP_Begin, VK_CLEAR},
    {XK_KP_Multiply, VK_MULTIPLY},
    {XK_KP_Add, VK_ADD},
    {XK_KP_Subtract, VK_SUBTRACT},
    {XK_KP_Decimal, VK_DECIMAL},
    {XK_KP_Separator, VK_DECIMAL},
    {XK_KP_Divide, VK_DIVIDE},
    {XK_BackSpace, VK_BACK},
    {XK_Tab, VK_TAB},
    {XK_Escape, VK_ESCAPE},
    {XK_space, VK_SPACE},
    {XK_Shift_L, VK_SHIFT},
    {XK_Shift_R, VK_SHIFT},
    {XK_Control_L, VK_CONTROL},
    {XK_Control_R, VK_CONTROL},
    {XK_Alt_L, VK_MENU},
    {XK_Alt_R, VK_MENU},
    {XK_Caps_Lock, VK_CAPITAL},
    {XK_Num_Lock, VK_NUMLOCK},
    {XK_Scroll_Lock, VK_SCROLL},
    {XK_Pause, VK_PAUSE},
    {XK_Print, VK_SNAPSHOT},
    {XK_Menu, VK_APPS},
    {XK_semicolon, VK_SEMICOLON},
    {XK_equal, VK_EQUAL},
    {XK_comma, VK_COMMA},
    {XK_minus, VK_DASH},
    {XK_period, VK_PERIOD},
    {XK_slash, VK_SLASH},
    {XK_grave, VK_BACKQUOTE},
    {XK_bracketleft, VK_LEFTBRACKET},
    {XK_backslash, VK_BACKSLASH},
    {XK_bracketright, VK_RIGHTBRACKET},
    {XK_apostrophe, VK_QUOTE},
};

uint32_t key_of_symbol(KeySym symbol) {
    for (const auto& row : KEYS) {
        if (symbol - row.symbol < row.count)
            return row.key + (symbol - row.symbol);
    }
    return NO_KEY;
}

// What a key has on an American keyboard, by its place there.
uint32_t key_at_place(std::string_view place) {
    static constexpr struct {
        std::string_view row, symbols;
    } ROWS[] = {{"AE", "1234567890-="}, {"AD", "qwertyuiop[]"}, {"AC", "asdfghjkl;'"}, {"AB", "zxcvbnm,./"}};
    if (place == "TLDE" || place == "BKSL")
        return place == "TLDE" ? VK_BACKQUOTE : VK_BACKSLASH;
    for (const auto& [row, symbols] : ROWS) {
        unsigned number = 0;
        const std::string_view digits = place.substr(std::min(row.size(), place.size()));
        if (place.starts_with(row) &&
            std::from_chars(digits.data(), digits.data() + digits.size(), number).ec == std::errc() &&
            number >= 1 && number <= symbols.size())
            return key_of_symbol(symbols[number - 1]);
    }
    return NO_KEY;
}

void free_keyboard(XkbDescPtr keyboard) {
    XkbFreeKeyboard(keyboard, XkbAllComponentsMask, True);
}

XKeyPlaces read_places(Display* display) {
    XKeyPlaces places = {};
    const Owned<XkbDescRec, free_keyboard> keyboard(XkbGetMap(display, 0, XkbUseCoreKbd));
    if (!keyboard || XkbGetNames(display, XkbKeyNamesMask, keyboard.get()) != Success)
        return places;
    for (size_t code = keyboard->min_key_code; code <= keyboard->max_key_code; code++) {
        const std::string_view name(keyboard->names->keys[code].name, XkbKeyNameLength);
        places[code] = key_at_place(name.substr(0, name.find('\0')));
    }
    return places;
}

// A key is named by its plain symbol; but the keypad follows Num Lock, some layouts have their digits on the
// shifted level, and one without Latin letters borrows those of the user's other layouts.
uint32_t key_of(XKeyEvent event) {
    KeySym typed = NoSymbol;
    XLookupString(&event, nullptr, 0, &typed, nullptr);
    if (IsKeypadKey(typed))
        return key_of_symbol(typed);
    const int layout = XkbGroupForCoreState(event.state);
    const auto symbol = [&](int group, int level) {
        return XkbKeycodeToKeysym(event.display, event.keycode, group, level);
    };
    if (const KeySym shifted = symbol(layout, 1); shifted >= XK_0 && shifted <= XK_9)
        return key_of_symbol(shifted);
    uint32_t key = key_of_symbol(symbol(layout, 0));
    for (int group = 0; group < XkbNumKbdGroups && key == NO_KEY; group++)
        key = key_of_symbol(symbol(group, 0));
    return key;
}

bool is_modifier(uint32_t key) {
    return key == VK_SHIFT || key == VK_CONTROL || key == VK_MENU;
}

// The method sends a text as the press of a key that no keyboard has.
bool is_from_method(const XKeyEvent& event) {
    return event.type == KeyPress && event.keycode == 0;
}

WsModifiers modifiers_apart_from(uint32_t key, unsigned state) {
    const WsModifiers all = modifiers_of(state);
    return {all.shift && key != VK_SHIFT, all.control && key != VK_CONTROL, all.alt && key != VK_MENU};
}

} // namespace

XKeyboard::XKeyboard(XConnection& connection, WsDisplayEvents& events) : x(connection), layer(events) {
    XkbSetDetectableAutoRepeat(x.display, True, nullptr);
}

XKeyboard::~XKeyboard() {
    if (method)
        XCloseIM(method);
}

// What no layout tells is told by the key's place.
uint32_t XKeyboard::key_of_event(const XKeyEvent& event) {
    const uint32_t key = key_of(event);
    if (key != NO_KEY || event.keycode >= XKeyPlaces().size())
        return key;
    if (!places)
        places = read_places(x.display);
    return (*places)[event.keycode];
}

// Xlib's own method is always there, and gives dead keys. One that dies takes its contexts along, and would
// swallow all keys if they were used further.
void XKeyboard::open_method() {
    for (const char* choice : {"", "@im=none"}) {
        if (!method && XSetLocaleModifiers(choice))
            method = XOpenIM(x.display, nullptr, nullptr, nullptr);
    }
    const XIMCallback on_death = {reinterpret_cast<XPointer>(this), [](XIM, XPointer self, XPointer) {
                                      reinterpret_cast<XKeyboard*>(self)->method = nullptr;
                                      reinterpret_cast<XKeyboard*>(self)->contexts.clear();
                                  }};
    if (method)
        XSetIMValues(method, XNDestroyCallback, &on_death, nullptr);
}

XIC XKeyboard::context_of(Window window) {
    if (const auto found = contexts.find(window); found != contexts.end())
        return found->second;
    if (!method)
        open_method();
    const XIC context = method ? XCreateIC(method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                           XNClientWindow, window, XNFocusWindow, window, nullptr)
                               : nullptr;
    if (!context)
        return nullptr;
    XSetICFocus(context);
    if (const auto caret = carets.find(window); caret != carets.end())
        place_caret(context, caret->second);
    return contexts[window] = context;
}

void XKeyboard::place_caret(XIC context, XPoint spot) {
    const Owned<void, XFree> attributes(XVaCreateNestedList(0, XNSpotLocation, &spot, nullptr));
    XSetICValues(context, XNPreeditAttributes, attributes.get(), nullptr);
}

void XKeyboard::place_moved_caret() {
    caret_deadline = X_NEVER;
    const auto context = contexts.find(moved_caret);
    const auto caret = carets.find(moved_caret);
    if (context != contexts.end() && caret != carets.end())
        place_caret(context->second, caret->second);
}

bool XKeyboard::is_taken_by_method(XEvent& event) {
    const bool is_press = event.type == KeyPress;
    const bool taken = XFilterEvent(&event, None);
    if (taken || is_press) {
        last_typed = XClock::now();
        if (caret_deadline != X_NEVER)
            caret_deadline = last_typed + TYPING_PAUSE;
    }
    if (taken && is_press && !IsModifierKey(XLookupKeysym(&event.xkey, 0))) {
        last_kept = last_typed;
        composing_since = std::min(composing_since, last_kept);
    }
    return taken;
}

// The method sends the text once its context has lost the focus, but not at once when it has to ask others.
// One that doesn't send it answers with it when the context is reset.
std::u16string XKeyboard::composed_text(Window window, XIC context) {
    constexpr std::chrono::milliseconds LONGEST_WAIT(50);
    constexpr std::chrono::milliseconds BETWEEN_QUESTIONS(2);
    const auto is_text = [](Display*, XEvent* event, XPointer) {
        return Bool(is_from_method(event->xkey));
    };
    const XClock::time_point end = XClock::now() + LONGEST_WAIT;
    std::u16string text;
    XUnsetICFocus(context);
    while (text.empty() && XClock::now() < end) {
        place_caret(context, carets[window]); // Its answer comes after what was sent before.
        if (!contexts.contains(window))
            return {}; // The method has died.
        for (XEvent event; XCheckIfEvent(x.display, &event, is_text, nullptr);)
            text = typed_text(event.xkey) + text; // Xlib hands out the latest first.
        if (text.empty())
            std::this_thread::sleep_for(BETWEEN_QUESTIONS);
    }
    const Owned<char, XFree> rest(text.empty() ? Xutf8ResetIC(context) : nullptr);
    return rest ? from_utf8(rest.get()) : text;
}

bool XKeyboard::is_composing() const {
    constexpr std::chrono::milliseconds LONGEST_WAY(150);
    return composing_since <= XClock::now() - LONGEST_WAY;
}

void XKeyboard::finish_composing(const XTopWindow& window, WsWindow place, XClock::time_point moment) {
    const auto found = contexts.find(window.id());
    if (focused != window.id() || found == contexts.end() || composing_since > moment)
        return;
    composing_since = X_NEVER;
    const std::u16string text = composed_text(window.id(), found->second);
    if (!text.empty())
        layer.text_entered(text, place);
    if (const auto context = contexts.find(window.id()); context != contexts.end())
        XSetICFocus(context->second);
}

// One event can bring a whole word.
std::u16string XKeyboard::typed_text(XKeyEvent& event) {
    constexpr size_t USUAL_ROOM = 64;
    std::string bytes(USUAL_ROOM, '\0');
    const XIC context = context_of(event.window);
    Status status = XLookupNone;
    const auto look_up = [&] {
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

void XKeyboard::handle_key(XKeyEvent event, const XTopWindow& window) {
    const bool down = event.type == KeyPress;
    const bool from_method = is_from_method(event);
    const uint32_t key = from_method ? NO_KEY : key_of_event(event);
    const bool types = down && (from_method || !(event.state & ControlMask));
    const std::u16string text = types ? typed_text(event) : u"";
    if (!from_method)
        x.input_time = event.time;
    if (from_method)
        composing_since = last_kept; // That key may have begun the next syllable.
    else if (down && !is_modifier(key))
        composing_since = X_NEVER;
    if (key == NO_KEY) {
        if (!text.empty())
            layer.text_entered(text, std::exchange(left_composing, None) == window.id() ? window.handle : 0);
    } else if (down || held[key] || is_modifier(key)) {
        // The input method keeps the press of its keys, but not always their release. A modifier may have
        // been pressed in another program.
        held[key] = down;
        layer.key_changed(key, down, text, modifiers_apart_from(key, event.state));
    }
}

void XKeyboard::handle_focus(const XFocusChangeEvent& event, XTopWindow& window) {
    const bool only_a_grab = event.mode == NotifyGrab || event.mode == NotifyUngrab;
    if (only_a_grab || event.detail == NotifyPointer || event.detail == NotifyInferior)
        return;
    window.note_focus();
    const XIC context = context_of(window.id());
    if (context)
        (event.type == FocusIn ? XSetICFocus : XUnsetICFocus)(context);
    if (event.type == FocusIn) {
        focused = window.id();
        if (left_composing == focused)
            left_composing = None;
        loss_deadline = X_NEVER;
        // The server tells of an earlier wish when a later one is already on its way.
        const bool is_overtaken = event.serial < x.focus_request && window.id() != x.asked_focus;
        if (!is_overtaken)
            layer.focus_changed(window.handle);
    } else if (focused == window.id()) {
        if (is_composing())
            left_composing = window.id();
        composing_since = X_NEVER;
        lose_focus();
    }
}

void XKeyboard::lose_focus() {
    focused = None;
    loss_deadline = XClock::now() + FOCUS_GRACE;
}

void XKeyboard::keep_deadlines() {
    if (XClock::now() >= loss_deadline)
        report_loss();
    if (XClock::now() >= caret_deadline)
        place_moved_caret();
}

void XKeyboard::report_loss() {
    loss_deadline = X_NEVER;
    held.reset();
    layer.focus_changed(0);
}

void XKeyboard::set_caret(const XTopWindow& window, const WsRect& caret) {
    const XPoint spot = {static_cast<short>(caret.left - window.origin().x),
                         static_cast<short>(caret.bottom - window.origin().y)};
    carets[window.id()] = spot;
    moved_caret = window.id();
    caret_deadline = last_typed + TYPING_PAUSE;
}

void XKeyboard::forget(const XTopWindow& window) {
    if (focused == window.id())
        lose_focus();
    carets.erase(window.id());
    if (const auto context = contexts.extract(window.id()))
        XDestroyIC(context.mapped());
}
