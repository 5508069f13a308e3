// How the steps of a translation are put together. The translator keeps a picture of the stack in which a
// slot may be only promised: its value is still in its variable, or in the accumulator. Promises are kept
// when a stretch ends.
//
// A replay must find the slots that were there when the stretch began. So at most one of them is promised
// anew at a time, and it is written last.
//
// The promise of a packet can't be kept by a step. Where it would have to be, the block is translated once
// more, and that instruction is left to its handler.
#pragma once

#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "engine/loop/rtprogram.h"

#include <algorithm>
#include <set>

class StretchWriter {
public:
    StretchWriter(COB_THIS* ctx, OB_PCODE_BLOCK* block, const RT_VERIFIED& verified,
                  std::set<uint32_t>& real_packets)
        : ctx_(ctx), block_(block), verified_(verified), real_packets_(real_packets),
          lists_(rt_find_literal_lists(ctx, *block, verified)) {}

    RT_PROGRAM* assemble(); // null without memory

protected:
    using enum RT_ACTION;

    static constexpr uint32_t MAX_OFFSET = 0x10000; // of an operand

    // How an assignment names its target.
    enum Mode : uint16_t { DIRECT = 0, THROUGH_PACKET = 1, ENDING_PACKET = 2 };

    struct Value {
        enum Where { STACKED, IN_CELL, LITERAL, ACCUMULATED };

        Where where = STACKED;
        RT_OPERAND cell = {};
        RT_ACTION push = PUSH_VALUE; // that keeps the promise
        uint16_t type = OB_VOID;     // of what is accumulated, or was until it had to make way
        RT_OPERAND group = cell;     // whose group the cell's class is read in
        Mode mode = DIRECT;          // otherwise a packet is promised, by the instruction at `pc`
        uint32_t pc = 0;

        bool is_double() const { return push == PUSH_DOUBLE || push == SPILL_DOUBLE || push == SPILL_FLOAT; }
        bool is_promised(RT_ACTION action) const { return where != STACKED && push == action; }
        bool is_plain() const {
            return where != ACCUMULATED && push == PUSH_VALUE;
        } // its cell is all that it is
    };

    RT_PLACE& place(uint32_t pc) { return verified_.places[pc / 2]; }
    uint32_t behind(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(block_->code[pc / 2]); }

    // The instruction at `pc`, if it is one of these.
    const uint16_t* instruction(uint32_t pc, std::initializer_list<RT_OPCODE> opcodes) const {
        const uint16_t* word = block_->code + pc / 2;
        return pc < block_->code_size && std::ranges::count(opcodes, word[0]) ? word : nullptr;
    }
    // The instruction at `pc`, if nothing but the one being translated leads to it.
    const uint16_t* joinable(uint32_t pc) {
        return pc == pc_ || (pc < block_->code_size && !place(pc).is_target) ? block_->code + pc / 2
                                                                             : nullptr;
    }
    // Where the instruction lies that takes the slot at `index` with those above it; the code's end when a
    // jump leads into the way, or a result might come to lie there first.
    uint32_t taker_of(uint32_t index) { return taker_of(index, next_); }
    uint32_t taker_of(uint32_t index, uint32_t from) {
        for (uint32_t pc = from; joinable(pc) && place(pc).is_reached; pc = behind(pc)) {
            const uint32_t depth = behind(pc) < block_->code_size ? place(behind(pc)).depth : 0;
            if (depth <= index + 1)
                return depth == index ? pc : block_->code_size;
        }
        return block_->code_size;
    }

    RT_STEP& add(RT_ACTION action, RT_OPERAND a = {}, RT_OPERAND b = {}, RT_OPERAND c = {}) {
        open_operation_.reset();
        return steps_.emplace_back(RT_STEP{action, static_cast<uint16_t>(start_), a, b, c, {}});
    }

    void begin_stretch(uint32_t pc) {
        start_ = pc;
        start_depth_ = place(pc).depth;
        stack_.resize(start_depth_);
        for (uint32_t i = 0; i < std::min(start_depth_, RT_FOLLOWED_SLOTS); ++i)
            stack_[i] = {Value::STACKED, slot_at(i)};
        place(pc).step = static_cast<uint32_t>(steps_.size());
        open_operation_.reset();
    }

    bool finish() {
        begin_stretch(next_);
        return true;
    }

    bool has_step(RT_ACTION action) { // in the stretch so far
        return std::any_of(steps_.begin() + place(start_).step, steps_.end(),
                           [=](const RT_STEP& step) { return step.action == action; });
    }

