// The translation of a block: steps for a machine that has registers where p-code has its stack.
//
// The code is cut into *stretches*. One that computes with INT, LONG and DOUBLE reads variables and literals
// where they lie, keeps what it has so far in an accumulator, and changes nothing until its last step stores,
// jumps or leaves slots on the stack. Its steps know the plain case only. On meeting a null, an overflow, a
// subscript out of range or anything else they give up, and the stretch is *replayed*: its instructions are
// run by their handlers, from the first. So only handlers raise errors, and the two copies of the loop can't
// differ there. Any other instruction is a stretch by itself, whose one step calls the handler. The one
// change that a replay can meet is an array grown up to a target's subscript: no step before that has read a
// size.
//
// Texts are read where they lie too. A step that makes, stores or frees a text or an instance is the last of
// its stretch.
//
// A *shortcut* is a step that does the work of the instructions behind it and passes over their steps. Where
// it can't, it changes nothing and leaves them to go on.
#pragma once

#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "engine/loop/rttables.h"
#include "engine/loop/rtverify.h"
#include "h/kxpure.h"

#include <cstddef>
#include <span>

// A cell, as an offset in bytes from one of the machine's bases.
struct RT_OPERAND {
    uint16_t base;
    uint16_t offset;

    bool operator==(const RT_OPERAND&) const = default;
};

// Steps that find a cell put it into the base that belongs to the slot in which p-code would have it.
constexpr uint32_t RT_FOLLOWED_SLOTS = 16;
// What a parameter by reference leads to stays the same as long as the call lasts, and so is a base by
// itself.
constexpr uint32_t RT_FOLLOWED_REFERENCES = 16;
enum RT_BASE : uint16_t {
    RT_LOCALS,
    RT_SLOTS,
    RT_LITERALS,
    RT_FIELDS, // of the running instance
    RT_FOUND,
    RT_REFERRED = RT_FOUND + RT_FOLLOWED_SLOTS,       // by the parameter's number
    RT_CALLED = RT_REFERRED + RT_FOLLOWED_REFERENCES, // the call that is being prepared
    RT_PASSED,                                        // its variables
    RT_BASES
};

