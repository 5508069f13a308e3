/*
 * Runs the windows of one connection: it gives them their state, hands out the server's events and
 * sends their pictures. The caller alternates between wait, which sleeps until an event or the
 * nearest deadline, and work, which empties the queue and then does what is due. An event is
 * offered to the keyboard and the clipboard first, then goes by its window to the root's handler,
 * a shown window or one that is leaving. A hidden window may stay among the leaving ones until the
 * focus has moved on.
 */
#include "ws/display/x_session.h"

#include <cstdlib>
#include <poll.h>

// Desktops tell in this resource how large the user wants his letters.
static WsScale scale_of(const std::string& dots_per_inch) {
    return WsScale::of_density(std::strtod(dots_per_inch.c_str(), nullptr));
}

XSession::XSession(std::unique_ptr<XConnection> opened, WsDisplayEvents& events, XPictures& shared_pictures)
    : connection(std::move(opened)), keyboard(x, events), mouse(x, events), clipboard(x),
      drop(x, clipboard, events), layer(events), pictures(shared_pictures) {
    // The events are asked for before the facts are read, so that a change in between isn't
    // missed.
    XSelectInput(x.display, x.root, StructureNotifyMask | PropertyChangeMask);
    learn_facts();
}

XSession::~XSession() {
    // Each call takes one window out of the map, so this ends. Some may move to the leaving ones,
    // which the keyboard must forget as well.
    while (!windows.empty())
        hide(windows.begin()->first);
    for (const Leaving& each : leaving)
        keyboard.forget(each.window.mapped());
}

// --- Windows -----------------------------------------------------------------------------------------------

XTopWindow* XSession::find(WsWindow window) {
    const auto found = windows.find(window);
    return found != windows.end() ? &found->second : nullptr;
}

Window XSession::id_of(WsWindow window) {
    const XTopWindow* top = find(window);
    return top ? top->id() : None;
}

void XSession::show(WsWindow window, const WsDisplayWindow& state) {
    const XTopWindow& top = windows.try_emplace(window, x, window, state, id_of(state.owner)).first->second;
    XDefineCursor(x.display, top.id(), mouse.cursor());
    for (const auto& [handle, other] : windows) // What it owns may have been shown before it.
        other.follow_owner(window, top.id());
}

void XSession::change(WsWindow window, const WsDisplayWindow& before, const WsDisplayWindow& state) {
    // A window that can't take the new state, or isn't there yet, is made anew under the same
    // handle.
    if (XTopWindow* top = find(window); top && top->can_become(state))
        return top->change(before, state, id_of(state.owner));
    hide(window);
    show(window, state);
}

// Some managers bring back with a window all that it owns.
void XSession::activate(WsWindow window) {
    XTopWindow* top = find(window);
    if (!top)
        return;
    top->activate();
    for (auto& [handle, other] : windows) {
        if (other.is_minimized_from(window))
            other.minimize();
    }
}

void XSession::hide(WsWindow window) {
    constexpr std::chrono::milliseconds LONGEST_STAY(500); // The desktop may refuse to pass the focus on.
    // The extracted node still owns the window, so it can move on to the leaving ones without
    // being copied, and references to it stay valid.
    auto gone = windows.extract(window);
    if (!gone)
        return;
    const XTopWindow& top = gone.mapped();
    // The window stays only if it has or awaits the focus and another window has been asked to
    // take it. Without such a request there's nothing to wait for.
    if (gets_keys(top) && x.asked_focus != None && x.asked_focus != top.id())
        leaving.push_back({std::move(gone), XClock::now() + LONGEST_STAY});
    else
        keyboard.forget(gone.mapped());
}

bool XSession::gets_keys(const XTopWindow& window) const {
    return keyboard.has_focus(window.id()) || window.awaits_focus();
}

