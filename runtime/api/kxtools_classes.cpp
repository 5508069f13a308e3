/*
 * Answers questions about loaded classes, types and routines: what a name or key stands for, how
 * classes relate, and which prototypes and events they have. A class key is split into group and
 * handle, often resolved to the class it refers to, and then its descriptor, slots or ancestors
 * are read. Slot questions go through prototype_in or Found, which also yield the class that
 * defines the routine, because names and types must be read from that class's group. Lists are
 * gathered in a local vector and handed out through ob_result_list, which also reports the length.
 * The context carries the shared state, such as the current frame and the loaded groups.
 */
#include "api/kxtools.h"

#include "classes/calls/obframe.h"
#include "classes/calls/obsearch.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "classes/types/obvalidate.h"
#include "core/context/obmemory.h"
#include "core/context/obowned.h"
#include "core/context/obresult.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "h/obhost.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <string>
#include <vector>

// --- Identity ----------------------------------------------------------------------------------------------

uint32_t ob_get_current_group_id(COB_THIS* ctx) {
    return ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
}

uint32_t ob_get_current_routine_id(COB_THIS* ctx) {
    return ctx->curr_frame ? ctx->curr_frame->module : uint32_t{OB_NO_ID};
}

// Searches from the innermost frame outwards, so for a recursive routine the most recent call
// wins. Group, handle and module must match together; null means that the routine is not on the
// call chain.
OB_ROUTINE_ENTRY* ob_find_routine_frame(COB_THIS* ctx, uint32_t group, uint32_t handle, uint32_t module) {
    for (const OB_ROUTINE_FRAME* frame = ctx->curr_frame; frame; frame = frame->caller) {
        if (frame->group == group && frame->handle == handle && frame->module == module)
            return frame->routine;
    }
    return nullptr;
}

// An object value whose instance is null gives 0.
uint32_t ob_is_a_typedef(COB_THIS*, const OBDATA* value) {
    return value->is_object() && value->instance;
}

uint32_t ob_is_an_enum(COB_THIS* ctx, uint32_t group, const OBDATA* value) {
    // The type is tested first, because only a type that names a class can be looked up in the
    // group.
    return ob_names_class(value->type) && ob_is_type_enum(ctx, ob_group_data(ctx, group), value->type);
}

OB_ENUM_INFO* ob_get_enum_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    *count = 0;
    // The count was zeroed above, so a class that doesn't resolve or isn't an enumeration gives
    // null together with a count of 0.
    return type.group && ob_is_type_enum(ctx, type.group, type.handle)
               ? ob_get_type_enum_info(ctx, type.group, type.handle, count)
               : nullptr;
}

OB_CLASS_KEY ob_get_class_from_name(COB_THIS* ctx, const char16_t* name, uint32_t* enumeration) {
    *enumeration = 0;
    // Built-in types are tried before classes, so a built-in name hides a class of the same name.
    // The key then belongs to the system group and enumeration stays 0.
    const uint16_t built_in = ot_type_srch(name);
    if (built_in != OB_NO_ID)
        return ob_class_key(ctx->sys_group_id, built_in);
    const OB_CLASS_KEY key = ob_global_class_search(ctx, name);
    // The search reports a miss through the type half of the key, so that half is tested before
    // the group half is used.
    if (ob_key_type(key) == OB_NO_CLASS)
        return OB_NO_CLASS_KEY;
    *enumeration = ob_is_type_enum(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    return key;
}

OB_CLASS_KEY ob_get_sec_class_ancestor(COB_THIS* ctx, OB_CLASS_KEY key) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_get_sec_class_ancestor");
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    // ob_get_primary_class may move the group it is given. It gets a copy, since the walk below
    // has to start from the key's own group as well as know the outer one.
    OB_GROUP* outer_group = group;
    const uint16_t outer = ob_get_primary_class(ctx, &outer_group, ob_key_type(key));
    const uint16_t ancestor = ob_walk_sec_class_chain(ctx, &group, ob_key_type(key), outer_group, outer);
    // The walk takes group by address, so the ancestor's handle belongs to whatever group is there
    // now, which may be null.
    return ob_class_key(group ? group->id : OB_NO_GROUP, ancestor);
}

uint32_t ob_validate_type_name(COB_THIS* ctx, uint32_t group, const char16_t* name) {
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* seen_from = ob_group_data(ctx, group);
    if (!seen_from)
        return 0;
    // Both searches use the lowered name, whereas ob_get_class_from_name passes its name on as it
    // gets it.
    const LowerName lowered(name);
    return ot_type_srch(lowered.text()) != OB_NO_ID || ob_find_class(ctx, seen_from, lowered.text()).group;
}

