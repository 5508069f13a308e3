// What it costs to open and close a routine for a call, beside running it.
#include "classes/obframe.h"
#include "classes/obroutlist.h"
#include "core/obcurent.h"
#include "core/obmemory.h"
#include "core/obroutine.h"
#include "core/obsymtab.h"
#include "core/ottools.h"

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

} // namespace
