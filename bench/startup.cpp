// What a process pays for the system types before its first script can run.
#include "core/context/obcontext.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obgroupops.h"

#include <benchmark/benchmark.h>

namespace {

// One whole life of a session. It is taken down in the reverse order of its making, as the context
// uses the heap and the log.
void open_session(benchmark::State& state) {
    ShrLog* log = shr_log_create();
    ShrHeap* heap = shr_heap_create(0x10000);
    COB_THIS* ctx = ob_mgr_init(log, heap);
    if (!ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0))
        state.SkipWithError("the engine's library isn't there");
    ob_mgr_terminate(ctx);
    shr_heap_destroy(heap);
    shr_log_destroy(log);
}

void first_session(benchmark::State& state) {
    for (auto _ : state) {
        open_session(state);
        // The factory outlives the session. Unless it is destroyed here, only the first round
        // would be a first session.
        ob_destroy_group_loader_factory();
    }
}
BENCHMARK(first_session)->Unit(benchmark::kMillisecond);

// The factory stays from round to round, so just the first round may have to make it.
void further_session(benchmark::State& state) {
    for (auto _ : state)
        open_session(state);
}
BENCHMARK(further_session)->Unit(benchmark::kMicrosecond);

} // namespace
