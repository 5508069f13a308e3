#include "api/kxtools.h"

#include "classes/instances/obcreate.h"
#include "classes/routines/obgeneration.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "classes/sources/obproperty.h"
#include "classes/sources/obscript.h"
#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "core/context/obresult.h"
#include "core/context/obroutine.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "groups/building/obscan.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupops.h"
#include "groups/storage/obsource.h"
#include "kx_errors.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

namespace {

// Stores need the sources as getters do: read later, they would replace what was stored, and go to the wrong
// holders once there are more or fewer of these.
OB_GROUP* group_with_sources(COB_THIS* ctx, uint32_t id) {
    ob_load_group_source(ctx, id);
    return ob_group_data(ctx, id);
}

// A type in the group that defines it.
struct Owner {
    OB_GROUP* group;
    OB_TYPE_DESCRIPT* type; // null: there is none

    Owner(COB_THIS* ctx, OB_CLASS_KEY key)
        : group(ob_group_data(ctx, ob_key_group(key))),
          type(ob_get_class_entry(ctx, &group, ob_key_type(key))) {}

    OB_VTABLE_SLOT* slot(uint32_t vtable_id) const {
        return type && type->vtable && vtable_id < type->class_decl->slots ? &type->vtable[vtable_id]
                                                                           : nullptr;
    }
    // Null unless the class itself defines the slot.
    OB_PROTOTYPE* prototype(uint32_t vtable_id) const {
        const OB_VTABLE_SLOT* own = slot(vtable_id);
        const bool defined = own && own->group == group->id && own->handle == type->decl->handle &&
                             own->prototype < type->class_decl->prototypes;
        return defined ? &type->prototypes[own->prototype] : nullptr;
    }
    OB_ROUTINE_ENTRY* routine(uint32_t vtable_id) const {
        const bool exists = prototype(vtable_id) && slot(vtable_id)->routine != OB_NO_ID;
        return exists ? ob_fetch_routine(type, slot(vtable_id)->routine, nullptr) : nullptr;
    }
};

Owner owner_with_sources(COB_THIS* ctx, OB_CLASS_KEY key) {
    const Owner owner(ctx, key);
    if (owner.type)
        ob_load_group_source(ctx, owner.group->id);
    return owner;
}

const char16_t* tell(const OB_SOURCE_TEXT& source, uint32_t* length) {
    *length = source.length;
    return source.length ? source.text : nullptr;
}

} // namespace

// --- Of the group ------------------------------------------------------------------------------------------

static uint32_t store_group_text(COB_THIS* ctx, uint32_t id, OB_GROUP_TEXT which, OB_SOURCE_TEXT given) {
    OB_GROUP* group = group_with_sources(ctx, id);
    if (!group || !ob_keep_group_text(ctx, group, which, ob_text_of(given)))
        return 0;
    ob_free_memory(ctx, given.text);
    return 1;
}

static const char16_t* get_group_text(COB_THIS* ctx, uint32_t id, OB_GROUP_TEXT which, uint32_t* length) {
    OB_GROUP* group = group_with_sources(ctx, id);
    return tell(group ? ob_group_text(ctx, group, which) : OB_SOURCE_TEXT(), length);
}

uint32_t ob_init_source(COB_THIS* ctx, uint32_t id, char16_t* text, uint32_t length) {
    const std::u16string forward =
        u"forward\r\n" + std::u16string(ob_text_of({text, length})) + u"end forward\r\n";
    ob_free_memory(ctx, text);
    OB_GROUP* group = group_with_sources(ctx, id);
    if (!group || !ob_keep_group_text(ctx, group, OB_GROUP_TEXT::Forward, forward))
        return 0;
    ob_touch_group(ctx, group);
    return 1;
}

uint32_t ob_store_global_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length) {
    return store_group_text(ctx, group, OB_GROUP_TEXT::GlobalVariables, {text, length});
}

uint32_t ob_store_shared_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length) {
    return store_group_text(ctx, group, OB_GROUP_TEXT::SharedVariables, {text, length});
}

