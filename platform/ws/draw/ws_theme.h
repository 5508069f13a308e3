// Colours, and the one table that gives the layer its look. No painter has a colour of its own. Nothing here
// loads the graphics module, and any thread may call.
#pragma once

#include <cstdint>

using WsColor = uint32_t; // 0x00BBGGRR

constexpr WsColor WS_NO_COLOR = 0xFFFFFFFF; // Drawing with it draws nothing.

constexpr WsColor ws_rgb(uint8_t red, uint8_t green, uint8_t blue) {
    return red | green << 8 | blue << 16;
}
constexpr uint8_t ws_red(WsColor color) {
    return color & 0xFF;
}
constexpr uint8_t ws_green(WsColor color) {
    return color >> 8 & 0xFF;
}
constexpr uint8_t ws_blue(WsColor color) {
    return color >> 16 & 0xFF;
}

// A colour as designers write it, 0xRRGGBB.
constexpr WsColor ws_hex_color(uint32_t rgb) {
    return ws_rgb(ws_blue(rgb), ws_green(rgb), ws_red(rgb));
}

// The colour that lies `percent` of the way from one to the other.
constexpr WsColor ws_mix(WsColor from, WsColor to, int32_t percent) {
    const auto part = [&](int32_t a, int32_t b) {
        return static_cast<uint8_t>(a + (b - a) * percent / 100);
    };
    return ws_rgb(part(ws_red(from), ws_red(to)), part(ws_green(from), ws_green(to)),
                  part(ws_blue(from), ws_blue(to)));
}

// Scripts know the system colours by these numbers.
enum WsColorIndex : uint32_t {
    COLOR_SCROLLBAR = 0,
    COLOR_BACKGROUND = 1, // the desktop
    COLOR_ACTIVECAPTION = 2,
    COLOR_INACTIVECAPTION = 3,
    COLOR_MENU = 4,
    COLOR_WINDOW = 5,
    COLOR_WINDOWFRAME = 6,
    COLOR_MENUTEXT = 7,
    COLOR_WINDOWTEXT = 8,
    COLOR_CAPTIONTEXT = 9,
    COLOR_ACTIVEBORDER = 10,
    COLOR_INACTIVEBORDER = 11,
    COLOR_APPWORKSPACE = 12,
    COLOR_HIGHLIGHT = 13, // the selection
    COLOR_HIGHLIGHTTEXT = 14,
    COLOR_BTNFACE = 15,
    COLOR_BTNSHADOW = 16,
    COLOR_GRAYTEXT = 17,
    COLOR_BTNTEXT = 18,
    COLOR_INACTIVECAPTIONTEXT = 19,
    COLOR_BTNHIGHLIGHT = 20,
    COLOR_3DDKSHADOW = 21,
    COLOR_3DLIGHT = 22,
    COLOR_INFOTEXT = 23, // tips
    COLOR_INFOBK = 24,
    COLOR_HOTLIGHT = 26, // links
    COLOR_GRADIENTACTIVECAPTION = 27,
    COLOR_GRADIENTINACTIVECAPTION = 28,
    COLOR_MENUHILIGHT = 29,
    COLOR_MENUBAR = 30,
    WS_SYSTEM_COLORS,

    // The theme's own colours, which scripts can't name.
    COLOR_LINE = WS_SYSTEM_COLORS, // hairlines and the outlines of controls
    COLOR_ACCENT,                  // focus, default button, marks, progress
    COLOR_ON_ACCENT,               // what is drawn on the accent
    COLOR_HOVER,                   // behind what the mouse is over
    COLOR_PRESSED,                 // behind what is held down
    COLOR_IDLE_SELECTION,          // the selection of a control without the focus; its text keeps its colour
    COLOR_BUTTON,                  // the face of push buttons
    COLOR_THUMB,                   // of scroll bars
    COLOR_GLYPH,                   // arrows and the marks of caption buttons
    COLOR_DANGER,                  // the stop sign, and the close button under the mouse
    COLOR_WARNING,
    WS_THEME_COLORS
};

constexpr int32_t WS_CORNER_RADIUS = 3;

WsColor ws_color(WsColorIndex index);

// For numbers from outside: black for one that isn't a system colour.
WsColor ws_system_color(uint32_t index);

// Changes the table and nothing else; telling the windows is the caller's business.
void ws_set_color(WsColorIndex index, WsColor color);
void ws_reset_colors();
