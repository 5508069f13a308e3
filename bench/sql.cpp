// Embedded SQL beside the same work in C, on the very connection that the script has: the time of one
// statement, the best of some runs that take turns. Then the memory that a million statements leave.
//
//     bench.sql [sqlite|server [WORK [ROWS]]]
//
// One work with few rows is for counting instructions, of the script or of "*with_sqlite*":
//
//     valgrind --tool=callgrind --toggle-collect="*Engine::run*" bench.sql sqlite fetch 2000
#include "classes/instances/obrtclass.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompile.h"
#include "h/rtdb.h"
#include "support/default_transaction.h"
#include "support/running_session.h"
#include "support/test_database.h"
#include "support/working_folder.h"

#include <malloc.h>
#include <sql.h>
#include <sqlext.h>
#include <sqlite3.h>

#include <cmath>
#include <map>

namespace {

// The size of the table and the number of rows that a run must handle, for C and scripts alike.
// The third argument of the program replaces it before the first measurement.
int32_t rows = 100'000;

// Each script counts the rows that it has written or read. The letters say what its statement in C binds and
// reads, in that order: k(ey), a(mount), r(ate), n(ame), t(own).
struct Work {
    const char *name, *script, *statement, *inputs, *outputs;
    // One execution returns the whole table instead of the row of one key. So "fetch" runs its
    // statement once for 100,000 rows, and "select" runs its own 100,000 times for one row each.
    bool reads_all = false;
};
// A script uses the variables that Engine declares around it, and must bring `done` to exactly
// `rows`, or measure() throws. So in "fetch" the last, empty fetch must add nothing. Since
// measure() makes a new table for each run, no work depends on the one before it.
constexpr Work WORKS[] = {
    {"insert",
     R"(for id = 1 to rows
            insert into t values (:id, :amount, :rate, :name, :town);
            done += sqlca.sqlnrows
        next)",
     "insert into t values (?, ?, ?, ?, ?)", "karnt", ""},
    {"fetch",
     R"(declare c cursor for select id, amount, rate, name, town from t;
        open c;
        do
            fetch c into :id, :amount, :rate, :name, :town;
            done += sqlca.sqlnrows
        loop while sqlca.sqlcode = 0
        close c;)",
     "select id, amount, rate, name, town from t", "", "karnt", true},
    {"select",
     R"(for key = 1 to rows
            select id, amount, rate, name, town into :id, :amount, :rate, :name, :town from t where id = :key;
            done += sqlca.sqlnrows
        next)",
     "select id, amount, rate, name, town from t where id = ?", "k", "karnt"},
    {"number",
     R"(for key = 1 to rows
            select amount into :amount from t where id = :key;
            done += sqlca.sqlnrows
        next)",
     "select amount from t where id = ?", "k", "a"},
    {"lookup",
     R"(declare c cursor for select amount, name from t where id = :key;
        for key = 1 to rows
            open c;
            fetch c into :amount, :name;
            done += sqlca.sqlnrows
            close c;
        next)",
     "select amount, name from t where id = ?", "k", "an"},
    {"update",
     R"(for key = 1 to rows
            update t set amount = :amount, name = :name where id = :key;
            done += sqlca.sqlnrows
        next)",
     "update t set amount = ?, name = ? where id = ?", "ank", ""},
    {"dynamic",
     R"(for key = 1 to rows
            prepare sqlsa from 'update t set amount = ?, name = ? where id = ?';
            execute sqlsa using :amount, :name, :key;
            done += sqlca.sqlnrows
        next)",
     "update t set amount = ?, name = ? where id = ?", "ank", ""},
    {"delete",
     R"(for key = 1 to rows
            delete from t where id = :key;
            done += sqlca.sqlnrows
        next)",
     "delete from t where id = ?", "k", ""},
};

// The values are those of the variables in the scripts and of fill_table(), so both sides move the
// same data. The arrays have room for the 39 characters of a column and the terminating zero.
struct Row {
    int32_t key = 0, amount = 12345;
    double rate = 0.25;
    char name[40] = "Ada Example", town[40] = "Somewhere by the Sea";
};

