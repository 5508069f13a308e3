// Address ranges reserved whole and filled with memory as they are used, for what must grow without moving.
// Sizes are in bytes and whole pages.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t OS_PAGE = 4096;

void* os_memory_reserve(size_t size); // null when the system refuses; no access yet
[[nodiscard]] bool os_memory_commit(void* start,
                                    size_t size); // zeroed memory; false, and no access, when there is none
void os_memory_release(void* start, size_t size); // the whole range

// Copies from an address that nobody vouches for, as far as the process has memory there: the bytes copied.
size_t os_memory_peek(uintptr_t address, void* out, size_t size);
