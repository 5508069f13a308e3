// What is PostgreSQL's own: how its rows are found again, and how its procedures and functions are called.
#include "db/db_sqltext.h"
#include "db/drivers/db_odbc.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <deque>

namespace {

using Text = std::u16string_view;

// --- Values as texts without a type ------------------------------------------------------------------------

std::u16string array_text(const std::vector<DbValue>& items) {
    std::u16string text = u"{";
    for (const DbValue& item : items) {
        if (text.size() > 1)
            text += u',';
        if (db_is_null(item)) {
            text += u"NULL";
            continue;
        }
        text += u'"';
        for (const char16_t unit : db_to_text(item))
            text.append(unit == u'"' || unit == u'\\' ? u"\\" : u"").push_back(unit);
        text += u'"';
    }
    return text + u'}';
}

// The server writes booleans in arrays as "t" and "f".
std::vector<DbValue> array_items(Text text, bool booleans) {
    if (!text.starts_with(u'{') || !text.ends_with(u'}') || text.starts_with(u"{{"))
        throw DbError(shr_text(ShrText::DbNoPlainArray));
    std::vector<DbValue> items;
    for (size_t at = 1; at + 1 < text.size(); ++at) {
        std::u16string item;
        const bool quoted = text[at] == u'"';
        for (bool inside = false; at + 1 < text.size() && (inside || text[at] != u','); ++at) {
            if (text[at] == u'"')
                inside = !inside;
            else
                item += text[text[at] == u'\\' ? ++at : at];
        }
        if (!quoted && item == u"NULL")
            items.emplace_back();
        else if (booleans && (item == u"t" || item == u"f"))
            items.emplace_back(int64_t{item == u"t"});
        else
            items.emplace_back(std::move(item));
    }
    return items;
}

// A value with a type finds only a routine that takes just that type; a text takes the type of its place.
DBI_PARAM untyped(const DBI_PARAM& parameter) {
    DBI_PARAM sent;
    if (parameter.array) {
        sent.value = array_text(parameter.items);
    } else if (parameter.type == DBI_BLOB) {
        sent.type = DBI_BLOB;
        sent.value = parameter.value;
    } else if (!db_is_null(parameter.value)) {
        sent.value = db_to_text(parameter.value);
    }
    return sent;
}

// --- Sets of rows ------------------------------------------------------------------------------------------

struct RowSet {
    DBI_DESCRIPTIONS columns;
    std::vector<std::u16string> type_names;
    std::vector<std::vector<DbValue>> rows;
};

RowSet query(OdbcSession& session, Text text, std::span<const DBI_PARAM> parameters = {}) {
    OdbcStatement statement(session, text);
    statement.bind(parameters);
    statement.run();
    RowSet set{statement.columns(), {}, {}};
    for (size_t i = 0; i < set.columns.size(); ++i)
        set.type_names.push_back(statement.type_name(i));
    if (set.type_names == std::vector<std::u16string>{u"void"})
        return {};
    while (!set.columns.empty() && statement.next_row()) {
        std::vector<DbValue>& row = set.rows.emplace_back();
        for (size_t i = 0; i < set.columns.size(); ++i)
            row.push_back(statement.value(i));
    }
    return set;
}

// --- Routines ----------------------------------------------------------------------------------------------

struct Routine {
    bool is_procedure = true;
    std::u16string modes; // Each argument has a letter: in, out, both or variadic.
    std::vector<DbValue> names;
    size_t defaults = 0;

    size_t outputs_only() const { return std::ranges::count(modes, u'o'); }
    bool takes(size_t count) const { return count <= modes.size() && count + defaults >= modes.size(); }
    bool takes_inputs(size_t count) const { return takes(count + outputs_only()); }
};

constexpr Text ROUTINES_BY_NAME = uR"(
    select prokind = 'p', coalesce(array_to_string(proargmodes, ''), repeat('i', pronargs)),
           coalesce(proargnames, '{}')::text, pronargdefaults
    from pg_catalog.pg_proc p, parse_ident(?) as parts
    where proname = parts[cardinality(parts)]
      and case cardinality(parts) when 1 then pg_function_is_visible(p.oid)
          else pronamespace = to_regnamespace(quote_ident(parts[cardinality(parts) - 1])) end
    order by p.oid)";