// --- In C --------------------------------------------------------------------------------------------------

void bind(sqlite3_stmt* statement, const char* fields, const Row& row) {
    // Parameters count from 1. For "ank" the amount goes to 1, the name to 2 and the key to 3, the
    // order of the question marks in the update.
    for (int number = 1; *fields; ++number) {
        switch (*fields++) {
        case 'k': sqlite3_bind_int(statement, number, row.key); break;
        case 'a': sqlite3_bind_int(statement, number, row.amount); break;
        case 'r': sqlite3_bind_double(statement, number, row.rate); break;
        // SQLITE_STATIC makes SQLite keep the pointer instead of a copy, so `row` has to stay
        // alive and in place until the statement has run.
        case 'n': sqlite3_bind_text(statement, number, row.name, -1, SQLITE_STATIC); break;
        default: sqlite3_bind_text(statement, number, row.town, -1, SQLITE_STATIC);
        }
    }
}

void read(sqlite3_stmt* statement, const char* fields, Row& row) {
    const auto text = [&](int column) {
        return reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
    };
    // Columns count from 0, unlike parameters: "an" reads the amount from 0 and the name from 1.
    for (int column = 0; *fields; ++column) {
        switch (*fields++) {
        case 'k': row.key = sqlite3_column_int(statement, column); break;
        case 'a': row.amount = sqlite3_column_int(statement, column); break;
        case 'r': row.rate = sqlite3_column_double(statement, column); break;
        // The text has to be copied, because SQLite's pointer is good only until the next step or
        // reset.
        case 'n': strcpy(row.name, text(column)); break;
        default: strcpy(row.town, text(column));
        }
    }
}

