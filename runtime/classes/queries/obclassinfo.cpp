#include "classes/queries/obclassinfo.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "classes/types/obvalidate.h"
#include "core/context/obmemory.h"
#include "core/context/obresult.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "h/obhost.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

namespace {

template <class Wanted>
OB_CLASS_INFO* list_types(COB_THIS* ctx, OB_GROUP* group, uint32_t* count, Wanted is_wanted) {
    std::vector<OB_CLASS_INFO> types;
    uint32_t position = 0;
    uint16_t handle;
    OB_TYPE_KIND kind;
    while (const char16_t* name = ob_get_next_type(ctx, group, &position, &handle, &kind)) {
        if (is_wanted(kind, handle))
            types.push_back({name, group->id, handle});
    }
    return ob_result_list(ctx, types, count);
}

std::span<const OB_PROTOTYPE> own_prototypes(const OB_CLASS_REF& type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return {};
    return {descriptor->prototypes, descriptor->class_decl->prototypes};
}

uint32_t slot_of_function(COB_THIS* ctx, uint16_t group, uint16_t handle, uint32_t id) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(ob_group_data(ctx, group), handle);
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, id) : nullptr;
    return prototype ? prototype->vtable_id : OB_NO_ID;
}

// The prototype in a slot, with the class that defines it.
struct Found {
    OB_CLASS_REF asked;
    OB_CLASS_REF owner;
    const OB_PROTOTYPE* prototype = nullptr;

    Found(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id)
        : asked(ob_resolve_class(ctx, key)), owner(asked) {
        const OB_PROTO_ENTRY* entry =
            asked.group ? ob_get_prototype(ctx, &owner.group, &owner.handle, vtable_id) : nullptr;
        if (entry)
            prototype = entry->prototype;
    }

    const char16_t* name() const { return ob_proto_name(owner.group, prototype) + prototype->is_event(); }
};

const char16_t* signature_of(const OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    return ob_checked_text(group->types->argument_pool, prototype.signature);
}

OB_ARGUMENT_INFO describe(COB_THIS* ctx, OB_GROUP* group, const OB_ARGUMENT& argument) {
    if (argument.passing() == OB_VARIABLE_LIST)
        return {nullptr, nullptr, OB_VARIABLE_LIST, false, nullptr};
    return {argument.name == OB_NO_CONST ? nullptr : ob_checked_text(group->types->pool, argument.name),
            ot_get_class_name(ctx, group, argument.type), argument.passing(), argument.is_array(),
            argument.is_array() ? ob_format_arraydef(ctx, ob_argument_array(group, &argument)) : nullptr};
}

} // namespace

// --- Identity ----------------------------------------------------------------------------------------------

OB_CLASS_KEY ob_get_obinst_class_hndl(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    return type ? ob_class_key(type->group->id, type->handle) : ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
}

uint32_t ob_get_obinst_group_hndl(COB_THIS* ctx, OB_OBJECT* instance) {
    return ob_key_group(ob_get_obinst_class_hndl(ctx, instance));
}

const char16_t* ob_get_obinst_class_name(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    return type ? type->name : nullptr;
}

uint16_t ob_get_obinst_system_class(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_CLASS_KEY key = ob_get_obinst_class_hndl(ctx, instance);
    return ob_get_system_class(ctx, ob_key_group(key), ob_key_type(key));
}

uint16_t ob_get_system_class(COB_THIS* ctx, uint32_t id, uint16_t type) {
    if (!ob_names_class(type))
        return type;
    OB_GROUP* group = ob_group_data(ctx, id);
    return ob_get_ancestor_system_class(ctx, &group, type);
}

uint32_t ob_get_current_group_id(COB_THIS* ctx) {
    return ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
}

uint32_t ob_is_a_typedef(COB_THIS*, const OBDATA* value) {
    return value->is_object() && value->instance;
}

uint32_t ob_is_an_enum(COB_THIS* ctx, uint32_t group, const OBDATA* value) {
    return ob_names_class(value->type) && ob_is_type_enum(ctx, ob_group_data(ctx, group), value->type);
}

