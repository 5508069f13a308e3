/*
 * Answers what clients that write their own SQL must know of the connected database, by its
 * dialect. The small functions only pick a text or a flag. db_table_columns runs a statement: it
 * prepares the dialect's catalog query, dispatches it, fetches row by row and turns each default
 * into a plain value, with connection->status deciding after each step whether to go on.
 * db_refuses_all reads that same status, so it has to be asked before another statement replaces
 * it.
 */
#include "db/db_schema.h"

#include "db/db_channel.h"
#include "db/db_link.h"
#include "db/db_sqltext.h"

#include <sqlite3.h>

namespace {

using Text = std::u16string_view;

// A connection without a link counts as Standard, so the functions that ask for the dialect work
// before there is one.
DbDialect dialect_of(const DBI_CONNECTION* connection) {
    return connection->link ? connection->link->traits().dialect : DbDialect::Standard;
}

// Each has the schema, if any, and the table's name as its parameters, and gives name, key, generated and
// default.
Text columns_query(DbDialect dialect) {
    switch (dialect) {
    case DbDialect::Sqlite: // A key of one column that is declared `integer` is the row's id.
        return u"select name, pk > 0, hidden > 1 or (pk > 0 and lower(type) = 'integer' and not exists "
               u"(select 1 from pragma_index_list(?2, ?1) where origin = 'pk')), dflt_value from "
               u"pragma_table_xinfo(?2, ?1)";
    case DbDialect::Postgres:
        // concat_ws leaves out a null schema, and to_regclass gives null for an unknown table, so
        // that yields no rows instead of an error. An identity, a computed column and one that
        // owns a sequence all count as generated.
        return u"select attname::text, (exists (select 1 from pg_index where indrelid = attrelid and "
               u"indisprimary and attnum = any(indkey)))::int, (attidentity <> '' or attgenerated <> '' or "
               u"pg_get_serial_sequence(attrelid::regclass::text, attname) is not null)::int, "
               u"(select pg_get_expr(adbin, adrelid) from pg_attrdef where adrelid = attrelid and adnum = "
               u"attnum) "
               u"from pg_attribute where attrelid = to_regclass(concat_ws('.', quote_ident(cast(? as text)), "
               u"quote_ident(cast(? as text)))) and attnum > 0 and not attisdropped order by attnum";
    case DbDialect::MariaDb: // The end of a row's version belongs to the key too, but nobody writes it.
        // A bit's default is told as b'101'. Without its b it is a literal in quotes, which
        // plain_value can read.
        return u"select column_name, column_key = 'PRI' and is_generated = 'NEVER', "
               u"is_generated = 'ALWAYS' or extra like '%auto_increment%', "
               u"if(data_type = 'bit', trim(leading 'b' from column_default), column_default) "
               u"from information_schema.columns "
               u"where table_schema = coalesce(?, database()) and table_name = ? order by ordinal_position";
    case DbDialect::Standard: break;
    }
    // Generated columns and defaults aren't looked up here: each column is told as 0 and null. A
    // null schema is replaced by the row's own, and so matches every schema.
    return u"select c.column_name, (select count(*) from information_schema.table_constraints t join "
           u"information_schema.key_column_usage k on k.constraint_name = t.constraint_name and k.table_name "
           u"= "
           u"t.table_name where t.constraint_type = 'PRIMARY KEY' and t.table_name = c.table_name and "
           u"k.column_name = c.column_name), 0, null from information_schema.columns c where c.table_schema "
           u"= "
           u"coalesce(?, c.table_schema) and c.table_name = ? order by c.ordinal_position";
}

// Expects a closed literal, since the first and last units are dropped unseen.
std::u16string without_quotes(Text literal, const DbSyntax& syntax) {
    std::u16string inside;
    for (size_t at = 1; at + 1 < literal.size(); ++at) {
        const bool is_escape = syntax.backslash_escapes && literal[at] == u'\\';
        // Steps onto the second unit of a pair and takes that one: 'it''s' gives it's. Behind a
        // backslash only n and r stand for something else.
        at += is_escape || literal[at] == u'\'';
        const bool is_line_end = is_escape && (literal[at] == u'n' || literal[at] == u'r');
        inside += !is_line_end ? literal[at] : literal[at] == u'n' ? u'\n' : u'\r';
    }
    return inside;
}

// Reads a default as the database tells it, such as 'open'::text or -1. One that is computed is no plain
// value.
std::optional<std::u16string> plain_value(const DbValue& told, const DbSyntax& syntax) {
    std::u16string text = db_to_text(told);
    const std::vector<DbToken> tokens = db_scan(text, syntax);
    if (tokens.empty())
        return std::nullopt;
    if (tokens[0].text.starts_with(u'\'')) {
        const DbTokens rest = DbTokens(tokens).subspan(1);
        // The scan splits "::" into two signs, so a cast has at least three tokens behind the
        // literal. 'open'::character varying(20) passes; 'a' || 'b' doesn't, because of its other
        // signs.
        const bool is_cast = rest.size() > 2 && rest[0].is(u":") && rest[1].is(u":") &&
                             std::ranges::all_of(rest.subspan(2), [](const DbToken& token) {
                                 return token.is_name() || token.is(u"(") || token.is(u")") || token.is(u",");
                             });
        return rest.empty() || is_cast ? std::optional(without_quotes(tokens[0].text, syntax)) : std::nullopt;
    }
    if (tokens.size() == 1 && (tokens[0].is(u"true") || tokens[0].is(u"false")))
        return tokens[0].is(u"true") ? u"1" : u"0";
    // The conversion is only a test on a copy. The text itself is returned, so 1.50 keeps its last
    // zero.
    DbValue number = text;
    return db_convert(number, DBI_DECIMAL) ? std::optional(std::move(text)) : std::nullopt;
}

} // namespace