// --- Names and relations -----------------------------------------------------------------------------------

const char16_t* ob_get_first_type(COB_THIS* ctx, OB_GROUP* group, uint32_t* position, uint16_t* handle,
                                  OB_TYPE_KIND* kind) {
    *position = 0;
    // Position 0 starts the enumeration. The caller goes on with ob_get_next_type and the same
    // position variable until it returns null.
    return ob_get_next_type(ctx, group, position, handle, kind);
}

// The result is a copy in the session's subpool, so it doesn't depend on how long the caller's
// name lasts.
char16_t* ob_get_pure_type_name(COB_THIS* ctx, const char16_t* name) {
    return ob_dup_string_in_subpool(ctx, ob_without_namespace(name), ctx->session_subpool);
}

// The key is not resolved first: the name is the one declared under this handle in the key's own
// group.
const char16_t* ob_class_name_not_indirect(COB_THIS* ctx, OB_CLASS_KEY key) {
    return ob_declared_name(ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
}

const char16_t* ob_get_type_name(COB_THIS* ctx, const OBDATA* node) {
    // The subkind is looked at only for class types. Enumerations get null instead of a name.
    if (ob_is_class_type(node->type) && ob_subkind(node->flags) == OB_CLASS_ENUM)
        return nullptr;
    return ob_class_name(ctx, node->slot.group, node->type);
}

OB_CLASS_KEY ob_get_within_class(COB_THIS* ctx, OB_CLASS_KEY key) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    const uint16_t enclosing = ob_get_nested_class(ctx, type.group, type.handle);
    // The enclosing handle counts in the resolved class's group, which may differ from the key's,
    // so the new key is built with that group's id.
    return enclosing == OB_NO_CLASS ? OB_NO_CLASS_KEY : ob_class_key(type.group->id, enclosing);
}

OB_CLASS_KEY ob_classhndl_indirect(COB_THIS* ctx, OB_CLASS_KEY key) {
    // Types that aren't classes need no resolving and come back under group 0, whatever group the
    // key had.
    if (!ob_is_class_type(ob_key_type(key)))
        return ob_class_key(0, ob_key_type(key));
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    return ob_class_key(type.group ? type.group->id : OB_NO_GROUP, type.handle);
}

uint32_t ob_is_inh_from_user_class(COB_THIS* ctx, uint32_t group, uint16_t handle) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_is_inh_from_user_class");
    AncestorWalk walk(ctx, ob_resolve_class(ctx, ob_group_data(ctx, group), handle));
    // Takes a single step up, so only the immediate ancestor decides. A class without an ancestor
    // gives 0.
    return walk.up() && ob_handle_kind(walk.at().handle) == OB_HANDLE_GROUP;
}

uint32_t ob_is_an_ancestor_excl(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b,
                                uint32_t* status) {
    // ob_is_an_ancestor also accepts a class as its own ancestor, and the second test takes that
    // case out. Both sides are resolved first because two groups can refer to one class by
    // different handles.
    return ob_is_an_ancestor(ctx, group_a, a, group_b, b, status) &&
           !(ob_resolve_class(ctx, group_a, a) == ob_resolve_class(ctx, group_b, b));
}

uint16_t ob_find_common_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP** group_b,
                                 uint16_t b) {
    // The walk starts at a itself and stops at the first class that b strictly descends from. If b
    // derives from a, the answer is a. If a derives from b and b from c, then a and b are both
    // passed over and the answer is c.
    AncestorWalk walk(ctx, ob_resolve_class(ctx, group_a, a));
    do {
        const auto [group, handle] = walk.at();
        // group_b is both input and output: it holds b's group during the walk and is overwritten
        // only on success, so it is unchanged when OB_NO_CLASS is returned.
        if (group && ob_is_an_ancestor_excl(ctx, *group_b, b, group, handle, nullptr)) {
            *group_b = group;
            return handle;
        }
    } while (walk.up());
    return OB_NO_CLASS;
}

// --- The types of a group ----------------------------------------------------------------------------------

template <class Wanted>
static OB_CLASS_INFO* list_types(COB_THIS* ctx, OB_GROUP* group, uint32_t* count, Wanted is_wanted) {
    std::vector<OB_CLASS_INFO> types;
    uint32_t position = 0;
    uint16_t handle;
    OB_TYPE_KIND kind;
    // position is the enumeration's state and must start at 0. A null name ends it, and handle and
    // kind are meaningful only after a name came back.
    while (const char16_t* name = ob_get_next_type(ctx, group, &position, &handle, &kind)) {
        if (is_wanted(kind, handle))
            types.push_back({name, group->id, handle});
    }
    // The vector ends with this function, so callers get the list that ob_result_list makes from
    // it.
    return ob_result_list(ctx, types, count);
}

