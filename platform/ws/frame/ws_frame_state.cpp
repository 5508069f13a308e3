/*
 * Keeps a WsFrameState for each window that needs one, attached to the window and guarded by a
 * mutex of its own. Readers get a copy, and writers pass a function that runs under the lock. The
 * hot and pressed parts go through set_part(), which asks for a repaint only once the lock is
 * free.
 */
#include "ws/frame/ws_frame_state.h"

#include "ws/frame/ws_frame_border.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/ws_paint.h"

#include <mutex>

namespace {

struct Attachment {
    ~Attachment() {
        ws_drop_menu(state.menu);
        ws_drop_menu(state.system_menu);
    }

    std::mutex mutex;
    WsFrameState state;
};

void set_part(WsWindow window, WsFramePart WsFrameState::*role, WsFramePart part) {
    // For a dead window the change doesn't run, so `before` still equals `part` and nothing is
    // invalidated.
    WsFramePart before = part;
    ws_change_frame(window, [&](WsFrameState& state) { before = std::exchange(state.*role, part); });
    if (before == part)
        return;
    // The parts of a scroll bar control lie in its client area.
    if (before.hit == HTCLIENT || part.hit == HTCLIENT)
        ws_invalidate(window);
    else
        ws_invalidate_frame(window);
}

} // namespace

WsFrameState ws_frame_state(WsWindow window) {
    const std::shared_ptr<Attachment> attached = ws_attached_if_any<Attachment>(window);
    // A window that has nothing attached reads as the defaults.
    if (!attached)
        return {};
    const std::lock_guard lock(attached->mutex);
    return attached->state;
}

bool ws_change_frame(WsWindow window, const std::function<void(WsFrameState&)>& change) {
    const std::shared_ptr<Attachment> attached = ws_attached<Attachment>(window);
    if (!attached)
        return false;
    const std::lock_guard lock(attached->mutex);
    change(attached->state);
    return true;
}

void ws_set_hot_part(WsWindow window, WsFramePart part) {
    set_part(window, &WsFrameState::hot, part);
}

void ws_set_pressed_part(WsWindow window, WsFramePart part) {
    set_part(window, &WsFrameState::pressed, part);
}
