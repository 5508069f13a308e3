/*
 * Pairs a flag, which says whether an event is set, with an eventfd that only wakes `poll`. `set`
 * raises the flag and then rings; `os_wait` looks at the flags, sleeps until a bell or the time
 * limit, empties the bells and looks again.
 */
#include "os/os_event.h"

#include "os/os_thread.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <vector>

// Several waiters may see one ring; without EFD_NONBLOCK the slower one would hang in its read.
OsEvent::OsEvent() : bell_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

OsEvent::~OsEvent() {
    if (bell_ >= 0)
        close(bell_);
}

void OsEvent::set() {
    if (!is_set_.exchange(true))
        eventfd_write(bell_, 1);
}

int32_t os_wait(std::span<OsEvent* const> events, uint32_t ms) {
    constexpr uint32_t LOOK_INTERVAL_MS = 10; // at an event without a bell
    const uint32_t start = os_tick_ms();
    uint32_t longest = OS_FOREVER;
    std::vector<pollfd> bells;
    for (const OsEvent* event : events) {
        bells.push_back({event->bell_, POLLIN, 0}); // The system passes over the number -1.
        if (event->bell_ < 0)
            longest = LOOK_INTERVAL_MS;
    }
    // A bell can still ring for an event that was taken: only the flags count.
    for (;;) {
        if (const auto set = std::ranges::find_if(events, &OsEvent::take); set != events.end())
            return static_cast<int32_t>(set - events.begin());
        const uint32_t waited = os_tick_ms() - start;
        if (ms != OS_FOREVER && waited >= ms)
            return OS_WAIT_TIMEOUT;
        const uint32_t pause = std::min(longest, ms == OS_FOREVER ? OS_FOREVER : ms - waited);
        const int limit = pause == OS_FOREVER ? -1 : static_cast<int>(std::min<uint32_t>(pause, INT_MAX));
        if (poll(bells.data(), bells.size(), limit) < 0 && errno != EINTR)
            return OS_WAIT_FAILED;
        // The bells are emptied before the flags are looked at again: the other way round, a set
        // in between would lose its ring, and the wait would sleep on.
        for (const pollfd& bell : bells) {
            if (eventfd_t rings; bell.revents)
                eventfd_read(bell.fd, &rings);
        }
    }
}