OB_CLASS_INFO* ob_get_classes_within_group(COB_THIS* ctx, uint32_t id, uint16_t filter, uint32_t* count) {
    OB_GROUP* group = ob_group_data(ctx, id);
    // The filter is a handle in this same group. A class counts as its own ancestor here, so the
    // filter class is listed too if the group declares it.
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
    // Checks the class named like the group itself. A group already marked as validated yields
    // null and a count of 0, so the list of orphans then comes out empty.
    OB_VALIDATION* misfits =
        group ? ob_validate_class(ctx, ob_class_reference(ctx, id, group->name_text()), &misfit_count)
              : nullptr;
    std::vector<OB_CLASS_KEY> orphans;
    for (const OB_VALIDATION& misfit : std::span(misfits, misfit_count)) {
        const OB_CLASS_KEY key = ob_class_reference(ctx, id, misfit.name); // the ancestors' are reported too
        // Keeps a misfit only if its ancestor is missing, this group declares the class, and it
        // isn't listed yet. The declaration test drops classes of other groups.
        if (misfit.kind == OB_ANCESTOR_MISSING && ob_declared_descriptor(group, ob_key_type(key)) &&
            std::ranges::count(orphans, key) == 0)
            orphans.push_back(key);
    }
    // The loop reads the names through this array, so it can be freed only after the loop.
    ob_free_memory(ctx, misfits);
    return ob_result_list(ctx, orphans, count);
}

// --- Whether classes fit their ancestors -------------------------------------------------------------------

// Null for a group that isn't there, or was found to fit.
static OB_GROUP* group_to_check(COB_THIS* ctx, OB_CLASS_KEY key) {
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    const OB_GROUP_SLOT* slot = group ? ob_group_slot(ctx, group->id) : nullptr;
    // A group without a slot counts as not yet checked and is returned. When the group is null,
    // slot is null too, and the null group passes through.
    return slot && slot->validated ? nullptr : group;
}

OB_VALIDATION* ob_validate_class(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_validate_class");
    *count = 0;
    OB_GROUP* group = group_to_check(ctx, key);
    // Null with a count of 0 covers a missing group as well as one already validated; the caller
    // can't tell the two apart.
    return group ? ob_collect_modified_ancestors(ctx, group, ob_key_type(key), count) : nullptr;
}

uint32_t ob_is_ancestor_class_modified(COB_THIS* ctx, OB_CLASS_KEY key) {
    OB_GROUP* group = group_to_check(ctx, key);
    // A validated group gives 0 without its ancestors being compared again.
    return group && ob_is_ancestor_newer(ctx, group, ob_key_type(key));
}

void ob_rebuild_instance_image(COB_THIS* ctx, OB_CLASS_KEY key) {
    // Does nothing for a validated group, so its instance images are left as they are.
    if (OB_GROUP* group = group_to_check(ctx, key))
        ob_build_instance_image(ctx, group, ob_key_type(key));
}

// --- Routines ----------------------------------------------------------------------------------------------

static std::span<const OB_PROTOTYPE> own_prototypes(const OB_CLASS_REF& type) {
    // The array hangs on the descriptor but its length is in class_decl, so both are needed.
    // Without them the span is empty and callers simply loop over nothing.
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return {};
    return {descriptor->prototypes, descriptor->class_decl->prototypes};
}

OB_EVENT_INFO* ob_get_class_event_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    uint32_t name_count = 0;
    uint32_t error;
    // Asks for inherited events too. An unresolved class leaves names null and name_count 0, so
    // the loop below does not run.
    OB_PROTO_NAME* names = type.group ? ob_get_type_proto_names(ctx, type.group, type.handle, OB_LIST_EVENTS,
                                                                true, false, &name_count, &error)
                                      : nullptr;
    std::vector<OB_EVENT_INFO> events;
    for (const OB_PROTO_NAME& event : std::span(names, name_count)) {
        const char16_t* system_event = FN_SysEvtName(event.event_id);
        // The stored name of an event has one leading character that isn't shown, hence the + 1.
        // An event without a system name gets an empty string, not null.
        const OB_EVENT_INFO info = {event.name + 1, system_event ? system_event : u"", event.group,
                                    event.handle, event.vtable_id};
        // Every class that scripts an inherited event has a prototype of it: the last one counts.
        const auto known = std::ranges::find(events, info.vtable_id, &OB_EVENT_INFO::vtable_id);
        // Overwriting in place keeps the position of the first sighting. Prototypes for slots 3,
        // 5, 3 give two entries: slot 3 with the data of its last prototype, then slot 5.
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
    // The call returns the group and fills in the handle, which together name the application
    // class. Only that class's own prototypes are read, not those of its ancestors.
    application.group = ob_get_appl_info(ctx, &application.handle);
    std::vector<const char16_t*> names;
    for (const OB_PROTOTYPE& prototype : own_prototypes(application)) {
        const OB_ROUTINE_KIND kind = prototype.kind();
        // Remote procedures count here, although is_external below leaves them out.
        if (kind == OB_ROUTINE_DLL || kind == OB_ROUTINE_REMOTE_PROCEDURE || kind == OB_ROUTINE_SYSTEM_DLL)
            names.push_back(ob_proto_name(application.group, &prototype));
    }
    return ob_result_list(ctx, names, count);
}

