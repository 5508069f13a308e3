// SyntaxFromSQL: a definition made from what the database tells of a query.
#include "db/db_schema.h"
#include "db/db_sqltext.h"
#include "rbe/database/rbe_database.h"
#include "rbe/definition/rbe_words.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace rbe {
namespace {

// Turns an SQL query into the text of a definition: the connection describes the query, its
// columns become fields, and where a single table can be written back, that table and its key are
// added. syntax_for runs these steps in order and puts the caller's presentation behind the
// result. Fields must stand in the order of the described columns, since add_writing numbers them
// by position. Failures are thrown as Mistake and end in op::syntax_from_sql, which hands them
// over and returns null.
void check(const DBI_CONNECTION* connection) {
    if (connection->status.failed())
        throw Mistake{connection->status.text};
}

// The query's parameters count as null, and are noted in their order.
DBI_DESCRIPTIONS describe(DBI_CONNECTION* connection, Definition& definition) {
    Text text;
    db_replace_parameters(definition.query, text, [&](const Text& name) {
        // A name that comes twice gives one parameter but two nulls.
        if (!std::ranges::count(definition.parameters, name, &Parameter::name))
            definition.parameters.push_back({name, RbType::None});
        text += u"null";
        return true;
    });
    shr_dbi_describe(connection, text);
    check(connection);
    // add_writing takes the first column without asking, so an empty description has to end here.
    if (connection->description.empty())
        throw Mistake{shr_text(ShrText::NoRowsGiven)};
    return connection->description;
}

// Two of them may be one and the same table, so the columns' origins don't tell it.
bool reads_several_tables(std::span<const DbToken> query) {
    if (db_find(query, u"join") || db_find(query, u"union"))
        return true;
    constexpr TextView CLAUSES_AFTER_FROM[] = {u"where", u"group", u"having", u"order", u"limit"};
    // Starting at "from" passes over the commas between the selected columns. In "from a, b where"
    // no clause stands before the comma, so there are two tables; in "from a where x in (1, 2)"
    // the "where" does, so it counts as one.
    const size_t comma = db_find(query, u",", db_find(query, u"from").value_or(0)).value_or(query.size());
    const auto stands_before = [&](TextView clause) {
        return db_find(query.first(comma), clause).has_value();
    };
    return comma < query.size() && std::ranges::none_of(CLAUSES_AFTER_FROM, stands_before);
}

void add_writing(DBI_CONNECTION* connection, const DBI_DESCRIPTIONS& columns, Definition& definition) {
    const Text& name = columns.front().table;
    const std::vector<DbToken> tokens = db_scan(definition.query);
    if (name.empty() || reads_several_tables(tokens) ||
        std::ranges::count(columns, name, &DBI_DESCRIPTION::table) != std::ssize(columns))
        return;
    const std::optional<Text> table = db_table_in(tokens, name);
    if (!table)
        return;
    // The work is done on a copy, so each early return leaves the definition as it was.
    Definition writing = definition;
    for (const DbTableColumn& column : db_table_columns(connection, *table)) {
        const auto found = std::ranges::find(columns, column.name, &DBI_DESCRIPTION::origin);
        if (found == columns.end()) {
            // A row can't be found again without its whole key, so one missing key column rules
            // out writing. Other columns that the query lacks are just passed over.
            if (column.is_key)
                return;
            continue;
        }
        // Fields count from 1: a column found at index 2 is field 3.
        const auto number = static_cast<RbColumn>(found - columns.begin() + 1);
        // An empty name locks the field further down and, if the field is part of the key, rules
        // out writing.
        writing.item(number).stored = found->type == DBI_BLOB ? Text() : column.name;
        writing.item(number).generated = column.is_generated;
        if (!column.is_generated && column.initial && convert(*column.initial, writing.item(number).type))
            writing.item(number).starts = column.initial;
        if (column.is_key)
            writing.key.push_back(number);
    }
    // Otherwise a failed read that gave no columns would pass for a table without a key.
    check(connection);
    const auto is_stored = [&](RbColumn field) {
        return !writing.item(field).stored.empty();
    };
    // What is typed into a column that comes a second time would be lost without a word.
    for (RbColumn field = 1; writing.has_field(field); ++field)
        writing.item(field).locked = !is_stored(field);
    writing.table = *table;
    if (!writing.key.empty() && std::ranges::all_of(writing.key, is_stored))
        definition = std::move(writing);
}

// Where the presentation declares any parameter, it declares them all, in the order of Retrieve's arguments.
bool declares_parameters(TextView presentation) {
    for (Clauses lines(presentation); !lines.at_end(); lines.up_to(u'\n')) {
        if (lines.skip(u"parameter"))
            return true;
    }
    return false;
}

Text syntax_for(DBI_CONNECTION* connection, TextView sql, TextView presentation) {
    Definition definition;
    definition.query = trimmed(sql);
    const DBI_DESCRIPTIONS columns = describe(connection, definition);
    for (const DBI_DESCRIPTION& column : columns) {
        Item& field = add_field(definition, column.name, field_type(column.type));
        if (column.type == DBI_LONGLONG)
            field.places = 0;
        else if (column.scale.value_or(0) > 0) // Drivers tell 0 also where any number of places is allowed.
            field.places = column.scale;
        field.is_boolean = column.type == DBI_BOOLEAN;
    }
    add_writing(connection, columns, definition);
    if (declares_parameters(presentation))
        definition.parameters.clear();
    const Text text = write_definition(definition) + Text(presentation);
    // This is only a test: the result is dropped, and a Mistake thrown here reaches the caller in
    // place of the text.
    read_definition(text);
    return text;
}

} // namespace

char16_t* op::syntax_from_sql(COB_THIS* ctx, DBI_CONNECTION* connection, const char16_t* sql,
                              const char16_t* presentation, RbErrors* errors) {
    try {
        // The temporary that holds the statement lives until the whole expression is done, and so
        // outlasts syntax_for. The text is a temporary too, hence the copy.
        return ob_dup_string(ctx,
                             syntax_for(shr_dbi_open_statement(connection).get(), sql, presentation).c_str());
    } catch (const Mistake& mistake) {
        hand_over(mistake.told(), errors);
        return nullptr;
    }
}

} // namespace rbe
