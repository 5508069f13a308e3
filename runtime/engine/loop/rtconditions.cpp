/*
 * Tells, instruction by instruction, whether an operand of AND or OR can be skipped unnoticed. The
 * constructor notes whether the stretch that has just run was free of the opposite operator.
 * can_pass then walks the code behind it and keeps, by stack level, the pc at which an operand
 * began. Element and field reads pass if has_run finds matching code in the earlier stretch. The
 * calls have to follow the order of the code, since they build on the beginnings noted before.
 */
#include "engine/loop/rtconditions.h"

#include "groups/loading/obversions.h"

#include <algorithm>
#include <cstring>

static bool reads_element(uint16_t opcode) {
    constexpr uint16_t READS[] = {SM_INDEX_ERR_CHK, SM_INDEX_ERR_CHK_DBL, SM_INDEX_ERR_CHK_DEC,
                                  SM_INDEX_ERR_CHK_LONGLONG};
    return std::ranges::count(READS, opcode);
}
static bool reads_field(uint16_t opcode) {
    return opcode == SM_DOT || opcode == SM_DOT_DOUBLE || opcode == SM_DOT_DEC || opcode == SM_DOT_LONGLONG;
}

// Reads local variables and literals, or compares.
static bool is_quiet(const uint16_t* word) {
#define TESTS(TYPE) SM_EQ_##TYPE, SM_NE_##TYPE, SM_LT_##TYPE, SM_LE_##TYPE, SM_GT_##TYPE, SM_GE_##TYPE
    constexpr uint16_t FREEING[] = {TESTS(STRING), TESTS(DATE), TESTS(TIME), TESTS(DATETIME)};
    constexpr uint16_t QUIET[] = {TESTS(INT),
                                  TESTS(UINT),
                                  TESTS(BYTE),
                                  TESTS(LONG),
                                  TESTS(ULONG),
                                  TESTS(LONGLONG),
                                  TESTS(FLOAT),
                                  TESTS(DOUBLE),
                                  TESTS(DEC),
                                  SM_EQ_BOOL,
                                  SM_NE_BOOL,
                                  SM_EQ_CHAR,
                                  SM_NE_CHAR,
                                  SM_EQ_ENUM,
                                  SM_NE_ENUM,
                                  SM_AND,
                                  SM_OR,
                                  SM_NOT,
                                  SM_CNV_INT_TO_LONG,
                                  SM_CNV_INT_TO_DOUBLE,
                                  SM_CNV_LONG_TO_DOUBLE,
                                  SM_CNV_INT_TO_DEC,
                                  SM_CNV_LONG_TO_DEC,
                                  SM_PUSH_CONST_INT,
                                  SM_PUSH_CONST_BOOL,
                                  SM_PUSH_CONST_LONG,
                                  SM_PUSH_CONST_DOUBLE,
                                  SM_PUSH_CONST_DEC,
                                  SM_PUSH_CONST_ENUM,
                                  SM_PUSH_CONST_STRING,
                                  SM_PUSH_LOCAL_VAR,
                                  SM_PUSH_LOCAL_VAR_DOUBLE,
                                  SM_PUSH_LOCAL_VAR_DEC,
                                  SM_PUSH_LOCAL_VAR_LONGLONG,
                                  SM_PUSH_CONST_REF,
                                  SM_PUSH_THIS,
                                  SM_CALC_UNBOUNDED_ARRAY_BOUND};
#undef TESTS
    // Quiet while both argument words are zero; with a 1 in either of them the comparison has to
    // run.
    if (std::ranges::count(FREEING, word[0]))
        return !word[1] && !word[2];
    if (word[0] == SM_LEN_STRING || word[0] == SM_ISNULL)
        return !word[1];
    return std::ranges::count(QUIET, word[0]);
}

RT_PASSED_OPERANDS::RT_PASSED_OPERANDS(const COB_THIS* ctx, const OB_PCODE_BLOCK& block,
                                       const std::vector<RT_PLACE>& places, uint32_t first, uint32_t end,
                                       bool decides_or)
    : block_(block), places_(places), first_(first), end_(end),
      knows_fields_(ctx->clear_new_data == OB_ONE_FILE) {
    // A single SM_OR spoils the stretch when AND is to be decided: one of its operands may not
    // have run, so has_run then finds nothing.
    for (uint32_t pc = first; pc < end; pc = behind(pc))
        has_all_run_ &= *word(pc) != (decides_or ? SM_AND : SM_OR);
}

bool RT_PASSED_OPERANDS::can_pass(uint32_t pc) {
    const uint32_t next = behind(pc), depth = places_[pc / 2].depth;
    const uint32_t result = next < block_.code_size ? places_[next / 2].depth : 0; // lies below that
    // A push begins an operand. Cutting to the old depth drops what finished operands left there,
    // and levels without an entry are filled with 0. This comes before the quiet check because
    // quiet pushes begin operands too.
    if (result > depth) {
        beginnings_.resize(depth);
        beginnings_.push_back(pc);
    }
    if (is_quiet(word(pc)))
        return true;
    if (!result || result >= beginnings_.size())
        return false;
    // If a field read finds depth 2 and leaves 1, beginnings_[0] is where the instance's code
    // starts and beginnings_[1] where the push of the field starts. What began before `end`, or
    // was filled in as 0, is refused.
    const uint32_t operand = beginnings_[result - 1];
    if (operand < end_)
        return false;
    // The code compared includes the index and the read itself, so having read a[i] says nothing
    // about a[j].
    if (reads_element(*word(pc)))
        return has_run(operand, next, false);
    return reads_field(*word(pc)) && knows_fields_ && has_run(operand, beginnings_[result], true);
}

// The same code, with a field of its result read behind it if that is an instance.
bool RT_PASSED_OPERANDS::has_run(uint32_t begin, uint32_t end, bool as_instance) const {
    const uint32_t size = end - begin;
    // Moves by whole instructions, so that an argument word is not mistaken for an opcode.
    for (uint32_t pc = first_; has_all_run_ && pc + size <= end_; pc = behind(pc)) {
        const uint32_t rest = pc + size;
        if (std::memcmp(word(pc), word(begin), size) == 0 &&
            (!as_instance || (rest < end_ && *word(rest) == SM_PUSH_CONST_REF && behind(rest) < end_ &&
                              reads_field(*word(behind(rest))))))
            return true;
    }
    return false;
}
