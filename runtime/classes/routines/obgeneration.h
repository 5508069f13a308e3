// What a session remembers of the routines that its calls have found is good for one generation of the
// process's code. Whoever frees or replaces p-code, a virtual table or a group begins the next one.
#pragma once

#include <atomic>
#include <cstdint>

inline std::atomic<uint64_t> ob_generation_count = 0;

inline uint64_t ob_code_generation() {
    return ob_generation_count.load(std::memory_order_relaxed);
}
inline void ob_next_code_generation() {
    ob_generation_count.fetch_add(1, std::memory_order_relaxed);
}

// Runtime classes are made, and references to classes resolved, on first use. What has been found of a class
// while it refers to others that aren't known yet is good until the next one is.
inline std::atomic<uint64_t> ob_classes_found = 0;

// Which class a name means depends on the directories of the libraries too. A session reads them once; this
// counts how often one has let go of them.
inline std::atomic<uint64_t> ob_directories_dropped = 0;
