#include "api/kxtools.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obslots.h"
#include "classes/sources/obproperty.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/context/obowned.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgroupids.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "groups/storage/obsource.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

// --- Groups ------------------------------------------------------------------------------------------------

char16_t* ob_get_group_full_name(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->entry_name)
        return nullptr;
    std::u16string name = slot->entry_name;
    name.erase(std::min(name.rfind(u':'), name.size()));
    return ob_dup_string_in_subpool(ctx, name.c_str(), ctx->session_subpool);
}

ShrList* ob_get_groups_shlist(COB_THIS* ctx) {
    ShrList* list = ctx->group_slots->count ? shr_list_create(ctx->heap, ctx->session_subpool) : nullptr;
    for (uint32_t id = 0; list && id < ctx->group_slots->count; ++id) {
        if (ob_group_slot(ctx, id)->reference &&
            !shr_list_add(list, reinterpret_cast<void*>(uintptr_t{id} + 1)))
            shr_list_destroy(std::exchange(list, nullptr));
    }
    return list;
}

void ob_delete_groups_shlist(COB_THIS*, ShrList* list) {
    shr_list_destroy(list);
}

ShrList* ob_get_group_instlist_as_shlist(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    uint32_t index = 0;
    OB_OBJECT* instance = slot ? ob_next_instance(ctx, &slot->instances, &index) : nullptr;
    ShrList* list = instance ? shr_list_create(ctx->heap, ctx->session_subpool) : nullptr;
    for (; list && instance; instance = ob_next_instance(ctx, &slot->instances, &index)) {
        if (!shr_list_add(list, instance))
            shr_list_destroy(std::exchange(list, nullptr));
    }
    return list;
}

void ob_delete_instlist_shlist(COB_THIS*, ShrList* list) {
    shr_list_destroy(list);
}

OB_LOAD_STATE ob_get_group_load_state(const OB_GroupReference* reference) {
    return reference->load_state;
}

OB_GROUP* ob_get_groupref_group(const OB_GroupReference* reference) {
    return reference->group;
}

static bool is_function_entry(std::u16string_view name) {
    const size_t dot = name.rfind(u'.');
    return dot + 1 < name.size() && dot != name.npos && shr_lower_ascii(name[dot + 1]) == u'f';
}

void ob_reset_function_groups(COB_THIS* ctx) {
    for (uint32_t id = 0; ctx->runtime_on; ++id) {
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
        if (!slot)
            return;
        OB_GROUP* group = slot->reference ? slot->reference->group.load() : nullptr;
        if (group && group != ctx->curr_group && slot->entry_name && is_function_entry(slot->entry_name))
            ob_remove_group(ctx, group);
    }
}

OB_GROUP* ob_find_group_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    return ob_group_data(ctx, ob_is_group_in_memory(ctx, library, entry));
}

OB_GROUP* ob_find_loaded_group_by_name(COB_THIS* ctx, const char16_t* entry) {
    return ob_loader_find_by_name(ctx, entry);
}

void ob_loader_update_group(COB_THIS* ctx, OB_GROUP* group, const char16_t* library, const char16_t* entry,
                            uint32_t lock_state, uint32_t load_state, uint32_t sources) {
    ob_loader_register(ctx, group,
                       {library, entry, static_cast<OB_LOCK_STATE>(lock_state),
                        static_cast<OB_LOAD_STATE>(load_state), sources != 0});
}

void ob_close_typedef_group(COB_THIS* ctx) {
    kx_log(ctx, OB_LOG_DECLARATIONS, u"In ob_close_typedef_group");
    ob_pop_current_group(ctx);
}

// --- Locks -------------------------------------------------------------------------------------------------

uint32_t ob_is_group_unlocked(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return !slot || slot->lock_state == OB_LOCK_NONE;
}

uint32_t ob_is_any_group_locked(COB_THIS* ctx) {
    kx_log(ctx, OB_LOG_GROUPS, u"In ob_is_any_group_locked");
    return ob_get_group_lock_count(ctx) != 0;
}

uint32_t ob_get_group_lock_count(COB_THIS* ctx) {
    uint32_t locked = 0;
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id)
        locked += ob_group_slot(ctx, id)->reference && ob_is_group_locked(ctx, id);
    return locked;
}

static bool descends_from(COB_THIS* ctx, const OB_CLASS_REF& type, const OB_CLASS_REF& ancestor) {
    return ob_is_an_ancestor(ctx, type.group, type.handle, ancestor.group, ancestor.handle, nullptr);
}

