#include "ws/ws_state.h"

#include <algorithm>
#include <utility>

namespace {

std::vector<WsClass>& classes() {
    static auto& all = *new std::vector<WsClass>; // threads may outlive the process's statics
    return all;
}

const WsClass* find_class(const std::u16string& name) {
    const auto found = std::ranges::find(classes(), name, &WsClass::name);
    return found == classes().end() ? nullptr : &*found;
}

WsWindow add_window(const WsCreation& creation) {
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    const WsClass* type = find_class(creation.class_name);
    if (!type)
        return 0;
    queue.windows.push_back(
        {0, &queue, type->procedure, creation.title, std::vector<uintptr_t>(type->words)});
    const WsWindow window = queue.windows.back().handle =
        os_handle_open(OsHandleKind::Window, &queue.windows.back());
    if (!window)
        queue.windows.pop_back();
    return window;
}

bool begin_ending(WsWindow window, const WsQueue& queue) {
    const auto lock = ws_lock();
    WsWindowRecord* record = ws_find_window(window);
    return record && record->queue == &queue && !std::exchange(record->ending, true);
}

uintptr_t* find_word(WsWindow window, uint32_t index) {
    WsWindowRecord* record = ws_find_window(window);
    return record && index < record->words.size() ? &record->words[index] : nullptr;
}

} // namespace

bool ws_register_class(const WsClass& window_class) {
    const auto lock = ws_lock();
    if (find_class(window_class.name))
        return false;
    classes().push_back(window_class);
    return true;
}

WsWindow ws_create_window(const WsCreation& creation) {
    const WsWindow window = add_window(creation);
    if (ws_send(window, WM_CREATE, 0, reinterpret_cast<intptr_t>(&creation)) == -1)
        ws_destroy_window(window);
    return ws_window_thread(window) == OS_NO_THREAD ? 0 : window;
}

bool ws_destroy_window(WsWindow window) {
    WsQueue& queue = ws_own_queue();
    if (!begin_ending(window, queue))
        return false;
    ws_send(window, WM_DESTROY);
    ws_send(window, WM_NCDESTROY);

    const auto lock = ws_lock();
    os_handle_close(window, OsHandleKind::Window);
    std::erase_if(queue.posted, [=](const WsMessage& message) { return message.window == window; });
    std::erase_if(queue.timers, [=](const WsTimer& timer) { return timer.window == window; });
    std::erase_if(queue.windows, [=](const WsWindowRecord& record) { return record.handle == window; });
    return true;
}

uint32_t ws_window_thread(WsWindow window) {
    const auto lock = ws_lock();
    const WsWindowRecord* record = ws_find_window(window);
    return record ? record->queue->thread : OS_NO_THREAD;
}

uintptr_t ws_window_word(WsWindow window, uint32_t index) {
    const auto lock = ws_lock();
    const uintptr_t* word = find_word(window, index);
    return word ? *word : 0;
}

bool ws_set_window_word(WsWindow window, uint32_t index, uintptr_t value) {
    const auto lock = ws_lock();
    uintptr_t* word = find_word(window, index);
    if (word)
        *word = value;
    return word;
}

intptr_t ws_default_proc(WsWindow window, uint32_t number, uintptr_t, intptr_t) {
    if (number == WM_CLOSE)
        ws_destroy_window(window);
    return 0;
}
