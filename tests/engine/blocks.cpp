// Blocks that nobody wrote: random ones, on which the two copies of the loop must agree, and damaged ones.
#include "support/pcode.h"

#include <random>

namespace {

// Writer builds these names from the type: LONG0 and LONG1 are its scalars and LONGs its array, so
// renaming one breaks the generated code. The bounds of LONGs and grid are repeated in item(), and
// there is one pass counter for each depth at which a loop can stand.
constexpr const char* LOCALS =
    "int INT0, int INT1, long LONG0, long LONG1, double DOUBLE0, double DOUBLE1,"
    "int INTs[], long LONGs[1 to 4], double DOUBLEs[], long grid[0 to 2, -1 to 1],"
    "any any0, any any1, any anys[], boolean flag, string text, long pass0, long pass1, long pass2";
// Shared variables bear the bare name of the type, which keeps them apart from the numbered
// locals.
constexpr const char* SHARED = "int INT, long LONG, double DOUBLE";

// Writes code as a compiler would, for statements chosen at random.
class Writer {
public:
    // The seed settles each choice, so the same program can write a failing block again.
    explicit Writer(uint32_t seed) : random_(seed) {}

    // Assigns starting values first, then adds five random statements and returns a random
    // expression, so that a wrong value left on the stack can show in the result. INTs and DOUBLEs
    // get three elements each, which makes the usual subscripts 1 to 3 valid.
    std::string block() {
        std::string code = R"(PUSH_LOCAL_VAR_LV INTs; PUSH_CONST_INT 3; PUSH_CONST_INT -4; PUSH_CONST_INT 5
            BUILD_UNBOUNDED_ARRAYLIST int 0x0400 3; ASSIGN_ARRAY 0
            PUSH_LOCAL_VAR_LV DOUBLEs; PUSH_CONST_DOUBLE 0.5; PUSH_CONST_DOUBLE 8; PUSH_CONST_DOUBLE -3
            BUILD_UNBOUNDED_ARRAYLIST double 0x0C00 3; ASSIGN_ARRAY 0;)";
        // For LONG this writes PUSH_SHARED_VAR_LV LONG; PUSH_CONST_LONG 7; ASSIGN_LONG 0; and then
        // the same for LONG0, with a new number.
        for (const std::string type : TYPES) {
            for (const std::string& target : {"SHARED_VAR_LV " + type, "LOCAL_VAR_LV " + type + "0"})
                code += "PUSH_" + target + "; PUSH_CONST_" + type + " " + number(1, 9) + "; ASSIGN_" + type +
                        " 0;";
        }
        // The any variables and the first element of anys, the one that any_item() uses, get a
        // value here before statements read them.
        for (const std::string target :
             {"_LV any0;", "_LV any1;", " anys; PUSH_CONST_LONG 1; CALC_UNBOUNDED_ARRAY_BOUND; INDEX_LV;"})
            code += "PUSH_LOCAL_VAR" + target + expression(pick(TYPES), 0) + "ASSIGN_ANY 0 any;";
        for (int i = 0; i < 5; ++i)
            code += statement(3);
        return code + expression(pick(TYPES), 3) + "STORE_RETURN_VAL 1; RETURN";
    }

private:
    static constexpr const char* TYPES[] = {"INT", "LONG", "DOUBLE"};

    // Gives 0 to limit - 1, so below(12) == 0 holds about once in twelve; limit must not be 0.
    uint32_t below(uint32_t limit) { return random_() % limit; }
    // Both ends are included: number(-1, 1) adds 0, 1 or 2 to -1.
    std::string number(int first, int last) { return std::to_string(first + int(below(last - first + 1))); }
    template <size_t N>
    std::string pick(const char* const (&choices)[N]) {
        return choices[below(N)];
    }
    // The counter runs through the whole block, so nested statements never define the same label
    // twice.
    std::string label() { return "l" + std::to_string(labels_++); }

