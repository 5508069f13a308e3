// What the handlers of the operators on ANY, of array elements and of fields cost, the pushes of their
// operands included.
#include "classes/instances/obcreate.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcontext.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfnumber.h"
#include "engine/loop/rtengine.h"
#include "engine/loop/rtenvir.h"
#include "groups/storage/obgroupops.h"

#include <benchmark/benchmark.h>

namespace {

// A running session with the system types.
struct Machine {
    ShrLog* const log = shr_log_create();
    ShrHeap* const heap = shr_heap_create(0);
    COB_THIS* const ctx = ob_mgr_init(log, heap);
    RT_HANDLERS handlers = {};

    Machine() {
        ob_set_mode(ctx, OB_MODE_DEPLOYED);
        rt_init(ctx);
        rt_start_run(ctx);
        ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0);
        rt_grow_eval_stack(ctx, 4);
        sf_enter_any_handlers(handlers);
        sf_enter_array_handlers(handlers);
        sf_enter_object_handlers(handlers);
        sf_enter_assign_handlers(handlers);
    }
    ~Machine() {
        ctx->stack_top = ctx->stack_base;
        ob_mgr_terminate(ctx);
        shr_heap_destroy(heap);
        shr_log_destroy(log);
    }

    template <OB_VALUE_TYPE TYPE>
    void push(int16_t number) {
        sf_set_number<TYPE>(sf_push(ctx), ot_cast<TYPE, OB_INT>(number), false);
    }
    void run(RT_OPCODE opcode, uint16_t operand = 0) {
        const uint16_t operands[] = {operand, 0};
        handlers[opcode](ctx, operands, nullptr);
    }
};

template <RT_OPCODE OPCODE, OB_VALUE_TYPE LEFT, OB_VALUE_TYPE RIGHT>
void any(benchmark::State& state) {
    Machine machine;
    for (auto _ : state) {
        machine.push<LEFT>(7);
        machine.push<RIGHT>(2);
        machine.run(OPCODE);
        sf_pop(machine.ctx);
    }
}
BENCHMARK(any<SM_ADD_ANY, OB_LONG, OB_LONG>);
BENCHMARK(any<SM_ADD_ANY, OB_INT, OB_DOUBLE>);
BENCHMARK(any<SM_GT_ANY, OB_LONG, OB_INT>);

template <RT_OPCODE OPCODE>
void element(benchmark::State& state) {
    Machine machine;
    OB_NARRAY* array = ot_array_create_unbounded(machine.ctx, ob_class_key(OB_NO_GROUP, OB_LONG), 0);
    ot_array_index(machine.ctx, array, 1023);
    uint32_t position = 0;
    for (auto _ : state) {
        sf_set(sf_push(machine.ctx), array, OB_NEW_ARRAY, OB_LONG);
        machine.push<OB_ULONG>(static_cast<int16_t>(++position % 1024));
        machine.run(OPCODE);
        sf_pop(machine.ctx);
    }
    ob_free_array_nodes(machine.ctx, array);
}
BENCHMARK(element<SM_INDEX_ERR_CHK>);
BENCHMARK(element<SM_INDEX_LV>);

template <bool STORES>
void field(benchmark::State& state) {
    Machine machine;
    COB_THIS* ctx = machine.ctx;
    OB_GROUP* group = ctx->sys_group;
    uint16_t handle = ob_type_reference(ctx, group, u"message");
    OB_OBJECT* instance = ob_create_obinst(ctx, ob_class_key(group->id, handle));
    ob_insert_instance_ref(ctx, instance, &instance);
    OB_FIELD_REFERENCE found;
    const uint32_t number =
        ob_type_field_ref(ctx, &group, &handle, u"returnvalue", nullptr, OB_NO_CLASS, &found);
    const RT_FIELD_RECORD record = {OB_NO_CONST, static_cast<uint16_t>(number), 0};
    ctx->curr_group = group;
    const uint32_t reference = ob_set_const(ctx, group, &record, record.KIND, 1, sizeof record);

    for (auto _ : state) {
        sf_set(sf_push(ctx), instance, OB_NEW_POINTER, handle, group->id);
        sf_set(sf_push(ctx), reference, 0, OB_VOID);
        if (STORES) {
            machine.run(SM_DOT_LV, 2);
            machine.push<OB_LONG>(7);
            machine.run(SM_ASSIGN_LONG, 2);
        } else {
            machine.run(SM_DOT);
            sf_pop(ctx);
        }
    }
    if (ctx->stack_top != ctx->stack_base || number == OB_NO_ID)
        state.SkipWithError("the field wasn't reached");
    ob_clear_instance_ref(ctx, &instance);
}
BENCHMARK(field<false>)->Name("field_read");
BENCHMARK(field<true>)->Name("field_store");

} // namespace
