// Static texts and static hyperlinks.
#include "controls/drawn/fnpainters.h"
#include "host/descriptors/fnwndinfo.h"
#include "host/procedures/fntranslucent.h"
#include "host/windows/fnbackground.h"
#include "ws/draw/ws_painter.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

// On a dense screen a border's line is thinner than its pixel, and beside it a transparent text has no ground
// of its own.
void paint_behind_border(WsWindow text, WsDc dc) {
    const WsSavedDc saved(dc);
    // This is the client area relative to the window's own corner: a window at (100, 50) whose
    // client area starts at (102, 52) gives (2, 2).
    const WsRect client = ws_client_screen_rect(text).moved(-ws_window_rect(text).origin());
    ws_exclude_clip(dc, client);
    // The origin moves only after the exclusion, which is given in the window's coordinates. The
    // parent then paints from the client area's corner, but reaches only the frame around it.
    ws_set_viewport_origin(dc, client.origin());
    ws_send(ws_parent(text), FN_WM_PAINT_BACKGROUND, dc, text);
}

void paint_text(FN_CTLDATA& ctl, const WsDrawItem& item, WsDc dc, const WsRect& rect) {
    const auto& data = ctl.data<FN_STATIC_DATA>();
    const uint32_t format = DT_WORDBREAK | FN_AlignmentFormat(data.alignment) | FN_PrefixFormat(ctl) |
                            (ctl.exStyle & WS_EX_RTLREADING ? uint32_t{DT_RTLREADING} : 0);
    const WsPainter painter(dc);
    painter.set_font(ctl.font);
    if (data.disabled_look && !ws_is_enabled(ctl.hwnd)) {
        // The light copy, one pixel down and to the right, goes first, so that the dark one covers
        // all but an edge of it and the text looks engraved.
        painter.text(ctl.text, rect.moved({1, 1}), ws_color(COLOR_BTNHIGHLIGHT), format);
        painter.text(ctl.text, rect, ws_color(COLOR_BTNSHADOW), format);
    } else {
        painter.text(ctl.text, rect, FN_ResMapColor(ctl.textColor), format);
    }
    // A change of focus counts as well as its presence, so this also runs when the focus has just
    // left.
    if (data.focus_rectangle && (item.state & ODS_FOCUS || item.action & ODA_FOCUS))
        ws_draw_focus_rect(dc, rect.inset(1));
}

} // namespace

void FN_DrawStaticText(FN_CTLDATA& ctl, const WsDrawItem& item) {
    if (ctl.transparency < 1) {
        ctl.send(WM_ERASEBKGND, item.dc);
        return paint_text(ctl, item, item.dc, item.rect);
    }
    const FN_BlendBuffer buffer(item.rect.size(), item.dc);
    if (FN_IsTransparent(ctl.backColor))
        FN_PaintBackdrop(ctl.hwnd, buffer.behind());
    else
        FN_WndEraseBkgnd(ctl, buffer.behind());
    // Both sides of the buffer start with the same ground, so only the text makes them differ.
    buffer.copyToFront();
    paint_text(ctl, item, buffer.front(), buffer.rect());
    buffer.blendTo(item.dc, item.rect.origin(), ctl.transparency);
}

void FN_StaticTextNCPaint(FN_CTLDATA& ctl) {
    if (ctl.borderKind != enums::border::box)
        return;
    const WsOwned dc = ws_window_dc(ctl.hwnd);
    if (FN_IsTransparent(ctl.backColor))
        paint_behind_border(ctl.hwnd, dc);
    // The backdrop is painted through a message to the parent, and the control may be gone after
    // it.
    if (ctl.alive())
        FN_StaticTextPrintBorder(ctl, dc);
}

void FN_StaticTextPrintBorder(FN_CTLDATA& ctl, WsDc dc) {
    if (ctl.borderKind == enums::border::box)
        ws_draw_sides(dc, WsRect::of(ws_window_rect(ctl.hwnd).size()),
                      FN_ResMapColor(ctl.data<FN_STATIC_DATA>().border_color));
}
