// The one guard around code that isn't ours. It catches the hardware faults of the calling thread, an
// overflow of its stack included, and C++ exceptions; faults outside a guard go to whoever handled them
// before.
//
// After a fault the frames inside the guard are given up without running their destructors: what is guarded
// must own nothing. Guards nest.
#pragma once

#include <optional>
#include <string>

struct OsFault {
    int signal;          // 0: a C++ exception
    const void* address; // that couldn't be reached, or of the instruction
    std::string text{};  // what a C++ exception tells of itself, if anything
};

[[nodiscard]] std::optional<OsFault> os_run_guarded(void (*body)(void* data), void* data);

template <class Body>
[[nodiscard]] std::optional<OsFault> os_run_guarded(Body body) {
    return os_run_guarded([](void* data) { (*static_cast<Body*>(data))(); }, &body);
}
