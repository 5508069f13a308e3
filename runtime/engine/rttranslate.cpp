// From p-code to steps. The translator keeps a picture of the stack in which a slot may be only promised: its
// value is still in its variable, or in the accumulator. Promises are kept when a stretch ends.
//
// A replay must find the slots that were there when the stretch began. So at most one of them is promised
// anew at a time, and it is written last.
#include "engine/rtprogram.h"
#include "engine/sfnumber.h"
#include "engine/sfpush.h"

#include <algorithm>
#include <memory>

namespace {

using enum RT_ACTION;
using enum RT_NUMBER;
using enum RT_OPERATION;

// An operand's offset has 16 bits. A step cannot name what lies at or beyond this limit, so
// local() and literal() then give nothing and the handler does the instruction.
constexpr uint32_t MAX_OFFSET = 0x10000;

// One slot of the picture. STACKED means that the slot itself holds the value. The others are
// promises, each kept by a single step: `push` from `cell`, PUSH_LITERAL for a literal, or a spill
// of the accumulator.
struct Value {
    enum Where { STACKED, IN_CELL, LITERAL, ACCUMULATED };

    Where where = STACKED;
    RT_OPERAND cell = {};
    RT_ACTION push = PUSH_VALUE; // that keeps the promise
    uint16_t type = OB_VOID;     // of what is accumulated

    // This also tells which accumulator a value is in: doubles have one, ints and longs share the
    // other.
    bool is_double() const { return push == PUSH_DOUBLE || push == SPILL_DOUBLE; }
};

constexpr uint16_t type_code(RT_NUMBER type) {
    return type == INT ? OB_INT : type == LONG ? OB_LONG : OB_DOUBLE;
}

// Goes once over the code; an instruction gives steps, or only a changed picture. Jumps are noted
// by their position in the code, since a target further on has no step yet, and assemble() turns
// them into pointers. An object is good for one translate().
class Translator {
public:
    Translator(COB_THIS* ctx, OB_PCODE_BLOCK* block, RT_VERIFIED verified)
        : ctx_(ctx), block_(block), verified_(std::move(verified)) {}

    RT_PROGRAM* translate() {
        for (pc_ = 0; pc_ < block_->code_size; pc_ = next_) {
            const uint16_t* word = block_->code + pc_ / 2;
            next_ = behind(pc_);
            if (!place(pc_).is_reached)
                continue;
            // Other paths come to a target with all values in their slots, so the path from above
            // has to bring the same.
            if (place(pc_).is_target)
                cut_here();
            // Promises are kept only for the first RT_FOLLOWED_SLOTS slots. When these are filled,
            // a push would make one beyond them, so the handler takes over.
            if (stack_.size() >= RT_FOLLOWED_SLOTS || !translate_typed(word))
                call_handler(word);
        }
        // pc_ is now at the end of the code, and begin_stretch() uses its place, so `places` needs
        // an entry for it too. A jump to the end thus finds the END step.
        cut_here();
        end_block();
        shorten_loops();
        return assemble();
    }

private:
    // --- Stretches -----------------------------------------------------------------------------------------

    RT_PLACE& place(uint32_t pc) { return verified_.places[pc / 2]; }
    // The opcode and its arguments are words of two bytes: an instruction at 10 with two arguments
    // is followed by the one at 16.
    uint32_t behind(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(block_->code[pc / 2]); }

    // Each step carries the start of its stretch, from which a replay goes. Adding one closes the
    // open operation, which may be changed only while it is the last step.
    RT_STEP& add(RT_ACTION action, RT_OPERAND a = {}, RT_OPERAND b = {}, RT_OPERAND c = {}) {
        open_operation_.reset();
        return steps_.emplace_back(RT_STEP{action, static_cast<uint16_t>(start_), a, b, c, {}});
    }

