#include "os/os_memory.h"

#include <sys/mman.h>

void* os_memory_reserve(size_t size) {
    void* start = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return start == MAP_FAILED ? nullptr : start;
}

bool os_memory_commit(void* start, size_t size) {
    return mprotect(start, size, PROT_READ | PROT_WRITE) == 0;
}

void os_memory_release(void* start, size_t size) {
    munmap(start, size);
}
