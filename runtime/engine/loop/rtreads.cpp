/*
 * Walks the instructions of a pcode block, without running them, to tell what a stretch of code
 * may do to variables and arrays. One group of checks follows a single local variable: whether its
 * uses are plain reads, and whether a reference to it is pushed. The other judges instructions by
 * opcode and signature, and sums that up for the whole block. Both rely on the RT_PROGRAM passed
 * in for which instructions are reached, which are jump targets and how deep the stack is before
 * each. An instruction that isn't recognised counts against the code, so a favourable answer needs
 * every reached step to be known.
 */
#include "engine/loop/rtreads.h"

#include "engine/calls/rtcall.h"
#include "engine/loop/rtsignature.h"
#include "h/kxpure.h"
#include "numbers/classes.h"

#include <algorithm>
#include <utility>

namespace {

// An array with bounds has the item whose position the instruction has computed, so that it never grows.
bool keeps_within_bounds(uint16_t opcode) {
    return opcode == SM_CALC_SIMPLE_ARRAY_BOUND || opcode == SM_CALC_COMPLEX_ARRAY_BOUND;
}

class Reader {
public:
    Reader(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program) : block_(block), program_(program) {}

    // Unreached uses don't count, nor does the one at filled_at; an empty filled_at equals no pc,
    // so then nothing is exempt. A variable without any reached use passes.
    bool only_reads(uint32_t variable, std::optional<uint32_t> filled_at) const {
        for (uint32_t pc = 0; pc < block_.code_size; pc = behind(pc)) {
            const uint16_t* word = instruction(pc);
            // The operand in word[1] is compared only after names_local has accepted the opcode,
            // since other instructions may have no operand or one that means something else.
            if (!program_.place(pc).is_reached || !names_local(word[0]) || word[1] != variable ||
                pc == filled_at)
                continue;
            // The typed pushes and the LV and RP ones refuse at once; a plain push still depends
            // on what takes the value later.
            if (word[0] != SM_PUSH_LOCAL_VAR || !is_only_read(pc))
                return false;
        }
        return true;
    }