// Turns a routine's id within its class into its slot number. Either step may find nothing, which
// gives OB_NO_ID.
static uint32_t slot_of_function(COB_THIS* ctx, uint16_t group, uint16_t handle, uint32_t id) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(ob_group_data(ctx, group), handle);
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, id) : nullptr;
    return prototype ? prototype->vtable_id : OB_NO_ID;
}

uint32_t ob_get_global_func_index(COB_THIS* ctx, const char16_t* name, uint16_t* group) {
    uint16_t handle;
    const uint32_t id = ob_global_func_decl_search(ctx, name, group, &handle);
    return slot_of_function(ctx, *group, handle, id);
}

uint32_t ob_get_func_index_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                  uint16_t* id) {
    // Despite its name, id receives the id of the group that holds the function: it is what
    // ob_group_data and slot_of_function get below. It is read only after the key shows that
    // something was found.
    const OB_CLASS_KEY key = ob_global_reference_in_lib(ctx, name, library, id, classes::function_object);
    OB_GROUP* group = ob_key_type(key) == OB_NO_CLASS ? nullptr : ob_group_data(ctx, *id);
    const OB_GLBSYM_ENTRY* symbol = group ? ob_glbsym_decl_search(ctx, group, name, OB_GLBSYM_FUNC) : nullptr;
    return symbol ? slot_of_function(ctx, *id, symbol->type, symbol->id) : OB_NO_ID;
}

// The prototype in the slot of whatever class declares it, which the group becomes that of; null for none.
static const OB_PROTOTYPE* prototype_in(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id,
                                        OB_GROUP** group) {
    *group = ob_group_data(ctx, ob_key_group(key));
    uint16_t handle = ob_key_type(key);
    // The search moves group and handle to the declaring class, and index counts in that class's
    // prototypes. The descriptor therefore has to be fetched afterwards, with the moved values.
    const uint32_t index = ob_type_vtable_module_srch(ctx, group, &handle, vtable_id);
    const OB_PROTO_ENTRY* entry = ob_class_prototype(ob_declared_descriptor(*group, handle), index);
    return entry ? entry->prototype : nullptr;
}

uint32_t ob_get_routine_type(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    enum : uint32_t { FUNCTION = 0, EVENT = 1, NONE = 2 };
    OB_GROUP* group;
    const OB_PROTOTYPE* prototype = prototype_in(ctx, key, vtable_id, &group);
    // No prototype gives 2, since 0 already stands for a function. The result is a code and can't
    // be tested as true or false.
    return !prototype ? NONE : prototype->is_event() ? EVENT : FUNCTION;
}

uint32_t ob_get_vtable_id_from_proto_id(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t prototype) {
    // The number is an index into the class's prototypes, not a slot, and is looked up only in the
    // class the key declares.
    const OB_PROTO_ENTRY* entry = ob_class_prototype(DeclaredClass(ctx, key).type, prototype);
    return entry ? entry->prototype->vtable_id : OB_NO_ID;
}

uint32_t ob_is_valid_event_index(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    // Checks the range only: with 5 slots, 0 to 4 pass, whether the slot holds a function or an
    // event.
    return vtable_id < ob_class_slots(ctx, ob_resolve_class(ctx, key)).size();
}

const char16_t* ob_get_function_name(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    OB_GROUP* group;
    const OB_PROTOTYPE* prototype = prototype_in(ctx, key, vtable_id, &group);
    // The name must be read through the group that prototype_in left, which is the declaring
    // class's and not always the key's. An event keeps its leading character here, unlike in
    // Found::name.
    return prototype ? ob_proto_name(group, prototype) : nullptr;
}