// Whether `related` holds for the main classes of the group and of one that is locked in this mode.
template <class Related>
static uint32_t is_relative_locked(COB_THIS* ctx, uint32_t id, char16_t mode, Related related) {
    const auto main_class = [ctx](OB_GROUP* group) {
        return OB_CLASS_REF{group, ob_type_reference(ctx, group, group->name_text())};
    };
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return 0;
    const OB_CLASS_REF type = main_class(group);
    const OB_LOCK_STATE wanted = mode == u'R' ? OB_LOCK_READ : OB_LOCK_WRITE;
    for (uint32_t other = 0; other < ctx->group_slots->count; ++other) {
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx, other);
        const bool counts = other != id && slot->lock_state == wanted && slot->reference;
        OB_GROUP* locked = counts ? slot->reference->group.load() : nullptr;
        if (locked && related(type, main_class(locked)))
            return 1;
    }
    return 0;
}

uint32_t ob_is_ancestor_locked(COB_THIS* ctx, uint32_t id, char16_t mode) {
    kx_log(ctx, OB_LOG_GROUPS, u"In ob_is_ancestor_locked");
    return is_relative_locked(ctx, id, mode, [ctx](const OB_CLASS_REF& type, const OB_CLASS_REF& locked) {
        return descends_from(ctx, type, locked);
    });
}

uint32_t ob_is_descendent_locked(COB_THIS* ctx, uint32_t id, char16_t mode) {
    kx_log(ctx, OB_LOG_GROUPS, u"In ob_is_descendent_locked");
    return is_relative_locked(ctx, id, mode, [ctx](const OB_CLASS_REF& type, const OB_CLASS_REF& locked) {
        return descends_from(ctx, locked, type);
    });
}

void ob_clear_all_other_unlocked_groups(COB_THIS* ctx, uint32_t id) {
    const bool unlocked = ob_is_group_unlocked(ctx, id);
    if (unlocked)
        ob_lock_group(ctx, id, false);
    ob_clear_unlocked_groups(ctx);
    if (unlocked)
        ob_unlock_group(ctx, id);
}

// --- In their libraries ------------------------------------------------------------------------------------

uint32_t ob_group_declare(COB_THIS* ctx, const char16_t* library, const char16_t* name, uint32_t class_id) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s", name);
    const PoolPtr<char16_t> entry = ob_own(ctx, ob_get_qualified_name(ctx, name, class_id));
    const OB_GROUP* group =
        entry ? ob_group_load_by_name(ctx, library, entry.get(), OB_LOCK_NONE, true) : nullptr;
    return group ? group->id : OB_NO_GROUP;
}

// What a library holds beside the compiled entry w_main.win of an object.
struct Companions {
    std::u16string source;     // w_main.srw
    std::u16string other;      // of applications, user objects and windows
    std::u16string properties; // w_main.prp
};

static Companions companions_of(const char16_t* entry) {
    Companions names;
    const std::u16string object(ob_object_name_of(entry));
    names.properties = object + u".prp";
    names.source = ob_source_entry_of(entry);
    const std::u16string_view extension = std::u16string_view(names.source).substr(object.size());
    if (shr_names_equal(extension, u".sra"))
        names.other = object + u".pra";
    else if (shr_names_equal(extension, u".sru") || shr_names_equal(extension, u".srw"))
        names.other = object + u".bin";
    return names;
}

using Transfer = int32_t (*)(const char16_t* name, const char16_t* from, const char16_t* to);

// An object can do without such an entry, but one that exists must arrive.
static bool transfer_if_any(Transfer transfer, const std::u16string& name, const char16_t* from,
                            const char16_t* to) {
    const int32_t result = transfer(name.c_str(), from, to);
    return result == 0 || result == SHR_LIB_NO_ENTRY;
}

static bool transfer_source(Transfer transfer, const Companions& names, const char16_t* from,
                            const char16_t* to) {
    return transfer(names.source.c_str(), from, to) == 0 &&
           (names.other.empty() || transfer_if_any(transfer, names.other, from, to));
}

uint32_t ob_lib_entry_copy(COB_THIS*, const char16_t* entry, const char16_t* from, const char16_t* to) {
    if (shr_lib_copy_entry(entry, from, to) != 0)
        return 0;
    const Companions names = companions_of(entry);
    return transfer_source(shr_lib_copy_entry, names, from, to) &&
           transfer_if_any(shr_lib_copy_entry, names.properties, from, to);
}

