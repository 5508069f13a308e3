#include "os/os_thread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <cxxabi.h>
#include <list>
#include <mutex>
#include <pthread.h>
#include <sys/auxv.h>
#include <sys/resource.h>
#include <system_error>
#include <thread>
#include <unistd.h>

extern "C" void* __dso_handle;

namespace {

thread_local uint32_t own_id = 0;

uint32_t new_id() {
    static std::atomic<uint32_t> last = 0;
    uint32_t id;
    do
        id = ++last;
    while (id == 0 || id == OS_NO_THREAD);
    return id;
}

struct Started {
    uint32_t id = new_id();
    bool finished = false;
    bool awaited = true;
    std::thread thread;
};

struct Registry {
    std::mutex lock; // for all that follows
    std::condition_variable changed;
    std::list<Started> threads;
};

Registry& registry() {
    static Registry& all = *new Registry; // threads may outlive the process's statics
    return all;
}

// The last thing that a thread does.
void note_finished(void* self) {
    const std::lock_guard guard(registry().lock);
    static_cast<Started*>(self)->finished = true;
    registry().changed.notify_all();
}

void join_finished_threads() {
    std::list<Started> finished;
    {
        const std::lock_guard guard(registry().lock);
        std::list<Started>& threads = registry().threads;
        for (auto next = threads.begin(); next != threads.end();) {
            if (const auto thread = next++; thread->finished)
                finished.splice(finished.end(), threads, thread);
        }
    }
    for (Started& started : finished)
        started.thread.join();
}

} // namespace

uint32_t os_thread_id() {
    if (!own_id)
        own_id = new_id();
    return own_id;
}

uint32_t os_thread_start(std::function<void()> body) {
    join_finished_threads();
    const std::lock_guard guard(registry().lock);
    Started& started = registry().threads.emplace_back();
    try {
        started.thread = std::thread([&started, body = std::move(body)] {
            own_id = started.id;
            os_at_thread_end(note_finished, &started);
            body();
        });
        return started.id;
    } catch (const std::system_error&) {
        registry().threads.pop_back();
        return OS_NO_THREAD;
    }
}

void os_threads_join_all() {
    const auto holds_up = [own = os_thread_id()](const Started& started) {
        return started.awaited && !started.finished && started.id != own;
    };
    {
        std::unique_lock guard(registry().lock);
        registry().changed.wait(guard, [&] { return std::ranges::none_of(registry().threads, holds_up); });
    }
    join_finished_threads();
}

void os_thread_set_awaited(uint32_t id, bool awaited) {
    const std::lock_guard guard(registry().lock);
    const auto found = std::ranges::find(registry().threads, id, &Started::id);
    if (found != registry().threads.end())
        found->awaited = awaited;
    registry().changed.notify_all();
}

// How far down the first thread's stack can grow, from the name that the program was started by, with which
// it begins. For that the C library reads the list of all mappings. Null where only that tells: the system
// keeps no more room than this free for the stack.
static const char* first_stack_end(size_t limit) {
    constexpr size_t ROOM = 128 << 20;
    const auto* name = reinterpret_cast<const char*>(getauxval(AT_EXECFN));
    return name && limit <= ROOM ? name + std::strlen(name) - limit : nullptr;
}

static uintptr_t low_stack_mark() {
    constexpr size_t RESERVE = 512 * 1024;
    rlimit limit;
    if (gettid() == getpid() && getrlimit(RLIMIT_STACK, &limit) == 0) {
        if (const char* end = first_stack_end(limit.rlim_cur))
            return reinterpret_cast<uintptr_t>(end) + std::min<size_t>(RESERVE, limit.rlim_cur / 4);
    }
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return 0;
    void* end = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &end, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(end) + std::min(RESERVE, size / 4);
}

// Whether the calling thread has that much stack, and does not have little when it is used.
static bool has_stack(size_t bytes) {
    static thread_local const uintptr_t mark = low_stack_mark();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) >= mark + bytes;
}

bool os_stack_is_low() {
    return !has_stack(0);
}

bool os_run_with_stack(size_t bytes, std::function<void()> body) {
    if (has_stack(bytes)) {
        body();
        return true;
    }
    const auto run = [](void* given) -> void* {
        (*static_cast<std::function<void()>*>(given))();
        return nullptr;
    };
    pthread_attr_t attributes;
    pthread_t thread;
    pthread_attr_init(&attributes);
    const bool started = pthread_attr_setstacksize(&attributes, bytes) == 0 &&
                         pthread_create(&thread, &attributes, run, &body) == 0;
    pthread_attr_destroy(&attributes);
    return started && pthread_join(thread, nullptr) == 0;
}

void os_at_thread_end(void (*fn)(void* data), void* data) {
    // What the compiler itself calls for a thread_local object with a destructor.
    abi::__cxa_thread_atexit(fn, data, &__dso_handle);
}

uint32_t os_tick_ms() {
    using namespace std::chrono;
    return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}
