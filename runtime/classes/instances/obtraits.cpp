/*
 * Finds out which work can be left out when instances of a class are made, ended or copied.
 * TraitsFinder looks at the class's events and then at each field of its image, going down into
 * the classes of structures and, where needed, of array elements. ob_find_class_traits keeps the
 * answer: in the class when all the classes it asked for were there, else in a table of the
 * session, until more is known. The other questions are answered anew at each call.
 */
#include "classes/instances/obtraits.h"

#include "classes/types/obtype.h"
#include "core/symbols/obconst.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "numbers/classes.h"
#include "numbers/slots.h"

#include <algorithm>
#include <span>
#include <vector>

namespace {

// Silent means that the routine was found, is an event without a script, returns nothing and takes
// no arguments. If it can't be found the answer is false, so that the event isn't left out by
// mistake.
bool is_silent_event(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t vtable_id) {
    RT_ROUTINE routine;
    if (!rt_routine_in_slot(ctx, type, vtable_id, &routine))
        return false;
    const OB_PROTOTYPE& event = routine.prototype();
    return event.is_event() && routine.lacks_script() && event.return_type == OB_VOID &&
           !event.argument_count();
}

// An unbounded array that begins without elements.
bool begins_empty(const OB_GROUP* group, const OBDATA& array) {
    // The value is an offset into the group's constants. An array that can't be read there counts
    // as not empty, which makes the class not quiet.
    if (array.storage() != OB_KIND_CONSTANT || !group->pool)
        return false;
    const auto* stored = reinterpret_cast<const OB_STORED_ARRAY*>(
        ob_checked_const(group->pool, static_cast<uint32_t>(array.value), sizeof(OB_STORED_ARRAY)));
    return stored && stored->kind == OB_NARRAY_DYNAMIC && !stored->count;
}

class TraitsFinder {
public:
    explicit TraitsFinder(COB_THIS* ctx) : ctx_(ctx) {}

    OB_CLASS_TRAITS find(OB_RUNTIME_CLASS* type) {
        const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type->group, type->handle);
        const OB_CLASS_DECL* declared = descriptor ? descriptor->class_decl : nullptr;
        OB_CLASS_TRAITS traits;
        traits.heard_fields = declared && !type->is_exception ? declared->base_image_fields : uint16_t{0};
        traits.is_nested = declared && declared->enclosing != OB_NO_CLASS;
        traits.ignores_create = is_silent_event(ctx_, type, slots::korvobject::on_create);
        traits.ignores_destroy = is_silent_event(ctx_, type, slots::korvobject::on_destroy);
        traits.is_quiet = traits.ignores_create && !traits.is_nested && !type->is_menu;
        traits.is_data = traits.is_quiet && traits.ignores_destroy;
        for (const OBDATA& field : std::span(type->image, type->field_count)) {
            // look_at only ever clears flags, so once is_quiet is false no later field can bring
            // it back.
            if (traits.is_quiet)
                look_at(type->group, field, &traits);
        }
        return traits;
    }

    bool is_filled_quietly(OB_RUNTIME_CLASS* type) {
        OB_CLASS_TRAITS traits;
        // The class's own create event isn't asked about here. is_data starts as false, so look_at
        // goes into the classes of structures but not into those of array elements.
        traits.is_quiet = !type->is_menu && !ob_class_traits(ctx_, type).is_nested;
        for (const OBDATA& field : std::span(type->image, type->field_count)) {
            if (traits.is_quiet)
                look_at(type->group, field, &traits);
        }
        return traits.is_quiet;
    }

    bool is_settled() const { return is_settled_; }

private:
    void look_at(OB_GROUP* group, const OBDATA& field, OB_CLASS_TRAITS* traits) {
        const bool is_enumerated = !field.is_array() && ob_subkind(field.flags) == OB_CLASS_ENUM;
        if (!ob_names_class(field.type) || is_enumerated) {
            // Numbers, texts and enumerated values refer to no instance, but an OB_ANY field could
            // hold one.
            traits->is_data &= field.type != OB_ANY;
            return;
        }
        const bool is_structure = !field.is_array() && ob_subkind(field.flags) == OB_CLASS_AUTOMATIC;
        // A reference to a single instance doesn't disturb a quiet beginning, but it ends is_data
        // just below. An array of objects has to begin empty.
        traits->is_quiet &= is_structure || !field.is_array() || begins_empty(group, field);
        if (!is_structure && !(traits->is_data && field.is_array())) {
            traits->is_data = false;
            return;
        }
        const OB_CLASS_TRAITS own = traits_of_part(rt_known_class(ctx_, group, field.type));
        // For an empty unbounded array of a structure, is_quiet stays whatever the structure's own
        // traits are, as no element is made at the beginning. is_data still depends on them,
        // because elements can come later.
        traits->is_quiet &= own.is_quiet || !is_structure;
        traits->is_data &= own.is_data;
    }

