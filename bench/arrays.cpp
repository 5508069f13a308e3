// Script arrays: appended to, read at random, copied with what their elements own.
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"

#include <benchmark/benchmark.h>
#include <random>
#include <vector>

namespace {

// As much of a session as arrays need.
struct Values {
    COB_THIS context;
    COB_THIS* const ctx = &context;

    Values() {
        context.heap = shr_heap_create(0);
        context.lvalue_subpool = shr_subpool_create(context.heap);
    }
    ~Values() { shr_heap_destroy(context.heap); }

    template <class Make>
    OB_NARRAY* make_array(uint16_t type, uint32_t count, Make make) {
        OB_NARRAY* array = ot_array_create_unbounded(ctx, ob_class_key(OB_NO_GROUP, type), 0);
        for (uint32_t i = 0; i < count; i++)
            make(ot_array_index(ctx, array, i), i);
        return array;
    }
    OB_NARRAY* make_longs(uint32_t count) {
        return make_array(OB_LONG, count, [](OBDATA* element, uint32_t i) { element->value = i; });
    }
};

void append_longs(benchmark::State& state) {
    Values values;
    for (auto _ : state)
        ob_free_array_nodes(values.ctx, values.make_longs(static_cast<uint32_t>(state.range())));
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(append_longs)->Arg(1000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);

void index_at_random(benchmark::State& state) {
    constexpr uint32_t COUNT = 1'000'000;
    Values values;
    OB_NARRAY* array = values.make_longs(COUNT);
    std::vector<uint32_t> order(1 << 16);
    std::mt19937 random;
    for (uint32_t& index : order)
        index = random() % COUNT;
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(ot_array_index(values.ctx, array, order[i++ % order.size()])->value);
}
BENCHMARK(index_at_random);

void copy_array(benchmark::State& state, Values& values, OB_NARRAY* array) {
    for (auto _ : state)
        ob_free_array_nodes(values.ctx, ot_copy_array(values.ctx, array));
    state.SetItemsProcessed(state.iterations() * array->used());
}

void copy_longs(benchmark::State& state) {
    Values values;
    copy_array(state, values, values.make_longs(100'000));
}
BENCHMARK(copy_longs)->Unit(benchmark::kMicrosecond);

void copy_strings(benchmark::State& state) {
    Values values;
    copy_array(state, values, values.make_array(OB_STRING, 10'000, [&](OBDATA* element, uint32_t) {
        ob_free_memory(values.ctx, element->text);
        element->text = ob_dup_string(values.ctx, u"a string of usual length");
    }));
}
BENCHMARK(copy_strings)->Unit(benchmark::kMicrosecond);

} // namespace