uint32_t ob_lib_entry_move(COB_THIS*, const char16_t* entry, const char16_t* from, const char16_t* to) {
    if (shr_lib_move_entry(entry, from, to) != 0)
        return 0;
    const Companions names = companions_of(entry);
    const bool source = transfer_source(shr_lib_move_entry, names, from, to);
    return transfer_if_any(shr_lib_move_entry, names.properties, from, to) && source;
}

uint32_t ob_lib_entry_delete_all(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    const LibraryAside aside(ctx);
    if (ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return 0;
    uint32_t source = 0;
    if (ob_lib_entry_delete(ctx, entry)) {
        const Companions names = companions_of(entry);
        source = ob_lib_entry_delete(ctx, names.source.c_str());
        if (source && !names.other.empty())
            ob_lib_entry_delete(ctx, names.other.c_str());
        ob_lib_entry_delete(ctx, names.properties.c_str());
    }
    ob_close_lib(ctx);
    return source;
}

uint32_t ob_copy_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                 const char16_t* to) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s", entry);
    return ob_lib_entry_copy(ctx, entry, from, to);
}

uint32_t ob_move_group_with_name(COB_THIS* ctx, const char16_t* entry, const char16_t* from,
                                 const char16_t* to) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s", entry);
    return ob_lib_entry_move(ctx, entry, from, to);
}

uint32_t ob_delete_group(COB_THIS* ctx, uint32_t id) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group ID: %d", id);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    return slot && slot->entry_name && slot->library &&
           ob_lib_entry_delete_all(ctx, slot->library->name, slot->entry_name);
}

uint32_t ob_delete_group_with_name(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                   uint32_t class_id) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s", name);
    const PoolPtr<char16_t> entry = ob_own(ctx, ob_get_qualified_name(ctx, name, class_id));
    const uint32_t deleted = entry && ob_lib_entry_delete_all(ctx, library, entry.get());
    if (entry)
        ob_free_group_slot(ctx, ob_is_group_in_memory(ctx, library, entry.get()));
    return deleted;
}

static uint16_t main_class(COB_THIS* ctx, OB_GROUP* group) {
    return ob_type_reference(ctx, group, group->name_text());
}

// Whether the group can have an entry name that another one of the library has now: that one leaves the
// session, unless it is an ancestor.
static bool can_take_name(COB_THIS* ctx, OB_GROUP* group, uint32_t other_id) {
    if (other_id == OB_NO_GROUP || other_id == group->id || main_class(ctx, group) == OB_NO_CLASS)
        return true;
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* other = ob_group_data(ctx, other_id);
    if (!other && ctx->last_error != OB_ERROR_NO_ENTRY)
        return false; // it is there, whatever is wrong with it
    constexpr int32_t SECOND_IS_ANCESTOR = 2;
    if (other && ob_find_type_ancestor(ctx, group, main_class(ctx, group), other, main_class(ctx, other)) ==
                     SECOND_IS_ANCESTOR)
        return true;
    return ob_free_group_slot(ctx, other_id);
}

// What is read on first use can't be found any more once the group has another place.
static void load_companions(COB_THIS* ctx, uint32_t id) {
    ob_load_group_source(ctx, id);
    if (OB_GROUP* group = ob_group_data(ctx, id))
        ob_group_properties(ctx, group);
}

uint32_t ob_move_group(COB_THIS* ctx, uint32_t id, const char16_t* library) {
    kx_log(ctx, OB_LOG_GROUPS, u"Group ID: %d  TO: %s", id, library);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->entry_name || !ob_liblist_find(library, ctx->lib_list))
        return 0;
    if (slot->library && shr_names_equal(slot->library->name, library))
        return 1;
    load_companions(ctx, id);
    ob_loader_move(ctx, id, library, std::u16string(slot->entry_name).c_str());
    return 1;
}

uint32_t ob_rename_group(COB_THIS* ctx, uint32_t id, const char16_t* name) {
    OB_GROUP* group = ob_group_data(ctx, id);
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!group || !slot->library)
        return 0;
    kx_log(ctx, OB_LOG_GROUPS, u"Old Group : %s, New Group : %s", group->name_text(), name);
    const std::u16string entry = name + std::u16string(ob_extension_of(slot->entry_name));
    const std::u16string library = slot->library->name;
    if (!can_take_name(ctx, group, ob_is_group_in_memory(ctx, library.c_str(), entry.c_str())))
        return 0;
    const uint32_t stored = ob_add_const_text(ctx, group->pool, name);
    if (stored == OB_NO_CONST) {
        ctx->last_error = OB_ERROR_NO_GROUP;
        return 0;
    }
    load_companions(ctx, id);
    group->name = stored;
    ob_loader_move(ctx, id, library.c_str(), entry.c_str());
    return 1;
}