// X(STEP, what the machine of rtfast.cpp does for it), and then what it means. Steps that are named alone
// have a label of their own there.
// clang-format off
#define RT_SIMPLE_STEPS(X)                                                                                          \
    X(HANDLER) /* of the instruction before `pc`, with a.offset slots on the stack */                               \
    X(TRANSFER) /* the same for one after which the context's pc tells where to go on */                            \
    X(ALOOF) /* the same for one that needs nothing but its slots, and fails only without memory */                 \
    X(COMPUTES)                                                                                                     \
        /* the same for one that changes only the slot b.offset below the top, and that number is put back when     \
           it raises an error */                                                                                    \
    X(SHORTCUT) /* the same for a function that tells whether it has done b.offset steps' work */                   \
    X(CALL_SHORT, call_short())                                                                                     \
        /* passes over the call behind it, and what takes its result, if the `short_call` has put that into the     \
           slot a */                                                                                                \
    X(CALL_CLASS) X(CALL_OBJECT) X(CALL_ANCESTOR)                                                                   \
        /* shortcuts for the `call_site` before `pc`, whose slots are a up to b */                                  \
    X(PREPARE_CLASS) X(PREPARE_OBJECT)                                                                              \
        /* A call without any arguments in slots: the c.offset - 1 steps behind store them into the variables       \
           of the callee, if that has the `signature`, and CALL_PREPARED follows. Otherwise passes over all         \
           that. */                                                                                                 \
    X(CALL_PREPARED, call_prepared())                                                                               \
    X(PASS_TEXT, pass_text()) /* lends a to the called script's variable c */                                       \
    X(PASS_PACKET, pass_packet())                                                                                   \
        /* a packet to the number or text a, of the type b.offset, for the parameter b.base */                      \
    X(PASS_SAME_PACKET, pass_same_packet()) /* the same for that in a, if it leads to a cell */                     \
    X(CONSTRUCT)                                                                                                    \
        /* as CALL_CLASS, for the create event of a new instance of the class c.offset, which lies in the slot      \
           below a */                                                                                               \
    X(TRIGGER_EVENT) /* as CALL_CLASS, for a call of TriggerEvent with a literal: calls the event itself */         \
    X(TRIGGERED, triggered()) /* behind it: the call's result into a, and passes over b.offset steps */             \
    X(RETURN_CELL, return_cell()) X(RETURN_LONG, return_word(sf_value_word(machine.whole), OB_NEW_LONG, OB_LONG))   \
    X(RETURN_NOTHING, return_word(0, 0, OB_VOID, 0))                                                                \
        /* shortcuts out of a call of the loop's own: a, the accumulator */                                         \
    X(RETURN_STRUCTURE, return_structure()) /* the same for the variable a, whose copy isn't needed then */         \
    X(PASS_TABLE) /* passes over b.offset steps, which fill the array a, where that is lent a table */              \
    X(FAIL) /* An error is pending. No translation has it. */                                                       \
    X(END) /* of the block, with a.offset slots */                                                                  \
    X(REPLAY) /* always */                                                                                          \
    X(JUMP, branch(machine.step, true)) /* to `yes` */                                                              \
    X(COUNT_INT, count<INT>()) X(COUNT_LONG, count<LONG>())                                                         \
        /* a += b, then the step behind, which tests a <= its b */                                                  \
    X(COUNT_ITEMS, count_items()) /* the same for one that is IF_WITHIN */                                          \
    X(PUSH_VALUE, push_value()) X(PUSH_DOUBLE, push_double()) X(PUSH_ANY, push_any())                               \
    X(PUSH_LITERAL, push_literal()) /* a, whose group is that of b, into the slot c */                              \
    X(PUSH_PLAIN, push_plain())                                                                                     \
        /* the same for a number or text, with the `marks` that its slot gets besides its flags */                  \
    X(PUSH_LVALUE, push_lvalue()) X(PUSH_ITEM_LVALUE, push_item_lvalue()) X(PUSH_THIS, push_this())                 \
    X(PUSH_REFERENCE, push_reference())                                                                             \
    X(PUSH_HELD_LVALUE, push_held_lvalue())                                                                         \
        /* the `field` of the instance in a, which is held until the target is used */                              \
    X(PUSH_PACKET, push_packet()) /* a new one, which leads to a */                                                 \
    X(PUSH_PLAIN_PACKET, push_plain_packet()) /* the same where a is a number or text */                            \
    X(PUSH_SAME_PACKET, push_same_packet()) /* that in a, which stays the owner */                                  \
    X(PUSH_CHARACTER, push_character()) /* a, as a text */                                                          \
    X(DROP, drop()) /* a, which has nothing to free */                                                              \
    X(PUSH_DECIMAL, push_decimal()) /* a's number, as a decimal, into the slot c */                                 \
    X(MOVE_DECIMAL, move_decimal()) /* the same into c */                                                           \
    X(LOAD_DECIMAL_AS_LONG, load_decimal_as_long()) X(LOAD_DECIMAL_AS_DOUBLE, load_decimal_as_double())             \
        /* the same into the accumulator */                                                                         \
    X(PUSH_LONGLONG, push_longlong()) X(MOVE_LONGLONG, move_longlong())                                             \
    X(LOAD_LONGLONG_AS_LONG, load_longlong<int32_t>()) X(LOAD_LONGLONG_AS_DOUBLE, load_longlong<double>())          \
        /* as a LONGLONG */                                                                                         \
    X(SPILL_FLOAT, spill_float(static_cast<float>(machine.real))) X(LOAD_FLOAT, load_float())                       \
    X(STORE_FLOAT, store_float()) /* the same for a FLOAT, which the accumulator has as a DOUBLE */                 \
    X(SPILL_INT, spill<INT>()) X(SPILL_LONG, spill<LONG>()) X(SPILL_DOUBLE, spill<DOUBLE>())                        \
        /* the accumulator into the slot c, with the type b.offset */                                               \
    X(LOAD_INT, load<INT>()) X(LOAD_LONG, load<LONG>()) X(LOAD_DOUBLE, load<DOUBLE>()) /* a into the accumulator */ \
    X(LOAD_LONG_AS_DOUBLE, load_long_as_double()) X(LOAD_ANY_AS_LONG, load_any_as_long())                           \
    X(LOAD_ANY_AS_DOUBLE, load_any_as_double()) X(LOAD_UPPER_BOUND, load_upper_bound())                             \
    X(STORE_INT, store<INT>()) X(STORE_LONG, store<LONG>()) X(STORE_DOUBLE, store<DOUBLE>())                        \
        /* the accumulator into c */                                                                                \
    X(MOVE_INT, move<INT>()) X(MOVE_LONG, move<LONG>()) X(MOVE_DOUBLE, move<DOUBLE>()) X(MOVE_ANY, move_any())      \
        /* a into c */                                                                                              \
    X(NARROW, accumulate(static_cast<int16_t>(machine.whole)))                                                      \
    X(TO_DOUBLE, accumulate(static_cast<double>(machine.whole)))                                                    \
    X(TRUNCATE, accumulate(ot_truncate_32(machine.real))) /* the accumulator: LONG to INT, to DOUBLE, and back */   \
    X(MASK, accumulate(machine.whole & machine.step->b.offset)) /* its lowest bits, which b.offset has */           \
    X(TO_FLOAT, to_float()) /* rounds the one for DOUBLE */                                                         \
    X(TAKE_WHOLE_PART, take_whole_part()) /* of a DOUBLE, as an INT: the built-in function Int */                   \
    X(SQUARE_ROOT, square_root()) X(SQUARE, square())                                                               \
    X(EXPECT_UNWATCHED, expect_unwatched())                                                                         \
        /* that nobody records calls, since the steps behind do what a built-in function does */                    \
    X(GET_BYTE, get_byte())                                                                                         \
        /* The byte of the blob a whose position is accumulated goes into the variable b. Like the next, it is      \
           a built-in function, with its result in the slot c. */                                                   \
    X(SET_BYTE, set_byte()) /* the same for the accumulator, which goes to the position a of the blob b */          \
    X(SQUARE_DECIMAL, square_decimal()) X(ROUND, round())                                                           \
        /* of a, into the slot c; the second to b places, as the built-in function */                               \
    X(ROUND_QUOTIENT, round_quotient()) /* as ROUND, of a divided by b to `places` */                               \
    X(EXPECT_TYPE, expect_type()) /* that a is a single value of the type b.offset */                               \
    X(IF_WITHIN, if_within()) /* tests a <= the upper bound of the array b */                                       \
    X(EXPECT_CLASS, expect_class()) /* that a is an instance of the class b.offset */                               \
    X(LOAD_LENGTH, load_length()) X(LOAD_FIRST_UNIT, load_first_unit()) X(LOAD_IS_VALID, load_is_valid())           \
    X(LOAD_IS_NULL, load_is_null()) /* of a */                                                                      \
    X(LOAD_SAME, compare_texts<true, false>()) X(LOAD_DIFFERENT, compare_texts<false, false>())                     \
    X(IF_SAME, compare_texts<true, true>()) X(IF_DIFFERENT, compare_texts<false, true>())                           \
        /* tests of the texts a and b, with both ends */                                                            \
    X(IF_SAME_LITERAL, if_same_literal()) X(IF_DIFFERENT_LITERAL, compare_texts<false, true, true>())               \
        /* the same where b is a literal */                                                                         \
    X(IF_SAME_FREEING, compare_temporaries<true>()) X(IF_DIFFERENT_FREEING, compare_temporaries<false>())           \
        /* the same for texts of which a goes with c.base, b with c.offset */                                       \
    X(LOAD_ORDER, load_order()) /* of those: below 0 when a comes first */                                          \
    X(LOAD_MOMENT_ORDER, load_moment_order())                                                                       \
        /* the same for dates or times, as those of the type c.offset. Where the bits of c.base say so, for a       \
           and b, they must have no block of their own. */                                                          \
    X(LOAD_IS_OTHER, load_is_other()) /* whether the references a and b lead to different instances */              \
    X(TAKE_FIRST_UNIT, take_first_unit())                                                                           \
        /* of the text a into the slot c as the type b.offset, and as `store` says */                               \
    X(JOIN, join()) /* the texts a and b into the slot c, likewise */                                               \
    X(ASSIGN_TEXT, assign_text()) X(ASSIGN_JOINED, assign_joined()) /* a, or a and b, into c, likewise */           \
    X(ASSIGN_MOMENT, assign_moment()) /* the date or time a into c, likewise */                                     \
    X(ASSIGN_REFERENCE, assign_reference()) X(ASSIGN_INSTANCE, assign_instance())                                   \
        /* a into c, whose group is that of b; the second copies structures */                                      \
    X(RETURN_NEW, return_new())                                                                                     \
        /* a new instance of the class a.offset, which the return behind it gives, into the slot c. Only where      \
           that needs no script, and the call is unseen. */                                                         \
    X(ASSIGN_NEW)                                                                                                   \
        /* the same for a new instance of the class a.offset, where that needs no script. If other steps for it     \
           follow, it passes over them. */                                                                          \
    X(APPEND, append())                                                                                             \
        /* the structure in the variable c becomes the element of subscript b, or the accumulator, behind the       \
           last one of the array a. Then it passes over the steps for that. */                                      \
    X(DIMENSION, dimension(machine.whole, 0)) /* the accumulator, a subscript within `range`, becomes a position */ \
    X(LOAD_DIMENSION, dimension_of_cell(0)) X(ADD_DIMENSION, dimension_of_cell(machine.whole))                      \
        /* the same for a, whose position the second adds to the accumulator */                                     \
    X(ADD_DIMENSION_TO_CELL, dimension(machine.whole, static_cast<uint32_t>(machine.cell(machine.step->b)->value))) \
        /* the accumulator's position is added to the one in b */                                                   \
    X(FIND_SHARED, find_shared()) X(FIND_GLOBAL, find_global()) /* the variable a.offset, as c */                   \
    X(FIND_TARGET, find_target())                                                                                   \
        /* what the l-value in a refers to, as c; with b.offset, a goes on to hold its instance */                  \
    X(FIND_FIELD, find_field<false>()) X(FIND_FIELD_TO_STORE, find_field<true>())                                   \
        /* the `field` of the instance in a, as c */                                                                \
    X(SEE_FIELDS, see_fields<false>()) X(SEE_FIELDS_TO_STORE, see_fields<true>())                                   \
        /* that steps behind may read, or only change, the running instance's */                                    \
    X(FIND_ITEM, find_item()) X(FIND_ITEM_AT_ACCUMULATOR, find_item(machine.whole))                                 \
        /* of the array a, the one of subscript b within `range`, as c */                                           \
    X(FIND_DECIMAL, find_decimal()) X(FIND_DECIMAL_AT_ACCUMULATOR, find_decimal(machine.whole))                     \
        /* the same for a target, which takes the array's scale */                                                  \
    X(LOAD_INT_ITEM, load_item<INT>(machine.item_at_cell()))                                                        \
    X(LOAD_LONG_ITEM, load_item<LONG>(machine.item_at_cell()))                                                      \
    X(LOAD_DOUBLE_ITEM, load_item<DOUBLE>(machine.item_at_cell())) /* the item itself into the accumulator */       \
    X(LOAD_INT_ITEM_AT_ACCUMULATOR, load_item<INT>(machine.item_at(machine.whole)))                                 \
    X(LOAD_LONG_ITEM_AT_ACCUMULATOR, load_item<LONG>(machine.item_at(machine.whole)))                               \
    X(LOAD_DOUBLE_ITEM_AT_ACCUMULATOR, load_item<DOUBLE>(machine.item_at(machine.whole)))                           \
    X(MOVE_INT_ITEM, move_item<INT>()) X(MOVE_LONG_ITEM, move_item<LONG>())                                         \
    X(MOVE_DOUBLE_ITEM, move_item<DOUBLE>()) /* the item into c */                                                  \
    X(SET_INT_ITEM, set_item<INT>()) X(SET_LONG_ITEM, set_item<LONG>()) X(SET_DOUBLE_ITEM, set_item<DOUBLE>())      \
        /* c into the item */

