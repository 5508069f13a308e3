/*
 * Rates how well an argument fits a parameter, as a cost that lets candidates be compared. An
 * argument first goes through ob_classify_actual, which settles how it is matched and, for a
 * class, lists its ancestors; ob_rate_argument then uses that result for each parameter. Values
 * are rated by argument_cost, from tables for numbers and texts and by walking ancestors for
 * classes. References start from the same cost, but rate_reference then turns down most of what
 * would need a conversion. The status beside a cost matters only when the cost is
 * OB_COST_NO_MATCH.
 */
#include "classes/calls/obargcost.h"

#include "classes/routines/obprotoquery.h"
#include "groups/loading/obgrptab.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace {

// --- The costs between built-in types ----------------------------------------------------------------------

constexpr uint16_t NO = OB_COST_NO_MATCH;

// Rows are the argument's type, columns the parameter's.
constexpr OB_VALUE_TYPE NUMBERS[] = {OB_INT,  OB_LONG,  OB_FLOAT,  OB_DOUBLE,   OB_DEC,
                                     OB_UINT, OB_ULONG, OB_HANDLE, OB_LONGLONG, OB_BYTE};
// The costs only rank the choices within a row and are not symmetric: an INT goes to a UINT for 1
// and to a LONG for 2, so the UINT is preferred, while INT to BYTE costs 8 and BYTE to INT 1. LONG
// and HANDLE cost 0 both ways and count as the same type.
constexpr uint8_t NUMBER_COSTS[][std::size(NUMBERS)] = {
    {0, 2, 4, 5, 6, 1, 3, 2, 7, 8}, // INT
    {6, 0, 2, 3, 4, 5, 1, 0, 7, 8}, // LONG
    {6, 4, 0, 1, 2, 5, 3, 7, 7, 8}, // FLOAT
    {6, 4, 2, 0, 1, 5, 3, 7, 7, 8}, // DOUBLE
    {6, 4, 2, 1, 0, 5, 3, 7, 7, 8}, // DEC
    {6, 2, 3, 4, 5, 0, 1, 7, 7, 8}, // UINT
    {6, 1, 2, 3, 4, 5, 0, 7, 7, 8}, // ULONG
    {2, 0, 2, 3, 1, 6, 4, 0, 7, 8}, // HANDLE
    {7, 5, 2, 3, 1, 6, 4, 5, 0, 8}, // LONGLONG
    {1, 3, 5, 6, 7, 2, 4, 8, 8, 0}, // BYTE
};
// Checks the rows only. A type added to NUMBERS needs an entry in each row too, as entries left
// out become 0, which is an exact match.
static_assert(std::size(NUMBER_COSTS) == std::size(NUMBERS));

// Rows and columns: STRING, CHAR, STRING array, CHAR array.
constexpr uint16_t TEXT_COSTS[4][4] = {
    {0, 2, NO, 1},
    {1, 0, NO, NO},
    {NO, NO, 0, 2},
    {1, NO, 2, 0},
};

struct TypeCosts {
    uint16_t of[OB_VALUE_TYPES][OB_VALUE_TYPES];
};
// Spreads the small table over all pairs of built-in types at compile time, so that a lookup needs
// no search. Pairs with a type outside NUMBERS keep NO.
constexpr TypeCosts number_costs = [] {
    TypeCosts costs;
    for (auto& row : costs.of)
        std::ranges::fill(row, NO);
    for (size_t from = 0; from < std::size(NUMBERS); ++from) {
        for (size_t to = 0; to < std::size(NUMBERS); ++to)
            costs.of[NUMBERS[from]][NUMBERS[to]] = NUMBER_COSTS[from][to];
    }
    return costs;
}();

constexpr OB_MATCHING matching_of(uint16_t type) {
    switch (type) {
    case OB_VOID:
    case OB_ANY: return OB_MATCH_ANY;
    case OB_STRING:
    case OB_CHAR: return OB_MATCH_TEXT;
    default: break;
    }
    if (ob_names_class(type))
        return OB_MATCH_CLASS;
    // Whatever is left, such as a built-in type without a cost table, matches only itself.
    return std::ranges::find(NUMBERS, type) != std::end(NUMBERS) ? OB_MATCH_NUMBER : OB_MATCH_EXACT;
}

