// The base of controls that show a part of something larger: lists, views, trees and text fields. It keeps
// the scroll position and the window's own bars, answers them and the wheel, and goes on scrolling while the
// mouse is dragged outside. None of that depends on the size of the content.
//
// A class that overrides one of the handlers below calls this one's too.
#pragma once

#include "ws/ws_control.h"

// Timers of the layer's controls count up from here, clear of those that the engine sets on their windows.
constexpr uint32_t WS_DRAG_TIMER = 0xFF00;
constexpr uint32_t WS_FIRST_CONTROL_TIMER = 0xFF01;

struct WsExtent {
    WsSize content; // in pixels

    // The content moves by whole units, and the bars count them: a list's is an item high.
    WsSize unit = {1, 1};
};

enum class WsBarUse { Never, WhenNeeded, Always };

class WsScrolledControl : public WsControl {
public:
    // The point of the content that lies in the viewport's top left corner.
    WsPoint scroll_origin() const { return origin_; }

    WsPoint to_content(WsPoint client) const { return client - viewport().origin() + origin_; }
    WsRect to_client(const WsRect& content) const { return content.moved(viewport().origin() - origin_); }

    // Both stay within the content, and tell whether it has moved. The second moves as little as brings the
    // rectangle of the content into sight, or its top left corner if it is too large.
    bool scroll_to(WsPoint origin);
    bool reveal(const WsRect& content);

protected:
    virtual WsExtent extent() const = 0; // It is asked often, and may depend on the viewport's size.
    virtual WsRect viewport() const { return client_rect(); }
    virtual WsBarUse bar_use(WsBar) const { return WsBarUse::WhenNeeded; }

    // What is aligned to the right begins there, and is held there when the content grows or shrinks.
    virtual bool begins_at_right() const { return false; }
    void scroll_to_beginning();

    // To be called when the extent has changed. A bar that comes or goes gives on_resize.
    void update_scrolling();

    int32_t rows_in_sight() const; // whole vertical units, and at least 1

    // The rows from `first` up to `end` are those that meet a rectangle of the client area.
    struct Rows {
        int32_t first;
        int32_t end;
    };
    Rows rows_in(const WsRect& client) const;

    virtual void on_scrolled(WsPoint /*before*/) {} // The viewport is already invalid.

    // Takes the capture until the button comes up. on_drag then comes for every move, and again and again
    // while the pointer rests outside the viewport; revealing what it points at makes the content roll.
    void begin_drag(WsPoint point);
    bool dragging() const { return dragging_; }
    virtual void on_drag(WsPoint /*client*/) {}
    virtual void on_drag_end() {} // It doesn't come when the capture is taken away.

    void on_resize(WsSize) override;
    void on_scroll(WsBar bar, uintptr_t wparam) override;
    bool on_wheel(int32_t notches, const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override;
    void on_mouse_up(const WsMouseEvent& event) override;
    void on_capture_lost() override;
    void on_timer(uint32_t id) override;

private:
    WsScrollState state_of(WsBar bar, WsPoint origin) const;
    void show_bar(WsBar bar);

    WsPoint origin_;
    int32_t beyond_ = 0; // how much of the content lies to the right of the viewport
    WsPoint drag_point_;
    bool dragging_ = false;
    bool updating_ = false;
};
