// Embedded SQL beside the same work in C, on the very connection that the script has: the time of one
// statement, the best of some runs that take turns. Then the memory that a million statements leave.
//
//     bench.sql [sqlite] [server]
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

namespace {

constexpr int32_t ROWS = 100'000;
constexpr char INSERT[] = "insert into t values (?, ?, ?, ?, ?)";
constexpr char FETCH[] = "select id, amount, rate, name, town from t";
constexpr char SELECT[] = "select id, amount, rate, name, town from t where id = ?";

// Each script counts the rows that it has written or read.
constexpr std::pair<const char*, const char*> SCRIPTS[] = {
    {"insert", R"(for id = 1 to rows
                      insert into t values (:id, :amount, :rate, :name, :town);
                      done += sqlca.sqlnrows
                  next)"},
    {"fetch", R"(declare c cursor for select id, amount, rate, name, town from t;
                 open c;
                 do
                     fetch c into :id, :amount, :rate, :name, :town;
                     done += sqlca.sqlnrows
                 loop while sqlca.sqlcode = 0
                 close c;)"},
    {"select", R"(for key = 1 to rows
                      select id, amount, rate, name, town into :id, :amount, :rate, :name, :town
                          from t where id = :key;
                      done += sqlca.sqlnrows
                  next)"},
};

struct Row {
    int32_t id = 0, amount = 12345;
    double rate = 0.25;
    char name[40] = "Ada Example", town[40] = "Somewhere by the Sea";
};

// --- In C --------------------------------------------------------------------------------------------------

int32_t with_sqlite(uintptr_t handle, std::string_view work) {
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(reinterpret_cast<sqlite3*>(handle),
                       work == "insert"  ? INSERT
                       : work == "fetch" ? FETCH
                                         : SELECT,
                       -1, &statement, nullptr);
    Row row;
    int32_t done = 0;
    for (int32_t key = 1; key <= (work == "fetch" ? 1 : ROWS); ++key) {
        if (work != "fetch")
            sqlite3_bind_int(statement, 1, key);
        if (work == "insert") {
            sqlite3_bind_int(statement, 2, row.amount);
            sqlite3_bind_double(statement, 3, row.rate);
            sqlite3_bind_text(statement, 4, row.name, -1, SQLITE_STATIC);
            sqlite3_bind_text(statement, 5, row.town, -1, SQLITE_STATIC);
            done += sqlite3_step(statement) == SQLITE_DONE;
        }
        for (; work != "insert" && sqlite3_step(statement) == SQLITE_ROW; ++done) {
            row.id = sqlite3_column_int(statement, 0);
            row.amount = sqlite3_column_int(statement, 1);
            row.rate = sqlite3_column_double(statement, 2);
            strcpy(row.name, reinterpret_cast<const char*>(sqlite3_column_text(statement, 3)));
            strcpy(row.town, reinterpret_cast<const char*>(sqlite3_column_text(statement, 4)));
        }
        sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    return done;
}

int32_t with_odbc(uintptr_t handle, std::string_view work) {
    SQLHSTMT statement;
    SQLAllocHandle(SQL_HANDLE_STMT, reinterpret_cast<SQLHDBC>(handle), &statement);
    std::string text = work == "insert" ? INSERT : work == "fetch" ? FETCH : SELECT;
    SQLPrepare(statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS);
    Row row;
    const std::tuple<SQLSMALLINT, SQLSMALLINT, void*> columns[] = {{SQL_C_SLONG, SQL_INTEGER, &row.id},
                                                                   {SQL_C_SLONG, SQL_INTEGER, &row.amount},
                                                                   {SQL_C_DOUBLE, SQL_DOUBLE, &row.rate},
                                                                   {SQL_C_CHAR, SQL_VARCHAR, row.name},
                                                                   {SQL_C_CHAR, SQL_VARCHAR, row.town}};
    for (SQLUSMALLINT number = 1; const auto& [c_type, sql_type, place] : columns) {
        if (number <= std::ranges::count(text, '?'))
            SQLBindParameter(statement, number, SQL_PARAM_INPUT, c_type, sql_type, sizeof row.name, 0, place,
                             0, nullptr);
        if (work != "insert")
            SQLBindCol(statement, number, c_type, place, sizeof row.name, nullptr);
        ++number;
    }
    int32_t done = 0;
    for (int32_t key = 1; key <= (work == "fetch" ? 1 : ROWS); ++key) {
        row.id = key;
        const bool has_run = SQLExecute(statement) == SQL_SUCCESS;
        done += has_run && work == "insert";
        while (work != "insert" && SQLFetch(statement) == SQL_SUCCESS)
            ++done;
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
        for (const auto& [work, body] : SCRIPTS) {
            const std::string name = std::string("f_") + work;
            entries.push_back(
                {shr_from_utf8(name + ".fun"),
                 shr_from_utf8("global type " + name +
                               " from function_object\nend type\nglobal function long " + name +
                               " (long rows);\nlong id, key, done, amount = 12345\ndouble rate = 0.25\n" +
                               "string name = 'Ada Example', town = 'Somewhere by the Sea'\n" + body +
                               "\nreturn done\nend function\n")});
        }
        ob_set_default_appl(ctx, u"kxvm126.dll", DEFAULT_APPLICATION);
        if (!ob_compile_sources(ctx, library(), entries))
            throw std::runtime_error(shr_to_utf8(ob_cm_error_report(ctx)));
        start_application();
        set_default_login(ctx, empty_database(database));
        rtdb_start(ctx, default_transaction(ctx));
    }

    uintptr_t handle() {
        return shr_db_handle(rtdb_transaction_find(ctx, default_transaction(ctx))->connection.get(),
                             DBI_CONNECTION_HANDLE);
    }

    void make_table() {
        rtdb_commit(ctx, default_transaction(ctx));
        rtdb_executeimmed(ctx, u"drop table if exists t", default_transaction(ctx));
        rtdb_executeimmed(ctx,
                          u"create table t (id integer primary key, amount integer, rate double precision, "
                          u"name varchar(39), town varchar(39))",
                          default_transaction(ctx));
    }

    int32_t run(std::string_view work) {
        const std::u16string name = u"f_" + shr_from_utf8(work);
        const uint32_t group = ob_group_reference(ctx, nullptr, name.c_str(), classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, name.c_str());
        OBDATA rows = ob_node(static_cast<uint32_t>(ROWS), OB_NEW_LONG, OB_LONG), done;
        ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key))
            ->invokeDynamic(ctx, nullptr, 0, name.c_str(), 1, &rows, &done);
        return static_cast<int32_t>(done.value);
    }
};

