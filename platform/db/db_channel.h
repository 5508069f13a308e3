// The statement of one connection, from its text to its last row.
//
// A cursor on one table is prepared with further columns that address its row and that the client never sees.
// "where current of" becomes a condition on them.
#pragma once

#include "db/db_link.h"

#include <deque>

enum class DbDirection { Next, First, Last, Prior };
using DbRow = std::vector<DbValue>;

class DbChannel {
public:
    explicit DbChannel(DBI_CONNECTION& connection) : connection_(connection) {}

    void prepare(std::u16string_view text, DBI_PARAMS&& parameters, bool may_be_cursor);
    void run();
    void end() noexcept {
        next_items = {};
        connection_.more_results = false;
        if (state_ != State::Ended || prepared_ || positioned_ || ending_ != DbEnding::None)
            end_last();
    }

    // The client sees these; there are none while they are unknown, and after the last set of rows.
    std::span<const DBI_DESCRIPTION> columns();
    void settle_types(); // See DbStatement.
    bool is_cursor() const { return prepared_ && prepared_->use != DbUse::Statement; }
    // Answers false at the end of the rows.
    bool fetch(DbDirection direction, std::span<DBI_COLUMN> items);

    std::span<DBI_COLUMN> next_items; // The next fetch fills these.
    int64_t row_count = 0;
    DBI_PARAMS spent_parameters; // These were the last statement's, unless they are large.

private:
    // A statement that works at a cursor's row, until it has run.
    struct Positioned {
        std::u16string text, table, cursor;
        size_t condition; // Its "current of" begins here.
        DBI_PARAMS parameters;
    };

    DbLink& link() const { return *connection_.link; }
    DbStatement& statement() const { return *prepared_->statement; }

    void end_last() noexcept;
    void run_prepared();
    void run_positioned(Positioned positioned);
    DbChannel& cursor_named(std::u16string_view name);
    std::span<DbValue> row_address();

    DbRow read_row();
    void keep_remaining_rows();
    bool step(DbDirection direction);
    bool read_next();
    void leave_set();

    DBI_CONNECTION& connection_;
    DbPreparedPtr prepared_;
    DBI_PARAMS parameters_;
    std::optional<Positioned> positioned_;
    DbEnding ending_ = DbEnding::None; // Such a text isn't prepared.

    enum class State { Prepared, BeforeRows, OnRow, Ended } state_ = State::Ended;
    // Once rows are kept they all come from here. The position counts from 1, and may be one beyond an end.
    std::optional<std::deque<DbRow>> kept_;
    size_t position_ = 0;
    bool scrolls_ = false;
};

DBI_DESCRIPTIONS db_describe(DbSession& session, std::u16string_view text);
// Throws unless the database can be given these values as they are.
void db_check_parameters(const DBI_PARAMS& parameters);