    // The depth comes from the place and not from the picture, since a handler or a jump may have
    // changed the stack. All slots count as filled from here on, so promises must be kept or used
    // up before.
    void begin_stretch(uint32_t pc) {
        start_ = pc;
        start_depth_ = place(pc).depth;
        stack_.resize(start_depth_);
        for (uint32_t i = 0; i < std::min(start_depth_, RT_FOLLOWED_SLOTS); ++i)
            stack_[i] = {Value::STACKED, slot_at(i)};
        // Jumps to this position are resolved through this index, in shorten_loops() and
        // assemble().
        place(pc).step = static_cast<uint32_t>(steps_.size());
        open_operation_.reset();
    }

    void keep_promise(uint32_t index) {
        Value& value = stack_[index];
        if (value.where != Value::STACKED)
            add(value.where == Value::LITERAL ? PUSH_LITERAL : value.push, value.cell, {0, value.type},
                slot_at(index));
        value = {Value::STACKED, slot_at(index)};
    }

    // Goes from the top down. The slots that the stretch began with lie lowest, so a promised one
    // among them comes after the new ones above it: with a start depth of 2 and promises in 1, 2
    // and 3, the order is 3, 2, 1.
    void cut_here() {
        for (uint32_t index = followed(); index-- > 0;)
            keep_promise(index);
        begin_stretch(pc_);
    }

    uint32_t followed() const { return std::min(size(), RT_FOLLOWED_SLOTS); }
    uint32_t size() const { return static_cast<uint32_t>(stack_.size()); }
    // Counts from 1, which is the topmost value. The reference does not outlive a push to stack_.
    Value& value(uint32_t below_top) { return stack_[size() - below_top]; }
    static RT_OPERAND slot_at(uint32_t index) {
        return {RT_SLOTS, static_cast<uint16_t>(index * sizeof(OB_VALUE_SLOT))};
    }
    // Each slot has a cell of its own for a found address, so items found for slots 3 and 4 in one
    // stretch do not overwrite each other.
    static RT_OPERAND found_at(uint32_t index) { return {static_cast<uint16_t>(RT_FOUND + index), 0}; }

    // Before the values from `first` to before `end` give way to a new promise.
    void make_way(uint32_t first, uint32_t end) {
        // Values in the range are about to be used up and may stay promised. If the stretch began
        // with 3 slots and slot 0 is promised, adding slots 1 and 2 has to cut first, or two old
        // slots would be promised at once. A cut puts the operands in their slots as well, so
        // callers must read their cells after this call, not before.
        for (uint32_t index = 0; index < std::min(start_depth_, size()); ++index) {
            if ((index < first || index >= end) && stack_[index].where != Value::STACKED)
                return cut_here();
        }
    }
    // The same for a result in one of the two accumulators.
    void free_accumulator(RT_NUMBER type, uint32_t first, uint32_t end) {
        make_way(first, end);
        // What is still promised outside the range now lies above the old slots, so it can be
        // spilled without a cut. Only the accumulator that the result needs is emptied.
        for (uint32_t index = 0; index < size(); ++index) {
            const Value& other = stack_[index];
            if ((index < first || index >= end) && other.where == Value::ACCUMULATED &&
                other.is_double() == (type == DOUBLE))
                keep_promise(index);
        }
    }
    // A store or a jump can end the stretch only if nothing else is left to do.
    bool is_last(uint32_t operands) const {
        // This also keeps a variable from being overwritten while an earlier read of it is only
        // promised: with such a value below the operands, the handler does the store, after a cut.
        return std::all_of(stack_.begin(), stack_.end() - operands,
                           [](const Value& value) { return value.where == Value::STACKED; });
    }

    void call_handler(const uint16_t* word) {
        cut_here();
        // TRANSFER is for the instructions that may go on elsewhere than at the next one. The
        // step's pc is already behind the instruction, and its call points into the code of the
        // block, so the program needs the block for as long as it runs.
        const bool transfers = word[0] == SM_GOSUB || word[0] == SM_RETURN_SUB || word[0] == SM_JUMPTRUE ||
                               word[0] == SM_JUMPFALSE || word[0] == SM_JUMP;
        RT_STEP& step = add(transfers ? TRANSFER : HANDLER, {0, static_cast<uint16_t>(size())});
        step.pc = static_cast<uint16_t>(next_);
        step.call = {rt_semfun_table[word[0]], word + 1};
        begin_stretch(next_);
    }

