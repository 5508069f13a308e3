// Which operands of AND and OR nobody misses when they are passed over: those that only compare, and read
// nothing that might not be there. An element or field is there if the condition has just read it, or another
// field of the same instance.
#pragma once

#include "engine/loop/rtprogram.h"

class RT_PASSED_OPERANDS {
public:
    // The instructions from `first` to before `end` have just run, one after the other, unless an operand
    // among them was passed over: one of OR where AND is to be decided, and the other way round.
    RT_PASSED_OPERANDS(const COB_THIS* ctx, const OB_PCODE_BLOCK& block, const std::vector<RT_PLACE>& places,
                       uint32_t first, uint32_t end, bool decides_or);

    // For the instructions from `end` on, in their order.
    bool can_pass(uint32_t pc);

private:
    const uint16_t* word(uint32_t pc) const { return block_.code + pc / 2; }
    uint32_t behind(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(*word(pc)); }
    bool has_run(uint32_t begin, uint32_t end, bool as_instance) const;

    const OB_PCODE_BLOCK& block_;
    const std::vector<RT_PLACE>& places_;
    const uint32_t first_, end_;
    bool knows_fields_; // by their numbers, which are the same in all versions of their class
    bool has_all_run_ = true;
    std::vector<uint32_t> beginnings_; // of the operands on the stack, by their depth
};
