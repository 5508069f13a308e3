// What the handlers of the typed opcodes cost, the pushes of their operands included.
#include "core/context/obmemory.h"
#include "engine/instructions/sfnumber.h"

#include <benchmark/benchmark.h>
#include <string>

namespace {

// As much of a session as handlers need.
struct Machine {
    COB_THIS context;
    COB_THIS* const ctx = &context;
    // Four slots are enough because no benchmark here has more than three values on the stack at
    // once: join_and_assign pushes its variable and two texts. One that pushes more needs a longer
    // array.
    OB_VALUE_SLOT stack[4] = {}, scratch = {};
    RT_HANDLERS handlers = {};

    Machine() {
        // The heap comes first, as the subpool is made inside it.
        context.heap = shr_heap_create(0);
        context.lvalue_subpool = shr_subpool_create(context.heap);
        context.stack_base = context.stack_top = stack;
        // The table starts out empty, and each of these calls enters the handlers of one group. An
        // opcode of another group needs its own call here, because run() calls whatever the table
        // holds.
        sf_enter_arithmetic_handlers(handlers);
        sf_enter_compare_handlers(handlers);
        sf_enter_assign_handlers(handlers);
        sf_enter_convert_handlers(handlers);
    }
    ~Machine() {
        context.stack_base = context.stack_top = nullptr;
        shr_heap_destroy(context.heap);
    }

    void push(const void* data, uint16_t type) { sf_set(sf_push(ctx), data, OB_NEW_POINTER, type); }
    void run(RT_OPCODE opcode, uint16_t operand = 0) {
        const uint16_t operands[] = {operand, 0};
        handlers[opcode](ctx, operands, &scratch);
    }
};

ShrDecimal decimal(const char16_t* digits) {
    ShrDecimal number;
    std::ignore = shr_dec_from_text(&number, digits);
    return number;
}

void decimals(benchmark::State& state, RT_OPCODE opcode) {
    Machine machine;
    const ShrDecimal a = decimal(u"12345.67"), b = decimal(u"1.0375");
    for (auto _ : state) {
        // The operands start from the bottom again in every pass, whatever the handler left there,
        // so that the results don't pile up in the four slots.
        machine.context.stack_top = machine.stack;
        sf_set_number<OB_DEC>(sf_push(machine.ctx), a, false);
        sf_set_number<OB_DEC>(sf_push(machine.ctx), b, false);
        machine.run(opcode);
    }
}
BENCHMARK_CAPTURE(decimals, add, SM_ADD_DEC);
BENCHMARK_CAPTURE(decimals, multiply, SM_MULT_DEC);
BENCHMARK_CAPTURE(decimals, divide, SM_DIV_DEC);
BENCHMARK_CAPTURE(decimals, compare, SM_LT_DEC);

// Into a variable with two places, to which the value is rounded.
void decimal_store(benchmark::State& state, RT_OPCODE opcode) {
    Machine machine;
    const ShrDecimal amount = decimal(u"1.0375");
    OBDATA total = ob_node(ob_dup_dec(machine.ctx, &amount), ob_with_subkind(OB_NEW_POINTER, 2), OB_DEC);
    for (auto _ : state) {
        // The address of the variable lies below the value. The stack top isn't set back in this
        // loop, so it relies on the handler to take both off.
        machine.push(&total, OB_DEC);
        sf_set_number<OB_DEC>(sf_push(machine.ctx), amount, false);
        machine.run(opcode);
    }
}
BENCHMARK_CAPTURE(decimal_store, assign, SM_ASSIGN_DEC);
BENCHMARK_CAPTURE(decimal_store, add, SM_ADDASSIGN_DEC);

// s = a + a; the argument is the length of a.
void join_and_assign(benchmark::State& state) {
    Machine machine;
    const std::u16string part(static_cast<size_t>(state.range()), u'x');
    OBDATA variable = ob_node(nullptr, OB_NEW_POINTER, OB_STRING);
    for (auto _ : state) {
        machine.push(&variable, OB_STRING);
        machine.push(part.c_str(), OB_STRING);
        machine.push(part.c_str(), OB_STRING);
        machine.run(SM_CAT_STRING);
        sf_pop(machine.ctx);
        // The joined text is copied from scratch, which run() hands to every handler, onto the
        // stack, where the assignment finds it above the variable.
        ot_slot_copy(sf_slot(machine.ctx), &machine.scratch);
        machine.run(SM_ASSIGN_STRING);
    }
}
BENCHMARK(join_and_assign)->Arg(10)->Arg(1000);

void compare_texts(benchmark::State& state, RT_OPCODE opcode) {
    Machine machine;
    for (auto _ : state) {
        // The texts differ only in the last of their 13 characters, so a comparison from the left
        // has to pass 12 equal ones first.
        machine.push(u"customer 1041", OB_STRING);
        machine.push(u"customer 1042", OB_STRING);
        machine.run(opcode);
        sf_pop(machine.ctx);
    }
}
BENCHMARK_CAPTURE(compare_texts, equal, SM_EQ_STRING);
BENCHMARK_CAPTURE(compare_texts, less, SM_LT_STRING);

} // namespace