// Kept out of line so that callgrind can find it by name. The statement is prepared once, and then
// bound, stepped and reset for each key.
[[gnu::noinline]] int32_t with_sqlite(uintptr_t handle, const Work& work) {
    auto* connection = reinterpret_cast<sqlite3*>(handle);
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(connection, work.statement, -1, &statement, nullptr);
    Row row;
    int32_t done = 0;
    for (int32_t key = 1; key <= (work.reads_all ? 1 : rows); ++key) {
        row.key = key;
        bind(statement, work.inputs, row);
        int result;
        // For a reading work each row counts, so a key that isn't there adds nothing.
        for (; (result = sqlite3_step(statement)) == SQLITE_ROW; ++done)
            read(statement, work.outputs, row);
        // A writing work has no rows to step through and counts one for each execution that ends
        // well. For a reading work the end adds nothing, since its rows are already counted.
        done += result == SQLITE_DONE && !*work.outputs;
        // SQLite refuses to bind to a statement that has been stepped and not reset, so the next
        // key would not get in.
        sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    return done;
}

// The counterpart of with_sqlite() for the server. ODBC binds addresses instead of values, so
// binding happens once, before the loop.
int32_t with_odbc(uintptr_t handle, const Work& work) {
    SQLHSTMT statement;
    SQLAllocHandle(SQL_HANDLE_STMT, reinterpret_cast<SQLHDBC>(handle), &statement);
    // SQLPrepare takes a pointer to characters that aren't const, hence the copy.
    std::string text = work.statement;
    SQLPrepare(statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS);
    Row row;
    // Gives each letter its C type, its SQL type and its place in `row`. The driver reads and
    // writes these places during each execution and fetch, so `row` must not move while the
    // statement is in use.
    const std::map<char, std::tuple<SQLSMALLINT, SQLSMALLINT, void*>> fields = {
        {'k', {SQL_C_SLONG, SQL_INTEGER, &row.key}},
        {'a', {SQL_C_SLONG, SQL_INTEGER, &row.amount}},
        {'r', {SQL_C_DOUBLE, SQL_DOUBLE, &row.rate}},
        {'n', {SQL_C_CHAR, SQL_VARCHAR, row.name}},
        {'t', {SQL_C_CHAR, SQL_VARCHAR, row.town}}};
    // The size matters for the two texts alone; ODBC ignores it for integers and doubles. The null
    // pointer at the end says that no value is null and that texts end with a zero.
    for (SQLUSMALLINT number = 1; const char field : std::string_view(work.inputs)) {
        const auto& [c_type, sql_type, place] = fields.at(field);
        SQLBindParameter(statement, number++, SQL_PARAM_INPUT, c_type, sql_type, sizeof row.name, 0, place, 0,
                         nullptr);
    }
    // Columns count from 1 here, too. Each SQLFetch then puts its values straight into `row`, and
    // the size keeps a text within its 40 bytes.
    for (SQLUSMALLINT number = 1; const char field : std::string_view(work.outputs)) {
        const auto& [c_type, sql_type, place] = fields.at(field);
        SQLBindCol(statement, number++, c_type, place, sizeof row.name, nullptr);
    }
    int32_t done = 0;
    for (int32_t key = 1; key <= (work.reads_all ? 1 : rows); ++key) {
        // Changing the bound variable is enough to give the next execution its key.
        row.key = key;
        const bool has_run = SQLExecute(statement) == SQL_SUCCESS;
        done += has_run && !*work.outputs;
        // A statement without outputs has no result set, so the fetch isn't even tried.
        while (*work.outputs && SQLFetch(statement) == SQL_SUCCESS)
            ++done;
        // Closes the cursor but keeps the prepared statement and its bindings. With the cursor
        // still open the next SQLExecute would fail.
        SQLFreeStmt(statement, SQL_CLOSE);
    }
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    return done;
}

// --- In scripts --------------------------------------------------------------------------------------------

class Engine : public RunningSession {
public:
    explicit Engine(const std::string& database) {
        std::vector<OB_ENTRY_SOURCE> entries;
        // Each work becomes a global function of its own, such as f_insert, with the same
        // parameter, variables and return around its script. All are compiled together.
        for (const Work& work : WORKS) {
            const std::string name = std::string("f_") + work.name;
            entries.push_back(
                {shr_from_utf8(name + ".fun"),
                 shr_from_utf8("global type " + name +
                               " from function_object\nend type\nglobal function long " + name +
                               " (long rows);\nlong id, key, done, amount = 12345\ndouble rate = 0.25\n" +
                               "string name = 'Ada Example', town = 'Somewhere by the Sea'\n" + work.script +
                               "\nreturn done\nend function\n")});
        }
        ob_set_default_appl(ctx, u"kxvm126.dll", DEFAULT_APPLICATION);
        if (!ob_compile_sources(ctx, library(), entries))
            throw std::runtime_error(shr_to_utf8(ob_cm_error_report(ctx)));
        start_application();
        // The transaction gets its login for an empty database first and is started with it
        // afterwards.
        set_default_login(ctx, empty_database(database));
        rtdb_start(ctx, default_transaction(ctx));
    }

    // The native handle of the script's own connection as a number: a sqlite3 pointer for SQLite
    // and an SQLHDBC for the server. The caller has to choose the function that fits the database.
    uintptr_t handle() {
        return shr_db_handle(rtdb_transaction_find(ctx, default_transaction(ctx))->connection.get(),
                             DBI_CONNECTION_HANDLE);
    }

    // Neither the scripts nor the C functions commit, so the work of the previous turn is ended
    // here before its table is dropped. The primary key lets the works find a row by its id
    // without reading the table.
    void make_table() {
        rtdb_commit(ctx, default_transaction(ctx));
        rtdb_executeimmed(ctx, u"drop table if exists t", default_transaction(ctx));
        rtdb_executeimmed(ctx,
                          u"create table t (id integer primary key, amount integer, rate double precision, "
                          u"name varchar(39), town varchar(39))",
                          default_transaction(ctx));
    }

    // The recursive query counts from 1 to `rows`, so that one statement fills the table: with 3
    // rows, i = 1 and i = 2 each add a successor and 3 ends it. The ids are thus just the keys
    // that the works look for.
    void fill_table() {
        const std::u16string numbers =
            u"insert into t with recursive n (i) as (select 1 union all select i + 1 from n where i < " +
            db_to_text(int64_t{rows}) +
            u") select i, 12345, 0.25, 'Ada Example', 'Somewhere by the Sea' from n";
        rtdb_executeimmed(ctx, numbers.c_str(), default_transaction(ctx));
    }

    // Out of line for callgrind, like with_sqlite(). The function is looked up by name in each
    // call, which the measured time includes, but once for all rows.
    [[gnu::noinline]] int32_t run(const Work& work) {
        const std::u16string name = u"f_" + shr_from_utf8(work.name);
        const uint32_t group = ob_group_reference(ctx, nullptr, name.c_str(), classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, name.c_str());
        OBDATA count = ob_node(static_cast<uint32_t>(rows), OB_NEW_LONG, OB_LONG), done;
        ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key))
            ->invokeDynamic(ctx, nullptr, 0, name.c_str(), 1, &count, &done);
        return static_cast<int32_t>(done.value);
    }
};

