#include "ws/display/x_connection.h"

#include "os/os_locale.h"

#include <X11/XKBlib.h>
#include <X11/Xresource.h>
#include <X11/extensions/Xrandr.h>
#include <algorithm>
#include <langinfo.h>
#include <optional>
#include <span>

namespace {

constexpr int TRUE_COLOR_DEPTH = 24;
constexpr int NO_EVENT = -1;
constexpr long MOST_PROPERTY_WORDS = 64 << 20;

struct Property {
    Atom type = None;
    int format = 0;
    unsigned long count = 0;
    Owned<unsigned char, XFree> data;
};

Property read_property(Display* display, Window window, Atom name, bool then_delete) {
    Property property;
    unsigned long left = 0;
    unsigned char* data = nullptr;
    if (XGetWindowProperty(display, window, name, 0, MOST_PROPERTY_WORDS, then_delete, AnyPropertyType,
                           &property.type, &property.format, &property.count, &left, &data) != Success)
        return {};
    property.data.reset(data);
    return property;
}

// Best with the engine's own pixels. Remote and old screens may have only other ones, and some no true
// colour.
std::optional<XVisualInfo> choose_visual(Display* display) {
    const int screen = DefaultScreen(display);
    XVisualInfo ours;
    if (XMatchVisualInfo(display, screen, TRUE_COLOR_DEPTH, TrueColor, &ours) && x_has_our_pixels(ours))
        return ours;
    XVisualInfo wanted = {};
    wanted.screen = screen;
    wanted.c_class = TrueColor;
    int count = 0;
    const Owned<XVisualInfo, XFree> found(
        XGetVisualInfo(display, VisualScreenMask | VisualClassMask, &wanted, &count));
    const auto rank = [display,
                       screen](const XVisualInfo& visual) { // Beyond the screen's depth lies opacity.
        return visual.depth <= DefaultDepth(display, screen) ? visual.depth : 0;
    };
    const std::span visuals(found.get(), static_cast<size_t>(count));
    const auto best = std::ranges::max_element(visuals, {}, rank);
    return best != visuals.end() ? std::optional(*best) : std::nullopt;
}

// The type of the event that tells of the monitors, which only newer servers know.
int watch_monitors(Display* display) {
    constexpr int MAJOR = 1, MINOR = 5;
    int first_event = 0, first_error = 0, major = 0, minor = 0;
    if (!XRRQueryExtension(display, &first_event, &first_error) ||
        !XRRQueryVersion(display, &major, &minor) || std::pair(major, minor) < std::pair(MAJOR, MINOR))
        return NO_EVENT;
    XRRSelectInput(display, DefaultRootWindow(display), RRScreenChangeNotifyMask);
    return first_event + RRScreenChangeNotify;
}

// An input method is only reached in a locale that it serves, and Xlib drops the characters that the locale
// lacks. The other categories stay, since the engine's numbers must not follow the user's language.
void choose_locale() {
    constexpr std::string_view ALL_CHARACTERS = "UTF-8";
    if (!os_take_users_letters() || nl_langinfo(CODESET) != ALL_CHARACTERS || !XSupportsLocale())
        setlocale(LC_CTYPE, OS_PLAIN_LOCALE);
}

} // namespace

bool x_has_our_pixels(const XVisualInfo& visual) {
    return visual.red_mask == 0xFF0000 && visual.green_mask == 0x00FF00 && visual.blue_mask == 0x0000FF;
}

std::unique_ptr<XConnection> XConnection::open() {
    Owned<Display, XCloseDisplay> display(XOpenDisplay(nullptr));
    const std::optional<XVisualInfo> visual = display ? choose_visual(display.get()) : std::nullopt;
    if (!visual)
        return nullptr;
    choose_locale();
    return std::unique_ptr<XConnection>(new XConnection(display.release(), *visual));
}

// Xlib's own handlers would end the process. A refused request is an everyday thing, since other programs'
// windows go when they like.
XConnection::XConnection(Display* opened, const XVisualInfo& true_color)
    : display(opened), root(DefaultRootWindow(opened)), visual(true_color),
      colors(XCreateColormap(opened, root, true_color.visual, AllocNone)),
      has_keyboard_extension(XkbQueryExtension(opened, nullptr, nullptr, nullptr, nullptr, nullptr)),
      monitors_changed(watch_monitors(opened)) {
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    XSetIOErrorHandler([](Display*) { return 0; });
    XSetIOErrorExitHandler(
        display, [](Display*, void* self) { static_cast<XConnection*>(self)->lose(); }, this);
    empty_answer = message(None, "_XIM_PROTOCOL", {});
    answers_at_loss = {empty_answer, message(None, "_XIM_XCONNECT", {})};
    XSelectInput(display, root, StructureNotifyMask);
    XEvent echo = message(root, "KX_ECHO", {});
    XSendEvent(display, root, False, StructureNotifyMask, &echo);
    XSync(display, False);
    reaches_desktop = XCheckTypedWindowEvent(display, root, ClientMessage, &echo);
}

