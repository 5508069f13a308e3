// DataStores of ten columns on an SQLite file: Retrieve and Update beside the same statements in C, the
// memory of the rows beside their data, and the work on them, all from scripts.
//
//     bench.rowboard [STEP [ROWS]]
//
// A step by itself is for counting its instructions:
//
//     valgrind --tool=callgrind --toggle-collect="*Engine::count*" bench.rowboard get_number 10000
#include "classes/instances/obrtclass.h"
#include "groups/building/obcompile.h"
#include "h/rtdb.h"
#include "rowboard/sql/rtdb_transaction.h"
#include "support/default_transaction.h"
#include "support/running_session.h"
#include "support/test_database.h"
#include "support/working_folder.h"

#include <malloc.h>
#include <sqlite3.h>

namespace {

// Both the scripts and the C code change this many rows, from the first on. It equals the smaller
// size that main() measures, so every one of them exists. The name of the step update_10000
// repeats the number.
constexpr int32_t UPDATED_ROWS = 10'000;
// The first is the factor in FILLING and must stay equal to it, as it brings back the original
// values. The other one only has to give different values.
constexpr int64_t FACTOR = 7919, OTHER_FACTOR = 7907;

// The order of the columns matters: fetch_in_c() reads the first six as numbers and the last four
// as texts, and the steps use the numbers 2, 3, 8 and 10 for a, b, name and note.
constexpr char16_t TABLE[] =
    u"create table t (id integer primary key, a integer, b integer, x double, y double, price decimal(9,2), "
    u"day date, name text, town text, note text)";
// It starts with a space because it follows the closing parenthesis of the clause that makes the
// numbers n. The remainder scatters the values of a: row 126 gets 997794, and row 127 gets 1005713
// - 1000003 = 5710, so sorting has work to do.
constexpr char16_t FILLING[] =
    u" insert into t select i, i * 7919 % 1000003, i % 100, i / 7.0, i * 0.5, i % 10000 / 100.0, "
    u"date('2020-01-01', '+' || (i % 1500) || ' days'), 'Name ' || (i * 7919 % 1000003), 'Town ' || (i % "
    u"500), "
    u"'A note of some length' from n";

constexpr char APPLICATION[] = R"(global type bench from application
end type
global variables
datastore ds
end variables
)";

// The script is the body of a function that Engine::source() writes around it, and it can use the
// variables declared there. The flag chooses between nanoseconds for each row and milliseconds for
// the whole step.
struct Step {
    const char* name;
    const char* script;
    bool is_for_each_row = false;
};

// Each runs once, in this order, and fails by leaving `done` negative.
constexpr Step PREPARE = {"prepare",
                          "ds = create datastore; ds.Create(sqlca.SyntaxFromSQL('select * from t', ''))\n"
                          "done = ds.SetTransObject(sqlca)"};
constexpr Step RETRIEVE = {"retrieve", "done = ds.Retrieve()"};
// The order counts. No row has a negative a or the name x, so find_none has to look at all of
// them, and the prices run evenly from 0 to 99.99, so the filter keeps half. reset_states then
// undoes the sorting and the filter and forgets the changes of the two set steps, so that the last
// step writes only its own.
constexpr Step STEPS[] = {
    {"empty_loop", "for row = 1 to rows; number = row; next", true},
    {"row_count", "for row = 1 to rows; number = ds.RowCount(); next",
     true}, // It is hardly more than a call.
    {"get_number", "for row = 1 to rows; number = ds.GetItemNumber(row, 2); next", true},
    {"get_by_name", "for row = 1 to rows; number = ds.GetItemNumber(row, 'y'); next", true},
    {"get_string", "for row = 1 to rows; text = ds.GetItemString(row, 8); next", true},
    {"set_number", "for row = 1 to rows; ds.SetItem(row, 3, row); next", true},
    {"set_string", "for row = 1 to rows; ds.SetItem(row, 10, 'Changed'); next", true},
    {"sort_number", "ds.SetSort('a'); done = ds.Sort()"},
    {"sort_texts", "ds.SetSort('town, name desc'); done = ds.Sort()"},
    {"find_none", "done = ds.Find('a < 0 or name = ~'x~'', 1, rows)"},
    {"filter_half", "ds.SetFilter('price >= 50'); done = ds.Filter()"},
    {"reset_states", "ds.SetSort(''); ds.SetFilter(''); ds.Filter(); done = ds.ResetUpdate()"},
    {"update_10000", "for row = 1 to updated; ds.SetItem(row, 2, -row); next; done = ds.Update()"},
};

