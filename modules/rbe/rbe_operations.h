// The engine's side of the positions: a function for each, which any file of the module defines. One that
// has a subject gets its living object, which is held until the function returns.
#pragma once

#include "rbe/object/rbe_object.h"

#include <stdexcept>

namespace rbe::op {

#define RBE_TAKES_Object(...) Object& object __VA_OPT__(, ) __VA_ARGS__
#define RBE_TAKES_Window RBE_TAKES_Object
#define RBE_TAKES_None(...) __VA_ARGS__
#define RBE_POSITION(interface, number, subject, Result, name, ...)                                          \
    Result name(RBE_TAKES_##subject(__VA_ARGS__));
#define RBE_UNANSWERED(...)
#include "rbe/rbepos.inc"

} // namespace rbe::op

namespace rbe {

// When memory runs out the operation ends where it is, and the caller's failure stands.
template <class Work>
void guarded(Work work) {
    try {
        work();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {
    }
}

// Copies what fits into a caller's buffer, with the terminator, and gives 1.
int32_t hand_over(TextView text, char16_t* buffer, size_t size);

template <size_t SIZE>
void hand_over(TextView text, std::array<char16_t, SIZE>* buffer) {
    if (buffer)
        hand_over(text, buffer->data(), SIZE);
}

constexpr int32_t outcome(bool succeeded) {
    return succeeded ? 1 : RB_FAILED;
}

} // namespace rbe
