// Measuring and drawing text with a DC's font, text colour, back colour and back mode. Every line of a font
// has the same height, whatever characters it holds.
#pragma once

#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_font.h"

enum WsTextFormat : uint32_t {
    DT_LEFT = 0,
    DT_TOP = 0,
    DT_CENTER = 0x1,
    DT_RIGHT = 0x2,
    DT_VCENTER = 0x4, // This and the next also place a text of several lines.
    DT_BOTTOM = 0x8,
    DT_WORDBREAK = 0x10,
    DT_SINGLELINE = 0x20, // Without it CR, LF and CR LF end a line.
    DT_EXPANDTABS = 0x40, // Without it a tab is a blank.
    DT_NOCLIP = 0x100,
    DT_NOPREFIX = 0x800,      // Without it "&x" is an underlined x and "&&" an ampersand.
    DT_END_ELLIPSIS = 0x8000, // Each line is cut to the width, but a wrapped text to the height.
    DT_RTLREADING = 0x20000,
    DT_HIDEPREFIX = 0x100000, // The ampersand goes, but nothing is underlined.

    // One line of data in a cell: in the middle of its height, as it stands, and cut with an ellipsis.
    DT_CELL = DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS,
};

// Gives the height of the text.
int32_t ws_draw_text(WsDc dc, std::u16string_view text, const WsRect& rect, uint32_t format);

// What ws_draw_text would cover. The width counts only with DT_WORDBREAK. An empty text has a line's height.
WsSize ws_measure_text(WsFont font, std::u16string_view text, uint32_t format, int32_t width = 0);

// One line as it stands. It is drawn from its top left corner, round which the font's escapement turns it.
void ws_text_out(WsDc dc, WsPoint at, std::u16string_view text);
WsSize ws_text_extent(WsFont font, std::u16string_view text);

// The character after the first single ampersand; 0 when there is none.
char16_t ws_mnemonic(std::u16string_view label);
