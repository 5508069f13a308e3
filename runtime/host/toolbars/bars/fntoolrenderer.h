// The contemporary look of toolbars: rounded panels and highlights in the colours of the window's menu
// object. A renderer is a plain value, and asks for the system's colours whenever it draws.
#pragma once

#include "host/resources/fnresource.h"
#include "ws/draw/ws_painter.h"

// What items lie on: a group's part of its bar, or the inside of a pop-up.
struct FN_TOOLPANEL {
    WsRect rect;
    bool vertical = false;
    bool flat = false; // It has several rows, and so no gradient.
};

struct KXContempToolBar {
    FN_COLOR text = 0;
    FN_COLOR back = 0;
    FN_COLOR highlight = 0;
    bool gradient = false;

    bool operator==(const KXContempToolBar&) const = default;

    void DrawBackground(WsDc dc, const WsRect& rect) const; // of the bar window
    void DrawEdges(WsDc dc, const FN_TOOLPANEL& panel) const;
    void DrawGrabBar(WsDc dc, const WsRect& rect, bool vertical) const;
    void DrawSeparator(WsDc dc, const WsRect& line) const;

    // The part of the panel that lies in the rectangle.
    void DrawItemBackground(WsDc dc, const WsRect& rect, const FN_TOOLPANEL& panel) const;

    // What lies behind a button in that state (FN_TOOL_...); nothing for a plain or disabled one.
    void DrawHighlight(WsDc dc, const WsRect& rect, uint16_t state) const;

    WsColor TextColor(bool disabled) const;
};
