// The opcodes of embedded SQL, with a recorder in the place of the functions behind them.
#include "numbers/classes.h"
#include "support/sql_recorder.h"

#include "support/pcode.h"

namespace {

// Runs each SQL opcode in a short piece of pcode and compares the line of text that the recorder
// keeps with the operands that were pushed. The fixture puts three objects in shared variables and
// makes a cursor constant; its string members hold the code that pushes them and are joined into
// the cases. The two text_of overloads turn a statement into a name such as S8 and a cursor into
// its own text. Through meanwhile, a test runs code of its own during a recorded call.
std::string text_of(COB_THIS*, uint32_t statement) {
    return "S" + std::to_string(statement);
}
// The record is the constant set in Sql(), whose bytes begin with a name that ends in a zero.
std::string text_of(COB_THIS*, const OB_STATEMENT* cursor) {
    return reinterpret_cast<const char*>(cursor->record);
}

class Sql : public testing::Test {
protected:
    // Members are initialized in the order of declaration: object(), called for T, A and D, uses
    // session, ctx and classes, so these have to stand first. The same order makes trans the
    // shared variable 0.
    PcodeSession session;
    COB_THIS* ctx = session.ctx;
    // emplace_back on a deque leaves references to earlier elements valid.
    std::deque<ScriptClass> classes;

    // Each pushes one operand.
    const std::string T = object(u"trans"), A = object(u"staging"), D = object(u"description");
    const std::string C = "PUSH_CONST_REF cursor;";
    const std::string IN = "PUSH_CONST_DEC 2.50; PUSH_CONST_STRING \"x\";";
    const std::string INTO = "PUSH_LOCAL_VAR_RP n; PUSH_LOCAL_VAR_RP s;";

    Sql() {
        const char cursor[64] = "cursor";
        session.symbols["cursor"] =
            two_words(ob_set_const(ctx, session.group, cursor, OB_CONST_STATEMENT, 1, sizeof cursor));
    }