// The event's id among the class's routine names. Deleted names of a class read from a library are found too.
static uint32_t event_module(COB_THIS* ctx, const OB_CLASS_REF& type, const std::u16string& event) {
    OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    if (!descriptor || !descriptor->class_decl)
        return OB_NO_ID;
    uint32_t module = ob_looksym_reference(ctx, &descriptor->modules, event.c_str());
    // A reference without an entry is a deleted name. The loop goes on to the next reference to
    // the same name until one has an entry or none is left.
    while (module != OB_NO_ID && !ob_looksym_entry(&descriptor->modules, module))
        module = ob_looksym_next_reference(ctx, &descriptor->modules, module);
    return module;
}

uint32_t ob_type_event_script_srch(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* event,
                                   uint32_t* resolved) {
    // group and handle are input and output. resolved separates the two failures: 0 means the
    // class wasn't found, while 1 with OB_NO_ID means that no class on the way up has the event.
    const OB_CLASS_REF type = ob_resolve_class(ctx, *group, *handle);
    *resolved = type != OB_NO_CLASS_REF;
    if (!*resolved)
        return OB_NO_ID;
    const std::u16string name = ob_stored_routine_name(event, true);
    AncestorWalk walk(ctx, type);
    do {
        const uint32_t module = event_module(ctx, walk.at(), name);
        *group = walk.at().group;
        *handle = walk.at().handle;
        // group and handle were set before this test, so on success they name the class with the
        // script. After a failed search they name the last ancestor visited.
        if (module != OB_NO_ID)
            return module;
    } while (walk.up());
    return OB_NO_ID;
}

uint32_t ob_find_first_event(COB_THIS* ctx, OB_CLASS_KEY* key, const char16_t* event) {
    const std::u16string name = ob_stored_routine_name(event, true);
    uint32_t vtable_id = OB_NO_ID;
    AncestorWalk walk(ctx, ob_resolve_class(ctx, *key));
    // Unlike the search above, this walk doesn't stop at a hit. Each higher class overwrites the
    // result, so the topmost one wins: if C derives from B and B from A, and both C and A have the
    // event, key ends up as A.
    do {
        const uint32_t module = event_module(ctx, walk.at(), name);
        const OB_PROTOTYPE* prototype =
            module != OB_NO_ID
                ? ob_routine_prototype(ob_declared_descriptor(walk.at().group, walk.at().handle), module)
                : nullptr;
        // A name without a prototype doesn't count. If no class qualifies, key keeps the caller's
        // value and OB_NO_ID is returned.
        if (prototype) {
            vtable_id = prototype->vtable_id;
            *key = ob_class_key(walk.at().group->id, walk.at().handle);
        }
    } while (walk.up());
    return vtable_id;
}

uint32_t ob_has_events(COB_THIS* ctx, OB_CLASS_KEY key) {
    const DeclaredClass own(ctx, key);
    // Reads the class's own declaration only; local events of ancestors don't count.
    return own.type && own.type->class_decl->local_events;
}

uint32_t ob_has_scripts(COB_THIS* ctx, OB_CLASS_KEY key) {
    constexpr size_t OWN_LIFE = 2; // the create and destroy events, which every class gets from the compiler
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    const OB_TYPE_DESCRIPT* descriptor = DeclaredClass(ctx, key).type;
    // Without events there can be no event script, which saves going through the slots.
    if (!descriptor || !descriptor->class_decl->events)
        return 0;
    const std::span<const OB_VTABLE_SLOT> slots = ob_class_slots(ctx, type);
    // subspan must not start past the end, hence the min: a class with 1 slot skips that one, and
    // any_of over the empty rest is false.
    return std::ranges::any_of(
        slots.subspan(std::min(slots.size(), OWN_LIFE)), [&](const OB_VTABLE_SLOT& slot) {
            // A slot names the class that implements it. One that names another class is
            // inherited, and its script isn't this class's own.
            if (slot.group != type.group->id || slot.handle != type.handle)
                return false;
            bool is_event;
            const OB_ROUTINE_ENTRY* routine = ob_fetch_routine(descriptor, slot.routine, &is_event);
            // An event routine counts only if it has source text; a length of 0 is no script.
            return routine && is_event && routine->source_length;
        });
}

// A class for which the group has no handle is in none of its prototypes.
static uint16_t find_type(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    // Built-in types go first, then the group's own references, then the system group's.
    // OB_NO_CLASS from the last one makes ob_find_routine give up.
    const uint16_t built_in = ot_type_srch(name);
    if (built_in != OB_NO_ID)
        return built_in;
    const uint16_t known = ob_type_reference(ctx, group, name);
    return known != OB_NO_CLASS ? known : ob_type_reference(ctx, ctx->sys_group, name);
}

