// The expressions of filters, sorts, rules, formulas, charts and Find. They never reach the database.
#pragma once

#include "rbe/definition/rbe_definition.h"

#include <span>

namespace rbe {

class Object;

// --- Compiling: each throws a Mistake ----------------------------------------------------------------------

Expression compile(const Definition& definition, TextView text);
std::vector<SortKey> compile_order(const Definition& definition, TextView text);

// --- Evaluating --------------------------------------------------------------------------------------------

// Where an expression stands.
struct Scope {
    int32_t row = 0; // Without that row the fields are null.
    RbBuffer buffer = RbBuffer::Current;

    // Sums count over the rows listed; without a list over the row's group of that level, or else all.
    std::span<const int32_t> rows = {};
    int32_t level = 0;

    // This field reads as that value, which it is about to get.
    RbColumn proposed_field = 0;
    const Value* proposed = nullptr;
};

// It gives nothing when values don't go together, or a global function fails. That one may do anything to the
// object: the caller keeps the expression, and looks at the rows' version afterwards.
std::optional<Value> evaluate(Object& object, const Expression& expression, const Scope& scope);

bool is_true(const Value& value);

} // namespace rbe