    void end_block() { add(END, {0, static_cast<uint16_t>(size())}); }

    // --- Instructions --------------------------------------------------------------------------------------
    // These are false, and have added nothing that matters, when the handler has to do it.

    bool translate_typed(const uint16_t* word) {
        // clang-format off
#define TYPED(NAME, TYPE)                                                                                        \
        case SM_ADD_##NAME: return operate(ADD, TYPE);                                                           \
        case SM_SUB_##NAME: return operate(SUB, TYPE);                                                           \
        case SM_MULT_##NAME: return operate(MULT, TYPE);                                                         \
        case SM_NEGATE_##NAME: return operate_with(-1, MULT, TYPE);                                              \
        case SM_LT_##NAME: return operate(LT, TYPE);                                                             \
        case SM_LE_##NAME: return operate(LE, TYPE);                                                             \
        case SM_GT_##NAME: return operate(LT, TYPE, SWAPPED);                                                    \
        case SM_GE_##NAME: return operate(LE, TYPE, SWAPPED);                                                    \
        case SM_EQ_##NAME: return operate(EQ, TYPE);                                                             \
        case SM_NE_##NAME: return operate(NE, TYPE);                                                             \
        case SM_ASSIGN_##NAME: return !word[1] && assign(TYPE);                                                  \
        case SM_ADDASSIGN_##NAME: return !word[1] && update(ADD, TYPE);                                          \
        case SM_SUBASSIGN_##NAME: return !word[1] && update(SUB, TYPE);                                          \
        case SM_MULTASSIGN_##NAME: return !word[1] && update(MULT, TYPE);                                        \
        case SM_INCR_##NAME: return !word[1] && count(1, TYPE);                                                  \
        case SM_DECR_##NAME: return !word[1] && count(-1, TYPE);
#define VARIABLE(NAME, PUSH)                                                                                     \
        case SM_PUSH_LOCAL_VAR##NAME: return push_local(word[1], PUSH);                                          \
        case SM_PUSH_SHARED_VAR##NAME: return push_found(FIND_SHARED, {0, word[1]}, PUSH);                       \
        case SM_PUSH_LOCAL_GLOBREF##NAME:                                                                        \
        case SM_PUSH_SHARED_GLOBREF##NAME: return push_found(FIND_GLOBAL, {0, word[1]}, PUSH);

        // In the macros, a negation is a multiplication by -1, a > b becomes b < a, and a store
        // whose argument is not 0 is left to the handler.
        switch (word[0]) {
        TYPED(INT, INT)
        TYPED(LONG, LONG)
        TYPED(DOUBLE, DOUBLE)
        case SM_DIV_DOUBLE: return operate(DIV, DOUBLE);
        // With the type LONG, the operation DIV is used for the remainder; a quotient is
        // translated only for doubles.
        case SM_MOD_LONG: return operate(DIV, LONG);
        case SM_EQ_BOOL: case SM_EQ_CHAR: case SM_EQ_ENUM: return operate(EQ, INT);
        case SM_NE_BOOL: case SM_NE_CHAR: case SM_NE_ENUM: return operate(NE, INT);
        case SM_AND: return operate(AND, INT);
        case SM_OR: return operate(OR, INT);
        case SM_NOT: return operate_with(0, EQ, INT);
        case SM_ASSIGN_ENUM: return !word[1] && assign(INT);

        case SM_CNV_INT_TO_LONG: return convert(word[1], INT, LONG);
        case SM_CNV_INT_TO_DOUBLE: return convert(word[1], INT, DOUBLE);
        case SM_CNV_LONG_TO_INT: return convert(word[1], LONG, INT);
        case SM_CNV_LONG_TO_DOUBLE: return convert(word[1], LONG, DOUBLE);
        case SM_CNV_DOUBLE_TO_LONG: return convert(word[1], DOUBLE, LONG);

        VARIABLE(, PUSH_VALUE)
        VARIABLE(_DOUBLE, PUSH_DOUBLE)
        VARIABLE(_LV, PUSH_LVALUE)
        case SM_PUSH_LOCAL_ARGREF: return push_argument(word[1], PUSH_VALUE);
        case SM_PUSH_LOCAL_ARGREF_DOUBLE: return push_argument(word[1], PUSH_DOUBLE);
        case SM_PUSH_CONST_INT: return push_literal(word[1], OB_NEW_WORD, OB_INT);
        case SM_PUSH_CONST_BOOL: return push_literal(word[1], OB_NEW_WORD, OB_BOOL);
        case SM_PUSH_CONST_LONG: return push_literal(sf_long_operand(word + 1), OB_NEW_LONG, OB_LONG);
        case SM_PUSH_CONST_DOUBLE: return push_pooled(sf_long_operand(word + 1), OB_DOUBLE);
        case SM_PUSH_CONST_STRING: return push_pooled(sf_long_operand(word + 1), OB_STRING);

        // A bound instruction is translated together with the index instruction behind it, or not
        // at all.
        case SM_CALC_UNBOUNDED_ARRAY_BOUND: return index(next_, {1, INT32_MAX, 1, false});
        case SM_CALC_SIMPLE_ARRAY_BOUND: return index(next_, range(1, sf_long_operand(word + 1), 1));
        case SM_ARRAY_BOUND_INFO: return add_dimension(word);

        case SM_JUMPFALSE: return jump_if(0, word[1]);
        case SM_JUMPTRUE: return jump_if(1, word[1]);
        case SM_JUMP: return jump(word[1]);
        case SM_RETURN: return leave();
        // Plain indexing counts from 0. index() is false for an opcode that does not index, so
        // instructions not listed above get to their handlers through here.
        default: return index(pc_, {0, INT32_MAX, 1, false});
        }
#undef VARIABLE
#undef TYPED
        // clang-format on
    }