std::vector<DbTableColumn> db_table_columns(DBI_CONNECTION* connection, Text table) {
    DBI_PARAMS parameters(2);
    // Only the last two parts count: "main.books.entry" gives the schema "books" and the table
    // "entry". Without a point the first parameter stays unset.
    if (const size_t point = table.rfind(u'.'); point != Text::npos) {
        const Text schema = table.substr(0, point);
        parameters[0].value = std::u16string(schema.substr(schema.rfind(u'.') + 1));
        table.remove_prefix(point + 1);
    }
    parameters[1].value = std::u16string(table);
    shr_dbi_prepare_with(connection, columns_query(dialect_of(connection)), std::move(parameters));
    if (connection->status.succeeded())
        shr_dbi_dispatch(connection, DBI_RUN);

    const DbSyntax syntax = {.backslash_escapes = dialect_of(connection) == DbDialect::MariaDb};
    std::vector<DbTableColumn> columns;
    DBI_COLUMN row[] = {{DBI_VARCHAR, {}}, {DBI_LONG, {}}, {DBI_LONG, {}}, {DBI_VARCHAR, {}}};
    const auto is_set = [&](size_t index) {
        const auto* number = std::get_if<int64_t>(&row[index].value);
        return number && *number;
    };
    // Running out of rows ends this loop just as an error does. Only a failed status tells them
    // apart, and then the columns read so far are given up.
    while (connection->status.succeeded()) {
        shr_dbi_bind_columns(connection, row);
        shr_dbi_fetch_next(connection);
        if (connection->status.succeeded())
            columns.push_back(
                {db_to_text(row[0].value), is_set(1), is_set(2), plain_value(row[3].value, syntax)});
    }
    shr_dbi_end_statement(connection);
    if (connection->status.failed())
        return {};
    // Clears what the end of the rows left in the status, so that the caller sees success.
    connection->status = {};
    return columns;
}

std::vector<std::u16string> db_result_names(DBI_CONNECTION* connection) {
    std::vector<std::u16string> names;
    for (const DBI_DESCRIPTION& column : connection->channel->columns())
        names.push_back(column.name);
    return names;
}

std::u16string db_quote_name(Text name) {
    return db_quote(name, u'"');
}

// Splits at every point, one part for each call: a.b.c becomes "a"."b"."c".
std::u16string db_quote_table(Text name) {
    const size_t point = name.find(u'.');
    return point == Text::npos
               ? db_quote_name(name)
               : db_quote_name(name.substr(0, point)) + u'.' + db_quote_table(name.substr(point + 1));
}

bool db_can_return(const DBI_CONNECTION* connection) {
    return connection->link && connection->link->traits().returning;
}

bool db_types_texts_by_column(const DBI_CONNECTION* connection) {
    return dialect_of(connection) == DbDialect::Postgres;
}

bool db_keeps_decimals_as_texts(const DBI_CONNECTION* connection) {
    return dialect_of(connection) == DbDialect::Sqlite;
}

