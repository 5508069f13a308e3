/*
 * Takes an exclusive lock on a file or folder by trying without blocking and sleeping between the
 * attempts, so that the wait can end. OsTurn does this in its constructor, keeps the outcome as
 * its state, and unlocks in its destructor only what it holds.
 */
#include "os/os_turn.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

OsLockState os_wait_for_lock(const std::function<bool()>& try_lock, uint32_t patience_ms,
                             std::chrono::microseconds longest_pause) {
    std::chrono::microseconds pause{50};
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(patience_ms);
    while (!try_lock()) {
        // These errors mean that another try may succeed, so `try_lock` must leave its own errno
        // behind when it fails.
        if (errno != EWOULDBLOCK && errno != EACCES && errno != EINTR)
            return OsLockState::Unknown;
        if (std::chrono::steady_clock::now() >= end)
            return OsLockState::Taken;
        std::this_thread::sleep_for(pause);
        // The pauses for a turn grow as 50, 100, 200 and so on to 3200 microseconds, then stay at
        // 4000.
        pause = std::min(2 * pause, longest_pause);
    }
    return OsLockState::Held;
}

static OsLockState lock(int descriptor, uint32_t patience_ms) {
    constexpr std::chrono::milliseconds LONGEST_PAUSE{4}; // Many may be waiting.
    return os_wait_for_lock([descriptor] { return flock(descriptor, LOCK_EX | LOCK_NB) == 0; }, patience_ms,
                            LONGEST_PAUSE);
}

OsTurn::OsTurn(int open_file, uint32_t patience_ms)
    : descriptor_(open_file), is_own_(false), state_(lock(descriptor_, patience_ms)) {}

// `descriptor_` is declared before `state_`, so the folder is open before it is locked. If opening
// fails, flock rejects -1 and the state is Unknown.
OsTurn::OsTurn(const std::string& folder, uint32_t patience_ms)
    : descriptor_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)), is_own_(true),
      state_(lock(descriptor_, patience_ms)) {}

OsTurn::~OsTurn() {
    // Unlocking and closing may change errno, which the caller may still want to read after his
    // turn.
    const int error = errno;
    if (state_ == OsLockState::Held)
        flock(descriptor_, LOCK_UN);
    if (is_own_ && descriptor_ >= 0)
        close(descriptor_);
    errno = error;
}
