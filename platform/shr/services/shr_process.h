// Services for the process as a whole.
#pragma once

#include <cstdint>

uint32_t shr_next_unique_id(); // never 0
uint64_t shr_process_mark(); // random, and the same throughout the process: makes its ids unique among others

// Within a catch clause that has nobody to hand the exception to: tells of it on standard error.
void shr_report_exception(const char* label);
