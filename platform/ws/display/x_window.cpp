#include "ws/display/x_window.h"

#include "ws/display/x_drop.h"
#include "ws/graphics/graphics_unicode.h"

#include <bit>
#include <cerrno>
#include <unistd.h>

namespace {

constexpr unsigned long FROM_APPLICATION = 1; // It tells a window manager who asks.
constexpr size_t MOST_ECHOES = 256;

// The protocol has 16 bits for a coordinate, and no empty windows.
WsRect representable(const WsRect& rect) {
    const auto coordinate = [](int32_t value) {
        return std::clamp<int32_t>(value, INT16_MIN, INT16_MAX);
    };
    const auto length = [](int64_t from, int64_t to) {
        return static_cast<int32_t>(std::clamp<int64_t>(to - from, 1, INT16_MAX));
    };
    return WsRect::at({coordinate(rect.left), coordinate(rect.top)},
                      {length(rect.left, rect.right), length(rect.top, rect.bottom)});
}

void expect_echo(std::deque<WsRect>& expected, const WsRect& rect) {
    if (expected.size() == MOST_ECHOES)
        expected.pop_front();
    expected.push_back(rect);
}

// Echoes come in order, though some are left out. Anything else means that none will come any more.
bool is_echo(std::deque<WsRect>& expected, const WsRect& rect) {
    const auto found = std::ranges::find(expected, rect);
    const bool echo = found != expected.end();
    expected.erase(expected.begin(), echo ? found + 1 : found);
    return echo;
}

const char* type_of(WsDisplayRole role) {
    switch (role) {
    case WsDisplayRole::Owned: return "_NET_WM_WINDOW_TYPE_DIALOG";
    case WsDisplayRole::Passive: return "_NET_WM_WINDOW_TYPE_POPUP_MENU";
    case WsDisplayRole::Overlay: return "_NET_WM_WINDOW_TYPE_DND";
    default: return "_NET_WM_WINDOW_TYPE_NORMAL";
    }
}

// A manager knows the parts of a frame by their place in this list.
unsigned long drag_direction(WsHit part) {
    constexpr WsHit PARTS[] = {HTTOPLEFT, HTTOP,        HTTOPRIGHT, HTRIGHT,  HTBOTTOMRIGHT,
                               HTBOTTOM,  HTBOTTOMLEFT, HTLEFT,     HTCAPTION};
    return std::ranges::find(PARTS, part) - std::begin(PARTS);
}

// Icons are passed with their colours not multiplied by their alpha.
unsigned long unmultiplied(WsPixel pixel) {
    const uint32_t alpha = ws_alpha(pixel);
    const auto part = [&](int shift) {
        return std::min((pixel >> shift & 0xFF) * WS_OPAQUE / std::max(alpha, 1u), 0xFFu) << shift;
    };
    return alpha << 24 | part(16) | part(8) | part(0);
}

// The same colours, or the nearest ones, in the visual's own bits.
void translate(WsSurface& pixels, const XVisualInfo& visual) {
    const auto part = [](WsPixel value, unsigned long mask) {
        const int shift = std::countr_zero(mask);
        return ((value & 0xFF) * (mask >> shift) + 0x7F) / 0xFF << shift;
    };
    for (WsPixel& pixel : pixels.pixels()) {
        pixel = static_cast<WsPixel>(part(pixel >> 16, visual.red_mask) |
                                     part(pixel >> 8, visual.green_mask) | part(pixel, visual.blue_mask));
    }
}

} // namespace

XTopWindow::XTopWindow(XConnection& connection, WsWindow layer_handle, const WsDisplayWindow& state,
                       Window owner)
    : handle(layer_handle), x(connection), shown(state), actual(representable(state.rect)) {
    // Without a background, and with its pixels kept on resizing, the window never flashes.
    XSetWindowAttributes attributes = {};
    attributes.bit_gravity = NorthWestGravity;
    attributes.colormap = x.colors;
    attributes.override_redirect = !is_managed();
    attributes.event_mask = ExposureMask | StructureNotifyMask;
    if (state.role != WsDisplayRole::Overlay)
        attributes.event_mask |= X_POINTER_EVENTS | KeyPressMask | KeyReleaseMask;
    if (is_managed())
        attributes.event_mask |= FocusChangeMask | PropertyChangeMask;
    window = XCreateWindow(x.display, x.root, actual.left, actual.top, actual.width(), actual.height(), 0,
                           x.visual.depth, InputOutput, x.visual.visual,
                           CWBitGravity | CWColormap | CWBorderPixel | CWOverrideRedirect | CWEventMask,
                           &attributes);
    context = XCreateGC(x.display, window, 0, nullptr);
    if (owner != None)
        XSetTransientForHint(x.display, window, owner);
    x.set_numbers(window, "_NET_WM_WINDOW_TYPE", XA_ATOM, {x.atom(type_of(state.role))});
    if (is_managed())
        introduce();
    set_opacity();
    XMapRaised(x.display, window);
}

