// The loop: blocks, the stack, try statements, lines and the log. Every block runs in both copies.
#include "core/context/kxthread.h"
#include "engine/errors/rttry.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "numbers/classes.h"
#include "shr/services/shr_service.h"
#include "support/pcode.h"

#include <thread>

namespace {

// Two classes of exceptions, the second an heir of the first, and a class of things with a name.
class Loop : public testing::Test, public PcodeSession {
protected:
    // Must be the first class made, because worse names its handle as its ancestor.
    ScriptClass failure{*this, group, u"failure", classes::korvobject};

    // A field has to be declared before add() completes its class. The record for name gives
    // position 0 and no name constant, so the field is reached by position.
    Loop() {
        ::declare_field(ctx, failure, u"name", OB_STRING);
        add(failure, "failure");
        ScriptClass worse(*this, group, u"worse", failure.handle);
        add(worse, "worse");
        symbols["name_field"] = record(RT_FIELD_RECORD{OB_NO_CONST, 0, OB_STRING});
    }

    // Stores the record among the constants of the group under its own kind, and gives the
    // reference as the two words an instruction takes as operand.
    template <class Record>
    Words record(const Record& value) {
        return two_words(ob_set_const(ctx, group, &value, Record::KIND, 1, sizeof value));
    }
    // Completes the class, builds the image its instances start from, and makes "new_" + name
    // usable as the operand of CREATE_EXT_OBJ.
    void add(ScriptClass& type, const std::string& name) {
        type.complete();
        ob_build_instance_image(ctx, group, type.handle);
        symbols["new_" + name] = record(RT_CLASS_RECORD{OB_NO_CONST, type.handle, 0});
    }

    // Runs one routine through both copies of the loop and demands equal outcomes, apart from the
    // count of blocks. The slow copy goes first, so the outcome handed back, whose blocks the
    // tests check, is that of a run with everything already in place.
    Outcome both(const std::string& locals, const std::string& code) {
        const Routine routine = define(locals, code);
        Outcome slow = run_slowly(routine);
        const Outcome fast = run(routine);
        slow.blocks =
            fast.blocks; // the first run makes what classes need, and instances wait for the collector
        EXPECT_EQ(fast, slow) << code;
        // However the routine ended, by return, error or exception, the stack must be empty and no
        // try statement, subroutine or saved exception may be left behind for the next run.
        EXPECT_EQ(ctx->stack_top, ctx->stack_base);
        EXPECT_TRUE(!ctx->try_stack && !ctx->gosub_stack && !ctx->saved_exception && !ctx->run);
        return fast;
    }
};

// log = log * 10 + digit
std::string log(int digit) {
    // The digits therefore give the order of events: log(1), log(2), log(3) leave 123. A step that
    // is skipped, repeated or out of place changes the number.
    return ";PUSH_LOCAL_VAR_LV log; PUSH_LOCAL_VAR log; PUSH_CONST_LONG 10; MULT_LONG; PUSH_CONST_LONG " +
           std::to_string(digit) + "; ADD_LONG; ASSIGN_LONG 0;";
}
// The semicolons at both ends let such pieces be joined in any order; empty instructions between
// them do no harm.
const std::string THROW = ";CREATE_EXT_OBJ new_failure; THROW_EXCEPTION;";
const std::string THROW_WORSE = ";CREATE_EXT_OBJ new_worse; THROW_EXCEPTION;";

// The labels end in `n`.
std::string try_statement(const std::string& n, const std::string& body, const std::string& variable,
                          const std::string& clause, const std::string& finally) {
    // The code has three ways out: after the body, after the clause, and at uncaught for an
    // exception the variable can't take. Each calls the finally code as a subroutine once and goes
    // to the end, where POP_TRY removes the statement. It therefore stays on the try stack during
    // its clause and finally code. `n` must differ between statements of one routine, or their
    // labels would clash.
    const std::string leave = ";GOSUB finally" + n + "; JUMP end" + n + ";";
    return ";PUSH_TRY catch" + n + " uncaught" + n + ";" + body + leave + "catch" + n +
           ": PUSH_LOCAL_VAR_RP " + variable + "; CATCH_EXCEPTION; JUMPFALSE uncaught" + n + ";" + clause +
           leave + "uncaught" + n + ":" + leave + "finally" + n + ":" + finally + "; RETURN_SUB; end" + n +
           ": POP_TRY;";
}

// Three passes are made. Pass 1 logs 1. In pass 2 the inner clause catches failure, logs 2 and
// throws worse, which the outer clause catches, logging 3. Pass 3 logs 1 again, giving 1231. The
// inner finally code adds i in every pass, even the one left by an exception: 1 + 2 + 3 = 6.
TEST_F(Loop, AnExceptionPassesThroughCatchAndFinallyToAnOuterStatement) {
    share("long total");
    // Two values are on the stack when the exception is thrown, and the POPs after it are never
    // reached. Catching has to drop them, or the stack would not be empty at the end.
    const std::string second_pass_throws = R"(
        PUSH_LOCAL_VAR i; PUSH_CONST_LONG 2; EQ_LONG; JUMPFALSE calm
        PUSH_LOCAL_VAR_RP i; PUSH_CONST_DOUBLE 1.5)" +
                                           THROW + "POP; POP; calm:";
    const std::string add = "PUSH_SHARED_VAR_LV total; PUSH_LOCAL_VAR i; ADDASSIGN_LONG 0 0";
    const std::string inner = try_statement("1", second_pass_throws + log(1), "e", log(2) + THROW_WORSE, add);
    // The shared variable is set to 0 first because it keeps its value between the two runs that
    // both() makes.
    const Outcome outcome = both("long i, long log, failure e, worse w", R"(
              PUSH_SHARED_VAR_LV total; PUSH_CONST_LONG 0; ASSIGN_LONG 0
        top:  PUSH_LOCAL_VAR_LV i; INCR_LONG 0 0)" + try_statement("2", inner, "w", log(3), "") +
                                                                             R"(
              PUSH_LOCAL_VAR i; PUSH_CONST_LONG 3; LT_LONG; JUMPTRUE top)");
    EXPECT_EQ(outcome["total"], "6");
    EXPECT_EQ(outcome["log"], "1231");
    EXPECT_EQ(outcome["w"], "worse");
    EXPECT_EQ(outcome.error, 0u);
    EXPECT_EQ(outcome.blocks, 0);
}

