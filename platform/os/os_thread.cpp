#include "os/os_thread.h"

#include <chrono>
#include <cxxabi.h>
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

void os_at_thread_end(void (*fn)(void* data), void* data) {
    // What the compiler itself calls for a thread_local object with a destructor.
    abi::__cxa_thread_atexit(fn, data, &__dso_handle);
}
