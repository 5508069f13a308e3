// What clients that write their own statements need to know of tables, names and types.
#pragma once

#include "db/dbi.h"

struct DbTableColumn {
    std::u16string name;
    bool is_key;                           // It is part of the primary key.
    bool is_generated;                     // The database gives it its value.
    std::optional<std::u16string> initial; // its default, where that is a plain value
};

// The table's name is without quotes, and may be qualified by its schema. There are no columns when it
// doesn't exist, or after an error, which the status tells. The connection's own statement ends.
std::vector<DbTableColumn> db_table_columns(DBI_CONNECTION* connection, std::u16string_view table);

// The names of the columns that the running statement gives.
std::vector<std::u16string> db_result_names(DBI_CONNECTION* connection);

// A name in quotes; the second takes points as parting schema and table.
std::u16string db_quote_name(std::u16string_view name);
std::u16string db_quote_table(std::u16string_view name);

// Tells whether an INSERT can end in "returning", and so give what was generated.
bool db_can_return(const DBI_CONNECTION* connection);

// Tells whether a text takes the type of the column that it is compared with. There a `real` has to be looked
// for by a text: a number would be compared with digits that the column has lost.
bool db_types_texts_by_column(const DBI_CONNECTION* connection);

// Tells whether a column can hold a decimal as a text, where 7 and 7.0 differ.
bool db_keeps_decimals_as_texts(const DBI_CONNECTION* connection);

// Tells whether the last statement failed because the whole database is locked, full or only to be read. Then
// any other would fail too, after the same time.
bool db_refuses_all(const DBI_CONNECTION* connection);

// What a query ends in when nobody else may change its rows before the transaction has ended.
std::u16string_view db_locking_clause(const DBI_CONNECTION* connection);

// Tells whether the database has refused the statement itself, as a comparison that a column doesn't allow.
bool db_has_refused_statement(const DBI_STATUS& status);

// How an INSERT goes on behind the table's name when the row has no values of its own.
std::u16string_view db_empty_row(const DBI_CONNECTION* connection);

// How CREATE TABLE declares a column that keeps every value of that type. One of a key's columns gets what an
// index has room for, so it has to be told how many these are.
std::u16string db_column_type(const DBI_CONNECTION* connection, DBI_TYPE type,
                              std::optional<uint8_t> scale = std::nullopt, size_t key_columns = 0);