    bool push(Value pushed) {
        // The stretch has used up some of the slots it began with, and the new value would go over
        // one of them. If it began with 3 and is down to 1, the cut makes 1 the new start depth.
        if (size() < start_depth_)
            cut_here();
        stack_.push_back(pushed);
        return true;
    }

    // Gives nothing without a current routine, without an entry for `id`, or when the offset does
    // not fit; the instruction then goes to its handler.
    std::optional<RT_OPERAND> local(uint32_t id) {
        const size_t offset = id * sizeof(OB_LOOKUP_ENTRY) + offsetof(OB_LOOKUP_ENTRY, node);
        if (!ctx_->curr_routine || !ob_looksym_entry(&ctx_->curr_routine->variables, id) ||
            offset >= MAX_OFFSET)
            return std::nullopt;
        // The program states how many locals it needs: id 4 makes that at least 5.
        verified_.locals = std::max(verified_.locals, id + 1);
        return RT_OPERAND{RT_LOCALS, static_cast<uint16_t>(offset)};
    }

    bool push_local(uint32_t id, RT_ACTION how) {
        const auto cell = local(id);
        return cell && push({Value::IN_CELL, *cell, how});
    }

    bool push_found(RT_ACTION find, RT_OPERAND from, RT_ACTION how) {
        // The push comes first because it may cut, and the find must belong to the new stretch.
        push({Value::IN_CELL, found_at(size()), how});
        add(find, from, {}, value(1).cell);
        return true;
    }

    bool push_argument(uint32_t id, RT_ACTION how) {
        const auto cell = local(id);
        return cell && push_found(FIND_ARGUMENT, *cell, how);
    }

    // A double's value word has its bits, until the program is assembled.
    std::optional<Value> literal(uint64_t bits, uint16_t flags, uint16_t type) {
        // convert() divides this offset by the size of a slot to get back to the literal.
        const size_t offset = literals_.size() * sizeof(OB_VALUE_SLOT);
        if (offset >= MAX_OFFSET)
            return std::nullopt;
        literals_.push_back(ob_node(bits, flags, type));
        return Value{Value::LITERAL,
                     {RT_LITERALS, static_cast<uint16_t>(offset)},
                     type == OB_DOUBLE ? PUSH_DOUBLE : PUSH_VALUE};
    }
    std::optional<Value> literal(int32_t number, RT_NUMBER type) {
        if (type == DOUBLE)
            return literal(std::bit_cast<uint64_t>(static_cast<double>(number)), OB_NEW_POINTER, OB_DOUBLE);
        // The number is cut to its width: -1 is kept as 0xFFFF for an int and as 0xFFFFFFFF for a
        // long. convert() extends the sign again.
        return type == INT ? literal(static_cast<uint16_t>(number), OB_NEW_WORD, OB_INT)
                           : literal(static_cast<uint32_t>(number), OB_NEW_LONG, OB_LONG);
    }

