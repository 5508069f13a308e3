/*
 * Answers questions about an opcode from a table that the opcode itself indexes.
 */
#include "engine/rtopcodes.h"

#include <algorithm>
#include <iterator>

namespace {

struct Opcode {
    uint16_t number;
    uint8_t operands;
    const char16_t* name;
};

constexpr Opcode OPCODES[] = {
#define RT_OPCODE(number, name, operands, effect) {number, operands, u"" #name},
#include "engine/rtopcodes.inc"
#undef RT_OPCODE
};
static_assert(std::size(OPCODES) == 615 && RT_OPCODES == 615);
// With less_equal, equal neighbours fail too. So 615 strictly rising numbers, the last being 614,
// are exactly 0 to 614, and number equals index.
static_assert(std::ranges::is_sorted(OPCODES, std::ranges::less_equal{}, &Opcode::number));

} // namespace

uint32_t rt_semfun_args_index(uint32_t opcode) {
    return OPCODES[opcode].operands;
}

const char16_t* rt_pcode_name_index(uint32_t opcode) {
    return OPCODES[opcode].name;
}
