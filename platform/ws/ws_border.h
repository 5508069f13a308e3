// The borders that controls can have, as style bits.
#pragma once

#include "ws/ws_window.h"

enum WsBorderKind : uint32_t {
    WS_NO_BORDER,
    WS_SHADOW_BORDER,
    WS_BOX_BORDER,
    WS_RESIZE_BORDER,
    WS_UNDERLINE_BORDER, // It has no bit: the control draws the line.
    WS_LOWERED_BORDER,
    WS_RAISED_BORDER,
};

// Both first clear the bits of every other kind, so they serve for the styles of a live window too. A caption
// keeps the border that is part of it.
uint32_t shr_apply_border_style(uint32_t style, uint32_t kind);
uint32_t shr_apply_border_exstyle(uint32_t ex_style, uint32_t kind);

// Gives a live window that border.
void shr_ctl_set_border(WsWindow window, uint32_t kind);

// While a child with this property has the focus, its parent's border shows it.
constexpr char16_t WS_PART_OF_FIELD[] = u"PartOfField";