void measure(const std::string& database) {
    constexpr int RUNS = 3, ROUNDS_FOR_A_MILLION = 10;
    const WorkingFolder folder;
    Engine engine(database);
    for (const auto& script : SCRIPTS) {
        const std::string_view work = script.first;
        double best[2] = {HUGE_VAL, HUGE_VAL};
        for (int turn = 0; turn < 2 * RUNS; ++turn) {
            if (work == "insert")
                engine.make_table();
            const auto start = std::chrono::steady_clock::now();
            const int32_t done = turn % 2               ? engine.run(work)
                                 : database == "sqlite" ? with_sqlite(engine.handle(), work)
                                                        : with_odbc(engine.handle(), work);
            const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
            if (done != ROWS)
                throw std::runtime_error(std::string(work) + " has missed rows");
            best[turn % 2] = std::min(best[turn % 2], time.count() / ROWS);
        }
        std::printf("%-8s%-8s%10.0f%10.0f%10.2f\n", database.c_str(), script.first, best[1], best[0],
                    best[1] / best[0]);
    }
    const auto before = static_cast<int64_t>(mallinfo2().uordblks);
    for (int round = 0; round < ROUNDS_FOR_A_MILLION; ++round)
        engine.run("select");
    std::printf("%-8sa million statements leave %ld bytes\n", database.c_str(),
                static_cast<int64_t>(mallinfo2().uordblks) - before);
}

} // namespace

int main(int count, char** arguments) try {
    std::vector<std::string> databases(arguments + 1, arguments + count);
    if (databases.empty())
        databases = {"sqlite", "server"};
    std::printf("%-16s%10s%10s%10s\n", "ns for each", "script", "C", "script/C");
    std::ranges::for_each(databases, measure);
} catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
