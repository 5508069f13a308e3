/*
 * Keeps two values for a window, an input mode and optional accessibility facts, in a Stored
 * object attached to it, and a log of accessibility events for the whole process. The window
 * functions go through get and set, which fetch the attachment first and take the lock only to
 * touch the member. The log is filled and emptied under that same lock.
 */
#include "ws/ws_stored_state.h"

#include "ws/core/ws_state.h"

namespace {

// Its members are under the layer's lock.
struct Stored {
    int32_t input_mode = 0;
    std::optional<WsAccessible> accessible;
};

template <typename Value>
Value get(WsWindow window, Value Stored::*member, Value otherwise) {
    const auto stored = ws_attached<Stored>(window);
    const auto lock = ws_lock();
    return stored ? (*stored).*member : otherwise;
}

template <typename Value>
bool set(WsWindow window, Value Stored::*member, Value value) {
    const auto stored = ws_attached<Stored>(window);
    const auto lock = ws_lock();
    if (stored)
        (*stored).*member = std::move(value);
    return stored != nullptr;
}

std::deque<WsAccessibleEvent>& event_log() {
    static auto& events = *new std::deque<WsAccessibleEvent>; // Threads may outlive the process's statics.
    return events;
}

} // namespace

int32_t shr_ime_get_mode(WsWindow window) {
    // Valid modes start at 0, so -1 can only mean that the window has no stored state to ask.
    return get(window, &Stored::input_mode, -1);
}

bool shr_ime_set_mode(WsWindow window, int32_t mode) {
    return mode >= 0 && mode <= SHR_IME_LAST_MODE && set(window, &Stored::input_mode, mode);
}

std::optional<WsAccessible> ws_accessible(WsWindow window) {
    return get(window, &Stored::accessible, {});
}

bool ws_set_accessible(WsWindow window, std::optional<WsAccessible> facts) {
    return set(window, &Stored::accessible, std::move(facts));
}

void ws_log_accessible_event(const WsAccessibleEvent& event) {
    constexpr size_t KEPT = 256;
    const auto lock = ws_lock();
    // At 256 entries the oldest makes room, so a log that nobody takes stays bounded.
    if (event_log().size() == KEPT)
        event_log().pop_front();
    event_log().push_back(event);
}

std::vector<WsAccessibleEvent> ws_take_accessible_events() {
    const auto lock = ws_lock();
    // The exchange leaves an empty log behind, so an event is handed out once.
    const std::deque<WsAccessibleEvent> taken = std::exchange(event_log(), {});
    return {taken.begin(), taken.end()};
}