    // Mostly a constant from 1 to 3. The rest are remainders by 6, and one such as 5 lies outside
    // LONGs[1 to 4], which brings errors into the comparison.
    std::string subscript(int depth) {
        return below(12) ? "PUSH_CONST_LONG " + number(1, 3) + ";"
                         : expression("LONG", depth - 1) + "PUSH_CONST_LONG 6; MOD_LONG;";
    }
    std::string item(const std::string& type, int depth) {
        // The operands repeat the bounds of grid in LOCALS, upper before lower: 2L 0L for 0 to 2
        // and 1L -1L for -1 to 1. A first subscript of 3 is already too large, while the second
        // always fits.
        if (type == "LONG" && below(2))
            return "PUSH_LOCAL_VAR grid;" + subscript(depth) +
                   "ARRAY_BOUND_INFO 2L 0L; CALC_COMPLEX_ARRAY_BOUND 1L 0;" + "PUSH_CONST_LONG " +
                   number(-1, 1) + "; ARRAY_BOUND_INFO 1L -1L; CALC_COMPLEX_ARRAY_BOUND 3L 1;";
        return "PUSH_LOCAL_VAR " + type + "s;" + subscript(depth) +
               (type == "LONG" ? "CALC_SIMPLE_ARRAY_BOUND 4L;" : "CALC_UNBOUNDED_ARRAY_BOUND;");
    }
    // The flavour completes the opcode: with "_LV", LONG gives PUSH_LOCAL_VAR_LV LONG1 or
    // PUSH_SHARED_VAR_LV LONG.
    std::string variable(const std::string& type, const std::string& flavour) {
        return below(4) ? "PUSH_LOCAL_VAR" + flavour + " " + type + number(0, 1) + ";"
                        : "PUSH_SHARED_VAR" + flavour + " " + type + ";";
    }
    // Leaves something that can be assigned to, where item() and variable() without a flavour
    // serve for reading.
    std::string target(const std::string& type) {
        return below(4) ? variable(type, "_LV") : item(type, 2) + "INDEX_LV;";
    }

    // Position 1 is the top of the stack and 2 the value beneath it.
    static std::string conversion(const std::string& from, const std::string& to, int below_top) {
        return from == to ? "" : "CNV_" + from + "_TO_" + to + " " + std::to_string(below_top) + ";";
    }
    // Both operands are pushed before either is converted, so the left one is at 2 and the right
    // one at 1. For a DOUBLE made of an INT and a DOUBLE, just CNV_INT_TO_DOUBLE 2 is added.
    std::string operands(const std::string& type, int depth) {
        const std::string left = below(4) ? type : pick(TYPES), right = below(4) ? type : pick(TYPES);
        return expression(left, depth - 1) + expression(right, depth - 1) + conversion(left, type, 2) +
               conversion(right, type, 1);
    }

    // Leaves exactly one value of the given type, on which operands() and the statements rely.
    // Recursion ends because each path back here has a smaller depth.
    std::string expression(const std::string& type, int depth) {
        const bool is_double = type == "DOUBLE";
        if (below(60) == 0)
            return "PUSH_NULL " + (is_double ? "double" : type == "INT" ? "int" : std::string("long")) + ";";
        // Values at the edge of their type: 32767 + 1 does not fit in 16 bits, nor the negation of
        // -2147483648 in 32.
        if (below(30) == 0)
            return "PUSH_CONST_" + type +
                   (is_double       ? " 1e308;"
                    : type == "INT" ? " 32767;"
                                    : " -2147483648;");
        // Passing depth on unchanged is no endless recursion, since any() lowers it before it
        // calls this again.
        if (depth > 0 && below(12) == 0)
            return any(depth) + "CNV_ANY_TO_" + type + " 1;";
        if (depth > 0 && below(20) == 0 && type != "INT")
            return is_double ? expression(type, depth - 1) + "SQRT;" : "PUSH_LOCAL_VAR INTs; UPPERBOUND 1 0;";
        // At depth 0 just the two cases without operands remain. Otherwise 6, 7 and 8 share the
        // default, which favours plain arithmetic.
        switch (below(depth > 0 ? 9 : 2)) {
        case 0: return "PUSH_CONST_" + type + " " + number(-3, 20) + ";";
        case 1: return variable(type, is_double ? "_DOUBLE" : "");
        case 2:
            return item(type, depth) +
                   (is_double ? "INDEX_ERR_CHK_DBL;" : pick({"INDEX;", "INDEX_ERR_CHK;"}));
        case 3: return expression(type, depth - 1) + "NEGATE_" + type + ";";
        case 4:
            // Constants may be 0, so division and remainder also meet zero divisors.
            return operands(type, depth) + (is_double        ? "DIV_DOUBLE;"
                                            : type == "LONG" ? "MOD_LONG;"
                                                             : "POWER_INT;");
        case 5: return operands(type, depth) + (type == "INT" ? "ADD_" : "MAX_") + type + ";";
        default: return operands(type, depth) + pick({"ADD_", "SUB_", "MULT_"}) + type + ";";
        }
    }

