// What every new instance asks of its class, looked up once for a generation of the code (obgeneration.h).
#pragma once

#include "classes/instances/obrtclass.h"

struct OB_CLASS_TRAITS {
    uint16_t base_fields = 0; // the system's own, which come first
    bool is_nested = false;
    bool ignores_create = false; // Nobody has written the event, so that it needn't be fired.
    bool ignores_destroy = false;
    bool is_quiet =
        false; // An instance begins without a script, and so do the structures that are its fields.
    bool is_data = false; // Nor does it end with one, or refer to instances other than structures of its own.
};

// What a session remembers (engine/loop/rtsites.h).
struct OB_KNOWN_TRAITS {
    const OB_RUNTIME_CLASS* type;
    uint64_t generation;
    uint64_t classes_made; // when a field's class wasn't made yet; else SETTLED
    OB_CLASS_TRAITS traits;

    static constexpr uint64_t SETTLED = ~uint64_t{0};
};

const OB_CLASS_TRAITS& ob_class_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type); // good until the next question