XTopWindow::~XTopWindow() {
    XFreeGC(x.display, context);
    XDestroyWindow(x.display, window);
}

// Tells the window manager all that it wants to know before the window comes.
void XTopWindow::introduce() {
    constexpr unsigned long ABOUT_DECORATIONS = 2;
    x.set_numbers(window, "_MOTIF_WM_HINTS", x.atom("_MOTIF_WM_HINTS"), {ABOUT_DECORATIONS, 0, 0, 0, 0});
    x.set_numbers(window, "XdndAware", XA_ATOM, {XDrop::VERSION});
    x.set_numbers(window, "WM_PROTOCOLS", XA_ATOM, {x.atom("WM_DELETE_WINDOW")});
    x.set_numbers(window, "_NET_WM_PID", XA_CARDINAL, {static_cast<unsigned long>(getpid())});
    // The layer says which window gets the keys. A manager gives them to each new one by itself, even when
    // the layer has long passed them back to who is typing.
    if (x.input_time != CurrentTime)
        x.set_numbers(window, "_NET_WM_USER_TIME", XA_CARDINAL, {0});
    if (shown.topmost)
        x.set_numbers(window, "_NET_WM_STATE", XA_ATOM, {x.atom("_NET_WM_STATE_ABOVE")});

    XClassHint program = {program_invocation_short_name, program_invocation_short_name};
    XSetClassHint(x.display, window, &program);
    XWMHints hints = {};
    hints.flags = InputHint | StateHint;
    hints.input = True;
    hints.initial_state = shown.minimized ? IconicState : NormalState;
    XSetWMHints(x.display, window, &hints);
    set_title();
    set_limits();
}

void XTopWindow::set_title() {
    for (const Atom property : {x.atom("_NET_WM_NAME"), Atom{XA_WM_NAME}})
        x.set_bytes(window, property, x.atom("UTF8_STRING"), to_utf8(shown.title));
}

void XTopWindow::set_limits() {
    XSizeHints hints = {};
    hints.flags = USPosition | USSize | PWinGravity | PMinSize | (shown.max_size.empty() ? 0 : PMaxSize);
    hints.win_gravity = StaticGravity;
    hints.min_width = shown.min_size.width;
    hints.min_height = shown.min_size.height;
    hints.max_width = shown.max_size.width;
    hints.max_height = shown.max_size.height;
    XSetWMNormalHints(x.display, window, &hints);
}

void XTopWindow::set_opacity() {
    constexpr unsigned long TO_32_BITS = 0x01010101;
    if (shown.opacity == WS_OPAQUE)
        XDeleteProperty(x.display, window, x.atom("_NET_WM_WINDOW_OPACITY"));
    else
        x.set_numbers(window, "_NET_WM_WINDOW_OPACITY", XA_CARDINAL, {shown.opacity * TO_32_BITS});
}

void XTopWindow::move() {
    const WsRect rect = representable(shown.rect);
    if (is_echo(told_to_layer, rect))
        return;
    expect_echo(asked_of_desktop, rect);
    XMoveResizeWindow(x.display, window, rect.left, rect.top, rect.width(), rect.height());
}

void XTopWindow::update(const WsDisplayWindow& state, Window owner) {
    const WsDisplayWindow before = std::exchange(shown, state);
    if (state.min_size != before.min_size || state.max_size != before.max_size)
        set_limits();
    if (state.rect != before.rect)
        move();
    if (state.opacity != before.opacity)
        set_opacity();
    if (!is_managed())
        return;
    if (state.title != before.title)
        set_title();
    if (state.owner != before.owner)
        XSetTransientForHint(x.display, window, owner);
    if (state.topmost != before.topmost)
        x.ask_manager(window, "_NET_WM_STATE",
                      {state.topmost, x.atom("_NET_WM_STATE_ABOVE"), None, FROM_APPLICATION});
    if (state.minimized && !before.minimized)
        XIconifyWindow(x.display, window, x.visual.screen);
    if (!state.minimized && before.minimized)
        XMapRaised(x.display, window);
}

