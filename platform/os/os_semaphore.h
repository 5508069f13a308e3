// A counting semaphore whose waits can time out. It starts with all of its units, and never has more.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

class OsSemaphore {
public:
    explicit OsSemaphore(uint32_t units) : maximum_(units), free_(units) {}

    // False when no unit became free in that time.
    bool take(std::chrono::milliseconds timeout) {
        std::unique_lock lock(mutex_);
        if (!given_back_.wait_for(lock, timeout, [this] { return free_ > 0; }))
            return false;
        --free_;
        return true;
    }

    // False when none was taken.
    bool give_back() {
        const std::lock_guard lock(mutex_);
        if (free_ == maximum_)
            return false;
        ++free_;
        given_back_.notify_one();
        return true;
    }

private:
    const uint32_t maximum_;
    uint32_t free_;
    std::mutex mutex_;
    std::condition_variable given_back_;
};
