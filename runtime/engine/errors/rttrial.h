// For work that is tried where no error may be raised, and that is done again the ordinary way if it fails.
#pragma once

#include "kx_context.h"

#include <utility>

// While it lasts, an error is only noted. No script may run meanwhile.
class Trial {
public:
    explicit Trial(COB_THIS* ctx)
        : ctx_(ctx), outer_(std::exchange(ctx->error_policy.hearer, RT_HEARER::Trial)) {}
    ~Trial() { ctx_->error_policy.hearer = outer_; }
    Trial(const Trial&) = delete;
    Trial& operator=(const Trial&) = delete;

    bool has_failed() const { return ctx_->error_policy.hearer == RT_HEARER::FailedTrial; }

    // False when none is running, and the error has to be raised.
    static bool note_error(COB_THIS* ctx) {
        if (ctx->error_policy.hearer < RT_HEARER::Trial)
            return false;
        ctx->error_policy.hearer = RT_HEARER::FailedTrial;
        return true;
    }

private:
    COB_THIS* ctx_;
    const RT_HEARER outer_;
};
