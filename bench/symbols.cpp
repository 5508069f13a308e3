// Names in a looksym table: found by id and by name, declared, and the index built after reading.
#include "core/symbols/obsymtab.h"

#include <benchmark/benchmark.h>
#include <random>
#include <string>
#include <vector>

namespace {

struct Names {
    COB_THIS context;
    // Points into the object itself, so a Names must not be copied or moved: the copy's pointer
    // would lead to the old context.
    COB_THIS* const ctx = &context;
    std::vector<std::u16string> names;
    LookSymTable table;

    explicit Names(size_t count) {
        context.heap = shr_heap_create(0);
        for (size_t i = 0; i < count; i++) {
            // The factor makes the numbers differ in length and lie apart: variable_0,
            // variable_7919, variable_15838. No name occurs twice.
            const std::string number = std::to_string(i * 7919);
            names.push_back(u"variable_" + std::u16string(number.begin(), number.end()));
        }
        ob_init_looksym(ctx, &table, 8, 16, 100, SHR_BASE_POOL);
    }
    // The table isn't released by itself, as its memory goes with the heap.
    ~Names() { shr_heap_destroy(context.heap); }

    void declare() {
        for (const std::u16string& name : names)
            ob_looksym_declare(ctx, &table, name.c_str(), nullptr);
    }
};

void find_name(benchmark::State& state) {
    Names all(static_cast<size_t>(state.range()));
    all.declare();
    // The names are drawn before the loop, so the time has no random numbers in it. The generator
    // has its default seed, which gives the same choice in each run.
    std::vector<const char16_t*> wanted(1024);
    std::mt19937 random;
    for (const char16_t*& name : wanted)
        name = all.names[random() % all.names.size()].c_str();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(ob_looksym_reference(all.ctx, &all.table, wanted[i++ % wanted.size()]));
}
BENCHMARK(find_name)->Arg(10)->Arg(1000)->Arg(10'000)->Arg(60'000);

void declare_names(benchmark::State& state) {
    Names all(static_cast<size_t>(state.range()));
    for (auto _ : state) {
        all.declare();
        // Empties the table for the next round, which would otherwise meet names that are already
        // declared. The time includes it.
        ob_looksym_reset(all.ctx, &all.table);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(declare_names)->Arg(100)->Arg(10'000)->Arg(60'000)->Unit(benchmark::kMicrosecond);

void build_index(benchmark::State& state) {
    Names all(static_cast<size_t>(state.range()));
    all.declare();
    // The index is deleted in the round that built it, so the time covers both and memory doesn't
    // grow with the rounds.
    for (auto _ : state)
        ob_del_symtab(all.ctx, ob_build_symtab(all.ctx, 8, all.table.lookup));
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(build_index)->Arg(100)->Arg(10'000)->Unit(benchmark::kMicrosecond);

} // namespace
