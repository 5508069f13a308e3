// Methods found by their name, for those who call from outside the scripts.
#include "classes/calls/obsearch.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "core/symbols/obconst.h"
#include "h/obremote.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string_view>

namespace {

// Serves both as the reset value of a search and as its "nothing yet" mark, because the null
// prototype is what the functions below test. Its status, OB_NAME_UNKNOWN, is what callers read
// unless a search finds a better reason.
constexpr OB_METHOD NO_METHOD = {nullptr, nullptr, OB_NO_ID, OB_NAME_UNKNOWN};

OB_METHOD method_at(const NamedSlots& slots) {
    return {slots.owner().group, slots.entry(), slots.slot(), OB_FOUND};
}

bool is_public(const OB_PROTOTYPE& prototype) {
    return prototype.access() == 0;
}

// Without a signature, null or empty, the name alone decides. Otherwise the texts must be
// identical, case included, and a routine with no stored text doesn't match.
bool has_signature(const NamedSlots& slots, const char16_t* signature) {
    const char16_t* stored =
        ob_checked_text(slots.owner().group->types->argument_pool, slots.prototype().signature);
    return !signature || !*signature || (stored && std::u16string_view(stored) == signature);
}

OB_CLASS_REF class_of(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = instance ? ob_get_obinst_class_ref(ctx, instance) : nullptr;
    return type ? *type : OB_NO_CLASS_REF;
}

} // namespace

// Takes the first slot that fits, so among overloads the signature makes the choice. The caller's
// pair becomes the resolved class even when no method is found after that; the class that defines
// the method shows only in `out->group`.
int32_t ob_find_method_by_name(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                               const char16_t* signature, bool public_only, OB_METHOD* out) {
    *out = NO_METHOD;
    const OB_CLASS_REF type = ob_resolve_class(ctx, *group, *handle);
    if (type == OB_NO_CLASS_REF)
        return KX_FAIL;
    *group = type.group;
    *handle = type.handle;
    const std::u16string stored_name = ob_stored_routine_name(name, false);
    NamedSlots slots(ctx, type, stored_name);
    while (slots.next()) {
        // Skipped before the status is touched: a name that only non-public routines bear stays
        // OB_NAME_UNKNOWN for such a caller.
        if (public_only && !is_public(slots.prototype()))
            continue;
        if (has_signature(slots, signature)) {
            *out = method_at(slots);
            return KX_OK;
        }
        // Only the status changes, so the prototype stays null, and a later overload that fits
        // still overwrites the whole result.
        out->status = OB_TYPES_DIFFER;
    }
    return KX_FAIL;
}

// --- Behind properties -------------------------------------------------------------------------------------

namespace {

bool reaches_undeclared_members(std::u16string_view name) {
    constexpr std::u16string_view FUNCTIONS[] = {u"get_property", u"set_property", u"get_property_item",
                                                 u"set_property_item", u"invoke_method"};
    return std::ranges::count(FUNCTIONS, name);
}

// The property itself must be public, and so must the direction in which the function serves it:
// getter, element and bound functions read, the setter writes. With public reading and private
// writing, the getter passes and a separate setter doesn't.
bool reaches_public_property(COB_THIS* ctx, const OB_CLASS_REF& type, std::u16string_view name) {
    constexpr uint32_t PUBLIC = 0;
    return std::ranges::any_of(ob_collect_fields(ctx, type, false), [&](const OB_FIELD_INFO& field) {
        const auto is_called = [&](const char16_t* function) {
            return function && shr_names_equal(function, name);
        };
        const auto& [setter, getter, element, lower_bound, upper_bound] = field.functions;
        const bool reads =
            is_called(getter) || is_called(element) || is_called(lower_bound) || is_called(upper_bound);
        return field.access == PUBLIC && ((reads && field.read_access == PUBLIC) ||
                                          (is_called(setter) && field.write_access == PUBLIC));
    });
}

} // namespace

// Searches without regard to access, then lets the method pass only for one of two reasons;
// otherwise it takes the result back, so `out` never holds a method that was refused. The fixed
// names count only when the system group defines the method, not when a script has a routine of
// the same name.
int32_t ob_find_accessor(COB_THIS* ctx, const OB_CLASS_REF& type, const char16_t* name,
                         const char16_t* signature, OB_METHOD* out) {
    // A copy, since the search rewrites the pair, while the properties must be looked up in the
    // class as it was given.
    OB_CLASS_REF owner = type;
    if (ob_find_method_by_name(ctx, &owner.group, &owner.handle, name, signature, false, out) >= 0 &&
        ((out->group == ctx->sys_group && reaches_undeclared_members(name)) ||
         reaches_public_property(ctx, type, name)))
        return KX_OK;
    *out = NO_METHOD;
    return KX_FAIL;
}

// There is no signature to choose by, so a second match is an error. Non-public routines don't
// count when `public_only` is set: one public and one private overload give KX_OK with it, and
// OB_NAME_NOT_UNIQUE without it.
int32_t ob_find_method_by_name_ex(OB_ISESSION* session, OB_OBJECT* instance, const char16_t* name,
                                  bool public_only, OB_METHOD* out) {
    *out = NO_METHOD;
    COB_THIS* ctx = ob_session_context(session);
    const std::u16string stored_name = ob_stored_routine_name(name, false);
    NamedSlots slots(ctx, class_of(ctx, instance), stored_name);
    while (slots.next()) {
        if (public_only && !is_public(slots.prototype()))
            continue;
        if (out->prototype) {
            *out = NO_METHOD;
            return OB_NAME_NOT_UNIQUE;
        }
        *out = method_at(slots);
    }
    return out->prototype ? KX_OK : OB_NO_ROUTINE;
}

// --- For OLE clients ---------------------------------------------------------------------------------------

// The types of the fixed parameters; false without memory.
static bool describe(const NamedSlots& slots, OB_ROUTINE_LOOKUP* out) {
    const OB_PROTOTYPE& prototype = slots.prototype();
    const OB_ARGUMENT* arguments = ob_proto_arguments(slots.owner().group, &prototype);
    uint32_t count = prototype.argument_count();
    out->vtable_id = slots.slot();
    out->event = prototype.is_event();
    out->variable_list = count && arguments[count - 1].passing() == OB_VARIABLE_LIST;
    // The flag counts as 1: of three parameters with a variable list at the end, two types are
    // reported.
    count -= out->variable_list;
    out->argument_count = count;
    out->argument_types = count ? static_cast<uint16_t*>(shr_mem_new(count * sizeof(uint16_t))) : nullptr;
    for (uint32_t i = 0; out->argument_types && i < count; ++i)
        out->argument_types[i] = arguments[i].type;
    // A null array means failure only if there was something to store.
    return out->argument_types || !count;
}

// Functions come before events, so the description is that of a function if a public one exists,
// while `matches` counts both kinds. Only the first match is described, which keeps the array from
// being allocated twice.
int32_t ob_lookup_routine_by_name(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name,
                                  OB_ROUTINE_LOOKUP* out) {
    *out = {};
    out->vtable_id = OB_NO_ID;
    const OB_CLASS_REF type = class_of(ctx, instance);
    for (const bool event : {false, true}) {
        const std::u16string stored_name = ob_stored_routine_name(name, event);
        NamedSlots slots(ctx, type, stored_name);
        while (slots.next()) {
            // Clients see public routines alone.
            if (is_public(slots.prototype()) && ++out->matches == 1 && !describe(slots, out))
                return KX_OUT_OF_MEMORY;
        }
    }
    return out->matches ? KX_OK : KX_FAIL;
}