    bool push_literal(uint64_t bits, uint16_t flags, uint16_t type) {
        const auto made = literal(bits, flags, type);
        return made && push(*made);
    }

    bool push_pooled(uint32_t reference, uint16_t type) {
        // If the code changes its group, a group constant is not looked up ahead but left to the
        // handler.
        const bool may_differ = verified_.changes_group && reference & OB_GROUP_CONST;
        const void* data = may_differ ? nullptr : sf_find_literal(ctx_, reference, type);
        if (!data)
            return false;
        // A string stays where it was found and the literal only borrows the pointer, while the
        // bits of a double are copied.
        if (type == OB_STRING)
            return push_literal(reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | OB_BORROWED, type);
        uint64_t bits;
        std::memcpy(&bits, data, sizeof bits);
        return push_literal(bits, OB_NEW_POINTER, type);
    }

    // --- Numbers -------------------------------------------------------------------------------------------

    static bool is_a(const Value& value, RT_NUMBER type) {
        // The two accumulated integer types must match exactly. A value in a slot passes for every
        // type, as the picture does not know what it is, and a promised cell is only told to be a
        // double or not.
        if (value.where == Value::ACCUMULATED)
            return value.push == rt_action(SPILL_INT, type);
        return value.where == Value::STACKED || value.is_double() == (type == DOUBLE);
    }
    static Value accumulated(RT_NUMBER type, uint16_t code) {
        return {Value::ACCUMULATED, {}, rt_action(SPILL_INT, type), code};
    }

    void load(const Value& from, RT_NUMBER type) {
        if (from.where != Value::ACCUMULATED)
            add(rt_action(LOAD_INT, type), from.cell);
    }

    Value add_operation(RT_OPERATION operation, RT_NUMBER type, const Value& a, const Value& b) {
        // The operands are never both accumulated: whatever fills an accumulator first spills the
        // value that was in it.
        const RT_SOURCES sources = a.where == Value::ACCUMULATED   ? RT_SOURCES::ACCUMULATOR_AND_CELL
                                   : b.where == Value::ACCUMULATED ? RT_SOURCES::CELL_AND_ACCUMULATOR
                                                                   : RT_SOURCES::CELLS;
        add(rt_action(operation, type, sources, false), a.cell, b.cell);
        // Set after add(), which clears it. The ending form also stores the result or branches,
        // which saves a step.
        open_operation_ = {rt_action(operation, type, sources, true), rt_is_test(operation)};
        return rt_is_test(operation) ? accumulated(INT, OB_BOOL) : accumulated(type, type_code(type));
    }

    // Makes the last step end the stretch, if it is the operation that gave the topmost value.
    RT_STEP* end_with_operation(bool is_test) {
        // Pushing a local variable adds no step, so an operation can still be open when its result
        // is no longer on top. That is why the slot is compared too.
        if (!open_operation_ || open_operation_->is_test != is_test || value(1).where != Value::ACCUMULATED ||
            open_operation_index_ != size() - 1)
            return nullptr;
        steps_.back().action = open_operation_->ending;
        return &steps_.back();
    }

    static constexpr bool SWAPPED = true;
    bool operate(RT_OPERATION operation, RT_NUMBER type, bool swapped = false) {
        if (!is_a(value(1), type) || !is_a(value(2), type))
            return false;
        // This comes before the operands are read, since it may cut. A test of doubles leaves its
        // answer in the integer accumulator, so that is the one to free.
        free_accumulator(rt_is_test(operation) ? INT : type, size() - 2, size());
        value(2) = add_operation(operation, type, value(swapped ? 1 : 2), value(swapped ? 2 : 1));
        stack_.pop_back();
        open_operation_index_ = size() - 1;
        return true;
    }

