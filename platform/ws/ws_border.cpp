/*
 * Turns a border kind into window style bits and puts them on a live window. The two bit functions
 * touch no window; the third feeds them the current styles and leaves early when nothing differs.
 */
#include "ws/ws_border.h"

#include "ws/ws_position.h"

uint32_t shr_apply_border_style(uint32_t style, uint32_t kind) {
    // WS_CAPTION is two bits, one of them WS_BORDER, so both must match, and before the clearing.
    const bool captioned = (style & WS_CAPTION) == WS_CAPTION;
    style &= ~(WS_THICKFRAME | WS_BORDER);
    if (captioned || kind == WS_SHADOW_BORDER || kind == WS_BOX_BORDER)
        style |= WS_BORDER;
    return kind == WS_RESIZE_BORDER ? style | WS_THICKFRAME : style;
}

uint32_t shr_apply_border_exstyle(uint32_t ex_style, uint32_t kind) {
    ex_style &= ~(WS_EX_CLIENTEDGE | WS_EX_DLGMODALFRAME);
    if (kind == WS_LOWERED_BORDER)
        return ex_style | WS_EX_CLIENTEDGE;
    return kind == WS_RAISED_BORDER ? ex_style | WS_EX_DLGMODALFRAME : ex_style;
}

void shr_ctl_set_border(WsWindow window, uint32_t kind) {
    const uint32_t style = shr_apply_border_style(ws_style(window), kind);
    const uint32_t ex_style = shr_apply_border_exstyle(ws_ex_style(window), kind);
    if (style == ws_style(window) && ex_style == ws_ex_style(window))
        return;
    ws_set_style(window, style);
    ws_set_ex_style(window, ex_style);
    ws_frame_changed(window);
}