TEST_F(Loop, TryStatements) {
    // A return from inside two statements: the value stays on the stack while the finally code
    // runs from the inside out, and each statement is popped after its own.
    const std::string return_7 = "PUSH_CONST_DOUBLE 7; GOSUB finally1; POP_TRY; GOSUB finally2; POP_TRY;"
                                 "STORE_RETURN_VAL 1; RETURN";
    // log holds the digits expected, escapes tells whether an exception is left over at the end,
    // and result is what the routine returns, empty if nothing.
    const struct {
        const char* what;
        std::string code;
        const char* log;
        bool escapes;
        const char* result = "";
    } cases[] = {
        {"calm", try_statement("1", log(1), "e", log(2), log(3)), "139", false},
        {"an ancestor catches", try_statement("1", THROW_WORSE + log(1), "e", log(2), log(3)), "239", false},
        {"an heir doesn't", try_statement("1", THROW, "w", log(2), log(3)), "3", true},
        {"throw in the clause", try_statement("1", THROW, "e", log(2) + THROW + log(4), log(3)), "23", true},
        {"throw in finally", try_statement("1", log(1), "e", log(2), THROW + log(3)), "1", true},
        {"which replaces the exception on its way",
         try_statement("2", try_statement("1", THROW, "w", "", log(1) + THROW_WORSE), "w", log(2), log(3)),
         "1239", false},
        {"and ends all finally code around it",
         try_statement(
             "3",
             try_statement("2", THROW, "w", "", try_statement("1", log(1), "w", "", THROW_WORSE) + log(4)),
             "w", log(2), log(3)),
         "1239", false},
        {"a statement in finally leaves the parked exception alone",
         try_statement("2", THROW, "w", "", try_statement("1", THROW, "e", log(1), log(2)) + log(3)), "123",
         true},
        {"return through two finallys",
         try_statement("2", try_statement("1", return_7, "e", "", log(1)), "e", "", log(2)), "12", false,
         "7"},
        {"return that pops nothing", try_statement("1", "RETURN", "e", "", log(1)), "0", false},
        {"return with an exception saved", try_statement("1", THROW, "w", "", "RETURN"), "0", true},
    };
    // The 9 added to each case is logged only if execution gets past the statement. "139" is body,
    // finally and the code after it, while "23" is clause and finally of a statement that an
    // exception then leaves. In "1239" the first finally logs 1 and throws worse in place of
    // failure, which the outer clause catches. A bare RETURN runs no finally code, and both()
    // still finds the try stack empty.
    for (const auto& c : cases) {
        const Outcome outcome = both("long log, failure e, worse w", c.code + log(9));
        EXPECT_EQ(outcome.status, 0) << c.what;
        EXPECT_EQ(outcome["log"], c.log) << c.what;
        EXPECT_EQ(outcome.error != 0, c.escapes) << c.what;
        EXPECT_EQ(outcome.result, c.result) << c.what;
    }
}

