// What it costs to open and close a routine for a call, and to call one from outside the scripts.
#include "api/kxmodules.h"
#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "compiled_class.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"

#include <benchmark/benchmark.h>

namespace {

// A class with one routine, and as much of a session as its calls need. The routine has two arguments and
// three more variables, all of one type.
class Routine {
public:
    COB_THIS context;
    COB_THIS* const ctx = &context;

    explicit Routine(uint16_t variable_type) {
        context.heap = shr_heap_create(0);
        context.lvalue_subpool = shr_subpool_create(context.heap);
        context.group_slots = &table_;
        context.curr_group = &group_;
        context.call_depth = 1; // the caller's: nothing is due when the call returns
        table_.count = 1;
        table_.blocks[0] = &slot_;
        slot_.reference = &reference_;
        reference_.group = &group_;
        reference_.load_state = OB_LOAD_FULL;

        type_.decl = &decl_;
        type_.class_decl = &class_decl_;
        type_.prototypes = &prototype_;
        class_decl_.prototypes = 1;
        ob_init_looksym(ctx, &type_.modules, 8, 16, 100, SHR_BASE_POOL);
        type_.routines = ob_init_routlist(ctx, 8, SHR_BASE_POOL);
        OB_ROUTINE_DECLARATION declaration = {};
        declaration.name = u"f";
        uint32_t error;
        ob_rout_declare(ctx, &group_, &type_, &declaration, &prototype_.routine, &error);

        context.curr_routine = ob_fetch_routine(&type_, prototype_.routine, nullptr);
        const uint16_t flags = ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, variable_type));
        for (const char16_t* name : {u"a", u"b", u"c", u"d", u"e"})
            ob_local_var_declare(ctx, &group_, name, flags, 0, variable_type, nullptr);
        context.curr_routine = nullptr;
    }
    ~Routine() { shr_heap_destroy(context.heap); }

    void call(OBDATA* arguments) {
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        ob_open_routine_inst(ctx, &group_, &type_, 0, arguments, sizeof(OBDATA), 2, 1);
        ob_push_current_group(ctx, &group_);
        benchmark::DoNotOptimize(ctx->curr_routine);
        ob_pop_current_group(ctx);
        ob_close_routine_inst(ctx);
        ob_unset_curr_rtinst_and_return(ctx);
    }

private:
    OB_GROUP_TABLE table_ = {};
    OB_GROUP_SLOT slot_ = {};
    OB_GroupReference reference_;
    OB_GROUP group_ = {};
    OB_TYPE_DECL decl_ = {};
    OB_CLASS_DECL class_decl_ = {};
    OB_PROTOTYPE prototype_ = {};
    OB_TYPE_DESCRIPT type_ = {};
};

void call_with_numbers(benchmark::State& state) {
    Routine routine(OB_LONG);
    for (auto _ : state) {
        OBDATA arguments[] = {ob_node(uint64_t{1}, OB_NEW_LONG, OB_LONG),
                              ob_node(uint64_t{2}, OB_NEW_LONG, OB_LONG)};
        routine.call(arguments);
    }
}
BENCHMARK(call_with_numbers);

void call_with_texts(benchmark::State& state) {
    Routine routine(OB_STRING);
    for (auto _ : state) {
        OBDATA arguments[] = {ob_node(ob_dup_string(routine.ctx, u"first"), OB_NEW_POINTER, OB_STRING),
                              ob_node(ob_dup_string(routine.ctx, u"second"), OB_NEW_POINTER, OB_STRING)};
        routine.call(arguments);
    }
}
BENCHMARK(call_with_texts);

// Functions f of two arguments; the one for two longs is the last.
std::string overloads(int64_t count) {
    const std::string types[] = {"long", "integer", "double", "dec", "real", "string", "date", "boolean"};
    std::string text;
    for (int64_t i = count - 1; i >= 0; --i)
        text += "function long f (" + types[i / 8] + " a, " + types[i % 8] + " b);\nreturn 1\nend function\n";
    return text;
}

void invoke(benchmark::State& state, bool by_name) {
    const CompiledClass type(overloads(state.range()));
    OB_OBJECT* instance = ob_create_obinst(type.ctx, type.key);
    ob_insert_instance_ref(type.ctx, instance, &instance);
    const auto slot =
        static_cast<uint32_t>(ob_class_slots(type.ctx, ob_resolve_class(type.ctx, type.key)).size() - 1);
    for (auto _ : state) {
        OBDATA arguments[] = {ob_node(uint64_t{1}, OB_NEW_LONG, OB_LONG),
                              ob_node(uint64_t{2}, OB_NEW_LONG, OB_LONG)};
        OBDATA result;
        const int32_t status = by_name ? ob_invoke_dynamic(instance, nullptr, 0, u"f", 2, arguments, &result)
                                       : ob_invoke_static(instance, nullptr, slot, 2, arguments, &result);
        if (status != KX_OK || result.value != 1)
            state.SkipWithError("the call failed");
    }
    ob_clear_instance_ref(type.ctx, &instance);
}
BENCHMARK_CAPTURE(invoke, by_slot, false)->Arg(1);
BENCHMARK_CAPTURE(invoke, by_name, true)->Arg(1)->Arg(50);

} // namespace