// What comes without a length need not be a block.
uint32_t ob_store_namespace_decl_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length) {
    return store_group_text(ctx, group, OB_GROUP_TEXT::Namespace, {length ? text : nullptr, length});
}

const char16_t* ob_get_global_src(COB_THIS* ctx, uint32_t group, uint32_t* length) {
    return get_group_text(ctx, group, OB_GROUP_TEXT::GlobalVariables, length);
}

const char16_t* ob_get_shared_src(COB_THIS* ctx, uint32_t group, uint32_t* length) {
    return get_group_text(ctx, group, OB_GROUP_TEXT::SharedVariables, length);
}

const char16_t* ob_get_namespace_decl_src(COB_THIS* ctx, uint32_t group, uint32_t* length) {
    return get_group_text(ctx, group, OB_GROUP_TEXT::Namespace, length);
}

// --- Of a class --------------------------------------------------------------------------------------------

void ob_set_class_source_handle(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, char16_t* text,
                                uint32_t length) {
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    if (!type) {
        shr_subpool_free(ctx->heap, text);
        return;
    }
    if (type->source.text != text)
        shr_subpool_free(ctx->heap, type->source.text);
    type->source = {text, length};
    type->decl->flags |= OB_DECL_SOURCE_REPLACED;
}

char16_t* ob_get_class_source_handle(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* length) {
    const OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    *length = type ? type->source.length : 0;
    return type ? type->source.text : nullptr;
}

static void store_class_text(COB_THIS* ctx, OB_CLASS_KEY key, OB_CLASS_TEXT which, OB_SOURCE_TEXT given) {
    const Owner owner = owner_with_sources(ctx, key);
    if (owner.type && ob_keep_class_text(ctx, owner.group, owner.type, which, ob_text_of(given)))
        ob_touch_group(ctx, owner.group);
    ob_free_memory(ctx, given.text);
}

void ob_store_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length) {
    store_class_text(ctx, key, OB_CLASS_TEXT::Source, {text, length});
}

void ob_store_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length) {
    store_class_text(ctx, key, OB_CLASS_TEXT::Prototypes, {text, length});
}

void ob_store_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length) {
    store_class_text(ctx, key, OB_CLASS_TEXT::InstanceVariables, {text, length});
}

static const char16_t* get_class_text(COB_THIS* ctx, OB_CLASS_KEY key, OB_CLASS_TEXT which,
                                      uint32_t* length) {
    const Owner owner = owner_with_sources(ctx, key);
    return tell(owner.type ? owner.type->*ob_text_holder(which).text : OB_SOURCE_TEXT(), length);
}

const char16_t* ob_get_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length) {
    return get_class_text(ctx, key, OB_CLASS_TEXT::Prototypes, length);
}

const char16_t* ob_get_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length) {
    return get_class_text(ctx, key, OB_CLASS_TEXT::InstanceVariables, length);
}

// --- Of routines -------------------------------------------------------------------------------------------

// The routine in a slot of the class's own, made when there is none. It gets its name too: the source entry
// has only the scripts that can be found by that.
static OB_ROUTINE_ENTRY* provide_routine(COB_THIS* ctx, const Owner& owner, uint32_t vtable_id) {
    OB_PROTOTYPE* prototype = owner.prototype(vtable_id);
    if (!prototype || prototype->routine != OB_NO_ID)
        return owner.routine(vtable_id);
    OB_ROUTINE_DECLARATION declaration = {};
    declaration.name = ob_proto_name(owner.group, prototype) + prototype->is_event();
    declaration.kind = prototype->is_event();
    declaration.prototype = owner.slot(vtable_id)->prototype;
    declaration.list_flag = prototype->is_event();
    uint16_t routine;
    uint32_t error;
    const uint32_t module = ob_rout_declare(ctx, owner.group, owner.type, &declaration, &routine, &error);
    if (module == OB_NO_ID)
        return nullptr;
    prototype->module = static_cast<uint16_t>(module);
    prototype->routine = owner.slot(vtable_id)->routine = routine;
    return owner.routine(vtable_id);
}

