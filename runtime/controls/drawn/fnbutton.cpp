// Picture buttons and flat command buttons. Their faces are those of the window layer's push buttons.
#include "controls/drawn/fnpainters.h"
#include "controls/drawn/fnpicture.h"
#include "host/descriptors/fnactobj.h"
#include "host/procedures/fntranslucent.h"
#include "numbers/classes.h"
#include "ws/draw/ws_painter.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"

namespace {

constexpr int32_t CAPTION_MARGIN = 2;

// Kept in the control's state between messages: FN_ButtonSetHot writes it, and FN_DrawButton reads
// it.
struct Hover {
    bool hot = false;
};

// It shows at the corners, and all over a flat button at rest.
void paint_surroundings(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const FN_CTLREF parent = FN_ActObjFromHwnd(ws_parent(ctl.hwnd));
    if (parent && FN_IsTransparent(parent->backColor))
        FN_PaintBackdrop(ctl.hwnd, item.dc);
    else if (parent)
        ws_fill_color(item.dc, item.rect, FN_ResMapColor(parent->backColor));
}

// A picture button's colours are the system's while they are 0.
WsColor picture_button_color(FN_COLOR color, WsColorIndex system) {
    return color ? FN_ResMapColor(color) : ws_color(system);
}

void paint_face(FN_CTLDATA& ctl, const WsDrawItem& item, WsLook look) {
    // At rest a flat button is a black outline with a hollow inside, so what paint_surroundings
    // drew stays visible. The mouse over it, or a press, brings the ordinary face back.
    if (ctl.data<FN_BUTTON_DATA>().flat && !look.hot && !look.pressed) {
        ws_select_pen(item.dc, ws_black_pen());
        ws_select_brush(item.dc, ws_null_brush());
        return ws_rectangle(item.dc, item.rect);
    }
    const bool has_color = ctl.is(classes::picturebutton) && !FN_IsTransparent(ctl.backColor);
    WsPainter(item.dc).button(item.rect, look,
                              has_color ? picture_button_color(ctl.backColor, COLOR_BTNFACE) : WS_NO_COLOR);
}

void paint_caption(FN_CTLDATA& ctl, WsDc dc, const WsRect& rect, WsColor color, uint32_t format) {
    const auto font = static_cast<WsFont>(ctl.send(WM_GETFONT));
    const auto write = [&](WsDc on, const WsRect& within) {
        ws_select_font(on, font);
        WsPainter(on).text(ctl.text, within, color, format);
    };
    // Without transparency the text goes straight to the target. Otherwise only the caption may
    // fade, not the face: the face's pixels are copied behind and in front, the text is written on
    // the front, and the blend goes back to the same place. The face must therefore be painted
    // before this is called.
    if (ctl.transparency < 1)
        return write(dc, rect);
    const FN_BlendBuffer buffer(rect.size(), dc);
    ws_copy_bits(buffer.behind(), buffer.rect(), dc, rect.origin());
    buffer.copyToFront();
    write(buffer.front(), buffer.rect());
    buffer.blendTo(dc, rect.origin(), ctl.transparency);
}

// DT_VCENTER and DT_BOTTOM work only together with DT_SINGLELINE. Wrapped text therefore starts at
// the top.
uint32_t vertical_format(enums::vtextalign alignment) {
    switch (alignment) {
    case enums::vtextalign::multiline: return DT_WORDBREAK;
    case enums::vtextalign::vcenter: return DT_SINGLELINE | DT_VCENTER;
    case enums::vtextalign::bottom: return DT_SINGLELINE | DT_BOTTOM;
    default: return DT_SINGLELINE;
    }
}

void paint_picture_content(FN_CTLDATA& ctl, const WsDrawItem& item, WsLook look) {
    // While pressed, background, picture and caption all shift one pixel right and down, since
    // each is placed from this rectangle.
    const WsRect content =
        item.rect.inset(FN_PICTURE_BUTTON_BORDER).moved(look.pressed ? WsPoint{1, 1} : WsPoint{});
    const auto clip = WsPainter(item.dc).clip_to(content);
    if (FN_IsTransparent(ctl.backColor))
        FN_PaintBackdrop(ctl.hwnd, item.dc);
    else
        ws_fill_color(item.dc, content, picture_button_color(ctl.backColor, COLOR_BTNFACE));
    FN_DrawImage(ctl, item.dc, content.origin(), WS_OPAQUE);

    const auto& data = ctl.data<FN_PICTURE_DATA>();
    const WsColor color =
        look.disabled ? ws_color(COLOR_BTNSHADOW) : picture_button_color(ctl.textColor, COLOR_BTNTEXT);
    paint_caption(ctl, item.dc, content.inset(CAPTION_MARGIN), color,
                  FN_AlignmentFormat(data.text_across) | vertical_format(data.text_down));
    // The animation rests while the button is held down. The first painting after the release
    // calls FN_PictureAnimate again.
    if (look.pressed)
        ws_timer_kill(ctl.hwnd, FN_PICTURE_TIMER);
    else
        FN_PictureAnimate(ctl);
}

} // namespace

void FN_DrawButton(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const auto& button = ctl.data<FN_BUTTON_DATA>();
    const bool enabled = ws_is_enabled(ctl.hwnd);
    // A disabled button is neither hot nor default here, even if Hover still says hot because the
    // mouse was over it when it was disabled. A flat button has no focus ring.
    const WsLook look = {
        .disabled = !enabled,
        .hot = enabled && ctl.state<Hover>().hot,
        .pressed = (item.state & ODS_SELECTED) != 0,
        .focused = (item.state & ODS_FOCUS) && !button.flat,
        .is_default = enabled && button.is_default,
    };
    // The order counts: the face covers the surroundings, the caption blends with the finished
    // face, and the focus ring lies on top of everything.
    paint_surroundings(ctl, item);
    paint_face(ctl, item, look);
    if (ctl.is(classes::picturebutton)) {
        paint_picture_content(ctl, item, look);
    } else {
        paint_caption(ctl, item.dc, item.rect.inset(CAPTION_MARGIN),
                      ws_color(look.disabled ? COLOR_BTNSHADOW : COLOR_BTNTEXT),
                      DT_CENTER | DT_VCENTER | DT_SINGLELINE | FN_PrefixFormat(ctl));
    }
    if (look.focused)
        WsPainter(item.dc).focus_ring(item.rect.inset(1));
}

void FN_ButtonSetHot(FN_CTLDATA& ctl, bool hot) {
    // Mouse moves over a button that is already hot end here, without another repaint.
    if (std::exchange(ctl.state<Hover>().hot, hot) == hot)
        return;
    // The system reports the mouse leaving once for each request, so it is asked again every time
    // the button becomes hot. Without it the button would stay hot after the mouse has gone.
    if (hot)
        ws_track_mouse_leave(ctl.hwnd);
    ws_invalidate(ctl.hwnd, WsErase::No);
}