void XSession::let_go_of_left() {
    std::erase_if(leaving, [&](const Leaving& each) {
        const XTopWindow& window = each.window.mapped();
        const bool stays = gets_keys(window) && XClock::now() < each.deadline && !x.lost;
        // The keyboard is told while the window still exists; it is erased after this.
        if (!stays)
            keyboard.forget(window);
        return !stays;
    });
}

void XSession::set_cursor(const WsCursorShape& shape) {
    if (!mouse.change_cursor(shape))
        return;
    for (const auto& [handle, top] : windows)
        XDefineCursor(x.display, top.id(), mouse.cursor());
}

// --- Events ------------------------------------------------------------------------------------------------

void XSession::work() {
    while (!x.lost && XPending(x.display) > 0) {
        XEvent event;
        XNextEvent(x.display, &event);
        // What the keyboard claims doesn't reach the clipboard, and what either claims doesn't
        // reach the windows.
        if (!keyboard.handle_event(event) && !clipboard.handle_event(event))
            handle_event(event);
    }
    // The events come first, since a change of focus among them may free a window before its
    // deadline.
    let_go_of_left();
    mouse.report_leaving();
    keyboard.keep_deadlines();
    if (XClock::now() >= clipboard.deadline())
        clipboard.give_up();
    for (auto& [handle, top] : windows) {
        if (XClock::now() >= top.deadline())
            top.settle(layer);
        // The queue has been emptied by now, so all exposures in it are repainted together with
        // what was stored.
        for (XPictures::Patch& patch : pictures.take_patches(handle)) {
            if (!x.lost)
                top.put(patch.at, std::move(patch.pixels));
        }
    }
}

// Sending the requests may bring events into Xlib's own queue, where the descriptor doesn't show them.
void XSession::wait(int descriptor) {
    if (XPending(x.display) > 0 || x.lost)
        return;
    XClock::time_point deadline = std::min(keyboard.deadline(), clipboard.deadline());
    for (const Leaving& each : leaving)
        deadline = std::min(deadline, each.deadline);
    for (const auto& [handle, top] : windows)
        deadline = std::min(deadline, top.deadline());
    // Rounded up, since 0.4 ms cut to 0 would make poll return early, again and again until the
    // deadline. One that has passed gives a negative number, which poll would take for no limit,
    // hence the 0 below.
    const int64_t ms = std::chrono::ceil<std::chrono::milliseconds>(deadline - XClock::now()).count();
    // Poll skips a negative descriptor, so a caller without one of its own passes -1.
    pollfd sources[] = {{descriptor, POLLIN, 0}, {ConnectionNumber(x.display), POLLIN, 0}};
    poll(sources, std::size(sources), deadline == X_NEVER ? -1 : std::max<int64_t>(ms, 0));
}

void XSession::leave_clipboard_behind() {
    constexpr int NO_DESCRIPTOR = -1;
    clipboard.begin_handing_over();
    // Here wait and work take turns without the caller. The clipboard's deadline is among those
    // that wake them, so a receiver that doesn't answer can't make one wait endless.
    while (clipboard.is_handing_over() && !x.lost) {
        wait(NO_DESCRIPTOR);
        work();
    }
}