// A window can't take the focus before it is on the screen.
void XTopWindow::activate() {
    if (!is_managed())
        return;
    x.asked_focus = window;
    x.next_focus = viewable ? None : window;
    if (!viewable)
        return;
    asked_for_focus = true;
    if (x.manager_offers("_NET_ACTIVE_WINDOW"))
        x.ask_manager(window, "_NET_ACTIVE_WINDOW", {FROM_APPLICATION, x.input_time});
    else {
        x.focus_request = NextRequest(x.display);
        XSetInputFocus(x.display, window, RevertToPointerRoot, CurrentTime);
    }
}

void XTopWindow::set_icon(const WsSurface& icon) {
    std::vector<unsigned long> items;
    items.push_back(icon.size().width);
    items.push_back(icon.size().height);
    std::ranges::transform(icon.pixels(), std::back_inserter(items), unmultiplied);
    x.set_numbers(window, x.atom("_NET_WM_ICON"), XA_CARDINAL, items);
}

void XTopWindow::put(WsPoint at, WsSurface pixels) {
    if (!x_has_our_pixels(x.visual))
        translate(pixels, x.visual);
    XImage image = {};
    image.width = pixels.size().width;
    image.height = pixels.size().height;
    image.format = ZPixmap;
    image.data = reinterpret_cast<char*>(pixels.pixels().data());
    image.byte_order = image.bitmap_bit_order =
        std::endian::native == std::endian::little ? LSBFirst : MSBFirst;
    image.bits_per_pixel = image.bitmap_unit = image.bitmap_pad = 8 * sizeof(WsPixel);
    image.depth = x.visual.depth;
    if (XInitImage(&image))
        XPutImage(x.display, window, context, &image, 0, 0, at.x, at.y, image.width, image.height);
}

void XTopWindow::begin_drag(WsHit part, WsPoint pointer) {
    x.ask_manager(window, "_NET_WM_MOVERESIZE",
                  {static_cast<unsigned long>(pointer.x), static_cast<unsigned long>(pointer.y),
                   drag_direction(part), Button1, FROM_APPLICATION});
}

void XTopWindow::handle_event(const XEvent& event, WsDisplayEvents& layer) {
    switch (event.type) {
    case MapNotify:
        viewable = true;
        note_place(layer);
        if (x.next_focus == window)
            activate();
        break;
    case UnmapNotify: viewable = false; break;
    case ConfigureNotify:
        if (viewable) // Until then a manager may still be placing its frame, and tells nothing of the end.
            note_place(layer);
        break;
    case PropertyNotify:
        if (event.xproperty.atom == x.atom("_NET_WM_STATE"))
            note_state(layer);
        break;
    case ClientMessage:
        if (event.xclient.message_type == x.atom("WM_PROTOCOLS") &&
            static_cast<Atom>(event.xclient.data.l[0]) == x.atom("WM_DELETE_WINDOW"))
            layer.close_requested(handle);
        break;
    }
}

// The event's own numbers may count from a manager's frame, so the server is asked.
void XTopWindow::note_place(WsDisplayEvents& layer) {
    XWindowAttributes attributes;
    WsPoint corner;
    Window child;
    if (!XGetWindowAttributes(x.display, window, &attributes) ||
        !XTranslateCoordinates(x.display, window, x.root, 0, 0, &corner.x, &corner.y, &child))
        return;
    const WsRect rect = WsRect::at(corner, {attributes.width, attributes.height});
    if (std::exchange(actual, rect) == rect || is_echo(asked_of_desktop, rect) || !is_managed())
        return;
    expect_echo(told_to_layer, rect);
    layer.window_moved(handle, rect);
}

void XTopWindow::note_state(WsDisplayEvents& layer) {
    const bool now =
        std::ranges::count(x.numbers(window, "_NET_WM_STATE"), x.atom("_NET_WM_STATE_HIDDEN")) > 0;
    if (std::exchange(iconic, now) != now && now != shown.minimized)
        layer.window_minimized(handle, now);
}