    bool operate_with(int32_t number, RT_OPERATION operation, RT_NUMBER type) {
        const auto right = is_a(value(1), type) ? literal(number, type) : std::nullopt;
        if (!right)
            return false;
        free_accumulator(rt_is_test(operation) ? INT : type, size() - 1, size());
        value(1) = add_operation(operation, type, value(1), *right);
        open_operation_index_ = size() - 1;
        return true;
    }

    bool convert(uint32_t below_top, RT_NUMBER from, RT_NUMBER to) {
        const uint32_t index = size() - below_top;
        if (!is_a(stack_[index], from))
            return false;
        // An integer literal is converted here and now, without a step: the int 3 becomes the
        // double literal 3.0. The old literal stays in literals_, unused.
        if (stack_[index].where == Value::LITERAL && from != DOUBLE) {
            const uint64_t bits = literals_[stack_[index].cell.offset / sizeof(OB_VALUE_SLOT)].value;
            const auto made =
                literal(from == INT ? static_cast<int16_t>(bits) : static_cast<int32_t>(bits), to);
            stack_[index] = made.value_or(stack_[index]);
            return made.has_value();
        }
        // The value passes through one accumulator into the other if one of the types is DOUBLE,
        // so both must be free.
        free_accumulator(from, index, index + 1);
        free_accumulator(to, index, index + 1);
        load(stack_[index], from);
        // An int in the accumulator serves as a long without a step.
        if (from != INT || to != LONG)
            add(to == DOUBLE ? TO_DOUBLE : to == INT ? NARROW : TRUNCATE);
        // Perhaps no step was added, and the int operation is still open. A store merged into it
        // would write an int where a long is due.
        open_operation_.reset();
        stack_[index] = accumulated(to, type_code(to));
        return true;
    }

    // --- Stores and jumps ----------------------------------------------------------------------------------

    // The cell of an l-value.
    Value target(uint32_t below_top) {
        // A promised l-value is never built, its cell is used directly. One that is already in its
        // slot takes a step to find the cell.
        Value lvalue = value(below_top);
        if (lvalue.where == Value::STACKED) {
            add(FIND_TARGET, lvalue.cell, {}, found_at(size() - below_top));
            lvalue.cell = steps_.back().c;
        }
        return lvalue;
    }

    bool finish() {
        // The next stretch starts behind the store or jump, so a replay of later steps does not
        // repeat it.
        begin_stretch(next_);
        return true;
    }

    bool assign(RT_NUMBER type) {
        if (!is_last(2) || !is_a(value(1), type))
            return false;
        // This may add a FIND_TARGET, which closes the operation, and the result then takes a
        // STORE of its own. Without it, x = a + b is one step that writes to x.
        const RT_OPERAND cell = target(2).cell;
        if (RT_STEP* operation = end_with_operation(false))
            operation->c = cell;
        else
            add(rt_action(value(1).where == Value::ACCUMULATED ? STORE_INT : MOVE_INT, type), value(1).cell,
                {}, cell);
        return finish();
    }

    bool update(RT_OPERATION operation, RT_NUMBER type, const Value& cell, const Value& operand) {
        add_operation(operation, type, cell, operand);
        steps_.back().action = open_operation_->ending;
        // The cell is both left operand and destination, the form that join_counter() looks for.
        steps_.back().c = cell.cell;
        return finish();
    }

    bool update(RT_OPERATION operation, RT_NUMBER type) {
        return is_last(2) && is_a(value(1), type) && update(operation, type, target(2), value(1));
    }

    bool count(int32_t by, RT_NUMBER type) {
        const auto operand = is_last(1) ? literal(by, type) : std::nullopt;
        return operand && update(ADD, type, target(1), *operand);
    }

    // Belongs to the step added last. So jumps_ is sorted by step, which the search in
    // shorten_loops() relies on.
    void lead_to(uint32_t yes, uint32_t no) {
        jumps_.push_back({static_cast<uint32_t>(steps_.size()) - 1, yes, no});
    }

