// The instructions of p-code: an opcode word, then as many operand words as the opcode has.
#pragma once

#include "kx_export.h"

#include <cstdint>

struct COB_THIS;

enum RT_OPCODE : uint16_t {
#define RT_OPCODE(number, name, operands, effect) name = number,
#include "engine/instructions/rtopcodes.inc"
#undef RT_OPCODE
    RT_OPCODES
};

constexpr int32_t RT_EFFECT_VARIES = 256; // in place of an effect on the stack: the operands decide

// For opcodes below RT_OPCODES.
uint32_t rt_semfun_args_index(uint32_t opcode); // the number of operand words
const char16_t* rt_pcode_name_index(uint32_t opcode);

// The change of the evaluation stack in slots as compilers reckon it; RT_EFFECT_VARIES, with an internal
// error reported, for the two instructions that they have no rule for.
KX_API int32_t ob_get_pcode_stack_effect(COB_THIS* ctx, const uint16_t* instruction);
// The change that running the instruction makes. For a few opcodes that isn't the same.
KX_API int32_t rt_true_stack_effect(const uint16_t* instruction);
