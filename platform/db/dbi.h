// The database interface: connections, statements and rows, alike for all drivers. README.md shows the order
// of the calls.
//
// Calls report through the connection's status. Those that reach the database set it anew; ending, freeing,
// counting and the commands that only ask leave it alone. A connection and its statement connections are used
// by one thread at a time.
#pragma once

#include "db/db_value.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

class DbLink;
class DbChannel;

// --- Records -----------------------------------------------------------------------------------------------

constexpr int32_t DBI_FAILED = -1;        // This is the SQL code of every error.
constexpr int32_t DBI_NO_MORE_ROWS = 100; // Both codes are this.
constexpr int32_t DBI_OWN_ERROR = 999;    // This is the database code of an error that no database reported.
constexpr int32_t DBI_CANCELLED = -2;     // This database code is left to clients.

struct DBI_STATUS {
    int32_t db_code = 0; // An error's is never 0, DBI_NO_MORE_ROWS or DBI_CANCELLED.
    int32_t sql_code = 0;
    std::u16string text;

    bool succeeded() const { return db_code == 0; }
    bool failed() const { return sql_code == DBI_FAILED; }
};

// A text that is wiped when it goes.
struct DbSecret : std::u16string {
    DbSecret(std::u16string_view text = {}) : std::u16string(text) {}
    DbSecret(const DbSecret&) = default;
    DbSecret& operator=(const DbSecret&) = default;
    ~DbSecret();
};

constexpr uint32_t DBI_FREE_LIBRARIES = 0x1000; // Our drivers stay loaded all the same.
constexpr uint32_t DBI_NO_FILES = 0x10000;      // The connection must not read or write files.

struct DBI_LOGIN {
    std::u16string dbms, servername, logid;
    DbSecret logpass, dbparm;
    std::u16string database, userid;
    DbSecret dbpass;
    std::u16string lock;
    uint32_t flags = 0;
};

// A value for a marker of a statement, or an argument of a procedure. A null has its type too.
struct DBI_PARAM {
    DBI_TYPE type = DBI_VARCHAR;
    DbValue value;
    bool boolean = false; // It is DBI_INTEGER, and stands for true or false.
    bool out = false;     // The procedure's value for it replaces the one that was sent.
    bool array = false;   // Its values are the items.
    std::vector<DbValue> items;
};
using DBI_PARAMS = std::vector<DBI_PARAM>;

// A fetch converts the column's value to the type that the caller has put here.
struct DBI_COLUMN {
    DBI_TYPE type = DBI_CHAR;
    DbValue value;

    // A caller who `borrows` may get a text as the driver has it, in UTF-8, and then has no `value`. It is
    // good until the next call for the connection. Without one `text` is null.
    bool borrows = false;
    std::string_view text = {};

    bool exact = false; // A value of which the type would lose something isn't converted, but an error.
};
using DBI_COLUMNS = std::vector<DBI_COLUMN>;

struct DBI_DESCRIPTION {
    DBI_TYPE type = DBI_CHAR;
    std::optional<uint8_t> scale; // Only a decimal may have one.
    bool keeps_doubles = false;   // The column of decimals has room for 15 digits.
    std::u16string name;
    std::u16string table, origin; // Only shr_dbi_describe tells them, and only of a table's own column.
};
using DBI_DESCRIPTIONS = std::vector<DBI_DESCRIPTION>;

// What procedure calls can carry.
struct DBI_CAPABILITIES {
    bool arrays = false;
    bool blobs = false;
    std::optional<uint32_t> most_blob_bytes, most_array_bytes;
};

enum class DBI_EVENT { Notification, Error, Preview };
constexpr int32_t DBI_SERVER_DOWN = 1;

struct DBI_EVENT_ARGUMENTS {
    int32_t code;
    std::u16string_view first, second;
};

struct DBI_CONNECTION;
using DBI_CALLBACK = int32_t (*)(DBI_CONNECTION*, const DBI_EVENT_ARGUMENTS&, DBI_EVENT);

struct DBI_CONNECTION {
    DBI_CONNECTION();
    ~DBI_CONNECTION();

    DBI_STATUS status;
    std::u16string return_data;    // After an INSERT on SQLite this is the new row's id.
    bool more_results = false;     // The fetch that found no more rows has gone on to another set of them.
    DBI_DESCRIPTIONS description;  // shr_dbi_describe fills this.
    DBI_CAPABILITIES capabilities; // DBI_ASK_PROCEDURES fills this.

    // A query on a statement connection that has a name is a cursor: "where current of" can find its row.
    std::u16string statement_name;
    bool only_read = false; // But none will look for it: the cursor's rows needn't be found again.

