// The base of all control classes. A control is an object with typed handlers behind one generic procedure,
// so that replacing the procedure, printing and notifying work alike for all. Controls use only the layer's
// public headers. A class is made known by one line in its own file:
//
//     const WsBuiltinClass registration(u"button", ws_control_proc<Button>, CS_DBLCLKS);
//
// Any send may destroy the window. The object lives on until its outermost handler has returned, so its
// members stay good; its handle is then dead, and calls with it do nothing. After a send, check `alive()`
// where going on would be wrong, and look items up again: the receiver may have changed them.
#pragma once

#include "ws/draw/ws_painter.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"
#include "ws/ws_scroll.h"

#include <memory>

struct WsKeyEvent {
    uint32_t key = 0;
    bool shift = false;
    bool control = false;
    bool alt = false;
    bool repeated = false;
};

struct WsMouseEvent {
    WsPoint point;                    // as the control paints, also in a mirrored window
    WsButton button = WsButton::Left; // that went down or up
    bool double_click = false;        // Only a class with CS_DBLCLKS sees one.
    bool left_held = false;
    bool shift = false;
    bool control = false;

    // Of the moves that wait together only the last one comes. While the left button is held this has the
    // points of all, for those who draw.
    std::vector<WsPoint> way = {};
};

class WsControl {
public:
    WsControl() = default;
    WsControl(const WsControl&) = delete;
    WsControl& operator=(const WsControl&) = delete;
    virtual ~WsControl() = default; // It sends nothing: a thread's end runs it too.

    // The object behind a window of the calling thread, if it is of that class.
    template <typename Control>
    static std::shared_ptr<Control> of(WsWindow window) {
        return std::dynamic_pointer_cast<Control>(behind(window));
    }

    WsWindow window() const { return window_; } // It is 0 in the constructor.
    bool alive() const { return ws_is_window(window_); }

    // --- What the control knows of its window --------------------------------------------------------------

    WsWindow parent() const { return ws_parent(window_); }
    uint16_t id() const { return ws_window_id(window_); }
    uint32_t style() const { return ws_style(window_); }
    bool has_style(uint32_t bits) const { return style() & bits; } // any of them
    bool has_ex_style(uint32_t bits) const { return ws_ex_style(window_) & bits; }
    WsRect client_rect() const { return ws_client_rect(window_); }
    bool enabled() const { return ws_is_enabled(window_); }
    bool focused() const { return ws_focus() == window_; }
    bool captured() const { return ws_capture() == window_; }
    bool hovered() const { return hovered_; }
    WsLook look() const { return {.disabled = !enabled(), .hot = hovered_, .focused = focused()}; }
    WsFont font() const { return font_; } // 0 is the default font.
    std::u16string text() const { return ws_stored_text(window_); }

    // A mirrored window's messages and children count x from the right, and its painting counts from the
    // left. Handlers get points as painted; what a message of the class takes or tells needs these.
    WsPoint as_painted(WsPoint told) const;
    WsRect as_painted(const WsRect& told) const;
    WsPoint as_told(WsPoint painted) const { return as_painted(painted); } // The way back is the same.
    WsRect as_told(const WsRect& painted) const { return as_painted(painted); }

    // --- What it can do ------------------------------------------------------------------------------------

    void invalidate() const { ws_invalidate(window_); }
    void invalidate(const WsRect& rect) const { ws_invalidate(window_, rect); }

    // To itself, through its current procedure.
    intptr_t send(uint32_t number, uintptr_t wparam = 0, intptr_t lparam = 0) const {
        return ws_send(window_, number, wparam, lparam);
    }

    // WM_COMMAND to the parent. The result is `alive()`.
    bool command(uint32_t code) const;

    // WM_NOTIFY to the parent, whose answer is the result. The first fills in the head of the notice.
    template <class Notice>
    intptr_t notify(int32_t code, Notice& notice) const {
        notice.head = {window_, id(), code};
        return ws_send(parent(), WM_NOTIFY, id(), ws_address(&notice));
    }
    intptr_t notify(int32_t code) const;

    // Sends the parent one of the WM_CTLCOLOR... messages. The result is the brush for the background, never
    // 0; the colours and the back mode are left in the DC.
    WsBrush ask_colors(WsDc dc, uint32_t message) const;

    // What a window shows between its content and the hairline of its border.
    static WsBrush background_of(WsWindow window, WsDc dc);

