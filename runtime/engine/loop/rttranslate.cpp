// From p-code to steps: what each instruction becomes.
#include "classes/instances/obobjloc.h"
#include "core/values/otassign.h"
#include "engine/instructions/sfnumber.h"
#include "engine/instructions/sfpush.h"
#include "engine/loop/rtconditions.h"
#include "engine/loop/rthandlersteps.h"
#include "engine/loop/rtreads.h"
#include "engine/loop/rtsignature.h"
#include "numbers/classes.h"
#include "numbers/slots.h"

#include <algorithm>

namespace {

using enum RT_NUMBER;
using enum RT_OPERATION;

constexpr uint16_t type_code(RT_NUMBER type) {
    return type == INT ? OB_INT : type == LONG ? OB_LONG : OB_DOUBLE;
}

class Translator : public HandlerWriter {
public:
    using HandlerWriter::HandlerWriter;

    // False when more packets have turned out to be needed.
    bool translate() {
        const size_t known_packets = real_packets_.size();
        auto list = lists_.begin();
        for (pc_ = 0; pc_ < block_->code_size; pc_ = next_) {
            const uint16_t* word = block_->code + pc_ / 2;
            next_ = behind(pc_);
            if (!place(pc_).is_reached)
                continue;
            if (place(pc_).is_target)
                cut_here();
            if (list != lists_.end() && list->pc == pc_)
                pass_table(*list++);
            if (stack_.size() >= RT_FOLLOWED_SLOTS || is_passed_over() || !translate_typed(word))
                call_handlers(word);
            else if (open_operation_ && open_operation_->is_test)
                decide_early();
        }
        cut_here();
        end_block();
        for (const RT_LITERAL_LIST& each : lists_) {
            if (RT_STEP& first = steps_[place(each.pc).step]; first.action == PASS_TABLE)
                first.b.offset = static_cast<uint16_t>(place(each.end).step - place(each.pc).step);
        }
        for (const auto [step, end] : shortcuts_)
            steps_[step].store.steps = static_cast<uint16_t>(place(end).step - step);
        return real_packets_.size() == known_packets;
    }

private:
    // --- Instructions --------------------------------------------------------------------------------------
    // A translation is false, and has added nothing that matters, when the handler has to do it.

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
        case SM_ASSIGN_##NAME: return assign(TYPE, word[1]);                                                      \
        case SM_ADDASSIGN_##NAME: return update(ADD, TYPE, word[1]);                                             \
        case SM_SUBASSIGN_##NAME: return update(SUB, TYPE, word[1]);                                             \
        case SM_MULTASSIGN_##NAME: return update(MULT, TYPE, word[1]);                                           \
        case SM_INCR_##NAME: return count(1, TYPE, word[1]);                                                     \
        case SM_DECR_##NAME: return count(-1, TYPE, word[1]);
        // Unsigned numbers have the bits of signed ones, but for what depends on the sign.
#define UNSIGNED(NAME, TYPE)                                                                                     \
        case SM_ADD_##NAME: return operate(ADD, TYPE) && retype(OB_##NAME);                                     \
        case SM_SUB_##NAME: return operate(SUB, TYPE) && retype(OB_##NAME);                                     \
        case SM_MULT_##NAME: return operate(MULT, TYPE) && retype(OB_##NAME);                                   \
        case SM_EQ_##NAME: return operate(EQ, TYPE);                                                             \
        case SM_NE_##NAME: return operate(NE, TYPE);                                                             \
        case SM_LT_##NAME: return compare_unsigned(LT, TYPE);                                                    \
        case SM_LE_##NAME: return compare_unsigned(LE, TYPE);                                                    \
        case SM_GT_##NAME: return compare_unsigned(LT, TYPE, SWAPPED);                                           \
        case SM_GE_##NAME: return compare_unsigned(LE, TYPE, SWAPPED);                                           \
        case SM_ASSIGN_##NAME: return assign(TYPE, word[1]);                                                     \
        case SM_ADDASSIGN_##NAME: return update(ADD, TYPE, word[1]);                                             \
        case SM_SUBASSIGN_##NAME: return update(SUB, TYPE, word[1]);                                             \
        case SM_MULTASSIGN_##NAME: return update(MULT, TYPE, word[1]);                                           \
        case SM_INCR_##NAME: return count(1, TYPE, word[1]);                                                     \
        case SM_DECR_##NAME: return count(-1, TYPE, word[1]);
#define RESIZED(FROM, TO) case SM_CNV_##FROM##_TO_##TO: return resize(word[1], OB_##FROM, OB_##TO);
#define SHORT(NAME)                                                                                              \
        case SM_CNV_FLOAT_TO_##NAME: return make_whole(word[1], FLOAT, OB_##NAME);                               \
        case SM_CNV_DOUBLE_TO_##NAME: return make_whole(word[1], DOUBLE, OB_##NAME);                             \
        case SM_CNV_DEC_TO_##NAME: return make_whole(word[1], DEC, OB_##NAME);                                   \
        case SM_CNV_LONGLONG_TO_##NAME: return make_whole(word[1], LONGLONG, OB_##NAME);
#define WIDE(TYPE)                                                                                               \
        case SM_ADD_##TYPE: return operate_in_slots(ADD, TYPE);                                                  \
        case SM_SUB_##TYPE: return operate_in_slots(SUB, TYPE);                                                  \
        case SM_MULT_##TYPE: return operate_in_slots(MULT, TYPE);                                                \
        case SM_LT_##TYPE: return operate_in_slots(LT, TYPE);                                                    \
        case SM_LE_##TYPE: return operate_in_slots(LE, TYPE);                                                    \
        case SM_GT_##TYPE: return operate_in_slots(LT, TYPE, SWAPPED);                                           \
        case SM_GE_##TYPE: return operate_in_slots(LE, TYPE, SWAPPED);                                           \
        case SM_EQ_##TYPE: return operate_in_slots(EQ, TYPE);                                                    \
        case SM_NE_##TYPE: return operate_in_slots(NE, TYPE);                                                    \
        case SM_ASSIGN_##TYPE: return assign_wide(TYPE, word[1]);                                                \
        case SM_ADDASSIGN_##TYPE: return update(ADD, TYPE, word[1]);                                             \
        case SM_SUBASSIGN_##TYPE: return update(SUB, TYPE, word[1]);                                             \
        case SM_MULTASSIGN_##TYPE: return update(MULT, TYPE, word[1]);                                           \
        case SM_INCR_##TYPE: return count(1, TYPE, word[1]);                                                     \
        case SM_DECR_##TYPE: return count(-1, TYPE, word[1]);                                                    \
        case SM_CNV_INT_TO_##TYPE: return convert_to_wide(word[1], INT, TYPE);                                   \
        case SM_CNV_LONG_TO_##TYPE: return convert_to_wide(word[1], LONG, TYPE);                                 \
        case SM_CNV_##TYPE##_TO_LONG: return convert_wide(word[1], TYPE, LONG);                                  \
        case SM_CNV_##TYPE##_TO_DOUBLE: return convert_wide(word[1], TYPE, DOUBLE);
#define MOMENT(TYPE)                                                                                             \
        case SM_EQ_##TYPE: return compare_moments(word, OB_##TYPE, EQ);                                          \
        case SM_NE_##TYPE: return compare_moments(word, OB_##TYPE, NE);                                          \
        case SM_LT_##TYPE: return compare_moments(word, OB_##TYPE, LT);                                          \
        case SM_LE_##TYPE: return compare_moments(word, OB_##TYPE, LE);                                          \
        case SM_GT_##TYPE: return compare_moments(word, OB_##TYPE, LT, SWAPPED);                                 \
        case SM_GE_##TYPE: return compare_moments(word, OB_##TYPE, LE, SWAPPED);
#define VARIABLE(NAME, PUSH)                                                                                     \
        case SM_PUSH_LOCAL_VAR##NAME: return push_local(word[1], PUSH);                                          \
        case SM_PUSH_SHARED_VAR##NAME: return push_found(FIND_SHARED, {0, word[1]}, PUSH);                       \
        case SM_PUSH_LOCAL_GLOBREF##NAME:                                                                        \
        case SM_PUSH_SHARED_GLOBREF##NAME: return push_found(FIND_GLOBAL, {0, word[1]}, PUSH);

