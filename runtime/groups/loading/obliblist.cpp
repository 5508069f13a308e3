/*
 * Keeps the session's ordered list of libraries and changes it while groups are loaded. Each
 * record holds the ids of the groups registered from its library, and the slots of those groups
 * point back to the record. A list is replaced in a fixed order: the groups of leaving libraries
 * are freed while the old list still stands, the records that stay move to the new list, and last
 * the loader gets the new names. Additions go the other way, to the loader first and then to the
 * list. The engine's record stands in front, and several places here count on that.
 */
#include "groups/loading/obliblist.h"

#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "core/context/obcontext.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "os/os_application.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <set>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

namespace {

// Success is 1, so a caller can't tell failure by testing for zero.
constexpr int32_t REFUSED = -2;

using Names = std::span<const char16_t* const>;

// Gives a copy, so that callers can free slots and change the list's nodes while they walk the
// ids.
std::vector<uint32_t> ids_of(const OB_LIBRARY* library) {
    std::vector<uint32_t> ids;
    // The elements aren't pointers to records but ids plus one: id 0 is kept as 1 and id 41 as 42,
    // so no element is null. ob_liblist_remove_id builds the same value.
    for (const ShrListNode* node = library->ids->first; node; node = node->next)
        ids.push_back(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(node->element) - 1));
    return ids;
}

// The test gets the slot unchecked, so an id in a library's list must have a slot. A library
// without ids gives false.
template <class Test>
bool any_slot(const COB_THIS* ctx, const OB_LIBRARY* library, Test test) {
    return std::ranges::any_of(ids_of(library), [&](uint32_t id) { return test(ob_group_slot(ctx, id)); });
}

// Marks the libraries that another list has too.
void mark_named(const ShrList* list, Names names) {
    // The mark lives in the records themselves and is written anew for all of them, the engine's
    // too. Only the result of the latest call counts.
    for (OB_LIBRARY* library : ob_libraries_of(list))
        library->marked = std::ranges::any_of(
            names, [library](const char16_t* name) { return shr_names_equal(name, library->name); });
}

// The libraries that aren't in the new list, but for the engine's and those outside the list that have a
// locked group.
std::vector<OB_LIBRARY*> leaving_libraries(const COB_THIS* ctx, Names names) {
    const auto is_locked = [](const OB_GROUP_SLOT* slot) {
        return slot->lock_state == OB_LOCK_READ || slot->lock_state == OB_LOCK_WRITE;
    };
    mark_named(ctx->lib_list, names);
    std::vector<OB_LIBRARY*> leaving = ob_libraries_of(ctx->lib_list);
    // With engine, A and B on the old list and B and C as new names, only A is leaving. C has no
    // record yet and plays no part here.
    std::erase_if(leaving, [&](const OB_LIBRARY* library) {
        return library->marked || library->kind == OB_LIBRARY_ENGINE ||
               (library->kind == OB_LIBRARY_OUTSIDE && any_slot(ctx, library, is_locked));
    });
    return leaving;
}

// The groups from whose classes those of other loaded groups descend. They tell the numbers of these ones'
// members, and so stay as long.
std::set<uint32_t> groups_with_heirs(const COB_THIS* ctx) {
    std::set<uint32_t> ids;
    // With any other setting than OB_SEVERAL_FILES the loop doesn't start, the set stays empty,
    // and no group is held back for its heirs.
    for (uint32_t id = 0; ctx->clear_new_data == OB_SEVERAL_FILES && id < ctx->group_slots->count; ++id) {
        const OB_GROUP* heir = ob_group_if_loaded(ctx, id);
        const OB_GLBSYM_TABLE* globals = heir ? heir->globals : nullptr;
        for (uint32_t index = 0; globals && index < globals->used; ++index) {
            // Taken once, so that all the tests below look at the same state of an entry that
            // another session may be resolving meanwhile.
            const OB_GLBSYM_ENTRY symbol = ob_glbsym_state(globals->entries[index]);
            if (symbol.scope() == OB_GLBSYM_REFERENCE && symbol.kind() == OB_GLBSYM_CLASS &&
                symbol.access() == 0 && symbol.is_resolved())
                ids.insert(globals->entries[index].group);
        }
    }
    return ids;
}