bool db_refuses_all(const DBI_CONNECTION* connection) {
    if (dialect_of(connection) != DbDialect::Sqlite || !connection->status.failed())
        return false;
    // An extended result code of SQLite has its primary code in the low byte: 517, a kind of busy,
    // is 2 * 256 + 5, and 5 is SQLITE_BUSY.
    const uint8_t kind = static_cast<uint8_t>(connection->status.db_code);
    return kind == SQLITE_BUSY || kind == SQLITE_LOCKED || kind == SQLITE_READONLY || kind == SQLITE_FULL;
}

// A writer on SQLite has the whole file.
std::u16string_view db_locking_clause(const DBI_CONNECTION* connection) {
    return dialect_of(connection) == DbDialect::Sqlite ? u"" : u" for update";
}

bool db_has_refused_statement(const DBI_STATUS& status) {
    return status.failed() && status.text.starts_with(u"42"); // A server's texts begin with the SQLSTATE.
}

std::u16string_view db_empty_row(const DBI_CONNECTION* connection) {
    return dialect_of(connection) == DbDialect::MariaDb ? u"() values ()" : u"default values";
}

// An index there takes 3,072 bytes in all. The usual order of texts would find "a", "A" and "a " equal.
static std::u16string mariadb_key_type(DBI_TYPE type, size_t key_columns) {
    constexpr size_t INDEX_BYTES = 3072, LETTER_BYTES = 4;
    // The columns of a key share the bytes evenly. With two, each has 1,536, which is varchar(384)
    // at four bytes a letter. The count must not be 0, which the caller sees to.
    const size_t bytes = INDEX_BYTES / key_columns;
    if (type == DBI_BLOB)
        return u"varbinary(" + db_to_text(static_cast<int64_t>(bytes)) + u")";
    return u"varchar(" + db_to_text(static_cast<int64_t>(bytes / LETTER_BYTES)) +
           u") character set utf8mb4 collate utf8mb4_nopad_bin";
}

std::u16string db_column_type(const DBI_CONNECTION* connection, DBI_TYPE type, std::optional<uint8_t> scale,
                              size_t key_columns) {
    const DbDialect dialect = dialect_of(connection);
    const bool is_mariadb = dialect == DbDialect::MariaDb;
    // This comes before the switch because MariaDB can't index a whole longtext or longblob.
    if (is_mariadb && key_columns > 0 && (type == DBI_CHAR || type == DBI_VARCHAR || type == DBI_BLOB))
        return mariadb_key_type(type, key_columns);
    switch (type) {
    case DBI_CHAR:
    case DBI_VARCHAR:
        return is_mariadb ? u"longtext" : dialect == DbDialect::Standard ? u"varchar(4000)" : u"text";
    case DBI_BYTE:
    case DBI_INTEGER: return u"smallint";
    // An unsigned type needs the next larger signed one: 65,535 is too much for a smallint, and
    // 4,294,967,295 for an integer.
    case DBI_UINT:
    case DBI_PROCEDURE_LONG:
    case DBI_LONG: return u"integer";
    case DBI_ULONG:
    case DBI_LONGLONG: return u"bigint";
    case DBI_BOOLEAN: return u"boolean";
    case DBI_REAL: return u"real";
    case DBI_FLOAT:
    case DBI_DOUBLE: return u"double precision";
    case DBI_DATE: return u"date";
    // Without the 6, MariaDB would drop the fractions of a second.
    case DBI_TIME: return is_mariadb ? u"time(6)" : u"time";
    case DBI_DATETIME: return is_mariadb ? u"datetime(6)" : u"timestamp";
    case DBI_BLOB: return is_mariadb ? u"longblob" : dialect == DbDialect::Postgres ? u"bytea" : u"blob";
    case DBI_MONEY:
    case DBI_DECIMAL: break;
    }
    // There a column of numbers keeps 15 digits, and one of texts is ordered by its letters. This one takes
    // each value as it comes: as a number where that is exact.
    if (dialect == DbDialect::Sqlite)
        return u"decimal blob";
    if (!scale && dialect == DbDialect::Postgres)
        return u"numeric";
    // This leaves 28 digits before the point.
    constexpr uint8_t USUAL_SCALE = 10;
    return u"numeric(38, " + db_to_text(int64_t{scale.value_or(USUAL_SCALE)}) + u")";
}