TEST_F(Loop, NothingFailsInSilence) {
    const std::string fails = "PUSH_SHARED_VAR 99; POP;"; // There is no such variable.
    const Outcome outcome =
        both("failure e, long log", try_statement("1", fails + log(1), "e", log(2), log(3)));
    // The clause for failure doesn't get this error, as no 2 is logged, but the finally code runs
    // and the error is still there afterwards.
    EXPECT_EQ(outcome.error, errors::internal);
    EXPECT_EQ(outcome["log"], "3");
}

TEST_F(Loop, AnErrorLeavesEmbeddedCode) {
    // PUSH_PRIMARY fails here, so EXIT_EMBEDDED is never reached, and leaving the embedded code
    // falls to the handling of the error.
    const std::string fails = "ENTER_EMBEDDED 0; PUSH_PRIMARY; POP; EXIT_EMBEDDED";
    const OB_GROUP* before = ctx->curr_group;
    // The second code fails twice, in the body and again in the finally code, so the group must be
    // right again after each.
    for (const std::string& code : {fails, try_statement("1", fails, "e", "", fails)}) {
        EXPECT_EQ(both("failure e", code).error, 20502u) << code;
        EXPECT_EQ(ctx->curr_group, before) << code;
    }
}

TEST_F(Loop, Instructions) {
    // Makes a jump visible as a value: 1 if it was taken and 0 if not.
    const auto jumps = [](const std::string& condition) {
        return condition + " yes; PUSH_CONST_INT 0; JUMP end; yes: PUSH_CONST_INT 1; end:";
    };
    // A null condition counts as false, so JUMPFALSE jumps and JUMPTRUE doesn't. A boolean of 2
    // makes neither jump. PUSH_CONST_BYTE keeps the low byte: 0x1234 gives 0x34, which is 52. The
    // double case is x = 9 followed by x /= 2 through a duplicated lvalue, giving 4.5.
    const struct {
        std::string code;
        const char* result;
        uint32_t error = 0;
    } cases[] = {
        {jumps("PUSH_NULL boolean; JUMPFALSE"), "1"},
        {jumps("PUSH_NULL boolean; JUMPTRUE"), "0"},
        {jumps("PUSH_CONST_BOOL 2; JUMPFALSE"), "0"},
        {jumps("PUSH_CONST_BOOL 2; JUMPTRUE"), "0"},
        {"PUSH_CONST_BYTE 0x1234", "52"},
        {"PUSH_CONST_LONGLONG -5000000000", "-5000000000"},
        {"PUSH_LOCAL_VAR_LV d; PUSH_NULL dec; ASSIGN_DEC 0; PUSH_LOCAL_VAR_DEC d", "null"},
        {"PUSH_LOCAL_VAR_LV x; PUSH_CONST_DOUBLE 9; ASSIGN_DOUBLE 0; PUSH_LOCAL_VAR_RP x; PUSH_CONST_DOUBLE "
         "2;"
         "DUP_STACKED_LVALUE 0; DIV_DOUBLE; ASSIGN_DOUBLE 2; PUSH_LOCAL_VAR_ANY x",
         "4.5"},
        {R"(PUSH_CONST_STRING "a"; COPY_CONST_STRING 1; PUSH_LOCAL_VAR s; CAT_STRING; POP_FREE)", "\"a\""},
        {"PUSH_LOCAL_VAR_ANY s; LVALUE_EXPR; PUSH_LOCAL_VAR_RP s; FREE_REF_PAK_N 1; POP_N_TIMES 1; ISNULL 0",
         "1"},
        {"PUSH_THIS; ISNULL 0", "0"},
        {"PUSH_PARENT", "", 20502},
        {"PUSH_NULL any; THROW_EXCEPTION; PUSH_THIS", "", 20502},
        {"RETURN_SUB; PUSH_THIS", "", 25014},
        {"NOOP", "", 25010},
        {"PUSH_CONST_DEC 0x7FFF 0", "", 25010},
    };
    both("", "NOOP"); // the spare exception stays
    for (const auto& c : cases) {
        const Outcome outcome = both("dec d, double x, string s", c.code + "; STORE_RETURN_VAL 1; RETURN");
        EXPECT_EQ(outcome.result, c.result) << c.code;
        EXPECT_EQ(outcome.error, c.error) << c.code;
        EXPECT_EQ(outcome.blocks, 0) << c.code;
    }
}

