// Embedded SQL from the source to the functions behind its opcodes. Its mistakes are in
// tests/scripts/sql.cases.
#include "engine/instructions/rtrecords.h"
#include "support/script_caller.h"
#include "support/sql_recorder.h"

namespace {

// Compiles embedded SQL, runs it and compares the one-line text left in recorded with the expected
// function, arguments and statement. The text_of functions turn a statement record into that
// notation, reading its name, text and positions from a constant pool. The one for cursors also
// leaves the cursor's identity in last_identity, which the next such call overwrites, so a test
// has to read it right after its own call.
uint32_t last_identity[2];

// name <text with its positions in [ ]> flags #columns >direction {inner record}
std::string text_of(const OB_CONPOOL* pool, const RT_STATEMENT_RECORD& record, uint32_t inputs) {
    // Positions and flags lie in the pool as arrays of 16-bit words.
    const auto words = [&](uint32_t reference) {
        return reinterpret_cast<const uint16_t*>(ob_pool_data(pool, reference));
    };
    std::string text = record.name == OB_NO_CONST ? "" : shr_to_utf8(ob_pool_text(pool, record.name));
    if (record.text != OB_NO_CONST) {
        std::u16string sql = ob_pool_text(pool, record.text);
        // Works from the last position to the first, because an insertion shifts everything behind
        // it and would spoil positions still to come. Even entries are where an input starts and
        // odd ones where it ends, so a single input gets "]" first and "[" after it. Without
        // inputs the positions are never read.
        for (uint32_t i = 2 * inputs; i--;)
            sql.insert(words(record.positions)[i], i % 2 ? u"]" : u"[");
        text += "<" + shr_to_utf8(sql) + ">";
    }
    // A column with an indicator has two flags, its own and that of the indicator, so the column
    // isn't counted until the second one. For ":s:flag, :n[2]" the two columns give #3#2#2: 3
    // carries the indicator bit, and the first 2 belongs to flag.
    for (uint32_t column = 0, item = 0; column < record.columns; ++item) {
        text += "#" + std::to_string(words(record.flags)[item]);
        column += !(words(record.flags)[item] & RT_HOST_HAS_INDICATOR);
    }
    // The direction is left out when it is the usual next, and a star marks a dynamic statement.
    return text + (record.direction == RT_FETCH_NEXT ? "" : ">" + std::to_string(record.direction)) +
           (record.dynamic == record.DYNAMIC ? "*" : "");
}

// The record doesn't hold the number of inputs; it follows from the size of the positions array,
// which has two entries for each input.
uint32_t inputs_of(const OB_CONPOOL* pool, const RT_STATEMENT_RECORD& record) {
    // mapping_used is in bytes, so it is divided by the size of one entry.
    const std::span mappings(pool->mapping, pool->mapping_used / sizeof *pool->mapping);
    // Offsets in the mapping lack the group bit that references carry, so it is masked off. A
    // record without positions finds nothing useful here, and the result is then not looked at.
    const auto found =
        std::ranges::find(mappings, record.positions & ~OB_GROUP_CONST, &OB_CONST_MAPPING::offset);
    return record.positions == OB_NO_CONST ? 0 : found->count / 2;
}

// Calls itself for the inner record, whose text follows directly behind that of the outer one.
std::string text_of(COB_THIS* ctx, uint32_t statement) {
    const RT_STATEMENT_RECORD& record = *rt_find_record<RT_STATEMENT_RECORD>(ctx, statement);
    const OB_CONPOOL* pool = ctx->curr_group->pool;
    return text_of(pool, record, inputs_of(pool, record)) +
           (record.inner == OB_NO_CONST ? "" : text_of(ctx, record.inner));
}

// The record lies in the cursor itself, but its references belong to the group that the cursor
// names, which need not be the group now running: a descendant may open a cursor of its ancestor.
std::string text_of(COB_THIS* ctx, const OB_STATEMENT* cursor) {
    const auto record = std::bit_cast<RT_STATEMENT_RECORD>(cursor->record);
    std::ranges::copy(record.identity, last_identity);
    const OB_CONPOOL* pool = ob_group_data(ctx, cursor->group)->pool;
    return text_of(pool, record, inputs_of(pool, record));
}

// The values differ so that an argument shows where it came from: 7 is id, 5 is n[2] and "x" is s.
// The any holds the string 'open'.
constexpr char VARIABLES[] =
    "long id = 7, n[] = {4, 5}; integer flag; string s = 'x'; blob b; any a = 'open'\n"
    "n_trans t; t = create n_trans\n";
// id changes after the declaration, so a cursor that shows 8 proves that its inputs are read when
// it is opened, not when it is declared.
constexpr char STATIC[] = "declare c cursor for select a from t where id > :id using t; id = 8\n";
constexpr char DYNAMIC[] = "declare c dynamic cursor for sqlsa; declare p dynamic procedure for sqlsa;\n";

constexpr char TRANSACTION[] = "global type n_trans from transaction\nend type\n";
// start has a local least of 100 that hides the instance variable of the same name. The cursor
// belongs to the class, so it must still see the 3.
constexpr char READER[] = R"(shared variables
long most = 9
declare everybodys cursor for select :most;
end variables
global type n_reader from nonvisualobject
end type
type variables
long least = 3
declare rows cursor for
    select a from t where a > :least;
end variables
subroutine start ();
long least = 100
open rows;
end subroutine
subroutine start_shared ();
open everybodys;
end subroutine
)";
// Uses a cursor that only the ancestor declares, and fetches into a parameter and an inherited
// variable at once.
constexpr char CHILD[] = R"(global type n_child from n_reader
end type
subroutine read (ref string into);
fetch rows into :into, :least;
end subroutine
subroutine start_again ();
open rows;
end subroutine
)";

