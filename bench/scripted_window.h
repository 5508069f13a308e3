// A benchmark whose rounds are calls of a script that works with a window.
#pragma once

#include "classes/instances/obrtclass.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obcollect.h"
#include "support/running_session.h"
#include "ws/ws_test_door.h"

#include <benchmark/benchmark.h>

// The script sees the benchmark's argument as `count`. The window's class is w_bench.
inline void time_script(benchmark::State& state, const std::u16string& window, const std::u16string& script) {
    // The script becomes the whole body of a global function that returns a long, so it has to
    // bring its own return statement.
    const std::u16string function = u"global type f_bench from function_object\nend type\n"
                                    u"global function long f_bench (long count);\n" +
                                    script + u"\nend function\n";
    const WsTestDoor door;
    RunningSession session;
    COB_THIS* ctx = session.ctx;
    const std::vector<OB_ENTRY_SOURCE> entries = {{u"w_bench.win", window}, {u"f_bench.fun", function}};
    // Both sources go into one compilation, so the function can name w_bench as a type. If it
    // fails, the compiler's report becomes the benchmark's error and no round is run.
    if (!ob_compile_sources(ctx, session.library(), entries))
        return state.SkipWithError(shr_to_utf8(ob_cm_error_report(ctx)).c_str());
    session.start_application();
    const uint32_t group = ob_group_reference(ctx, nullptr, u"f_bench", classes::function_object);
    const OB_CLASS_KEY key = ob_class_reference(ctx, group, u"f_bench");
    // This lives until the function ends and so spans all the rounds, which share the one `type`
    // looked up below.
    const KeptGroup kept(ctx, ob_group_data(ctx, group));
    OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key));
    for (auto _ : state) {
        // The argument is built anew for each round, because the call gets its address.
        OBDATA count = ob_node(static_cast<uint32_t>(state.range()), OB_NEW_LONG, OB_LONG);
        OBDATA result;
        if (type->invokeDynamic(ctx, nullptr, 0, u"f_bench", 1, &count, &result) < 0)
            return state.SkipWithError(shr_to_utf8(rt_pending_error_text(ctx)).c_str());
    }
    // A round counts as range() items: ten rounds with the argument 200 are 2000 items.
    state.SetItemsProcessed(state.iterations() * state.range());
    // Read once after the last round, while the session and its heap still exist.
    state.counters["blocks"] =
        shr_get_memory_stats(session.heap).blocks; // They mustn't grow with the rounds.
}