OB_ENUM_INFO* ob_get_enum_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    *count = 0;
    return type.group && ob_is_type_enum(ctx, type.group, type.handle)
               ? ob_get_type_enum_info(ctx, type.group, type.handle, count)
               : nullptr;
}

// --- The types of a group ----------------------------------------------------------------------------------

OB_CLASS_INFO* ob_get_classes_within_group(COB_THIS* ctx, uint32_t id, uint16_t filter, uint32_t* count) {
    OB_GROUP* group = ob_group_data(ctx, id);
    return list_types(ctx, group, count, [&](OB_TYPE_KIND kind, uint16_t handle) {
        return (kind == OB_TYPE_CLASS || kind == OB_TYPE_ENUM) &&
               ob_is_an_ancestor(ctx, group, handle, group, filter, nullptr);
    });
}

OB_CLASS_INFO* ob_get_enums_within_group(COB_THIS* ctx, uint32_t id, uint32_t* count) {
    return list_types(ctx, ob_group_data(ctx, id), count,
                      [](OB_TYPE_KIND kind, uint16_t) { return kind == OB_TYPE_ENUM; });
}

OB_CLASS_KEY* ob_get_orphaned_classes(COB_THIS* ctx, uint32_t id, uint32_t* count) {
    const OB_GROUP* group = ob_group_data(ctx, id);
    uint32_t misfit_count = 0;
    OB_VALIDATION* misfits =
        group ? ob_validate_class(ctx, ob_class_reference(ctx, id, group->name_text()), &misfit_count)
              : nullptr;
    std::vector<OB_CLASS_KEY> orphans;
    for (const OB_VALIDATION& misfit : std::span(misfits, misfit_count)) {
        const OB_CLASS_KEY key = ob_class_reference(ctx, id, misfit.name); // the ancestors' are reported too
        if (misfit.kind == OB_ANCESTOR_MISSING && ob_declared_descriptor(group, ob_key_type(key)) &&
            std::ranges::count(orphans, key) == 0)
            orphans.push_back(key);
    }
    ob_free_memory(ctx, misfits);
    return ob_result_list(ctx, orphans, count);
}

// --- Routines ----------------------------------------------------------------------------------------------

OB_EVENT_INFO* ob_get_class_event_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    uint32_t name_count = 0;
    uint32_t error;
    OB_PROTO_NAME* names = type.group ? ob_get_type_proto_names(ctx, type.group, type.handle, OB_LIST_EVENTS,
                                                                true, false, &name_count, &error)
                                      : nullptr;
    std::vector<OB_EVENT_INFO> events;
    for (const OB_PROTO_NAME& event : std::span(names, name_count)) {
        const char16_t* system_event = FN_SysEvtName(event.event_id);
        const OB_EVENT_INFO info = {event.name + 1, system_event ? system_event : u"", event.group,
                                    event.handle, event.vtable_id};
        // Every class that scripts an inherited event has a prototype of it: the last one counts.
        const auto known = std::ranges::find(events, info.vtable_id, &OB_EVENT_INFO::vtable_id);
        if (known == events.end())
            events.push_back(info);
        else
            *known = info;
    }
    ob_free_memory(ctx, names);
    return ob_result_list(ctx, events, count);
}

const char16_t** ob_get_dll_func_names(COB_THIS* ctx, uint32_t* count) {
    OB_CLASS_REF application;
    application.group = ob_get_appl_info(ctx, &application.handle);
    std::vector<const char16_t*> names;
    for (const OB_PROTOTYPE& prototype : own_prototypes(application)) {
        const OB_ROUTINE_KIND kind = prototype.kind();
        if (kind == OB_ROUTINE_DLL || kind == OB_ROUTINE_REMOTE_PROCEDURE || kind == OB_ROUTINE_SYSTEM_DLL)
            names.push_back(ob_proto_name(application.group, &prototype));
    }
    return ob_result_list(ctx, names, count);
}