// Frees the slots of the libraries' groups, but for the system types'. False when some can't go yet, as those
// with heirs that stay.
bool free_groups(COB_THIS* ctx, std::span<OB_LIBRARY* const> libraries) {
    // Goes round until a pass frees everything or nothing, since a freed group may have been the
    // last heir of another. If a class of group 5 descends from one of group 3 and both leave, the
    // first pass frees 5 but holds 3 back, as the set was made before. The second pass finds 3
    // without heirs and frees it.
    bool all, goes_on;
    do {
        all = true;
        goes_on = false;
        const std::set<uint32_t> with_heirs = groups_with_heirs(ctx);
        for (const OB_LIBRARY* library : libraries) {
            for (const uint32_t id : ids_of(library)) {
                const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
                // Slots passed over here don't count as left over: they neither make the answer
                // false nor keep the loop going.
                if (slot->lock_state == OB_LOCK_SYSTEM || !slot->entry_name)
                    continue;
                // The heirs are asked about first, so a group that has to stay doesn't lose its
                // instances in the attempt to free it.
                const bool is_free = !with_heirs.contains(id) && ob_free_group_slot(ctx, id);
                all &= is_free;
                goes_on |= is_free;
            }
        }
    } while (!all && goes_on);
    return all;
}

void clear_directory(COB_THIS* ctx, OB_LIBRARY* library) {
    if (library->directory)
        ob_free_block_list(ctx, std::exchange(library->directory, nullptr));
}

// The slots lose their pointer to the record before it goes. The ids must be read before their
// list is destroyed, and the name is freed only after shr_lib_release has used it.
void free_library(COB_THIS* ctx, OB_LIBRARY* library) {
    for (const uint32_t id : ids_of(library))
        ob_group_slot(ctx, id)->library = nullptr;
    clear_directory(ctx, library);
    shr_list_destroy(library->ids);
    shr_lib_release(library->name);
    shr_subpool_free(ctx->heap, library->name);
    shr_subpool_free(ctx->heap, library);
}

// Puts the list of these libraries in place of the old one, whose records it takes over.
void replace_list(COB_THIS* ctx, ShrList* list, Names names) {
    std::vector<OB_LIBRARY*> old = ob_libraries_of(ctx->lib_list);
    // Moves the first record that fits from the old list to the new one. False means that none
    // fits or that there was no memory; the caller then makes a new record, and an old one that
    // wasn't moved goes through the last loop.
    const auto move = [&](auto wanted) {
        const auto found = std::ranges::find_if(old, wanted);
        if (found == old.end() || !shr_list_add(list, *found))
            return false;
        old.erase(found);
        return true;
    };
    if (!move([](const OB_LIBRARY* library) { return library->kind == OB_LIBRARY_ENGINE; }))
        ob_liblist_add_entry(ctx, list, ob_engine_library(ctx), OB_LIBRARY_ENGINE);
    for (const char16_t* name : names) {
        const auto is_named = [name](const OB_LIBRARY* library) {
            return shr_names_equal(library->name, name);
        };
        const std::vector<OB_LIBRARY*> listed = ob_libraries_of(list);
        // Drops repeated names: A, B, A gives A, B. The search starts behind the engine's record,
        // so a name equal to the engine's still gets an entry of its own.
        if (std::any_of(listed.begin() + 1, listed.end(), is_named))
            continue;
        // The record just moved is the last one. A library that stood outside the list becomes a
        // listed one here and keeps its group ids.
        if (move(is_named))
            static_cast<OB_LIBRARY*>(list->last->element)->kind = OB_LIBRARY_LISTED;
        else
            ob_liblist_add_entry(ctx, list, name, OB_LIBRARY_LISTED);
    }
    for (OB_LIBRARY* library : old) {
        // What is left was not named. While a group still has its id here, a slot points to the
        // record, so it must live on; without ids it can go.
        if (library->ids->first) {
            library->kind = OB_LIBRARY_OUTSIDE;
            // Without memory it stays unlisted, and its groups still point to it.
            std::ignore = shr_list_add(list, library);
        } else {
            free_library(ctx, library);
        }
    }
    shr_list_destroy(std::exchange(ctx->lib_list, list));
}

// Gives a library from outside the list its place behind those that are on it.
bool take_in(ShrList* list, OB_LIBRARY* library) {
    // Added before the old place is removed, so that a failure leaves the library where it was.
    if (!shr_list_add(list, library))
        return false;
    if (shr_list_find(list, library)) // the old place
        shr_list_remove_current(list);
    library->kind = OB_LIBRARY_LISTED;
    return true;
}

} // namespace

