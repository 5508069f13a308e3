#include "ws/dialogs/ws_dialog_door.h"

#include "os/os_assert.h"

#include <mutex>
#include <utility>

namespace {

std::mutex door_mutex; // Nothing is called while it is held.
WsDialogDoor* open_door = nullptr;

} // namespace

WsDialogDoor::WsDialogDoor() {
    const std::lock_guard lock(door_mutex);
    KX_ASSERT(!open_door);
    open_door = this;
}

WsDialogDoor::~WsDialogDoor() {
    const std::lock_guard lock(door_mutex);
    open_door = nullptr;
}

void WsDialogDoor::answer_next(WsDialogAnswer answer) {
    const std::lock_guard lock(door_mutex);
    answers_.push_back(std::move(answer));
}

std::vector<WsDialogRequest> WsDialogDoor::requests() {
    const std::lock_guard lock(door_mutex);
    return std::exchange(requests_, {});
}

std::optional<WsDialogAnswer> WsDialogDoor::ask(WsDialogRequest request) {
    const std::lock_guard lock(door_mutex);
    if (!open_door)
        return std::nullopt;
    open_door->requests_.push_back(std::move(request));
    if (open_door->answers_.empty())
        return std::nullopt;
    const WsDialogAnswer answer = open_door->answers_.front();
    open_door->answers_.pop_front();
    return answer;
}
