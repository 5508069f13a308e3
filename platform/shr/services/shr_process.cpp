/*
 * Hands out ids that differ within the process, marks the process with a number, and reports the
 * exception being handled.
 */
#include "shr/services/shr_process.h"

#include <atomic>
#include <cstdio>
#include <exception>
#include <sys/random.h>
#include <unistd.h>

uint32_t shr_next_unique_id() {
    static std::atomic<uint32_t> last = 0;
    const uint32_t id = ++last;
    // After 4294967295 the counter wraps to 0, which is skipped by counting once more.
    return id ? id : ++last;
}

uint64_t shr_process_mark() {
    static const uint64_t mark = [] {
        uint64_t bits;
        return getrandom(&bits, sizeof bits, GRND_NONBLOCK) == sizeof bits ? bits
                                                                           : static_cast<uint64_t>(getpid());
    }();
    return mark;
}

void shr_report_exception(const char* label) {
    try {
        // Throws the current exception again to learn its type; outside a catch clause this would
        // end the program.
        throw;
    } catch (const std::exception& exception) {
        std::fprintf(stderr, "Exception in %s: %s\n", label, exception.what());
    } catch (...) {
        std::fprintf(stderr, "Exception in %s\n", label);
    }
}
