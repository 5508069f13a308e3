// Whether a variable is an array, and with which bounds.
#pragma once

#include "kx_tables.h"
#include "native/reflection/kxtypeinfo.h"

// A scalar has no bounds, and an unbounded array the one pair {0, 0}.
struct KXShape {
    KXShape() = default;
    // An array without a declaration is unbounded.
    KXShape(bool is_array, const OB_ARRAYDEF* declaration);

    KXICardinality cardinality = KXICardinality::Scalar;
    std::vector<OB_BOUNDS> bounds;
};

KXIVariableCardinalityDef* kx_new_cardinality(const KXSessionRef& session, uint16_t group,
                                              const KXShape& shape);
// The index counts from 0; an unbounded array gives its one pair for the index 1 too.
KXRESULT kx_cardinality_bounds(KXIVariableCardinalityDef* cardinality, uint32_t index, KXIArrayBounds** out);