// The parameter's type is checked before it is used as an index, since it may name a class. The
// argument's type needs no check: only types from NUMBERS are matched this way.
uint16_t number_cost(const OB_ACTUAL& actual, const OB_ARGUMENT& parameter) {
    return parameter.type < OB_VALUE_TYPES && parameter.is_array() == actual.array
               ? number_costs.of[actual.type][parameter.type]
               : NO;
}

uint16_t text_cost(const OB_ACTUAL& actual, const OB_ARGUMENT& parameter) {
    const auto place = [](uint16_t type, bool array) {
        // Gives 0 for STRING, 1 for CHAR, 2 for a STRING array and 3 for a CHAR array. A STRING
        // passed to a CHAR array thus reads TEXT_COSTS[0][3], which is 1.
        return (type == OB_CHAR) + 2 * array;
    };
    return matching_of(parameter.type) == OB_MATCH_TEXT
               ? TEXT_COSTS[place(actual.type, actual.array)][place(parameter.type, parameter.is_array())]
               : NO;
}

// --- Classes -----------------------------------------------------------------------------------------------

uint16_t class_cost(COB_THIS* ctx, const OB_RATED_ACTUAL& argument, OB_GROUP* group,
                    const OB_ARGUMENT& parameter) {
    if (parameter.is_array() != argument.actual.array || !ob_names_class(parameter.type))
        return NO;
    // The parameter's type number is resolved in the group that declares it, not in the
    // argument's.
    const OB_CLASS_REF wanted = ob_resolve_class(ctx, group, parameter.type);
    if (wanted == OB_NO_CLASS_REF)
        return NO;
    const auto is_wanted = [&](const OB_CLASS_REF& type) {
        return ob_is_same_class(ctx, type, wanted);
    };
    // The position in the chain is the cost: 0 for the argument's own class, 1 for its parent, and
    // so on.
    const auto found = std::ranges::find_if(argument.chain, is_wanted);
    if (found != argument.chain.end())
        return static_cast<uint16_t>(found - argument.chain.begin());

    // Otherwise the parameter's class may stand below the argument's, so the walk goes up from
    // there. A direct child costs 32001, a grandchild 32002.
    AncestorWalk walk(ctx, wanted);
    uint16_t cost = OB_COST_DESCENDANT;
    while (walk.up()) {
        ++cost;
        if (ob_is_same_class(ctx, walk.at(), argument.chain.front()))
            return cost;
    }
    return NO;
}

// --- Arrays by reference -----------------------------------------------------------------------------------

bool has_bounds_of(const OB_ACTUAL& actual, OB_GROUP* group, const OB_ARGUMENT& parameter, bool exact) {
    if (!parameter.is_array())
        return false;
    // A parameter without fixed bounds gives an empty span, which equals only an argument that has
    // no dimensions either.
    const OB_ARRAYDEF* declared = ob_argument_array(group, &parameter);
    const std::span<const OB_BOUNDS> bounds = declared && declared->is_bounded()
                                                  ? std::span(declared->bounds(), declared->dimensions())
                                                  : std::span<const OB_BOUNDS>();
    const auto is_alike = [exact](const OB_BOUNDS& a, const OB_BOUNDS& b) {
        const auto extent = [](const OB_BOUNDS& of) {
            // Widened before subtracting, so that far apart bounds don't overflow. 1 to 5 and 0 to
            // 4 both give 4 and are alike unless exact bounds are asked for.
            return int64_t{of.upper} - of.lower;
        };
        return exact ? a.lower == b.lower && a.upper == b.upper : extent(a) == extent(b);
    };
    return std::ranges::equal(bounds, std::span(actual.bounds, actual.dimensions), is_alike);
}

} // namespace

