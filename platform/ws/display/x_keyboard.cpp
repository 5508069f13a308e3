#include "ws/display/x_keyboard.h"

#include "ws/graphics/graphics_unicode.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>

#include <charconv>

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

void XKeyboard::handle_key(XKeyEvent event) {
    const bool down = event.type == KeyPress;
    const bool from_method = event.keycode == 0;
    const uint32_t key = from_method ? NO_KEY : key_of_event(event);
    const bool types = down && (from_method || !(event.state & ControlMask));
    const std::u16string text = types ? typed_text(event) : u"";
    if (!from_method)
        x.input_time = event.time;
    if (key == NO_KEY) {
        if (!text.empty())
            layer.text_entered(text);
    } else if (down || held[key] || key == VK_SHIFT || key == VK_CONTROL || key == VK_MENU) {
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
        loss_deadline = X_NEVER;
        layer.focus_changed(window.handle);
    } else if (focused == window.id()) {
        lose_focus();
    }
}

void XKeyboard::lose_focus() {
    focused = None;
    loss_deadline = XClock::now() + FOCUS_GRACE;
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
    if (const auto found = contexts.find(window.id()); found != contexts.end())
        place_caret(found->second, spot);
}

void XKeyboard::forget(const XTopWindow& window) {
    if (focused == window.id())
        lose_focus();
    carets.erase(window.id());
    if (const auto context = contexts.extract(window.id()))
        XDestroyIC(context.mapped());
}
