// For work that is tried where no error may be raised, and that is done again the ordinary way if it fails.
#pragma once

#include "kx_context.h"

#include <utility>

// While it lasts, an error is only noted. No script may run meanwhile.
class Trial {
public:
    explicit Trial(COB_THIS* ctx) : ctx_(ctx), flags_(std::exchange(ctx->error_flags, RUNNING)) {}
    ~Trial() { ctx_->error_flags = flags_; }
    Trial(const Trial&) = delete;
    Trial& operator=(const Trial&) = delete;

    bool has_failed() const { return ctx_->error_flags & FAILED; }

    // False when none is running, and the error has to be raised.
    static bool note_error(COB_THIS* ctx) {
        if (!(ctx->error_flags & RUNNING))
            return false;
        ctx->error_flags |= FAILED;
        return true;
    }

private:
    static constexpr uint32_t RUNNING = 0x40000000;
    static constexpr uint32_t FAILED = 0x80000000;

    COB_THIS* ctx_;
    uint32_t flags_;
};
