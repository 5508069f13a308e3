#include "core/context/otcontrol.h"

#include "core/context/kxthread.h"
#include "core/values/otassign.h"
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

uint32_t return_long(COB_THIS* ctx, uint32_t value, uint32_t null = 0) {
    return return_value(ctx, ob_node(value, static_cast<uint16_t>(OB_NEW_LONG | null), OB_LONG));
}

void store_in_next_argument(COB_THIS* ctx, uint64_t value) {
    if (OB_REFPAK* packet = ot_arg_packet(ot_get_next_lvalue_arg(ctx)))
        ot_assign_ref_longptr(ctx, packet, value, 0);
}

} // namespace

// --- Memory ------------------------------------------------------------------------------------------------

uint32_t ot_system_memory(COB_THIS* ctx, uint32_t) {
    const ShrMemoryStats stats = shr_get_memory_stats(ctx->heap);
    store_in_next_argument(ctx, stats.allocated);
    store_in_next_argument(ctx, stats.in_use);
    store_in_next_argument(ctx, stats.free);
    return return_value(ctx, ob_node(stats.allocated, OB_NEW_HANDLE, OB_HANDLE));
}

uint32_t ot_mem_dbg_nextGeneration(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, shr_memory_next_generation());
}

uint32_t ot_mem_dbg_dumpLeaks(COB_THIS* ctx, uint32_t) {
    uint32_t null;
    shr_trace_select(ctx->trace);
    shr_memory_report_since(static_cast<uint32_t>(ot_get_simple_longarg(ctx, &null)));
    return return_long(ctx, 0);
}

uint32_t ot_mem_dbg_dumpHeap(COB_THIS* ctx, uint32_t) {
    shr_trace_select(ctx->trace);
    shr_memory_report_all();
    return return_long(ctx, 0);
}

uint32_t ot_cause_gpf(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, 0);
}

// --- Random numbers ----------------------------------------------------------------------------------------

void ot_randomize(COB_THIS*, uint32_t seed) {
    os_seed_random(seed);
}

int32_t ot_rand(COB_THIS*, int32_t n) {
    return n < 1 ? 0 : static_cast<int32_t>(os_random() % static_cast<uint32_t>(n)) + 1;
}

// --- Garbage collection ------------------------------------------------------------------------------------

uint32_t ot_GarbageCollect(COB_THIS* ctx, uint32_t) {
    ob_run_garbage_collection(ctx, 1);
    ot_no_return_val(ctx);
    return 1;
}

uint32_t rt_garbage_collection_hack() {
    COB_THIS* ctx = rt_get_current_this();
    return ctx ? ob_run_garbage_collection(ctx, 1) : 0;
}

uint32_t ot_GarbageCollectGetTimeLimit(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, ctx->gc_interval);
}

uint32_t ot_GarbageCollectSetTimeLimit(COB_THIS* ctx, uint32_t) {
    const uint32_t previous = ctx->gc_interval;
    uint32_t null;
    const int32_t interval = ot_get_simple_longarg(ctx, &null);
    if (!null)
        ctx->gc_interval = static_cast<uint32_t>(interval);
    return return_long(ctx, previous, null);
}

// --- The run -----------------------------------------------------------------------------------------------

uint32_t ot_SetExternalEventHandler(COB_THIS*, void*) {
    return 1;
}

uint32_t ot_halt(COB_THIS* ctx, uint32_t close) {
    if (ctx->halt_close_depth)
        return 0; // within the close event that an earlier call runs
    FN_RtTerminate(ctx, 1);
    if (close && ctx->appl_instance) {
        ctx->halting = 1;
        ctx->stop = 0;
        const RT_CALL call = {0, ctx->appl_instance};
        rtRoutineExec(ctx, &call, nullptr, 0, slots::application::on_close, 1, 0);
    }
    ctx->halting = 1;
    ctx->stop = 1;
    return 0;
}