uint32_t ob_set_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count, bool new_loader) {
    const LogScope log(ctx, OB_LOG_LISTS, "ob_set_liblist");
    OB_GROUP_TABLE* table = ctx->group_slots;
    if (ctx->borrowed_tables || table->borrowers || table->list_changes)
        return 0;
    // Made before any group is freed: without memory the session keeps its old state untouched.
    ShrList* list = shr_list_create(ctx->heap, table->subpool);
    if (!list)
        return 0;

    // Groups go first: their instances' destructor events still find the old list.
    table->list_changes = true;
    const std::vector<OB_LIBRARY*> old = ob_libraries_of(ctx->lib_list);
    const std::vector<OB_LIBRARY*> leaving = leaving_libraries(ctx, {names, count});
    // The groups are kept if a new loader is asked for or if some library besides the engine's
    // stays. With engine, A and B and only B leaving, 3 > 1 + 1 holds; with A and B both leaving,
    // 3 > 2 + 1 doesn't.
    bool keep_groups = new_loader || old.size() > leaving.size() + 1;
    keep_groups |= !free_groups(ctx, leaving);
    // Only when all other groups have gone are the engine's own freed too. One that can't go makes
    // the session keep its groups after all.
    if (!keep_groups && !old.empty())
        keep_groups = !free_groups(ctx, std::span(old).first(1)); // the engine's
    table->list_changes = false;

    replace_list(ctx, list, {names, count});
    std::vector<const char16_t*> libraries;
    for (const OB_LIBRARY* library : ob_libraries_of(list)) {
        // ob_use_loader puts the engine's library in front by itself. Libraries outside the list
        // are passed on, since the loader reads whole groups only from libraries that it knows.
        if (library->kind != OB_LIBRARY_ENGINE)
            libraries.push_back(library->name);
    }
    ob_use_loader(ctx, libraries.data(), static_cast<uint32_t>(libraries.size()), keep_groups);
    ob_liblist_clear_dirs(ctx);
    return 1;
}

// Nothing is undone on failure: if the second of two names fails, the first stays on the list
// although the answer is -2. Names that are listed already keep their place.
int32_t ob_add_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count) {
    const LogScope log(ctx, OB_LOG_LISTS, "ob_add_liblist");
    if (!names || !count || !ctx->lib_list)
        return REFUSED;
    for (const char16_t* name : Names(names, count)) {
        OB_LIBRARY* present = ob_liblist_find(name, ctx->lib_list);
        if (present && present->kind != OB_LIBRARY_OUTSIDE)
            continue;
        // The loader's lock is taken and let go within this call, before the session's. The loader
        // takes the session's lock beneath its own, so nesting them the other way round could
        // deadlock.
        if (!ob_loader_add_library(ctx, name))
            return REFUSED;
        const SessionLock lock(ctx);
        if (present ? !take_in(ctx->lib_list, present)
                    : !ob_liblist_add_entry(ctx, ctx->lib_list, name, OB_LIBRARY_LISTED))
            return REFUSED;
    }
    return 1;
}

int32_t ob_validate_liblist(COB_THIS* ctx, const char16_t* const* names, uint32_t count) {
    mark_named(ctx->lib_list, {names, count});
    const auto has_instances = [](const OB_GROUP_SLOT* slot) {
        return slot->instances.live != 0;
    };
    for (const OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        // Stricter than ob_set_liblist: a library outside the list is refused for its instances
        // even if a locked group would let it stay.
        if (!library->marked && library->kind != OB_LIBRARY_ENGINE && any_slot(ctx, library, has_instances))
            return REFUSED;
    }
    return 1;
}

char16_t** ob_get_liblist(COB_THIS* ctx, uint32_t* count) {
    *count = 0;
    const std::vector<std::u16string> listed = ob_library_names(ctx);
    size_t bytes = 0;
    for (const std::u16string& name : listed)
        bytes += sizeof(char16_t*) + (name.size() + 1) * sizeof(char16_t);
    // The pointers come first and the texts follow. For AB and C with 8-byte pointers that is 16 +
    // 6 + 4 = 26 bytes; the texts begin at byte 16, and the second pointer leads to byte 22.
    // Without memory the count stays 0.
    void* block = bytes ? shr_subpool_alloc(ctx->heap, bytes, SHR_BASE_POOL) : nullptr;
    if (!block)
        return nullptr;
    auto** names = static_cast<char16_t**>(block);
    auto* text = reinterpret_cast<char16_t*>(names + listed.size());
    for (const std::u16string& name : listed) {
        names[(*count)++] = text;
        text = std::copy_n(name.c_str(), name.size() + 1, text);
    }
    return names;
}