static bool store_script(COB_THIS* ctx, const Owner& owner, uint32_t vtable_id, OB_SOURCE_TEXT given) {
    OB_ROUTINE_ENTRY* routine = provide_routine(ctx, owner, vtable_id);
    return routine && ob_keep_routine_text(ctx, owner.group, routine, ob_text_of(given));
}

void ob_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                          uint32_t length) {
    const Owner owner = owner_with_sources(ctx, key);
    if (const OB_VTABLE_SLOT* slot = owner.slot(vtable_id); slot && !owner.prototype(vtable_id)) {
        uint32_t status;
        ob_type_proto_clone(ctx, ob_group_data(ctx, slot->group), slot->handle, vtable_id, owner.group,
                            owner.type->decl->handle, &status);
    }
    if (store_script(ctx, owner, vtable_id, {text, length}))
        owner.type->class_decl->last_source_slot = static_cast<uint16_t>(vtable_id);
    ob_free_memory(ctx, text);
}

void ob_store_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                           uint32_t length) {
    const Owner owner = owner_with_sources(ctx, key);
    store_script(ctx, owner, vtable_id, {text, length});
    ob_free_memory(ctx, text);
    if (owner.type)
        ob_build_prototype_section(ctx, owner.group, owner.type);
}

const char16_t* ob_get_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Owner owner = owner_with_sources(ctx, key);
    const OB_ROUTINE_ENTRY* routine = owner.routine(vtable_id);
    if (!routine)
        return nullptr;
    owner.type->class_decl->last_source_slot = static_cast<uint16_t>(vtable_id);
    return routine->source;
}

const char16_t* ob_get_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const OB_ROUTINE_ENTRY* routine = owner_with_sources(ctx, key).routine(vtable_id);
    return routine ? routine->source : nullptr;
}

uint32_t ob_decl_and_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                       const char16_t* return_type, uint32_t argument_count,
                                       const OB_ARGUMENT_NAMES* arguments, char16_t* text, uint32_t length) {
    const Owner owner = owner_with_sources(ctx, key);
    if (!text)
        return ob_delete_event(ctx, key, name);
    const OB_EVENT_DECLARATION event = {name,           nullptr, return_type, arguments,
                                        argument_count, nullptr, 0,           false};
    if (!store_script(ctx, owner, ob_new_event(ctx, key, &event), {text, length}))
        return 0;
    ob_free_memory(ctx, text);
    return 1;
}

// The event is declared as the most remote ancestor has it.
static uint32_t store_life_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                 OB_SOURCE_TEXT given) {
    OB_CLASS_KEY first = key;
    const uint32_t vtable_id = ob_find_first_event(ctx, &first, name);
    const Owner root(ctx, first);
    const OB_PROTOTYPE* prototype = root.prototype(vtable_id);
    if (!prototype)
        return 0;
    std::vector<OB_ARGUMENT_NAMES> names;
    for (const OB_ARGUMENT& argument :
         std::span(ob_proto_arguments(root.group, prototype), prototype->argument_count())) {
        names.push_back(
            {ot_get_class_name(ctx, root.group, argument.type),
             argument.name == OB_NO_CONST ? nullptr : ob_pool_text(root.group->types->pool, argument.name),
             argument.passing(), argument.is_array()});
    }
    const char16_t* return_type = prototype->return_type == OB_VOID
                                      ? nullptr
                                      : ot_get_class_name(ctx, root.group, prototype->return_type);
    return ob_decl_and_store_routine_src(ctx, key, name, return_type, prototype->argument_count(),
                                         names.data(), given.text, given.length);
}

uint32_t ob_store_create_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length) {
    return store_life_event(ctx, key, u"create", {text, length});
}

uint32_t ob_store_destroy_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length) {
    return store_life_event(ctx, key, u"destroy", {text, length});
}

