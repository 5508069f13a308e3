// What the layer keeps for scripts to read back, without passing it on to the desktop: the mode of a window's
// input method, and what assistive programs would be told. It goes with its window.
#pragma once

#include "ws/ws_window.h"

// --- The input method --------------------------------------------------------------------------------------

constexpr int32_t SHR_IME_LAST_MODE = 11;

int32_t shr_ime_get_mode(WsWindow window);            // 0 at first; -1 for what isn't a window
bool shr_ime_set_mode(WsWindow window, int32_t mode); // It fails for a mode that doesn't exist.

// The desktop's input method composes in a window of its own and hands over only finished text, so no window
// ever has a composition.
inline std::u16string shr_ime_get_composition_text(WsWindow) {
    return {};
}

// --- Accessibility -----------------------------------------------------------------------------------------

struct WsAccessible {
    std::u16string name = {};
    std::u16string description = {};
    int32_t role = 0;
    std::u16string shortcut = {};

    bool operator==(const WsAccessible&) const = default;
};

std::optional<WsAccessible> ws_accessible(WsWindow window); // nothing until it is set
bool ws_set_accessible(WsWindow window, std::optional<WsAccessible> facts);

constexpr int32_t OBJID_WINDOW = 0;
constexpr uint32_t EVENT_OBJECT_NAMECHANGE = 0x800C;
constexpr uint32_t EVENT_OBJECT_DESCRIPTIONCHANGE = 0x800D;
constexpr uint32_t EVENT_OBJECT_ACCELERATORCHANGE = 0x8012;

struct WsAccessibleEvent {
    uint32_t event = 0;
    WsWindow window = 0;
    int32_t object = OBJID_CLIENT;
    int32_t child = 0;

    bool operator==(const WsAccessibleEvent&) const = default;
};

// The log is the process's, and keeps only the latest events. Taking them empties it.
void ws_log_accessible_event(const WsAccessibleEvent& event);
std::vector<WsAccessibleEvent> ws_take_accessible_events();