        switch (word[0]) {
        TYPED(INT, INT)
        TYPED(LONG, LONG)
        TYPED(DOUBLE, DOUBLE)
        UNSIGNED(UINT, INT)
        UNSIGNED(ULONG, LONG)
        SHORT(INT)
        SHORT(UINT)
        SHORT(BYTE)
        // A BYTE is computed as an INT, and then made to fit.
        case SM_ADD_BYTE: return operate(ADD, INT) && resize(1, OB_INT, OB_BYTE);
        case SM_SUB_BYTE: return operate(SUB, INT) && resize(1, OB_INT, OB_BYTE);
        case SM_MULT_BYTE: return operate(MULT, INT) && resize(1, OB_INT, OB_BYTE);
        case SM_LT_BYTE: return operate(LT, INT);
        case SM_LE_BYTE: return operate(LE, INT);
        case SM_GT_BYTE: return operate(LT, INT, SWAPPED);
        case SM_GE_BYTE: return operate(LE, INT, SWAPPED);
        case SM_EQ_BYTE: return operate(EQ, INT);
        case SM_NE_BYTE: return operate(NE, INT);
        case SM_ASSIGN_BYTE: return assign(INT, word[1]);
        case SM_ADDASSIGN_BYTE: return update_byte(ADD, word[1]);
        case SM_SUBASSIGN_BYTE: return update_byte(SUB, word[1]);
        case SM_MULTASSIGN_BYTE: return update_byte(MULT, word[1]);
        case SM_INCR_BYTE: return count_byte(1, word[1]);
        case SM_DECR_BYTE: return count_byte(-1, word[1]);
        WIDE(DEC)
        WIDE(LONGLONG)
        WIDE(FLOAT)
        MOMENT(DATE)
        MOMENT(TIME)
        MOMENT(DATETIME)
        case SM_DIV_DEC: return operate_in_slots(DIV, DEC);
        case SM_MOD_LONGLONG: return operate_in_slots(DIV, LONGLONG);

        case SM_MOD_ULONG: return take_unsigned_remainder();
        RESIZED(INT, UINT) RESIZED(INT, ULONG) RESIZED(INT, BYTE)
        RESIZED(UINT, INT) RESIZED(UINT, LONG) RESIZED(UINT, ULONG) RESIZED(UINT, BYTE)
        RESIZED(BYTE, INT) RESIZED(BYTE, UINT) RESIZED(BYTE, LONG) RESIZED(BYTE, ULONG)
        RESIZED(LONG, UINT) RESIZED(LONG, ULONG) RESIZED(LONG, BYTE)
        RESIZED(ULONG, INT) RESIZED(ULONG, UINT) RESIZED(ULONG, LONG) RESIZED(ULONG, BYTE)
        case SM_CNV_UINT_TO_DOUBLE: return make_double(word[1], OB_UINT);
        case SM_CNV_BYTE_TO_DOUBLE: return make_double(word[1], OB_BYTE);
        case SM_CNV_ULONG_TO_DOUBLE: return make_double(word[1], OB_ULONG);
        case SM_CNV_UINT_TO_FLOAT: return make_double(word[1], OB_UINT) && convert_to_wide(word[1], DOUBLE, FLOAT);
        case SM_CNV_BYTE_TO_FLOAT: return make_double(word[1], OB_BYTE) && convert_to_wide(word[1], DOUBLE, FLOAT);
        case SM_CNV_ULONG_TO_FLOAT: return make_double(word[1], OB_ULONG) && convert_to_wide(word[1], DOUBLE, FLOAT);
        case SM_CNV_DOUBLE_TO_FLOAT: return convert_to_wide(word[1], DOUBLE, FLOAT);
        case SM_CNV_DOUBLE_TO_ULONG:
            return convert_to_wide(word[1], DOUBLE, LONGLONG) && convert_wide(word[1], LONGLONG, LONG) &&
                   retype(OB_ULONG, word[1]);
        case SM_CNV_UINT_TO_LONGLONG: return convert_to_wide(word[1], INT, LONGLONG);
        case SM_CNV_BYTE_TO_LONGLONG: return resize(word[1], OB_BYTE, OB_INT) && convert_to_wide(word[1], INT, LONGLONG);
        case SM_CNV_UINT_TO_DEC: return resize(word[1], OB_UINT, OB_LONG) && convert_to_wide(word[1], LONG, DEC);
        case SM_CNV_BYTE_TO_DEC: return resize(word[1], OB_BYTE, OB_INT) && convert_to_wide(word[1], INT, DEC);
        case SM_CNV_ULONG_TO_LONGLONG: return convert_to_wide(word[1], LONG, LONGLONG);
        case SM_CNV_LONGLONG_TO_ULONG: return convert_wide(word[1], LONGLONG, LONG) && retype(OB_ULONG, word[1]);

        case SM_DIV_DOUBLE: return operate(DIV, DOUBLE);
        case SM_DIV_FLOAT: return operate_in_slots(DIV, FLOAT);
        case SM_MOD_LONG: return operate(DIV, LONG);
        case SM_EQ_BOOL: case SM_EQ_CHAR: case SM_EQ_ENUM: return operate(EQ, INT);
        case SM_NE_BOOL: case SM_NE_CHAR: case SM_NE_ENUM: return operate(NE, INT);
        case SM_AND: return has_been_decided(1) || operate(AND, INT);
        case SM_OR: return has_been_decided(0) || operate(OR, INT);
        case SM_NOT: return operate_with(0, EQ, INT);
        case SM_SQRT: return square_root();
        case SM_POWER_DOUBLE: return is_two(value(1)) && square(DOUBLE);
        case SM_POWER_DEC: return is_two(value(1)) && square(DEC);
        case SM_ASSIGN_ENUM: return assign(INT, word[1]);

        case SM_CNV_STRING_TO_CHAR: return word[2] ? word[1] == 1 && take_first_unit(OB_CHAR) : make_character(word[1]);
        case SM_CNV_CHAR_TO_STRING: return make_text(word[1]);
        case SM_CNV_INT_TO_LONG: return convert(word[1], INT, LONG);
        case SM_CNV_INT_TO_DOUBLE: return convert(word[1], INT, DOUBLE);
        case SM_CNV_LONG_TO_INT: return convert(word[1], LONG, INT);
        case SM_CNV_LONG_TO_DOUBLE: return convert(word[1], LONG, DOUBLE);
        case SM_CNV_DOUBLE_TO_LONG: return convert(word[1], DOUBLE, LONG);
        case SM_CNV_DOUBLE_TO_LONGLONG: return convert_to_wide(word[1], DOUBLE, LONGLONG) && drop_fraction(word[1]);
        case SM_CNV_DOUBLE_TO_DEC: return convert_to_wide(word[1], DOUBLE, DEC);
        case SM_CNV_LONGLONG_TO_DEC: return convert_to_wide(word[1], LONGLONG, DEC);

        case SM_EQ_STRING: return compare_texts(word, EQ);
        case SM_NE_STRING: return compare_texts(word, NE);
        case SM_LT_STRING: return compare_texts(word, LT);
        case SM_LE_STRING: return compare_texts(word, LE);
        case SM_GT_STRING: return compare_texts(word, LT, SWAPPED);
        case SM_GE_STRING: return compare_texts(word, LE, SWAPPED);
        case SM_LEN_STRING: return !word[1] && examine(LOAD_LENGTH, LONG, OB_LONG);
        case SM_ASC: return word[1] ? take_first_unit(OB_INT) : examine(LOAD_FIRST_UNIT, INT, OB_INT);
        case SM_COPY_CONST_STRING: case SM_COPY_LVALUE_STRING: return word[1] == 1 && spare_copy();
        case SM_COPY_CONST_DATE: case SM_COPY_CONST_TIME:
        case SM_COPY_LVALUE_DATE: case SM_COPY_LVALUE_TIME: case SM_COPY_LVALUE_DATETIME:
            return word[1] == 1 && value(1).is_plain() &&
                   (instruction(next_, {SM_ASSIGN_TIME, SM_STORE_RETURN_VAL}) || lend_to_call());
        case SM_COPY_CONST_DATETIME: return word[1] == 1 && make_datetime();
        case SM_ASSIGN_TIME: return assign_moment(word[1]);
        case SM_COPY_ARRAY_INSTANCE: return word[1] == 1 && (spare_deep_copy() || spare_exposed_copy());
        case SM_COPY_STRUCTURE_INSTANCE: return word[1] == 1 && (spare_deep_copy() || spare_exposed_copy());
        case SM_ASSIGN_STRING: return assign_text(word[1]);
        case SM_CAT_STRING: return join();
        case SM_DUP_STACKED_LVALUE: return append();

        case SM_ASSIGN_OBINST: return assign_instance(ASSIGN_REFERENCE, word[1]);
        case SM_ASSIGN_ANCESTOR: return assign_instance(ASSIGN_INSTANCE, word[1]);
        case SM_CREATE_EXT_OBJ: return create(word);
        case SM_ISNULL: return !word[1] && ask_for_null();
        case SM_ISVALID: return examine(LOAD_IS_VALID, INT, OB_BOOL);
        case SM_EQ_OBINST: return compare_references(EQ);
        case SM_NE_OBINST: return compare_references(NE);

        case SM_ADD_ANY: return operate_on_any(ADD);
        case SM_SUB_ANY: return operate_on_any(SUB);
        case SM_MULT_ANY: return operate_on_any(MULT);
        case SM_MOD_ANY: return operate_on_any(DIV);
        case SM_LT_ANY: return operate_on_any(LT);
        case SM_LE_ANY: return operate_on_any(LE);
        case SM_GT_ANY: return operate_on_any(LT, SWAPPED);
        case SM_GE_ANY: return operate_on_any(LE, SWAPPED);
        case SM_EQ_ANY: return operate_on_any(EQ);
        case SM_NE_ANY: return operate_on_any(NE);
        case SM_ASSIGN_ANY: return word[2] == OB_ANY && assign_any(word[1]);
        case SM_CNV_ANY_TO_LONG: return convert_any(word[1], LONG);
        case SM_CNV_ANY_TO_DOUBLE: return convert_any(word[1], DOUBLE);
        case SM_CNV_ANY_TO_BOOL: return value(word[1]).type == OB_BOOL || expect_type(word[1], OB_BOOL);
        case SM_CNV_ANY_TO_STRING: return expect_type(word[1], OB_STRING);
        case SM_CNV_ANY_TO_DATE: return expect_type(word[1], OB_DATE);
        case SM_CNV_ANY_TO_TIME: return expect_type(word[1], OB_TIME);
        case SM_CNV_ANY_TO_DATETIME: return expect_type(word[1], OB_DATETIME);
        case SM_CNV_ANY_TO_OBJECT: return expect(EXPECT_CLASS, word[1], word[2]);

        VARIABLE(, PUSH_VALUE)
        VARIABLE(_ANY, PUSH_ANY)
        VARIABLE(_DOUBLE, PUSH_DOUBLE)
        VARIABLE(_DEC, PUSH_DECIMAL)
        VARIABLE(_LONGLONG, PUSH_LONGLONG)
        VARIABLE(_LV, PUSH_LVALUE)
        case SM_PUSH_LOCAL_VAR_RP:
            return may_promise_packet() ? push_local(word[1], PUSH_LVALUE) && promise_packet(ENDING_PACKET)
                                        : push_packet(word[1], PUSH_PACKET);
        case SM_PUSH_LOCAL_ARGREF_RP: return push_packet(word[1], PUSH_SAME_PACKET);
        case SM_PUSH_LOCAL_ARGREF: return push_argument(word[1], PUSH_VALUE);
        case SM_PUSH_LOCAL_ARGREF_DOUBLE: return push_argument(word[1], PUSH_DOUBLE);
        case SM_PUSH_LOCAL_ARGREF_DEC: return push_argument(word[1], PUSH_DECIMAL);
        case SM_PUSH_LOCAL_ARGREF_LONGLONG: return push_argument(word[1], PUSH_LONGLONG);
        case SM_PUSH_LOCAL_ARGREF_LV:
            return push_referenced(word[1]);
        case SM_PUSH_FUNC_CLASS:
            return word[2] == classes::systemfunctions &&
                   (take_whole_part() || round() || convert_by_name() || access_byte());
        case SM_PUSH_NULL: return push_null(word[1]);
        case SM_PUSH_THIS: return push_without_cell(0, PUSH_THIS);
        case SM_PUSH_CONST_REF: return push_without_cell(sf_long_operand(word + 1), PUSH_REFERENCE);
        case SM_PUSH_CONST_INT: return push_literal(word[1], OB_NEW_WORD, OB_INT);
        case SM_PUSH_CONST_BOOL: return push_literal(word[1], OB_NEW_WORD, OB_BOOL);
        case SM_PUSH_CONST_ENUM: return push_enum(word);
        case SM_PUSH_CONST_LONG: return push_literal(sf_long_operand(word + 1), OB_NEW_LONG, OB_LONG);
        case SM_PUSH_CONST_UINT: return push_literal(word[1], OB_NEW_WORD, OB_UINT);
        case SM_PUSH_CONST_ULONG: return push_literal(sf_long_operand(word + 1), OB_NEW_LONG, OB_ULONG);
        case SM_PUSH_CONST_BYTE: return push_literal(static_cast<uint8_t>(word[1]), OB_NEW_WORD, OB_BYTE);
        case SM_PUSH_CONST_FLOAT: return push_literal(sf_long_operand(word + 1), OB_NEW_REAL, OB_FLOAT);
        case SM_PUSH_CONST_DOUBLE: return push_pooled(sf_long_operand(word + 1), OB_DOUBLE);
        case SM_PUSH_CONST_DEC: return push_pooled(sf_long_operand(word + 1), OB_DEC);
        case SM_PUSH_CONST_LONGLONG: return push_pooled(sf_long_operand(word + 1), OB_LONGLONG);
        case SM_PUSH_CONST_STRING: return push_pooled(sf_long_operand(word + 1), OB_STRING);
        case SM_PUSH_CONST_DATE: return push_pooled(sf_long_operand(word + 1), OB_DATE);
        case SM_PUSH_CONST_TIME: return push_pooled(sf_long_operand(word + 1), OB_TIME);
        case SM_LVALUE_EXPR: return drop();

        case SM_DOT: return field(PUSH_VALUE);
        case SM_DOT_DOUBLE: return field(PUSH_DOUBLE);
        case SM_DOT_DEC: return field(PUSH_DECIMAL);
        case SM_DOT_LONGLONG: return field(PUSH_LONGLONG);
        case SM_DOT_ANY: return field(PUSH_ANY);
        case SM_DOT_LV: return word[1] && field_to_store();

        case SM_UPPERBOUND: return word[1] == 1 && !word[2] && examine(LOAD_UPPER_BOUND, LONG, OB_LONG);
        case SM_CALC_UNBOUNDED_ARRAY_BOUND: return index(next_, {1, INT32_MAX, 1, false});
        case SM_CALC_SIMPLE_ARRAY_BOUND: return index(next_, range(1, sf_long_operand(word + 1), 1));
        case SM_ARRAY_BOUND_INFO: return add_dimension(word);

        case SM_JUMPFALSE: return jump_if(0, word[1]);
        case SM_JUMPTRUE: return jump_if(1, word[1]);
        case SM_JUMP: return jump(word[1]);
        case SM_RETURN: return leave();
        default: return index(pc_, {0, INT32_MAX, 1, false});
        }
#undef VARIABLE
#undef MOMENT
#undef WIDE
#undef SHORT
#undef RESIZED
#undef UNSIGNED
#undef TYPED
        // clang-format on
    }

