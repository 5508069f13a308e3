// Statements, their rows, blobs and procedure calls.
#include "db/db_channel.h"
#include "db/db_sqltext.h"
#include "shr/text/shr_texts.h"

#include <utility>

namespace {

using Text = std::u16string_view;

// A missing row is no exception here: both codes in the status become DBI_NO_MORE_ROWS and the
// caller gets false. Errors thrown by the channel pass through to the caller's db_report.
bool fetch_row(DBI_CONNECTION* connection, DbDirection direction, std::span<DBI_COLUMN> items) {
    const bool found = connection->channel->fetch(direction, items);
    if (!found)
        connection->status.db_code = connection->status.sql_code = DBI_NO_MORE_ROWS;
    return found;
}

void fetch(DBI_CONNECTION* connection, DbDirection direction) {
    // Bound items serve one fetch. They are taken out before it runs, so even after a failure no
    // later fetch can write into items that the caller may have given up.
    const std::span<DBI_COLUMN> items = std::exchange(connection->channel->next_items, {});
    db_report(connection, [&] { fetch_row(connection, direction, items); });
}

// What can't be described has its error told when it runs.
std::span<const DBI_DESCRIPTION> known_columns(DBI_CONNECTION* connection) {
    DbChannel& channel = *connection->channel;
    // An empty span can mean late binding, a failed description or a statement without columns.
    // Callers can't tell these apart, and no status is set here.
    if (channel.is_cursor() && connection->link->options.late_binding)
        return {};
    try {
        return channel.columns();
    } catch (const DbError&) {
        return {};
    }
}

void check_name(Text name) {
    if (!db_is_name(name))
        throw DbError(shr_text(ShrText::DbNoName, {name}));
}

bool is_call(Text text) {
    const std::vector<DbToken> tokens = db_scan(text);
    // The call must span all tokens, so nothing may follow it. Comparing the rebuilt text with the
    // original also refuses whatever the tokens don't reproduce exactly.
    return !tokens.empty() && db_call_length(tokens) == tokens.size() && db_text_of(tokens) == text;
}

} // namespace

// --- Statements --------------------------------------------------------------------------------------------

void shr_dbi_prepare(DBI_CONNECTION* connection, Text text) {
    shr_dbi_prepare_with(connection, text, {});
}

void shr_dbi_prepare_with(DBI_CONNECTION* connection, Text text, DBI_PARAMS&& parameters) {
    db_report(connection, [&] { connection->channel->prepare(text, std::move(parameters), true); });
}

void shr_dbi_execute(DBI_CONNECTION* connection, bool is_procedure, Text text) {
    db_report(connection, [&] {
        connection->channel->prepare(text, {}, !is_procedure);
        connection->channel->run();
    });
}

void shr_dbi_end_statement(DBI_CONNECTION* connection) {
    connection->channel->end();
}

DBI_PARAMS shr_dbi_spent_parameters(DBI_CONNECTION* connection) {
    return std::move(connection->channel->spent_parameters);
}

int64_t shr_dbi_row_count(DBI_CONNECTION* connection) {
    return connection->channel->row_count;
}

void shr_dbi_describe(DBI_CONNECTION* connection, Text text) {
    // Cleared before the attempt, so that a failed description leaves nothing of the previous one
    // to be read.
    connection->description.clear();
    connection->channel->row_count = 0;
    db_report(connection, [&] { connection->description = db_describe(connection->link->session(), text); });
}

void shr_dbi_end_description(DBI_CONNECTION* connection) {
    connection->description.clear();
}

// --- Rows --------------------------------------------------------------------------------------------------

uint32_t shr_dbi_column_count(DBI_CONNECTION* connection) {
    return known_columns(connection).size();
}

void shr_dbi_column_types(DBI_CONNECTION* connection, std::vector<DBI_TYPE>& types) {
    connection->channel->settle_types();
    types.clear();
    for (const DBI_DESCRIPTION& column : known_columns(connection))
        types.push_back(column.type);
}