void measure(const std::string& database, std::string_view chosen) {
    constexpr int RUNS = 3, STATEMENTS = 1'000'000;
    const WorkingFolder folder;
    Engine engine(database);
    for (const Work& work : WORKS) {
        if (!chosen.empty() && work.name != chosen)
            continue;
        // Index 0 is for C and 1 for the script. Starting from infinity, the first time always
        // counts as the best.
        double best[2] = {HUGE_VAL, HUGE_VAL};
        // Six turns: C has 0, 2 and 4, the script 1, 3 and 5. Taking turns spreads a slow phase of
        // the machine over both.
        for (int turn = 0; turn < 2 * RUNS; ++turn) {
            // Each turn starts from a fresh table, made before the clock starts. "insert" needs it
            // empty, as its ids would otherwise collide with the primary key.
            engine.make_table();
            if (work.name != std::string_view("insert"))
                engine.fill_table();
            const auto start = std::chrono::steady_clock::now();
            const int32_t done = turn % 2               ? engine.run(work)
                                 : database == "sqlite" ? with_sqlite(engine.handle(), work)
                                                        : with_odbc(engine.handle(), work);
            const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
            // A side that failed early would look fast, so a wrong count ends the program instead
            // of giving a time.
            if (done != rows)
                throw std::runtime_error(std::string(work.name) + " has missed rows");
            // Nanoseconds for each row: 50 ms for 100,000 rows are 500.
            best[turn % 2] = std::min(best[turn % 2], time.count() / rows);
        }
        std::printf("%-8s%-8s%10.0f%10.0f%10.2f\n", database.c_str(), work.name, best[1], best[0],
                    best[1] / best[0]);
    }
    if (!chosen.empty())
        return;
    // "delete" was the last work and has left the table empty, while "select" must find its rows.
    engine.make_table();
    engine.fill_table();
    // Taken after the table has been filled, so that only what the runs leave behind is counted.
    const auto before = static_cast<int64_t>(mallinfo2().uordblks);
    // With 100,000 rows these are ten runs. A number of rows that doesn't divide the million would
    // round the runs up.
    for (int32_t done = 0; done < STATEMENTS; done += rows)
        engine.run(*std::ranges::find(WORKS, std::string_view("select"), &Work::name));
    std::printf("%-8sa million statements leave %ld bytes\n", database.c_str(),
                static_cast<int64_t>(mallinfo2().uordblks) - before);
}

} // namespace

int main(int count, char** arguments) try {
    const std::vector<std::string> chosen(arguments + 1, arguments + count);
    // A text that isn't a number makes std::stoi throw, which ends in the handler below with a
    // message and the exit code 1.
    if (chosen.size() > 2)
        rows = std::stoi(chosen[2]);
    std::printf("%-16s%10s%10s%10s\n", "ns for each", "script", "C", "script/C");
    // Without arguments both databases are measured, one after the other.
    for (const std::string database : {"sqlite", "server"}) {
        if (chosen.empty() || chosen[0] == database)
            measure(database, chosen.size() > 1 ? chosen[1] : "");
    }
} catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