    std::string any_item() { return "PUSH_LOCAL_VAR anys; PUSH_CONST_LONG 1; CALC_UNBOUNDED_ARRAY_BOUND;"; }
    std::string any(int depth) {
        // The recursive default needs 4 or 5, which cannot come up at depth 0.
        switch (below(depth > 0 ? 6 : 4)) {
        case 0: return expression(pick(TYPES), depth - 1);
        case 1: return any_item() + "INDEX_ERR_CHK_ANY;";
        case 2:
        case 3: return "PUSH_LOCAL_VAR_ANY any" + number(0, 1) + ";";
        default: return any(depth - 1) + any(depth - 1) + pick({"ADD_ANY;", "SUB_ANY;", "MULT_ANY;"});
        }
    }

    // Leaves one boolean; a comparison of any values needs a conversion to become one.
    std::string condition(int depth) {
        const std::string type = pick(TYPES);
        if (below(8) == 0)
            return any(1) + any(1) + pick({"EQ_", "NE_", "LT_", "LE_", "GT_", "GE_"}) +
                   "ANY; CNV_ANY_TO_BOOL 1;";
        switch (below(depth > 0 ? 7 : 4)) {
        case 0: return "PUSH_LOCAL_VAR flag;";
        case 4: return condition(depth - 1) + "NOT;";
        case 5: return condition(depth - 1) + condition(depth - 1) + pick({"AND;", "OR;", "EQ_BOOL;"});
        default: return operands(type, 2) + pick({"EQ_", "NE_", "LT_", "LE_", "GT_", "GE_"}) + type + ";";
        }
    }

    // Leaves the stack as it was found. Statements can therefore follow each other in any order,
    // and the two ways through a branch meet with equal stacks, without which the block would be
    // refused.
    std::string statement(int depth) {
        const std::string type = pick(TYPES), a = label(), b = label(), c = label();
        // Loops inside one another have different depths and so different counters. At depth 0 the
        // name would be pass-1, but no loop is written there.
        const std::string pass = "pass" + std::to_string(depth - 1);
        switch (below(depth > 0 ? 11 : 7)) {
        case 0: return target(type) + pick({"INCR_", "DECR_"}) + type + " 0 0;";
        case 1:
            return target(type) + expression(type, 2) + pick({"ADD", "SUB", "MULT"}) + "ASSIGN_" + type +
                   " 0 0;";
        case 2: return "PUSH_LOCAL_VAR_LV flag;" + condition(2) + "ASSIGN_ENUM 0;";
        case 3:
            return R"(PUSH_LOCAL_VAR_LV text; PUSH_LOCAL_VAR text; PUSH_CONST_STRING "ab"; CAT_STRING; POP_POP
                      ASSIGN_STRING 0;)";
        // The operand of the assignment must suit the way its target was pushed: 2 goes with _RP,
        // 0 with _LV.
        case 4: return variable(type, "_RP") + expression(type, 2) + "ASSIGN_" + type + " 2;";
        case 5:
            return (below(3) ? "PUSH_LOCAL_VAR_LV any" + number(0, 1) + ";" : any_item() + "INDEX_LV;") +
                   any(2) + "ASSIGN_ANY 0 any;";
        case 7:
        case 8:
            // With JUMPFALSE the first statement is the one for a true condition, with JUMPTRUE
            // the second; both ways end at b.
            return condition(2) + pick({"JUMPFALSE ", "JUMPTRUE "}) + a + ";" + statement(depth - 1) +
                   "JUMP " + b + ";" + a + ":" + statement(depth - 1) + b + ":";
        case 9:
            // The body runs for 1, 2 and 3, and the test fails at 4. No other statement writes a
            // counter, so each loop ends.
            return "PUSH_LOCAL_VAR_LV " + pass + "; PUSH_CONST_LONG 1; ASSIGN_LONG 0;" + a +
                   ": PUSH_LOCAL_VAR " + pass + "; PUSH_CONST_LONG 3; LE_LONG; JUMPFALSE " + b + ";" +
                   statement(depth - 1) + "PUSH_LOCAL_VAR_LV " + pass + "; INCR_LONG 0 0; JUMP " + a + ";" +
                   b + ":";
        case 10:
            // Both labels of the try are a, which the body also reaches when it ends normally.
            // From there the part at b runs as a subroutine, and its return leads on to c, where
            // the try is taken off.
            return "PUSH_TRY " + a + " " + a + ";" + statement(depth - 1) + a + ": GOSUB " + b + "; JUMP " +
                   c + ";" + b + ":" + statement(depth - 1) + "RETURN_SUB;" + c + ": POP_TRY;";
        default: return target(type) + expression(type, 4) + "ASSIGN_" + type + " 0;";
        }
    }

    std::mt19937 random_;
    uint32_t labels_ = 0;
};