    // A step writes no slot that a replay of its stretch needs.
    bool push(Value pushed) {
        if (size() < start_depth_ && !goes_to_promised())
            cut_here();
        stack_.push_back(pushed);
        return true;
    }
    // What is pushed goes to the target below at once. Neither needs its slot then, or the whole translation
    // is made anew, with a packet.
    bool goes_to_promised() {
        return size() && value(1).mode != DIRECT &&
               instruction(next_, {SM_ASSIGN_STRING, SM_ASSIGN_OBINST, SM_ASSIGN_ANCESTOR});
    }

    std::optional<RT_OPERAND> local(uint32_t id) {
        const size_t offset = id * sizeof(OB_LOOKUP_ENTRY) + offsetof(OB_LOOKUP_ENTRY, node);
        if (!ctx_->curr_routine || !ob_looksym_entry(&ctx_->curr_routine->variables, id) ||
            offset >= MAX_OFFSET)
            return std::nullopt;
        verified_.locals = std::max(verified_.locals, id + 1);
        return RT_OPERAND{RT_LOCALS, static_cast<uint16_t>(offset)};
    }

    // One whose place stays the same.
    bool push_variable(RT_OPERAND cell, RT_ACTION how) {
        if (how == PUSH_LVALUE)
            known_targets_[taker_of(size())] = cell;
        return push({Value::IN_CELL, cell, how});
    }

    bool push_local(uint32_t id, RT_ACTION how) {
        const auto cell = local(id);
        return cell && push_variable(*cell, how);
    }

    bool push_found(RT_ACTION find, RT_OPERAND from, RT_ACTION how) {
        push({Value::IN_CELL, found_at(size()), how});
        add(find, from, {}, value(1).cell);
        return true;
    }

    bool push_argument(uint32_t id, RT_ACTION how) {
        if (!local(id) || id >= RT_FOLLOWED_REFERENCES)
            return false;
        references_ = std::max(references_, id + 1);
        return push_variable({static_cast<uint16_t>(RT_REFERRED + id), 0}, how);
    }

    // A double's value word has its bits, until the program is assembled.
    std::optional<Value> literal(uint64_t bits, uint16_t flags, uint16_t type) {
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
        if (type == FLOAT)
            return literal(sf_value_word(static_cast<float>(number)), OB_NEW_REAL, OB_FLOAT);
        return type == INT ? literal(static_cast<uint16_t>(number), OB_NEW_WORD, OB_INT)
                           : literal(static_cast<uint32_t>(number), OB_NEW_LONG, OB_LONG);
    }

    bool push_literal(uint64_t bits, uint16_t flags, uint16_t type) {
        const auto made = literal(bits, flags, type);
        return made && push(*made);
    }

    // Only where nobody asks whose enumeration it is.
    bool push_enum(const uint16_t* word) {
        return joinable(next_) && instruction(next_, {SM_EQ_ENUM, SM_NE_ENUM, SM_ASSIGN_ENUM}) &&
               push_literal(word[1], OB_NEW_ENUM, word[2]);
    }

    // Only where it is stored or returned: other steps take a literal for a value.
    bool push_null(uint16_t type) {
        return joinable(next_) &&
               instruction(next_, {SM_ASSIGN_INT, SM_ASSIGN_LONG, SM_ASSIGN_ENUM, SM_ASSIGN_STRING,
                                   SM_STORE_RETURN_VAL}) &&
               (sf_is_word(type) || type == OB_STRING) && push_literal(0, OB_NULL, type);
    }

    // Of a literal text.
    bool make_character(uint32_t below_top) {
        Value& text = value(below_top);
        if (!is_text_literal(text))
            return false;
        const auto* units =
            reinterpret_cast<const char16_t*>(literals_[text.cell.offset / sizeof(OB_VALUE_SLOT)].value);
        const auto made = literal(uint64_t{*units}, OB_NEW_WORD, OB_CHAR);
        text = made.value_or(text);
        return made.has_value();
    }

    // Of a literal date, which has the time of day too.
    bool make_datetime() {
        Value& moment = value(1);
        if (moment.where != Value::LITERAL)
            return false;
        const uint64_t data = literals_[moment.cell.offset / sizeof(OB_VALUE_SLOT)].value;
        const auto made = literal(data, OB_NEW_POINTER | OB_BORROWED, OB_DATETIME);
        moment = made.value_or(moment);
        return made.has_value();
    }

    // Of a character. Its type tells in the same stretch that the slot has lent its room to the text.
    bool make_text(uint32_t below_top) {
        const uint32_t index = size() - below_top;
        if (!is_a(stack_[index], INT) || stack_[index].where == Value::ACCUMULATED || index < start_depth_)
            return false; // A replay needs the character.
        stack_[index] = {Value::IN_CELL, stack_[index].cell, PUSH_CHARACTER, OB_CHAR};
        keep_promise(index);
        return true;
    }
    static bool needs_freeing(const Value& text) {
        return text.where != Value::STACKED || text.type != OB_CHAR;
    }

    // Its cell is a null, on which any step gives up that takes it for a value.
    bool push_without_cell(uint32_t bits, RT_ACTION how) {
        const auto made = literal(bits, OB_NULL, OB_VOID);
        return made && push({Value::IN_CELL, made->cell, how});
    }

    bool may_promise_packet() const {
        return !real_packets_.contains(pc_);
    }
    bool promise_packet(Mode mode) {
        value(1).mode = mode;
        value(1).pc = pc_;
        return true;
    }

    bool push_packet(uint32_t id, RT_ACTION how) {
        const auto cell = verified_.changes_group ? std::nullopt : local(id);
        if (!cell)
            return false;
        cut_here();
        if (how == PUSH_PACKET)
            shorten_fetch();
        const uint16_t type = how == PUSH_PACKET ? plain_type_of(*cell) : uint16_t{OB_VOID};
        if (type == OB_VOID)
            add(how, *cell, *cell, slot_at(size()));
        else
            add(PUSH_PLAIN_PACKET, *cell, {0, type}, slot_at(size()));
        return finish();
    }

    bool drop() {
        cut_here();
        add(DROP, value(1).cell);
        return finish();
    }

    // Whether the constant lies in the pool of a group that isn't always the same.
    bool may_differ(uint32_t reference) const {
        return verified_.changes_group && reference & OB_GROUP_CONST;
    }

    bool push_pooled(uint32_t reference, uint16_t type) {
        const void* data = may_differ(reference) ? nullptr : sf_find_literal(ctx_, reference, type);
        if (!data)
            return false;
        if (type == OB_STRING || type == OB_DATE || type == OB_TIME)
            return push_literal(reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | OB_BORROWED, type);
        if (type != OB_DOUBLE) {
            const auto made = literal(reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | OB_BORROWED, type);
            return made && push({Value::IN_CELL, made->cell, type == OB_DEC ? PUSH_DECIMAL : PUSH_LONGLONG});
        }
        uint64_t bits;
        std::memcpy(&bits, data, sizeof bits);
        return push_literal(bits, OB_NEW_POINTER, type);
    }

    // The step is the first of its stretch, and another one begins behind the list.
    void pass_table(const RT_LITERAL_LIST& list) {
        cut_here();
        if (const auto cell = local(list.variable))
            add(PASS_TABLE, *cell);
    }

    // --- Numbers -------------------------------------------------------------------------------------------

    static RT_ACTION push_of(RT_NUMBER type) {
        return type == DOUBLE     ? PUSH_DOUBLE
               : type == DEC      ? PUSH_DECIMAL
               : type == LONGLONG ? PUSH_LONGLONG
                                  : PUSH_VALUE;
    }
    static bool is_a(const Value& value, RT_NUMBER type) {
        if (value.where == Value::ACCUMULATED)
            return value.push == (type == FLOAT ? SPILL_FLOAT : rt_action(SPILL_INT, type));
        return value.where == Value::STACKED || value.push == push_of(type);
    }
    static Value accumulated(RT_NUMBER type, uint16_t code) {
        return {Value::ACCUMULATED, {}, rt_action(SPILL_INT, type), code};
    }

    // The last step, if that has found the item. Then it can do what comes next, too.
    RT_STEP* finding(const Value& item) {
        if (item.where != Value::IN_CELL || place(start_).step == steps_.size())
            return nullptr;
        RT_STEP& last = steps_.back();
        return (last.action == FIND_ITEM || last.action == FIND_ITEM_AT_ACCUMULATOR) && last.c == item.cell
                   ? &last
                   : nullptr;
    }

    // Into the accumulator, if that is free.
    bool load_item(Value& item, RT_NUMBER type) {
        RT_STEP* step = type <= DOUBLE ? finding(item) : nullptr;
        const bool is_free = std::ranges::none_of(stack_, [=](const Value& other) {
            return other.where == Value::ACCUMULATED && other.is_double() == (type == DOUBLE);
        });
        if (!step || !is_free)
            return false;
        step->action =
            rt_action(step->action == FIND_ITEM ? LOAD_INT_ITEM : LOAD_INT_ITEM_AT_ACCUMULATOR, type);
        item = accumulated(type, type_code(type));
        return true;
    }

    void load(Value from, RT_NUMBER type) {
        if (from.where != Value::ACCUMULATED && !load_item(from, type))
            add(rt_action(LOAD_INT, type), from.cell);
    }