std::vector<std::u16string> ob_library_names(COB_THIS* ctx) {
    std::vector<std::u16string> names;
    for (const OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (library->kind == OB_LIBRARY_LISTED)
            names.emplace_back(library->name);
    }
    return names;
}

void ob_set_default_appl(COB_THIS* ctx, const char16_t* library, const char16_t* name) {
    // The entry is put together, and the library copied, before the old strings are freed, so both
    // arguments may point to the session's present values. The name main becomes main.apl.
    const std::u16string entry = std::u16string(name) + u".apl";
    char16_t* appl_lib = ob_dup_string_in_subpool(ctx, library, ctx->table_subpool);
    ob_free_memory(ctx, std::exchange(ctx->appl_lib, appl_lib));
    ob_free_memory(ctx, ctx->appl_name);
    ctx->appl_name = ob_dup_string_in_subpool(ctx, entry.c_str(), ctx->table_subpool);
}

// --- Records -----------------------------------------------------------------------------------------------

std::vector<OB_LIBRARY*> ob_libraries_of(const ShrList* list) {
    std::vector<OB_LIBRARY*> libraries;
    for (const ShrListNode* node = list ? list->first : nullptr; node; node = node->next)
        libraries.push_back(static_cast<OB_LIBRARY*>(node->element));
    return libraries;
}

const char16_t* ob_first_library_with(COB_THIS* ctx, const char16_t* entry) {
    const uint32_t number = ob_grp_srch_in_appl(ctx, entry);
    // The search counts libraries from 1 and answers 0 for none, so number 1 is the record at
    // index 0.
    return number ? ob_libraries_of(ctx->lib_list)[number - 1]->name : nullptr;
}

OB_LIBRARY* ob_liblist_find(const char16_t* name, const ShrList* list) {
    for (const ShrListNode* node = list ? list->first : nullptr; node; node = node->next) {
        auto* library = static_cast<OB_LIBRARY*>(node->element);
        if (shr_names_equal(library->name, name))
            return library;
    }
    return nullptr;
}

OB_LIBRARY* ob_liblist_add_entry(COB_THIS* ctx, ShrList* list, const char16_t* name, uint32_t kind) {
    auto* library = shr_new_record<OB_LIBRARY>(ctx->heap, list->subpool);
    if (!library)
        return nullptr;
    library->kind = kind;
    library->name = shr_str_dup(ctx->heap, name, list->subpool);
    library->ids = shr_list_create(ctx->heap, list->subpool);
    // All or nothing: if the name, the id list or the place in the list can't be had, the parts
    // are given back and the list stays as it was.
    if (library->name && library->ids && shr_list_add(list, library)) {
        if (kind != OB_LIBRARY_ENGINE) {
            os_application_file(shr_to_utf8(name)); // From now on the name means this file.
            shr_lib_hold(name);
        }
        return library;
    }
    shr_list_destroy(library->ids);
    shr_subpool_free(ctx->heap, library->name);
    shr_subpool_free(ctx->heap, library);
    return nullptr;
}

void ob_liblist_remove_id(OB_LIBRARY* library, uint32_t id) {
    // The search sets the list's cursor, which the removal then uses. An id that isn't there
    // changes nothing.
    if (shr_list_find(library->ids, reinterpret_cast<void*>(uintptr_t{id} + 1)))
        shr_list_remove_current(library->ids);
}

void ob_liblist_free(COB_THIS* ctx, ShrList* list) {
    const std::vector<OB_LIBRARY*> libraries = ob_libraries_of(list);
    // All groups go before the first record does, as their destructor events may still need any of
    // the libraries. Groups that can't go only lose their library in the loop below.
    free_groups(ctx, libraries);
    for (OB_LIBRARY* library : libraries)
        free_library(ctx, library);
    shr_list_destroy(list);
}

void ob_liblist_clear_dirs(COB_THIS* ctx) {
    ob_directories_dropped.fetch_add(1, std::memory_order_relaxed);
    for (OB_LIBRARY* library : ob_libraries_of(ctx->lib_list))
        clear_directory(ctx, library);
}