// In each code a value or element is fetched, its owner is changed or destroyed, and only then is
// the text used. The result must still be the old text, and no block may be left over or released
// twice.
TEST_F(Loop, BorrowedDataOutlivesItsOwner) {
    // Makes an instance whose name is "old"; the case then destroys it while that name is on the
    // stack.
    const std::string named = R"(PUSH_LOCAL_VAR_LV o; CREATE_EXT_OBJ new_failure; ASSIGN_OBINST 0
        PUSH_LOCAL_VAR o; PUSH_CONST_REF name_field; DOT_LV 1; PUSH_CONST_STRING "old"; ASSIGN_STRING 2;)";
    const std::string list = R"(PUSH_LOCAL_VAR_LV list; PUSH_CONST_STRING "old"
        BUILD_UNBOUNDED_ARRAYLIST string 0x0C00 1; ASSIGN_ARRAY 0;)";
    // Assigning an empty list releases the elements of the old one while the array or one of its
    // elements is still on the stack.
    const std::string empty_list =
        ";PUSH_LOCAL_VAR_LV list; BUILD_UNBOUNDED_ARRAYLIST string 0x0C00 0; ASSIGN_ARRAY 0;";
    for (const std::string& code : {
             // The stack holds the value of s when s itself gets a new text.
             std::string(R"(PUSH_LOCAL_VAR_LV s; PUSH_CONST_STRING "old"; ASSIGN_STRING 0
                PUSH_LOCAL_VAR s; PUSH_LOCAL_VAR_LV s; PUSH_CONST_STRING "new"; ASSIGN_STRING 0)"),
             named + "PUSH_LOCAL_VAR o; PUSH_CONST_REF name_field; DOT 0; PUSH_LOCAL_VAR o; DESTROY",
             list + "PUSH_LOCAL_VAR list" + empty_list + "PUSH_CONST_ULONG 0; INDEX",
             list + "PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 0; INDEX" + empty_list,
             list + "PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 0; INDEX_LV" + empty_list +
                 R"(PUSH_CONST_STRING "lost"; ASSIGN_STRING 0; PUSH_CONST_STRING "old")",
         }) {
        // The copy is made last, after the owner has gone, so it reads what the stack kept. In the
        // last case the store goes to an element of a list that is no longer the variable's, and a
        // constant serves as result.
        const Outcome outcome =
            both("string s, string list[], failure o", code + "; COPY_LVALUE_STRING 1; STORE_RETURN_VAL 1");
        EXPECT_EQ(outcome.result, "\"old\"") << code;
        EXPECT_EQ(outcome.blocks, 0) << code;
    }
}

