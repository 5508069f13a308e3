// Formats text by the printf-like templates of the system's messages and logs.
//
// The templates are UTF-16 and were written for 32-bit numbers: %s is UTF-16 text, %ld, %lu and %lX take 32
// bits, %I64d and %I64u take 64, and an address prints in full whatever its template says. Every value
// carries its own type, so a template that doesn't fit prints something harmless: a missing value as "?", a
// number under %s as a number. Flags, width and precision work as in printf; %c, %f, %e and %g are known too,
// and %I alone is replaced by the current indentation of the log. What is no template stays as it is.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct ShrValue {
    enum class Kind : uint8_t { Signed, Unsigned, Real, Text, Address };
    Kind kind;
    union {
        int64_t number;
        double real;
        const char16_t* text; // null prints as "(null)"
        const void* address;
    };

    template <std::integral T>
    constexpr ShrValue(T value)
        : kind(std::is_signed_v<T> ? Kind::Signed : Kind::Unsigned), number(static_cast<int64_t>(value)) {}
    constexpr ShrValue(double value) : kind(Kind::Real), real(value) {}
    constexpr ShrValue(const char16_t* value) : kind(Kind::Text), text(value) {}
    constexpr ShrValue(const void* value) : kind(Kind::Address), address(value) {}
};

std::u16string shr_format_values(const char16_t* format, std::span<const ShrValue> values);

template <class... Values>
std::u16string shr_format(const char16_t* format, Values... values) {
    const ShrValue list[] = {ShrValue(values)..., ShrValue(0)};
    return shr_format_values(format, std::span(list, sizeof...(values)));
}
