#include "api/kxmodules.h"
#include "api/kxtools.h"

#include "core/context/kxthread.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obcollect.h"
#include "groups/reports/obdump.h"

#include <iterator>

static uint32_t return_value(COB_THIS* ctx, uint64_t value, uint16_t flags, uint16_t type) {
    OBDATA result = ob_node(value, flags, type);
    ot_set_return_val(ctx, &result);
    return 1;
}

static uint32_t return_long(COB_THIS* ctx, uint32_t value) {
    return return_value(ctx, value, OB_NEW_LONG, OB_LONG);
}

static void store_in_next_argument(COB_THIS* ctx, uint64_t value) {
    if (OB_REFPAK* packet = ot_arg_packet(ot_get_next_lvalue_arg(ctx)))
        ot_assign_ref_longptr(ctx, packet, value, 0);
}

uint32_t ot_system_memory(COB_THIS* ctx, uint32_t) {
    const ShrMemoryStats stats = shr_get_memory_stats(ctx->heap);
    store_in_next_argument(ctx, stats.allocated);
    store_in_next_argument(ctx, stats.in_use);
    store_in_next_argument(ctx, stats.free);
    return return_value(ctx, stats.allocated, OB_NEW_HANDLE, OB_HANDLE);
}

uint32_t ot_mem_dbg_nextGeneration(COB_THIS* ctx, uint32_t) {
    return return_long(ctx, shr_memory_next_generation());
}

uint32_t ot_mem_dbg_dumpLeaks(COB_THIS* ctx, uint32_t) {
    uint32_t null;
    shr_log_select(ctx->log);
    shr_memory_report_since(static_cast<uint32_t>(ot_get_simple_longarg(ctx, &null)));
    return return_long(ctx, 0);
}

uint32_t ot_mem_dbg_dumpHeap(COB_THIS* ctx, uint32_t) {
    shr_log_select(ctx->log);
    shr_memory_report_all();
    return return_long(ctx, 0);
}

uint32_t rt_garbage_collection_hack() {
    COB_THIS* ctx = rt_get_current_this();
    return ctx ? ob_run_garbage_collection(ctx, 1) : 0;
}

uint32_t ot_SetExternalEventHandler(COB_THIS*, void*) {
    return 1;
}

uint32_t ob_extern_dump_group(COB_THIS* ctx, uint32_t argument_count) {
    constexpr uint32_t DETAILS[] = {OB_LOG_DUMP_GROUP, OB_LOG_DUMP_CLASSES, OB_LOG_DUMP_ROUTINES};
    uint32_t null;
    char16_t* name = ot_get_valptr_arg(ctx, &null);
    const int32_t level = argument_count == 2 ? ot_get_longarg(ctx, &null) : 0;
    const uint32_t details = level == 1 || level == 2 ? static_cast<uint32_t>(level) + 1 : 1;
    const auto enable = [&](uint32_t count, bool on) {
        for (uint32_t i = 0; ctx->log && i < count; ++i)
            shr_log_set_category(ctx->log, DETAILS[i], on);
    };
    enable(details, true);
    if (const OB_GROUP* group = name ? ob_find_loaded_group_by_name(ctx, name) : nullptr)
        ob_dump_group(ctx, group);
    enable(std::size(DETAILS), false);
    ob_free_memory(ctx, name);
    return return_long(ctx, 0);
}
