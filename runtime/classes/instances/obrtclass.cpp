/*
 * Builds the record of a script class and the table of its built-in functions. The constructor
 * reads the group's declaration and then takes over from the ancestor what holds for heirs too.
 * setNativeFunctions comes later, and starts from the table that the ancestor has at that moment,
 * so an ancestor's functions have to be set before those of its heirs. createInstance passes on to
 * OB_OBJECT_LOCAL, without a parent.
 */
#include "classes/instances/obrtclass.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obtraits.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "h/obremote.h"
#include "numbers/classes.h"

#include <algorithm>
#include <span>

OB_RUNTIME_CLASS::OB_RUNTIME_CLASS(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor_handle,
                                   ShrSubpool subpool)
    : OB_CLASS_REF{group, handle}, is_menu(handle == classes::menu),
      is_exception(handle == classes::throwable), is_structure(handle == classes::structure) {
    if (const char16_t* declared = ob_declared_name(group, handle))
        name = ob_dup_string_in_subpool(ctx, declared, subpool);
    if (const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle)) {
        field_count = type->class_decl ? type->class_decl->image_fields : 0u;
        image = type->image;
        is_automatic = type->decl->flags & OB_DECL_AUTOMATIC;
    }
    if (ancestor_handle != OB_NO_CLASS)
        ancestor = ob_get_runtime_class(ctx, group, ancestor_handle);
    if (ancestor) {
        depth = ancestor->depth + 1;
        // The three kinds are inherited, so a class below a menu is a menu whatever its own
        // handle; is_automatic comes from the class's own declaration alone.
        is_menu |= ancestor->is_menu;
        is_exception |= ancestor->is_exception;
        is_structure |= ancestor->is_structure;
    }
    if (is_automatic && !is_structure)
        ob_has_automatic_classes.store(true, std::memory_order_relaxed);
}

void OB_RUNTIME_CLASS::setNativeFunctions(COB_THIS* ctx, const OB_VTABLE_CLASS& record,
                                          const OB_VTABLE_INFO& info) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    const uint32_t slots = type && type->class_decl ? type->class_decl->slots : 0;
    // The count is compared with what is left behind `first`, because the sum of both could
    // overflow.
    if (!slots || record.first > info.function_count || record.count > info.function_count - record.first)
        return;
    auto* functions = shr_alloc_array<OB_NATIVE_FUNCTION>(ctx->heap, slots, group->subpool);
    if (!functions)
        return;
    const uint32_t inherited = ancestor ? std::min(slots, ancestor->native_function_count) : 0;
    // With 10 slots and an ancestor that has 6 functions, slots 0 to 5 are inherited and 6 to 9
    // become null; the class's own rows then replace what they override.
    std::fill(std::copy_n(ancestor ? ancestor->native_functions : nullptr, inherited, functions),
              functions + slots, nullptr);
    for (const OB_VTABLE_FUNC& row : std::span(info.functions + record.first, record.count)) {
        if (row.slot < slots)
            functions[row.slot] = row.function;
    }
    native_functions = functions;
    native_function_count = slots;
}

int32_t OB_RUNTIME_CLASS::createInstance(OB_ISESSION* session, OB_OBJECT** out) {
    return OB_OBJECT_LOCAL::create(ob_session_context(session), group, handle, nullptr, out);
}
