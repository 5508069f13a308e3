/*
 * Runs a drag within one thread, from the capture of the mouse to the drop or cancel. Windows
 * carry their drop target as a property, and each mouse or key message makes the drag look up the
 * target under the pointer, tell it what happens, and ask the source whether to go on. The target
 * narrows the effect that the source allows. When the loop ends, the last target gets either Drop
 * or DragLeave.
 */
#include "com/com_drag.h"

#include "os/os_thread.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

constexpr char16_t TARGET_PROPERTY[] = u"ComDropTarget";

// The nearest window with a target wins, going from the one under the pointer up through its
// parents. The property is a bare pointer, so one set by a window of another thread is not used.
Counted<IDropTarget> target_at(WsPoint point) {
    for (WsWindow window = ws_window_at(point); window; window = ws_parent(window)) {
        if (const uintptr_t target = ws_property(window, TARGET_PROPERTY))
            return ws_window_thread(window) == os_thread_id() ? reinterpret_cast<IDropTarget*>(target)
                                                              : nullptr;
    }
    return nullptr;
}

uint32_t keys_down() {
    const auto bit = [](uint32_t key, uint32_t flag) {
        return ws_key_is_down(key) ? flag : 0;
    };
    return bit(VK_LBUTTON, MK_LBUTTON) | bit(VK_RBUTTON, MK_RBUTTON) | bit(VK_SHIFT, MK_SHIFT) |
           bit(VK_CONTROL, MK_CONTROL);
}

struct Drag {
    Counted<IDataObject> data;
    Counted<IDropSource> source;
    uint32_t allowed;
    Counted<IDropTarget> target = {};
    uint32_t effect = DROPEFFECT_NONE;
    int32_t outcome = S_OK;
    uint32_t keys = 0; // Keys and pointer are as they were at the last input.
    WsPoint point = {};

    // A change of window tells the old target of the leaving before the new one of the entering.
    // The target starts from all allowed effects each time, so an earlier refusal doesn't stick.
    void follow(bool escape) {
        keys = keys_down();
        point = ws_message_position();
        const Counted<IDropTarget> under = target_at(point);
        effect = allowed;
        if (under == target) {
            note(com_invoke(target, &IDropTarget::DragOver, keys, point, &effect));
        } else {
            com_invoke(std::exchange(target, under), &IDropTarget::DragLeave);
            note(com_invoke(target, &IDropTarget::DragEnter, data.get(), keys, point, &effect));
        }
        if (com_invoke(source, &IDropSource::GiveFeedback, effect) != S_OK)
            ws_set_cursor(ws_stock_cursor(effect ? IDC_ARROW : IDC_NO));
        outcome = com_invoke(source, &IDropSource::QueryContinueDrag, escape, keys);
    }

    // If copy and move are allowed and a target answers link, nothing is left. A failed call also
    // means no effect.
    void note(int32_t result) { effect &= result < 0 ? DROPEFFECT_NONE : allowed; }
};

} // namespace

// The property doesn't count as a reference, so the target must stay alive until it is removed
// with null.
void com_set_drop_target(WsWindow window, IDropTarget* target) {
    if (target)
        ws_set_property(window, TARGET_PROPERTY, reinterpret_cast<uintptr_t>(target));
    else
        ws_remove_property(window, TARGET_PROPERTY);
}

int32_t com_drag(WsWindow window, IDataObject* data, IDropSource* source, uint32_t allowed,
                 uint32_t* effect) {
    Drag drag = {data, source, allowed};
    const auto takes = [&](const WsMessage& message) {
        const bool is_input = (message.number >= WM_MOUSEFIRST && message.number <= WM_MOUSELAST) ||
                              (message.number >= WM_KEYFIRST && message.number <= WM_KEYLAST);
        if (is_input && drag.outcome == S_OK)
            drag.follow(message.number == WM_KEYDOWN && message.wparam == VK_ESCAPE);
        return is_input;
    };
    ws_set_capture(window);
    // The target already under the pointer is entered at once, without waiting for the first
    // input.
    drag.follow(false);
    // Losing the capture also ends the loop. The outcome is then still S_OK, which counts as a
    // cancel below.
    ws_run_until([&] { return drag.outcome != S_OK || ws_capture() != window; }, takes);
    if (ws_capture() == window)
        ws_release_capture();

    const bool is_dropped = drag.outcome == DRAGDROP_S_DROP;
    // A drop where the target takes nothing becomes a DragLeave, yet the result is still
    // DRAGDROP_S_DROP, with no effect.
    if (is_dropped && drag.effect) {
        // The target decides anew at the drop, so its answer to the last movement must not limit
        // it.
        drag.effect = allowed;
        drag.note(com_invoke(drag.target, &IDropTarget::Drop, data, drag.keys, drag.point, &drag.effect));
    } else {
        drag.effect = DROPEFFECT_NONE;
        com_invoke(drag.target, &IDropTarget::DragLeave);
    }
    *effect = drag.effect;
    return is_dropped ? DRAGDROP_S_DROP : DRAGDROP_S_CANCEL;
}
