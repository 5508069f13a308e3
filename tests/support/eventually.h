// How a test waits for what another thread or process does.
#pragma once

#include <chrono>
#include <functional>
#include <thread>

// Asks until the answer is yes; false when that hasn't come after a long time.
inline bool eventually(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(2);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}