// Xlib looks again for the answer that it awaits only when others have taken the events.
void XConnection::lose() {
    lost = true;
    for (XEvent event; XQLength(display) > 0;)
        XNextEvent(display, &event);
    for (XEvent& answer : answers_at_loss)
        XPutBackEvent(display, &answer);
}

XConnection::~XConnection() {
    XCloseDisplay(display);
}

Atom XConnection::atom(const char* name) {
    Atom& known = atoms[name];
    if (known == None)
        known = XInternAtom(display, name, False);
    return known;
}

std::vector<unsigned long> XConnection::numbers(Window window, Atom name) {
    const Property property = read_property(display, window, name, false);
    const auto* items = reinterpret_cast<const unsigned long*>(property.data.get());
    return {items, items + (property.format == 32 ? property.count : 0)};
}

XConnection::Bytes XConnection::take_bytes(Window window, Atom name) {
    const Property property = read_property(display, window, name, true);
    const unsigned char* bytes = property.data.get();
    return {property.type, std::string(bytes, bytes + (property.format == 8 ? property.count : 0))};
}

void XConnection::set_numbers(Window window, Atom property, Atom type, std::span<const unsigned long> items) {
    XChangeProperty(display, window, property, type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(items.data()), items.size());
}

void XConnection::set_numbers(Window window, const char* property, Atom type,
                              std::initializer_list<unsigned long> items) {
    set_numbers(window, atom(property), type, std::span(items));
}

void XConnection::set_bytes(Window window, Atom property, Atom type, std::string_view bytes) {
    XChangeProperty(display, window, property, type, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
}

// Xlib itself keeps those of the moment when the connection was opened.
std::string XConnection::resource(const char* name, const char* class_name) {
    const Property property = read_property(display, root, XA_RESOURCE_MANAGER, false);
    if (property.format != 8)
        return {};
    const Owned<_XrmHashBucketRec, XrmDestroyDatabase> all(
        XrmGetStringDatabase(reinterpret_cast<const char*>(property.data.get())));
    char* type = nullptr;
    XrmValue value = {};
    return XrmGetResource(all.get(), name, class_name, &type, &value) ? value.addr : "";
}

bool XConnection::has_manager() {
    XWindowAttributes attributes;
    return reaches_desktop && XGetWindowAttributes(display, root, &attributes) &&
           attributes.all_event_masks & SubstructureRedirectMask; // Nobody else asks for these.
}

// What a manager has said may outlast it.
bool XConnection::manager_offers(const char* request) {
    return has_manager() && std::ranges::count(numbers(root, "_NET_SUPPORTED"), atom(request)) > 0;
}

std::vector<WsRect> XConnection::monitors() {
    int count = 0;
    const Owned<XRRMonitorInfo, XRRFreeMonitors> found(
        monitors_changed == NO_EVENT ? nullptr : XRRGetMonitors(display, root, True, &count));
    std::vector<WsRect> rects;
    for (const XRRMonitorInfo& monitor : std::span(found.get(), found ? count : 0)) {
        if (monitor.width > 0 && monitor.height > 0)
            rects.push_back(WsRect::at({monitor.x, monitor.y}, {monitor.width, monitor.height}));
    }
    return rects;
}

XEvent XConnection::message(Window about, const char* type, std::initializer_list<unsigned long> items) {
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.display = display;
    event.xclient.window = about;
    event.xclient.message_type = atom(type);
    event.xclient.format = 32;
    std::ranges::copy(items, event.xclient.data.l);
    return event;
}

void XConnection::send_message(Window to, const char* type, std::initializer_list<unsigned long> items) {
    XEvent event = message(to, type, items);
    XSendEvent(display, to, False, NoEventMask, &event);
}

void XConnection::ask_manager(Window window, const char* request,
                              std::initializer_list<unsigned long> arguments) {
    XEvent event = message(window, request, arguments);
    XSendEvent(display, root, False, SubstructureRedirectMask | SubstructureNotifyMask, &event);
}

// A manager that only takes over now would miss the release, and drag on until the next click.
void XConnection::end_drag() {
    constexpr unsigned long CANCEL = 11, FROM_APPLICATION = 1;
    if (dragged != None)
        ask_manager(std::exchange(dragged, None), "_NET_WM_MOVERESIZE",
                    {0, 0, CANCEL, Button1, FROM_APPLICATION});
}

WsModifiers modifiers_of(unsigned state) {
    return {.shift = bool(state & ShiftMask),
            .control = bool(state & ControlMask),
            .alt = bool(state & Mod1Mask)};
}
