// The instructions of p-code: an opcode word, then as many operand words as the opcode has.
#pragma once

#include <cstdint>

enum RT_OPCODE : uint16_t {
#define RT_OPCODE(number, name, operands, effect) name = number,
#include "engine/rtopcodes.inc"
#undef RT_OPCODE
    RT_OPCODES
};

constexpr int32_t RT_EFFECT_VARIES = 256; // in place of an effect on the stack: the operands decide

// For opcodes below RT_OPCODES.
uint32_t rt_semfun_args_index(uint32_t opcode); // the number of operand words
const char16_t* rt_pcode_name_index(uint32_t opcode);
