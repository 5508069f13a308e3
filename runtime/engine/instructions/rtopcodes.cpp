#include "engine/instructions/rtopcodes.h"

#include "kx_log.h"

#include <algorithm>
#include <iterator>

namespace {

struct Opcode {
    uint16_t number;
    uint8_t operands;
    int16_t effect;
    const char16_t* name;
};

constexpr Opcode OPCODES[] = {
#define RT_OPCODE(number, name, operands, effect) {number, operands, effect, u"" #name},
#include "engine/instructions/rtopcodes.inc"
#undef RT_OPCODE
};
static_assert(std::size(OPCODES) == 615 && RT_OPCODES == 615);
static_assert(std::ranges::is_sorted(OPCODES, std::ranges::less_equal{}, &Opcode::number));

// `word[n]` is the n-th operand.
int32_t reckoned_effect(const uint16_t* word) {
    switch (word[0]) {
    case SM_STORE_RETURN_VAL: return word[1] ? -1 : 0;
    case SM_DBOPEN:
    case SM_DBEXECUTE: return -2 - word[1];
    case SM_DBDELETE:
    case SM_DBUPDATE:
    case SM_DBINSERT:
    case SM_DBEXECUTEDYN: return -1 - word[3];
    case SM_DBFETCH:
    case SM_DBOPENDYN:
    case SM_DBEXECDYNPROC:
    case SM_DBUPDATEBLOB:
    case SM_DBDELETEWITHCURS:
    case SM_DBUPDATEWITHCURS: return -2 - word[3];
    case SM_DBSELECT:
    case SM_DBSELECTBLOB: return -1 - word[3] - word[4];
    case SM_POP_N_TIMES: return 1 - word[1];
    case SM_TRANSFORM_BOUNDED_TO_BOUNDED:
    case SM_TRANSFORM_UNBOUNDED_TO_BOUNDED:
    case SM_TRANSFORM_ANY_TO_BOUNDED: return -2 * word[2];
    case SM_CALC_COMPLEX_ARRAY_BOUND: return word[3] ? -3 : -2;
    case SM_BUILD_UNBOUNDED_ARRAYLIST:
    case SM_BUILD_BOUNDED_ARRAYLIST: return 1 - word[3];
    case SM_LOWERBOUND:
    case SM_UPPERBOUND: return word[1] == 2 ? -1 : 0;
    default: return OPCODES[word[0]].effect;
    }
}

} // namespace

uint32_t rt_semfun_args_index(uint32_t opcode) {
    return OPCODES[opcode].operands;
}

const char16_t* rt_pcode_name_index(uint32_t opcode) {
    return OPCODES[opcode].name;
}

int32_t ob_get_pcode_stack_effect(COB_THIS* ctx, const uint16_t* instruction) {
    const int32_t effect = reckoned_effect(instruction);
    if (effect == RT_EFFECT_VARIES)
        kx_internal_error(ctx, u"Missing case in ob_get_pcode_stack_effect");
    return effect;
}

int32_t rt_true_stack_effect(const uint16_t* instruction) {
    switch (instruction[0]) {
    case SM_FREE: return -1;
    case SM_DIV_INT:
    case SM_DIV_UINT:
    case SM_DIV_BYTE:
    case SM_DIV_LONG:
    case SM_DIV_ULONG:
    case SM_DIV_LONGLONG: return 0;
    case SM_BLOB: return instruction[2] == 2 ? -1 : 0;
    case SM_DOT_LV: return instruction[1] == 0 ? -2 : -1;
    case SM_DBSELECTCLOB: return -1 - instruction[3] - instruction[4];
    case SM_DBUPDATECLOB: return -2 - instruction[3];
    default: return reckoned_effect(instruction);
    }
}