    // A class that contains itself is no data: it has a structure at every depth.
    OB_CLASS_TRAITS traits_of_part(OB_RUNTIME_CLASS* type) {
        constexpr uint32_t MAX_DEPTH = 8;
        // A class that isn't there yet gives the cautious answer, but one that may change, so the
        // result mustn't be kept for good.
        is_settled_ &= type != nullptr;
        // The empty traits have all flags false. A class with an array of itself is followed down
        // to depth 8, where this false is_data is returned and passes up through every level.
        if (!type || !type->is_automatic || depth_ == MAX_DEPTH)
            return {};
        ++depth_;
        const OB_CLASS_TRAITS traits = find(type);
        --depth_;
        return traits;
    }

    COB_THIS* ctx_;
    uint32_t depth_ = 0;
    bool is_settled_ = true;
};

} // namespace

bool ob_is_filled_quietly(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    return TraitsFinder(ctx).is_filled_quietly(type);
}

bool ob_is_mere_value(const OB_RUNTIME_CLASS* type) {
    if (type->is_structure || !type->is_automatic)
        return type->is_structure;
    // Climbs past the script's own classes to the first system class. An automatic class counts as
    // a mere value if that one is nonvisualobject, and not if it is any other.
    while (type->ancestor && ob_handle_kind(type->handle) != OB_HANDLE_SYSTEM)
        type = type->ancestor;
    return type->handle == classes::nonvisualobject;
}

// A class can contain itself by its arrays.
bool ob_can_spare_copies(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    const Trial trial(ctx); // A class that no array has needed yet may not be there.
    std::vector<OB_RUNTIME_CLASS*> parts = {type};
    // The list grows while it is walked, hence the index and the copied pointer: push_back can
    // move the elements. Each class is added once, so the walk also ends for a class that contains
    // itself.
    for (size_t i = 0; i < parts.size(); ++i) {
        OB_RUNTIME_CLASS* const part = parts[i];
        if (!part || !ob_is_mere_value(part) || ob_has_destructor(ctx, part))
            return false;
        for (const OBDATA& field : std::span(part->image, part->field_count)) {
            if (!ob_names_class(field.type) || ob_subkind(field.flags) != OB_CLASS_AUTOMATIC)
                continue;
            OB_RUNTIME_CLASS* inner = ob_get_runtime_class(ctx, part->group, field.type);
            // A class that wasn't found is added as null, and the check above then answers false
            // for the whole.
            if (std::ranges::find(parts, inner) == parts.end())
                parts.push_back(inner);
        }
    }
    return true;
}

OB_CLASS_TRAITS ob_find_class_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    // Both numbers are read before the search. If one changes meanwhile, the answer carries the
    // old number and is found to be stale next time, instead of passing as current.
    const uint32_t generation = ob_traits_generation();
    const uint64_t classes_found = ob_classes_found.load(std::memory_order_relaxed);
    auto& open = rt_call_sites(ctx).open_traits;
    // A class at address 4096 gets place 128, modulo the table's size. Another class with the same
    // place simply overwrites the entry.
    OB_OPEN_TRAITS& place = open[reinterpret_cast<uintptr_t>(type) / 32 % std::size(open)];
    if (place.type == type && place.classes_found == classes_found && place.traits.generation == generation)
        return place.traits;
    TraitsFinder finder(ctx);
    OB_CLASS_TRAITS traits = finder.find(type); // which can look at other classes
    traits.generation = generation;
    // Only a settled answer goes into the class itself. An open one holds just as long as
    // ob_classes_found and the generation stay the same.
    if (finder.is_settled())
        type->traits.store(traits, std::memory_order_relaxed);
    else
        place = {type, classes_found, traits};
    return traits;
}