// Of routines of one name, the first that takes so many arguments is meant. A name that isn't found is called
// as a procedure, so that the server says what is wrong.
Routine find_routine(OdbcSession& session, Text name, size_t count) {
    DBI_PARAM wanted;
    wanted.value = std::u16string(name);
    std::vector<Routine> routines;
    for (const std::vector<DbValue>& row : query(session, ROUTINES_BY_NAME, {&wanted, 1}).rows) {
        Routine& routine = routines.emplace_back();
        routine.is_procedure = db_to_text(row[0]) == u"1";
        routine.modes = db_to_text(row[1]);
        std::erase(routine.modes, u't'); // The columns of a function's table are listed as arguments.
        routine.names = array_items(db_to_text(row[2]), false);
        routine.defaults = std::get<int64_t>(row[3]);
    }
    for (const auto fits : {&Routine::takes, &Routine::takes_inputs}) {
        for (const Routine& routine : routines) {
            if ((routine.*fits)(count))
                return routine;
        }
    }
    return routines.empty() ? Routine() : routines[0];
}

std::u16string call_text(const Routine& routine, Text name, const std::vector<std::u16string>& arguments) {
    std::u16string text = routine.is_procedure ? u"call " : u"select * from ";
    text.append(name).append(u"(");
    for (const std::u16string& argument : arguments)
        text.append(&argument == &arguments[0] ? u"" : u", ").append(argument);
    return text + u")";
}

// Splits a list of arguments, and writes "@name = value" as "name => value".
std::vector<std::u16string> arguments_of(Text list) {
    const std::vector<DbToken> tokens = db_scan(list);
    std::vector<std::u16string> arguments;
    for (size_t first = 0; first < tokens.size();) {
        const size_t end = db_find(tokens, u",", first).value_or(tokens.size());
        const DbTokens argument = DbTokens(tokens).subspan(first, end - first);
        const bool named = argument.size() > 3 && argument[0].is(u"@") && argument[2].is(u"=");
        std::u16string& text = arguments.emplace_back();
        if (named)
            text.append(argument[1].text).append(u" => ");
        text += db_text_of(argument.subspan(named ? 3 : 0));
        first = end + 1;
    }
    return arguments;
}

// A procedure must be given its OUT arguments too, which scripts leave out.
void add_outputs(const Routine& routine, std::vector<std::u16string>& arguments) {
    if (!routine.is_procedure || routine.takes(arguments.size()) || !routine.takes_inputs(arguments.size()))
        return;
    const auto is_named = [](const std::u16string& argument) {
        const std::vector<DbToken> tokens = db_scan(argument);
        return tokens.size() > 3 && tokens[1].is(u"=") && tokens[2].is(u">");
    };
    size_t positional = std::ranges::find_if(arguments, is_named) - arguments.begin();
    for (size_t i = 0; i < routine.modes.size(); ++i) {
        if (routine.modes[i] != u'o')
            continue;
        if (i <= positional)
            arguments.insert(arguments.begin() + i, u"null");
        else if (i < routine.names.size())
            arguments.push_back(db_quote(db_to_text(routine.names[i]), u'"') + u" => null");
        positional += i <= positional;
    }
}

// --- Declared procedures -----------------------------------------------------------------------------------

// All its sets of rows are read when it runs. Each cursor that the routine gives is one; its other values
// come last.
class ProcedureStatement final : public DbStatement {
public:
    ProcedureStatement(OdbcSession& session, std::u16string text)
        : session_(session), text_(std::move(text)) {}

    void bind(std::span<const DBI_PARAM> parameters) override {
        parameters_.clear();
        std::ranges::transform(parameters, std::back_inserter(parameters_), untyped);
    }

    // Cursors last only as long as their transaction, so there must be one.
    void run() override {
        if (session_.in_transaction())
            return read_sets();
        session_.begin();
        try {
            read_sets();
            session_.commit();
        } catch (...) {
            if (!session_.is_lost())
                session_.rollback();
            throw;
        }
    }

    void finish() noexcept override { sets_.clear(); }

    const DBI_DESCRIPTIONS& columns() override { return sets_.empty() ? no_columns_ : sets_[0].columns; }
    bool next_row() override { return !sets_.empty() && ++rows_passed_ <= sets_[0].rows.size(); }
    DbValue value(size_t column) override { return std::move(sets_[0].rows[rows_passed_ - 1][column]); }
    int64_t changed_rows() override { return 0; }

    bool next_set() override {
        if (sets_.size() < 2)
            return false;
        sets_.pop_front();
        rows_passed_ = 0;
        return true;
    }

private:
    void read_sets() {
        RowSet answer = query(session_, text_, parameters_);
        const auto is_cursor = [&](size_t column) {
            return answer.type_names[column] == u"refcursor";
        };
        RowSet others;
        for (size_t i = 0; i < answer.columns.size(); ++i) {
            if (!is_cursor(i))
                others.columns.push_back(answer.columns[i]);
        }
        for (std::vector<DbValue>& row : answer.rows) {
            others.rows.emplace_back();
            for (size_t i = 0; i < row.size(); ++i) {
                if (!is_cursor(i))
                    others.rows.back().push_back(std::move(row[i]));
                else if (!db_is_null(row[i]))
                    read_cursor(db_quote(db_to_text(row[i]), u'"'));
            }
        }
        if (!others.columns.empty())
            sets_.push_back(std::move(others));
        rows_passed_ = 0;
    }

