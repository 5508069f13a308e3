// Threads and the clock, as far as the C++ library leaves them open.
#pragma once

#include <cstdint>
#include <functional>

constexpr uint32_t OS_NO_THREAD = 0xFFFFFFFF;

// The number of the calling thread: never 0 or OS_NO_THREAD, and not soon that of another.
uint32_t os_thread_id();

// The new thread's number, or OS_NO_THREAD when the system has none to give.
uint32_t os_thread_start(std::function<void()> body);
// Returns when all threads started here have ended, but the calling one; also those that start meanwhile.
void os_threads_join_all();
// Unless a thread is awaited, that call doesn't wait for it, not even one that is waiting already.
void os_thread_set_awaited(uint32_t id, bool awaited);

// Runs the body with that much stack: on the calling thread if that has it, and else on one of its own, for
// which it waits. False when the system has none to give.
[[nodiscard]] bool os_run_with_stack(size_t bytes, std::function<void()> body);

// Whether the calling thread has so little stack left that it had better begin no more scripts.
bool os_stack_is_low();

// Runs `fn(data)` when the calling thread ends, the last one registered first.
void os_at_thread_end(void (*fn)(void* data), void* data);

// Milliseconds since some moment before the process began; wraps, so differences are taken unsigned.
uint32_t os_tick_ms();