    bool jump_if(int32_t truth, uint32_t target) {
        if (!is_last(1))
            return false;
        // The test itself branches: for JUMPFALSE after a < b, yes goes on at next_ and no goes to
        // the target.
        if (end_with_operation(true))
            lead_to(truth ? target : next_, truth ? next_ : target);
        else if (operate_with(truth, EQ, INT) && end_with_operation(true))
            lead_to(target, next_);
        else
            return false;
        return finish();
    }

    bool jump(uint32_t target) {
        cut_here();
        add(JUMP);
        lead_to(target, target);
        return finish();
    }

    bool leave() {
        cut_here();
        end_block();
        return finish();
    }

    // --- Arrays --------------------------------------------------------------------------------------------

    static RT_STEP::Range range(uint32_t first, uint32_t last, uint32_t stride) {
        // Compared with sign but counted without: -2 to 2 gives 2 - (-2) + 1 = 5 items, and 5 to 4
        // gives none.
        const bool is_empty = static_cast<int32_t>(last) < static_cast<int32_t>(first);
        return {first, is_empty ? 0 : last - first + 1, stride, false};
    }

    // The instruction at `pc`, if nothing but the one being translated leads to it.
    const uint16_t* joinable(uint32_t pc) {
        // A joined instruction gets no step of its own, so a jump to it would have nowhere to
        // arrive.
        return pc == pc_ || (pc < block_->code_size && !place(pc).is_target) ? block_->code + pc / 2
                                                                             : nullptr;
    }

    // Together with the instruction at `pc`, if that is one that indexes.
    bool index(uint32_t pc, RT_STEP::Range subscripts) {
        const uint16_t* word = joinable(pc);
        RT_ACTION how;
        switch (word ? word[0] : uint16_t{SM_NOOP}) {
        case SM_INDEX:
        case SM_INDEX_ERR_CHK: how = PUSH_VALUE; break;
        case SM_INDEX_DOUBLE:
        case SM_INDEX_ERR_CHK_DBL: how = PUSH_DOUBLE; break;
        case SM_INDEX_LV: how = PUSH_LVALUE; break;
        default: return false;
        }
        if (!is_a(value(1), LONG) || value(2).where == Value::ACCUMULATED || value(2).is_double())
            return false;
        make_way(size() - 2, size());
        subscripts.grows = how == PUSH_LVALUE;
        // The item takes the slot of the array, so its address goes to the cell of that slot.
        const RT_OPERAND item = found_at(size() - 2);
        add(value(1).where == Value::ACCUMULATED ? FIND_ITEM_AT_ACCUMULATOR : FIND_ITEM, value(2).cell,
            value(1).cell, item)
            .range = subscripts;
        stack_.pop_back();
        value(1) = {Value::IN_CELL, item, how};
        next_ = behind(pc);
        return true;
    }

    // The bounds of a dimension, together with the instruction that takes them.
    bool add_dimension(const uint16_t* bounds) {
        const uint16_t* word = joinable(next_);
        if (!word || word[0] != SM_CALC_COMPLEX_ARRAY_BOUND || !is_a(value(1), LONG))
            return false;
        // The position so far must be known to be one: that of a failed dimension is handed on as it is.
        const bool adds = word[3];
        if (adds &&
            (value(2).where != Value::ACCUMULATED || value(2).type != OB_ULONG || size() - 2 < start_depth_))
            return false;
        // Spills the position so far to its slot, which leaves the accumulator to this dimension.
        // The two are added below.
        free_accumulator(LONG, size() - 1, size());
        load(value(1), LONG);
        // The instruction has the last subscript before the first; the stride comes from the
        // joined one.
        add(DIMENSION).range =
            range(sf_long_operand(bounds + 3), sf_long_operand(bounds + 1), sf_long_operand(word + 1));
        if (adds) {
            add_operation(ADD, LONG, value(2), accumulated(LONG, OB_ULONG));
            // The sum is a position, marked OB_ULONG below so that the next dimension knows it. If
            // it stayed open, a store could be merged into it as that of a long.
            open_operation_.reset();
            stack_.pop_back();
        }
        value(1) = accumulated(LONG, OB_ULONG);
        next_ = behind(next_);
        return true;
    }

