/*
 * Turns the server's pointer events into calls to the layer, and keeps the grab and the one cursor
 * that all windows show. Each button event leaves its time in the connection, and a later grab
 * names that time to the server. The layer's wish for a grab and the grab itself are kept apart,
 * as they may end at different times. A departure is only noted when it comes, and a motion or an
 * entry that follows in time cancels it.
 */
#include "ws/display/x_mouse.h"

#include "ws/display/x_window.h"

#include <X11/Xcursor/Xcursor.h>
#include <X11/cursorfont.h>

namespace {

// Each has its name in the desktop's theme, and its number in the font that every server has.
constexpr struct StockCursor {
    uint32_t id;
    const char* name;
    unsigned glyph;
} STOCK_CURSORS[] = {
    {IDC_ARROW, "default", XC_left_ptr},
    {IDC_IBEAM, "text", XC_xterm},
    {IDC_WAIT, "wait", XC_watch},
    {IDC_CROSS, "crosshair", XC_crosshair},
    {IDC_UPARROW, "up-arrow", XC_center_ptr},
    {IDC_SIZENWSE, "nwse-resize", XC_bottom_right_corner},
    {IDC_SIZENESW, "nesw-resize", XC_bottom_left_corner},
    {IDC_SIZEWE, "ew-resize", XC_sb_h_double_arrow},
    {IDC_SIZENS, "ns-resize", XC_sb_v_double_arrow},
    {IDC_SIZEALL, "all-scroll", XC_fleur},
    {IDC_NO, "not-allowed", XC_X_cursor},
    {IDC_HAND, "pointer", XC_hand2},
    {IDC_APPSTARTING, "progress", XC_watch},
    {IDC_HELP, "help", XC_question_arrow},
};

} // namespace

void XMouse::handle_event(const XEvent& event, WsWindow window) {
    switch (event.type) {
    case MotionNotify:
        has_left = false;
        layer.pointer_moved(window, {event.xmotion.x_root, event.xmotion.y_root},
                            modifiers_of(event.xmotion.state));
        break;
    case EnterNotify:
        has_left = false;
        // The start of a grab sends a crossing though the pointer hasn't moved, so that one isn't
        // passed on. The crossing at a grab's end is, since the pointer may have moved on unseen
        // meanwhile.
        if (event.xcrossing.mode != NotifyGrab)
            layer.pointer_moved(window, {event.xcrossing.x_root, event.xcrossing.y_root},
                                modifiers_of(event.xcrossing.state));
        break;
    case LeaveNotify: has_left = has_left || (event.xcrossing.mode != NotifyGrab && !holding); break;
    case ButtonPress: handle_button(event.xbutton, window); break;
    case ButtonRelease:
        handle_button(event.xbutton, window);
        // The layer has heard of the release by now and may have given up the mouse in answer. If
        // the grab only waits for buttons, this asks the server again: with left and right down,
        // the release of left still finds right pressed, and the grab stays.
        if (grabbed && !holding)
            hold(false);
        break;
    }
}

void XMouse::handle_button(const XButtonEvent& event, WsWindow window) {
    const WsPoint point = {event.x_root, event.y_root};
    const WsModifiers modifiers = modifiers_of(event.state);
    const bool down = event.type == ButtonPress;
    // This comes before the layer is told, since it may answer a press with hold, which grabs with
    // this time.
    x.input_time = event.time;
    switch (event.button) {
    case Button1: layer.button_changed(window, point, WsButton::Left, down, modifiers); break;
    case Button2: layer.button_changed(window, point, WsButton::Middle, down, modifiers); break;
    case Button3: layer.button_changed(window, point, WsButton::Right, down, modifiers); break;
    case Button4:
    case Button5:
        // A notch of the wheel comes as a press and a release, but counts once.
        if (down)
            layer.wheel_turned(window, point, event.button == Button4 ? WS_WHEEL_NOTCH : -WS_WHEEL_NOTCH,
                               modifiers);
        break;
    }
}

void XMouse::report_leaving() {
    if (std::exchange(has_left, false))
        layer.pointer_left();
}

// The root window takes the grab, since any of ours may go meanwhile and would end it. It counts from the
// press, like that of a manager who takes over: the server refuses a grab that is older than the last one.
void XMouse::hold(bool wanted) {
    holding = wanted;
    // With owner events on, our windows still get what happens over them, and the root window gets
    // the rest.
    if (wanted)
        grabbed = XGrabPointer(x.display, x.root, True, X_POINTER_EVENTS, GrabModeAsync, GrabModeAsync, None,
                               current, x.input_time) == GrabSuccess;
    else if (grabbed && !pointer().buttons)
        let_go();
}

void XMouse::let_go() {
    XUngrabPointer(x.display, CurrentTime);
    holding = grabbed = false;
}

XMouse::Pointer XMouse::pointer() const {
    constexpr unsigned BUTTONS = Button1Mask | Button2Mask | Button3Mask | Button4Mask | Button5Mask;
    Window root, child;
    WsPoint at, in_window;
    unsigned state = 0;
    XQueryPointer(x.display, x.root, &root, &child, &at.x, &at.y, &in_window.x, &in_window.y, &state);
    return {at, state & BUTTONS};
}

bool XMouse::change_cursor(const WsCursorShape& wanted) {
    // After a load that failed, the same shape is tried again.
    if (wanted.stock == shape.stock && wanted.hot_spot == shape.hot_spot && wanted.image == shape.image &&
        current != None)
        return false;
    shape = wanted;
    // The server keeps a freed cursor while a window still shows it, so it can go before the
    // windows have the next. Stock cursors don't get into this field and stay loaded.
    if (drawn != None)
        XFreeCursor(x.display, std::exchange(drawn, None));
    current = load_cursor();
    // A grab shows the cursor that it was given, whatever the windows have.
    if (grabbed)
        XChangeActivePointerGrab(x.display, X_POINTER_EVENTS, current, CurrentTime);
    return true;
}

Cursor XMouse::load_cursor() {
    const StockCursor* stock = std::ranges::find(STOCK_CURSORS, shape.stock, &StockCursor::id);
    if (stock != std::end(STOCK_CURSORS)) {
        Cursor& kept = stock_cursors[stock->id];
        if (kept == None)
            kept = XcursorLibraryLoadCursor(x.display, stock->name);
        if (kept == None)
            kept = XCreateFontCursor(x.display, stock->glyph);
        return kept;
    }
    // A shape without an image is no cursor at all.
    const WsSurface blank({1, 1}, WS_CLEAR_PIXEL);
    // With None, a window would show its parent's cursor, so hiding it takes a clear pixel.
    const WsSurface& pixels = shape.image.empty() ? blank : shape.image;
    const Owned<XcursorImage, XcursorImageDestroy> image(
        XcursorImageCreate(pixels.size().width, pixels.size().height));
    if (!image)
        return None;
    image->xhot = shape.hot_spot.x;
    image->yhot = shape.hot_spot.y;
    std::ranges::copy(pixels.pixels(), image->pixels);
    return drawn = XcursorImageLoadCursor(x.display, image.get());
}
