#include "os/os_thread.h"

#include <algorithm>
#include <chrono>
#include <cxxabi.h>
#include <pthread.h>
#include <unistd.h>

extern "C" void* __dso_handle;

uint32_t os_thread_id() {
    static thread_local const auto id = static_cast<uint32_t>(gettid());
    return id;
}

uint32_t os_tick_ms() {
    using namespace std::chrono;
    return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

static uintptr_t low_stack_mark() {
    constexpr size_t RESERVE = 512 * 1024;
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return 0;
    void* end = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &end, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(end) + std::min(RESERVE, size / 4);
}

bool os_stack_is_low() {
    static thread_local const uintptr_t mark = low_stack_mark();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < mark;
}

void os_at_thread_end(void (*fn)(void* data), void* data) {
    // What the compiler itself calls for a thread_local object with a destructor.
    abi::__cxa_thread_atexit(fn, data, &__dso_handle);
}
