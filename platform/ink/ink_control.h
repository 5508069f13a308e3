// What the two Ink controls share: they are embedded objects with a window while they are active in place,
// have a pen and strokes, and raise events.
//
// Any event can close the control. It then has no window, and lives on until its handler has returned.
#pragma once

#include "com/com_controls.h"
#include "com/com_in_place.h"
#include "ink/ink_strokes.h"
#include "ws/ws_control.h"

#include <set>

// The arguments of the mouse events.
constexpr int16_t INK_LEFT_BUTTON = 1, INK_RIGHT_BUTTON = 2, INK_MIDDLE_BUTTON = 4;
constexpr int16_t INK_SHIFT = 1, INK_CONTROL = 2;

// The events that have the same arguments in both classes.
struct InkEventIds {
    KX_GUID interface;
    int32_t stroke;     // cursor, stroke, cancel by reference
    int32_t gesture;    // cursor, strokes, an array of objects with an "Id", cancel by reference
    int32_t mouse_down; // button, shift, x, y; in an Ink picture also cancel by reference
    int32_t mouse_up;
    int32_t mouse_move;
};

class CKXInkBase : public ComExtended<ComEmbeddedObject, IOleInPlaceObject, IConnectionPointContainer> {
public:
    WsWindow get_hWnd() const { return window_; }
    const InkStrokes& strokes() const { return strokes_; }
    bool get_CollectingInk() const { return drawn_.has_value(); }

    void put_BackColor(WsColor color);
    void put_Enabled(bool on);
    void put_MousePointer(WsCursor cursor) { cursor_ = cursor; } // It stays the caller's; 0 is the usual one.
    void SetGestureStatus(InkGesture gesture, bool wanted);

    // The pen is that of the strokes to come.
    void put_IgnorePressure(bool) {}
    void put_InkAntiAliased(bool on) { pen_.antialiased = on; }
    void put_InkColor(WsColor color) { pen_.color = color; }
    void put_InkHeight(int32_t height) { pen_.height = std::clamp(height, 0, INT16_MAX); }
    void put_InkWidth(int32_t width) { pen_.width = std::clamp(width, 0, INT16_MAX); }
    void put_InkTransparency(int32_t part) { pen_.transparency = std::clamp(part, 0, UINT8_MAX); }
    void put_PenTip(InkTip tip) { pen_.tip = tip; }

    // Calls all sinks. The arguments are in their order, and lent.
    void raise(int32_t event, std::initializer_list<ComVariant> arguments = {});

    int32_t GetUserType(uint32_t form, char16_t** out) override;
    // Without a site, the window is made in the given parent.
    int32_t DoVerb(int32_t verb, const WsMessage*, IOleClientSite* site, WsWindow parent,
                   const WsRect& place) override;
    int32_t Close(ComCloseOption option) override;
    int32_t Load(IStorage* storage) override;
    int32_t Save(IStorage* storage, bool) override;

    int32_t GetWindow(WsWindow* out) override;
    int32_t ContextSensitiveHelp(bool) override { return E_NOTIMPL; }
    int32_t InPlaceDeactivate() override;
    int32_t UIDeactivate() override { return S_OK; }
    int32_t SetObjectRects(const WsRect& position, const WsRect& clip) override;
    int32_t FindConnectionPoint(const KX_GUID& interface, IConnectionPoint** out) override;

protected:
    CKXInkBase(const KX_GUID& class_id, const char16_t* name, const InkEventIds& events);

    // The window holds its control.
    virtual WsWindow make_window(WsCreation creation) = 0;
    virtual WsPoint ink_origin() const { return {}; } // the point of the ink in the window's corner

    WsSize size() const { return com_extent_to_pixels(extent_); }
    void redraw() const;
    void redraw(const WsRect& area) const { ws_invalidate(window_, area.moved(-ink_origin())); }
    void content_changed();

    ComValue pen_cursor(bool inverted = false) const; // an object with the property "Inverted"
    void raise_mouse(int32_t event, const WsMouseEvent& mouse, bool with_cancel);
    // Both are false when a sink has cancelled it; the first also for a gesture that isn't wanted.
    bool offer_gesture(InkGesture gesture);
    bool
    offer_stroke(InkStroke stroke); // It is among the strokes meanwhile, and stays unless it is cancelled.

    void begin_stroke(WsPoint point);
    void extend_stroke(WsPoint point);
    std::optional<InkStroke> end_stroke();
    // The stroke stays as far as it is when something takes the mouse away, as a window that opens by itself.
    void interrupt_stroke();

    const InkEventIds& events_;
    WsWindow window_ = 0;
    WsColor back_color_ = ws_color(COLOR_WINDOW);
    WsCursor cursor_ = 0;
    InkStrokes strokes_;
    std::optional<InkStroke> drawn_; // while the pen is down

private:
    const char16_t* const name_; // of the class, for people
    InkPen pen_;
    bool enabled_ = true;
    std::set<InkGesture> gestures_;
    Counted<ComConnectionPoint<IDispatch>> listeners_ = new ComConnectionPoint<IDispatch>;
    Counted<IOleInPlaceSite> place_;
};