// An operation exists for each type, each source of its operands a and b, and two ends: its result stays in the
// accumulator, or it ends the stretch. Then a number goes into c, and a truth value chooses `yes` or `no`.
// Those of ANY, DEC, LONGLONG and FLOAT use no accumulator: their operands are cells, and a number that doesn't
// end the stretch goes into the slot c.
#define RT_OPERATIONS(X, ...)                                                                                    \
    X(ADD, __VA_ARGS__) X(SUB, __VA_ARGS__) X(MULT, __VA_ARGS__)                                                 \
    X(DIV, __VA_ARGS__) /* of integers and ANY, the remainder */                                                 \
    X(LT, __VA_ARGS__) X(LE, __VA_ARGS__) X(EQ, __VA_ARGS__) X(NE, __VA_ARGS__)                                  \
    X(AND, __VA_ARGS__) X(OR, __VA_ARGS__)
// clang-format on

#define RT_ENUMERATOR(name, ...) name,
enum class RT_OPERATION : uint16_t { RT_OPERATIONS(RT_ENUMERATOR, ) COUNT };
enum class RT_ACTION : uint16_t { RT_SIMPLE_STEPS(RT_ENUMERATOR) FIRST_OPERATION };
#undef RT_ENUMERATOR

enum class RT_NUMBER : uint16_t { INT, LONG, DOUBLE, ANY, DEC, LONGLONG, FLOAT };
enum class RT_SOURCES : uint16_t { CELLS, ACCUMULATOR_AND_CELL, CELL_AND_ACCUMULATOR };