void XSession::handle_event(XEvent& event) {
    // This event belongs to no window, so it is dealt with before the search for one.
    if (event.type == MappingNotify) {
        XRefreshKeyboardMapping(&event.xmapping);
        return;
    }
    if (event.xany.window == x.root)
        return handle_root_event(event);
    const auto found =
        std::ranges::find(windows, event.xany.window, [](auto& entry) { return entry.second.id(); });
    if (found == windows.end())
        return handle_left_event(event);
    XTopWindow& top = found->second;
    switch (event.type) {
    case FocusIn:
    case FocusOut: return keyboard.handle_focus(event.xfocus, top);
    case ButtonPress:
        if (event.xbutton.button <= Button3) // The wheel has the others.
            keyboard.finish_composing(0);
        [[fallthrough]];
    case ButtonRelease:
    case MotionNotify:
    case EnterNotify:
    case LeaveNotify:
        // Button, motion and crossing events have these fields in the same places, so one name
        // reads them all. A pointer at 500, 300 on the screen and 20, 10 in the window puts the
        // window's corner at 480, 290.
        top.note_corner({event.xbutton.x_root - event.xbutton.x, event.xbutton.y_root - event.xbutton.y});
        // All places must be settled before the layer gets the click.
        if (event.type == ButtonPress || event.type == ButtonRelease)
            settle_places();
        return mouse.handle_event(event, top.handle);
    case Expose:
        return pictures.expose(top.handle, WsRect::at({event.xexpose.x, event.xexpose.y},
                                                      {event.xexpose.width, event.xexpose.height}));
    case ReparentNotify: return learn_facts(); // A manager has come or gone.
    case ClientMessage:
        if (drop.handle_message(event.xclient, top.handle))
            return;
        [[fallthrough]];
    default: return top.handle_event(event, layer);
    }
}

// The layer looks for a click's window among all of them.
void XSession::settle_places() {
    for (auto& [handle, top] : windows)
        top.settle_for_click(layer);
}

void XSession::handle_left_event(const XEvent& event) {
    const auto found = std::ranges::find(leaving, event.xany.window,
                                         [](const Leaving& each) { return each.window.mapped().id(); });
    // Of a hidden window only the focus still matters; its other events are dropped.
    if (found != leaving.end() && (event.type == FocusIn || event.type == FocusOut))
        keyboard.handle_focus(event.xfocus, found->window.mapped());
}

void XSession::handle_root_event(const XEvent& event) {
    switch (event.type) {
    // During a grab the root window gets what happens outside our windows, so the layer is told of
    // window 0.
    case ButtonPress:
    case ButtonRelease: settle_places(); [[fallthrough]];
    case MotionNotify: return mouse.handle_event(event, 0);
    case ConfigureNotify: return learn_facts();
    case PropertyNotify:
        if (event.xproperty.atom == XA_RESOURCE_MANAGER || event.xproperty.atom == x.atom("_NET_WORKAREA") ||
            event.xproperty.atom == x.atom("_NET_SUPPORTED"))
            learn_facts();
        break;
    default:
        if (event.type == x.monitors_changed)
            learn_facts();
    }
}

void XSession::learn_facts() {
    XWindowAttributes root;
    if (!XGetWindowAttributes(x.display, x.root, &root))
        return;
    const WsRect screen = WsRect::of({root.width, root.height});
    const std::vector<unsigned long> area = x.numbers(x.root, "_NET_WORKAREA");
    const auto number = [&](size_t index) {
        // Where the desktop doesn't tell its work area, all four numbers are 0. The free part is
        // then empty, and the monitors keep their full size.
        return index < area.size() ? static_cast<int16_t>(area[index]) : 0;
    };
    // The property has four numbers for each virtual desktop, and the first four are used. On a
    // screen of 1920 by 1080, the numbers 0, 30, 1920, 1050 leave a single monitor the rows from
    // 30 to 1080.
    const WsRect free = WsRect::at({number(0), number(1)}, {number(2), number(3)}).intersected(screen);
    std::vector<WsRect> monitors = x.monitors();
    if (monitors.empty())
        monitors.push_back(screen);
    for (WsRect& monitor : monitors) { // Some desktops tell only of the first.
        if (const WsRect free_part = monitor.intersected(free); !free_part.empty())
            monitor = free_part;
    }
    const bool has_manager = x.has_manager();
    known = {scale_of(x.resource("Xft.dpi", "Xft.Dpi")),
             screen.size(),
             std::move(monitors),
             has_manager,
             x.manager_offers("_NET_WM_MOVERESIZE"),
             x.manager_offers("_NET_WM_STATE_MAXIMIZED_VERT")};
    if (!has_manager)
        XInstallColormap(x.display, x.colors); // Nobody else does it then.
}
