// Values: converted in place, read as another type, and text joined.
#include "core/context/obmemory.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"

#include <benchmark/benchmark.h>
#include <string>

namespace {

// As much of a session as single values need.
struct Values {
    COB_THIS context;
    // Points into the object itself, so a Values must not be copied or moved.
    COB_THIS* const ctx = &context;

    Values() {
        context.heap = shr_heap_create(0);
        context.lvalue_subpool = shr_subpool_create(context.heap);
    }
    ~Values() { shr_heap_destroy(context.heap); }
};

// DOUBLE holds the address of this number and not a copy, so it has to live as long as the node.
const double REAL = 70000.75;
// The value lies in the node itself and needs no block. It is too large for 16 bits.
const OBDATA LONG = ob_node(70000, OB_NEW_LONG, OB_LONG);
const OBDATA DOUBLE = ob_node(&REAL, OB_NEW_POINTER, OB_DOUBLE);

void convert(benchmark::State& state, const OBDATA& source, uint16_t to) {
    Values values;
    for (auto _ : state) {
        // The conversion overwrites its node, so each round works on a copy and leaves the shared
        // source as it was.
        OBDATA node = source;
        ot_conversions[source.type][to](values.ctx, &node);
        benchmark::DoNotOptimize(node);
        // A result held by pointer, such as a double, has a block of its own, which would pile up
        // over the rounds. A long lies in the node and leaves nothing to free.
        if (node.storage() == OB_KIND_POINTER)
            ob_free_memory(values.ctx, node.data);
    }
}
BENCHMARK_CAPTURE(convert, double_to_long, DOUBLE, OB_LONG);
BENCHMARK_CAPTURE(convert, long_to_double, LONG, OB_DOUBLE); // with a block made and freed
BENCHMARK_CAPTURE(convert, long_to_decimal, LONG, OB_DEC);

// Unlike a conversion, reading takes a const node, so all rounds can share one.
void read_long(benchmark::State& state, const OBDATA& node) {
    Values values;
    for (auto _ : state)
        benchmark::DoNotOptimize(ot_get_long_value(values.ctx, &node));
}
BENCHMARK_CAPTURE(read_long, from_long, LONG);
BENCHMARK_CAPTURE(read_long, from_double, DOUBLE);

void join_strings(benchmark::State& state) {
    Values values;
    // The result is twice the argument: 1000 gives a text of 2000 characters.
    const std::u16string half(static_cast<size_t>(state.range()), u'x');
    for (auto _ : state)
        ob_free_memory(values.ctx, ot_string_cat(values.ctx, half.c_str(), half.c_str()));
}
BENCHMARK(join_strings)->Arg(10)->Arg(1000);

} // namespace
