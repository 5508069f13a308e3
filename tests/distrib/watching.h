// What other threads do, and what they leave behind.
#pragma once

#include "os/os_socket.h"
#include "support/eventually.h"

#include <filesystem>
#include <functional>
#include <thread>

inline size_t open_descriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

inline size_t running_threads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}
