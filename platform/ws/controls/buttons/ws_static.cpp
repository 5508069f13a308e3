/*
 * Paints a label from its text and its window style, and keeps no state of its own. The style is
 * turned into text flags afresh at each paint.
 */
#include "ws/controls/buttons/ws_static.h"

#include "ws/ws_control.h"

namespace {

class Static : public WsControl {
    std::optional<intptr_t> on_message(const WsMessage& message) override {
        return message.number == WM_NCHITTEST ? std::optional<intptr_t>(HTTRANSPARENT) : std::nullopt;
    }

    uint32_t wanted_keys() const override { return DLGC_STATIC; }

    uint32_t format() const {
        // The type is a number under a mask, not a set of bits, so it is compared as a whole.
        // SS_CENTER is tested first and therefore wins over the extended styles that align to the
        // right.
        const uint32_t type = style() & SS_TYPEMASK;
        const bool right = type == SS_RIGHT || has_ex_style(WS_EX_RIGHT | WS_EX_LAYOUTRTL);
        uint32_t bits = DT_EXPANDTABS | (type == SS_CENTER ? DT_CENTER : right ? DT_RIGHT : DT_LEFT);
        bits |= has_style(SS_CENTERIMAGE | SS_ENDELLIPSIS) ? DT_SINGLELINE : DT_WORDBREAK;
        if (has_style(SS_CENTERIMAGE))
            bits |= DT_VCENTER;
        if (has_style(SS_ENDELLIPSIS))
            bits |= DT_END_ELLIPSIS;
        if (has_style(SS_NOPREFIX))
            bits |= DT_NOPREFIX;
        if (has_ex_style(WS_EX_RTLREADING))
            bits |= DT_RTLREADING;
        return bits;
    }

    WsBrush background(WsDc dc) const override { return ask_colors(dc, WM_CTLCOLORSTATIC); }

    void paint(WsPainter& painter) override {
        // This type ends here: neither the parent's colours nor the text come into play.
        if ((style() & SS_TYPEMASK) == SS_WHITERECT)
            return painter.fill(client_rect(), ws_color(COLOR_WINDOW));
        paint_background(painter);
        if (paints_text())
            painter.text(text(), client_rect(), ws_label_color(look(), painter.text_color()), format());
    }
};

// Centred text moves when the size changes, so a change of width or height has to redraw the whole
// window.
const WsBuiltinClass static_registration(WS_STATIC_CLASS, ws_control_proc<Static>, CS_HREDRAW | CS_VREDRAW);

} // namespace
