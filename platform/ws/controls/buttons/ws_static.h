// The class "static": it shows its text, broken into lines, and the mouse goes through it.
#pragma once

#include <cstdint>

constexpr char16_t WS_STATIC_CLASS[] = u"static";

constexpr uint32_t SS_LEFT = 0x0000;
constexpr uint32_t SS_CENTER = 0x0001;
constexpr uint32_t SS_RIGHT = 0x0002;
constexpr uint32_t SS_WHITERECT = 0x0006; // It has the colour of windows, and shows no text.
constexpr uint32_t SS_TYPEMASK = 0x001F;
constexpr uint32_t SS_NOPREFIX = 0x0080;    // An ampersand is shown as it is.
constexpr uint32_t SS_CENTERIMAGE = 0x0200; // The text is one line, in the middle of the height.
constexpr uint32_t SS_ENDELLIPSIS = 0x4000; // The text is one line, cut with an ellipsis.
