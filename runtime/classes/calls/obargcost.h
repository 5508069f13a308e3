// What it costs to pass an argument to a parameter: 0 for an exact match, more the further the types are
// apart.
#pragma once

#include "classes/calls/obsearch.h"
#include "classes/types/obancest.h"

#include <memory_resource>
#include <optional>
#include <vector>

constexpr uint16_t OB_COST_DESCENDANT = 32000; // the parameter's class stands below the argument's: by levels
constexpr uint16_t OB_COST_ANY = 65490;
constexpr uint16_t OB_COST_LIST = 65500;
constexpr uint16_t OB_COST_NO_MATCH = 65533;
constexpr uint16_t OB_COST_NONE_YET = 65534;

enum OB_MATCHING : uint8_t {
    OB_MATCH_NUMBER = 0,
    OB_MATCH_TEXT = 1,
    OB_MATCH_ANY = 2,
    OB_MATCH_CLASS = 3,
    OB_MATCH_EXACT = 4,
};

// An argument with its classes resolved, once for all candidates.
struct OB_RATED_ACTUAL {
    OB_ACTUAL actual;
    OB_MATCHING matching;
    std::pmr::vector<OB_CLASS_REF> chain; // its class, then all ancestors
};
// Nothing when the type is none, or its class or an ancestor isn't there.
std::optional<OB_RATED_ACTUAL> ob_classify_actual(COB_THIS* ctx, const OB_ACTUAL& actual,
                                                  std::pmr::memory_resource* memory);

struct OB_RATING_RULES {
    bool strict = true;        // what is passed by reference has to fit exactly
    bool exact_bounds = false; // also the bounds of arrays, not only their extents
};
struct OB_RATING {
    uint16_t cost;
    OB_SEARCH_STATUS refusal; // of OB_COST_NO_MATCH
};
// The parameter is read in the group.
OB_RATING ob_rate_argument(COB_THIS* ctx, const OB_RATED_ACTUAL& argument, OB_GROUP* group,
                           const OB_ARGUMENT& parameter, const OB_RATING_RULES& rules);