// --- Saved -------------------------------------------------------------------------------------------------

// Where the session has a group, told in texts of its own.
struct Home {
    explicit Home(const OB_GROUP_SLOT* slot)
        : library(slot->library ? slot->library->name : u""), entry(slot->entry_name),
          lock_state(slot->lock_state) {}

    OB_GROUP_PLACE place(bool sources) const {
        return {library.c_str(), entry.c_str(), lock_state, OB_LOAD_FULL, sources};
    }

    std::u16string library;
    std::u16string entry;
    OB_LOCK_STATE lock_state;
};

// Whether the group is loaded with all the sources that it has: saving it without would lose them.
static bool load_with_sources(COB_THIS* ctx, uint32_t id) {
    return ob_group_data(ctx, id) && (ob_load_group_source(ctx, id) || ctx->last_error == OB_NO_SOURCES);
}

// Another group of that name in the library gives way.
static bool make_room(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry) {
    const uint32_t other = ob_is_group_in_memory(ctx, library, entry);
    return other == id || other == OB_NO_GROUP || ob_free_group_slot(ctx, other);
}

uint32_t ob_group_save(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* comment) {
    if (!load_with_sources(ctx, id))
        return 0;
    const Home home(ob_group_slot(ctx, id));
    const bool moves = !shr_names_equal(home.library, library);
    if (moves && !make_room(ctx, id, library, home.entry.c_str()))
        return 0;
    if (const uint32_t error = ob_group_write_entry(ctx, library, id, true, comment)) {
        ctx->last_error = error;
        return 0;
    }
    if (moves)
        ob_loader_move(ctx, id, library, home.entry.c_str());
    return 1;
}

uint32_t ob_group_save_win(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* comment,
                           uint32_t window) {
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return 0;
    const uint16_t flags = group->flags;
    if (group->system_class == classes::window)
        group->flags =
            static_cast<uint16_t>((flags & ~OB_GROUP_IS_WINDOW) | (window ? OB_GROUP_IS_WINDOW : 0));
    const uint32_t saved = ob_group_save(ctx, id, library, comment);
    if (!saved)
        group->flags = flags;
    return saved;
}

// --- Versions ----------------------------------------------------------------------------------------------

uint32_t ob_replace_group(COB_THIS* ctx, uint32_t id, OB_GROUP* group) {
    OB_GROUP* old = ob_loader_take_group(ctx, id);
    if (!old)
        return 0;
    const Home home(ob_group_slot(ctx, id));
    const bool had_sources = ob_group_slot(ctx, id)->sources_loaded;
    const bool made_in_memory = !group->shared_copied; // so the library has no sources for it
    if (ob_loader_register(ctx, group, home.place(made_in_memory)) != OB_NO_GROUP)
        return 1;
    ob_loader_register(ctx, old, home.place(had_sources));
    return 0;
}

uint32_t ob_restore_group(COB_THIS* ctx, uint32_t id) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->reference)
        return 1;
    kx_log(ctx, OB_LOG_GROUPS, u"Group : %s", slot->entry_name);
    ob_remove_group(ctx, slot->reference->group);
    return !slot->reference;
}

uint32_t ob_save_working_group(COB_THIS* ctx, uint32_t id) {
    OB_GROUP* group = load_with_sources(ctx, id) ? ob_loader_take_group(ctx, id) : nullptr;
    if (!group)
        return 0;
    ob_delete_working_group(ctx);
    ctx->group_slots->set_aside = group;
    return 1;
}

uint32_t ob_restore_working_group(COB_THIS* ctx) {
    OB_GROUP* group = ctx->group_slots->set_aside;
    const OB_GROUP_SLOT* slot = group ? ob_group_slot(ctx, group->id) : nullptr;
    if (!slot || !slot->entry_name || ob_loader_register(ctx, group, Home(slot).place(true)) == OB_NO_GROUP)
        return 0;
    ctx->group_slots->set_aside = nullptr;
    return 1;
}

// --- What libraries contain --------------------------------------------------------------------------------

char16_t* ob_get_source_entry_name(COB_THIS* ctx, const char16_t* entry) {
    return ob_dup_string_in_subpool(ctx, ob_source_entry_of(entry).c_str(), ctx->session_subpool);
}