void ob_delete_routine(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Owner owner = owner_with_sources(ctx, key);
    OB_PROTOTYPE* prototype = owner.prototype(vtable_id);
    if (!prototype)
        return;
    if (OB_ROUTINE_ENTRY* routine = owner.routine(vtable_id)) {
        ob_del_routine(ctx, routine);
        prototype->routine = owner.slot(vtable_id)->routine = OB_NO_ID;
        ob_looksym_delete(ctx, &owner.type->modules, std::exchange(prototype->module, OB_NO_ID));
    }
    const Owner ancestor(ctx, ob_class_key(owner.group->id, owner.type->class_decl->ancestor));
    if (const OB_VTABLE_SLOT* inherited = ancestor.slot(vtable_id))
        *owner.slot(vtable_id) = *inherited;
    ob_next_code_generation();
}

uint32_t ob_delete_function(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Owner owner = owner_with_sources(ctx, key);
    const OB_VTABLE_SLOT* slot = owner.slot(vtable_id);
    if (!slot || slot->prototype == OB_NO_ID)
        return vtable_id;
    const OB_PROTOTYPE* prototype = owner.prototype(vtable_id);
    if (!prototype)
        return 0; // an ancestor's
    const uint32_t index = slot->prototype;
    ob_delete_routine(ctx, key, vtable_id);
    const uint16_t module = prototype->module; // of a function that had no routine
    if (!ob_type_proto_delete(ctx, owner.group, owner.type->decl->handle, index))
        return 0;
    ob_looksym_delete(ctx, &owner.type->modules, module);
    ob_build_prototype_section(ctx, owner.group, owner.type);
    return 1;
}

uint32_t ob_get_curr_routine(COB_THIS* ctx, OB_CLASS_KEY key) {
    const Owner owner(ctx, key);
    return owner.type && owner.type->class_decl ? owner.type->class_decl->last_source_slot : OB_NO_ID;
}

uint32_t ob_get_curr_function(COB_THIS* ctx, OB_CLASS_KEY key) {
    const Owner owner(ctx, key);
    if (!owner.type || !owner.type->class_decl)
        return OB_NO_ID;
    return ob_get_vtable_id_from_proto_id(ctx, key, owner.type->class_decl->last_function);
}

char16_t** ob_get_source_from_group(COB_THIS* ctx, OB_GROUP* group, OB_BLOCK_KIND** out_kinds,
                                    uint32_t* count, ShrSubpool subpool, OB_EDITED_ROUTINE** out_edited,
                                    uint32_t* edited_count) {
    ob_load_group_source(ctx, group->id);
    std::vector<char16_t*> texts;
    std::vector<OB_BLOCK_KIND> kinds;
    std::vector<OB_EDITED_ROUTINE> edited;
    for (const OB_SOURCE_PLACE& place : ob_source_places(ctx, group)) {
        const OB_CLASS_DECL* decl = place.type->class_decl;
        if (place.kind == OB_BLOCK_CLASS && decl && decl->last_source_slot)
            edited.push_back({ob_declared_name(group, place.type->decl->handle), decl->last_source_slot});
        if (place.text().empty())
            continue;
        texts.push_back(ob_dup_string_in_subpool(ctx, std::u16string(place.text()).c_str(), subpool));
        kinds.push_back(place.kind);
    }
    *out_edited = ob_result_list(ctx, edited, edited_count, subpool);
    *out_kinds = ob_result_list(ctx, kinds, count, subpool);
    const bool complete = *out_kinds && std::ranges::count(texts, nullptr) == 0;
    char16_t** array = complete ? ob_result_list(ctx, texts, count, subpool) : nullptr;
    if (!array) {
        *count = 0;
        ob_free_memory(ctx, std::exchange(*out_kinds, nullptr));
        for (char16_t* text : texts)
            ob_free_memory(ctx, text);
    }
    return array;
}

void obUpdateSrcLastEdit(COB_THIS* ctx, OB_GROUP* group, const OB_EDITED_ROUTINE* edited, uint32_t count) {
    for (const OB_EDITED_ROUTINE& routine : std::span(edited, count)) {
        OB_TYPE_DESCRIPT* type =
            ob_declared_descriptor(group, ob_type_reference(ctx, group, routine.class_name));
        if (type && type->class_decl)
            type->class_decl->last_source_slot = routine.vtable_id;
    }
}

// --- Properties --------------------------------------------------------------------------------------------

