#include "host/toolbars/bars/fntoolrenderer.h"

#include "host/toolbars/fntoolrecords.h"

namespace {

constexpr WsColor WHITE = ws_rgb(255, 255, 255);

// Each is the share of the second colour in a mixture, in per cent.
constexpr int32_t SURROUNDINGS = 5; // of the text's in the back colour
constexpr int32_t OUTLINE = 16;
constexpr int32_t MARK = 38;
constexpr int32_t FADED = 55; // of the back colour in the text's
constexpr int32_t SHINE = 60; // of white, where a gradient begins
constexpr int32_t HOT = 14;   // of the highlight colour
constexpr int32_t CHECKED = 22;
constexpr int32_t DOWN = 34;

constexpr int32_t DOT_SIZE = 2;
constexpr int32_t DOT_PITCH = 4;

WsColor shade(const KXContempToolBar& look, int32_t share) {
    return ws_mix(FN_ResMapColor(look.back), FN_ResMapColor(look.text), share);
}

} // namespace

void KXContempToolBar::DrawBackground(WsDc dc, const WsRect& rect) const {
    ws_fill_color(dc, rect, shade(*this, SURROUNDINGS));
}

void KXContempToolBar::DrawEdges(WsDc dc, const FN_TOOLPANEL& panel) const {
    const WsPainter painter(dc);
    const WsColor color = FN_ResMapColor(back);
    if (panel.flat)
        return painter.fill(panel.rect, color);
    painter.rounded_box(panel.rect, color);
    const WsRect inside = panel.rect.inset(1);
    const int32_t steps = gradient ? (panel.vertical ? inside.width() : inside.height()) : 0;
    for (int32_t step = 0; step < steps; step++) {
        const WsColor mixed = ws_mix(color, WHITE, SHINE * (steps - step) / steps);
        if (panel.vertical)
            painter.fill({inside.left + step, inside.top, inside.left + step + 1, inside.bottom}, mixed);
        else
            painter.fill({inside.left, inside.top + step, inside.right, inside.top + step + 1}, mixed);
    }
    painter.rounded_box(panel.rect, WS_NO_COLOR, shade(*this, OUTLINE));
}

void KXContempToolBar::DrawGrabBar(WsDc dc, const WsRect& rect, bool vertical) const {
    const int32_t dots = (vertical ? rect.width() : rect.height()) / DOT_PITCH - 1;
    const int32_t length = dots * DOT_PITCH - DOT_SIZE;
    const WsPoint first =
        rect.centered(vertical ? WsSize{length, DOT_SIZE} : WsSize{DOT_SIZE, length}).origin();
    for (int32_t along = 0; along < length; along += DOT_PITCH) {
        const WsPoint at = first + (vertical ? WsPoint{along, 0} : WsPoint{0, along});
        ws_fill_color(dc, WsRect::at(at, {DOT_SIZE, DOT_SIZE}), shade(*this, MARK));
    }
}

void KXContempToolBar::DrawSeparator(WsDc dc, const WsRect& line) const {
    ws_draw_sides(dc, line, shade(*this, OUTLINE), line.width() == 1 ? BF_LEFT : BF_TOP);
}

void KXContempToolBar::DrawItemBackground(WsDc dc, const WsRect& rect, const FN_TOOLPANEL& panel) const {
    const auto clip = WsPainter(dc).clip_to(rect);
    DrawBackground(dc, rect);
    DrawEdges(dc, panel);
}

void KXContempToolBar::DrawHighlight(WsDc dc, const WsRect& rect, uint16_t state) const {
    const int32_t share = state & FN_TOOL_DOWN                        ? DOWN
                          : state & (FN_TOOL_CHECKED | FN_TOOL_MIXED) ? CHECKED
                          : state & FN_TOOL_HOT                       ? HOT
                                                                      : 0;
    if (!share || state & FN_TOOL_DISABLED)
        return;
    const WsColor color = FN_ResMapColor(highlight);
    WsPainter(dc).rounded_box(rect, ws_mix(FN_ResMapColor(back), color, share), color);
}

WsColor KXContempToolBar::TextColor(bool disabled) const {
    return ws_mix(FN_ResMapColor(text), FN_ResMapColor(back), disabled ? FADED : 0);
}
