/*
 * Reads a pipeline's text into a `Definition`, and makes of its query the SQL that is run or
 * described. `read_definition` takes the text line by line and throws a `Mistake` for what it
 * can't accept, among it a parameter in the query that was not declared. The query is later walked
 * again by `bound_query`, which puts in markers and gathers their values in step, and by
 * `query_with_nulls`, which needs no arguments. Arguments belong to parameters by position, in the
 * order of their declaration.
 */
#include "dpl/dpl_definition.h"

#include "db/db_sqltext.h"

#include <algorithm>
#include <cmath>

namespace dpl {
namespace {

// The words stand in the order of the enumerators of `Mode`.
constexpr TextView MODES[] = {u"create", u"append", u"replace"};

constexpr std::pair<TextView, DBI_TYPE> TYPES[] = {
    {u"string", DBI_VARCHAR}, {u"long", DBI_LONG}, {u"ulong", DBI_ULONG},       {u"number", DBI_DOUBLE},
    {u"double", DBI_DOUBLE},  {u"real", DBI_REAL}, {u"decimal", DBI_DECIMAL},   {u"boolean", DBI_BOOLEAN},
    {u"date", DBI_DATE},      {u"time", DBI_TIME}, {u"datetime", DBI_DATETIME},
};

// Gives the number of parameters when the name is not among them, so callers compare the result
// with a size.
size_t index_of(const Definition& definition, const Text& parameter) {
    return std::ranges::find(definition.parameters, parameter, &Parameter::name) -
           definition.parameters.begin();
}

// --- Reading -----------------------------------------------------------------------------------------------

void read_parameter(Definition& definition, Clauses& in) {
    Parameter parameter = {in.name(), {}};
    if (index_of(definition, parameter.name) < definition.parameters.size())
        throw Mistake{u"there is already a parameter '" + parameter.name + u"'"};
    for (const auto& [word, type] : TYPES) {
        // Once a type is found no further word is skipped, so a second one stays in the line for
        // `expect_end`.
        if (!parameter.type && in.skip(word))
            parameter.type = type;
    }
    definition.parameters.push_back(parameter);
}

void read_target(Definition& definition, Clauses& in) {
    definition.table = in.word_or_quoted();
    definition.mode = read_choice<Mode>(in, MODES);
    if (!in.skip(u","))
        return;
    in.expect(u"by");
    // The comma between key columns may be left out: `by a, b` and `by a b` both give two names.
    // After a comma another name is read even at the end of the line.
    do
        definition.key.push_back(in.word_or_quoted());
    while (in.skip(u",") || !in.at_end());
}

void read_statement(Definition& definition, Clauses& in) {
    const Text word = in.word();
    if (word == u"query")
        definition.query = in.quoted();
    else if (word == u"parameter")
        read_parameter(definition, in);
    else if (word == u"into")
        read_target(definition, in);
    else if (word == u"commit" && in.skip(u"every"))
        definition.block = in.number(1, INT32_MAX);
    else if (word == u"errors")
        definition.most_errors = in.number(0, INT32_MAX);
    else
        throw Mistake{u"unknown word '" + word + u"'"};
    in.expect_end();
}

// --- Arguments ---------------------------------------------------------------------------------------------

// A whole number is an integer, which every database takes in the place of any number.
DBI_TYPE own_type(const RbArgument& argument, const DbValue& value) {
    const auto* real = std::get_if<float>(&value);
    const auto* number = std::get_if<double>(&value);
    // 3.0 goes as a long; 2.5 and 3000000000.0 keep their floating type, and so do NaN and
    // infinity, which fail one of the two tests.
    const auto is_long = [](double size) {
        return size == std::trunc(size) && std::abs(size) <= INT32_MAX;
    };
    if (argument.is_boolean)
        return DBI_BOOLEAN;
    switch (argument.type) {
    case RbType::Real: return real && is_long(*real) ? DBI_LONG : DBI_REAL;
    case RbType::Number: return number && is_long(*number) ? DBI_LONG : DBI_DOUBLE;
    case RbType::Decimal: return DBI_DECIMAL;
    case RbType::Date: return DBI_DATE;
    case RbType::Time: return DBI_TIME;
    case RbType::DateTime: return DBI_DATETIME;
    default: return DBI_VARCHAR;
    }
}

// An array becomes a list.
bool add_argument(Statement& statement, const Parameter& parameter, const RbArgument& argument) {
    // An empty array still needs something in its place: `in (null)` is valid SQL and matches no
    // row. No parameter is added for it.
    statement.text += argument.values.empty() ? u"null" : u"";
    for (const DbValue& given : argument.values) {
        // A real stays one, whatever the parameter says, and so finds the column that it is from.
        const DBI_TYPE own = own_type(argument, given), declared = parameter.type.value_or(own);
        const bool stays_real =
            std::holds_alternative<float>(given) && (declared == DBI_DOUBLE || declared == DBI_DECIMAL);
        const DBI_TYPE type = stays_real ? own : declared;
        DbValue value = given;
        // A moment goes through text: `parameter_of` first marks it as the date or time that the
        // argument is, and `db_convert` then starts from that text.
        if (std::holds_alternative<ShrDateTime>(value))
            value = db_to_text(parameter_of(value, own).value);
        if (!db_convert(value, type))
            return false;
        // Comparing addresses finds the first element, so three values give `?, ?, ?`. Each marker
        // is followed by its parameter, which keeps the two in the same order.
        statement.text += &given == &argument.values.front() ? u"?" : u", ?";
        statement.parameters.push_back(parameter_of(std::move(value), type));
    }
    return true;
}

} // namespace

Definition read_definition(TextView text) {
    Definition definition;
    for (const SourceLine& line : lines_after(u"pipeline", text))
        read_line(line, [&](Clauses& in) { read_statement(definition, in); });
    if (definition.query.empty() || definition.table.empty())
        throw Mistake{u"a pipeline needs 'query' and 'into'"};
    Text rest, unknown;
    // The replaced text is thrown away, as this pass is there for the names alone. `unknown` keeps
    // the refused name for the message.
    db_replace_parameters(definition.query, rest, [&](const Text& name) {
        unknown = index_of(definition, name) < definition.parameters.size() ? u"" : name;
        return unknown.empty();
    });
    if (!unknown.empty())
        throw Mistake{u"unknown parameter " + unknown};
    return definition;
}

std::optional<Statement> bound_query(const Definition& definition, const RbArguments& arguments) {
    Statement statement;
    bool fits = true;
    db_replace_parameters(definition.query, statement.text, [&](const Text& name) {
        const size_t index = index_of(definition, name);
        // The definition must come from `read_definition`, which has made sure that each name in
        // the query has an index. A declared parameter that the query doesn't use is not looked
        // at, so its argument may be missing; one that is used twice is added twice. The values
        // are appended to the very text that is being built.
        fits = index < arguments.size() &&
               add_argument(statement, definition.parameters[index], arguments[index]);
        return fits;
    });
    return fits ? std::optional(std::move(statement)) : std::nullopt;
}

Text query_with_nulls(const Definition& definition) {
    Text text;
    db_replace_parameters(definition.query, text, [&](const Text&) {
        text += u"null";
        return true;
    });
    return text;
}

DBI_PARAM parameter_of(DbValue value, DBI_TYPE type) {
    // Any moment that is not sent as a datetime is marked, as a date for DBI_DATE and otherwise as
    // a time.
    if (auto* moment = std::get_if<ShrDateTime>(&value); moment && type != DBI_DATETIME)
        *moment = type == DBI_DATE ? db_marked_date(*moment) : db_marked_time(*moment);
    DBI_PARAM parameter;
    parameter.boolean = type == DBI_BOOLEAN;
    // A boolean travels as an integer, and the flag beside it remembers what it was.
    parameter.type = parameter.boolean ? DBI_INTEGER : type;
    parameter.value = std::move(value);
    return parameter;
}

} // namespace dpl