using EmbeddedSql = ScriptCaller;

TEST_F(EmbeddedSql, EachFormReachesItsFunction) {
    // Each script stands beside the call it should end in. Line breaks, tabs, comments and the &
    // that continues a line shrink to one space, while literals keep their content: the tab in
    // 'two\t words' stays, and the semicolon in ':s;~' doesn't end the statement. x::text holds no
    // host variable. Without a using clause the transaction is the default one, and an & before a
    // value marks a target that is written to.
    const std::string C = STATIC, D = DYNAMIC, CURSOR = " n_trans c<select a from t where id > [:id]>";
    const std::pair<std::string, std::string> cases[] = {
        {"connect;", "start transaction"},
        {"COMMIT\nUSING t;", "commit n_trans"},
        {"if id = 0 then commit; else rollback;", "rollback transaction"},
        {"disconnect using t;", "stop n_trans"},
        {"Insert into T values (:id,:n[id - 5], ':s;~', 'it''s', x::text) -- that's all;\nusing t;",
         "insert <Insert into T values ([:id],[:n[id - 5]], ':s;~', 'it''s', x::text)> (7,5) n_trans"},
        {"update t\tset a = :a /* ; */, &\n  b = 'two\t words' where c = :t.sqlcode-1;",
         "update <update t set a = [:a] , b = 'two\t words' where c = [:t.sqlcode]-1> (\"open\",0) "
         "transaction"},
        {"delete from a using b where a.x = b.x;",
         "delete <delete from a using b where a.x = b.x> - transaction"},
        {"select a, case when b then 1\nend into :s:flag, :n[2] from t join u\non t.x = u.x join v using (y) "
         "where z = :id;",
         "select #3#2#2<select a, case when b then 1 end from t join u on t.x = u.x join v using (y) where z "
         "= [:id]> (7) "
         "(&\"x\",&0,&5) transaction"},
        {"select (1) into :t.sqlcode indicator :flag;", "select #3#2<select (1)> - (&0,&0) transaction"},
        {"selectblob pic into :s from t where id = :id using t;",
         "selectblob #2<selectblob pic from t where id = [:id]> (7) (&\"x\") n_trans"},
        {"updateblob\n t set pic=:s where id = :id;",
         "updateblob <updateblob t set pic = [:b] where id = [:id]> (7) transaction \"x\""},
        {C + "open c;", "open (8)" + CURSOR},
        {C + "fetch c into :s, :id;", "fetch c#2#2 (&\"x\",&8)" + CURSOR},
        {C + "fetch prior c into :s;", "fetch c#2>4 (&\"x\")" + CURSOR},
        {C + "update t set a = :s where current of C;",
         "updatewithcurs c<update t set a = [:s] where current of C> (\"x\")" + CURSOR},
        {C + "delete from t where current of c;",
         "deletewithcurs c<delete from t where current of c> -" + CURSOR},
        {C + "close c;", "close" + CURSOR},
        {"declare p procedure for raise @by = :id; execute p;",
         "execute (7) transaction p<execute raise @by = [:id]>"},
        {"execute immediate \"drop ~\";\" + s using t;", "executeimmed drop \";x n_trans"},
        {"execute immediate :a;", "executeimmed open transaction"},
        {"prepare sqlsa from :s using t;", "prepare dynamicstagingarea x n_trans"},
        {"describe sqlsa into sqlda;", "describe dynamicstagingarea dynamicdescriptionarea"},
        {"execute sqlsa using :id, :s;", "executedyn  (7,\"x\") dynamicstagingarea"},
        {D + "open dynamic c using :id;", "opendyn c (7) dynamicstagingarea c*"},
        {D + "execute dynamic p;", "execdynproc p - dynamicstagingarea p*"},
        {D + "fetch first p into :id;", "fetch p#2>2 (&7) dynamicstagingarea p*"},
        {D + "open dynamic c using descriptor sqlda;",
         "opendynwithdesc c dynamicstagingarea dynamicdescriptionarea c*"},
        {D + "execute dynamic p using descriptor sqlda;",
         "execdynwithdesc p dynamicstagingarea dynamicdescriptionarea p*"},
        {D + "fetch last c using descriptor sqlda;",
         "fetchwithdesc c>3 dynamicstagingarea dynamicdescriptionarea c*"},
    };
    std::vector<std::string> scripts;
    for (const auto& [script, call] : cases)
        scripts.push_back(VARIABLES + script);
    // All scripts are compiled together, so one that fails stops the test before any is called.
    // The macro is needed because a fatal failure inside a helper only leaves the helper.
    ASSERT_NO_FATAL_FAILURE(compile_scripts(scripts, {{u"n_trans.udo", TRANSACTION}}));
    for (size_t i = 0; i < scripts.size(); ++i) {
        // The script is named on failure, as the index alone says little in a table this long.
        EXPECT_EQ(call(i), "0") << cases[i].first;
        EXPECT_EQ(recorded, cases[i].second);
    }
}