    DBI_LOGIN login;
    bool connected = false;
    bool commit_on_disconnect = true;
    bool no_transaction_end = false;  // Somebody else ends its transactions.
    bool dquote_literals = false;     // Text literals stand in double quotes.
    DBI_CONNECTION* parent = nullptr; // A statement connection has its main connection here.

    // The layer's one notification is DBI_SERVER_DOWN, once, as the last act of the call that found the
    // connection lost. Errors and previews are the client's to send.
    void* owner = nullptr;
    DBI_CALLBACK callback = nullptr;

    std::shared_ptr<DbLink> link;       // All connections of one login share this.
    std::unique_ptr<DbChannel> channel; // This is the connection's own statement.
};

// --- Connections -------------------------------------------------------------------------------------------

// Ends and frees a connection. A main connection ends the statements of its statement connections, which fail
// from then on, and rolls back what is open.
void shr_dbi_release(DBI_CONNECTION* connection);
void shr_dbi_free(DBI_CONNECTION* connection); // Frees one that isn't connected.

struct DbiRelease {
    void operator()(DBI_CONNECTION* connection) const;
};
using DbiConnectionPtr = std::unique_ptr<DBI_CONNECTION, DbiRelease>;

// Both always give a record, whose status tells whether it is good. The first chooses the driver, and the
// second fails: there are no ADO connections to attach to.
DbiConnectionPtr shr_dbi_connect(std::u16string_view dbms, std::u16string_view servername,
                                 std::u16string_view logid, std::u16string_view logpass,
                                 std::u16string_view dbparm, uint32_t flags);
DbiConnectionPtr shr_dbi_attach(std::u16string_view dbms, std::u16string_view dbparm, uintptr_t ado_handle,
                                uint32_t flags);

// Logs in, which opens the database.
void shr_dbi_log_in(DBI_CONNECTION* connection, std::u16string_view database, std::u16string_view userid,
                    std::u16string_view dbpass, std::u16string_view lock);
// Takes a new DBParm and reads its switches; what concerned the login stays as it was.
void shr_dbi_set_dbparm(DBI_CONNECTION* connection, std::u16string_view dbparm);
// Gives a statement connection: the same database and transaction, with a statement and a status of its own.
DbiConnectionPtr shr_dbi_open_statement(DBI_CONNECTION* connection);
// Makes a statement connection whose statement has ended as good as a new one with the same name.
void shr_dbi_renew_statement(DBI_CONNECTION* statement);
// Is the last call before the connection is released or pooled, and ends all its statements.
void shr_dbi_disconnect(DBI_CONNECTION* connection);

bool shr_dbi_refuses_autocommit(DBI_CONNECTION* connection);
// The transaction is a component's.
bool shr_dbi_can_join_transaction(DBI_CONNECTION* connection);
bool shr_dbi_has_joined_transaction(DBI_CONNECTION* connection);

enum DBI_HANDLE_KIND : uint32_t { DBI_CONNECTION_HANDLE = 0, DBI_ENVIRONMENT_HANDLE = 1 };
uintptr_t shr_db_handle(DBI_CONNECTION* connection, uint32_t kind); // It is 0 where there is none.

enum DBI_COMMAND : uint32_t {
    DBI_RUN = 26, // Runs the prepared statement, and sets the status.
    DBI_ASK_POSITIONED = 95,
    DBI_ASK_CURSOR_CONNECTION = 112, // May a positioned statement run on its cursor's connection?
    DBI_ASK_LATE_BINDING = 157,      // Are a cursor's columns unknown until its first fetch?
    DBI_ASK_FETCH_FIRST = 158,
    DBI_ASK_FETCH_LAST = 159,
    DBI_ASK_FETCH_PRIOR = 163,
    DBI_CONNECTED = 171, // Follows the login, and sets the status.
    DBI_ASK_RUN_ON_OPEN = 175,
    DBI_ASK_DESCRIBE = 177,
    DBI_ASK_DECIMAL_ADJUSTMENT = 221, // Must decimal literals pass through shr_dbi_quote_decimal?
    DBI_ASK_BIND_STYLE = 223,
    DBI_ASK_PROCEDURES = 249,
    DBI_ASK_USABLE = 294,
    DBI_ASK_PROCEDURE_BIND_STYLE = 297,
    DBI_LEAVE_POOL = 342, // Asks the server for a sign of life, and sets the status.
    DBI_ENTER_POOL = 343, // Takes back all that the owner has done to the session, and tells if it is usable.
    DBI_JOIN_POOL = 344,  // Comes once, after the login.
    DBI_ASK_EMPTY_BLOBS = 391,
};
enum DBI_BIND_STYLE : int32_t { DBI_LITERALS, DBI_COLON_MARKERS, DBI_QUESTION_MARKERS, DBI_NAMED_MARKERS };

