// What is MariaDB's own: errors that cost the whole transaction, and texts that its driver can't bear.
#include "db/db_sqltext.h"
#include "db/drivers/db_odbc.h"

#include <algorithm>

namespace {

using Text = std::u16string_view;

class MariaDbSession final : public OdbcSession {
public:
    explicit MariaDbSession(std::unique_ptr<OdbcConnection> connection) : OdbcSession(std::move(connection)) {
        traits_.dialect = DbDialect::MariaDb;
        // It knows that since version 10.5.
        traits_.returning = says_yes(u"select substring_index(version(), '.', 1) * 100 + "
                                     u"substring_index(substring_index(version(), '.', 2), '.', -1) >= 1005");
        passes_utf8_ = says_yes(u"select @@character_set_client like 'utf8%' and "
                                u"@@character_set_results like 'utf8%'");
    }

    // In UTF-16 the driver takes each unit whose lower byte is one from D8 to DB, as in Ø and 付, for half a
    // letter. So it writes bytes that lie behind such a text, and loses the end of one that it reads.
    bool passes_utf8() const override { return passes_utf8_; }
    bool misses_ends() const override { return true; }

    // Its columns of bits take no texts.
    SQLSMALLINT boolean_type() const override { return SQL_INTEGER; }

    // The driver takes the statements in a routine's body for further ones of the text.
    bool has_one_result(Text text) const override {
        const std::vector<DbToken> tokens = db_scan(text);
        const auto is_routine = [](const DbToken& token) {
            return token.is(u"procedure") || token.is(u"function") || token.is(u"trigger") ||
                   token.is(u"event") || token.is(u"package");
        };
        return std::ranges::any_of(tokens, is_routine);
    }

    // The driver takes a timeout for a statement, and forgets it.
    void set_timeout(std::optional<uint32_t> seconds) override {
        if (seconds.value_or(0) == seconds_)
            return;
        const std::u16string text = u"set max_statement_time = " + db_to_text(int64_t{seconds.value_or(0)});
        const OdbcHandle statement(SQL_HANDLE_STMT, &connection());
        statement.check(odbc().SQLExecDirectW(statement, odbc_text(text.c_str()), SQL_NTS));
        seconds_ = seconds.value_or(0);
    }

    // Of these the SQLSTATE doesn't tell whether they have cost more than the statement. For some that is a
    // setting of the server.
    void after_failure(const DbError& error) override try {
        constexpr int32_t ROW_CHANGED = 1020, LOCK_TIMEOUT = 1205, TOO_MANY_LOCKS = 1206;
        OdbcSession::after_failure(error);
        if (!has_worked_ || taken_back_ ||
            (error.code != ROW_CHANGED && error.code != LOCK_TIMEOUT && error.code != TOO_MANY_LOCKS))
            return;
        taken_back_ = says_yes(u"select not @@in_transaction");
    } catch (const DbError&) { // The connection is lost, and the next statement tells it.
    }

private:
    bool says_yes(Text question) {
        OdbcStatement statement(*this, question);
        statement.run();
        return statement.next_row() && db_to_text(statement.value(0)) == u"1";
    }

    bool passes_utf8_ = false;
    uint32_t seconds_ = 0; // A statement may take so many, or any time.
};

} // namespace

std::unique_ptr<DbSession> db_mariadb_session(std::unique_ptr<OdbcConnection> connection) {
    return std::make_unique<MariaDbSession>(std::move(connection));
}
