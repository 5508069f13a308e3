#include "ws/display/x_keyboard.h"

#include "ws/graphics/graphics_unicode.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>

#include <charconv>
#include <poll.h>

namespace {

constexpr std::chrono::milliseconds FOCUS_GRACE(150);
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
    {XK_ISO_Left_Tab, VK_TAB}, // Some servers have a key of its own for Tab with Shift.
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
uint32_t key_of(XKeyEvent event, bool has_extension) {
    KeySym typed = NoSymbol;
    XLookupString(&event, nullptr, 0, &typed, nullptr);
    if (IsKeypadKey(typed))
        return key_of_symbol(typed);
    const int groups = has_extension ? XkbNumKbdGroups : 2;
    const int layout = has_extension ? XkbGroupForCoreState(event.state) : bool(event.state & Mod5Mask);
    const auto symbol = [&](int group, int level) {
        return has_extension ? XkbKeycodeToKeysym(event.display, event.keycode, group, level)
                             : XLookupKeysym(&event, 2 * group + level);
    };
    if (const KeySym shifted = symbol(layout, 1); shifted >= XK_0 && shifted <= XK_9)
        return key_of_symbol(shifted);
    if (symbol(layout, 0) == XK_ISO_Level3_Shift)
        return NO_KEY; // In another layout it may be an Alt key, which would open the menu.
    uint32_t key = key_of_symbol(symbol(layout, 0));
    for (int group = 0; group < groups && key == NO_KEY; group++)
        key = key_of_symbol(symbol(group, 0));
    return key;
}

// The server sends the press right after the release, but it may come a little later. One that gets its keys
// from a viewer may also give the two different times.
bool is_repetition(const XKeyEvent& release) {
    constexpr int LONGEST_GAP_MS = 50;
    constexpr Time LONGEST_STEP_MS = 10; // No finger is that fast.
    pollfd source = {ConnectionNumber(release.display), POLLIN, 0};
    if (XEventsQueued(release.display, QueuedAfterReading) == 0)
        poll(&source, 1, LONGEST_GAP_MS);
    if (XEventsQueued(release.display, QueuedAfterReading) == 0)
        return false;
    XEvent next;
    XPeekEvent(release.display, &next);
    return next.type == KeyPress && next.xkey.keycode == release.keycode &&
           next.xkey.time - release.time <= LONGEST_STEP_MS;
}

// A window manager that uses a button or the wheel with Alt may take it without a sign to the window. But the
// keyboard's state has each of them. The result is the type of the events that tell of it.
int watch_buttons(Display* display) {
    constexpr int NO_EVENT = -1;
    int first_event = NO_EVENT;
    XkbQueryExtension(display, nullptr, &first_event, nullptr, nullptr, nullptr);
    XkbSelectEventDetails(display, XkbUseCoreKbd, XkbStateNotify, XkbPointerButtonMask, XkbPointerButtonMask);
    return first_event;
}

// Who comes back from another program counts as typing now: a manager refuses wishes that are older than what
// was typed there. Only events tell the server's time, so one is made.
void update_time(XConnection& x) {
    const Window window = XCreateSimpleWindow(x.display, x.root, 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(x.display, window, PropertyChangeMask);
    x.set_bytes(window, XA_WM_NAME, XA_STRING, "");
    XSync(x.display, False);
    if (XEvent event; XCheckWindowEvent(x.display, window, PropertyChangeMask, &event))
        x.input_time = event.xproperty.time;
    XDestroyWindow(x.display, window);
}

bool is_modifier(uint32_t key) {
    return key == VK_SHIFT || key == VK_CONTROL || key == VK_MENU;
}

WsModifiers modifiers_apart_from(uint32_t key, unsigned state) {
    const WsModifiers all = modifiers_of(state);
    return {all.shift && key != VK_SHIFT, all.control && key != VK_CONTROL, all.alt && key != VK_MENU};
}

} // namespace

XKeyboard::XKeyboard(XConnection& connection, WsDisplayEvents& events)
    : x(connection), layer(events), state_changed(watch_buttons(connection.display)), method(connection) {
    XkbSetDetectableAutoRepeat(x.display, True, nullptr);
}

// What no layout tells is told by the key's place.
uint32_t XKeyboard::key_of_event(const XKeyEvent& event) {
    const uint32_t key = key_of(event, x.has_keyboard_extension);
    if (key != NO_KEY || event.keycode >= XKeyPlaces().size())
        return key;
    if (!places)
        places = read_places(x.display);
    return (*places)[event.keycode];
}

bool XKeyboard::handle_event(XEvent& event) {
    if (event.type == state_changed) {
        const XkbStateNotifyEvent& state = reinterpret_cast<const XkbEvent&>(event).state;
        if (state.mods & Mod1Mask)
            report_withheld();
        if (!state.ptr_buttons)
            x.end_drag();
        return true;
    }
    if (event.type != KeyPress && event.type != KeyRelease)
        return method.filter(event);
    if (event.type == KeyRelease && !x.has_keyboard_extension && is_repetition(event.xkey))
        return true;
    if (event.xkey.time != CurrentTime)
        x.input_time = event.xkey.time;
    // With Alt a letter chooses from a menu, which ends what is being composed.
    const bool with_alt =
        event.type == KeyPress && event.xkey.state & Mod1Mask && !method.has_sent(event.xkey);
    const bool is_mnemonic = with_alt && g_unichar_isprint(XLookupKeysym(&event.xkey, 0));
    const bool ends_text = is_mnemonic && finish_composing(0);
    const uint32_t key = with_alt ? key_of_event(event.xkey) : NO_KEY;
    if (with_alt && !is_modifier(key) && !held[key])
        report_withheld(); // The method may use it, or the layer not know it.
    method.pass(event.xkey, !ends_text && !without_text.contains(event.xkey.window));
    report_typed();
    return true;
}

void XKeyboard::report_typed() {
    for (const XInputMethod::Typed& each : method.take_typed()) {
        const bool down = each.event.type == KeyPress;
        const bool is_shortcut = each.event.state & ControlMask;
        const std::u16string text = is_shortcut ? u"" : each.text;
        const uint32_t key = each.event.keycode ? key_of_event(each.event) : NO_KEY;
        if (down && is_shortcut && !is_modifier(key))
            enter_composed(0); // It's for the whole text, as when a document is saved.
        if (key == NO_KEY) {
            if (!text.empty())
                layer.text_entered(text, 0);
        } else if (down || held[key] || is_modifier(key)) {
            // The input method keeps the press of its keys, but not always their release. A modifier may have
            // been pressed in another program.
            held[key] = down;
            layer.key_changed(key, down, text, modifiers_apart_from(key, each.event.state));
        }
    }
}

// The keys before it may still be with the input method.
void XKeyboard::report_withheld() {
    method.catch_up();
    report_typed();
    layer.input_withheld();
}

bool XKeyboard::finish_composing(WsWindow place, XClock::time_point moment) {
    method.catch_up();
    report_typed();
    return method.composing_since() <= moment && enter_composed(place);
}

bool XKeyboard::enter_composed(WsWindow place) {
    if (method.composing_since() == X_NEVER)
        return false;
    const std::u16string text = method.finish();
    if (!text.empty())
        layer.text_entered(text, place);
    return true;
}

void XKeyboard::handle_focus(const XFocusChangeEvent& event, XTopWindow& window) {
    if (event.type == FocusOut && event.mode == NotifyGrab)
        report_withheld(); // The desktop goes on with the keys that the user holds.
    const bool only_a_grab = event.mode == NotifyGrab || event.mode == NotifyUngrab;
    if (only_a_grab || event.detail == NotifyPointer || event.detail == NotifyInferior)
        return;
    const bool was_asked_for = window.awaits_focus();
    window.note_focus();
    if (event.type == FocusIn) {
        // Where the layer itself moves the keys, it also says what becomes of the text.
        if (!was_asked_for && last_focused != window.handle)
            finish_composing(last_focused);
        focused = window.id();
        last_focused = window.handle;
        loss_deadline = X_NEVER;
        if (std::exchange(x.user_is_elsewhere, false))
            update_time(x);
        method.attend();
        // The server tells of an earlier wish when a later one is already on its way.
        const bool is_overtaken = event.serial < x.focus_request && window.id() != x.asked_focus;
        if (!is_overtaken)
            layer.focus_changed(window.handle);
    } else if (focused == window.id()) {
        lose_focus(true);
    }
}

void XKeyboard::lose_focus(bool to_other_program) {
    focused = None;
    lost_to_other_program = to_other_program;
    loss_deadline = XClock::now() + FOCUS_GRACE;
}

void XKeyboard::keep_deadlines() {
    if (XClock::now() >= loss_deadline)
        report_loss();
    if (XClock::now() >= method.deadline())
        method.tell_caret();
    report_typed();
}

void XKeyboard::report_loss() {
    loss_deadline = X_NEVER;
    finish_composing(last_focused);
    method.leave();
    held.reset();
    x.user_is_elsewhere = lost_to_other_program;
    layer.focus_changed(0);
}

void XKeyboard::set_typing(const XTopWindow& window, bool typing) {
    if (typing)
        without_text.erase(window.id());
    else
        without_text.insert(window.id());
}

void XKeyboard::forget(const XTopWindow& window) {
    without_text.erase(window.id());
    if (focused == window.id())
        lose_focus(false);
}