    void read_cursor(const std::u16string& name) {
        sets_.push_back(query(session_, u"fetch all from " + name));
        query(session_, u"close " + name);
    }

    OdbcSession& session_;
    const std::u16string text_;
    const DBI_DESCRIPTIONS no_columns_;
    DBI_PARAMS parameters_;
    std::deque<RowSet> sets_;
    size_t rows_passed_ = 0;
};

// --- Sessions ----------------------------------------------------------------------------------------------

void give_back(DBI_PARAM& parameter, DbValue value) {
    if (!parameter.array)
        parameter.value = std::move(value);
    else if (db_is_null(value))
        parameter.items.clear();
    else
        parameter.items = array_items(db_to_text(value), parameter.boolean);
}

class PostgresSession final : public OdbcSession {
public:
    PostgresSession(std::unique_ptr<OdbcConnection> connection, bool in_parts, bool has_unlisted_settings)
        : OdbcSession(std::move(connection)), reads_in_parts_(in_parts),
          has_unlisted_settings_(has_unlisted_settings) {
        query(*this, u"set standard_conforming_strings = on");
        traits_.backslash_escapes = traits_.named_cursors = false;
        traits_.quoted_booleans = traits_.blobs_as_texts = traits_.procedures->arrays = true;
        traits_.returning = true;
        traits_.dialect = DbDialect::Postgres;
        traits_.row_address = {u"tableoid", u"ctid", u"xmin"};
    }

    // A bare marker takes the type of its place, and then 1.5 can't be compared with an integer column.
    Text marker(SQLSMALLINT sql_type) const override {
        switch (sql_type) {
        case SQL_INTEGER: return u"(?::int4)";
        case SQL_BIGINT: return u"(?::int8)";
        case SQL_NUMERIC: return u"(?::numeric)";
        case SQL_REAL: return u"(?::float4)";
        case SQL_LONGVARBINARY: return u"(?::bytea)";
        case SQL_TYPE_DATE: return u"(?::date)";
        case SQL_TYPE_TIMESTAMP: return u"(?::timestamp)";
        default: return u"?";
        }
    }

    // The driver and the login's DBParm have settings of their own, which "reset all" takes back too. A
    // server that only resembles this one may not tell them.
    void note_settings() override try {
        const RowSet set = query(*this, uR"(
            select string_agg(format(', set_config(%L, %L, false)', name, setting), '')
            from pg_catalog.pg_settings
            where source = 'session' and not starts_with(name, 'transaction_'))");
        settings_ = db_to_text(set.rows.at(0).at(0));
    } catch (const DbError&) {
        settings_.reset();
    }

