#include "ws/display/x_window.h"

#include "ws/display/x_drop.h"
#include "ws/graphics/graphics_unicode.h"

#include <bit>
#include <cerrno>
#include <unistd.h>

namespace {

constexpr unsigned long FROM_APPLICATION = 1; // It tells a window manager who asks.
constexpr size_t MOST_ECHOES = 256;
constexpr std::chrono::milliseconds TIME_TO_SETTLE(200);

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

// Some managers don't minimise a dialog, and others leave it out of the task bar then.
const char* type_of(const WsDisplayWindow& state) {
    const bool can_be_minimized = state.has_minimize_button || state.state == WsDisplayState::Minimized;
    switch (state.role) {
    case WsDisplayRole::Owned:
        return can_be_minimized ? "_NET_WM_WINDOW_TYPE_NORMAL" : "_NET_WM_WINDOW_TYPE_DIALOG";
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
    : handle(layer_handle), x(connection), minimized_by_itself(state.state == WsDisplayState::Minimized),
      shown(state), known{state.state, state.rect}, last_report(state.heard),
      state_then(is_arranged(state.state) ? state.state : WsDisplayState::Normal),
      place_then(representable(is_arranged(state.state) ? state.normal_rect : state.rect)) {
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
    window = XCreateWindow(x.display, x.root, place_then.left, place_then.top, place_then.width(),
                           place_then.height(), 0, x.visual.depth, InputOutput, x.visual.visual,
                           CWBitGravity | CWColormap | CWBorderPixel | CWOverrideRedirect | CWEventMask,
                           &attributes);
    context = XCreateGC(x.display, window, 0, nullptr);
    if (owner != None)
        XSetTransientForHint(x.display, window, owner);
    set_type();
    if (is_managed())
        introduce();
    set_opacity();
    XMapRaised(x.display, window);
    if (shown.state == WsDisplayState::Minimized)
        minimize(); // Some managers don't heed the wish in the window's hints.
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
    // the layer has long passed them back to who is typing. One that doesn't hear us has to, since the server
    // then refuses the layer's own wish.
    if (x.user_is_elsewhere || (x.input_time != CurrentTime && x.has_manager()))
        x.set_numbers(window, "_NET_WM_USER_TIME", XA_CARDINAL, {0});
    std::vector<unsigned long> states;
    if (shown.topmost)
        states.push_back(x.atom("_NET_WM_STATE_ABOVE"));
    if (is_arranged(shown.state)) {
        if (shown.state == WsDisplayState::FullScreen)
            states.push_back(x.atom("_NET_WM_STATE_FULLSCREEN"));
        else
            states.insert(states.end(),
                          {x.atom("_NET_WM_STATE_MAXIMIZED_VERT"), x.atom("_NET_WM_STATE_MAXIMIZED_HORZ")});
        expect_echo(asked_of_desktop, representable(shown.rect));
    }
    x.set_numbers(window, x.atom("_NET_WM_STATE"), XA_ATOM, states);

    XClassHint program = {program_invocation_short_name, program_invocation_short_name};
    XSetClassHint(x.display, window, &program);
    XWMHints hints = {};
    hints.flags = InputHint | StateHint;
    hints.input = True;
    hints.initial_state = shown.state == WsDisplayState::Minimized ? IconicState : NormalState;
    XSetWMHints(x.display, window, &hints);
    set_title();
    set_limits();
}

void XTopWindow::set_type() {
    x.set_numbers(window, "_NET_WM_WINDOW_TYPE", XA_ATOM, {x.atom(type_of(shown))});
}

void XTopWindow::set_title() {
    for (const Atom property : {x.atom("_NET_WM_NAME"), Atom{XA_WM_NAME}})
        x.set_bytes(window, property, x.atom("UTF8_STRING"), to_utf8(shown.title));
}

// A manager maximises nothing that can't be sized, so the limits are those of a normal window only.
void XTopWindow::set_limits() {
    XSizeHints hints = {};
    hints.flags = USPosition | USSize | PWinGravity;
    if (shown.state == WsDisplayState::Normal)
        hints.flags |= PMinSize | (shown.max_size.empty() ? 0 : PMaxSize);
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

bool XTopWindow::is_arranged(WsDisplayState state) {
    return is_managed() &&
           ((state == WsDisplayState::Maximized && x.manager_offers("_NET_WM_STATE_MAXIMIZED_VERT")) ||
            (state == WsDisplayState::FullScreen && x.manager_offers("_NET_WM_STATE_FULLSCREEN")));
}

void XTopWindow::ask_for_state(WsDisplayState before) {
    if (shown.heard == last_report)
        known.state = shown.state;
    settles_at = X_NEVER;
    await_answer();
    if (shown.state != WsDisplayState::Normal)
        set_limits(); // There are none any more.
    const auto ask = [&](bool wanted, Atom state, Atom other) {
        x.ask_manager(window, "_NET_WM_STATE", {wanted, state, other, FROM_APPLICATION});
    };
    if (shown.state == WsDisplayState::Minimized)
        return minimize();
    if (before == WsDisplayState::Minimized) {
        XMapRaised(x.display, window);
        if (viewable) // Some managers keep a minimised window mapped, and bring it back only with the keys.
            x.ask_manager(window, "_NET_ACTIVE_WINDOW", {FROM_APPLICATION, CurrentTime});
    }
    ask(shown.state == WsDisplayState::FullScreen, x.atom("_NET_WM_STATE_FULLSCREEN"), None);
    ask(shown.state == WsDisplayState::Maximized, x.atom("_NET_WM_STATE_MAXIMIZED_VERT"),
        x.atom("_NET_WM_STATE_MAXIMIZED_HORZ"));
}

// The user may be dragging the window, so only what differs is asked for. After a change of state that is
// all: the manager has a place of its own for each.
void XTopWindow::ask_for_place(const WsDisplayWindow& before) {
    const WsRect rect = representable(shown.rect);
    const WsRect old = representable(before.rect);
    const bool is_anew = shown.state != before.state;
    const unsigned corner = is_anew || rect.origin() != old.origin() ? CWX | CWY : 0;
    const unsigned size = is_anew || rect.size() != old.size() ? CWWidth | CWHeight : 0;
    XWindowChanges place = {rect.left, rect.top, rect.width(), rect.height(), 0, None, None};
    if (asked_of_desktop.empty())
        settles_at = X_NEVER; // The time counts from the first wish without an answer.
    if (shown.heard == last_report) {
        known.rect = shown.rect;
        expect_echo(asked_of_desktop, rect);
    }
    if (!is_arranged(shown.state))
        XConfigureWindow(x.display, window, corner | size, &place);
    await_answer();
}

// While a report is on its way to the layer, that will follow it and forget this wish. So what is known
// stays as reported, and the layer hears of the outcome, too.
void XTopWindow::change(const WsDisplayWindow& before, const WsDisplayWindow& state, Window owner) {
    shown = state;
    minimized_by_itself = state.state == WsDisplayState::Minimized &&
                          (minimized_by_itself || before.state != WsDisplayState::Minimized);
    if (type_of(state) != type_of(before))
        set_type();
    if (state.state != before.state)
        ask_for_state(before.state);
    if (state.min_size != before.min_size || state.max_size != before.max_size || state.state != before.state)
        set_limits();
    if (state.rect != before.rect)
        ask_for_place(before);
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
}

// A window can't take the focus before it is on the screen. Who types in another program isn't interrupted:
// the task bar shows that the window waits.
void XTopWindow::activate() {
    if (!is_managed())
        return;
    x.asked_focus = window;
    x.next_focus = viewable ? None : window;
    if (!viewable)
        return;
    if (x.user_is_elsewhere && x.manager_offers("_NET_WM_STATE_DEMANDS_ATTENTION"))
        return mark_as_waiting(true);
    asked_for_focus = true;
    if (x.manager_offers("_NET_ACTIVE_WINDOW"))
        x.ask_manager(window, "_NET_ACTIVE_WINDOW", {FROM_APPLICATION, x.input_time});
    else {
        x.focus_request = NextRequest(x.display);
        XSetInputFocus(x.display, window, RevertToPointerRoot, CurrentTime);
    }
}

void XTopWindow::mark_as_waiting(bool waits) {
    x.ask_manager(window, "_NET_WM_STATE",
                  {waits, x.atom("_NET_WM_STATE_DEMANDS_ATTENTION"), None, FROM_APPLICATION});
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
    x.dragged = window;
}

void XTopWindow::handle_event(const XEvent& event, WsDisplayEvents& layer) {
    switch (event.type) {
    case MapNotify:
        viewable = true;
        if (known.state == WsDisplayState::Minimized)
            state_then = known.state; // The manager may have brought it back at once.
        note_change(layer);
        await_answer();
        if (x.next_focus == window)
            activate();
        else if (is_managed() && !x.user_is_elsewhere)
            mark_as_waiting(false); // Some managers mark each new window that doesn't get the keys.
        break;
    case UnmapNotify: viewable = false; break;
    case ConfigureNotify: {
        XEvent later; // One look serves all that have come. On a slow connection each takes its time.
        while (XCheckTypedWindowEvent(x.display, window, ConfigureNotify, &later)) {
        }
        note_change(layer);
        break;
    }
    case PropertyNotify:
        if (event.xproperty.atom == x.atom("_NET_WM_STATE"))
            note_change(layer);
        break;
    case ClientMessage:
        if (event.xclient.message_type == x.atom("WM_PROTOCOLS") &&
            static_cast<Atom>(event.xclient.data.l[0]) == x.atom("WM_DELETE_WINDOW"))
            layer.close_requested(handle);
        break;
    }
}

// Windows that the layer itself arranges are normal ones to the manager.
WsDisplayState XTopWindow::state_to_desktop() {
    return known.state == WsDisplayState::Minimized || is_arranged(known.state) ? known.state
                                                                                : WsDisplayState::Normal;
}

WsDisplayState XTopWindow::state_on_desktop() {
    const std::vector<unsigned long> states = x.numbers(window, "_NET_WM_STATE");
    const auto has = [&](const char* state) {
        return std::ranges::count(states, x.atom(state)) > 0;
    };
    if (has("_NET_WM_STATE_HIDDEN"))
        return WsDisplayState::Minimized;
    if (has("_NET_WM_STATE_FULLSCREEN"))
        return WsDisplayState::FullScreen;
    return has("_NET_WM_STATE_MAXIMIZED_VERT") && has("_NET_WM_STATE_MAXIMIZED_HORZ")
               ? WsDisplayState::Maximized
               : WsDisplayState::Normal;
}

// An event's own numbers may count from a manager's frame, so the server is asked. The corner belongs to the
// size that the window had before and after. Over a slow connection that may never be one while the user
// sizes the window, and the next event tells the rest.
std::optional<WsRect> XTopWindow::place_on_desktop() {
    constexpr int MOST_LOOKS = 3;
    XWindowAttributes before, after;
    WsPoint corner;
    Window child;
    if (!XGetWindowAttributes(x.display, window, &after))
        return std::nullopt;
    int looks = 0;
    do {
        before = after;
        if (!XTranslateCoordinates(x.display, window, x.root, 0, 0, &corner.x, &corner.y, &child) ||
            !XGetWindowAttributes(x.display, window, &after))
            return std::nullopt;
    } while ((before.width != after.width || before.height != after.height) && ++looks < MOST_LOOKS);
    return WsRect::at(corner, {after.width, after.height});
}

// Some managers size the window before they tell its new state, and some afterwards, so both are looked at
// each time.
void XTopWindow::note_change(WsDisplayEvents& layer, bool must_settle) {
    const std::optional<WsRect> place = is_managed() ? place_on_desktop() : std::nullopt;
    if (!place)
        return;
    // On its way to the screen a manager may still be placing it, and tells nothing of the end.
    const WsDisplayState state = state_on_desktop();
    if (!viewable && state != WsDisplayState::Minimized)
        return;
    const WsRect rect = state != WsDisplayState::Minimized ? *place : place_then;
    const bool is_elsewhere = rect != representable(known.rect) && state != WsDisplayState::Minimized &&
                              state == state_to_desktop();
    const bool is_news = std::exchange(place_then, rect) != rect;
    if (is_news) { // The manager is at work, and may be about to do the rest.
        moved_at = XClock::now();
        settles_at = X_NEVER;
        await_answer();
    }
    const bool is_refused = must_settle && is_elsewhere;
    const bool has_moved = is_refused || (is_news && !is_echo(asked_of_desktop, rect));
    const bool has_changed = std::exchange(state_then, state) != state && state != known.state;
    if (!has_moved && !has_changed) {
        if (is_elsewhere)
            doubt_place();
        return;
    }
    if (must_settle)
        refusal = {representable(known.rect), x.input_time, time_to_settle()};
    asked_of_desktop.clear(); // The layer will follow this report, and so must hear of the rest too.
    known.rect = shown.rect = rect;
    if (has_changed)
        known.state = shown.state = state;
    // Without a wish of the layer's nobody else brings the limits back. Those of a window that the user can't
    // size follow with its new size.
    if (has_changed && (shown.min_size != shown.max_size || shown.max_size == rect.size()))
        set_limits();
    last_report = ++x.reports;
    layer.window_changed(handle, known.state, rect, last_report);
}

// A program that hears of a refusal may ask for the same at once, and so on for ever. So it hears later each
// time, until the user does something.
std::chrono::milliseconds XTopWindow::time_to_settle() const {
    const bool again = refusal.wish == representable(known.rect) && refusal.input_time == x.input_time;
    return again ? 2 * refusal.took : TIME_TO_SETTLE;
}

// An earlier place may still be told while the next wish is on its way, so only one that stays is believed.
void XTopWindow::doubt_place() {
    settles_at = std::min(settles_at, XClock::now() + time_to_settle());
}

// Some managers never say that they refuse, nor where they have put a new window.
void XTopWindow::await_answer() {
    constexpr int PATIENCE = 5;
    settles_at = std::min(settles_at, XClock::now() + PATIENCE * time_to_settle());
}

void XTopWindow::note_corner(WsPoint corner) {
    if (corner != representable(known.rect).origin() && state_then == state_to_desktop())
        doubt_place();
}

void XTopWindow::settle(WsDisplayEvents& layer) {
    settles_at = X_NEVER;
    state_then = state_to_desktop(); // If the manager has left the window in another state, that is news.
    note_change(layer, true);
}

void XTopWindow::settle_for_click(WsDisplayEvents& layer) {
    const bool is_at_rest = XClock::now() > moved_at + TIME_TO_SETTLE;
    if (settles_at != X_NEVER && is_at_rest && state_then == state_to_desktop())
        settle(layer);
}
