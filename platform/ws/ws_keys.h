// The numbers of keys and mouse buttons. Letters and digits have those of their capital ASCII characters.
#pragma once

#include <cstdint>

enum WsKey : uint32_t {
    VK_LBUTTON = 0x01,
    VK_RBUTTON = 0x02,
    VK_MBUTTON = 0x04,
    VK_BACK = 0x08,
    VK_TAB = 0x09,
    VK_CLEAR = 0x0C,
    VK_RETURN = 0x0D,
    VK_SHIFT = 0x10,
    VK_CONTROL = 0x11,
    VK_MENU = 0x12, // Alt
    VK_PAUSE = 0x13,
    VK_CAPITAL = 0x14,
    VK_ESCAPE = 0x1B,
    VK_SPACE = 0x20,
    VK_PRIOR = 0x21,
    VK_NEXT = 0x22,
    VK_END = 0x23,
    VK_HOME = 0x24,
    VK_LEFT = 0x25,
    VK_UP = 0x26,
    VK_RIGHT = 0x27,
    VK_DOWN = 0x28,
    VK_SNAPSHOT = 0x2C,
    VK_INSERT = 0x2D,
    VK_DELETE = 0x2E,
    VK_APPS = 0x5D,
    VK_NUMPAD0 = 0x60, // up to VK_NUMPAD0 + 9
    VK_MULTIPLY = 0x6A,
    VK_ADD = 0x6B,
    VK_SUBTRACT = 0x6D,
    VK_DECIMAL = 0x6E,
    VK_DIVIDE = 0x6F,
    VK_F1 = 0x70, // up to VK_F1 + 23
    VK_F2,
    VK_F3,
    VK_F4,
    VK_F5,
    VK_F6,
    VK_F7,
    VK_F8,
    VK_F9,
    VK_F10,
    VK_F11,
    VK_F12,
    VK_NUMLOCK = 0x90,
    VK_SCROLL = 0x91,
    VK_SEMICOLON = 0xBA,
    VK_EQUAL = 0xBB,
    VK_COMMA = 0xBC,
    VK_DASH = 0xBD,
    VK_PERIOD = 0xBE,
    VK_SLASH = 0xBF,
    VK_BACKQUOTE = 0xC0,
    VK_LEFTBRACKET = 0xDB,
    VK_BACKSLASH = 0xDC,
    VK_RIGHTBRACKET = 0xDD,
    VK_QUOTE = 0xDE,
};
constexpr uint32_t WS_KEY_COUNT = 256;

// The lparam of a key's message.
constexpr uint32_t WS_KEY_WITH_ALT = 1u << 29;
constexpr uint32_t WS_KEY_WAS_DOWN = 1u << 30;
constexpr uint32_t WS_KEY_RELEASED = 1u << 31;

// The wparam of a mouse message.
constexpr uint32_t MK_LBUTTON = 0x01;
constexpr uint32_t MK_RBUTTON = 0x02;
constexpr uint32_t MK_SHIFT = 0x04;
constexpr uint32_t MK_CONTROL = 0x08;
constexpr uint32_t MK_MBUTTON = 0x10;

constexpr int32_t WS_WHEEL_NOTCH = 120; // the distance of one notch away from the user
constexpr int32_t WS_WHEEL_LINES = 3;   // how far a notch scrolls

enum class WsButton { Left, Right, Middle };

struct WsModifiers {
    bool shift = false;
    bool control = false;
    bool alt = false;

    bool operator==(const WsModifiers&) const = default;
};
