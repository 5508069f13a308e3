// Arrays and structures can hold one another to any depth, and the thread's stack can't.
#pragma once

#include "kx_types.h"
#include "os/os_thread.h"

// It counts one level of a walk over a nested value for as long as it lives.
class NestingLevel {
public:
    NestingLevel() { ++depth_; }
    ~NestingLevel() { --depth_; }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;

    // The stack's reserve is enough for any ordinary value, so that those can be used where it has run out.
    bool is_too_deep() const { return depth_ > ORDINARY_DEPTH && os_stack_is_low(); }

private:
    static constexpr uint32_t ORDINARY_DEPTH = 8;
    static inline thread_local uint32_t depth_ = 0;
};

// Raises the error when the level is too deep.
bool ot_refuses(COB_THIS* ctx, const NestingLevel& level);
