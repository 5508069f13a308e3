#include "engine/loop/rtreads.h"

namespace {

class Reader {
public:
    Reader(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program) : block_(block), program_(program) {}

    bool only_reads(uint32_t variable, std::optional<uint32_t> filled_at) const {
        for (uint32_t pc = 0; pc < block_.code_size; pc = behind(pc)) {
            const uint16_t* word = instruction(pc);
            if (!program_.place(pc).is_reached || !names_local(word[0]) || word[1] != variable ||
                pc == filled_at)
                continue;
            if (word[0] != SM_PUSH_LOCAL_VAR || !is_only_read(pc))
                return false;
        }
        return true;
    }

private:
    const uint16_t* instruction(uint32_t pc) const { return block_.code + pc / 2; }
    uint32_t behind(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(*instruction(pc)); }

    static bool names_local(uint16_t opcode) {
        switch (opcode) {
        case SM_PUSH_LOCAL_VAR:
        case SM_PUSH_LOCAL_VAR_DOUBLE:
        case SM_PUSH_LOCAL_VAR_LONGLONG:
        case SM_PUSH_LOCAL_VAR_DEC:
        case SM_PUSH_LOCAL_VAR_ANY:
        case SM_PUSH_LOCAL_VAR_LV:
        case SM_PUSH_LOCAL_VAR_RP: return true;
        default: return false;
        }
    }

    // Follows the pushed value to the instruction that takes it, and on if that has put a part of it in its
    // place.
    bool is_only_read(uint32_t pushed) const {
        const uint32_t depth = program_.place(pushed).depth + 1u;
        bool is_part = false;
        for (uint32_t pc = behind(pushed); pc < block_.code_size; pc = behind(pc)) {
            const uint32_t next = behind(pc);
            if (program_.place(pc).is_target || next >= block_.code_size)
                return false;
            if (program_.place(next).depth > depth)
                continue;
            switch (*instruction(pc)) {
            case SM_DOT:
            case SM_INDEX_ERR_CHK: is_part = true; break;
            case SM_DOT_DOUBLE:
            case SM_DOT_LONGLONG:
            case SM_DOT_DEC:
            case SM_DOT_ANY:
            case SM_INDEX_ERR_CHK_DBL:
            case SM_INDEX_ERR_CHK_LONGLONG:
            case SM_INDEX_ERR_CHK_DEC:
            case SM_INDEX_ERR_CHK_ANY:
            case SM_UPPERBOUND:
            case SM_LOWERBOUND:
            case SM_COPY_ARRAY_INSTANCE:
            case SM_COPY_STRUCTURE_INSTANCE:
            case SM_ASSIGN_ANCESTOR: return true;
            case SM_INDEX: // These make an array grow.
            case SM_INDEX_DOUBLE:
            case SM_INDEX_LONGLONG:
            case SM_INDEX_DEC:
            case SM_INDEX_ANY:
            case SM_DOT_LV:
            case SM_INDEX_LV:
            case SM_INDEX_RP:
            case SM_DOT_FLD_UPDATE_INDEX_RP: return false;
            default: return is_part; // A part that nothing of the above takes is a value by itself.
            }
        }
        return false;
    }

    const OB_PCODE_BLOCK& block_;
    const RT_PROGRAM& program_;
};

} // namespace

bool rt_only_reads(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable,
                   std::optional<uint32_t> filled_at) {
    return Reader(block, program).only_reads(variable, filled_at);
}