    Value add_operation(RT_OPERATION operation, RT_NUMBER type, const Value& a, const Value& b) {
        const RT_SOURCES sources = a.where == Value::ACCUMULATED   ? RT_SOURCES::ACCUMULATOR_AND_CELL
                                   : b.where == Value::ACCUMULATED ? RT_SOURCES::CELL_AND_ACCUMULATOR
                                                                   : RT_SOURCES::CELLS;
        add(rt_action(operation, type, sources, false), a.cell, b.cell);
        open_operation_ = {rt_action(operation, type, sources, true), rt_is_test(operation)};
        return rt_is_test(operation) ? accumulated(INT, OB_BOOL) : accumulated(type, type_code(type));
    }

    // Makes the last step end the stretch, if it is the operation that gave the topmost value.
    RT_STEP* end_with_operation(bool is_test) {
        if (!open_operation_ || open_operation_->is_test != is_test || value(1).where != Value::ACCUMULATED ||
            open_operation_index_ != size() - 1)
            return nullptr;
        steps_.back().action = open_operation_->ending;
        return &steps_.back();
    }

    static constexpr bool SWAPPED = true;
    bool operate(RT_OPERATION operation, RT_NUMBER type, bool swapped = false) {
        return is_a(value(1), type) && is_a(value(2), type) && add_open_operation(operation, type, swapped);
    }

    bool add_open_operation(RT_OPERATION operation, RT_NUMBER type, bool swapped) {
        free_accumulator(rt_is_test(operation) ? INT : type, size() - 2, size());
        if (!load_item(value(1), type))
            load_item(value(2), type);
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
        load_item(value(1), type);
        value(1) = add_operation(operation, type, value(1), *right);
        open_operation_index_ = size() - 1;
        return true;
    }

    bool convert(uint32_t below_top, RT_NUMBER from, RT_NUMBER to) {
        const uint32_t index = size() - below_top;
        if (!is_a(stack_[index], from))
            return false;
        if (stack_[index].where == Value::LITERAL && from != DOUBLE) {
            const uint64_t bits = literals_[stack_[index].cell.offset / sizeof(OB_VALUE_SLOT)].value;
            const auto made =
                literal(from == INT ? static_cast<int16_t>(bits) : static_cast<int32_t>(bits), to);
            stack_[index] = made.value_or(stack_[index]);
            return made.has_value();
        }
        free_accumulator(from, index, index + 1);
        free_accumulator(to, index, index + 1);
        load_item(stack_[index], from);
        if (from == LONG && to == DOUBLE && stack_[index].where != Value::ACCUMULATED) {
            add(LOAD_LONG_AS_DOUBLE, stack_[index].cell);
        } else {
            load(stack_[index], from);
            if (from != INT || to != LONG)
                add(to == DOUBLE ? TO_DOUBLE : to == INT ? NARROW : TRUNCATE);
        }
        open_operation_.reset();
        stack_[index] = accumulated(to, type_code(to));
        return true;
    }

    // The accumulated number is of that type, which has the same size.
    bool retype(uint16_t code, uint32_t below_top = 1) {
        value(below_top).type = code;
        return true;
    }

    // Between whole numbers of up to 32 bits, signed or not.
    bool resize(uint32_t below_top, uint16_t from, uint16_t to) {
        const auto number = [](uint16_t code) {
            return code == OB_LONG || code == OB_ULONG ? LONG : INT;
        };
        const uint32_t index = size() - below_top;
        if (!is_a(stack_[index], number(from)))
            return false;
        free_accumulator(LONG, index, index + 1);
        load(stack_[index], number(from));
        if (to == OB_BYTE)
            add(MASK, {}, {0, UINT8_MAX});
        else if (from == OB_UINT && number(to) == LONG)
            add(MASK, {}, {0, UINT16_MAX});
        else if (number(from) == LONG && number(to) == INT)
            add(NARROW);
        open_operation_.reset();
        stack_[index] = accumulated(number(to), to);
        return true;
    }

    // Of such a number. A ULONG passes through 64 bits.
    bool make_double(uint32_t below_top, uint16_t from) {
        return from == OB_ULONG
                   ? convert_to_wide(below_top, LONG, LONGLONG) && convert_wide(below_top, LONGLONG, DOUBLE)
                   : resize(below_top, from, OB_LONG) && convert(below_top, LONG, DOUBLE);
    }

    bool make_whole(uint32_t below_top, RT_NUMBER from, uint16_t to) {
        return (from == DOUBLE ? convert(below_top, DOUBLE, LONG) : convert_wide(below_top, from, LONG)) &&
               resize(below_top, OB_LONG, to);
    }

    // As whole numbers of 64 bits, which the steps make of what they read.
    bool compare_unsigned(RT_OPERATION test, RT_NUMBER type, bool swapped = false) {
        if (!is_a(value(1), type) || !is_a(value(2), type))
            return false;
        give_cell(size() - 1);
        give_cell(size() - 2);
        return add_open_operation(test, LONGLONG, swapped);
    }

    // The slot has a LONGLONG for a moment, which no replay may find.
    bool take_unsigned_remainder() {
        if (!is_a(value(1), LONG) || !is_a(value(2), LONG))
            return false;
        give_cell(size() - 1);
        give_cell(size() - 2);
        return size() - 2 >= start_depth_ && compute_in_slot(DIV, LONGLONG, SM_NOOP) &&
               convert_wide(1, LONGLONG, LONG) && retype(OB_ULONG);
    }

    bool update_byte(RT_OPERATION operation, const Value& cell, const Value& operand) {
        add_operation(operation, INT, cell, operand);
        add(MASK, {}, {0, UINT8_MAX});
        add(STORE_INT, {}, {}, cell.cell);
        return finish();
    }
    bool update_byte(RT_OPERATION operation, uint16_t mode) {
        return can_store(2, mode) && is_a(value(1), INT) && update_byte(operation, target(2), value(1));
    }
    bool count_byte(int32_t by, uint16_t mode) {
        const auto operand = can_store(1, mode) ? literal(by, INT) : std::nullopt;
        return operand && update_byte(ADD, target(1), *operand);
    }

    // Any cell tells whether it is null.
    bool ask_for_null() {
        if (value(1).where == Value::ACCUMULATED || value(1).mode != DIRECT ||
            value(1).is_promised(PUSH_THIS))
            return false;
        free_accumulator(INT, size() - 1, size());
        add(LOAD_IS_NULL, value(1).cell);
        value(1) = accumulated(INT, OB_BOOL);
        return true;
    }

    bool square_root() {
        if (!is_a(value(1), DOUBLE))
            return false;
        free_accumulator(DOUBLE, size() - 1, size());
        load(value(1), DOUBLE);
        add(SQUARE_ROOT);
        value(1) = accumulated(DOUBLE, OB_DOUBLE);
        return true;
    }

    // Behind the next instruction, if that calls the built-in function, and the one that puts the result in
    // the arguments' place; else 0.
    uint32_t behind_call(RT_OPCODE opcode, uint16_t function, uint16_t count) {
        const uint16_t* call = joinable(next_) ? instruction(next_, {opcode}) : nullptr;
        const bool is_called = call && call[1] == function && call[2] == count && !call[3];
        uint32_t taking = behind(next_);
        while (joinable(taking) && instruction(taking, {SM_FREE_REF_PAK_N})) // There will be no packet.
            taking = behind(taking);
        return is_called && joinable(taking) && instruction(taking, {SM_POP_N_TIMES}) ? behind(taking) : 0;
    }

    bool take_whole_part() {
        const uint32_t end = behind_call(SM_CLASS_CALL, slots::systemfunctions::int_, 1);
        if (!end || !is_a(value(1), DOUBLE))
            return false;
        free_accumulator(DOUBLE, size() - 1, size());
        free_accumulator(INT, size() - 1, size());
        load(value(1), DOUBLE);
        add(TAKE_WHOLE_PART);
        value(1) = accumulated(INT, OB_INT);
        next_ = end;
        return true;
    }

    bool round() {
        const uint32_t end = behind_call(SM_CLASS_CALL_DEC, slots::systemfunctions::round, 2);
        const uint32_t index = size() - 2;
        if (!end || !is_a(value(2), DEC) || !is_a(value(1), INT) || value(1).where == Value::ACCUMULATED)
            return false;
        if (index < start_depth_) // as for compute_in_slot
            cut_here();
        if (!round_quotient(index))
            add(ROUND, value(2).cell, value(1).cell, slot_at(index));
        next_ = end;
        return leave_in_slot(index);
    }

    // In one step with the division before, which then needs no more places than are wanted.
    bool round_quotient(uint32_t index) {
        constexpr RT_ACTION DIVISION = rt_action(DIV, DEC, RT_SOURCES::CELLS, false);
        const bool is_divided = has_step(DIVISION) && steps_.back().action == DIVISION &&
                                steps_.back().c == slot_at(index) && value(2).cell == slot_at(index);
        if (!is_divided || value(1).where != Value::LITERAL)
            return false;
        const auto places =
            static_cast<int16_t>(literals_[value(1).cell.offset / sizeof(OB_VALUE_SLOT)].value);
        if (places < 0)
            return false;
        steps_.back().action = ROUND_QUOTIENT;
        steps_.back().places = static_cast<uint32_t>(places);
        return true;
    }

    // Of a whole number of up to 32 bits, as far as the type is known; else OB_VOID.
    uint16_t whole_type_of(const Value& number) const {
        uint16_t type = number.type;
        if (number.where == Value::LITERAL)
            type = literals_[number.cell.offset / sizeof(OB_VALUE_SLOT)].type;
        else if (number.is_plain() && number.cell.base == RT_LOCALS)
            type = plain_type_of(number.cell);
        const bool is_whole =
            type == OB_INT || type == OB_UINT || type == OB_BYTE || type == OB_LONG || type == OB_ULONG;
        return is_whole ? type : uint16_t{OB_VOID};
    }

    // The built-in functions that make such a number of another one.
    bool convert_by_name() {
        using slots::systemfunctions;
        struct Function {
            uint16_t number, type;
        };
        for (const auto [number, type] : {Function{systemfunctions::byte, OB_BYTE},
                                          {systemfunctions::integer, OB_INT},
                                          {systemfunctions::long_, OB_LONG}}) {
            const uint32_t end = behind_call(SM_CLASS_CALL, number, 1);
            const uint16_t from = end ? whole_type_of(value(1)) : uint16_t{OB_VOID};
            if (from == OB_VOID || !resize(1, from, type))
                continue;
            add(EXPECT_UNWATCHED);
            next_ = end;
            return true;
        }
        return false;
    }