    // Of a local variable that is a text, or a number in its cell; or of the elements of one that is an array
    // of such. Else OB_VOID.
    uint16_t plain_type_of(RT_OPERAND variable, bool of_elements = false) const {
        if (variable.base != RT_LOCALS)
            return OB_VOID;
        const OB_LOOKUP_ENTRY* entry =
            ob_looksym_entry(&ctx_->curr_routine->variables, variable.offset / sizeof(OB_LOOKUP_ENTRY));
        constexpr OB_VALUE_TYPE PLAIN[] = {OB_STRING, OB_INT,   OB_UINT, OB_LONG, OB_ULONG,
                                           OB_BYTE,   OB_FLOAT, OB_BOOL, OB_CHAR};
        const bool is_plain = entry->node.is_array() == of_elements && !ot_is_any(&entry->node) &&
                              std::ranges::count(PLAIN, entry->node.type);
        return is_plain ? entry->node.type : uint16_t{OB_VOID};
    }

    void add_push(const Value& value, RT_OPERAND slot) {
        const uint16_t type = value.is_plain() ? plain_type_of(value.cell) : uint16_t{OB_VOID};
        if (type == OB_VOID)
            add(value.where == Value::LITERAL ? PUSH_LITERAL : value.push, value.cell, value.group, slot);
        else
            add(PUSH_PLAIN, value.cell, {0, type}, slot).marks =
                uint64_t{OB_NO_GROUP} << 32 | (type == OB_STRING ? OB_BORROWED : 0);
    }

    void keep_promise(uint32_t index) {
        Value& value = stack_[index];
        if (value.mode != DIRECT)
            real_packets_.insert(value.pc);
        else if (value.where == Value::ACCUMULATED)
            add(value.push, {}, {0, value.type}, slot_at(index));
        else if (value.where != Value::STACKED)
            add_push(value, slot_at(index));
        value = {Value::STACKED, slot_at(index), PUSH_VALUE, value.type};
    }

    void keep_promises() {
        for (uint32_t index = followed(); index-- > 0;)
            keep_promise(index);
    }

    void cut_here() {
        keep_promises();
        begin_stretch(pc_);
    }

    uint32_t followed() const { return std::min(size(), RT_FOLLOWED_SLOTS); }
    uint32_t size() const { return static_cast<uint32_t>(stack_.size()); }
    Value& value(uint32_t below_top) { return stack_[size() - below_top]; }
    static RT_OPERAND slot_at(uint32_t index) {
        return {RT_SLOTS, static_cast<uint16_t>(index * sizeof(OB_VALUE_SLOT))};
    }
    static RT_OPERAND found_at(uint32_t index) { return {static_cast<uint16_t>(RT_FOUND + index), 0}; }

    // Before the values from `first` to before `end` give way to a new promise.
    void make_way(uint32_t first, uint32_t end) {
        for (uint32_t index = 0; index < std::min(start_depth_, size()); ++index) {
            if ((index < first || index >= end) && stack_[index].where != Value::STACKED)
                return cut_here();
        }
    }
    // The same for a result in one of the two accumulators.
    void free_accumulator(RT_NUMBER type, uint32_t first, uint32_t end) {
        make_way(first, end);
        for (uint32_t index = 0; index < size(); ++index) {
            const Value& other = stack_[index];
            if ((index < first || index >= end) && other.where == Value::ACCUMULATED &&
                other.is_double() == (type == RT_NUMBER::DOUBLE))
                keep_promise(index);
        }
    }
    // A store or a jump can end the stretch only if nothing else is left to do.
    bool is_last(uint32_t operands) const {
        return std::all_of(stack_.begin(), stack_.end() - operands,
                           [](const Value& value) { return value.where == Value::STACKED; });
    }

    void end_block() { add(END, {0, static_cast<uint16_t>(size())}); }

    static constexpr uint32_t ONWARD = RT_PLACE::NO_STEP; // stands for the step behind
    struct Jump {
        uint32_t step;
        uint32_t yes, no; // in the code
    };
    struct OpenOperation {
        RT_ACTION ending;
        bool is_test;
    };

    COB_THIS* ctx_;
    OB_PCODE_BLOCK* block_;
    RT_VERIFIED verified_;
    std::set<uint32_t>& real_packets_; // the instructions that must make theirs
    std::vector<RT_STEP> steps_;
    std::vector<OBDATA> literals_;
    std::vector<Jump> jumps_;
    uint32_t fields_ = 0; // of the running instance, up to the last one that a step works on
    const std::vector<RT_LITERAL_LIST> lists_; // in their order in the code

    uint32_t pc_ = 0;    // of the instruction being translated
    uint32_t next_ = 0;  // behind it, and behind those that are joined with it
    uint32_t start_ = 0; // of the stretch
    uint32_t start_depth_ = 0;
    uint32_t references_ = 0; // as the program's
    std::vector<Value> stack_;
    std::optional<OpenOperation>
        open_operation_;                // the last step, while it could still be made to end the stretch
    uint32_t open_operation_index_ = 0; // of its result in the stack

private:
    uint32_t end_of_jumps(uint32_t pc);
    void shorten_loops();
    std::vector<uint32_t> count_ways(std::span<const RT_STEP> steps) const;
    bool is_used(RT_OPERAND variable, size_t stores, size_t reads) const;
    void choose_without_copy(std::span<RT_STEP> steps, RT_PLACE* places) const;
};
