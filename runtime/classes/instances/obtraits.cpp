#include "classes/instances/obtraits.h"

#include "classes/routines/obgeneration.h"
#include "classes/types/obtype.h"
#include "engine/calls/rtroutine.h"
#include "engine/loop/rtsites.h"
#include "numbers/slots.h"

#include <algorithm>

namespace {

bool is_silent_event(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t vtable_id) {
    RT_ROUTINE routine;
    if (!rt_routine_in_slot(ctx, type, vtable_id, &routine))
        return false;
    const OB_PROTOTYPE& event = routine.prototype();
    return event.is_event() && routine.lacks_script() && event.return_type == OB_VOID &&
           !event.argument_count();
}

bool makes_instances(const OBDATA& field) {
    return ob_names_class(field.type) && (field.is_array() || ob_subkind(field.flags) == OB_CLASS_AUTOMATIC);
}

OB_CLASS_TRAITS find_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type->group, type->handle);
    const OB_CLASS_DECL* declared = descriptor ? descriptor->class_decl : nullptr;
    OB_CLASS_TRAITS traits;
    traits.base_fields = declared ? declared->base_image_fields : uint16_t{0};
    traits.is_nested = declared && declared->enclosing != OB_NO_CLASS;
    traits.ignores_create = is_silent_event(ctx, type, slots::korvobject::on_create);
    traits.ignores_destroy = is_silent_event(ctx, type, slots::korvobject::on_destroy);
    traits.is_quiet = traits.ignores_create && !traits.is_nested && !type->is_menu &&
                      std::none_of(type->image, type->image + type->field_count, makes_instances);
    const auto names_class = [](const OBDATA& field) {
        return ob_names_class(field.type) || field.type == OB_ANY;
    };
    traits.is_data = traits.is_quiet && traits.ignores_destroy &&
                     std::none_of(type->image, type->image + type->field_count, names_class);
    return traits;
}

} // namespace

const OB_CLASS_TRAITS& ob_class_traits(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    auto& known = rt_call_sites(ctx).traits;
    OB_KNOWN_TRAITS& place = known[reinterpret_cast<uintptr_t>(type) / 32 % std::size(known)];
    if (place.type != type || place.generation != ob_code_generation()) [[unlikely]] {
        const uint64_t generation = ob_code_generation();
        const OB_CLASS_TRAITS traits = find_traits(ctx, type); // which can look at other classes
        place = {type, generation, traits};
    }
    return place.traits;
}