TEST_F(Loop, TheStopFlagEndsEndlessLoops) {
    // The second loop never ends either: i has 16 bits, so it can't exceed 32767, and the
    // increment after that goes on from the negative end.
    for (const char* code :
         {"top: JUMP top", R"(top: PUSH_LOCAL_VAR i; PUSH_CONST_INT 32767; LE_INT; JUMPFALSE end
                                                 PUSH_LOCAL_VAR_LV i; INCR_INT 0 0; JUMP top; end:)"}) {
        const Routine routine = define("int i", code);
        // The round before left the flag at 1, which would end this run before it got going.
        ctx->stop = 0;
        // The thread is joined at the end of each round, so it can't raise the flag during the
        // next one.
        std::jthread stopper([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            ctx->stop = 1;
        });
        EXPECT_LT(run(routine).status, 0);
        // The flag is still up from the first run, so this one ends without the help of the
        // thread.
        EXPECT_EQ(run(routine).status, OB_ENDED_BY_STOP);
    }
}

TEST_F(Loop, EndlessRecursionIsAnError) {
    ScriptClass type(*this, group, u"endless", classes::korvobject);
    // The body is a mere RETURN at first, because the call needs the routine's slot, and that
    // exists only once the class knows the routine. assemble() then replaces the body with the
    // call to itself.
    const Routine again = define(type, "again() long", "", "RETURN");
    add(type, "endless");
    symbols["again"] =
        record(RT_CALL_RECORD{static_cast<uint16_t>(slot(type, again.id)), OB_NO_CLASS, OB_NO_CONST});
    assemble(again, "PUSH_THIS; DOTFUNCCALL again 0 0; POP_N_TIMES 1; STORE_RETURN_VAL 1");
    // The recursion has no end condition, so it must stop with an error before the stack of the
    // process runs out.
    EXPECT_EQ(run(again, create(type)).error, 20608u);
}

TEST_F(Loop, AServerRefusesToHalt) {
    struct Server : ShrComponentService {
        int32_t state() override { return 5; }
    } server;
    shr_set_component_service(SHR_SERVICE_STATE, &server);
    // HALT becomes an error in the script, and the stop flag stays down, so the server goes on.
    EXPECT_EQ(both("", "HALT 1").error, 20605u);
    // The service is a local object and must not stay registered after the test.
    shr_set_component_service(SHR_SERVICE_STATE, nullptr);
    EXPECT_EQ(ctx->stop, 0u);
}

TEST_F(Loop, Lines) {
    const Routine routine = define("", R"(line 10; PUSH_CONST_INT 1; POP
                                          line 12; PUSH_CONST_LONG 7; POP
                                          line 13; RETURN)");
    keep_log(31);
    run(routine);
    EXPECT_EQ(log_lines, (std::vector<std::u16string>{u"Executing instruction at line 10",
                                                      u"Executing instruction at line 12",
                                                      u"Executing instruction at line 13"}));
    log_lines.clear();
    keep_log(34);
    run(routine);
    EXPECT_EQ(log_lines.at(2), u"Executing pcode #6 (SM_PUSH_CONST_LONG 7\t0)\tat line\t12");

    // The questions below are about the current block, which is set by hand since nothing is
    // running.
    ctx->pcode_block = routine.entry->pcode;
    EXPECT_EQ(rt_set_pcode_to_line(ctx, 11), 0u);
    EXPECT_EQ(rt_set_pcode_to_line(ctx, 13), 1u);
    EXPECT_EQ(ctx->pending_jump, 14);
    EXPECT_EQ(rt_get_next_line(ctx), -1);
    EXPECT_EQ(rt_get_fetched_line(ctx), 12u);
    EXPECT_EQ(rt_get_next_line(ctx), 13);
}

TEST(Opcodes, OnlyThoseOfTheCompilerHaveNoHandler) {
    // Must stay in ascending order, because the loop below collects the opcodes that way and the
    // lists are compared item by item.
    const Words refused = {28,  29,  41,  42,  43,  46,  284, 292, 327, 328, 329, 330,
                           331, 332, 366, 367, 368, 421, 436, 437, 536, 537, 538};
    Words found;
    for (uint16_t opcode = 0; opcode < RT_OPCODES; ++opcode) {
        if (rt_semfun_table[opcode] == sf_refuse)
            found.push_back(opcode);
    }
    EXPECT_EQ(found, refused);
}

} // namespace
