// What it costs to pass an argument to a parameter: 0 for an exact match, more the further the types are
// apart.
#pragma once

#include "classes/obsearch.h"

constexpr uint16_t OB_COST_ANY = 65490;
constexpr uint16_t OB_COST_LIST = 65500;
constexpr uint16_t OB_COST_NO_MATCH = 65533;
constexpr uint16_t OB_COST_NONE_YET = 65534;

enum OB_MATCHING : uint32_t {
    OB_MATCH_NUMBER = 0,
    OB_MATCH_TEXT = 1,
    OB_MATCH_ANY = 2,
    OB_MATCH_CLASS = 3,
    OB_MATCH_EXACT = 4,
};

// An argument with its classes resolved once for all candidates. The chain is in the session sub-pool.
struct OB_RATED_ACTUAL {
    OB_ACTUAL actual;
    OB_MATCHING matching;
    OB_CLASS_REF* chain; // its class, then all ancestors
    uint32_t chain_length;
};
bool ob_classify_actual(COB_THIS* ctx, const OB_ACTUAL* actual,
                        OB_RATED_ACTUAL* out); // false: can't be classified
void ob_free_rated_actual(COB_THIS* ctx, OB_RATED_ACTUAL* rated);
uint16_t ob_argument_cost(COB_THIS* ctx, const OB_RATED_ACTUAL* rated, OB_GROUP* group,
                          const OB_ARGUMENT* parameter, bool exact_bounds);
