/*
 * Reads a system clock and converts its seconds and nanoseconds into ticks of that clock's
 * frequency, unless a replacement function is set, which then answers instead.
 */
#include "os/os_clock.h"

#include <atomic>
#include <ctime>

namespace {

std::atomic<uint64_t (*)()> replacement;

template <OsClock CLOCK, clockid_t ID>
uint64_t read_ticks() {
    constexpr uint64_t FREQUENCY = os_clock_frequency(CLOCK);
    // At 10,000,000 ticks a second a tick is 100 ns: 2 s and 350 ns give 20,000,003, the rest
    // being cut off.
    constexpr uint64_t NANOSECONDS_PER_TICK = 1'000'000'000 / FREQUENCY;
    timespec now = {};
    clock_gettime(ID, &now);
    return static_cast<uint64_t>(now.tv_sec) * FREQUENCY +
           static_cast<uint64_t>(now.tv_nsec) / NANOSECONDS_PER_TICK;
}

} // namespace

uint64_t os_clock_read(OsClock clock) {
    if (const auto read = replacement.load(std::memory_order_relaxed)) [[unlikely]]
        return read();
    switch (clock) {
    case OsClock::Process: return read_ticks<OsClock::Process, CLOCK_PROCESS_CPUTIME_ID>();
    case OsClock::Thread: return read_ticks<OsClock::Thread, CLOCK_THREAD_CPUTIME_ID>();
    default: return read_ticks<OsClock::Steady, CLOCK_MONOTONIC>();
    }
}

void os_replace_clocks(uint64_t (*read)()) {
    replacement = read;
}