constexpr bool rt_is_test(RT_OPERATION operation) {
    return operation >= RT_OPERATION::LT;
}
// The one of three actions, such as LOAD_INT and its two neighbours, that is for the type.
constexpr RT_ACTION rt_action(RT_ACTION for_int, RT_NUMBER type) {
    return static_cast<RT_ACTION>(static_cast<uint16_t>(for_int) + static_cast<uint16_t>(type));
}
constexpr RT_ACTION rt_action(RT_OPERATION operation, RT_NUMBER type, RT_SOURCES sources, bool ends) {
    constexpr uint32_t SOURCES = 3, ANY = static_cast<uint32_t>(RT_NUMBER::ANY);
    const auto number = static_cast<uint32_t>(type);
    const uint32_t source =
        number > ANY ? ANY * SOURCES + number - ANY : number * SOURCES + static_cast<uint32_t>(sources);
    const uint32_t variant = source * 2 + ends;
    return static_cast<RT_ACTION>(static_cast<uint32_t>(RT_ACTION::FIRST_OPERATION) +
                                  variant * static_cast<uint32_t>(RT_OPERATION::COUNT) +
                                  static_cast<uint32_t>(operation));
}

// For an operation on INT, LONG or DOUBLE whose result stays in the accumulator.
constexpr bool rt_only_accumulates(RT_ACTION action) {
    const uint32_t operation =
        static_cast<uint32_t>(action) - static_cast<uint32_t>(RT_ACTION::FIRST_OPERATION);
    const uint32_t variant = operation / static_cast<uint32_t>(RT_OPERATION::COUNT);
    return action >= RT_ACTION::FIRST_OPERATION &&
           action < rt_action(RT_OPERATION::ADD, RT_NUMBER::ANY, RT_SOURCES::CELLS, false) &&
           variant % 2 == 0;
}

