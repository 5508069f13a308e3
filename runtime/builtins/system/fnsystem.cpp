// The application's run: its command line, its time, and errors of its own.
#include "engine/calls/fncall.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/run/fnsession.h"
#include "numbers/slots.h"
#include "os/os_thread.h"

#include <algorithm>
#include <thread>

uint32_t fnCommandParm(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, ctx->taskinfo ? FnText(ctx->taskinfo->command_line) : FnText());
}

uint32_t fnCPU(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx,
                     static_cast<int32_t>(os_tick_ms() - (ctx->taskinfo ? ctx->taskinfo->start_tick : 0)));
}

// Loops that wait for others say Sleep(0), so that gives way too, or an idle program takes a whole processor.
// A script that is stopped from outside, as by SIGTERM, sleeps no longer.
uint32_t fnSleep(COB_THIS* ctx, uint32_t) {
    using Clock = std::chrono::steady_clock;
    constexpr Clock::duration GIVING_WAY = std::chrono::milliseconds(1);
    constexpr Clock::duration LONGEST_NAP = std::chrono::milliseconds(100);
    return fn_call(ctx, [&](int32_t seconds) -> int16_t {
        const Clock::duration length = seconds > 0 ? std::chrono::seconds(seconds) : GIVING_WAY;
        const Clock::time_point end = Clock::now() + length;
        for (Clock::duration left = length; left.count() > 0 && !ctx->stop; left = end - Clock::now())
            std::this_thread::sleep_for(std::min(left, LONGEST_NAP));
        return 1;
    });
}

// --- Errors ------------------------------------------------------------------------------------------------

uint32_t fnSignalError(COB_THIS* ctx, uint32_t) {
    rt_call_error_callback(ctx, nullptr, false);
    FN_FireEvent(ctx, FN_GetApplicationObInst(ctx), {}, FN_STANDARD_EVENT,
                 slots::application::on_systemerror);
    return fn_return(ctx, int16_t{1});
}

// The text is copied, since the event's script can change the variable that lends it.
uint32_t fnSignalErrorMsg(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](int16_t number, FnText text) -> int16_t {
        rt_user_error(ctx, number, std::u16string(text).c_str(), true);
        return 1;
    });
}

uint32_t fnPopulateError(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](int16_t number, const char16_t* text) -> int16_t {
        rt_user_error(ctx, number, text, false);
        return 1;
    });
}