uint32_t ob_find_routine(COB_THIS* ctx, OB_CLASS_KEY key, OB_SIGNATURE_KIND kind, const char16_t* name,
                         const char16_t* return_type, uint32_t count, const OB_ARGUMENT_NAMES* names,
                         uint32_t* mismatch, uint32_t* prototype, uint32_t* vtable_id) {
    *mismatch = 0;
    *prototype = *vtable_id = OB_NO_ID;
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    // The call takes group by address and may change it. The argument and return types below have
    // to be looked up in the group it leaves, since their handles are compared with that group's
    // prototypes.
    const OB_TYPE_DESCRIPT* descriptor = ob_get_class_entry(ctx, &group, ob_key_type(key));
    if (!descriptor)
        return 0;
    std::vector<OB_ARGUMENT> arguments;
    // The flags hold the array mark in bit 0 and the passing mode above it: mode 1 with an array
    // gives 1 << 1 | 1 = 3, mode 2 without one gives 4.
    for (const OB_ARGUMENT_NAMES& argument : std::span(names, count))
        arguments.push_back({OB_NO_CONST, 0, find_type(ctx, group, argument.type),
                             static_cast<uint16_t>(argument.passing << 1 | argument.array)});
    // A null or an empty return type both mean that nothing is returned, which is searched for as
    // OB_VOID.
    const bool returns = return_type && *return_type;
    const uint16_t type = returns ? find_type(ctx, group, return_type) : uint16_t{OB_VOID};
    // With an unknown type no prototype can match, so the search is skipped and mismatch stays 0.
    if (type == OB_NO_CLASS || std::ranges::count(arguments, OB_NO_CLASS, &OB_ARGUMENT::type))
        return 0;
    const OB_SIGNATURE signature = {name, kind, group, type, arguments.data(), count};
    const uint32_t found = ob_prototype_search(ctx, group, descriptor, &signature, mismatch);
    // prototype and vtable_id still hold OB_NO_ID here. mismatch may have been set by the search,
    // so it can be read after a failure too.
    if (found == OB_NO_ID)
        return 0;
    *prototype = found;
    *vtable_id = descriptor->prototypes[found].vtable_id;
    return 1;
}

uint32_t ob_prototype_match_for_event(COB_THIS* ctx, OB_GROUP* group, const OB_PROTOTYPE* prototype,
                                      const OB_SIGNATURE* signature) {
    uint32_t mismatch = 0;
    // The caller's signature is const, so a copy is changed. Giving it the prototype's own name
    // and the widest kind takes both out of the comparison, which leaves the return type and the
    // arguments to decide.
    OB_SIGNATURE renamed = *signature;
    renamed.name = ob_proto_name(group, prototype);
    renamed.kind = OB_FUNCTIONS_AND_EVENTS;
    // An unknown return type fails before anything is compared. A match reported along with a
    // mismatch is refused as well.
    return signature->return_type != OB_NO_ID &&
           ob_prototype_matches(ctx, group, prototype, &renamed, &mismatch) && !mismatch;
}

// --- Lists of routines -------------------------------------------------------------------------------------

OB_PROTO_NAME* ob_get_type_proto_names_for_ide(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t kind,
                                               bool ancestors, bool local_events, uint32_t* count,
                                               uint32_t* error) {
    uint32_t all = 0;
    // PoolPtr frees the full list on return; the vector holds copies of the entries.
    const PoolPtr<OB_PROTO_NAME> list =
        ob_own(ctx, ob_get_type_proto_names(ctx, group, handle, kind, ancestors, local_events, &all, error));
    std::vector<OB_PROTO_NAME> names(list.get(), list.get() + all);
    std::erase_if(names, [](const OB_PROTO_NAME& name) { return name.external; });
    // count gets the number left after filtering, not the one in all. This list goes to the
    // session's subpool, while the other lists here name no pool.
    return ob_result_list(ctx, names, count, ctx->session_subpool);
}

static std::vector<uint16_t> own_function_slots(COB_THIS* ctx, const OB_CLASS_REF& type, bool externals,
                                                bool for_ide) {
    uint32_t count = 0;
    uint32_t error;
    const PoolPtr<OB_PROTO_NAME> names =
        ob_own(ctx, ob_get_type_proto_names(ctx, type.group, type.handle, OB_LIST_FUNCTIONS, false, false,
                                            &count, &error));
    std::vector<uint16_t> ids;
    for (const OB_PROTO_NAME& name : std::span(names.get(), count)) {
        // Without externals, names marked external or remote are dropped. With externals,
        // everything is kept, except that the IDE variant still drops those marked external. A
        // remote name that isn't marked external is thus kept in both variants as long as
        // externals is set.
        if (externals ? !for_ide || !name.external : !name.external && !name.remote)
            ids.push_back(name.vtable_id);
    }
    return ids;
}