    // GetByte and SetByte, whose variable needs no packet then. The position is accumulated for the first,
    // the byte for the second.
    bool access_byte() {
        const uint32_t behind_get = behind_call(SM_CLASS_CALL, slots::systemfunctions::getbyte, 3);
        const uint32_t behind_set = behind_call(SM_CLASS_CALL, slots::systemfunctions::setbyte, 3);
        if (!behind_get && !behind_set)
            return false;
        const uint32_t index = size() - 3, accumulated = behind_get ? index + 1 : index + 2;
        keep_promises_below(index);
        free_accumulator(LONG, accumulated, accumulated + 1);
        const Value &variable = stack_[behind_get ? index + 2 : index], &position = stack_[index + 1];
        const bool can_read =
            behind_get ? stack_[index].is_plain() : whole_type_of(stack_[index + 2]) == OB_BYTE;
        if (variable.mode == DIRECT || !can_read || !is_a(position, LONG))
            return false;
        if (has_step(EXPECT_UNWATCHED) && steps_.back().action == EXPECT_UNWATCHED) // as these steps do
            steps_.pop_back();
        load(stack_[accumulated], behind_get ? LONG : INT);
        add(behind_get ? GET_BYTE : SET_BYTE, behind_get ? stack_[index].cell : position.cell, variable.cell,
            slot_at(index));
        next_ = behind_get + behind_set;
        if (joinable(next_) && instruction(next_, {SM_LVALUE_EXPR})) // Nobody wants the result.
            next_ = behind(next_);
        return finish();
    }

    bool is_two(const Value& exponent) const {
        if (exponent.where == Value::ACCUMULATED || exponent.cell.base != RT_LITERALS)
            return false;
        const OBDATA& literal = literals_[exponent.cell.offset / sizeof(OB_VALUE_SLOT)];
        switch (literal.type) {
        case OB_INT:
        case OB_LONG: return literal.value == 2;
        case OB_DOUBLE: return std::bit_cast<double>(literal.value) == 2;
        case OB_DEC: return shr_dec_compare(*literal.decimal, shr_dec_from_longlong(2)) == 0;
        default: return false;
        }
    }

    bool square(RT_NUMBER type) {
        if (!is_a(value(2), type))
            return false;
        const uint32_t index = size() - 2;
        if (type == DOUBLE) {
            free_accumulator(DOUBLE, index, size());
            load(value(2), DOUBLE);
            add(SQUARE);
            value(2) = accumulated(DOUBLE, OB_DOUBLE);
            stack_.pop_back();
            return true;
        }
        if (index < start_depth_) // as for compute_in_slot
            cut_here();
        add(SQUARE_DECIMAL, value(2).cell, {}, slot_at(index));
        return leave_in_slot(index);
    }

    // A number that a step tells of the topmost value takes its place.
    bool examine(RT_ACTION action, RT_NUMBER type, uint16_t code) {
        if (!value(1).is_plain())
            return false;
        free_accumulator(type, size() - 1, size());
        add(action, value(1).cell);
        value(1) = accumulated(type, code);
        return true;
    }

    // --- Texts ---------------------------------------------------------------------------------------------

    bool is_text_literal(const Value& text) const {
        return text.where == Value::LITERAL && text.cell.base == RT_LITERALS &&
               literals_[text.cell.offset / sizeof(OB_VALUE_SLOT)].type == OB_STRING;
    }

    // The instruction's operands say which texts it frees.
    bool compare_texts(const uint16_t* word, RT_OPERATION test, bool swapped = false) {
        if (!value(1).is_plain() || !value(2).is_plain())
            return false;
        const bool frees_right = word[1] && needs_freeing(value(1));
        const bool frees_left = word[2] && needs_freeing(value(2));
        if (frees_right || frees_left)
            return (test == EQ || test == NE) && compare_temporaries(test == EQ, frees_right, frees_left);
        if (test == EQ || test == NE) {
            free_accumulator(LONG, size() - 2, size());
            const bool has_literal = is_text_literal(value(1));
            add(test == EQ ? LOAD_SAME : LOAD_DIFFERENT, value(2).cell, value(1).cell);
            stack_.pop_back();
            value(1) = accumulated(INT, OB_BOOL);
            const RT_ACTION same = has_literal ? IF_SAME_LITERAL : IF_SAME;
            const RT_ACTION different = has_literal ? IF_DIFFERENT_LITERAL : IF_DIFFERENT;
            open_operation_ = {test == EQ ? same : different, true};
            open_operation_index_ = size() - 1;
            return true;
        }
        return compare_order(LOAD_ORDER, {}, test, swapped);
    }

    // The instruction's operands say which of them it frees, right and left. The step gives up on a block,
    // which only handlers make.
    bool compare_moments(const uint16_t* word, uint16_t type, RT_OPERATION test, bool swapped = false) {
        const bool frees_a = word[swapped ? 1 : 2], frees_b = word[swapped ? 2 : 1];
        return value(1).is_plain() && value(2).is_plain() &&
               compare_order(LOAD_MOMENT_ORDER, {static_cast<uint16_t>(frees_a | frees_b << 1), type}, test,
                             swapped);
    }

    bool compare_references(RT_OPERATION test) {
        give_cell(size() - 1);
        give_cell(size() - 2);
        return compare_order(LOAD_IS_OTHER, {}, test, false);
    }

    bool compare_order(RT_ACTION load, RT_OPERAND how, RT_OPERATION test, bool swapped) {
        const auto zero = literal(0, LONG);
        if (!zero)
            return false;
        free_accumulator(LONG, size() - 2, size());
        add(load, value(swapped ? 1 : 2).cell, value(swapped ? 2 : 1).cell, how);
        value(2) = accumulated(LONG, OB_LONG);
        value(1) = *zero;
        return add_open_operation(test, LONG, false);
    }

    // Only together with the jump behind it.
    bool compare_temporaries(bool asks_same, bool frees_right, bool frees_left) {
        const uint16_t* jump = joinable(next_) ? instruction(next_, {SM_JUMPFALSE, SM_JUMPTRUE}) : nullptr;
        if (!jump || !is_last(2))
            return false;
        add(asks_same ? IF_SAME_FREEING : IF_DIFFERENT_FREEING, value(2).cell, value(1).cell,
            {frees_left && value(2).where == Value::STACKED,
             frees_right && value(1).where == Value::STACKED});
        next_ = behind(next_);
        lead_if(jump[0] == SM_JUMPTRUE, jump[1]);
        return finish();
    }

    // A text that is stored, returned or passed next needs no copy: whoever keeps a borrowed one copies it.
    bool spare_copy() {
        return value(1).is_plain() && (instruction(next_, {SM_ASSIGN_STRING, SM_STORE_RETURN_VAL}) ||
                                       is_part_literal() || lend_to_call());
    }

    // Dates and times of all kinds.
    bool assign_moment(uint16_t mode) {
        if (!value(1).is_plain() || !can_store(2, mode))
            return false;
        const bool consumes = value(1).where == Value::STACKED;
        add_store(ASSIGN_MOMENT, value(1).cell, {}, target(2).cell, size() - 2).consumes_a = consumes;
        return finish();
    }

    // Before a step that ends the stretch with a result in the slot at `index`.
    void keep_promises_below(uint32_t index) {
        make_way(index, size());
        while (index-- > 0)
            keep_promise(index);
    }

    // Whether the topmost value is a literal, and who takes it makes an array or joins it with an ANY.
    bool is_part_literal() {
        if (value(1).where != Value::LITERAL)
            return false;
        uint32_t pc = next_;
        while (joinable(pc) && joinable(behind(pc)) && place(behind(pc)).depth > size())
            pc = behind(pc);
        return joinable(pc) &&
               instruction(pc, {SM_BUILD_UNBOUNDED_ARRAYLIST, SM_BUILD_BOUNDED_ARRAYLIST, SM_ADD_ANY});
    }

    // Nor does a local array or structure that is passed next to who only reads it, or a structure that is
    // returned.
    bool spare_deep_copy() {
        const Value& copied = value(1);
        if (!copied.is_plain() || copied.where != Value::IN_CELL || copied.cell.base != RT_LOCALS)
            return false;
        if (returns_at(next_)) {
            add(RETURN_STRUCTURE, copied.cell, copied.group);
            return false;
        }
        return lend_to_call(copied.cell.offset / sizeof(OB_LOOKUP_ENTRY));
    }

    // The same for an array or structure that is a field, an element, a global variable or a caller's
    // variable.
    bool spare_exposed_copy() {
        const Value& copied = value(1);
        return copied.is_plain() && copied.where == Value::IN_CELL && copied.cell.base >= RT_FIELDS &&
               lend_to_call(std::nullopt, true);
    }

    struct Drop {
        bool frees_left, frees_right;
        uint32_t end;
    };
    // The instruction at `pc`, if it is the one that puts a joined text in the place of its parts.
    std::optional<Drop> drop_at(uint32_t pc) {
        if (!joinable(pc) || !instruction(pc, {SM_POP_POP, SM_POP_FREE, SM_FREE_POP, SM_FREE_FREE}))
            return std::nullopt;
        return Drop{instruction(pc, {SM_POP_FREE, SM_FREE_FREE}) != nullptr,
                    instruction(pc, {SM_FREE_POP, SM_FREE_FREE}) != nullptr, behind(pc)};
    }

    void add_text_step(RT_ACTION action, const Value& a, const Value& b, Drop drop, RT_OPERAND c,
                       uint32_t depth) {
        RT_STEP::Store& store = add_store(action, a.cell, b.cell, c, depth);
        store.consumes_a = drop.frees_left && a.where == Value::STACKED;
        store.consumes_b = drop.frees_right && b.where == Value::STACKED;
        next_ = drop.end;
    }

    bool assign_text(uint16_t mode) {
        if (!value(1).is_plain() || !can_store(2, mode))
            return false;
        add_text_step(ASSIGN_TEXT, value(1), {}, {true, false, next_}, target(2).cell, size() - 2);
        return finish();
    }

    // Of a text that the instruction frees.
    bool take_first_unit(uint16_t type) {
        const uint32_t index = size() - 1;
        if (value(1).where != Value::STACKED)
            return false;
        keep_promises_below(index);
        add_text_step(TAKE_FIRST_UNIT, value(1), {Value::STACKED, {0, type}}, {true, false, next_},
                      slot_at(index), index);
        return finish();
    }

    // With the assignment behind it, if there is one. A packet as its target is left to the shortcut.
    bool join() {
        std::optional<Drop> drop = drop_at(next_);
        if (!drop || !value(1).is_plain() || !value(2).is_plain())
            return false;
        if (const uint16_t* store = instruction(drop->end, {SM_ASSIGN_STRING});
            store && joinable(drop->end)) {
            if (!can_store(3, store[1], drop->end))
                return false;
            const RT_OPERAND cell = target(3, drop->end).cell;
            drop->end = behind(drop->end);
            add_text_step(ASSIGN_JOINED, value(2), value(1), *drop, cell, size() - 3);
            return finish();
        }
        const uint32_t left = size() - 2;
        keep_promises_below(left);
        add_text_step(JOIN, value(2), value(1), *drop, slot_at(left), left);
        steps_.back().store.is_joined_again = is_joined_again(left, drop->end);
        return finish();
    }

    // Whether the text in that slot is the left one of a join further on.
    bool is_joined_again(uint32_t index, uint32_t from) {
        for (uint32_t pc = from; joinable(pc) && place(pc).is_reached && place(pc).depth > index;
             pc = behind(pc)) {
            if (place(pc).depth == index + 2 && instruction(pc, {SM_CAT_STRING}))
                return true;
        }
        return false;
    }