void shr_dbi_bind_columns(DBI_CONNECTION* connection, std::span<DBI_COLUMN> items) {
    // The span owns nothing, so the items must live until the next fetch has filled them. That
    // fetch also drops the binding, so another one needs a new call.
    connection->channel->next_items = items;
}

void shr_dbi_fetch_next(DBI_CONNECTION* connection) {
    fetch(connection, DbDirection::Next);
}

void shr_dbi_fetch_first(DBI_CONNECTION* connection) {
    fetch(connection, DbDirection::First);
}

void shr_dbi_fetch_last(DBI_CONNECTION* connection) {
    fetch(connection, DbDirection::Last);
}

void shr_dbi_fetch_prior(DBI_CONNECTION* connection) {
    fetch(connection, DbDirection::Prior);
}

// --- Blobs and procedures ----------------------------------------------------------------------------------

DbValue shr_dbi_select_blob(DBI_CONNECTION* connection, Text column, Text table, Text rest) {
    DBI_COLUMN item{DBI_BLOB, {}};
    db_report(connection, [&] {
        // The column becomes part of the statement's text, so it must be a name or exactly one
        // call.
        if (!is_call(column))
            check_name(column);
        check_name(table);
        DbChannel& channel = *connection->channel;
        channel.prepare(std::u16string(u"select ").append(column).append(u" ").append(rest), {}, false);
        channel.run();
        if (!fetch_row(connection, DbDirection::Next, {&item, 1}))
            return;
        // The channel is asked directly for a second row, because fetch_row would set
        // DBI_NO_MORE_ROWS in the normal case that there is none.
        if (channel.fetch(DbDirection::Next, {}))
            throw DbError(shr_text(ShrText::DbSeveralBlobs));
        channel.row_count = 1;
    });
    // A plain return would copy the blob, since a member of a local isn't moved by itself.
    return std::move(item.value);
}

void shr_dbi_update_blob(DBI_CONNECTION* connection, Text column, Text table, Text rest, DbBlob blob) {
    db_report(connection, [&] {
        check_name(column);
        check_name(table);
        const std::vector<DbToken> tokens = db_scan(rest);
        const size_t where = db_find(tokens, u"where").value_or(tokens.size());
        // The rest has to begin with one word and the table, so "where" must come right behind
        // them. For the table docs and "from docs where id = 7" its index is 2, which is 1 + 1,
        // and the statement reads "update docs set photo = ? where id = 7" for a column photo.
        // Without a "where" the index is the number of tokens, so "from docs" passes too and the
        // update has no condition.
        if (where != 1 + db_scan(table).size())
            throw DbError(shr_text(ShrText::DbBlobPlace));
        std::u16string text = u"update ";
        text.append(table).append(u" set ").append(column).append(u" = ? ");
        text += db_text_of(DbTokens(tokens).subspan(where));
        DBI_PARAMS parameters(1);
        parameters[0].type = DBI_BLOB;
        parameters[0].value = std::move(blob);
        connection->channel->prepare(text, std::move(parameters), false);
        connection->channel->run();
    });
}

void shr_rpc_call(DBI_CONNECTION* connection, Text name, DBI_PARAMS& parameters, DBI_COLUMN* result) {
    db_report(connection, [&] {
        check_name(name);
        db_check_parameters(parameters);
        connection->link->session().call(name, parameters, result);
        for (DBI_PARAM& parameter : parameters) {
            if (!parameter.out)
                continue;
            // What came back is converted in place to the type the caller declared, and so are the
            // parameter's items. By now the procedure has run, so an error here doesn't mean that
            // it did nothing.
            db_convert_column(parameter.value, parameter.type, name);
            for (DbValue& item : parameter.items)
                db_convert_column(item, parameter.type, name);
        }
        if (result)
            db_convert_column(result->value, result->type, name);
    });
}