// Remote procedures are not external in this sense; all_slots tests for them separately.
static bool is_external(const OB_PROTOTYPE& prototype) {
    return prototype.kind() == OB_ROUTINE_DLL || prototype.kind() == OB_ROUTINE_SYSTEM_DLL;
}
static bool is_remote(const OB_PROTOTYPE& prototype) {
    return prototype.kind() == OB_ROUTINE_REMOTE_PROCEDURE;
}

static std::vector<uint16_t> all_slots(COB_THIS* ctx, const OB_CLASS_REF& type, bool events, bool externals) {
    std::vector<uint16_t> ids;
    uint16_t id = 0;
    for (const OB_VTABLE_SLOT& slot : ob_class_slots(ctx, type)) {
        // A slot may be inherited, and its prototype index counts in the class that the slot
        // names, so the descriptor is taken from there and not from type.
        const OB_TYPE_DESCRIPT* owner = ob_declared_descriptor(ob_group_data(ctx, slot.group), slot.handle);
        const OB_PROTO_ENTRY* entry = ob_class_prototype(owner, slot.prototype);
        // Remote procedures are left out even when externals are wanted.
        if (entry && entry->prototype->is_event() == events && !is_remote(*entry->prototype) &&
            (externals || !is_external(*entry->prototype)))
            ids.push_back(id);
        // id is the slot's position and must advance for skipped slots too. Slots holding
        // function, event, function give 0 and 2 when functions are asked for.
        ++id;
    }
    return ids;
}

static uint16_t* function_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable, bool for_ide,
                              uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    // Going by slots includes inherited functions; the other way lists only the class's own.
    // for_ide has no effect when by_vtable is set.
    const std::vector<uint16_t> ids = by_vtable ? all_slots(ctx, type, false, externals)
                                                : own_function_slots(ctx, type, externals, for_ide);
    return ob_result_list(ctx, ids, count);
}

uint16_t* ob_get_function_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable,
                                     uint32_t* count) {
    return function_ids(ctx, key, externals, by_vtable, false, count);
}

// Differs from the plain version only when externals is set and by_vtable is not.
uint16_t* ob_get_function_vtable_ids_for_ide(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, bool by_vtable,
                                             uint32_t* count) {
    return function_ids(ctx, key, externals, by_vtable, true, count);
}

uint16_t* ob_get_event_vtable_ids(COB_THIS* ctx, OB_CLASS_KEY key, bool externals, uint32_t* count) {
    return ob_result_list(ctx, all_slots(ctx, ob_resolve_class(ctx, key), true, externals), count);
}

const char16_t* ob_event_module_name(COB_THIS*, OB_GROUP*, OB_TYPE_DESCRIPT* descriptor, uint32_t module) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&descriptor->modules, module);
    // Skips the leading character of the stored event name. An id without an entry gives null.
    return entry ? ob_looksym_name(&descriptor->modules, entry) + 1 : nullptr;
}

// --- The prototype in a slot -------------------------------------------------------------------------------

// The prototype in a slot, with the class that defines it.
struct Found {
    OB_CLASS_REF asked;
    // Starts as a copy of asked, so it must stay declared after it: members are initialised in the
    // order of their declaration.
    OB_CLASS_REF owner;
    const OB_PROTOTYPE* prototype = nullptr;

    Found(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id)
        : asked(ob_resolve_class(ctx, key)), owner(asked) {
        // ob_get_prototype moves owner to the class that defines the routine, while asked keeps
        // the class of the key. Comparing the two tells whether the prototype is inherited.
        const OB_PROTO_ENTRY* entry =
            asked.group ? ob_get_prototype(ctx, &owner.group, &owner.handle, vtable_id) : nullptr;
        if (entry)
            prototype = entry->prototype;
    }

    // Needs a prototype, so callers test for null first. is_event() adds 1 for an event, which
    // skips the leading character, and 0 for a function.
    const char16_t* name() const { return ob_proto_name(owner.group, prototype) + prototype->is_event(); }
};