    // The driver's own prepared statements stay, since it goes on using them.
    bool renew() override {
        if (!settings_ || has_unlisted_settings_)
            return false;
        query(*this, uR"(
            do $$ declare own text; begin
                for own in select name from pg_catalog.pg_prepared_statements where from_sql loop
                    execute format('deallocate %I', own);
                end loop;
            end $$;
            close all; unlisten *; set session authorization default; reset all;
            discard temp; discard sequences;
            select pg_catalog.pg_advisory_unlock_all())" +
                         *settings_);
        return true;
    }

    // The server answers with four bytes for each, of which its client library takes 30,000 at most.
    uint16_t most_values() const override { return 7498; }

    bool lowers_guids() const override { return true; }

    bool limits_places(SQLULEN size, SQLSMALLINT scale) const override {
        constexpr SQLULEN ANY_SIZE = 28;
        constexpr SQLSMALLINT ANY_SCALE = 6;
        return size != ANY_SIZE || scale != ANY_SCALE;
    }

    // A statement that can't be described without its values has none.
    std::vector<bool> real_places(Text text) override {
        const OdbcHandle statement(SQL_HANDLE_STMT, &connection());
        std::vector<bool> places;
        if (!SQL_SUCCEEDED(odbc().SQLPrepareW(statement, odbc_text(text.data()), text.size())))
            return places;
        SQLSMALLINT type, scale, nullable;
        SQLULEN size;
        while (SQL_SUCCEEDED(
            odbc().SQLDescribeParam(statement, places.size() + 1, &type, &size, &scale, &nullable)))
            places.push_back(type == SQL_REAL);
        return places;
    }

    void commit() override {
        if (in_transaction())
            OdbcSession::commit();
        else
            OdbcStatement(*this, u"commit").run();
    }
    // With AutoCommit a text may have begun a transaction. The driver would commit that when it is told to
    // leave transactions open, which it must be before it can end one.
    void rollback() override {
        if (in_transaction())
            return OdbcSession::rollback();
        // The driver loses count of its savepoints by a ROLLBACK where there is no transaction.
        OdbcStatement(*this, u"begin").run();
        OdbcStatement(*this, u"rollback").run();
    }

    // The driver gives the next statement no savepoint when it has read a later part of a cursor's rows, or
    // when a script's own is the first of its transaction. That statement's failure would take back
    // everything, so it is one that can't fail.
    void before_run(bool is_savepoint) override {
        const bool forgets = has_worked_ ? reads_in_parts_ && std::exchange(has_read_, false)
                                         : is_savepoint && in_transaction();
        if (forgets)
            OdbcStatement(*this, u"values (1)").run();
    }

    // The driver sends a text that isn't prepared in one message with its savepoint. The server refuses that
    // as a whole for a mistake in the syntax, and then the driver takes the whole transaction back. Only at
    // its beginning is there nothing to lose, and there "set transaction" must come before any savepoint.
    bool runs_texts_directly() const override { return !has_worked_; }

    // That can't be avoided for a text of several statements, nor with usedeclarefetch=1, when a later part
    // of a cursor's rows fails. The driver says no word, and begins another transaction with the next
    // statement: this one, which runs directly since nothing has worked yet.
    void after_failure(const DbError&) override try {
        if (in_transaction() && std::exchange(has_worked_, false))
            taken_back_ |=
                db_to_text(query(*this, u"values (now() = statement_timestamp())").rows[0][0]) == u"1";
    } catch (const DbError&) { // The connection is lost, and the next statement tells it.
    }

    DbStatementPtr prepare_procedure(Text name, Text list) override {
        std::vector<std::u16string> arguments = arguments_of(list);
        const Routine routine = find_routine(*this, name, arguments.size());
        add_outputs(routine, arguments);
        return std::make_unique<ProcedureStatement>(*this, call_text(routine, name, arguments));
    }

    // The answer is one row, with a value for each OUT and INOUT argument or else with a function's result.
    void call(Text name, DBI_PARAMS& parameters, DBI_COLUMN* result) override {
        const Routine routine = find_routine(*this, name, parameters.size());
        const bool outputs_declared = routine.takes(parameters.size());
        DBI_PARAMS sent;
        std::vector<std::u16string> arguments;
        std::vector<DBI_PARAM*> receivers;
        for (size_t place = 0, next = 0; place < routine.modes.size() || next < parameters.size(); ++place) {
            const char16_t mode = place < routine.modes.size() ? routine.modes[place] : u'i';
            const bool declared = next < parameters.size() && (mode != u'o' || outputs_declared);
            DBI_PARAM* parameter = declared ? &parameters[next++] : nullptr;
            if (mode == u'o' || mode == u'b')
                receivers.push_back(parameter);
            if (mode == u'o' && routine.is_procedure) {
                arguments.emplace_back(u"null");
            } else if (mode != u'o' && parameter) {
                arguments.emplace_back(u"?");
                sent.push_back(untyped(*parameter));
            }
        }

        RowSet answer = query(*this, call_text(routine, name, arguments), sent);
        std::vector<DbValue> row = answer.rows.empty() ? std::vector<DbValue>() : std::move(answer.rows[0]);
        row.resize(std::max<size_t>(receivers.size(), 1));
        const size_t free = std::ranges::find(receivers, nullptr) - receivers.begin();
        if (result && free < row.size())
            result->value = row[free];
        keep_unanswered(parameters, receivers);
        for (size_t i = 0; i < receivers.size(); ++i) {
            if (receivers[i] && receivers[i]->out)
                give_back(*receivers[i], std::move(row[i]));
        }
    }

private:
    // An argument that the routine only reads stays as it is, also when the script passed it by reference.
    static void keep_unanswered(DBI_PARAMS& parameters, const std::vector<DBI_PARAM*>& receivers) {
        for (DBI_PARAM& parameter : parameters) {
            if (std::ranges::find(receivers, &parameter) == receivers.end())
                parameter.out = false;
        }
    }

    const bool reads_in_parts_, has_unlisted_settings_;
    std::optional<std::u16string> settings_; // These calls make them, each behind a comma.
};

} // namespace

std::unique_ptr<DbSession> db_postgres_session(std::unique_ptr<OdbcConnection> connection, bool in_parts,
                                               bool has_unlisted_settings) {
    return std::make_unique<PostgresSession>(std::move(connection), in_parts, has_unlisted_settings);
}
