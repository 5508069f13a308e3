// What a driver supplies: the only place where databases differ.
//
// Whatever fails in this folder throws DbError. The calls of dbi.h catch it and make it the status, so no
// failure can be overlooked on its way there and no exception leaves the layer.
#pragma once

#include "db/db_options.h"

struct DbError {
    explicit DbError(std::u16string text, int32_t code = DBI_OWN_ERROR) : text(std::move(text)), code(code) {}

    std::u16string text;
    int32_t code;
    bool stale = false; // The statement was prepared for tables that have changed since, and did nothing.
    bool ends_connection = false;  // It says so itself, which `is_lost` of some drivers doesn't.
    bool ends_transaction = false; // As after a deadlock, all that the transaction has changed is gone.
};

// Tells of a value that its column holds, and whoever reads it can't take. A long one is cut.
[[noreturn]] void db_refuse_column(const DbValue& value, std::u16string_view name);

// Does that where db_convert answers false, or db_convert_exactly.
void db_convert_column(DbValue& value, DBI_TYPE type, std::u16string_view name, bool exactly = false);

// Converts what a driver has read into the item to the type that the client wants.
inline void db_fit_item(DBI_COLUMN& item, const DBI_DESCRIPTION& column) {
    if (!db_needs_no_conversion(item.value, item.type))
        db_convert_column(item.value, item.type, column.name, item.exact);
}

inline void db_set_item(DBI_COLUMN& item, DbValue value, const DBI_DESCRIPTION& column) {
    item.text = {};
    item.value = std::move(value);
    db_fit_item(item, column);
}

// A prepared statement, which can be bound, run and finished any number of times.
class DbStatement {
public:
    virtual ~DbStatement() = default;

    virtual void bind(std::span<const DBI_PARAM> parameters) = 0; // They stay in place until it is finished.
    virtual void run() = 0;
    virtual void finish() noexcept = 0;

    // Describes the current set of rows; before the run it tells as much as can be known.
    virtual const DBI_DESCRIPTIONS& columns() = 0;
    virtual DBI_DESCRIPTIONS columns_with_origins() { return columns(); }
    // Completes the types that only values tell, as long as no row has been read.
    virtual void settle_types() {}

    virtual bool next_row() = 0;
    // Reads a column of the row, as db_convert takes it. Columns are read once, from left to right.
    virtual DbValue value(size_t column) = 0;
    // Reads the row's first columns as their items want them, and may use the room of the texts there.
    virtual void read_row(std::span<DBI_COLUMN> items) {
        for (size_t i = 0; i < items.size(); ++i)
            db_set_item(items[i], value(i), columns()[i]);
    }
    virtual bool next_set() { return false; }

    virtual int64_t changed_rows() = 0;
    virtual std::optional<int64_t> new_row_id() { return std::nullopt; }
    // Tells whether the run's change is complete only when all its rows have been read.
    virtual bool is_unfinished() { return false; }
    // Is called where the database finds cursors by name itself.
    virtual void name_cursor(std::u16string_view) {}
};
using DbStatementPtr = std::unique_ptr<DbStatement>;

enum class DbDialect { Standard, Sqlite, Postgres, MariaDb };

struct DbTraits {
    DbDialect dialect = DbDialect::Standard;
    std::vector<std::u16string> row_address; // the columns that find a row of a table again
    bool named_cursors = false;              // The database knows "where current of" itself.
    bool named_markers = false;              // It takes ":1" and "@Parm1" as well as "?".
    bool backslash_escapes = false;
    bool dquote_literals = false;
    bool quoted_booleans = false;     // A boolean column takes '1' but not 1.
    bool blobs_as_texts = false;      // A blob literal is '\x00ff' in place of x'00ff'.
    bool decimals_as_doubles = false; // A decimal literal becomes a double.
    bool returning = false;           // An INSERT can end in "returning", and so give what was generated.
    bool refuses_autocommit = false;
    bool no_transaction_end = false;
    std::optional<DBI_CAPABILITIES> procedures;
};

// An open database. Destroying it rolls back and closes; its statements have gone before.
class DbSession {
public:
    virtual ~DbSession() = default;

    const DbTraits& traits() const { return traits_; }

    virtual DbStatementPtr prepare(std::u16string_view text) = 0;
    // Comes before a statement is prepared only to be described: others may have changed its tables since the
    // last one ran, which some databases notice no earlier than with the next run.
    virtual void notice_changed_tables() {}
    // The arguments are SQL text, as in "1, ?" or "@by = ?".
    virtual DbStatementPtr prepare_procedure(std::u16string_view name, std::u16string_view arguments) = 0;
    // Leaves what comes back in the `out` parameters and the result, as db_convert takes it.
    virtual void call(std::u16string_view name, DBI_PARAMS& parameters, DBI_COLUMN* result) = 0;

    // Tells which markers "?" stand where the database wants a real of 4 bytes. Compared as any other number,
    // a real that was read from such a column wouldn't be found there again.
    virtual std::vector<bool> real_places(std::u16string_view) { return {}; }

    virtual void begin() = 0;
    virtual void commit() = 0;
    virtual void rollback() = 0;
    // Tells whether there is a transaction with something to lose. With AutoCommit a text may have begun it.
    virtual bool has_work() const { return false; }
    // Tells whether an error has taken the whole transaction back, which `commit` will tell the client.
    virtual bool was_taken_back() const { return false; }
    // Counts those of which nobody will ask any more, since a text has begun another transaction.
    uint32_t forgotten_rollbacks() const { return forgotten_rollbacks_; }

    virtual void set_timeout(std::optional<uint32_t> seconds) = 0;
    virtual bool is_lost() noexcept = 0; // This is asked after each error.
    virtual void check_server() {}       // It throws when there is a server that doesn't answer.
    // For connections that pass from one client to another. What is noted after the login is what `renew`
    // goes back to: no settings, temporary tables or locks of the last client stay. It answers false when
    // some may.
    virtual void note_settings() {}
    virtual bool renew() { return true; }
    virtual uintptr_t handle(uint32_t kind) noexcept = 0;

protected:
    DbTraits traits_;
    uint32_t forgotten_rollbacks_ = 0;
};

using DbDriver = std::unique_ptr<DbSession> (*)(const DBI_LOGIN&, const DbOptions&);

std::unique_ptr<DbSession> db_open_sqlite(const DBI_LOGIN& login, const DbOptions& options);
std::unique_ptr<DbSession> db_open_odbc(const DBI_LOGIN& login, const DbOptions& options);

// Makes a further driver known to the process, by the first word of `dbms` in lower case.
void db_register_driver(std::u16string_view name, DbDriver driver);
