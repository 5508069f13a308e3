// What the connections of one login share: the driver's session, its switches and its prepared statements.
#pragma once

#include "db/db_driver.h"
#include "db/db_sqltext.h"
#include "shr/text/shr_texts.h"

// A cursor may have its row changed by "where current of", unless it is only read.
enum class DbUse : uint8_t { Statement, Cursor, ReadCursor };

// A statement as it is kept between its runs.
struct DbPrepared {
    std::u16string text; // This is what the client gave.
    DbUse use = DbUse::Statement;
    DbStatementPtr statement;
    bool reusable = false;      // It only reads or changes rows.
    bool was_used = false;      // It has run before.
    size_t address_columns = 0; // So many columns behind the client's address the row.
    std::u16string table;       // The addressed rows are this table's.
};
using DbPreparedPtr = std::unique_ptr<DbPrepared>;

class DbLink {
public:
    explicit DbLink(DbDriver driver) : driver_(driver) {}

    void open(const DBI_LOGIN& login);
    void close();
    void end_statements();

    // Throws when the database isn't open, or was lost.
    DbSession& session() {
        if (!is_usable())
            refuse();
        return *session_;
    }
    const DbTraits& traits() const { return traits_; }
    bool is_usable() const { return session_ && !lost_; }

    void begin();
    void commit();
    void rollback();
    // For a text, after which the client's next statement is in a transaction again if this one was.
    void end_by_text(DbEnding ending);
    // Counts the transactions that weren't kept, also one of which the client will hear only at its end.
    uint32_t rollbacks() const {
        return rollbacks_ + (session_ ? session_->forgotten_rollbacks() + session_->was_taken_back() : 0);
    }

    // Is told of every error, and answers true for the one with which the connection was lost, whose text it
    // then completes.
    bool finds_lost(DbError& error);

    // A statement in use is nobody else's: it is taken from the kept ones and put back.
    DbPreparedPtr take_kept(std::u16string_view text, DbUse use);
    void keep(DbPreparedPtr prepared) noexcept;

    DbOptions options;
    std::vector<DBI_CONNECTION*> connections;

private:
    [[noreturn]] void refuse() const;
    bool leave_transaction(); // Tells whether there was one that can be lost.

    DbDriver driver_;
    std::unique_ptr<DbSession> session_;
    DbTraits traits_;
    std::optional<DbError> lost_;
    std::vector<DbPreparedPtr> kept_; // The one used last is at the end.
    bool has_begun_ = false;          // The client has begun a transaction.
    uint32_t rollbacks_ = 0;
};

void db_report_error(DBI_CONNECTION* connection, DbError error);

// Does the work of a call that reaches the database, and makes its outcome the status.
template <class Work>
void db_report(DBI_CONNECTION* connection, Work work) {
    connection->status.db_code = connection->status.sql_code = 0;
    connection->status.text.clear();
    try {
        if (!connection->link)
            throw DbError(shr_text(ShrText::DbNotConnected));
        work();
    } catch (const DbError& error) {
        db_report_error(connection, error);
    } catch (const std::bad_alloc&) {
        db_report_error(connection, DbError(shr_text(ShrText::DbNoMemory)));
    }
}