    // --- The program ---------------------------------------------------------------------------------------

    // A jump to a test becomes that test, and a counter's increment before it does the test too.
    void shorten_loops() {
        for (Jump& jump : jumps_) {
            // Only a test that is a single step will do. If another step comes first at the
            // target, the place leads to that one, and the jump stays a jump.
            const uint32_t target = place(jump.yes).step;
            const auto test = std::ranges::lower_bound(jumps_, target, {}, &Jump::step);
            if (steps_[jump.step].action != JUMP || test == jumps_.end() || test->step != target)
                continue;
            // The copy keeps the start of the test's stretch, so a replay from it begins at the
            // test and not at the jump.
            steps_[jump.step] = steps_[target];
            jump = {jump.step, test->yes, test->no};
            if (jump.step > 0)
                join_counter(steps_[jump.step - 1], steps_[jump.step]);
        }
    }

    // Fits the end of a loop such as i = i + 1 followed by i <= n, with the same cell for i
    // throughout. The test remains as the next step, and it is the one that gets the branch in
    // assemble().
    static void join_counter(RT_STEP& step, const RT_STEP& test) {
        for (const RT_NUMBER type : {INT, LONG}) {
            if (step.action == rt_action(ADD, type, RT_SOURCES::CELLS, true) &&
                test.action == rt_action(LE, type, RT_SOURCES::CELLS, true) && step.a == step.c &&
                step.a == test.a)
                step.action = rt_action(COUNT_INT, type);
        }
    }

    RT_PROGRAM* assemble() {
        const auto bytes = [](const auto& items) {
            return items.size() * sizeof items[0];
        };
        // One piece of memory holds the program, then the steps, the literals and the places, in
        // this order.
        const size_t size = sizeof(RT_PROGRAM) + bytes(steps_) + literals_.size() * sizeof(OB_VALUE_SLOT) +
                            bytes(verified_.places);
        auto* program = static_cast<RT_PROGRAM*>(shr_subpool_alloc_beside(block_, size));
        if (!program)
            return nullptr;
        auto* steps = reinterpret_cast<RT_STEP*>(program + 1);
        auto* literals =
            reinterpret_cast<OB_VALUE_SLOT*>(std::uninitialized_copy(steps_.begin(), steps_.end(), steps));
        auto* places = reinterpret_cast<RT_PLACE*>(literals + literals_.size());
        std::uninitialized_copy(verified_.places.begin(), verified_.places.end(), places);
        // Only now do the steps have their final addresses, so positions in the code can become
        // pointers.
        for (const Jump& jump : jumps_)
            steps[jump.step].branch = {steps + place(jump.yes).step, steps + place(jump.no).step};
        for (size_t i = 0; i < literals_.size(); ++i) {
            const OBDATA& node = literals_[i];
            // The value word has the bits of the double itself here, not a pointer, so they are
            // put in the room of the slot.
            if (node.type == OB_DOUBLE)
                sf_set_in_room(&literals[i], node.value, false, OB_DOUBLE);
            else
                sf_set(&literals[i], node.value, node.flags, node.type);
        }
        return new (program) RT_PROGRAM{steps, literals, places, verified_.max_stack, verified_.locals};
    }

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
    std::vector<RT_STEP> steps_;
    std::vector<OBDATA> literals_;
    std::vector<Jump> jumps_;

    uint32_t pc_ = 0;    // of the instruction being translated
    uint32_t next_ = 0;  // behind it, and behind those that are joined with it
    uint32_t start_ = 0; // of the stretch
    // Slots below this are what a replay needs; those above were made in the stretch.
    uint32_t start_depth_ = 0;
    std::vector<Value> stack_;
    std::optional<OpenOperation>
        open_operation_;                // the last step, while it could still be made to end the stretch
    uint32_t open_operation_index_ = 0; // of its result in the stack
};

} // namespace

// Gives null if there is no memory for the program.
RT_PROGRAM* rt_translate(COB_THIS* ctx, OB_PCODE_BLOCK* block, RT_VERIFIED verified) {
    return Translator(ctx, block, std::move(verified)).translate();
}
