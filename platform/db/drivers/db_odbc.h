// ODBC 3 through the system's driver manager: any server. What is one server's own derives from this.
#pragma once

#include "db/drivers/db_library.h"

#include <sql.h>
#include <sqlext.h>

#include <utility>

// clang-format off
#define ODBC_FUNCTIONS(X) \
    X(SQLAllocHandle) X(SQLBindParameter) X(SQLColAttributeW) X(SQLDataSourcesW) X(SQLDescribeColW) \
    X(SQLDescribeParam) X(SQLDisconnect) X(SQLDriverConnectW) X(SQLDriversW) X(SQLEndTran) \
    X(SQLExecDirectW) X(SQLExecute) X(SQLFetch) X(SQLFreeHandle) X(SQLFreeStmt) X(SQLGetConnectAttrW) \
    X(SQLGetData) X(SQLGetDiagRecW) X(SQLGetInfoW) X(SQLMoreResults) X(SQLNumResultCols) X(SQLPrepareW) \
    X(SQLRowCount) X(SQLSetConnectAttrW) X(SQLSetCursorNameW) X(SQLSetEnvAttr) X(SQLSetStmtAttrW)
// clang-format on

struct Odbc {
    DbLibrary library{u"libodbc.so.2"};
    ODBC_FUNCTIONS(DB_FUNCTION_POINTER)
};
const Odbc& odbc();

constexpr SQLSMALLINT ODBC_NAME_ROOM = 256;

// The functions take their texts as changeable, and change none that they only read.
inline SQLWCHAR* odbc_text(const char16_t* text) {
    static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}

inline SQLPOINTER odbc_number(uintptr_t attribute) {
    return reinterpret_cast<SQLPOINTER>(attribute);
}

class OdbcHandle {
public:
    OdbcHandle(SQLSMALLINT type, const OdbcHandle* parent);
    OdbcHandle(const OdbcHandle&) = delete;
    OdbcHandle& operator=(const OdbcHandle&) = delete;
    ~OdbcHandle();

    operator SQLHANDLE() const { return handle_; }

    // Throws the error of a call on this handle. A notice is a success, and only SQL_NO_DATA gives false.
    bool check(SQLRETURN result) const {
        if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA)
            throw error();
        return result != SQL_NO_DATA;
    }

private:
    DbError error() const;

    SQLSMALLINT type_;
    SQLHANDLE handle_ = SQL_NULL_HANDLE;
};

// A login at a server.
class OdbcConnection : public OdbcHandle {
public:
    OdbcConnection(const DBI_LOGIN& login, const DbOptions& options);
    ~OdbcConnection();

    std::u16string dbms_name() const;
};

class OdbcSession : public DbSession {
public:
    explicit OdbcSession(std::unique_ptr<OdbcConnection> connection);

    DbStatementPtr prepare(std::u16string_view text) override;
    DbStatementPtr prepare_procedure(std::u16string_view name, std::u16string_view arguments) override;
    void call(std::u16string_view name, DBI_PARAMS& parameters, DBI_COLUMN* result) override;

    void begin() override { set_autocommit(false); }
    void commit() override;
    void rollback() override;
    bool has_work() const override { return has_worked_; }
    bool was_taken_back() const override { return taken_back_; }
    bool in_transaction() const { return !autocommit_; }

    void set_timeout(std::optional<uint32_t> seconds) override { timeout_ = seconds.value_or(0); }
    uint32_t timeout() const { return timeout_; }
    bool is_lost() noexcept override;
    void check_server() override;
    bool renew() override { return !is_altered_; }
    uintptr_t handle(uint32_t kind) noexcept override;
    const OdbcHandle& connection() const { return *connection_; }

    // Gives the marker for a value of that type, where the driver doesn't tell the server the type itself.
    virtual std::u16string_view marker(SQLSMALLINT) const { return u"?"; }

    // False for the size by which the driver describes a decimal that may have any number of places.
    virtual bool limits_places(SQLULEN /*size*/, SQLSMALLINT /*scale*/) const { return true; }

    // The driver gives identifiers in capitals, which the server itself writes as texts in small letters.
    virtual bool lowers_guids() const { return false; }

    // The driver damages texts in UTF-16, but passes them on as they are in UTF-8.
    virtual bool passes_utf8() const { return false; }

    // The driver misses the end of a text that ends with a letter.
    virtual bool misses_ends() const { return false; }

