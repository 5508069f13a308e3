// What every opcode handler is given, and how it works on the evaluation stack.
//
// Handlers are the meaning of the instructions. The loop's fast copy does the commonest ones itself and must
// agree with them; everything else it calls here. Blocks are verified before they run, so a handler finds its
// operands, and the slots that it pops or pushes, without looking (rtverify.h tells what else it can rely
// on). The value word of any slot may be 0 all the same, that of an l-value or a packet included: the
// instance behind it has gone, or an instruction failed and the run went on.
//
// A slot owns the data that it points to unless it is marked OB_BORROWED, as plain pushes leave it. Freeing
// borrowed data frees nothing and taking it copies it, whatever the code believes. What a slot still owns
// when its expression is given up is freed then: so a handler that fails leaves on the stack what it hasn't
// freed, and one that hands data on clears the value word.
#pragma once

#include "engine/instructions/rtopcodes.h"
#include "kx_context.h"

#include <array>

// `operands` are the words behind the opcode; the context's pc is already past them. `scratch` belongs to
// this run of the block and takes the result of calls and joins. 1: go on; 0: the block fails, unless an
// exception is pending. A handler that raises an error and answers 1 leaves the stack as if it had succeeded.
using RT_HANDLER = uint32_t (*)(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch);
using RT_HANDLERS = std::array<RT_HANDLER, RT_OPCODES>;

extern const RT_HANDLERS rt_semfun_table;

// Each family of opcodes enters its own handlers. An opcode that none enters is refused when it is reached.
void sf_enter_stack_handlers(RT_HANDLERS& table);      // drops, jumps, return and halt
void sf_enter_push_handlers(RT_HANDLERS& table);       // variables and literals
void sf_enter_try_handlers(RT_HANDLERS& table);        // exceptions and subroutines
void sf_enter_call_handlers(RT_HANDLERS& table);       // routines
void sf_enter_arithmetic_handlers(RT_HANDLERS& table); // typed operators, logic and joins
void sf_enter_compare_handlers(RT_HANDLERS& table);
void sf_enter_assign_handlers(RT_HANDLERS& table); // stores, compound assignments and copies
void sf_enter_convert_handlers(RT_HANDLERS& table);
void sf_enter_function_handlers(RT_HANDLERS& table); // built-in functions that have an opcode
void sf_enter_any_handlers(RT_HANDLERS& table);      // operators on ANY, conversions from it
void sf_enter_object_handlers(RT_HANDLERS& table);   // fields, creation and destruction
void sf_enter_array_handlers(RT_HANDLERS& table);
void sf_enter_sql_handlers(RT_HANDLERS& table);

// The handler of what must never be run: raises the internal error and fails.
uint32_t sf_refuse(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch);

// An operand of two words.
constexpr uint32_t sf_long_operand(const uint16_t* words) {
    return words[0] | static_cast<uint32_t>(words[1]) << 16;
}

// The slot `depth` below the top; 1 is the topmost one.
inline OB_VALUE_SLOT* sf_slot(const COB_THIS* ctx, uint32_t depth = 1) {
    return ctx->stack_top - depth;
}
// What the slot held stays there until the next push.
inline OB_VALUE_SLOT* sf_pop(COB_THIS* ctx) {
    return --ctx->stack_top;
}
// The new slot is the caller's to fill.
inline OB_VALUE_SLOT* sf_push(COB_THIS* ctx) {
    return ctx->stack_top++;
}

// Makes the slot a plain value: no l-value, and owning no packet.
//
// All but the value is stored at once: whoever soon reads flags and type together would have to wait for two
// stores.
// The marks are the flags, above them the type, the group and the slot's own flags.
inline void sf_set_marked(OB_VALUE_SLOT* slot, uint64_t value, uint64_t marks) {
    static_assert(offsetof(OBDATA, type) == offsetof(OBDATA, flags) + 2 &&
                  offsetof(OBDATA, slot) == offsetof(OBDATA, flags) + 4);
    slot->node.value = value;
    __builtin_memcpy(reinterpret_cast<uint8_t*>(slot) + offsetof(OBDATA, flags), &marks, sizeof marks);
}
inline void sf_set(OB_VALUE_SLOT* slot, uint64_t value, uint16_t flags, uint16_t type,
                   uint16_t group = OB_NO_GROUP) {
    sf_set_marked(slot, value, flags | uint32_t{type} << 16 | uint64_t{group} << 32);
}
inline void sf_set(OB_VALUE_SLOT* slot, const void* data, uint16_t flags, uint16_t type,
                   uint16_t group = OB_NO_GROUP) {
    sf_set(slot, reinterpret_cast<uint64_t>(data), flags, type, group);
}
// The same for a double, a 64-bit integer or a decimal, which lie in the slot's room.
template <class Number>
void sf_set_in_room(OB_VALUE_SLOT* slot, const Number& number, bool null, uint16_t type) {
    static_assert(sizeof number <= sizeof slot->room);
    __builtin_memcpy(slot->room, &number, sizeof number);
    sf_set(slot, slot->room, OB_NEW_POINTER | null, type);
}
// A null of no type, which reads as 0 for any.
inline void sf_clear(OB_VALUE_SLOT* slot) {
    __builtin_memset(slot->room, 0, sizeof slot->room);
    sf_set(slot, uint64_t{0}, OB_NULL, OB_VOID);
}