    // Makes a class with one instance, puts the instance in a new shared variable and returns the
    // code that pushes it. Each call adds one class and one variable, so the last class has the
    // index of the new variable.
    std::string object(const char16_t* name) {
        ScriptClass& type = classes.emplace_back(session, session.group, name, classes::korvobject);
        type.complete();
        EXPECT_EQ(ob_build_instance_image(ctx, session.group, type.handle), 0u);
        const std::string variable = "the_" + shr_to_utf8(name);
        session.share(shr_to_utf8(name) + " " + variable);
        ot_assign_lvalue_obinst(ctx, shared(classes.size() - 1), session.create(type), 0);
        return "PUSH_SHARED_VAR " + variable + ";";
    }
    OBDATA* shared(size_t id) { return &session.group->shared.lookup->entries[id].node; }
    Outcome run(const std::string& code) { return session.run("long n, string s", code + "; RETURN"); }
};

TEST_F(Sql, EachOpcodeHandsOnItsOperandsInOrder) {
    // The numbers after the statement count the operands: DBSELECTBLOB 8L 2 1 has two values going
    // in and one reference for the result. Statement 70000 doesn't fit in 16 bits.
    const std::pair<std::string, std::string> cases[] = {
        {T + "DBSTART", "start trans"},
        {T + "DBCOMMIT", "commit trans"},
        {T + "DBROLLBACK", "rollback trans"},
        {"PUSH_NULL 0x407C; DBSTOP", "stop null"},
        {IN + T + "DBINSERT 70000L 2", "insert S70000 (2.50,\"x\") trans"},
        {IN + T + "DBUPDATE 8L 2", "update S8 (2.50,\"x\") trans"},
        {T + "DBDELETE 8L 0", "delete S8 - trans"},
        {INTO + T + "DBSELECT 8L 0 2", "select S8 - (&0,&\"\") trans"},
        {"PUSH_LOCAL_VAR_RP s;" + IN + T + "DBSELECTBLOB 8L 2 1", "selectblob S8 (2.50,\"x\") (&\"\") trans"},
        {"PUSH_CONST_LONG 9;" + IN + T + "DBUPDATEBLOB 8L 2", "updateblob S8 (2.50,\"x\") trans 9"},
        {"PUSH_CONST_STRING \"drop\";" + T + "DBEXECUTEIMMED", "executeimmed drop trans"},
        {C + T + IN + "DBOPEN 2", "open (2.50,\"x\") trans cursor"},
        {C + T + "DBEXECUTE 0", "execute - trans cursor"},
        {INTO + C + T + "DBFETCH 8L 2", "fetch S8 (&0,&\"\") trans cursor"},
        {IN + C + T + "DBUPDATEWITHCURS 8L 2", "updatewithcurs S8 (2.50,\"x\") trans cursor"},
        {C + T + "DBDELETEWITHCURS 8L 0", "deletewithcurs S8 - trans cursor"},
        {C + T + "DBCLOSE", "close trans cursor"},
        {A + "PUSH_CONST_STRING \"text\";" + T + "DBPREPARE", "prepare staging text trans"},
        {A + D + "DBDESCRIBE", "describe staging description"},
        {A + IN + "DBEXECUTEDYN 8L 2", "executedyn S8 (2.50,\"x\") staging"},
        {IN + C + A + "DBOPENDYN 8L 2", "opendyn S8 (2.50,\"x\") staging cursor"},
        {C + A + "DBEXECDYNPROC 8L 0", "execdynproc S8 - staging cursor"},
        {D + C + A + "DBOPENDYNWITHDESC 8L", "opendynwithdesc S8 staging description cursor"},
        {D + C + A + "DBEXECDYNWITHDESC 8L", "execdynwithdesc S8 staging description cursor"},
        {D + C + A + "DBFETCHWITHDESC 8L", "fetchwithdesc S8 staging description cursor"},
    };
    for (const auto& [code, call] : cases) {
        // The 42 lies below the operands. It comes back as the result only if the opcode takes
        // just what was pushed for it and leaves nothing on top.
        const Outcome outcome = run("PUSH_CONST_LONG 42;" + code + "; STORE_RETURN_VAL 1");
        EXPECT_EQ(recorded, call);
        EXPECT_EQ(outcome.result, "42") << code;
        EXPECT_EQ(outcome.blocks, 0) << code;
    }
    EXPECT_EQ(run(T + "DBSELECTCLOB 8L 0 0 0").error, 25010u);
    // A long stands where DBCLOSE looks for its cursor.
    EXPECT_EQ(run("PUSH_CONST_LONG 1;" + T + "DBCLOSE").error, 25010u);
}

TEST_F(Sql, OperandsOutlastTheScriptsThatRunMeanwhile) {
    const auto preview =
        session.define("", "PUSH_CONST_DEC 7.7; PUSH_CONST_DEC 8.8; ADD_DEC; STORE_RETURN_VAL 1; RETURN");
    // During the call the shared variable lets go of trans, and another script adds decimals of
    // its own. The record must still have 2.50, x and trans.
    meanwhile = [&](COB_THIS*) {
        ot_assign_lvalue_obinst(ctx, shared(0), nullptr, 0);
        EXPECT_EQ(session.run(preview).result, "16.5");
    };
    run(IN + T + "DBINSERT 8L 2");
    EXPECT_EQ(recorded, "insert S8 (2.50,\"x\") trans");
}

TEST_F(Sql, AnErrorLeavesNoPacket) {
    const std::string code = INTO + T + "DBSELECT 8L 0 2";
    meanwhile = [](COB_THIS* ctx) {
        rt_error(ctx, 20520);
    };
    // The outcome of this first failure is dropped; error and blocks are checked on the second.
    run(code);
    meanwhile = [](COB_THIS* ctx) {
        rt_error(ctx, 20520);
    };
    const Outcome outcome = run(code);
    EXPECT_EQ(outcome.error, 20520u);
    EXPECT_EQ(outcome.blocks, 0);
}

} // namespace
