// The class "KXTooltips16_100": one pop-up that shows the tips of any number of tools. A tool is a rectangle
// of a window, or a whole window. Its tip appears when the pointer has rested on it, and goes when the
// pointer leaves, a button is pressed, or some seconds have passed. The times stand at the head of
// ws_tooltip.cpp.
#pragma once

#include "ws/ws_records.h"

constexpr char16_t WS_TOOLTIP_CLASS[] = u"KXTooltips16_100";

constexpr uint32_t TTS_ALWAYSTIP = 0x01; // Tips are also shown for a window that isn't active.
constexpr uint32_t TTS_NOPREFIX = 0x02;  // Ampersands are shown as they are.

constexpr uint32_t TTF_IDISHWND = 0x01; // The id is a window, and all of that is the tool.
constexpr uint32_t TTF_SUBCLASS = 0x10; // The tip watches the mouse itself, and needs no TTM_RELAYEVENT.

// As a tool's text, it has the tool's window asked by TTN_NEEDTEXT each time.
inline const char16_t* const WS_ASK_FOR_TIP = reinterpret_cast<const char16_t*>(-1);

// A tool is known by its window and its id.
struct WsToolInfo {
    uint32_t flags = 0;
    WsWindow window = 0; // It gets the notifications, with the tool's id.
    uint32_t id = 0;
    WsRect rect = {};
    const char16_t* text = nullptr; // It is copied.
};

// Unless more is said, lparam is a WsToolInfo and the answer tells whether there is such a tool.
enum WsTooltipMessage : uint32_t {
    TTM_ACTIVATE = 0x0401,   // wparam: tips are shown
    TTM_RELAYEVENT = 0x0407, // lparam: a WsMessage; only those of the mouse count
    TTM_GETTOOLCOUNT = 0x040D,
    TTM_SETMAXTIPWIDTH = 0x0418, // lparam: the width at which texts are broken
    TTM_POP = 0x041C,            // It hides the tip.
    TTM_ADDTOOL = 0x0432,        // It replaces a tool of the same window and id.
    TTM_DELTOOL = 0x0433,
    TTM_NEWTOOLRECT = 0x0434,
    TTM_GETTOOLINFO = 0x0435, // It fills in the flags and the rectangle.
    TTM_UPDATETIPTEXT = 0x0439,
    // It needs no tool: the text is shown at once and for some seconds, under the rectangle of the screen.
    TTM_SHOWTEXT = 0x0440,
};

// The codes of WM_NOTIFY.
constexpr int32_t TTN_SHOW = -521;
constexpr int32_t TTN_POP = -522;
constexpr int32_t TTN_NEEDTEXT = -530;

// The record of TTN_NEEDTEXT. The receiver fills the buffer, or points `text` at a longer text of his own.
struct WsTipText {
    WsNotify head = {};
    const char16_t* text = nullptr;
    char16_t buffer[80] = {};
};