    // As text a boolean suits both boolean and integer columns.
    virtual SQLSMALLINT boolean_type() const { return SQL_WVARCHAR; }

    // A statement with more values would crash the driver or break the connection.
    virtual uint16_t most_values() const { return INT16_MAX; }

    // Is called before a statement runs, which may be a script's own SAVEPOINT.
    virtual void before_run(bool /*is_savepoint*/) {}

    // Tells whether a text may be run without being prepared first.
    virtual bool runs_texts_directly() const { return true; }

    // The driver crashes when it is asked for further results of this CREATE.
    virtual bool has_one_result(std::u16string_view) const { return false; }

    // Is called when a statement or its reading has failed, which may have cost more than that statement.
    virtual void after_failure(const DbError& error) { taken_back_ |= has_worked_ && error.ends_transaction; }

    // A text may have begun or ended a transaction itself. With AutoCommit nobody asks for the last any more
    // when one has begun another.
    void note_work(bool has_begun, bool has_ended) {
        if (has_begun && !in_transaction())
            forgotten_rollbacks_ += std::exchange(taken_back_, false);
        taken_back_ &= !has_ended;
        has_worked_ = !has_ended && (has_begun || has_worked_ || in_transaction());
    }
    void note_row() { has_read_ = true; }
    void note_alteration() { is_altered_ = true; }

protected:
    bool has_worked_ = false; // The transaction has something to lose.
    bool has_read_ = false;   // A row was read since the last statement.
    bool taken_back_ = false; // There is no more of the transaction, and nobody has been told.

private:
    void set_autocommit(bool on);
    void end_transaction(SQLSMALLINT how);

    std::unique_ptr<OdbcConnection> connection_;
    bool autocommit_ = true;
    uint32_t timeout_ = 0;
    bool is_altered_ = false; // A statement may have changed the session itself.
};

class OdbcStatement final : public DbStatement {
public:
    OdbcStatement(OdbcSession& session, std::u16string_view text);

    void bind(std::span<const DBI_PARAM> parameters) override { bind_for_call(parameters, false); }
    // The first parameter may stand for the result of a function, which only comes back.
    void bind_for_call(std::span<const DBI_PARAM> parameters, bool first_is_result);
    void run() override;
    void finish() noexcept override;

    const DBI_DESCRIPTIONS& columns() override;
    DBI_DESCRIPTIONS columns_with_origins() override;
    std::u16string type_name(size_t column) { return attribute(column, SQL_DESC_TYPE_NAME); }

    bool next_row() override;
    DbValue value(size_t column) override;
    bool next_set() override;

    int64_t changed_rows() override { return changed_rows_; }
    void name_cursor(std::u16string_view name) override;

    // Gives what came back for an `out` parameter, once all sets of rows have been passed.
    DbValue output(size_t parameter) const;

private:
    struct Bound {
        SQLSMALLINT c_type, sql_type;
        bool is_real;
        SQLULEN size;
        SQLSMALLINT scale;
        std::string bytes;
        SQLLEN length;
    };

    Bound bound_form(const DBI_PARAM& parameter) const;
    std::u16string typed_text() const;
    void prepare();
    void describe();
    void describe_nothing();
    bool find_rows();
    std::u16string attribute(size_t column, SQLUSMALLINT field);
    bool is_unsigned(size_t column) const;
    template <class Units>
    std::optional<Units> read(size_t column, SQLSMALLINT c_type);

    const Odbc& api_ = odbc();
    OdbcSession& session_;
    OdbcHandle handle_;
    std::u16string text_;
    std::vector<Bound> bound_;
    std::optional<DBI_DESCRIPTIONS> columns_;
    std::vector<bool> is_lowered_; // There is one for each column.
    bool prepared_ = false;        // The server has it, for the types that are bound now.
    bool has_run_ = false;
    bool has_several_sets_ = false;
    bool has_found_nothing_ = false; // Then a change has no rows to fetch, also with RETURNING.
    uint32_t timeout_ = 0;
    int64_t changed_rows_ = 0;
};

std::unique_ptr<DbSession> db_mariadb_session(std::unique_ptr<OdbcConnection> connection);
// A login whose settings can't be made again serves only one client of a pool.
std::unique_ptr<DbSession> db_postgres_session(std::unique_ptr<OdbcConnection> connection, bool in_parts,
                                               bool has_unlisted_settings);
