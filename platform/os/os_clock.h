// Clocks for measuring. Each counts from a moment of its own, so only differences mean anything.
#pragma once

#include <cstdint>

enum class OsClock {
    Steady,  // It runs whatever the program does.
    Process, // The processor time of the process or the thread, in the program and in the kernel.
    Thread,
};

constexpr uint64_t os_clock_frequency(OsClock clock) {
    return clock == OsClock::Steady ? 1'000'000'000 : 10'000'000;
}
uint64_t os_clock_read(OsClock clock);

// A test's function answers for all clocks until it is replaced by null.
void os_replace_clocks(uint64_t (*read)());