// Keeps one routine with all the variables that Writer uses; the tests replace its code again and
// again.
class Blocks : public testing::Test, public PcodeSession {
protected:
    Blocks() {
        share(SHARED);
        run("", "NOOP"); // the spare exception stays
    }
    const Routine routine = define(LOCALS, "");
};

TEST_F(Blocks, BothCopiesOfTheLoopAgree) {
    constexpr uint32_t BLOCKS = 2000;
    uint32_t completed = 0;
    for (uint32_t seed = 0; seed < BLOCKS; ++seed) {
        const std::string code = Writer(seed).block();
        assemble(routine, code);
        // Alternates the policy, so that errors are compared both when a caller gets them and when
        // nobody does.
        ctx->error_policy = seed % 2 ? RT_ERRORS_TO_NOBODY : RT_ERRORS_TO_CALLER;
        run(routine); // so that both find the shared variables alike
        const Outcome slow = run_slowly(routine);
        const Outcome fast = run(routine);
        ASSERT_EQ(fast, slow) << code;
        // 25010 is the error of a refused block, so it must not occur for sound code; nor may a
        // block of memory be left over, even after an error.
        ASSERT_TRUE(fast.status == 0 && fast.blocks == 0 && fast.error != 25010) << code;
        completed += !fast.error;
    }
    // Counts blocks that ended without an error. More than 1000 of the 2000 must, or the test
    // would mainly compare early exits, but not all, or errors would go uncompared.
    EXPECT_GT(completed, BLOCKS / 2);
    EXPECT_LT(completed, BLOCKS);
}

TEST_F(Blocks, UnsoundOnesAreRefused) {
    // Each entry breaks one rule. In "top: PUSH_THIS; JUMP top" the stack is one higher at each
    // return to top; CNV_INT_TO_LONG 0 and 2 name positions that do not exist with one value
    // pushed; 4096 stands where a target or an object is needed, and would be used as an address.
    for (const char* code : {
             "JUMP 2",
             "JUMP 6",
             "POP",
             "PUSH_LOCAL_VAR 99",
             "top: PUSH_THIS; JUMP top",
             "PUSH_THIS; CNV_INT_TO_LONG 0",
             "PUSH_THIS; CNV_INT_TO_LONG 2",
             "PUSH_CONST_LONG 4096; PUSH_CONST_LONG 1; ASSIGN_LONG 0",
             "PUSH_LOCAL_VAR_LV LONG0; PUSH_CONST_LONG 1; ASSIGN_LONG 2",
             "PUSH_LOCAL_VAR_LV text; PUSH_CONST_LONG 4096; ASSIGN_LONG 0",
             "PUSH_LOCAL_VAR LONG0; LEN_STRING 0",
             "PUSH_LOCAL_VAR_LV text; PUSH_THIS; POP_FREE",
             "PUSH_CONST_ENUM 4096 6",
             "EXIT_EMBEDDED",
             "ENTER_EMBEDDED 0; RETURN",
             "top: ENTER_EMBEDDED 0; JUMP top",
             "PUSH_CONST_LONG 4096; CLASS_CALL 0 0 0",
             "PUSH_THIS; DOTFUNCCALL 0L 1 0",
             "POP_TRY",
             "PUSH_THIS; PUSH_TRY end end; POP; PUSH_THIS; end: POP_TRY",
             "top: PUSH_TRY top top",
             "PUSH_TRY end end; sub: GOSUB sub; end: POP_TRY",
             "PUSH_TRY end end; GOSUB sub; JUMP end; sub: PUSH_THIS; RETURN_SUB; end: POP_TRY",
         }) {
        assemble(routine, code);
        const Outcome outcome = run(routine);
        EXPECT_EQ(outcome.status, OB_ENDED_BY_ERROR) << code;
        EXPECT_EQ(outcome.error, 25010u) << code;
    }
    // Installed as words, since they cannot be written as text: the first number beyond the
    // opcodes, and a long constant that has one of its two words.
    for (const Words& code : {Words{RT_OPCODES}, Words{SM_PUSH_CONST_LONG, 1}}) {
        install(routine, code);
        EXPECT_EQ(run(routine).error, 25010u);
    }
}