    bool stores_into(uint32_t variable) const {
        for (uint32_t pc = 0; pc < block_.code_size; pc = behind(pc)) {
            const uint16_t* word = instruction(pc);
            const bool is_target = word[0] == SM_PUSH_LOCAL_VAR_LV || word[0] == SM_PUSH_LOCAL_VAR_RP;
            if (is_target && word[1] == variable && program_.place(pc).is_reached)
                return true;
        }
        return false;
    }

private:
    const uint16_t* instruction(uint32_t pc) const { return block_.code + pc / 2; }
    // Positions are byte offsets while the code is an array of 16-bit words, hence pc / 2 above.
    // An instruction is its opcode plus its arguments: with one argument at 10, the next starts at
    // 10 + 2 + 2 = 14.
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
        // The stack depth with the pushed value on top. A push at depth 2 gives 3; pushing an
        // index makes it 4, and SM_INDEX brings it back to 3, which marks it as the instruction
        // that took the value.
        const uint32_t depth = program_.place(pushed).depth + 1u;
        bool is_part = false;
        uint16_t before = SM_NOOP;
        for (uint32_t pc = behind(pushed); pc < block_.code_size; pc = behind(pc)) {
            const uint32_t next = behind(pc);
            // The exchange has to happen before the continue below, so that a bound calculation
            // made while the value lies deeper in the stack is still remembered for the index that
            // follows it.
            const bool is_within_bounds = keeps_within_bounds(std::exchange(before, *instruction(pc)));
            // At a jump target the value may have come another way, and without a next instruction
            // there is no depth to compare, so the walk gives up with the cautious answer.
            if (program_.place(pc).is_target || next >= block_.code_size)
                return false;
            // Something still lies on top of the value, so this instruction hasn't touched it.
            if (program_.place(next).depth > depth)
                continue;
            switch (*instruction(pc)) {
            case SM_DOT:
            // The break leaves only the switch: the part now sits at the same depth, and the walk
            // goes on to find what takes it.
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
            case SM_INDEX: // An item that isn't there makes the array grow.
                if (!is_within_bounds)
                    return false;
                is_part = true;
                break;
            case SM_INDEX_DOUBLE:
            case SM_INDEX_LONGLONG:
            case SM_INDEX_DEC:
            case SM_INDEX_ANY: return is_within_bounds;
            case SM_DOT_LV:
            case SM_INDEX_LV:
            case SM_INDEX_RP:
            // These refuse even when is_part is set, because a reference into a part could still
            // be written through.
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

bool rt_stores_into(const OB_PCODE_BLOCK& block, const RT_PROGRAM& program, uint32_t variable) {
    return Reader(block, program).stores_into(variable);
}

// Who lets go of an instance may run its destructor.
bool rt_leaves_arrays_alone(uint16_t opcode) {
    // Opcodes accepted by name, because their signature alone doesn't settle it. Plain SM_INDEX
    // isn't among them, as it can make an array grow; rt_left_alone admits it separately after a
    // bound calculation.
    constexpr uint16_t OTHERS[] = {SM_RETURN,
                                   SM_STORE_RETURN_VAL,
                                   SM_JUMP,
                                   SM_JUMPTRUE,
                                   SM_JUMPFALSE,
                                   SM_LVALUE_EXPR,
                                   SM_PUSH_THIS,
                                   SM_PUSH_CONST_REF,
                                   SM_PUSH_NULL,
                                   SM_PUSH_RESULT,
                                   SM_AND,
                                   SM_OR,
                                   SM_NOT,
                                   SM_DOT,
                                   SM_DOT_DOUBLE,
                                   SM_DOT_LONGLONG,
                                   SM_DOT_DEC,
                                   SM_DOT_LV,
                                   SM_INDEX_ERR_CHK,
                                   SM_INDEX_ERR_CHK_DBL,
                                   SM_INDEX_ERR_CHK_LONGLONG,
                                   SM_INDEX_ERR_CHK_DEC,
                                   SM_CALC_UNBOUNDED_ARRAY_BOUND,
                                   SM_CALC_SIMPLE_ARRAY_BOUND,
                                   SM_CALC_COMPLEX_ARRAY_BOUND,
                                   SM_ARRAY_BOUND_INFO,
                                   SM_LOWERBOUND,
                                   SM_UPPERBOUND,
                                   SM_ISNULL,
                                   SM_ISVALID,
                                   SM_CAT_STRING,
                                   SM_DUP_STACKED_LVALUE,
                                   SM_POP_POP,
                                   SM_POP_FREE,
                                   SM_FREE_POP,
                                   SM_FREE_FREE,
                                   SM_POP_N_TIMES,
                                   SM_FREE_NODE_N};
    const RT_SIGNATURE& signature = rt_signature(opcode);
    const auto is_value = [](RT_FAMILY family) {
        return family != RT_FAMILY::Unknown && family != RT_FAMILY::Object && family != RT_FAMILY::Array;
    };
    switch (signature.form) {
    case RT_FORM::Local:
    case RT_FORM::Variable: return signature.role != RT_ROLE::Packet;
    // Storing a plain value passes, but storing an object, an array or an unknown type could let
    // go of an instance held there before.
    case RT_FORM::Stores: return is_value(signature.takes);
    case RT_FORM::Computes:
    case RT_FORM::Changes:
        if (is_value(signature.gives))
            return true;
        // A result that isn't a plain value doesn't refuse yet; the opcode may still be in the
        // list.
        [[fallthrough]];
    default: return std::ranges::count(OTHERS, opcode);
    }
}

// Returns the position behind the harmless step at pc, or 0 if it isn't harmless. 0 can't be
// mistaken for a position, as the next one is at least pc + 2.
uint32_t rt_behind_harmless(COB_THIS* ctx, const OB_PCODE_BLOCK& block, uint32_t pc) {
    const uint16_t* word = block.code + pc / 2;
    const uint32_t next = pc + 2 + 2 * rt_semfun_args_index(*word);
    if (*word != SM_PUSH_FUNC_CLASS)
        return rt_leaves_arrays_alone(*word) ? next : 0;
    const uint16_t* call = block.code + next / 2;
    // A function push and the call after it are judged as one step, so a pure built-in skips both.
    // The bounds check comes before the call's opcode is read, as the push may end the block.
    const bool calls_built_in = word[2] == classes::systemfunctions && next < block.code_size &&
                                rt_signature(*call).form == RT_FORM::Computes;
    return calls_built_in && kx_is_pure_builtin(rt_system_function(ctx, call[1]))
               ? next + 2 + 2 * rt_semfun_args_index(*call)
               : 0;
}

RT_LEFT_ALONE rt_left_alone(COB_THIS* ctx, const OB_PCODE_BLOCK& block, const RT_PROGRAM& program) {
    RT_LEFT_ALONE left = RT_LEFT_ALONE::Everything;
    uint16_t before = SM_NOOP;
    for (uint32_t pc = 0; pc < block.code_size;) {
        const uint16_t opcode = block.code[pc / 2];
        // Updated for unreached instructions too, so that before is the step just passed in code
        // order.
        const bool reads_item = keeps_within_bounds(std::exchange(before, opcode)) && opcode == SM_INDEX;
        const RT_SIGNATURE& signature = rt_signature(opcode);
        const uint32_t next = rt_behind_harmless(ctx, block, pc);
        if (program.place(pc).is_reached) {
            // Locals pass whatever their role, although rt_leaves_arrays_alone turns down the
            // Packet role.
            if (!next && !reads_item && signature.form != RT_FORM::Local)
                return RT_LEFT_ALONE::Nothing;
            // A member reference, or a variable used other than for its value, lowers the answer
            // to Arrays. It is never raised again, and the scan goes on since a later step may
            // still make it Nothing.
            if (opcode == SM_DOT_LV ||
                (signature.form == RT_FORM::Variable && signature.role != RT_ROLE::Value))
                left = RT_LEFT_ALONE::Arrays;
        }
        // Without a harmless step behind it, an instruction is passed by its own length, so a call
        // after an unreached function push is looked at by itself.
        pc = next ? next : pc + 2 + 2 * rt_semfun_args_index(opcode);
    }
    return left;
}