template <class Work>
double milliseconds(Work work) {
    // This is elapsed time, so waiting for the file counts too.
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

int64_t bytes_in_use() {
    const struct mallinfo2 heap = mallinfo2();
    // Large blocks are mapped outside the arena and counted apart, so without the second figure
    // the big buffers of the rows would be missing.
    return static_cast<int64_t>(heap.uordblks + heap.hblkhd);
}

// It keeps what it fetches too: a number in eight bytes, and a text with its terminator.
std::string fetch_in_c(sqlite3* database) {
    // The numbers take 6 * 8 = 48 bytes a row, and the texts their length and one more each. The
    // filling leaves no column null, so there is a text to append every time.
    constexpr int NUMBERS = 6, COLUMNS = 10;
    std::string data;
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, "select * from t", -1, &statement, nullptr);
    while (sqlite3_step(statement) == SQLITE_ROW) {
        for (int column = 0; column < NUMBERS; ++column) {
            const double number = sqlite3_column_double(statement, column);
            data.append(reinterpret_cast<const char*>(&number), sizeof number);
        }
        for (int column = NUMBERS; column < COLUMNS; ++column)
            data.append(reinterpret_cast<const char*>(sqlite3_column_text(statement, column))).push_back(0);
    }
    sqlite3_finalize(statement);
    return data;
}

// With the factor of the filling the rows get the values that they had at first.
void update_in_c(sqlite3* database, int64_t factor) {
    // The same modulus as in the filling. It is a prime and larger than both the rows and the
    // factors, so no product is a multiple of it and no row gets 0.
    constexpr int64_t MODULUS = 1000003;
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, "update t set a = ? where id = ? and a <> ?", -1, &statement, nullptr);
    for (int32_t row = 1; row <= UPDATED_ROWS; ++row) {
        sqlite3_bind_int64(statement, 1, row * factor % MODULUS);
        sqlite3_bind_int(statement, 2, row);
        // The condition a <> 0 is therefore true for every row, and all of them are written.
        sqlite3_bind_int(statement, 3, 0);
        sqlite3_step(statement);
        // A statement must be reset before it can take new values and run again.
        sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
}

class Engine : public RunningSession {
public:
    // The scripts are compiled first, with the application already named because they use its
    // global ds. Then the application starts, the transaction connects to an empty database, and
    // the table is filled and committed before any step can read it.
    explicit Engine(int32_t rows) {
        std::vector<OB_ENTRY_SOURCE> entries = {
            {u"bench.apl", shr_from_utf8(APPLICATION)}, source(PREPARE, rows), source(RETRIEVE, rows)};
        for (const Step& step : STEPS)
            entries.push_back(source(step, rows));
        ob_set_default_appl(ctx, library(), u"bench");
        if (!ob_compile_sources(ctx, library(), entries))
            throw std::runtime_error(shr_to_utf8(ob_cm_error_report(ctx)));
        start_application(u"bench");
        OB_OBJECT* sqlca = default_transaction(ctx);
        set_default_login(ctx, empty_database("sqlite"));
        rtdb_start(ctx, sqlca);
        rtdb_executeimmed(ctx, TABLE, sqlca);
        // A recursive query counts from 1 to the number of rows, and FILLING makes one row of the
        // table from each number, all in a single statement.
        const std::u16string numbers =
            u"with recursive n (i) as (select 1 union all select i + 1 from n where i < " +
            db_to_text(int64_t{rows}) + u")";
        rtdb_executeimmed(ctx, (numbers + FILLING).c_str(), sqlca);
        rtdb_commit(ctx, sqlca);
    }

    // This is the handle of the session's own connection, so the C code and the scripts work with
    // the same cache of pages. The connection owns it, and callers must not close it.
    sqlite3* database() {
        DBI_CONNECTION* connection = rtdb_transaction_find(ctx, default_transaction(ctx))->connection.get();
        return reinterpret_cast<sqlite3*>(shr_db_handle(connection, DBI_CONNECTION_HANDLE));
    }

    // It must not be inlined, or the tool would find no function to switch on at. measure_step()
    // sends only the chosen step through here and the preparation through time(), which keeps that
    // out of the count.
    [[gnu::noinline]] double count(const Step& step) { return time(step); } // This name is for tools.