TEST_F(Blocks, ALocalCantStandForAGlobal) {
    const Routine routine = define("long n", "PUSH_LOCAL_VAR n; POP_N_TIMES 1");
    // The same text runs first without the flag, which shows that the flag alone causes the
    // refusal below.
    ASSERT_EQ(run(routine).error, 0u);
    ob_looksym_entry(&routine.entry->variables, 0)->node.flags |= OB_REF_GLOBAL;
    assemble(routine, "PUSH_LOCAL_VAR n; POP_N_TIMES 1");
    notes_variables = false;
    EXPECT_EQ(run(routine).error, 25010u);
}

// Pushing a variable lends its data to the stack. Each misuse is followed by a return of text, so
// freeing it or giving it away would change the result or the count of memory blocks.
TEST_F(Blocks, BorrowedDataIsNeitherFreedNorGivenAway) {
    for (const std::string misuse : {
             "PUSH_LOCAL_VAR text; FREE",
             "PUSH_LOCAL_VAR text; STORE_RETURN_VAL 1",
             "PUSH_LOCAL_VAR INTs; LVALUE_EXPR",
             "PUSH_LOCAL_VAR text; PUSH_LOCAL_VAR text; ADD_ANY; FREE",
             "PUSH_LOCAL_VAR_LV INTs; PUSH_LOCAL_VAR INTs; ASSIGN_ARRAY 0",
         }) {
        assemble(routine, R"(PUSH_LOCAL_VAR_LV text; PUSH_CONST_STRING "kept"; ASSIGN_STRING 0;)" + misuse +
                              ";PUSH_LOCAL_VAR text; STORE_RETURN_VAL 1");
        const Outcome outcome = run(routine);
        EXPECT_EQ(outcome.result, "\"kept\"") << misuse;
        EXPECT_EQ(outcome.blocks, 0) << misuse;
    }
}

// Damaged code may leak, so its values lie in a sub-pool that ends as a whole.
class DamagedBlocks : public Blocks {
protected:
    DamagedBlocks() { ctx->lvalue_subpool = group->subpool; }
};

// Such code may never end.
bool jumps_back(const Words& code) {
    // Goes from opcode to opcode, stepping over the arguments, and stops at the first word that is
    // no opcode.
    for (size_t at = 0; at + 1 < code.size() && code[at] < RT_OPCODES;
         at += 1 + rt_semfun_args_index(code[at])) {
        const bool jumps = (code[at] >= SM_JUMPTRUE && code[at] <= SM_JUMP) || code[at] == SM_PUSH_TRY;
        // Targets count bytes and at counts two-byte words: for a jump at word 10, a target of 20
        // is the jump itself and anything lower lies before it. The loops that Writer makes count
        // too, so their blocks are skipped unless the damage hides the jump.
        if ((jumps && code[at + 1] <= 2 * at) || code[at] == SM_HALT)
            return true;
    }
    return false;
}

// Surviving each run is the actual check; the outcomes are merely counted.
TEST_F(DamagedBlocks, NoneCrashes) {
    constexpr uint32_t BLOCKS = 100;
    // Without a seed it gives the same numbers in each run, so a crash can be repeated.
    std::mt19937 random;
    uint32_t passed = 0;
    for (uint32_t seed = 0; seed < BLOCKS; ++seed) {
        const Words whole = Assembler(ctx, group, routine.entry, symbols, Writer(seed).block()).code;
        for (uint32_t round = 0; round < 40; ++round) {
            Words code = whole;
            const size_t at = random() % code.size();
            // As a subscript, a large number or somebody's address would make millions of elements.
            if ((at >= 2 && code[at - 2] == SM_PUSH_CONST_LONG) || code[at] == SM_PUSH_CONST_LONG ||
                code[at] == SM_CALC_UNBOUNDED_ARRAY_BOUND)
                continue;
            // Three rounds in four put in an opcode or the number just past the last one; the
            // fourth puts in 0 to 15, which resembles a small operand.
            code[at] = static_cast<uint16_t>(random() % (round % 4 ? RT_OPCODES + 1 : 16));
            // Cuts the code anywhere, even down to nothing, and perhaps before the changed word.
            if (round % 8 == 0)
                code.resize(random() % code.size());
            if (jumps_back(code))
                continue;
            install(routine, code);
            passed += run(routine).error != 25010;
        }
    }
    // Of at most 4000 damaged blocks, more than 100 must be accepted and run, or the test would
    // show little beyond refusals.
    EXPECT_GT(passed, BLOCKS);
}

} // namespace
