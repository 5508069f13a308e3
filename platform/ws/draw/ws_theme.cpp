/*
 * Keeps the standard colours in a table built at compile time, and beside it a table of changes
 * made while running. A lookup combines the two by exclusive or, so a change of zero means the
 * standard colour, and resetting is storing zeros. The entries are atomic and independent of each
 * other, so no lock is needed.
 */
#include "ws/draw/ws_theme.h"

#include <array>
#include <atomic>

namespace {

constexpr uint32_t PAPER = 0xFFFFFF;
constexpr uint32_t FACE = 0xF3F4F6;
constexpr uint32_t TEXT = 0x1F2328;
constexpr uint32_t GREY_TEXT = 0x8A9099;
constexpr uint32_t LINE = 0xC9CED6;
constexpr uint32_t ACCENT = 0x2563EB;
constexpr uint32_t HOVER = 0xE8EEF9;
constexpr uint32_t CAPTION = 0xDCE5F5;

// The order of the rows is free, as each goes to its own index. An index without a row, such as
// 25, stays 0, which is black.
constexpr struct {
    WsColorIndex index;
    uint32_t rgb;
} THEME[] = {
    {COLOR_SCROLLBAR, FACE},
    {COLOR_BACKGROUND, 0x5B6B82},
    {COLOR_ACTIVECAPTION, CAPTION},
    {COLOR_INACTIVECAPTION, FACE},
    {COLOR_MENU, PAPER},
    {COLOR_WINDOW, PAPER},
    {COLOR_WINDOWFRAME, GREY_TEXT},
    {COLOR_MENUTEXT, TEXT},
    {COLOR_WINDOWTEXT, TEXT},
    {COLOR_CAPTIONTEXT, TEXT},
    {COLOR_ACTIVEBORDER, CAPTION},
    {COLOR_INACTIVEBORDER, FACE},
    {COLOR_APPWORKSPACE, 0xDDE1E7},
    {COLOR_HIGHLIGHT, ACCENT},
    {COLOR_HIGHLIGHTTEXT, PAPER},
    {COLOR_BTNFACE, FACE},
    {COLOR_BTNSHADOW, 0xA0A6B0},
    {COLOR_GRAYTEXT, GREY_TEXT},
    {COLOR_BTNTEXT, TEXT},
    {COLOR_INACTIVECAPTIONTEXT, GREY_TEXT},
    {COLOR_BTNHIGHLIGHT, PAPER},
    {COLOR_3DDKSHADOW, 0x6B727C},
    {COLOR_3DLIGHT, 0xE5E7EB},
    {COLOR_INFOTEXT, TEXT},
    {COLOR_INFOBK, PAPER},
    {COLOR_HOTLIGHT, ACCENT},
    {COLOR_GRADIENTACTIVECAPTION, CAPTION},
    {COLOR_GRADIENTINACTIVECAPTION, FACE},
    {COLOR_MENUHILIGHT, HOVER},
    {COLOR_MENUBAR, FACE},
    {COLOR_LINE, LINE},
    {COLOR_ACCENT, ACCENT},
    {COLOR_ON_ACCENT, PAPER},
    {COLOR_HOVER, HOVER},
    {COLOR_PRESSED, 0xD3DEF3},
    {COLOR_IDLE_SELECTION, 0xDDE3EC},
    {COLOR_BUTTON, PAPER},
    {COLOR_THUMB, 0xB4BAC4},
    {COLOR_GLYPH, 0x505862},
    {COLOR_DANGER, 0xDC2626},
    {COLOR_WARNING, 0xF5B014},
};

constexpr auto STANDARD_COLORS = [] {
    std::array<WsColor, WS_THEME_COLORS> colors = {};
    for (const auto& row : THEME)
        colors[row.index] = ws_hex_color(row.rgb);
    return colors;
}();

// Each holds the bits in which the colour differs from the standard one, so the table needs no setting up.
std::atomic<WsColor> changes[WS_THEME_COLORS];

} // namespace

WsColor ws_color(WsColorIndex index) {
    return index < WS_THEME_COLORS ? STANDARD_COLORS[index] ^ changes[index].load(std::memory_order_relaxed)
                                   : 0;
}

WsColor ws_system_color(uint32_t index) {
    return index < WS_SYSTEM_COLORS ? ws_color(WsColorIndex{index}) : 0;
}

void ws_set_color(WsColorIndex index, WsColor color) {
    // If the standard is 0xFFFFFF and the new colour 0x0000FF, 0xFFFF00 is stored, and the lookup
    // turns it back into 0x0000FF.
    if (index < WS_THEME_COLORS)
        changes[index] = STANDARD_COLORS[index] ^ color;
}

void ws_reset_colors() {
    // Entry by entry, so another thread may meanwhile see some colours reset and others not.
    for (std::atomic<WsColor>& change : changes)
        change = 0;
}
