// The border between the window layer and what shows it: a desktop, or the screen in memory. A display knows
// only top-level windows, as undecorated rectangles of finished pixels. All points are on the screen, and all
// numbers here are its dots (draw/ws_scale.h): ws_compositor.cpp turns the layer's pixels into them, and
// ws_display_events.cpp turns them back.
//
// The desktop's side lives in the graphics module, which can't call the engine: so here are only abstract
// classes, plain records and what is inline.
#pragma once

#include "ws/draw/ws_icon.h"
#include "ws/ws_keys.h"
#include "ws/ws_message.h"

#include <string>

enum class WsDisplayRole {
    Main,    // The desktop manages it and lists it in its task bar.
    Owned,   // The desktop manages it, and keeps it above its owner if it has one.
    Passive, // A menu, a dropped list or a tip: it lies above all, and never gets the keys.
    Overlay, // The same, and the mouse goes through it: what is being dragged.
};

enum class WsDisplayState { Normal, Minimized, Maximized, FullScreen };

// All that a display knows of a window that is shown.
struct WsDisplayWindow {
    WsRect rect; // For a minimised window it is the one to which that comes back.
    std::u16string title;
    WsDisplayRole role = WsDisplayRole::Main;
    WsWindow owner = 0;
    WsSize min_size = {}; // It is `max_size` when the user can't size the window.
    WsSize max_size = {};
    uint8_t opacity = WS_OPAQUE;
    bool topmost = false;
    bool has_minimize_button = false;
    WsDisplayState state = WsDisplayState::Normal;
    WsRect normal_rect = {}; // to which a maximised or full-screen window is restored
    uint32_t heard = 0;      // the number of the last report of a change that the layer has followed

    bool operator==(const WsDisplayWindow&) const = default;
};

// What the layer asks of a display. Any thread calls, one at a time and in the order in which things
// happened. A call must not call the events below, nor wait for a thread that is calling one. Only
// reading the clipboard and asking for the pointer may take long, and these alone may come at the same time
// as others.
class WsDisplay {
public:
    virtual ~WsDisplay() = default;

    // How dense the user wants windows to be drawn. It may change at any time.
    virtual WsScale scale() = 0;

    virtual WsSize screen_size() = 0;
    virtual std::vector<WsRect> work_areas() = 0; // what the desktop's own bars leave free of each monitor
    virtual bool can_minimize() = 0; // Without a window manager nothing would bring a window back.

    // Whether a window manager finds the place of maximised windows, and keeps owned windows above their
    // owners and topmost ones above all. Else the layer does.
    virtual bool arranges_windows() = 0;

    // Shows a window above the others.
    virtual void show(WsWindow window, const WsDisplayWindow& state) = 0;
    // `before` has what the layer has last said or heard of the window: only what differs is a wish.
    virtual void change(WsWindow window, const WsDisplayWindow& before, const WsDisplayWindow& state) = 0;
    virtual void hide(WsWindow window) = 0; // The display forgets it.
    virtual void raise(WsWindow window) = 0;
    virtual void activate(WsWindow window) = 0; // It is to get the keys.
    virtual void set_icon(WsWindow window, const WsSurface& icon) = 0;

    // The display copies this part of the window's picture. After a change of size the part is all of it.
    virtual void present(WsWindow window, const WsSurface& picture, const WsRect& part) = 0;

    virtual void set_cursor(const WsCursorShape& shape) = 0; // It holds over all our windows.

    // Where the pointer is when it is over no window of ours; nothing if the display can't tell.
    virtual std::optional<WsPoint> pointer_position() = 0;
    virtual void move_pointer(WsPoint point) = 0; // It need not be reported.

    // While it is held, the mouse is reported also where no window of ours is.
    virtual void hold_pointer(bool held) = 0;

    // Hands a drag that began with the left button to the desktop: `part` is HTCAPTION, or HTLEFT to
    // HTBOTTOMRIGHT. The button's release is then never reported. With false the layer does it by itself.
    virtual bool begin_drag(WsWindow window, WsHit part, WsPoint pointer) = 0;

    virtual void set_caret(const WsRect& caret) = 0; // for the input method

    // Whether keys type text in this window now. Where they press a button or choose from a menu, an input
    // method must not get them.
    virtual void set_typing(WsWindow window, bool typing) = 0;

    // The keys have left this control. What an input method had begun to compose there so many milliseconds
    // ago, when that was decided, is reported as the control's text, or without one as what is typed now.
    virtual void finish_composing(WsWindow control, uint32_t ms_ago) = 0;

    // Lines end with LF here.
    virtual std::u16string clipboard_text() = 0;
    virtual std::string clipboard_rtf() = 0;
    virtual std::string clipboard_picture() = 0; // a PNG file
    virtual void set_clipboard_text(std::u16string_view text, std::string rtf) = 0;
    virtual void set_clipboard_picture(std::string png) = 0;

    virtual void beep() = 0;
};

// What a display tells the layer, from any thread. The calls only look and add to queues, and never call the
// display.
class WsDisplayEvents {
public:
    // `window` is the one of ours that is under the pointer, or 0. A display that can't tell, because the
    // pointer is held or a button is down, names any of ours; the layer goes by the point where that isn't in
    // it.
    virtual void pointer_moved(WsWindow window, WsPoint point, WsModifiers modifiers) = 0;
    virtual void button_changed(WsWindow window, WsPoint point, WsButton button, bool down,
                                WsModifiers modifiers) = 0;
    virtual void wheel_turned(WsWindow window, WsPoint point, int32_t distance, WsModifiers modifiers) = 0;
    virtual void pointer_left() = 0; // It is over no window of ours any more.

    // A key that repeats goes down again without going up. `text` is what it types, without regard to Alt;
    // for Ctrl and a letter, Enter, Tab, Escape and Backspace the layer knows that itself. The modifiers are
    // those held apart from the key.
    virtual void key_changed(uint32_t key, bool down, std::u16string_view text, WsModifiers modifiers) = 0;

    // The user has pressed a key, a button or the wheel that may not be reported, because the desktop or an
    // input method uses it. What he holds meanwhile then belongs to that, and its release may not be reported
    // either.
    virtual void input_withheld() = 0;

    // Without a key, as by an input method. It goes to the place to which the keys go now, or which is named
    // because they have left it meanwhile: a control, or the window in which they were.
    virtual void text_entered(std::u16string_view text, WsWindow place) = 0;

    // The desktop has given the keys to this window, or with 0 to another program.
    virtual void focus_changed(WsWindow window) = 0;

    // The desktop or the user has done this, or has left the window so against the layer's wish; what the
    // layer itself asked for and got need not be reported. The members are those of WsDisplayWindow.
    // The number goes into `heard`: a wish without it was made before the layer knew of this.
    virtual void window_changed(WsWindow window, WsDisplayState state, const WsRect& rect,
                                uint32_t number) = 0;
    virtual void close_requested(WsWindow window) = 0;

    // A monitor has come, gone or been turned, or the desktop's own bars take another place.
    virtual void work_areas_changed(const std::vector<WsRect>& before) = 0;

    // The user drags files of another program over this place, and drops them there if a window takes them.
    virtual bool takes_files(WsWindow window, WsPoint point) = 0;
    virtual void files_dropped(WsWindow window, WsPoint point, std::vector<std::u16string> paths) = 0;

    virtual void display_lost() = 0;

protected:
    ~WsDisplayEvents() = default;
};
