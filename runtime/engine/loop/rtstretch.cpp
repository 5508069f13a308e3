#include "engine/loop/rtstretch.h"

#include "engine/loop/rtsignature.h"

#include <map>
#include <memory>

using enum RT_NUMBER;
using enum RT_OPERATION;

static void join_counter(RT_STEP& step, const RT_STEP& test) {
    for (const RT_NUMBER type : {INT, LONG}) {
        if (step.action == rt_action(ADD, type, RT_SOURCES::CELLS, true) &&
            test.action == rt_action(LE, type, RT_SOURCES::CELLS, true) && step.a == step.c &&
            step.a == test.a)
            step.action = rt_action(RT_ACTION::COUNT_INT, type);
    }
    if (step.action == rt_action(ADD, LONG, RT_SOURCES::CELLS, true) && test.action == RT_ACTION::IF_WITHIN &&
        step.a == step.c && step.a == test.a)
        step.action = RT_ACTION::COUNT_ITEMS;
}

// Where a jump to that place ends, if others follow. Jumps back are left alone, since an endless loop has to
// see whether the session is stopped.
uint32_t StretchWriter::end_of_jumps(uint32_t pc) {
    while (pc != ONWARD) {
        const uint32_t step = place(pc).step;
        if (steps_[step].action != JUMP)
            return pc;
        const auto next = std::ranges::lower_bound(jumps_, step, {}, &Jump::step);
        if (next->yes <= pc)
            return pc;
        pc = next->yes;
    }
    return pc;
}

// A jump to a test becomes that test, and a counter's increment before it does the test too.
void StretchWriter::shorten_loops() {
    for (Jump& jump : jumps_)
        jump = {jump.step, end_of_jumps(jump.yes), end_of_jumps(jump.no)};
    for (Jump& jump : jumps_) {
        if (steps_[jump.step].action != JUMP)
            continue;
        const uint32_t target = place(jump.yes).step;
        const auto test = std::ranges::lower_bound(jumps_, target, {}, &Jump::step);
        if (test == jumps_.end() || test->step != target || test->yes == ONWARD || test->no == ONWARD)
            continue;
        steps_[jump.step] = steps_[target];
        jump = {jump.step, test->yes, test->no};
        if (jump.step > 0)
            join_counter(steps_[jump.step - 1], steps_[jump.step]);
    }
}

// The tests of a `choose case` behind the assignment of its text, as long as they compare with literals.
static std::vector<RT_STEP*> tests_behind(RT_STEP* assignment) {
    std::vector<RT_STEP*> tests;
    RT_STEP* last = assignment;
    for (RT_STEP* test = last + 1;
         test > last && test->action == RT_ACTION::IF_SAME_LITERAL && test->a == assignment->c;
         test = const_cast<RT_STEP*>(last->branch.no))
        tests.push_back(last = test);
    return tests;
}

// For each step, how many others lead to it.
std::vector<uint32_t> StretchWriter::count_ways(std::span<const RT_STEP> steps) const {
    std::vector<uint32_t> ways(steps.size() + 1);
    for (size_t i = 0; i < steps.size(); ++i)
        ways[i + 1] = steps[i].action != END;
    for (const Jump& jump : jumps_) {
        --ways[jump.step + 1];
        ++ways[steps[jump.step].branch.yes - steps.data()];
        ++ways[steps[jump.step].branch.no - steps.data()];
    }
    return ways;
}

// Whether the code stores into the local variable, and reads it, just so often.
bool StretchWriter::is_used(RT_OPERAND variable, size_t stores, size_t reads) const {
    for (uint32_t pc = 0; pc < block_->code_size; pc = behind(pc)) {
        const uint16_t* word = block_->code + pc / 2;
        if (rt_signature(word[0]).form == RT_FORM::Local &&
            word[1] == variable.offset / sizeof(OB_LOOKUP_ENTRY))
            --(word[0] == SM_PUSH_LOCAL_VAR ? reads : stores);
    }
    return !stores && !reads;
}

