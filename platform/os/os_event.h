// Events: how one thread wakes another. An event stays set until a wait takes it; several sets count as one,
// and release one waiter. Waits rest on file descriptors, so that a display's connection can join them.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

class OsEvent {
public:
    OsEvent();
    ~OsEvent(); // nobody sets it or waits for it any more
    OsEvent(const OsEvent&) = delete;
    OsEvent& operator=(const OsEvent&) = delete;

    void set();
    bool take() { return is_set_.exchange(false); } // without waiting

private:
    friend int32_t os_wait(std::span<OsEvent* const> events, uint32_t ms);

    std::atomic<bool> is_set_ = false;
    const int bell_; // rung when the event becomes set; -1 when the process had no descriptor left
};

constexpr uint32_t OS_FOREVER = 0xFFFFFFFF;
constexpr int32_t OS_WAIT_TIMEOUT = -1;
constexpr int32_t OS_WAIT_FAILED = -2; // errno tells why

// The index of the first event that is set, which it takes; or one of the two above.
int32_t os_wait(std::span<OsEvent* const> events, uint32_t ms);
