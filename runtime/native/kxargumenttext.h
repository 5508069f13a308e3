// Arguments described by text, as native code names one of a routine's overloads: "long", "REF string[]",
// "readonly int[1 to 5, 3]".
#pragma once

#include "classes/calls/obsearch.h"

#include <optional>
#include <string_view>
#include <vector>

struct KXArgumentText {
    OB_CLASS_KEY type; // Built-in types have OB_NO_GROUP.
    bool by_reference;
    bool array;
    std::vector<OB_BOUNDS> bounds; // An unbounded array has none.

    // The result is for the search among overloads, and points into this record.
    OB_ACTUAL actual() const;
};

// Class names are read as the group sees them, without declaring anything in it. There is no result for an
// unknown type or for bounds that can't be read.
std::optional<KXArgumentText> kx_read_argument_text(COB_THIS* ctx, OB_GROUP* group, std::u16string_view text);