    // The four instructions of `s += x`.
    bool append() {
        std::optional<Drop> drop =
            joinable(next_) && instruction(next_, {SM_CAT_STRING}) ? drop_at(behind(next_)) : std::nullopt;
        const uint16_t* store =
            drop && joinable(drop->end) ? instruction(drop->end, {SM_ASSIGN_STRING}) : nullptr;
        if (!store || drop->frees_left || !value(1).is_plain() || !can_store(2, store[1], drop->end))
            return false;
        const Value text = target(2, drop->end);
        drop->end = behind(drop->end);
        add_text_step(ASSIGN_JOINED, text, value(1), *drop, text.cell, size() - 2);
        return finish();
    }

    // --- Values of any type --------------------------------------------------------------------------------

    // Steps on ANY tell a cell's type by looking at it.
    void give_cell(uint32_t index) {
        const Value& operand = stack_[index];
        if (operand.where == Value::STACKED || operand.is_plain() || operand.push == PUSH_ANY ||
            operand.push == PUSH_DOUBLE)
            return;
        if (index < start_depth_)
            cut_here();
        else
            keep_promise(index);
    }

    bool operate_on_any(RT_OPERATION operation, bool swapped = false) {
        const uint32_t left = size() - 2;
        give_cell(left + 1);
        give_cell(left);
        return rt_is_test(operation) ? add_open_operation(operation, ANY, swapped)
                                     : compute_in_slot(operation, ANY, SM_ASSIGN_ANY);
    }

    // With the assignment behind it, if there is one.
    bool compute_in_slot(RT_OPERATION operation, RT_NUMBER type, RT_OPCODE assignment) {
        const uint32_t left = size() - 2;
        if (left < start_depth_) // the result replaces what a replay needs, and so ends the stretch
            cut_here();
        const uint16_t* store = joinable(next_);
        if (store && store[0] == assignment && (type != ANY || store[2] == OB_ANY) &&
            can_store(3, store[1], next_)) {
            const RT_OPERAND cell = target(3, next_).cell;
            add(rt_action(operation, type, RT_SOURCES::CELLS, true), value(2).cell, value(1).cell, cell);
            next_ = behind(next_);
            return finish();
        }
        const bool may_join = type == ANY && operation == ADD;
        if (may_join)
            keep_promises_below(left);
        add(rt_action(operation, type, RT_SOURCES::CELLS, false), value(2).cell, value(1).cell,
            slot_at(left));
        return leave_in_slot(left) && (!may_join || finish());
    }

    // The last step's result, in place of the two topmost values.
    bool leave_in_slot(uint32_t index) {
        stack_.pop_back();
        value(1) = {Value::STACKED, slot_at(index)};
        return index >= start_depth_ || finish();
    }

    bool convert_any(uint32_t below_top, RT_NUMBER to) {
        const uint32_t index = size() - below_top;
        give_cell(index);
        free_accumulator(to, index, index + 1);
        add(to == LONG ? LOAD_ANY_AS_LONG : LOAD_ANY_AS_DOUBLE, stack_[index].cell);
        stack_[index] = accumulated(to, type_code(to));
        return true;
    }

    bool expect_type(uint32_t below_top, uint16_t type) {
        return expect(EXPECT_TYPE, below_top, type);
    }
    bool expect(RT_ACTION action, uint32_t below_top, uint16_t type) {
        cut_here();
        add(action, value(below_top).cell, {0, type});
        return finish();
    }

    bool assign_any(uint16_t mode) {
        give_cell(size() - 1);
        if (!can_store(2, mode))
            return false;
        const bool consumes = value(1).where == Value::STACKED;
        add_store(MOVE_ANY, value(1).cell, {}, target(2).cell, size() - 2).consumes_a = consumes;
        return finish();
    }

    // --- Decimals, whole numbers of 64 bits, and reals of single precision ---------------------------------
    // Of these a FLOAT alone may be accumulated, as a conversion leaves it.

    bool operate_in_slots(RT_OPERATION operation, RT_NUMBER type, bool swapped = false) {
        if (!is_a(value(1), type) || !is_a(value(2), type))
            return false;
        if (type == FLOAT) {
            give_cell(size() - 1);
            give_cell(size() - 2);
        }
        return rt_is_test(operation) ? add_open_operation(operation, type, swapped)
                                     : compute_in_slot(operation, type,
                                                       type == DEC     ? SM_ASSIGN_DEC
                                                       : type == FLOAT ? SM_ASSIGN_FLOAT
                                                                       : SM_ASSIGN_LONGLONG);
    }

    // A double becomes one in the accumulator.
    bool round_to_float(uint32_t index) {
        free_accumulator(DOUBLE, index, index + 1);
        load(stack_[index], DOUBLE);
        add(TO_FLOAT);
        stack_[index] = {Value::ACCUMULATED, {}, SPILL_FLOAT, OB_FLOAT};
        return true;
    }

    // The steps convert what they read.
    bool convert_to_wide(uint32_t below_top, RT_NUMBER from, RT_NUMBER to) {
        const uint32_t index = size() - below_top;
        if (to == FLOAT)
            return (from == DOUBLE ? is_a(stack_[index], DOUBLE) : convert(below_top, from, DOUBLE)) &&
                   round_to_float(index);
        if (!is_a(stack_[index], from))
            return false;
        if (stack_[index].where == Value::ACCUMULATED && index < start_depth_)
            cut_here();
        else if (stack_[index].where == Value::ACCUMULATED)
            keep_promise(index);
        make_way(index, index + 1);
        stack_[index] = {Value::IN_CELL, stack_[index].cell, push_of(to)};
        return true;
    }

    // The cell still has the real, of which a store takes the whole part by itself. Anywhere else the slot
    // gets that now. If it replaces what a replay needs, it ends the stretch.
    bool drop_fraction(uint32_t below_top) {
        const uint32_t index = size() - below_top;
        if (instruction(next_, {SM_ASSIGN_LONGLONG}))
            return true;
        if (index < start_depth_) {
            keep_promises();
            return finish();
        }
        give_cell(index);
        return true;
    }

    bool convert_wide(uint32_t below_top, RT_NUMBER from, RT_NUMBER to) {
        const uint32_t index = size() - below_top;
        if (!is_a(stack_[index], from))
            return false;
        if (from == FLOAT) {
            free_accumulator(DOUBLE, index, index + 1);
            if (stack_[index].where != Value::ACCUMULATED)
                add(LOAD_FLOAT, stack_[index].cell);
            stack_[index] = accumulated(DOUBLE, OB_DOUBLE);
            return to == DOUBLE || convert(below_top, DOUBLE, to);
        }
        free_accumulator(to, index, index + 1);
        add(from == DEC  ? to == LONG ? LOAD_DECIMAL_AS_LONG : LOAD_DECIMAL_AS_DOUBLE
            : to == LONG ? LOAD_LONGLONG_AS_LONG
                         : LOAD_LONGLONG_AS_DOUBLE,
            stack_[index].cell);
        stack_[index] = accumulated(to, type_code(to));
        return true;
    }

    bool assign_wide(RT_NUMBER type, uint16_t mode) {
        if (!is_a(value(1), type) || !can_store(2, mode))
            return false;
        if (type == FLOAT && value(1).where != Value::ACCUMULATED)
            add(LOAD_FLOAT, value(1).cell);
        else if (type == FLOAT && steps_.back().action == TO_FLOAT)
            steps_.pop_back(); // storing rounds, too
        add(type == DEC     ? MOVE_DECIMAL
            : type == FLOAT ? STORE_FLOAT
                            : MOVE_LONGLONG,
            value(1).cell, {}, target(2).cell);
        return finish();
    }

    // --- Stores and jumps ----------------------------------------------------------------------------------

    // Whether a step can store into the target that lies so far below the top, and end the stretch.
    // The instruction that stores lies at `pc`.
    bool can_store(uint32_t below_top, uint16_t mode, uint32_t pc) {
        return value(below_top).mode == (direct_stores_.contains(pc) ? uint16_t{DIRECT} : mode) &&
               is_last(below_top);
    }
    bool can_store(uint32_t below_top, uint16_t mode) {
        return can_store(below_top, mode, pc_);
    }

    // The cell of the l-value that the instruction at `pc` takes.
    Value target(uint32_t below_top) {
        return target(below_top, pc_);
    }
    Value target(uint32_t below_top, uint32_t pc) {
        Value lvalue = value(below_top);
        if (const auto known = known_targets_.find(pc);
            lvalue.where == Value::STACKED && known != known_targets_.end()) {
            lvalue.cell = known->second;
        } else if (lvalue.where == Value::STACKED) {
            add(FIND_TARGET, lvalue.cell, {}, found_at(size() - below_top));
            lvalue.cell = steps_.back().c;
        }
        return lvalue;
    }

    RT_STEP::Store& add_store(RT_ACTION action, RT_OPERAND a, RT_OPERAND b, RT_OPERAND c, uint32_t depth) {
        const OB_LOOKUP* locals = ctx_->curr_routine ? ctx_->curr_routine->variables.lookup : nullptr;
        return add(action, a, b, c).store = {
                   false, false, static_cast<uint16_t>(depth),
                   static_cast<uint32_t>(locals ? locals->used * sizeof(OB_LOOKUP_ENTRY) : 0)};
    }

    bool assign_instance(RT_ACTION action, uint16_t mode) {
        if (value(1).is_promised(PUSH_THIS) && size() > start_depth_)
            keep_promise(size() - 1);
        if (!value(1).is_plain() || !can_store(2, mode))
            return false;
        const bool is_held = held_targets_.contains(pc_);
        const RT_OPERAND cell = target(2).cell;
        if (is_held)
            steps_.back().b.offset = 1;
        add_store(action, value(1).cell, value(2).group, cell, size() - 2).lets_go = is_held;
        return finish();
    }

    // What is made and returned at once. Jumps to the instruction lead to this step, too.
    bool return_new(const uint16_t* word, uint16_t type) {
        cut_here();
        const size_t step = steps_.size();
        add_store(RETURN_NEW, {0, type}, {}, slot_at(size()), size());
        call_handlers(word);
        steps_[step].store.steps = static_cast<uint16_t>(steps_.size() - step);
        place(pc_).step = static_cast<uint32_t>(step);
        return true;
    }

    // Together with the assignment behind it. Both have their own steps, too, if the target can wait as a
    // cell.
    bool create(const uint16_t* word) {
        const uint32_t reference = sf_long_operand(word + 1);
        const uint16_t* store = joinable(next_) ? instruction(next_, {SM_ASSIGN_OBINST}) : nullptr;
        const auto* record =
            may_differ(reference) ? nullptr : rt_find_record<RT_CLASS_RECORD>(ctx_, reference);
        if (record && joinable(next_) && returns_at(next_))
            return return_new(word, record->handle);
        if (!store || !record || !can_store(1, store[1], next_))
            return false;
        const bool can_wait = value(1).mode == DIRECT || value(1).cell.base == RT_FIELDS;
        add_store(ASSIGN_NEW, {0, record->handle}, value(1).group, target(1).cell, size() - 1);
        if (can_wait) {
            shortcuts_.push_back({static_cast<uint32_t>(steps_.size()) - 1, behind(next_)});
            call_handlers(word);
            return true;
        }
        next_ = behind(next_);
        return finish();
    }

