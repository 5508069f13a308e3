/*
 * Built-ins for garbage collection, random numbers and ending the run. Most answer through the
 * context's return value, which return_long packs as a new long, and return 1. ot_halt, ot_rand
 * and ot_randomize are called with plain arguments instead.
 */
#include "core/context/otcontrol.h"

#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obcollect.h"
#include "h/obhost.h"
#include "numbers/slots.h"
#include "os/os_process.h"

namespace {

uint32_t return_value(COB_THIS* ctx, OBDATA value) {
    ot_set_return_val(ctx, &value);
    return 1;
}

// `null` is joined to the flags, so a null argument can be handed on as a null result.
uint32_t return_long(COB_THIS* ctx, uint32_t value, uint32_t null = 0) {
    return return_value(ctx, ob_node(value, static_cast<uint16_t>(OB_NEW_LONG | null), OB_LONG));
}

} // namespace

uint32_t ot_cause_gpf(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, 0);
}

// --- Random numbers ----------------------------------------------------------------------------------------

void ot_randomize(COB_THIS*, uint32_t seed) {
    os_seed_random(seed);
}

int32_t ot_rand(COB_THIS*, int32_t n) {
    // The remainder is 0 to n - 1, hence the 1 added: for n = 6, a random 13 gives 2.
    return n < 1 ? 0 : static_cast<int32_t>(os_random() % static_cast<uint32_t>(n)) + 1;
}

// --- Garbage collection ------------------------------------------------------------------------------------

uint32_t ot_GarbageCollect(COB_THIS* ctx, uint32_t) {
    ob_run_garbage_collection(ctx, 1);
    ot_no_return_val(ctx);
    return 1;
}

uint32_t ot_GarbageCollectGetTimeLimit(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, ctx->gc_interval);
}

uint32_t ot_GarbageCollectSetTimeLimit(COB_THIS* ctx, uint32_t) {
    // Read before the change, since the old limit is the result; a null argument changes nothing
    // and makes the result null.
    const uint32_t previous = ctx->gc_interval;
    uint32_t null;
    const int32_t interval = ot_get_simple_longarg(ctx, &null);
    if (!null)
        ctx->gc_interval = static_cast<uint32_t>(interval);
    return return_long(ctx, previous, null);
}

// --- The run -----------------------------------------------------------------------------------------------

uint32_t ot_halt(COB_THIS* ctx, uint32_t close) {
    if (ctx->halt_close_depth)
        return 0; // within the close event that an earlier call runs
    FN_RtTerminate(ctx, 1);
    if (close && ctx->appl_instance) {
        ctx->halting = 1;
        // The close event needs a run that isn't stopped; `stop` is set for good only after it.
        ctx->stop = 0;
        const RT_CALL call = {0, ctx->appl_instance};
        rtRoutineExec(ctx, &call, nullptr, 0, slots::application::on_close, 1, 0);
    }
    ctx->halting = 1;
    ctx->stop = 1;
    return 0;
}