static OB_ARGUMENT_INFO describe_argument(COB_THIS* ctx, OB_GROUP* group, const OB_ARGUMENT& argument) {
    // A variable argument list has neither a name nor a type to look up, so it returns before
    // either is read.
    if (argument.passing() == OB_VARIABLE_LIST)
        return {nullptr, nullptr, OB_VARIABLE_LIST, false, nullptr};
    // Names, types and array bounds are stored with the prototype, so group must be the owner's.
    // An argument may lack a name, and only an array has bounds to format.
    return {argument.name == OB_NO_CONST ? nullptr : ob_checked_text(group->types->pool, argument.name),
            ot_get_class_name(ctx, group, argument.type), argument.passing(), argument.is_array(),
            argument.is_array() ? ob_format_arraydef(ctx, ob_argument_array(group, &argument)) : nullptr};
}

OB_ARGUMENT_INFO* ob_get_protoarg_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, uint32_t* count) {
    const Found found(ctx, key, vtable_id);
    std::vector<OB_ARGUMENT_INFO> arguments;
    // The null test is part of the loop condition, so an empty slot gives an empty list.
    for (uint32_t i = 0; found.prototype && i < found.prototype->argument_count(); ++i)
        arguments.push_back(describe_argument(ctx, found.owner.group,
                                              ob_proto_arguments(found.owner.group, found.prototype)[i]));
    return ob_result_list(ctx, arguments, count);
}

OB_ARGUMENT_INFO* ob_get_proto_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, OB_PROTO_INFO* out) {
    *out = {};
    // out was cleared above, so when there is no prototype the caller sees zeroed fields along
    // with the null result.
    const Found found(ctx, key, vtable_id);
    if (!found.prototype)
        return nullptr;
    const OB_PROTOTYPE& prototype = *found.prototype;
    OB_GROUP* group = found.owner.group;
    out->name = found.name();
    out->return_type = ot_get_class_name(ctx, group, prototype.return_type);
    out->access = prototype.access();
    // Only the plain DLL kind has its alias reported; a system DLL function gets null.
    out->external_name = prototype.kind() == OB_ROUTINE_DLL ? ob_proto_alias(group, &prototype) : nullptr;
    out->obsolete = prototype.is_obsolete();
    out->event = prototype.is_event();
    out->event_id = out->event ? prototype.event_id : OB_NO_ID;
    out->inherited = !(found.owner == found.asked);
    // Looks the slot up a second time from the same key, so the arguments belong to the same
    // owner. Their number goes into out.
    return ob_get_protoarg_info(ctx, key, vtable_id, &out->argument_count);
}

const char16_t* ob_get_proto_name_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, bool* event) {
    const Found found(ctx, key, vtable_id);
    *event = found.prototype && found.prototype->is_event();
    // On a miss event has already been set to false, so it can be read even when the name is null.
    return found.prototype ? found.name() : nullptr;
}

const uint16_t* ob_get_proto_throws_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, uint32_t* count,
                                         uint16_t* group) {
    const Found found(ctx, key, vtable_id);
    *count = found.prototype ? found.prototype->throws_count() : 0;
    *group = found.prototype ? found.owner.group->id : OB_NO_GROUP;
    // The handles come straight from the owner's pool and are not a list made for the caller. They
    // count in the group reported through group, which may not be the key's.
    return *count ? reinterpret_cast<const uint16_t*>(
                        ob_pool_data(found.owner.group->types->pool, found.prototype->throws))
                  : nullptr;
}

uint32_t ob_get_proto_is_external_event(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Found found(ctx, key, vtable_id);
    // Asks the prototype itself, not the static is_external above, which goes by the routine's
    // kind.
    return found.prototype && found.prototype->is_external();
}

static const char16_t* signature_of(const OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    // Signatures are kept in the argument pool, apart from the pool that holds argument names. The
    // result may be null, which the caller tests for.
    return ob_checked_text(group->types->argument_pool, prototype.signature);
}

uint32_t ob_was_event_prototype_changed(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    const Found found(ctx, key, vtable_id);
    // A class that owns the prototype in its slot has nothing to differ from.
    if (!found.prototype || found.owner == found.asked)
        return 0;
    const std::span prototypes = own_prototypes(found.asked);
    // The slot leads to another class's prototype, but the asked class may declare one for the
    // same slot itself. Only then are there two signatures to compare.
    const auto own = std::ranges::find(prototypes, vtable_id, &OB_PROTOTYPE::vtable_id);
    if (own == prototypes.end())
        return 0;
    const char16_t* declared = signature_of(found.asked.group, *own);
    const char16_t* implemented = signature_of(found.owner.group, *found.prototype);
    // Each text was read from its own class's group, so the contents are compared, not the pool
    // positions. If either is missing, the answer is 0.
    return declared && implemented && shr_compare_units(declared, implemented) != 0;
}
