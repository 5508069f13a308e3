// What the tests of external functions call.
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <string>

// C linkage keeps the names as written, so that they can be looked up, and the visibility holds
// even if the module is built with hidden symbols.
#define EXPORT extern "C" [[gnu::visibility("default")]]

// Tells whether the module was loaded anew.
EXPORT int32_t count_calls() {
    // A load starts it from 0, so 1 means a new module and a higher number one that stayed loaded.
    static int32_t calls = 0;
    return ++calls;
}

// More of both kinds than there are registers.
EXPORT const char* mixed(int16_t i1, double d1, uint16_t i2, double d2, int32_t i3, double d3, uint32_t i4,
                         float d4, uint8_t i5, double d5, int64_t i6, double d6, double d7, double d8,
                         int32_t i7, double d9, intptr_t i8, float d10, int16_t i9) {
    // Static, so the text outlives the call, but the next call overwrites it.
    static char text[200];
    // All integers come before all floating-point values, whatever their order as arguments, so
    // one argument passed wrongly shows at its own place.
    std::snprintf(text, sizeof text, "%d %u %d %u %u %ld %d %ld %d | %g %g %g %g %g %g %g %g %g %g", i1, i2,
                  i3, i4, i5, i6, i7, i8, i9, d1, d2, d3, d4, d5, d6, d7, d8, d9, d10);
    return text;
}

EXPORT intptr_t same(intptr_t value) {
    return value;
}
EXPORT float half(float value) {
    return value / 2;
}
EXPORT double twice(double value) {
    return value * 2;
}
EXPORT void set_numbers(int32_t* narrow, int32_t* whole, double* number) {
    *narrow = -1; // as functions do that take a script's integer for theirs
    *whole += 1;
    *number = 0.5;
}

// --- Texts ---

EXPORT void fill_bytes(char* to, const char* hex) {
    // "4142" becomes the bytes 0x41, 0x42 and a zero. The digits must come in pairs, and the
    // buffer needs one byte more than there are pairs.
    for (unsigned byte; std::sscanf(hex, "%2x", &byte) == 1; hex += 2)
        *to++ = static_cast<char>(byte);
    *to = 0;
}
EXPORT const char* to_hex(const unsigned char* bytes) {
    // Has room for 49 bytes: 98 digits and the terminating zero.
    static char text[100];
    text[0] = 0;
    for (char* to = text; *bytes; to += 2)
        std::sprintf(to, "%02x", *bytes++);
    return text;
}
// Changes the caller's buffer in place. The first character must be a small letter from a to z: 97
// becomes 65.
EXPORT void capitalise(char16_t* text) {
    text[0] -= 32;
}
// The list is a row of texts, each ended by a zero, and an empty text ends the whole: "a", "bc"
// and an empty one count 2.
EXPORT int32_t count_settings(int32_t, int32_t, int32_t, const char16_t* list) {
    int32_t count = 0;
    for (; *list; ++count)
        list += std::char_traits<char16_t>::length(list) + 1;
    return count;
}

// --- Structures and arrays ---

struct Point {
    int16_t x;
    int32_t y;
};
// Mixes sizes so that padding matters. With natural alignment and 8-byte pointers, origin lies at
// 4, area at 16, corners at 24, name at 40, code at 48 and serial at 56, 64 bytes in all.
struct Shape {
    uint8_t kind;
    Point origin;
    double area;
    Point corners[2];
    const char* name;
    char code[3];
    int64_t serial;
};

// Every member named here changes in its own way, so a wrong offset or size shows in the values
// that come back.
EXPORT void grow(Shape* shape) {
    shape->kind += 1;
    shape->origin.x -= 2;
    shape->origin.y += 3;
    shape->area += 0.5;
    shape->corners[1].y += 4;
    // The name moves on within the caller's own text, or to a constant of this module if it is
    // null or empty; neither is new memory to release.
    shape->name = shape->name && *shape->name ? shape->name + 1 : "square";
    // Fills all three bytes and leaves no terminating zero.
    std::memcpy(shape->code, "\x82\xA0z", 3);
    // The step lies above the lower 32 bits, so a value cut to 32 bits would be noticed.
    shape->serial += int64_t{1} << 40;
}
// Exchanges the pointers in the array; the texts stay where they are.
EXPORT void swap_texts(const void** texts) {
    std::swap(texts[0], texts[1]);
}

// --- Faults ---

EXPORT [[gnu::no_sanitize("address", "undefined")]] void write_to(volatile int32_t* address) {
    *address = 1;
}
// Has no end and uses up the stack, at least 1024 bytes a call. The volatile pointer and the
// addition after the call keep the compiler from turning it into a loop.
EXPORT [[gnu::no_sanitize("address", "undefined")]] int32_t recurse(int32_t depth) {
    volatile char room[1024];
    room[0] = 1;
    int32_t (*volatile again)(int32_t) = recurse;
    return again(depth + 1) + room[0];
}
EXPORT void trap() {
    __builtin_trap();
}
EXPORT void stop_at_breakpoint() {
#ifdef __x86_64__
    asm volatile("int3"); // After it the program would go on.
#else
    __builtin_trap();
#endif
}
// The exception leaves a function with C linkage, so it is up to the caller to stop it.
EXPORT void throw_error() {
    throw std::runtime_error("from the module");
}
