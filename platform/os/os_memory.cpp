#include "os/os_memory.h"

#include <algorithm>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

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

// The kernel reads, and so a bad address is an error instead of a fault.
size_t os_memory_peek(uintptr_t address, void* out, size_t size) {
    size_t done = 0;
    while (done < size) {
        const size_t count = std::min(size - done, OS_PAGE - (address + done) % OS_PAGE);
        const iovec to = {static_cast<char*>(out) + done, count};
        const iovec from = {reinterpret_cast<void*>(address + done), count};
        if (syscall(SYS_process_vm_readv, getpid(), &to, 1ul, &from, 1ul, 0ul) <= 0)
            break;
        done += count;
    }
    return done;
}
