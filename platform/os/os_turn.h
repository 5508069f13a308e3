// Turns at a file or a folder, which the engine's programs take by locking it for a moment.
//
// Whoever can read a file can lock it, for as long as he likes, and some file systems have no locks. So the
// wait has an end, and who hasn't got his turn then decides whether he goes on without it. Nobody who only
// reads takes one.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

enum class OsLockState {
    Held,
    Taken,   // by somebody else, all the time
    Unknown, // to the file system, or the file isn't open
};

constexpr uint32_t OS_LOCK_PATIENCE_MS = 1000;
constexpr uint32_t OS_WRITER_PATIENCE_MS = 30'000; // for one of ours whose disk is slow

// Tries again while `try_lock` fails since somebody else has the lock.
OsLockState os_wait_for_lock(const std::function<bool()>& try_lock, uint32_t patience_ms,
                             std::chrono::microseconds longest_pause);

class OsTurn {
public:
    explicit OsTurn(int open_file, uint32_t patience_ms = OS_LOCK_PATIENCE_MS);
    explicit OsTurn(const std::string& folder, uint32_t patience_ms = OS_LOCK_PATIENCE_MS);
    ~OsTurn();
    OsTurn(const OsTurn&) = delete;

    OsLockState state() const { return state_; }

private:
    const int descriptor_;
    const bool is_own_; // It is closed at the end.
    const OsLockState state_;
};
