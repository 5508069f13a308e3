// What every new instance asks of its class, looked up once for a generation of the code (obgeneration.h).
#pragma once

#include "classes/instances/obrtclass.h"
#include "classes/routines/obgeneration.h"

OB_CLASS_TRAITS ob_find_class_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type);

inline uint32_t ob_traits_generation() { // never 0
    return static_cast<uint32_t>(ob_code_generation()) | 1u << 31;
}

inline OB_CLASS_TRAITS ob_class_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    const OB_CLASS_TRAITS known = type->traits.load(std::memory_order_relaxed);
    return known.generation == ob_traits_generation() ? known : ob_find_class_traits(ctx, type);
}

// Whether only the create event, if there is one, can run a script when an instance is made.
bool ob_is_filled_quietly(COB_THIS* ctx, OB_RUNTIME_CLASS* type);

// Whether the class's instances are values that are nothing but their fields: structures, and automatic
// classes with which the system has nothing to do.
bool ob_is_mere_value(const OB_RUNTIME_CLASS* type);
// Whether a script runs when such a value itself ends.
inline bool ob_has_destructor(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    return !type->is_structure && !ob_class_traits(ctx, type).ignores_destroy;
}
// Whether an automatic class that is no structure has been met: only its values can end with a script.
inline std::atomic<bool> ob_has_automatic_classes = false;
// Whether the class's instances, and all that they can have in their fields and arrays, are mere values
// without one. Then nobody can tell whether a copy was made and ended, or a variable that is never used.
bool ob_can_spare_copies(COB_THIS* ctx, OB_RUNTIME_CLASS* type);

// What a session remembers (engine/loop/rtsites.h) of a class whose fields are of others that aren't made
// yet: it is good until the next one is.
struct OB_OPEN_TRAITS {
    const OB_RUNTIME_CLASS* type;
    uint64_t classes_found;
    OB_CLASS_TRAITS traits;
};