static const char16_t* value_of(const OB_PROPERTY_ENTRY* entry, const char16_t* name) {
    return entry ? entry->properties.find(name) : nullptr;
}

const char16_t* ob_get_class_property(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name) {
    return value_of(ob_find_class_properties(ctx, ob_resolve_class(ctx, key)), name);
}

const char16_t* ob_get_field_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t field, const char16_t* name) {
    return value_of(ob_find_field_properties(ctx, ob_resolve_class(ctx, key), field), name);
}

const char16_t* ob_get_routine_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                        const char16_t* name) {
    return value_of(ob_find_routine_properties(ctx, ob_resolve_class(ctx, key), vtable_id), name);
}

const char16_t* ob_get_routine_arg_property(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                            uint32_t argument, const char16_t* name) {
    return value_of(ob_find_routine_arg_properties(ctx, ob_resolve_class(ctx, key), vtable_id, argument),
                    name);
}

static bool hand_over(const char16_t* name, const char16_t* value, OB_PROPERTY_COLLECTOR* collector) {
    ShrString* texts[2] = {};
    const bool made = shr_string_create(name, &texts[0]) >= 0 && shr_string_create(value, &texts[1]) >= 0;
    if (made)
        collector->add(texts[0], texts[1]);
    for (ShrString* text : texts) {
        if (text)
            text->Release();
    }
    return made;
}

// `find` gives the entry of one class of the chain.
template <class Find>
static int32_t collect(COB_THIS* ctx, OB_CLASS_KEY key, OB_PROPERTY_COLLECTOR* collector, Find find) {
    AncestorWalk walk(ctx, ob_resolve_class(ctx, key));
    if (!collector || !walk.at().group)
        return KX_FAIL;
    std::vector<const OB_PROPERTY_LIST*> lists;
    do {
        if (const OB_PROPERTY_ENTRY* entry = find(walk.at()))
            lists.push_back(&entry->properties);
    } while (walk.up());
    for (const OB_PROPERTY_LIST* list : lists | std::views::reverse) {
        for (const OB_PROPERTY_LIST::Pair& pair : list->pairs()) {
            if (!hand_over(list->text(pair.name), list->text(pair.value), collector))
                return KX_FAIL;
        }
    }
    return KX_OK;
}

int32_t ob_get_class_property_set(COB_THIS* ctx, OB_CLASS_KEY key, OB_PROPERTY_COLLECTOR* collector) {
    return collect(ctx, key, collector,
                   [&](const OB_CLASS_REF& type) { return ob_find_class_properties(ctx, type); });
}

int32_t ob_get_field_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t field,
                                  OB_PROPERTY_COLLECTOR* collector) {
    const OB_CLASS_REF asked = ob_resolve_class(ctx, key);
    const LookSymTable* own = asked.group ? ob_get_field_symtab(ctx, asked.group, asked.handle) : nullptr;
    const OB_LOOKUP_ENTRY* declared = own ? ob_looksym_entry(own, field) : nullptr;
    return collect(ctx, key, collector, [&](const OB_CLASS_REF& type) -> OB_PROPERTY_ENTRY* {
        if (type == asked)
            return ob_find_field_properties(ctx, type, field);
        LookSymTable* fields = declared ? ob_get_field_symtab(ctx, type.group, type.handle) : nullptr;
        const uint32_t id =
            fields ? ob_looksym_reference(ctx, fields, ob_looksym_name(own, declared)) : OB_NO_ID;
        return id == OB_NO_ID ? nullptr : ob_find_field_properties(ctx, type, id);
    });
}

int32_t ob_get_routine_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                    OB_PROPERTY_COLLECTOR* collector) {
    return collect(ctx, key, collector, [&](const OB_CLASS_REF& type) {
        return ob_find_routine_properties(ctx, type, vtable_id);
    });
}

int32_t ob_get_routine_arg_property_set(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                        uint32_t argument, OB_PROPERTY_COLLECTOR* collector) {
    return collect(ctx, key, collector, [&](const OB_CLASS_REF& type) {
        return ob_find_routine_arg_properties(ctx, type, vtable_id, argument);
    });
}
