/*
 * Lends one session and its prepared statements to the connections of a login, and counts the
 * transactions that were lost. A begin sets has_begun_, and a commit or rollback clears it before
 * the database is asked. A statement leaves kept_ while it is in use and comes back through
 * keep(). The first error that ends the connection stays in lost_, and session() then throws it to
 * whoever asks.
 */
#include "db/db_link.h"

#include "db/db_channel.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <utility>

namespace {
constexpr size_t MOST_KEPT_STATEMENTS = 64;
}

void DbLink::open(const DBI_LOGIN& login) {
    if (session_)
        throw DbError(shr_text(ShrText::DbConnected));
    // keep() is noexcept, so its push_back must find room: with 64 places reserved here and the
    // oldest statement dropped at 64, it never has to allocate.
    kept_.reserve(MOST_KEPT_STATEMENTS);
    std::unique_ptr<DbSession> session = driver_(login, options);
    session->set_timeout(options.timeout);
    traits_ = session->traits();
    // Set last, so that a failed login or timeout setting leaves the link closed and open() can be
    // tried again.
    session_ = std::move(session);
}

void DbLink::close() {
    end_statements();
    kept_.clear();
    session_.reset();
}

void DbLink::end_statements() {
    for (DBI_CONNECTION* connection : connections)
        connection->channel->end();
}

void DbLink::refuse() const {
    throw lost_ ? *lost_ : DbError(shr_text(ShrText::DbNotConnected));
}

// A transaction that a text began and an error took back must not count as the client's own.
void DbLink::begin() {
    if (!has_begun_ && session().was_taken_back())
        rollback();
    session().begin();
    has_begun_ = true;
}

bool DbLink::leave_transaction() {
    const bool had_begun = std::exchange(has_begun_, false);
    return had_begun || (session_ && (session_->has_work() || session_->was_taken_back()));
}

void DbLink::commit() {
    const bool can_lose = leave_transaction();
    // Counted before the attempt, because a throw skips the line that takes the count back: a
    // failed commit leaves it one higher if there was something to lose.
    rollbacks_ += can_lose; // unless it succeeds
    session().commit();
    rollbacks_ -= can_lose;
}

void DbLink::rollback() {
    rollbacks_ += leave_transaction();
    session().rollback();
}

void DbLink::end_by_text(DbEnding ending) {
    // Read first, since commit() and rollback() clear has_begun_ even when they throw. A failure
    // waits until the next transaction has begun.
    const bool begins_next = has_begun_;
    std::optional<DbError> failure;
    try {
        ending == DbEnding::Commit ? commit() : rollback();
    } catch (const DbError& error) {
        failure = error;
    }
    if (begins_next)
        begin();
    if (failure)
        throw *failure;
}

bool DbLink::finds_lost(DbError& error) {
    constexpr std::u16string_view GENERAL_ERROR = u"HY000"; // A driver says then only what it was doing.
    if (!is_usable() || !(error.ends_connection || session_->is_lost()))
        return false;
    if (error.text.starts_with(GENERAL_ERROR))
        error.text = std::u16string(shr_text(ShrText::DbConnectionLost)) + u"\n" + error.text;
    error.stale = false;
    // The text is complete by now, so refuse() repeats it in full. With lost_ set, is_usable() is
    // false, and later errors answer false here.
    lost_ = error;
    return true;
}

DbPreparedPtr DbLink::take_kept(std::u16string_view text, DbUse use) {
    const auto has_text = [text](const DbPrepared& kept) {
        return std::ranges::equal(std::u16string_view(kept.text), text); // This compares them as memory.
    };
    for (size_t i = kept_.size(); i-- > 0;) {
        if (kept_[i]->use != use || !has_text(*kept_[i]))
            continue;
        DbPreparedPtr found = std::move(kept_[i]);
        kept_.erase(kept_.begin() + i);
        return found;
    }
    return nullptr;
}

void DbLink::keep(DbPreparedPtr prepared) noexcept {
    prepared->statement->finish();
    if (!prepared->reusable) { // It may have changed the tables for which the others were prepared.
        kept_.clear();
        return;
    }
    if (kept_.size() == MOST_KEPT_STATEMENTS)
        kept_.erase(kept_.begin());
    prepared->was_used = true;
    kept_.push_back(std::move(prepared));
}

void db_report_error(DBI_CONNECTION* connection, DbError error) {
    // Success leaves the code at 0, so an error that carries 0 is reported as 1.
    const bool is_reserved = error.code == 0 || error.code == DBI_NO_MORE_ROWS || error.code == DBI_CANCELLED;
    const bool is_lost = connection->link && connection->link->finds_lost(error);
    connection->status = {is_reserved ? 1 : error.code, DBI_FAILED, error.text};
    if (is_lost && connection->callback)
        connection->callback(connection, {DBI_SERVER_DOWN, u"", error.text}, DBI_EVENT::Notification);
}