    bool assign(RT_NUMBER type, uint16_t mode) {
        if (!can_store(2, mode) || !is_a(value(1), type))
            return false;
        const Value to = target(2);
        if (RT_STEP* operation = end_with_operation(false))
            operation->c = to.cell;
        else if (!move_item(value(1), MOVE_INT_ITEM, type, to) &&
                 !move_item(to, SET_INT_ITEM, type, value(1)))
            store(type, to.cell);
        return finish();
    }

    bool move_item(const Value& item, RT_ACTION for_int, RT_NUMBER type, const Value& other) {
        RT_STEP* step = finding(item);
        if (!step || step->action != FIND_ITEM || other.where == Value::ACCUMULATED)
            return false;
        step->action = rt_action(for_int, type);
        step->c = other.cell;
        return true;
    }

    void store(RT_NUMBER type, RT_OPERAND cell) {
        load_item(value(1), type);
        const bool is_accumulated = value(1).where == Value::ACCUMULATED;
        if (is_accumulated && type == INT && steps_.back().action == NARROW) // as storing does
            steps_.pop_back();
        add(rt_action(is_accumulated ? STORE_INT : MOVE_INT, type), value(1).cell, {}, cell);
    }

    bool update(RT_OPERATION operation, RT_NUMBER type, const Value& cell, const Value& operand) {
        add_operation(operation, type, cell, operand);
        steps_.back().action = open_operation_->ending;
        steps_.back().c = cell.cell;
        return finish();
    }

    bool update(RT_OPERATION operation, RT_NUMBER type, uint16_t mode) {
        if (type == FLOAT) // as operate_in_slots
            give_cell(size() - 1);
        if (!can_store(2, mode) || !is_a(value(1), type))
            return false;
        load_item(value(1), type);
        return update(operation, type, target(2), value(1));
    }

    bool count(int32_t by, RT_NUMBER type, uint16_t mode) {
        const auto operand = can_store(1, mode) ? literal(by, type) : std::nullopt;
        return operand && update(ADD, type, target(1), *operand);
    }

    void lead_to(uint32_t yes, uint32_t no) {
        jumps_.push_back({static_cast<uint32_t>(steps_.size()) - 1, yes, no});
    }

    // The test before leads to the target when it comes out so, and else on.
    void lead_if(bool truth, uint32_t target) {
        lead_to(truth ? target : next_, truth ? next_ : target);
    }

    bool jump_if(int32_t truth, uint32_t target) {
        if (!is_last(1))
            return false;
        if (end_with_operation(true)) {
            shorten_bound_test();
            lead_if(truth, target);
        } else if (operate_with(truth, EQ, INT) && end_with_operation(true)) {
            lead_to(target, next_);
        } else {
            return false;
        }
        return finish();
    }

    // Where the code goes on if the topmost value, the left operand of AND or OR, is `truth`; nothing if that
    // doesn't decide, or somebody would notice that the right operand is passed over.
    std::optional<uint32_t> decided_by(bool truth) {
        const uint32_t depth = size();
        RT_PASSED_OPERANDS passed(ctx_, *block_, verified_.places, start_, next_, truth);
        for (uint32_t pc = next_; joinable(pc) && place(pc).is_reached; pc = behind(pc)) {
            const uint16_t* word = block_->code + pc / 2;
            if (place(pc).depth == depth && pc != next_ && instruction(pc, {SM_JUMPFALSE, SM_JUMPTRUE}))
                return truth == (word[0] == SM_JUMPTRUE) ? word[1] : behind(pc);
            const bool is_taken = behind(pc) < block_->code_size && place(behind(pc)).depth <= depth;
            if (!passed.can_pass(pc) ||
                (is_taken && !(place(behind(pc)).depth == depth && word[0] == (truth ? SM_OR : SM_AND))))
                return std::nullopt;
        }
        return std::nullopt;
    }

    // The test before is the left operand of AND or OR in a condition. Where it decides that, the steps for
    // the right one are passed over.
    void decide_early() {
        if (open_operation_index_ != size() - 1 || !is_last(1))
            return;
        for (const bool truth : {false, true}) {
            const auto target = decided_by(truth);
            const auto other = target ? literal(!truth, OB_NEW_WORD, OB_BOOL) : std::nullopt;
            if (!other || !end_with_operation(true))
                continue;
            lead_to(truth ? *target : ONWARD, truth ? ONWARD : *target);
            value(1) = *other;
            open_operation_.reset();
            return;
        }
    }

    // Whether only the right operand of AND or OR is left, since the left one is the literal that decides
    // nothing.
    bool has_been_decided(uint64_t neutral) {
        const Value& left = value(2);
        if (left.where != Value::LITERAL || value(1).where != Value::ACCUMULATED ||
            literals_[left.cell.offset / sizeof(OB_VALUE_SLOT)].value != neutral)
            return false;
        value(2) = value(1);
        stack_.pop_back();
        open_operation_index_ = size() - 1;
        return true;
    }

    // A loop over an array compares its counter with the upper bound each time.
    void shorten_bound_test() {
        constexpr RT_ACTION TEST = rt_action(LE, LONG, RT_SOURCES::CELL_AND_ACCUMULATOR, true);
        const RT_STEP test = steps_.back();
        if (test.action != TEST || steps_[steps_.size() - 2].action != LOAD_UPPER_BOUND)
            return;
        steps_.pop_back();
        steps_.back() = {IF_WITHIN, test.pc, test.a, steps_.back().a, {}, {}};
    }

    bool jump(uint32_t target) {
        cut_here();
        if (!repeat_test(target)) {
            add(JUMP);
            lead_to(target, target);
        }
        return finish();
    }

    // A loop's end does the test at its beginning too, instead of jumping there. A replay of these steps goes
    // on from the beginning.
    bool repeat_test(uint32_t target) {
        constexpr uint32_t MOST_STEPS = 8;
        const uint32_t first = target < pc_ ? place(target).step : RT_PLACE::NO_STEP;
        if (first == RT_PLACE::NO_STEP)
            return false;
        auto test = std::ranges::lower_bound(jumps_, first, {}, &Jump::step);
        std::vector<Jump> jumps;
        for (bool goes_on = true; goes_on; ++test) {
            if (test == jumps_.end() || test->step - first >= MOST_STEPS)
                return false;
            jumps.push_back(*test);
            goes_on = test->yes == ONWARD || test->no == ONWARD;
        }
        const uint32_t last = jumps.back().step;
        if (last == first)
            return false; // A test of one step takes the jump's place in the end.
        for (uint32_t step = first; step <= last; ++step) {
            if (steps_[step].pc != target || steps_[step].action < LOAD_INT)
                return false;
        }
        for (const Jump& jump : jumps)
            jumps_.push_back({static_cast<uint32_t>(steps_.size()) + jump.step - first, jump.yes, jump.no});
        for (uint32_t step = first; step <= last; ++step)
            steps_.push_back(RT_STEP(steps_[step]));
        return true;
    }

    bool leave() {
        cut_here();
        end_block();
        return finish();
    }

    // --- Fields --------------------------------------------------------------------------------------------

    // Of the instance at `index`, with the reference of the field's record above it. Up to the top all gives
    // way.
    std::optional<RT_OPERAND> find_field(uint32_t index, bool stores) {
        const Value &instance = stack_[index], &name = stack_[index + 1];
        const bool is_own = instance.is_promised(PUSH_THIS);
        if (!name.is_promised(PUSH_REFERENCE) || !(is_own || instance.is_plain()))
            return std::nullopt;
        const auto reference =
            static_cast<uint32_t>(literals_[name.cell.offset / sizeof(OB_VALUE_SLOT)].value);
        const auto* record =
            may_differ(reference) ? nullptr : rt_find_record<RT_FIELD_RECORD>(ctx_, reference);
        const auto own = record && is_own ? own_field(reference, stores) : std::nullopt;
        if (!record || own.has_value() != is_own)
            return std::nullopt;
        make_way(index, size());
        if (is_own) {
            see_fields(stores);
            return own;
        }
        add(stores ? FIND_FIELD_TO_STORE : FIND_FIELD, instance.cell, {}, found_at(index)).field = record;
        return found_at(index);
    }

    // The fields of the running class and its ancestors lie at the same places in all instances. Those that
    // only heirs have, because another version of the class did, don't.
    std::optional<RT_OPERAND> own_field(uint32_t reference, bool stores) {
        OB_OBJECT_LOCAL* instance = ob_as_local(ctx_->curr_instance);
        const uint32_t number = instance ? sf_own_field(ctx_, reference) : OB_NO_ID;
        if (number >= MAX_OFFSET / sizeof(OBDATA) ||
            !(stores ? instance->quietField(number) : instance->field(number)))
            return std::nullopt;
        fields_ = std::max(fields_, number + 1);
        return RT_OPERAND{RT_FIELDS, static_cast<uint16_t>(number * sizeof(OBDATA))};
    }

    // Once in a stretch.
    void see_fields(bool stores) {
        const auto seen =
            std::find_if(steps_.begin() + place(start_).step, steps_.end(), [](const RT_STEP& step) {
                return step.action == SEE_FIELDS || step.action == SEE_FIELDS_TO_STORE;
            });
        if (seen == steps_.end())
            add(stores ? SEE_FIELDS_TO_STORE : SEE_FIELDS);
        else if (!stores)
            seen->action = SEE_FIELDS;
    }

    bool field(RT_ACTION how) {
        const auto cell = find_field(size() - 2, how == PUSH_LVALUE);
        if (!cell)
            return false;
        stack_.pop_back();
        value(1) = {Value::IN_CELL, *cell, how};
        return true;
    }

    // A target that has to wait on the stack needs no packet when it goes to a plain assignment. But while it
    // waits, its instance must be held, unless that is the running one.
    bool field_to_store() {
        if (may_promise_packet())
            return field(PUSH_LVALUE) && promise_packet(ENDING_PACKET);
        const uint32_t taker = taker_of(size() - 2);
        if (!stores_plainly(taker) && !stores_instance(taker))
            return false;
        const bool is_own = value(2).is_promised(PUSH_THIS);
        if (!(is_own ? field(PUSH_LVALUE) : held_field()))
            return false;
        const bool is_reference = !is_own && instruction(taker, {SM_ASSIGN_OBINST});
        if (is_own || stores_plainly(taker) || is_reference) // Any other store may end the instance.
            direct_stores_.insert(taker);
        if (is_reference)
            held_targets_.insert(taker);
        return true;
    }

    bool stores_plainly(uint32_t pc) const {
        return instruction(pc,
                           {SM_ASSIGN_STRING,  SM_ASSIGN_INT,      SM_ASSIGN_LONG,      SM_ASSIGN_DOUBLE,
                            SM_ADDASSIGN_INT,  SM_ADDASSIGN_LONG,  SM_ADDASSIGN_DOUBLE, SM_ASSIGN_DEC,
                            SM_ADDASSIGN_DEC,  SM_SUBASSIGN_DEC,   SM_ASSIGN_LONGLONG,  SM_ADDASSIGN_LONGLONG,
                            SM_ASSIGN_UINT,    SM_ASSIGN_ULONG,    SM_ASSIGN_BYTE,      SM_ASSIGN_FLOAT,
                            SM_ADDASSIGN_UINT, SM_ADDASSIGN_ULONG, SM_ADDASSIGN_BYTE,   SM_ADDASSIGN_FLOAT,
                            SM_ASSIGN_TIME});
    }

