// The expressions of filters, sorts, rules, formulas, charts and Find. They never reach the database.
#pragma once

#include "rbe/definition/rbe_definition.h"

#include <functional>
#include <span>

namespace rbe {

class Object;

// It gives nothing for arguments that it can't take. Unless it takes nulls, one makes the result null.
struct Function {
    TextView name;
    uint8_t least, most;
    std::optional<Value> (*apply)(std::span<const Value> arguments);
    bool takes_nulls = false;
};

// The operators are among them, by their signs.
const Function* find_function(TextView name);

struct Node {
    enum Kind {
        Literal,
        Item,
        Parameter,
        Call,
        Global,
        And,
        Or,
        If,
        RowNumber, // This and those after it depend on the other rows.
        Sum,
        Count,
        Min,
        Max,
        Average
    };

    Kind kind;
    Value value = {};    // a literal's, or the name of a global function
    RbColumn number = 0; // of an item, or of a parameter from 0
    const Function* function = nullptr;
    std::vector<Node> operands = {};
    uint32_t height = 1;
};

// --- Compiling: each throws a Mistake ----------------------------------------------------------------------

Expression compile(const Definition& definition, TextView text);
std::vector<SortKey> compile_order(const Definition& definition, TextView text);

// For what a running script makes or changes. The entries that were used before aren't looked at: the
// functions of a library's definition may have been built after it, and are checked with the application.
void check_functions(COB_THIS* ctx, const Definition& changed, const std::vector<Text>& used_before);

// Visits a tree's nodes, the outer ones first.
void walk(const Node& tree, const std::function<void(const Node&)>& visit);

// --- Evaluating --------------------------------------------------------------------------------------------

// Where an expression stands.
struct Scope {
    int32_t row = 0; // Without that row the fields are null.
    RbBuffer buffer = RbBuffer::Current;

    // Sums count over the rows listed; without a list over the row's group of that level, or else all.
    std::span<const int32_t> rows = {};
    int32_t level = 0;

    // The fields from this one on read as those values, which they are about to get.
    RbColumn first_proposed = 0;
    std::span<const Value> proposed = {};
};

// It gives nothing when values don't go together, or a global function fails. That one may do anything to the
// object: the caller keeps the expression, and looks at the rows' version afterwards.
std::optional<Value> evaluate(Object& object, const Expression& expression, const Scope& scope);

bool is_true(const Value& value);

} // namespace rbe
