// What it costs to assign a value to a variable.
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "kx_class.h"
#include "numbers/classes.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace {

// As much of a session as single values need.
struct Session {
    COB_THIS context;
    COB_THIS* const ctx = &context;

    Session() {
        context.heap = shr_heap_create(0);
        context.lvalue_subpool = shr_subpool_create(context.heap);
    }
    ~Session() { shr_heap_destroy(context.heap); }
};

void assign_long(benchmark::State& state) {
    Session session;
    OBDATA variable = ob_node(uint64_t{0}, OB_NEW_LONG, OB_LONG);
    OBDATA value = ob_node(uint64_t{5}, OB_NEW_LONG, OB_LONG);
    for (auto _ : state) {
        ot_set_lvalue(session.ctx, OB_NO_GROUP, &variable, &value, false);
        benchmark::DoNotOptimize(variable.value);
    }
}
BENCHMARK(assign_long);

// As `a = b` does: a copy of b's text goes to a, whose old text is freed.
void assign_string(benchmark::State& state) {
    Session session;
    OBDATA variable = ob_node(nullptr, OB_NEW_POINTER, OB_STRING);
    for (auto _ : state) {
        OBDATA value = ob_node(ob_dup_string(session.ctx, u"the quick brown fox"), OB_NEW_POINTER, OB_STRING);
        ot_set_lvalue(session.ctx, OB_NO_GROUP, &variable, &value, false);
    }
    ot_free_out_node(session.ctx, &variable);
}
BENCHMARK(assign_string);

// The argument is the number of other variables that hold each instance.
void assign_instance(benchmark::State& state) {
    Session session;
    class Instance : public OB_OBJECT {
    } instances[2];
    std::vector<OB_OBJECT*> others[2];
    for (int i = 0; i < 2; ++i) {
        others[i].assign(static_cast<size_t>(state.range()), &instances[i]);
        for (OB_OBJECT*& word : others[i])
            instances[i].insertReference(&word, OB_HOLDER_TRACED);
    }
    OBDATA variable = ob_node(nullptr, OB_NEW_POINTER, classes::korvobject);
    uint32_t turn = 0;
    for (auto _ : state) {
        OBDATA value = ob_node(&instances[turn ^= 1], OB_NEW_POINTER, classes::korvobject);
        ot_set_lvalue(session.ctx, OB_NO_GROUP, &variable, &value, false);
    }
    ot_free_out_node(session.ctx, &variable);
}
BENCHMARK(assign_instance)->Arg(1)->Arg(100'000);

} // namespace