constexpr uint32_t RT_MARKED_ARGUMENTS = 8; // the bits of a call site's sets

// The types of arguments that can be stored into the callee's variables at once, a byte for each; 0 for a
// call with others. Those by reference are all alike.
constexpr uint8_t RT_BY_REFERENCE = 0xFF;
constexpr uint64_t rt_with_argument(uint64_t signature, uint32_t argument, uint8_t type) {
    return signature | uint64_t{type} << 8 * argument;
}

struct RT_STEP {
    struct Call {
        RT_HANDLER handler;
        const uint16_t* operands;
    };
    struct Branch {
        const RT_STEP* yes;
        const RT_STEP* no;
    };
    struct Range {
        uint32_t first; // subscript
        uint32_t count;
        uint32_t stride;
        bool grows; // an unbounded array, up to the subscript
    };

    struct CallSite {
        const uint16_t* behind;
        uint8_t count;       // of arguments
        uint8_t result;      // the type that the opcode's suffix names, or OB_VOID
        uint8_t uncopied;    // a bit for each argument that borrows a text which the code would have copied
        uint8_t exposed;     // of these, what others than the caller could change meanwhile
        uint8_t temporaries; // and a bit for each argument that the code frees afterwards
        bool frees_receiver : 1;  // The same for the instance, which may have been made for this call.
        bool is_used_at_once : 1; // The result may borrow its text, since nothing runs before that is read.
        uint8_t steps;            // up to the one behind the call's handler
        uint8_t steps_taken; // up to the one that finds the result in the place of the call's slots, or 0
    };
    struct ShortCall { // of a built-in function
        KX_SHORT_FUNCTION function;
        uint8_t count;       // of arguments, from the slot a
        uint8_t temporaries; // as for a CallSite
        uint8_t steps;       // up to the one that finds the result
    };
    struct Store {
        bool consumes_a, consumes_b;
        uint16_t depth;               // of the target's slot
        uint32_t locals_size;         // in bytes
        bool is_joined_again = false; // as the left text
        bool lets_go = false;         // of the instance that the target's slot holds
        uint16_t steps = 1;           // up to the one behind those of the same instructions
    };

