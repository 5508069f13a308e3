// The look and the handling of one scroll bar, in a frame or as a control. The object is a snapshot.
#pragma once

#include "ws/frame/ws_frame_state.h"

class WsScrollBar {
public:
    WsScrollBar(WsWindow owner, WsBar which);

    // The DC counts from the window's corner for a bar of the frame, and from the client area for a control.
    void paint(const WsPainter& painter, WsBrush background) const;

    // The points are on the screen. The second returns when the user has let go of the part.
    WsFramePart part_at(WsPoint point) const;
    void track(WsPoint start) const;

    void report(WsScrollCode code, int32_t position = 0) const;

private:
    int32_t along(WsPoint point) const;
    WsRect stretch(int32_t from, int32_t to) const;
    int32_t travel() const { return length - 2 * arrow - thumb_length; }
    void drag_thumb(WsPoint start) const;
    void hold_part(WsFramePart part, WsPoint start) const;

    WsWindow window;
    WsBar bar;
    WsHit hit;
    bool upright;
    bool usable;
    WsRect rect;
    WsPoint origin; // on the screen, of what `rect` counts from
    WsScrollState range;

    // Lengths and places count along the bar.
    int32_t length;
    int32_t arrow;
    int32_t thumb_start = 0;
    int32_t thumb_length = 0; // 0 when there is no room for it
};

void ws_invalidate_scroll_bar(WsWindow window, WsBar bar);
