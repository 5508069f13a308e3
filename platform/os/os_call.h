// Calls of C functions whose signatures are only known at run time.
#pragma once

#include "os/os_guard.h"

#include <cstdint>
#include <span>

// An argument or a result. Its kind decides in which registers it travels.
struct OsCell {
    enum Kind : uint8_t { INTEGER, SINGLE, DOUBLE };

    // Narrower integers are passed extended; of a narrower result only the low bits mean anything.
    static OsCell of_integer(int64_t value) { return {INTEGER, {.integer = value}}; }
    static OsCell of_address(const void* value) { return {INTEGER, {.address = value}}; }
    static OsCell of_single(float value) { return {SINGLE, {.single = value}}; }
    static OsCell of_double(double value) { return {DOUBLE, {.number = value}}; }

    Kind kind;
    union {
        int64_t integer;
        const void* address;
        float single;
        double number;
    };
};

// Runs under the guard. The arguments from `fixed` on are those of a variable list, which takes no singles.
// `result` comes with its kind.
[[nodiscard]] std::optional<OsFault> os_call(void* function, std::span<OsCell> arguments, size_t fixed,
                                             OsCell* result);