    // The generic procedure. `make` gives the object when the window is created.
    static intptr_t procedure(const WsMessage& message, std::shared_ptr<WsControl> (*make)());

protected:
    // For a control that a procedure of its own keeps alive, and whose messages it gives to `handle`.
    void serve(WsWindow window) { window_ = window; }

    // --- Handlers ------------------------------------------------------------------------------------------
    // One that gives false leaves its message to default processing.

    // It sees every message first, and answers those of the class. Without an answer the typed handlers
    // follow.
    virtual std::optional<intptr_t> on_message(const WsMessage&) { return std::nullopt; }

    // The typed handlers and default processing, for an on_message that has more to do after them.
    intptr_t handle(const WsMessage& message);

    virtual bool on_create(const WsCreation&) { return true; } // False refuses the window.
    virtual void on_destroy() {}                               // The window and its children are still whole.

    // Paints the whole client area, background included, for WM_PAINT and WM_PRINTCLIENT alike. The DC has
    // the control's font, and is restored afterwards.
    virtual void paint(WsPainter& painter) = 0;
    bool paints_text() const { return !without_text_; } // It is false in a print with PRF_WITHOUT_TEXT.

    // What lies behind the content of a field. Its `paint` begins by filling the client area with it, and its
    // border is drawn again when that has changed.
    virtual WsBrush background(WsDc) const;
    void paint_background(const WsPainter& painter);
    WsBrush solid_brush(WsColor color) const; // The control owns it, until it asks for another colour.

    // After each of these the whole control is invalid. A change of the extended style gives the same style.
    virtual void on_resize(WsSize) {}
    virtual void on_style_changed(uint32_t /*before*/) {}
    virtual void on_font_changed() {}
    virtual void on_text_changed() {}
    virtual void on_enable(bool) {}
    virtual void on_focus(bool /*gained*/, WsWindow /*other*/) {}

    virtual uint32_t wanted_keys() const { return 0; }       // DLGC_... bits
    virtual bool on_key(const WsKeyEvent&) { return false; } // Keys with Alt come here too.
    virtual bool on_key_up(const WsKeyEvent&) { return false; }
    virtual bool on_char(char16_t) { return false; } // A surrogate pair comes as two.

    // The base takes neither focus nor capture. The right button's release also gives WM_CONTEXTMENU.
    virtual void on_mouse_down(const WsMouseEvent&) {}
    virtual void on_mouse_up(const WsMouseEvent&) {}
    virtual void on_mouse_move(const WsMouseEvent&) {}
    virtual void on_hover(bool /*inside*/) {} // `hovered()` has changed; nothing is made invalid.
    virtual void on_capture_lost() {}         // It also comes from the control's own ws_release_capture.
    virtual bool on_wheel(int32_t /*notches*/, const WsMouseEvent&) { return false; } // Upwards is above 0.
    virtual WsCursor cursor_at(WsPoint) const { return 0; }                           // 0 is the arrow.

    // From the window's own bars, or sent as if so; ws_scroll_target tells the position that is meant.
    virtual void on_scroll(WsBar, uintptr_t /*wparam*/) {}
    virtual void on_timer(uint32_t /*id*/) {}

private:
    static std::shared_ptr<WsControl> behind(WsWindow window);

    void paint_into(WsDc dc);
    void print(WsDc dc, uint32_t flags);
    std::optional<intptr_t> handle_change(const WsMessage& message);
    bool choose_cursor(const WsMessage& message);
    bool handle_wheel(const WsMessage& message);
    bool handle_key(const WsMessage& message);
    void handle_mouse(const WsMessage& message);
    void set_hovered(bool hovered);

    WsWindow window_ = 0;
    WsFont font_ = 0;
    WsBrush border_background_ = 0; // as the border was drawn last
    mutable WsOwned solid_brush_;
    int32_t wheel_rest_ = 0;
    bool hovered_ = false;
    bool without_text_ = false;
};

template <typename Control>
intptr_t ws_control_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return WsControl::procedure({window, number, wparam, lparam},
                                []() -> std::shared_ptr<WsControl> { return std::make_shared<Control>(); });
}

// A class that every process has. Defining one at namespace scope only links it into a list, so it costs
// nothing at start-up.
struct WsBuiltinClass {
    WsBuiltinClass(std::u16string_view class_name, WsWindowProc class_procedure, uint32_t class_style = 0,
                   WsBrush class_brush = 0);

    const std::u16string_view name;
    const WsWindowProc procedure;
    const uint32_t style;
    const WsBrush brush;
    const WsBuiltinClass* const next;
};