// A `choose case` keeps a copy of its text in a variable. Where that serves for nothing else, the tests read
// the text where it lies. A replay of them begins with the assignment, so nothing but the steps before may
// lead there.
void StretchWriter::choose_without_copy(std::span<RT_STEP> steps, RT_PLACE* places) const {
    struct Choice {
        RT_STEP* assignment;
        std::vector<RT_STEP*> tests;
    };
    std::map<uint16_t, std::vector<Choice>> choices; // by the variable
    for (RT_STEP& step : steps) {
        if (step.action == ASSIGN_TEXT && step.c.base == RT_LOCALS)
            choices[step.c.offset].push_back({&step, tests_behind(&step)});
    }
    const std::vector<uint32_t> ways = choices.empty() ? std::vector<uint32_t>() : count_ways(steps);
    for (const auto& [offset, of_variable] : choices) {
        size_t tests = 0;
        bool are_closed = true;
        for (const Choice& choice : of_variable) {
            tests += choice.tests.size();
            for (const RT_STEP* test : choice.tests)
                are_closed &= ways[test - steps.data()] == 1;
        }
        if (!tests || !are_closed || !is_used({RT_LOCALS, offset}, of_variable.size(), tests))
            continue;
        for (const auto& [assignment, its_tests] : of_variable) {
            if (assignment->a.base == RT_SLOTS || its_tests.empty())
                continue;
            for (RT_STEP* test : its_tests) {
                places[test->pc / 2].step = RT_PLACE::NO_STEP;
                test->pc = assignment->pc;
                test->a = assignment->a;
            }
            *assignment = *its_tests.front();
        }
    }
}

RT_PROGRAM* StretchWriter::assemble() {
    shorten_loops();
    const auto bytes = [](const auto& items) {
        return items.size() * sizeof items[0];
    };
    size_t size = sizeof(RT_PROGRAM) + bytes(steps_) + literals_.size() * sizeof(OB_VALUE_SLOT) +
                  bytes(verified_.places) + lists_.size() * sizeof(RT_TABLE);
    for (const RT_LITERAL_LIST& list : lists_)
        size += rt_table_size(list);
    auto* program = static_cast<RT_PROGRAM*>(shr_subpool_alloc_beside(block_, size));
    if (!program)
        return nullptr;
    auto* steps = reinterpret_cast<RT_STEP*>(program + 1);
    auto* literals =
        reinterpret_cast<OB_VALUE_SLOT*>(std::uninitialized_copy(steps_.begin(), steps_.end(), steps));
    auto* tables = reinterpret_cast<RT_TABLE*>(literals + literals_.size());
    auto* arrays = reinterpret_cast<uint8_t*>(tables + lists_.size());
    for (size_t i = 0; i < lists_.size(); ++i) {
        new (&tables[i]) RT_TABLE{lists_[i].variable, lists_[i].pc, rt_place_table(lists_[i], arrays)};
        arrays += rt_table_size(lists_[i]);
    }
    auto* places = reinterpret_cast<RT_PLACE*>(arrays);
    std::uninitialized_copy(verified_.places.begin(), verified_.places.end(), places);
    for (const Jump& jump : jumps_) {
        const auto led_to = [&](uint32_t pc) {
            return steps + (pc == ONWARD ? jump.step + 1 : place(pc).step);
        };
        steps[jump.step].branch = {led_to(jump.yes), led_to(jump.no)};
    }
    choose_without_copy({steps, steps_.size()}, places);
    for (size_t i = 0; i < literals_.size(); ++i) {
        const OBDATA& node = literals_[i];
        if (node.type == OB_DOUBLE)
            sf_set_in_room(&literals[i], node.value, false, OB_DOUBLE);
        else
            sf_set(&literals[i], node.value, node.flags, node.type);
    }
    return new (program) RT_PROGRAM{steps,
                                    literals,
                                    places,
                                    verified_.max_stack,
                                    verified_.locals,
                                    fields_,
                                    references_,
                                    {tables, lists_.size()}};
}