    double time(const Step& step) {
        const std::u16string name = u"f_" + shr_from_utf8(step.name);
        const uint32_t group = ob_group_reference(ctx, nullptr, name.c_str(), classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, name.c_str());
        auto* function = ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key));
        OBDATA done = {};
        // Only the call is timed, as the function has been looked up before.
        const double taken =
            milliseconds([&] { function->invokeDynamic(ctx, nullptr, 0, name.c_str(), 0, nullptr, &done); });
        // A step fails by an exception or by a negative result. One that doesn't set `done`
        // returns 0 and passes.
        if (ctx->pending_exception || static_cast<int32_t>(done.value) < 0)
            throw std::runtime_error(std::string(step.name) + " has failed");
        return taken;
    }

private:
    // Besides the loop variable and the two limits a script gets a number and a text to fetch
    // into. The name f_STEP is the one that time() looks up.
    static OB_ENTRY_SOURCE source(const Step& step, int32_t rows) {
        const std::string name = std::string("f_") + step.name;
        return {
            shr_from_utf8(name + ".fun"),
            shr_from_utf8("global type " + name + " from function_object\nend type\nglobal function long " +
                          name + " ();\nlong row, done, rows = " + std::to_string(rows) +
                          ", updated = " + std::to_string(UPDATED_ROWS) + "\ndouble number\nstring text\n" +
                          step.script + "\nreturn done\nend function\n")};
    }
};

void measure_step(std::string_view name, int32_t rows) {
    // The folder is declared first, so it is removed only after the engine has let go of the
    // database in it.
    const WorkingFolder folder;
    Engine engine(rows);
    for (const Step& step : {PREPARE, RETRIEVE})
        engine.time(step);
    // Only the steps of the table can be chosen: "prepare" and "retrieve" run in any case, and
    // asking for them throws.
    const Step* step = std::ranges::find(STEPS, name, &Step::name);
    if (step == std::end(STEPS))
        throw std::runtime_error("There is no such step");
    std::printf("%-14s%10.1f ms\n", step->name, engine.count(*step));
}

void measure(int32_t rows) {
    const WorkingFolder folder;
    Engine engine(rows);
    engine.time(PREPARE);
    // The first fetch gives the size of the data and also brings the pages into memory. The timed
    // one after it and the Retrieve then start alike.
    const size_t data = fetch_in_c(engine.database()).size();
    const double in_c = milliseconds([&] { fetch_in_c(engine.database()); });
    // Taken just before the Retrieve, so the difference afterwards is what the rows added to the
    // heap.
    const int64_t before = bytes_in_use();
    const double retrieved = engine.time(RETRIEVE);
    std::printf("%d rows\n%-14s%10.1f ms, %.2f times C\n", rows, RETRIEVE.name, retrieved, retrieved / in_c);
    std::printf("%-14s%10.2f times the data, with the room kept for more\n", "memory",
                static_cast<double>(bytes_in_use() - before) / data);
    // The first round changes the values, and the second puts back those that the DataStore has
    // fetched, so its own Update later meets the rows as it knows them.
    for (const int64_t factor : {OTHER_FACTOR, FACTOR}) // Later updates find the pages in memory and journal.
        update_in_c(engine.database(), factor);
    for (const Step& step : STEPS) {
        // The steps run one after another on the same DataStore. 5 ms for 10'000 rows print as 5 *
        // 1e6 / 10'000 = 500 ns for each.
        const double taken = engine.time(step);
        if (step.is_for_each_row)
            std::printf("%-14s%10.1f ns for each\n", step.name, taken * 1e6 / rows);
        else
            std::printf("%-14s%10.1f ms\n", step.name, taken);
    }
    // The same rows as in update_10000, which has just run, so the two last lines can be compared.
    std::printf("%-14s%10.1f ms\n", "the same in C",
                milliseconds([&] { update_in_c(engine.database(), FACTOR); }));
}

} // namespace

int main(int count, char** arguments) try {
    // With a step only that one is measured, in a million rows unless the second argument says
    // otherwise. A count that isn't a number throws in stoi() and ends with exit code 1.
    if (count > 1) {
        measure_step(arguments[1], count > 2 ? std::stoi(arguments[2]) : 1'000'000);
        return 0;
    }
    // Each size gets its own folder, session and database, so nothing is carried over from the
    // small run to the large one.
    measure(10'000);
    measure(1'000'000);
} catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
