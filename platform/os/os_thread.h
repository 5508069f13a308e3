// Threads and the clock, as far as the C++ library leaves them open.
#pragma once

#include <cstdint>

// The system's number of the calling thread: never 0 or 0xFFFFFFFF.
uint32_t os_thread_id();

// Milliseconds since some moment before the process began; wraps, so differences are taken unsigned.
uint32_t os_tick_ms();

// Whether the calling thread has so little stack left that it had better begin no more scripts.
bool os_stack_is_low();

// Runs `fn(data)` when the calling thread ends, the last one registered first.
void os_at_thread_end(void (*fn)(void* data), void* data);