uint32_t ob_entryInheritsFromClass(COB_THIS* ctx, const char16_t* library, const char16_t* class_name,
                                   const char16_t* entry) {
    OB_STORED_PREAMBLE preamble;
    uint8_t bytes[sizeof preamble];
    const LibraryAside aside(ctx);
    if (ob_open_lib_for_read(ctx, library) != OB_ERROR_NONE)
        return 0;
    const uint32_t error = ob_open_entry_header_for_read(ctx, entry, bytes);
    if (!error)
        ob_close_entry(ctx);
    ob_close_lib(ctx);
    if (error)
        return 0;
    __builtin_memcpy(&preamble, bytes, sizeof preamble);
    const OB_CLASS_KEY found = ob_global_class_search(ctx, class_name);
    return ob_key_group(found) == ctx->sys_group_id && ob_names_class(ob_key_type(found)) &&
           ob_is_an_ancestor(ctx, ctx->sys_group, preamble.system_class, ctx->sys_group, ob_key_type(found),
                             nullptr);
}

// Adds the library's entries that hold objects of the class.
static void add_entries_of_class(COB_THIS* ctx, ShrList* entries, const std::u16string& library,
                                 uint32_t class_id) {
    const std::u16string pattern = std::u16string(u".+\\") + ob_extension_of_class(class_id) + u"$";
    ob_enum_lib_entries(ctx, library.c_str(), entries, pattern.c_str(), ob_get_group_in_list);
}

static char16_t** object_names(COB_THIS* ctx, uint32_t class_id, uint32_t* count,
                               const std::vector<std::u16string>& libraries) {
    *count = 0;
    ShrList* entries = shr_list_create(ctx->heap, ctx->session_subpool);
    if (!entries)
        return nullptr;
    for (const std::u16string& library : libraries)
        add_entries_of_class(ctx, entries, library, class_id);

    size_t bytes = 0;
    for (const ShrListNode* node = entries->first; node; node = node->next) {
        const size_t units = ob_object_name_of(static_cast<char16_t*>(node->element)).size() + 1;
        bytes += sizeof(char16_t*) + units * sizeof(char16_t);
    }
    void* block = bytes ? shr_subpool_alloc(ctx->heap, bytes, ctx->info_subpool) : nullptr;
    auto** names = static_cast<char16_t**>(block);
    if (names) {
        auto* text = reinterpret_cast<char16_t*>(names + shr_list_count(entries));
        for (const ShrListNode* node = entries->first; node; node = node->next) {
            names[(*count)++] = text;
            text = std::ranges::copy(ob_object_name_of(static_cast<char16_t*>(node->element)), text).out;
            *text++ = 0;
        }
    }
    ob_free_names(ctx, entries);
    return names;
}

char16_t** ob_get_objnames_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_get_objnames_of_class");
    return object_names(ctx, class_id, count, ob_library_names(ctx));
}

char16_t** ob_get_objnames_of_class_in_lib(COB_THIS* ctx, uint32_t class_id, uint32_t* count,
                                           const char16_t* library) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_get_objnames_of_class_in_lib");
    return object_names(ctx, class_id, count, {library});
}

uint32_t ob_has_object_of_class(COB_THIS* ctx, uint32_t class_id) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_has_object_of_class");
    ShrList* entries = shr_list_create(ctx->heap, ctx->session_subpool);
    if (!entries)
        return 0;
    for (const std::u16string& library : ob_library_names(ctx)) {
        add_entries_of_class(ctx, entries, library, class_id);
        if (entries->first)
            break;
    }
    const bool found = entries->first;
    ob_free_names(ctx, entries);
    return found;
}

OB_CLASS_KEY* ob_get_obj_classhndls_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_get_obj_classhndls_of_class");
    ShrArray classes;
    shr_array_init(&classes, ctx->heap, ctx->info_subpool, 10, sizeof(OB_CLASS_KEY));
    for (const std::u16string& library : ob_library_names(ctx)) {
        ShrList* entries = shr_list_create(ctx->heap, ctx->session_subpool);
        if (!entries)
            break;
        add_entries_of_class(ctx, entries, library, class_id);
        for (const ShrListNode* node = entries->first; node; node = node->next) {
            const OB_CLASS_KEY key =
                ob_global_class_reference_in_lib(ctx, library.c_str(), static_cast<char16_t*>(node->element));
            shr_array_append(&classes, &key);
        }
        ob_free_names(ctx, entries);
    }
    *count = classes.count;
    return static_cast<OB_CLASS_KEY*>(shr_array_take(&classes));
}

char16_t** ob_get_global_func_names_in_lib(COB_THIS* ctx, const char16_t* library, uint32_t* count) {
    return ob_get_objnames_of_class_in_lib(ctx, classes::function_object, count, library);
}