uint32_t ob_get_global_func_index(COB_THIS* ctx, const char16_t* name, uint16_t* group) {
    uint16_t handle;
    const uint32_t id = ob_global_func_decl_search(ctx, name, group, &handle);
    return slot_of_function(ctx, *group, handle, id);
}

uint32_t ob_get_func_index_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                  uint16_t* id) {
    const OB_CLASS_KEY key = ob_global_reference_in_lib(ctx, name, library, id, classes::function_object);
    OB_GROUP* group = ob_key_type(key) == OB_NO_CLASS ? nullptr : ob_group_data(ctx, *id);
    const OB_GLBSYM_ENTRY* symbol = group ? ob_glbsym_decl_search(ctx, group, name, OB_GLBSYM_FUNC) : nullptr;
    return symbol ? slot_of_function(ctx, *id, symbol->type, symbol->id) : OB_NO_ID;
}

// --- The prototype in a slot -------------------------------------------------------------------------------

OB_ARGUMENT_INFO* ob_get_proto_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, OB_PROTO_INFO* out) {
    *out = {};
    const Found found(ctx, key, vtable_id);
    if (!found.prototype)
        return nullptr;
    const OB_PROTOTYPE& prototype = *found.prototype;
    OB_GROUP* group = found.owner.group;
    out->name = found.name();
    out->return_type = ot_get_class_name(ctx, group, prototype.return_type);
    out->access = prototype.access();
    out->external_name = prototype.kind() == OB_ROUTINE_DLL ? ob_proto_alias(group, &prototype) : nullptr;
    out->obsolete = prototype.is_obsolete();
    out->event = prototype.is_event();
    out->event_id = out->event ? prototype.event_id : OB_NO_ID;
    out->inherited = !(found.owner == found.asked);
    return ob_get_protoarg_info(ctx, key, vtable_id, &out->argument_count);
}

OB_ARGUMENT_INFO* ob_get_protoarg_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, uint32_t* count) {
    const Found found(ctx, key, vtable_id);
    std::vector<OB_ARGUMENT_INFO> arguments;
    for (uint32_t i = 0; found.prototype && i < found.prototype->argument_count(); ++i)
        arguments.push_back(
            describe(ctx, found.owner.group, ob_proto_arguments(found.owner.group, found.prototype)[i]));
    return ob_result_list(ctx, arguments, count);
}

const char16_t* ob_get_method_signature(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Found found(ctx, key, vtable_id);
    return found.prototype ? signature_of(found.owner.group, *found.prototype) : nullptr;
}

const char16_t* ob_get_proto_name_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, bool* event) {
    const Found found(ctx, key, vtable_id);
    *event = found.prototype && found.prototype->is_event();
    return found.prototype ? found.name() : nullptr;
}

const uint16_t* ob_get_proto_throws_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, uint32_t* count,
                                         uint16_t* group) {
    const Found found(ctx, key, vtable_id);
    *count = found.prototype ? found.prototype->throws_count() : 0;
    *group = found.prototype ? found.owner.group->id : OB_NO_GROUP;
    return *count ? reinterpret_cast<const uint16_t*>(
                        ob_pool_data(found.owner.group->types->pool, found.prototype->throws))
                  : nullptr;
}

uint32_t ob_get_proto_is_external_event(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Found found(ctx, key, vtable_id);
    return found.prototype && found.prototype->is_external();
}

uint32_t ob_was_event_prototype_changed(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Found found(ctx, key, vtable_id);
    if (!found.prototype || found.owner == found.asked)
        return 0;
    const std::span prototypes = own_prototypes(found.asked);
    const auto own = std::ranges::find(prototypes, vtable_id, &OB_PROTOTYPE::vtable_id);
    if (own == prototypes.end())
        return 0;
    const char16_t* declared = signature_of(found.asked.group, *own);
    const char16_t* implemented = signature_of(found.owner.group, *found.prototype);
    return declared && implemented && shr_compare_units(declared, implemented) != 0;
}