    // The handler does what the packet would: it checks the class, and copies a structure.
    bool stores_instance(uint32_t pc) const {
        return instruction(pc, {SM_ASSIGN_OBINST, SM_ASSIGN_ANCESTOR});
    }

    // What an argument refers to can wait on the stack without the packet, too.
    bool push_referenced(uint32_t id) {
        if (may_promise_packet())
            return push_argument(id, PUSH_LVALUE) && promise_packet(THROUGH_PACKET);
        const uint32_t taker = taker_of(size());
        if (!stores_plainly(taker) || !push_argument(id, PUSH_LVALUE))
            return false;
        direct_stores_.insert(taker);
        return true;
    }

    bool held_field() {
        const uint32_t index = size() - 2;
        keep_promises_below(index);
        if (!find_field(index, true))
            return false;
        steps_.back().action = PUSH_HELD_LVALUE;
        steps_.back().c = slot_at(index);
        return finish();
    }

    // --- Arrays --------------------------------------------------------------------------------------------

    static RT_STEP::Range range(uint32_t first, uint32_t last, uint32_t stride) {
        const bool is_empty = static_cast<int32_t>(last) < static_cast<int32_t>(first);
        return {first, is_empty ? 0 : last - first + 1, stride, false};
    }

    // For the running instance, or one in a variable: neither goes while nothing but steps runs.
    static bool is_held(const Value& instance) {
        const uint16_t base = instance.cell.base;
        return instance.is_promised(PUSH_THIS) ||
               (instance.is_plain() && instance.where == Value::IN_CELL &&
                (base == RT_LOCALS || (base >= RT_REFERRED && base < RT_CALLED)));
    }

    // The plain assignment to an element of a field, if the element can wait for it on the stack without a
    // packet: nothing before may free the array. Else the code's end.
    uint32_t item_can_wait_for(uint32_t index, uint32_t from) {
        const uint32_t taker = taker_of(index, from);
        if (!(stores_plainly(taker) || stores_instance(taker)) || !is_held(stack_[index]))
            return block_->code_size;
        uint32_t pc = from;
        while (pc && pc < taker)
            pc = rt_behind_harmless(ctx_, *block_, pc);
        return pc ? taker : block_->code_size;
    }

    // What an instruction that indexes does with the element.
    struct Indexing {
        RT_OPCODE instruction;
        RT_ACTION push;
        bool grows; // An element behind the end of an unbounded array is made.
        enum { NoPacket, OfItem, OfField } packet;
    };
    static constexpr Indexing INDEXINGS[] = {
        {SM_INDEX_ERR_CHK, PUSH_VALUE, false, Indexing::NoPacket},
        {SM_INDEX_ERR_CHK_DBL, PUSH_DOUBLE, false, Indexing::NoPacket},
        {SM_INDEX_ERR_CHK_DEC, PUSH_DECIMAL, false, Indexing::NoPacket},
        {SM_INDEX_ERR_CHK_LONGLONG, PUSH_LONGLONG, false, Indexing::NoPacket},
        {SM_INDEX_ERR_CHK_ANY, PUSH_ANY, false, Indexing::NoPacket},
        {SM_INDEX, PUSH_VALUE, true, Indexing::NoPacket}, // These read as if the element were a target.
        {SM_INDEX_DOUBLE, PUSH_DOUBLE, true, Indexing::NoPacket},
        {SM_INDEX_DEC, PUSH_DECIMAL, true, Indexing::NoPacket},
        {SM_INDEX_LONGLONG, PUSH_LONGLONG, true, Indexing::NoPacket},
        {SM_INDEX_ANY, PUSH_ANY, true, Indexing::NoPacket},
        {SM_INDEX_LV, PUSH_ITEM_LVALUE, true, Indexing::NoPacket},
        {SM_INDEX_RP, PUSH_ITEM_LVALUE, true, Indexing::OfItem},
        {SM_DOT_FLD_UPDATE_INDEX_RP, PUSH_ITEM_LVALUE, true, Indexing::OfField},
    };

    // Together with the instruction at `pc`, if that is one that indexes.
    bool index(uint32_t pc, RT_STEP::Range subscripts) {
        const uint16_t* word = joinable(pc);
        const Indexing* indexing =
            word ? std::ranges::find(INDEXINGS, word[0], &Indexing::instruction) : std::end(INDEXINGS);
        if (indexing == std::end(INDEXINGS))
            return false;
        const bool is_of_field = indexing->packet == Indexing::OfField;
        const bool is_promised = indexing->packet != Indexing::NoPacket && may_promise_packet();
        if (indexing->packet == Indexing::OfItem && !is_promised)
            return false;
        const uint32_t first = size() - (is_of_field ? 3 : 2);
        if (indexing->grows && has_step(LOAD_UPPER_BOUND))
            measure_no_more(first, is_of_field);

        // Without a packet a field's element can only wait for a plain assignment.
        const bool waits_alone = is_of_field && !is_promised;
        const uint32_t waits_for = waits_alone ? item_can_wait_for(first, behind(pc)) : 0;
        if (waits_for == block_->code_size || !is_a(value(1), LONG))
            return false;
        const auto array = is_of_field ? find_field(first, true) : find_array(first);
        if (!array)
            return false;
        load_item(value(1), LONG);
        const bool is_target = indexing->push == PUSH_ITEM_LVALUE;
        if (is_target && first == 0)
            append_structure(*array, behind(pc));

        const bool is_decimal = is_target && instruction(taker_of(first, behind(pc)),
                                                         {SM_ASSIGN_DEC, SM_ADDASSIGN_DEC, SM_SUBASSIGN_DEC,
                                                          SM_MULTASSIGN_DEC, SM_INCR_DEC, SM_DECR_DEC});
        const bool is_accumulated = value(1).where == Value::ACCUMULATED;
        const RT_ACTION find = is_decimal       ? is_accumulated ? FIND_DECIMAL_AT_ACCUMULATOR : FIND_DECIMAL
                               : is_accumulated ? FIND_ITEM_AT_ACCUMULATOR
                                                : FIND_ITEM;
        subscripts.grows = indexing->grows;
        add(find, *array, value(1).cell, found_at(first)).range = subscripts;
        stack_.resize(first + 1);
        value(1) = {Value::IN_CELL, found_at(first), is_decimal ? PUSH_LVALUE : indexing->push};
        if (is_promised)
            promise_packet(ENDING_PACKET);
        else if (waits_alone)
            direct_stores_.insert(waits_for);
        next_ = behind(pc);
        return true;
    }

    // Ends the stretch, since a replay would measure the array that has grown. The slots of a field say the
    // same as before, but not to the translator, and what was found before is found no more.
    void measure_no_more(uint32_t first, bool is_of_field) {
        const std::vector<Value> field(stack_.begin() + first, stack_.end() - 1);
        cut_here();
        for (uint32_t i = 0; is_of_field && i < field.size(); ++i) {
            if (field[i].cell.base < RT_FOUND || field[i].cell.base >= RT_REFERRED)
                stack_[first + i] = field[i];
        }
    }

    std::optional<RT_OPERAND> find_array(uint32_t index) {
        if (!stack_[index].is_plain())
            return std::nullopt;
        make_way(index, size()); // It can put the array into its slot.
        return stack_[index].cell;
    }

    // Before the step that would make the element, if the instructions at `pc` put a local structure there.
    void append_structure(RT_OPERAND array, uint32_t pc) {
        const uint16_t* source = joinable(pc) ? instruction(pc, {SM_PUSH_LOCAL_VAR}) : nullptr;
        const uint32_t store = source ? behind(pc) : pc;
        const auto cell = source ? local(source[1]) : std::nullopt;
        if (!cell || !joinable(store) || !instruction(store, {SM_ASSIGN_ANCESTOR}))
            return;
        add_store(APPEND, array, value(1).cell, *cell, 0).consumes_a = !is_named(source[1], behind(store));
        shortcuts_.push_back({static_cast<uint32_t>(steps_.size()) - 1, behind(store)});
    }

    // Whether an instruction from `pc` on may name the local variable, or lead back.
    bool is_named(uint32_t variable, uint32_t pc) const {
        for (const uint32_t first = pc; pc < block_->code_size; pc = behind(pc)) {
            const uint16_t* word = block_->code + pc / 2;
            const bool names = rt_signature(word[0]).form == RT_FORM::Local && word[1] == variable;
            const bool leads_back = instruction(pc, {SM_JUMP, SM_JUMPTRUE, SM_JUMPFALSE}) && word[1] < first;
            if (names || leads_back || instruction(pc, {SM_GOSUB, SM_RETURN_SUB}))
                return true;
        }
        return false;
    }

    // The bounds of a dimension, together with the instruction that takes them.
    bool add_dimension(const uint16_t* bounds) {
        const uint16_t* word = joinable(next_);
        if (!word || word[0] != SM_CALC_COMPLEX_ARRAY_BOUND || !is_a(value(1), LONG))
            return false;
        // The position so far must be known to be one: that of a failed dimension is handed on as it is.
        const bool adds = word[3];
        if (adds && (value(2).type != OB_ULONG || size() - 2 < start_depth_))
            return false;
        free_accumulator(LONG, size() - 1 - adds, size());
        const bool is_accumulated = value(1).where == Value::ACCUMULATED;
        if (adds && !is_accumulated)
            load(value(2), LONG);
        const RT_ACTION action = adds             ? is_accumulated ? ADD_DIMENSION_TO_CELL : ADD_DIMENSION
                                 : is_accumulated ? DIMENSION
                                                  : LOAD_DIMENSION;
        add(action, value(1).cell, adds ? value(2).cell : RT_OPERAND{}).range =
            range(sf_long_operand(bounds + 3), sf_long_operand(bounds + 1), sf_long_operand(word + 1));
        if (adds)
            stack_.pop_back();
        value(1) = accumulated(LONG, OB_ULONG);
        next_ = behind(next_);
        return true;
    }

    struct Shortcut {
        uint32_t step;
        uint32_t end; // of its instructions in the code
    };

    std::map<uint32_t, RT_OPERAND> known_targets_; // by the instruction that takes the l-value
    std::vector<Shortcut> shortcuts_;
    std::set<uint32_t> direct_stores_; // the assignments whose target is a cell, whatever they say
    std::set<uint32_t> held_targets_;  // those whose target's slot holds its instance until they are done
};

} // namespace

RT_PROGRAM* rt_translate(COB_THIS* ctx, OB_PCODE_BLOCK* block, RT_VERIFIED verified) {
    for (std::set<uint32_t> real_packets;;) {
        Translator translator(ctx, block, verified, real_packets);
        if (translator.translate())
            return translator.assemble();
    }
}
