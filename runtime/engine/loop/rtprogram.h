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

// clang-format off
#define RT_SIMPLE_STEPS(X)                                                                                       \
    X(HANDLER)       /* of the instruction before `pc`, with a.offset slots on the stack */                      \
    X(TRANSFER)      /* the same for one after which the context's pc tells where to go on */                    \
    X(ALOOF)         /* the same for one that needs nothing but its slots, and fails only without memory */      \
    X(COMPUTES)      /* the same for one that changes only the slot b.offset below the top, and that number is   \
                        put back when it raises an error */                                                      \
    X(SHORTCUT)      /* the same for a function that tells whether it has done b.offset steps' work */           \
    X(CALL_SHORT)    /* passes over the call behind it, and what takes its result, if the `short_call` has put   \
                        that into the slot a */                                                                  \
    X(CALL_CLASS) X(CALL_OBJECT) X(CALL_ANCESTOR) /* shortcuts for the `call_site` before `pc`, whose slots are  \
                        a up to b */                                                                             \
    X(PREPARE_CLASS) X(PREPARE_OBJECT) /* A call without any arguments in slots: the c.offset - 1 steps behind   \
                        store them into the variables of the callee, if that has the `signature`, and            \
                        CALL_PREPARED follows. Otherwise passes over all that. */                                \
    X(CALL_PREPARED)                                                                                             \
    X(PASS_TEXT)     /* lends a to the called script's variable c */                                             \
    X(PASS_PACKET)   /* a packet to the number or text a, of the type b.offset, for the parameter b.base */      \
    X(PASS_SAME_PACKET) /* the same for that in a, if it leads to a cell */                                      \
    X(CONSTRUCT)     /* the same for the create event of a new instance of the class c.offset, which lies in the \
                        slot below a */                                                                          \
    X(TRIGGER_EVENT) /* the same for a call of TriggerEvent with a literal: calls the event itself */            \
    X(TRIGGERED)     /* behind it: the call's result into a, and passes over b.offset steps */                   \
    X(RETURN_CELL) X(RETURN_LONG) X(RETURN_NOTHING) /* shortcuts out of a call of the loop's own: a, the         \
                        accumulator */                                                                           \
    X(RETURN_STRUCTURE) /* the same for the variable a, whose copy isn't needed then */                          \
    X(PASS_TABLE)    /* passes over b.offset steps, which fill the array a, where that is lent a table */        \
    X(FAIL)          /* An error is pending. No translation has it. */                                           \
    X(END)           /* of the block, with a.offset slots */                                                     \
    X(REPLAY)        /* always */                                                                                \
    X(JUMP)          /* to `yes` */                                                                              \
    X(COUNT_INT) X(COUNT_LONG) /* a += b, then the step behind, which tests a <= its b */                        \
    X(COUNT_ITEMS)   /* the same for one that is IF_WITHIN */                                                    \
    X(PUSH_VALUE) X(PUSH_DOUBLE) X(PUSH_ANY) X(PUSH_LITERAL) /* a, whose group is that of b, into the slot c */  \
    X(PUSH_PLAIN)    /* the same for a number or text, with the `marks` that its slot gets besides its flags */  \
    X(PUSH_LVALUE) X(PUSH_ITEM_LVALUE) X(PUSH_THIS) X(PUSH_REFERENCE)                                            \
    X(PUSH_HELD_LVALUE) /* the `field` of the instance in a, which is held until the target is used */           \
    X(PUSH_PACKET)      /* a new one, which leads to a */                                                        \
    X(PUSH_PLAIN_PACKET) /* the same where a is a number or text */                                              \
    X(PUSH_SAME_PACKET) /* that in a, which stays the owner */                                                   \
    X(PUSH_CHARACTER)   /* a, as a text */                                                                       \
    X(DROP)          /* a, which has nothing to free */                                                          \
    X(PUSH_DECIMAL)  /* a's number, as a decimal, into the slot c */                                             \
    X(MOVE_DECIMAL)  /* the same into c */                                                                       \
    X(LOAD_DECIMAL_AS_LONG) X(LOAD_DECIMAL_AS_DOUBLE) /* the same into the accumulator */                        \
    X(PUSH_LONGLONG) X(MOVE_LONGLONG) X(LOAD_LONGLONG_AS_LONG) X(LOAD_LONGLONG_AS_DOUBLE) /* as a LONGLONG */    \
    X(SPILL_FLOAT) X(LOAD_FLOAT) X(STORE_FLOAT) /* the same for a FLOAT, which the accumulator has as a DOUBLE */\
    X(SPILL_INT) X(SPILL_LONG) X(SPILL_DOUBLE) /* the accumulator into the slot c, with the type b.offset */     \
    X(LOAD_INT) X(LOAD_LONG) X(LOAD_DOUBLE)    /* a into the accumulator */                                      \
    X(LOAD_LONG_AS_DOUBLE) X(LOAD_ANY_AS_LONG) X(LOAD_ANY_AS_DOUBLE) X(LOAD_UPPER_BOUND)                         \
    X(STORE_INT) X(STORE_LONG) X(STORE_DOUBLE) /* the accumulator into c */                                      \
    X(MOVE_INT) X(MOVE_LONG) X(MOVE_DOUBLE) X(MOVE_ANY) /* a into c */                                           \
    X(NARROW) X(TO_DOUBLE) X(TRUNCATE)         /* the accumulator: LONG to INT, to DOUBLE, and back */           \
    X(MASK)          /* its lowest bits, which b.offset has */                                                   \
    X(TO_FLOAT)      /* rounds the one for DOUBLE */                                                             \
    X(TAKE_WHOLE_PART) /* of a DOUBLE, as an INT: the built-in function Int */                                   \
    X(SQUARE_ROOT) X(SQUARE)                                                                                     \
    X(EXPECT_UNWATCHED) /* that nobody records calls, since the steps behind do what a built-in function does */ \
    X(GET_BYTE)      /* The byte of the blob a whose position is accumulated goes into the variable b. Like the  \
                        next, it is a built-in function, with its result in the slot c. */                       \
    X(SET_BYTE)      /* the same for the accumulator, which goes to the position a of the blob b */              \
    X(SQUARE_DECIMAL) X(ROUND) /* of a, into the slot c; the second to b places, as the built-in function */     \
    X(ROUND_QUOTIENT) /* as ROUND, of a divided by b to `places` */                                              \
    X(EXPECT_TYPE)   /* that a is a single value of the type b.offset */                                         \
    X(IF_WITHIN)     /* tests a <= the upper bound of the array b */                                             \
    X(EXPECT_CLASS)  /* that a is an instance of the class b.offset */                                           \
    X(LOAD_LENGTH) X(LOAD_FIRST_UNIT) X(LOAD_IS_VALID) X(LOAD_IS_NULL) /* of a */                                \
    X(LOAD_SAME) X(LOAD_DIFFERENT) X(IF_SAME) X(IF_DIFFERENT) /* tests of the texts a and b, with both ends */   \
    X(IF_SAME_LITERAL) X(IF_DIFFERENT_LITERAL) /* the same where b is a literal */                               \
    X(IF_SAME_FREEING) X(IF_DIFFERENT_FREEING) /* the same for texts of which a goes with c.base, b with         \
                        c.offset */                                                                              \
    X(LOAD_ORDER)    /* of those: below 0 when a comes first */                                                  \
    X(LOAD_MOMENT_ORDER) /* the same for dates or times, as those of the type c.offset. Where the bits of c.base \
                        say so, for a and b, they must have no block of their own. */                            \
    X(TAKE_FIRST_UNIT) /* of the text a into the slot c as the type b.offset, and as `store` says */             \
    X(JOIN)          /* the texts a and b into the slot c, likewise */                                           \
    X(ASSIGN_TEXT) X(ASSIGN_JOINED)  /* a, or a and b, into c, likewise */                                       \
    X(ASSIGN_MOMENT) /* the date or time a into c, likewise */                                                   \
    X(ASSIGN_REFERENCE) X(ASSIGN_INSTANCE) /* a into c, whose group is that of b; the second copies structures */ \
    X(RETURN_NEW)    /* a new instance of the class a.offset, which the return behind it gives, into the slot c. \
                        Only where that needs no script, and the call is unseen. */                              \
    X(ASSIGN_NEW)    /* the same for a new instance of the class a.offset, where that needs no script. If other  \
                        steps for it follow, it passes over them. */                                             \
    X(APPEND)        /* the structure in the variable c becomes the element of subscript b, or the accumulator,  \
                        behind the last one of the array a. Then it passes over the steps for that. */           \
    X(DIMENSION)     /* the accumulator, a subscript within `range`, becomes a position */                       \
    X(LOAD_DIMENSION) X(ADD_DIMENSION) /* the same for a, whose position the second adds to the accumulator */   \
    X(ADD_DIMENSION_TO_CELL) /* the accumulator's position is added to the one in b */                           \
    X(FIND_SHARED) X(FIND_GLOBAL) /* the variable a.offset, as c */                                              \
    X(FIND_TARGET)   /* what the l-value in a refers to, as c; with b.offset, a goes on to hold its instance */  \
    X(FIND_FIELD) X(FIND_FIELD_TO_STORE) /* the `field` of the instance in a, as c */                            \
    X(SEE_FIELDS) X(SEE_FIELDS_TO_STORE) /* that steps behind may read, or only change, the running instance's */ \
    X(FIND_ITEM) X(FIND_ITEM_AT_ACCUMULATOR) /* of the array a, the one of subscript b within `range`, as c */   \
    X(FIND_DECIMAL) X(FIND_DECIMAL_AT_ACCUMULATOR) /* the same for a target, which takes the array's scale */    \
    X(LOAD_INT_ITEM) X(LOAD_LONG_ITEM) X(LOAD_DOUBLE_ITEM) /* the item itself into the accumulator */            \
    X(LOAD_INT_ITEM_AT_ACCUMULATOR) X(LOAD_LONG_ITEM_AT_ACCUMULATOR) X(LOAD_DOUBLE_ITEM_AT_ACCUMULATOR)          \
    X(MOVE_INT_ITEM) X(MOVE_LONG_ITEM) X(MOVE_DOUBLE_ITEM) /* the item into c */                                 \
    X(SET_INT_ITEM) X(SET_LONG_ITEM) X(SET_DOUBLE_ITEM)    /* c into the item */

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