// Cursors declared in a class have to keep their variables and their identity, whichever routine
// or descendant uses them.
TEST_F(EmbeddedSql, ACursorOfAClassIsTheSameInAllItsRoutines) {
    // Each script creates an object of its own, so least starts at 3 again in every one.
    const std::string child = "string s; n_child c; c = create n_child\n";
    ASSERT_NO_FATAL_FAILURE(
        compile_scripts({child + "c.start()", child + "c.read(s)", child + "c.least = 4; c.start_again()",
                         child + "c.start_shared()"},
                        {{u"n_reader.udo", READER}, {u"n_child.udo", CHILD}}));
    // The exported declaration keeps its line break, unlike the statement text in the record,
    // where it became a space.
    EXPECT_NE(exported(u"n_reader.udo").find("declare rows cursor for\n    select"), std::string::npos);
    const std::string rows = " transaction rows<select a from t where a > [:least]>";
    // The first open gives 3 and not the local 100, the third gives 4 after the assignment from
    // outside, and the shared cursor gives the 9 of most.
    const std::string expected[] = {"open (3)" + rows, "fetch rows#0#2 (&\"\",&3)" + rows, "open (4)" + rows,
                                    "open (9) transaction everybodys<select [:most]>"};
    // Four calls use two cursors, rows three times and everybodys once, so two different
    // identities have to remain.
    std::set<std::pair<uint32_t, uint32_t>> identities;
    for (size_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(call(i), "0");
        EXPECT_EQ(recorded, expected[i]);
        identities.emplace(last_identity[0], last_identity[1]);
    }
    EXPECT_EQ(identities.size(), 2u);
}

} // namespace