int32_t shr_dbi_dispatch(DBI_CONNECTION* connection, DBI_COMMAND command);

// --- Transactions ------------------------------------------------------------------------------------------
// Outside a transaction each statement commits itself. Beginning one inside another does nothing, and so does
// ending none. A failed statement takes back only itself. After a failed commit the transaction may still be
// open. Cursors stay open across all three.

void shr_dbi_begin_transaction(DBI_CONNECTION* connection);
void shr_dbi_commit(DBI_CONNECTION* connection);
void shr_dbi_rollback(DBI_CONNECTION* connection);

// Counts the transactions of the login that weren't kept. While the number stays the same, neither a script
// nor the database has taken back what was written before.
uint32_t shr_dbi_rollback_count(const DBI_CONNECTION* connection);

// --- Statements --------------------------------------------------------------------------------------------
// A new statement ends the connection's last one, unless it works at a cursor's row. "execute NAME arguments"
// calls a procedure.

// DBI_RUN runs what was prepared. `parameters` are bound at once.
void shr_dbi_prepare(DBI_CONNECTION* connection, std::u16string_view text);
void shr_dbi_prepare_with(DBI_CONNECTION* connection, std::u16string_view text, DBI_PARAMS&& parameters);
void shr_dbi_execute(DBI_CONNECTION* connection, bool is_procedure, std::u16string_view text);
void shr_dbi_end_statement(DBI_CONNECTION* connection);
// Gives back the parameters of the statement that has just ended, for the room of their texts. Large ones are
// gone.
DBI_PARAMS shr_dbi_spent_parameters(DBI_CONNECTION* connection);

// Counts the rows that the last call changed or fetched.
int64_t shr_dbi_row_count(DBI_CONNECTION* connection);
// Counts the result's columns. There are none after the end of its last set of rows.
uint32_t shr_dbi_column_count(DBI_CONNECTION* connection);
void shr_dbi_column_types(DBI_CONNECTION* connection, std::vector<DBI_TYPE>& types);
// Takes the items for the next fetch: one for each column, or none to pass over the row.
void shr_dbi_bind_columns(DBI_CONNECTION* connection, std::span<DBI_COLUMN> items);

void shr_dbi_fetch_next(DBI_CONNECTION* connection);
void shr_dbi_fetch_first(DBI_CONNECTION* connection);
void shr_dbi_fetch_last(DBI_CONNECTION* connection);
void shr_dbi_fetch_prior(DBI_CONNECTION* connection);

// Describes the result of a statement without running it.
void shr_dbi_describe(DBI_CONNECTION* connection, std::u16string_view text);
void shr_dbi_end_description(DBI_CONNECTION* connection);

// --- Blobs and procedures ----------------------------------------------------------------------------------
// `rest` is the statement from its FROM on, with literals for its values.

// Gives the one row's blob, or null.
DbValue shr_dbi_select_blob(DBI_CONNECTION* connection, std::u16string_view column, std::u16string_view table,
                            std::u16string_view rest);
void shr_dbi_update_blob(DBI_CONNECTION* connection, std::u16string_view column, std::u16string_view table,
                         std::u16string_view rest, DbBlob blob);

// Calls a procedure or function. Its value goes into `result`, unless that is null. A parameter for which
// nothing came back is no longer marked `out`.
void shr_rpc_call(DBI_CONNECTION* connection, std::u16string_view name, DBI_PARAMS& parameters,
                  DBI_COLUMN* result);

// --- Literals ----------------------------------------------------------------------------------------------

// Writes the value so that the database reads just that value, wherever one may stand. Where that can't be
// done it gives nothing, and the status tells why.
std::optional<std::u16string> shr_dbi_literal(DBI_CONNECTION* connection, const DBI_PARAM& parameter);

// Tells which markers "?" of the text stand where a real is to be written as a text, which takes the type of
// its place (db_driver.h).
std::vector<bool> shr_dbi_real_places(DBI_CONNECTION* connection, std::u16string_view text);

// Refuses a text in which one of the places is in a comment or between quotes, however the database may read
// it: there a literal could end them, and go on as SQL. The status tells of the refusal.
[[nodiscard]] bool shr_dbi_takes_literals(DBI_CONNECTION* connection, std::u16string_view text,
                                          std::span<const size_t> places);

std::u16string shr_dbi_datetime_literal(DBI_CONNECTION* connection, const ShrDateTime& marked);
// Quotes a decimal literal of which the database would lose digits.
void shr_dbi_quote_decimal(DBI_CONNECTION* connection, std::u16string& decimal);
