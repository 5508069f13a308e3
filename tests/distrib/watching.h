// What other threads do, and what they leave behind.
#pragma once

#include "os/os_socket.h"

#include <filesystem>
#include <functional>
#include <thread>

inline bool eventually(const std::function<bool()>& condition) {
    for (const OsDeadline deadline(120'000); !condition();
         std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
        if (!deadline.remaining())
            return false;
    }
    return true;
}

inline size_t open_descriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

inline size_t running_threads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}
