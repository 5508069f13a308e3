// What a pipeline is to do. docs/rowboards.md tells the text.
#pragma once

#include "clauses/clauses.h"
#include "dpl/dpl.h"

namespace dpl {

using namespace clauses;

struct Parameter {
    Text name;
    std::optional<DBI_TYPE> type; // Without one the argument is taken as it comes.
};

enum class Mode { Create, Append, Replace };

struct Definition {
    Text query;
    std::vector<Parameter> parameters;
    Text table;
    Mode mode = Mode::Append;
    std::vector<Text> key;        // of a table that is made
    std::optional<int32_t> block; // So many rows are committed at a time; without it all at the end.
    int32_t most_errors = 100;
};

Definition read_definition(TextView text); // It throws a Mistake.

struct Statement {
    Text text;
    DBI_PARAMS parameters;
};

// Gives the query with a marker for each value, and nothing when an argument is missing or doesn't fit.
std::optional<Statement> bound_query(const Definition& definition, const RbArguments& arguments);
Text query_with_nulls(const Definition& definition); // to be described

// A value as it was fetched, made ready to be sent.
DBI_PARAM parameter_of(DbValue value, DBI_TYPE type);

} // namespace dpl