    RT_ACTION action;
    uint16_t pc; // from which to replay
    RT_OPERAND a, b, c;
    union {
        Call call;
        Branch branch;
        Range range;
        CallSite call_site;
        ShortCall short_call;
        Store store;
        const RT_FIELD_RECORD* field;
        uint32_t places;
        uint64_t signature; // rt_with_argument
        uint64_t marks;     // as sf_set_marked takes them, without the cell's own flags and type
    };
};
static_assert(sizeof(RT_STEP) == 32);

// One block of memory, which never changes once it is the `prepared` of its p-code: sessions share it. What
// it points to lies behind it.
struct alignas(std::max_align_t) RT_PROGRAM {
    const RT_STEP* steps;
    const OB_VALUE_SLOT* literals;
    const RT_PLACE* places; // by the word
    uint32_t max_stack;
    uint32_t locals;
    uint32_t fields;     // that its steps expect the running instance to have, counted from the first
    uint32_t references; // Among so many first variables are those whose bases it uses.
    std::span<const RT_TABLE> tables = {};

    const RT_PLACE& place(uint32_t pc) const { return places[pc / 2]; }
};

// Of a verified block of the open routine, in the block's own sub-pool; null without memory.
RT_PROGRAM* rt_translate(COB_THIS* ctx, OB_PCODE_BLOCK* block, RT_VERIFIED verified);