std::optional<OB_RATED_ACTUAL> ob_classify_actual(COB_THIS* ctx, const OB_ACTUAL& actual,
                                                  std::pmr::memory_resource* memory) {
    if (actual.type >= OB_VALUE_TYPES && !ob_names_class(actual.type))
        return {};
    OB_RATED_ACTUAL rated = {actual, matching_of(actual.type), std::pmr::vector<OB_CLASS_REF>(memory)};
    if (rated.matching != OB_MATCH_CLASS)
        return rated;

    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, actual.group), actual.type);
    if (type == OB_NO_CLASS_REF)
        return {};
    // Saves regrowing the vector; deeper chains are still taken in full.
    constexpr size_t USUAL_DEPTH = 8;
    rated.chain.reserve(USUAL_DEPTH);
    AncestorWalk walk(ctx, type);
    do {
        rated.chain.push_back(walk.at());
    } while (walk.up());
    // The walk also stops at an ancestor that can't be reached, and a chain cut short would give
    // wrong ratings.
    if (walk.is_broken())
        return {};
    return rated;
}

// By the types alone, as when the argument is passed by value.
static uint16_t argument_cost(COB_THIS* ctx, const OB_RATED_ACTUAL& argument, OB_GROUP* group,
                              const OB_ARGUMENT& parameter) {
    const OB_ACTUAL& actual = argument.actual;
    // The value's real type is unknown here, so it may go to any parameter, at a high cost unless
    // that is an ANY too.
    if (argument.matching == OB_MATCH_ANY)
        return parameter.type == OB_ANY ? 0 : OB_COST_ANY;
    // A plain ANY takes arrays as well, but an ANY array takes only arrays.
    if (parameter.type == OB_ANY)
        return !parameter.is_array() || actual.array ? OB_COST_ANY : NO;
    switch (argument.matching) {
    case OB_MATCH_NUMBER: return number_cost(actual, parameter);
    case OB_MATCH_TEXT: return text_cost(actual, parameter);
    case OB_MATCH_CLASS: return class_cost(ctx, argument, group, parameter);
    default: return parameter.type == actual.type && parameter.is_array() == actual.array ? 0 : NO;
    }
}

// A variable has to be of the parameter's type, or a class below it.
static OB_RATING rate_reference(COB_THIS* ctx, const OB_RATED_ACTUAL& argument, OB_GROUP* group,
                                const OB_ARGUMENT& parameter, const OB_RATING_RULES& rules) {
    const OB_ACTUAL& actual = argument.actual;
    if (!actual.lvalue)
        return {NO, OB_NO_LVALUE};
    const uint16_t cost = argument_cost(ctx, argument, group, parameter);
    if (cost == 0) {
        const bool fits =
            !rules.strict || !actual.array || has_bounds_of(actual, group, parameter, rules.exact_bounds);
        return {fits ? cost : NO, OB_TYPES_DIFFER};
    }
    if (cost == OB_COST_ANY) {
        const bool refused = rules.strict && ctx->mode == OB_MODE_MINIMUM;
        return {refused ? NO : cost, OB_REFERENCE_TYPE_DIFFERS};
    }
    // Numbers and texts that would need converting end here, as do arrays whose class isn't the
    // parameter's or one below it.
    if (argument.matching != OB_MATCH_CLASS || (cost >= OB_COST_DESCENDANT && actual.array))
        return {NO, OB_REFERENCE_TYPE_DIFFERS};
    if (cost < OB_COST_DESCENDANT)
        return {cost, OB_FOUND};
    // The reference is refused either way; this only picks the reason to report.
    const bool is_class =
        ob_names_class(parameter.type) && ob_resolve_class(ctx, group, parameter.type) != OB_NO_CLASS_REF;
    return {NO, is_class ? OB_REFERENCE_TO_ANCESTOR : OB_TYPES_DIFFER};
}

OB_RATING ob_rate_argument(COB_THIS* ctx, const OB_RATED_ACTUAL& argument, OB_GROUP* group,
                           const OB_ARGUMENT& parameter, const OB_RATING_RULES& rules) {
    switch (parameter.passing()) {
    // A list takes whatever comes, but at 65500 it costs more than even an ANY at 65490.
    case OB_VARIABLE_LIST: return {OB_COST_LIST, OB_FOUND};
    case OB_BY_REFERENCE: return rate_reference(ctx, argument, group, parameter, rules);
    default: return {argument_cost(ctx, argument, group, parameter), OB_TYPES_DIFFER};
    }
}
