/*
 * Finds, reads, shares and gives back the groups of all sessions. Sessions with the same libraries
 * can share a loader, which keeps one counted reference for each group id; a session's slot is
 * bound to such a reference. A request looks at the session's slot, then at the loader's
 * references, and only then reads the library, after which the group is bound, prepared and marked
 * as loaded. Loaders, system types and the count of bound slots belong to one factory under a
 * recursive lock, and the session's lock is taken beneath that. Shared variables get their initial
 * values only after the outermost call has let the lock go.
 */
#include "groups/loading/obloader.h"

#include "classes/calls/obframe.h"
#include "classes/sources/obproperty.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obcurent.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obgroupids.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obprepare.h"
#include "groups/loading/obproject.h"
#include "groups/loading/obversions.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obstorable.h"
#include "kx_log.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <deque>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr char16_t SYSTEM_MODULE[] = u"kxvm126.dll";

} // namespace

// What the sessions of one loader have in common. The engine's library comes first in libraries
// but has no state in files, so files[i] belongs to libraries[i + 1] and both must grow together.
// The loader ends when its last session leaves.
struct OB_GroupLoader {
    std::vector<std::u16string> libraries;
    uint32_t code_kind;
    // Whether find_loader may give this loader to further sessions.
    bool open_to_others;
    // Shared because a loader made to keep a session's groups goes on with the old loader's ids:
    // the numbers in slots and symbol entries must keep their meaning.
    std::shared_ptr<GroupIds> ids;
    uint32_t sessions = 0;
    std::vector<ShrLibState> files;                  // of the libraries but the engine's
    std::vector<OB_GroupReference*> references = {}; // by id; null until there is a group
};

namespace {

// System types are shared across loaders, one record for each code kind and place. When the last
// loader ends, the group can go but the record stays, to be filled again by the next session that
// opens it.
struct SystemTypes {
    uint32_t code_kind;
    GroupPlace place;
    OB_GROUP* group; // null while nobody uses it
};

// Never ended, since other threads may still be at work when the program exits.
struct Factory {
    // Recursive, since work under the lock comes back to it: take_names, for one, unbinds a slot,
    // and ob_release_group_reference locks again.
    std::recursive_mutex lock;
    uint32_t depth = 0; // of the calls under the lock
    std::atomic<ShrHeap*> heap = nullptr;
    std::vector<OB_GroupLoader*> loaders;
    // Raised when a slot is bound and lowered when its reference is released. While it isn't zero,
    // free_system_types leaves the system types alone.
    uint32_t bound_slots = 0;                  // of all sessions
    std::deque<SystemTypes> system_types;      // where each stays where it is
    const SystemTypes* first_in_use = nullptr; // opened first since there were no loaders
};
Factory& factory = *new Factory;

// --- The session's part ------------------------------------------------------------------------------------

uint32_t next_uninitialised(COB_THIS* ctx) {
    // Takes the first id off the queue that copy_variables fills. OB_NO_GROUP marks its end: no
    // slot belongs to it, and so the loop in under_lock stops.
    const SessionLock lock(ctx);
    ShrArray* ids = &ctx->group_slots->uninitialised;
    const void* first = shr_array_at(ids, 0);
    if (!first)
        return OB_NO_GROUP;
    const uint32_t id = *static_cast<const uint16_t*>(first);
    shr_array_remove(ids, 0);
    return id;
}

// Does the work under the loader lock. When that is free again, the shared variables of the groups that the
// session got get their initial values: this can make instances, and so run scripts.
template <class Work>
auto under_lock(COB_THIS* ctx, Work work) {
    // The depth changes only under the lock, so just the outermost call sees it fall to 0, and
    // nested calls leave the queue to it. The work has to return a value, as the result is kept
    // while the variables are initialised.
    std::unique_lock lock(factory.lock);
    ++factory.depth;
    const auto result = work();
    const bool outermost = --factory.depth == 0;
    lock.unlock();
    while (outermost) {
        // The id is off the queue before any script runs. If such a script loads further groups,
        // that call is an outermost one itself and goes on with the rest of the queue, so no entry
        // is handled twice.
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx, next_uninitialised(ctx));
        if (!slot)
            break;
        OB_GROUP* group = slot->reference ? slot->reference->group.load() : nullptr;
        if (group && slot->shared)
            ob_init_global_vars(ctx, group, slot->shared, nullptr);
    }
    return result;
}

void copy_variables(COB_THIS* ctx, const OB_GROUP* group, bool initialise) {
    const SessionLock lock(ctx);
    OB_GROUP_TABLE* table = ctx->group_slots;
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    // A slot that has values keeps them, which makes a repeated call harmless to what the session
    // has stored. A table without a lookup is filled in below.
    if (!slot || (slot->shared && slot->shared->lookup))
        return;
    kx_log(ctx, OB_LOG_LISTS,
           u"Copying shared symbol table Group : %s\n"
           u"                 GroupPtr:0x%08x ObThis:0x%08x Group ID : %d\n",
           group->name_text(), group, ctx, group->id);
    if (!slot->shared)
        slot->shared = shr_new_record<LookSymTable>(ctx->heap, table->subpool);
    LookSymTable* shared = slot->shared;
    if (!shared)
        return;
    // Only the lookup is duplicated for the session; the other settings are taken over from the
    // group as they are.
    shared->lookup_growth = group->shared.lookup_growth;
    shared->pool_growth = group->shared.pool_growth;
    shared->buckets = group->shared.buckets;
    shared->pool = group->shared.pool;
    if (group->shared.lookup)
        shared->lookup = ob_lookup_copy(ctx, group->shared.lookup, table->subpool);
    // Only queued here, because initialising can run scripts and the loader lock is held. Groups
    // without shared variables, and sessions in the two modes named, have nothing to queue.
    if (initialise && shared->lookup && shared->lookup->used && ctx->mode != OB_MODE_COMPILE_LIST &&
        ctx->mode != OB_MODE_BUILD)
        shr_array_append(&table->uninitialised, &group->id);
}

// --- References --------------------------------------------------------------------------------------------

OB_GroupReference*& place_in(OB_GroupLoader* loader, uint32_t id) {
    // The result refers into the vector and holds only until the vector grows again. With 3
    // places, id 7 makes it 8, the new ones null.
    if (id >= loader->references.size())
        loader->references.resize(id + 1);
    return loader->references[id];
}

OB_GroupReference* reference_at(OB_GroupLoader* loader, uint32_t id) {
    OB_GroupReference*& reference = place_in(loader, id);
    if (!reference) {
        reference = new OB_GroupReference;
        reference->id = static_cast<uint16_t>(id);
        reference->loader = loader;
    }
    return reference;
}

// The loader forgets the reference; slots that have it go on with its group until they let it go.
void drop(OB_GroupReference* reference) {
    // While slots are bound, the reference lives on without a loader, and the last
    // ob_release_group_reference deletes it. With a count of 0 nobody else would, so it is deleted
    // at once.
    reference->loader->references[reference->id] = nullptr;
    reference->loader = nullptr;
    if (!reference->count)
        delete reference;
}

void set_group(OB_GroupReference* reference, OB_GROUP* group, OB_LOAD_STATE state) {
    // The state is stored last, with release order. ob_group_if_loaded reads it first, with
    // acquire order, so a session that sees OB_LOAD_FULL also sees the group that goes with it.
    reference->entry_name = group ? const_cast<char16_t*>(group->entry_name) : nullptr;
    reference->group = group;
    reference->load_state.store(state, std::memory_order_release);
}

// The reference by which the session has the group or can get it; null when nobody has loaded it, or only its
// names and the whole is wanted.
OB_GroupReference* find_reference(const COB_THIS* ctx, uint32_t id, bool whole) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    OB_GroupReference* own = slot ? slot->reference : nullptr;
    // The session's own reference comes first: after a drop the loader may have another group
    // under the same id, and the session stays with the one it has. Names alone are passed over
    // when the whole group is wanted.
    if (own && !(whole && own->load_state == OB_LOAD_REDUCED))
        return own;
    const std::vector<OB_GroupReference*>& references = ctx->group_loader->references;
    return id < references.size() ? references[id] : nullptr;
}

// Names the session's slot and, if the reference has a group, binds the slot to it. The id must
// have a place in the loader's ids, which is used unchecked.
void ob_bind_group_slot(COB_THIS* ctx, OB_GroupReference* reference, OB_LOCK_STATE lock_state) {
    const SessionLock lock(ctx);
    const GroupPlace& place = *ctx->group_loader->ids->at(reference->id);
    const OB_GROUP_SLOT* known = ob_group_slot(ctx, reference->id);
    const bool is_new = !known || !known->library; // those of an executable have their names from the start
    OB_GROUP_SLOT* slot =
        ob_fill_group_slot(ctx, reference->id, place.library.c_str(), place.entry.c_str(), lock_state);
    // A slot that is bound already keeps its reference. To give it another one, it must be unbound
    // first, as take_names does.
    if (!slot || slot->reference)
        return;
    // Without a group the slot is only named and nothing is counted. Otherwise both counters rise
    // along with the pointer, and ob_release_group_reference lowers both again.
    OB_GROUP* group = reference->group;
    if (group) {
        ++reference->count;
        ++factory.bound_slots;
        slot->modified_time = group->modified_time;
        ob_set_slot_reference(slot, reference);
    }
    slot->sources_loaded = reference->sources_loaded;
    kx_log(ctx, OB_LOG_LISTS,
           u"%s Group : %s (%s)\n                 GroupPtr:0x%08x ObThis:0x%08x Group ID : %d\n",
           is_new ? u"Adding" : u"Update", place.entry.c_str(), place.library.c_str(), group, ctx,
           reference->id);
}

// What a session has only the names of is its own: the others would come by the whole group without its
// variables. No loader knows the reference.
void bind_names(COB_THIS* ctx, OB_GROUP* names, OB_LOCK_STATE lock_state) {
    auto* reference = new OB_GroupReference;
    reference->id = names->id;
    set_group(reference, names, OB_LOAD_REDUCED);
    ob_bind_group_slot(ctx, reference, lock_state);
}

// The slot lets go of the names that it has, if any, to get the whole group.
OB_GROUP* take_names(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (!slot || !slot->reference)
        return nullptr;
    OB_GROUP* names = slot->reference->group;
    // The group is taken out of the reference before the slot is unbound. Otherwise the release of
    // the last count would delete the very names that are returned here.
    set_group(slot->reference, nullptr, OB_LOAD_NONE);
    ob_unbind_group_slot(ctx, slot);
    return names;
}

// Callers may still have the names, so these stay as long as the whole group.
void keep_names(OB_GROUP* names, OB_GROUP* group) {
    // The new names go to the head of a chain: if the group had N1 and N2 is added, the group
    // leads to N2 and N2 to N1.
    if (names)
        names->reduced = std::exchange(group->reduced, names);
}

OB_GROUP* not_there(COB_THIS* ctx, OB_LAST_ERROR error) {
    ctx->last_error = error;
    return nullptr;
}

// --- Loading -----------------------------------------------------------------------------------------------

bool has_library(const OB_GroupLoader* loader, std::u16string_view name) {
    return std::ranges::any_of(
        loader->libraries, [name](const std::u16string& library) { return shr_names_equal(library, name); });
}

void add_library(const COB_THIS* ctx, OB_GroupLoader* loader, const std::u16string& name) {
    if (has_library(loader, name))
        return;
    // The file's state is noted when the library first becomes known and isn't refreshed by later
    // calls.
    loader->libraries.push_back(name);
    loader->files.push_back(shr_lib_state(name.c_str()));
    kx_log(ctx, OB_LOG_LISTS, u"Library Added (0x%08x) %s\n", loader, name.c_str());
}

// The engine's own module goes by this name whatever file it is.
GroupPlace place_of(const COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    return {shr_names_equal(library, SYSTEM_MODULE) ? ob_engine_library(ctx) : library, entry};
}

// Groups of an executable are only known by name until they are loaded.
bool find_library(COB_THIS* ctx, uint32_t id) {
    const GroupPlace* place = ctx->group_loader->ids->at(id);
    if (!place)
        return false;
    // A place that is known isn't enough: its library must still be on the loader's list.
    if (!place->library.empty())
        return has_library(ctx->group_loader, place->library);
    const char16_t* library = ob_first_library_with(ctx, place->entry.c_str());
    // Recorded, so that an entry known only by name is searched for once. It goes to the first
    // library of the session's list that has it.
    if (library)
        ctx->group_loader->ids->move(id, {library, place->entry});
    return library;
}

void set_place(COB_THIS* ctx, OB_GROUP* group, uint32_t id, const std::u16string& entry) {
    if (group->id != id) // other sessions may be reading it
        group->id = static_cast<uint16_t>(id);
    // The new name lives in the group's sub-pool and lasts as long as the group. The old one isn't
    // freed, so pointers to it stay good for that time too.
    if (!group->entry_name || entry != group->entry_name)
        group->entry_name = shr_str_dup(ctx->heap, entry.c_str(), group->subpool);
}

// Gives a group just read its place. The references between the groups of an executable are stored resolved;
// all others are looked up anew.
void settle(COB_THIS* ctx, OB_GROUP* group, uint32_t id, const GroupPlace& place) {
    if (!shr_names_equal(place.library, ctx->group_loader->ids->executable))
        ob_forget_resolutions(ctx, group);
    set_place(ctx, group, id, place.entry);
}

// The group that the session or another one of its loader has loaded; null when there is none that this one
// can have.
OB_GROUP* find_group(COB_THIS* ctx, uint32_t id, OB_LOCK_STATE lock_state, bool whole) {
    OB_GroupReference* reference = find_reference(ctx, id, whole);
    OB_GROUP* group = reference ? reference->group.load() : nullptr;
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    // With nothing loaded there is nothing to bind, and a group that the slot is bound to already
    // is simply returned.
    if (!group || (slot && slot->reference == reference))
        return group;
    if (!ctx->group_loader->ids->at(id)) // another group has taken its name
        return nullptr;
    // Only some sessions take a group that is partly built. For the others read_group then answers
    // OB_ERROR_PARTIAL instead of reading it a second time.
    if (whole && reference->load_state == OB_LOAD_PARTIAL && !ob_takes_partial_groups(ctx))
        return nullptr;
    // The names must leave the slot first, since ob_bind_group_slot passes over a bound slot. The
    // variables come last because they are stored in the slot that the binding may have just made.
    keep_names(take_names(ctx, id), group);
    ob_bind_group_slot(ctx, reference, lock_state);
    copy_variables(ctx, group, true);
    return group;
}

OB_GROUP* read_names(COB_THIS* ctx, uint32_t id, OB_LOCK_STATE lock_state, const GroupPlace& place) {
    uint32_t error = OB_ERROR_NONE;
    OB_GROUP* group = ob_group_glbsym_read_from_lib(ctx, place.library.c_str(), place.entry.c_str(), &error);
    ctx->last_error = error;
    if (group) {
        // Must come before bind_names, which takes the id from the group. Unlike a whole group,
        // this one gets no place among the loader's references and no shared variables.
        settle(ctx, group, id, place);
        bind_names(ctx, group, lock_state);
        ob_prepare_loaded_group(ctx, group, place.entry.c_str(), place.library.c_str(), true);
    }
    return group;
}

// Reads the group and makes it ready. Until it is, only this call and those below it get to see it.
OB_GROUP* read_whole(COB_THIS* ctx, uint32_t id, OB_LOCK_STATE lock_state, const GroupPlace& place) {
    const char16_t* library = place.library.c_str();
    const char16_t* entry = place.entry.c_str();
    uint32_t error = OB_ERROR_NONE;
    OB_GROUP* group = ob_group_read_from_lib(ctx, library, entry, id, &error);
    ctx->last_error = error;
    if (!group)
        return nullptr;

    settle(ctx, group, id, place);
    OB_GROUP* const names = take_names(ctx, id);
    OB_GroupReference* reference = reference_at(ctx->group_loader, id);
    reference->lock_state = lock_state;
    reference->sources_loaded = false;
    // The group is made known before it is ready, with the state OB_LOAD_NONE. Groups loaded
    // during the preparation that refer back to it get it from find_group instead of reading it
    // again without end, while ob_group_if_loaded still passes it by.
    set_group(reference, group, OB_LOAD_NONE);
    ob_bind_group_slot(ctx, reference, lock_state);
    if (lock_state == OB_LOCK_SYSTEM) {
        ctx->sys_group = group;
        ctx->sys_group_id = group->id;
    }

    if (ob_prepare_loaded_group(ctx, group, entry, library, false) != 1) {
        // The ancestor is blamed only if the preparation has left no error of its own.
        if (ctx->last_error == OB_ERROR_NONE)
            ctx->last_error = OB_ERROR_NO_ANCESTOR;
        if (ctx->sys_group == group)
            ctx->sys_group = nullptr;
        // The reference is emptied before the slot is unbound, so that the release doesn't delete
        // the group and ob_del_group_structure below does so just once. Afterwards the session
        // gets back the names that it had before.
        set_group(reference, nullptr, OB_LOAD_NONE);
        OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
        if (slot && slot->reference)
            ob_unbind_group_slot(ctx, slot);
        ob_del_group_structure(ctx, group);
        if (names)
            bind_names(ctx, names, lock_state);
        return nullptr;
    }
    // A system type group counts as fully loaded even if its build state says partial.
    const bool partial = group->build_state() == OB_BUILD_PARTIAL && lock_state != OB_LOCK_SYSTEM;
    keep_names(names, group);
    // From here on the group can be had without the lock: a full one through ob_group_if_loaded,
    // by each session whose slot is bound.
    set_group(reference, group, partial ? OB_LOAD_PARTIAL : OB_LOAD_FULL);
    copy_variables(ctx, group, true);
    ctx->last_error = OB_ERROR_NONE;
    return group;
}

OB_GROUP* read_group(COB_THIS* ctx, uint32_t id, OB_LOCK_STATE lock_state, bool whole) {
    const OB_GroupReference* refused = find_reference(ctx, id, whole);
    if (refused && refused->group) // Another session is just building it.
        return not_there(ctx, OB_ERROR_PARTIAL);
    const GroupPlace place = *ctx->group_loader->ids->at(id); // a copy: other groups are loaded meanwhile
    kx_log(ctx, OB_LOG_LISTS, u"Loading Group: Loader: 0x%08x ObThis: 0x%08x  Group ID: %d\n",
           ctx->group_loader, ctx, id);
    return (whole ? read_whole : read_names)(ctx, id, lock_state, place);
}

// The group's id, or OB_NO_GROUP. The session's slot has no group.
uint32_t register_group(COB_THIS* ctx, OB_GROUP* group, const OB_GROUP_PLACE& at) {
    const GroupPlace place = place_of(ctx, at.library, at.entry);
    OB_GroupLoader* loader = ctx->group_loader;
    add_library(ctx, loader, place.library);
    const uint32_t id = loader->ids->reserve(place, at.lock_state == OB_LOCK_SYSTEM);
    if (id == OB_NO_GROUP)
        return id;
    OB_GroupReference* reference = reference_at(loader, id);
    if (reference->group && reference->group != group) {
        // A reference with another group isn't overwritten but dropped, so the slots bound to it
        // keep their group. The new reference under the same id starts without any bound slot.
        drop(reference); // other sessions stay with what they have
        reference = reference_at(loader, id);
    }
    // Comes before set_group, which copies the pointer to the entry name into the reference.
    set_place(ctx, group, id, place.entry);
    reference->lock_state = at.lock_state;
    reference->sources_loaded = at.sources;
    set_group(reference, group, at.load_state);
    ob_bind_group_slot(ctx, reference, at.lock_state);
    copy_variables(ctx, group, at.load_state != OB_LOAD_REDUCED);
    return id;
}

OB_GROUP* new_group(COB_THIS* ctx, OB_GROUP_PLACE place) {
    const std::u16string_view entry = place.entry;
    // Takes what follows the last colon: a:b gives b. Without a colon rfind answers npos, which
    // plus 1 wraps to 0, so the whole entry is used.
    const std::u16string name(ob_object_name_of(entry.substr(entry.rfind(u':') + 1)));
    OB_GROUP* group = ob_create_group_structure(ctx, name.c_str());
    if (!group)
        return not_there(ctx, OB_ERROR_NO_GROUP);
    place.sources = true; // there are none to be read
    // Registration is the last step that can fail, and when it does, no reference has the group
    // yet. So it can be deleted without undoing anything else.
    if (!ob_group_properties_start(ctx, group) || register_group(ctx, group, place) == OB_NO_GROUP) {
        ob_del_group_structure(ctx, group);
        return not_there(ctx, OB_ERROR_NO_GROUP);
    }
    ob_touch_group(ctx, group);
    ctx->last_error = OB_ERROR_NONE;
    return group;
}

OB_GROUP* find_or_load(COB_THIS* ctx, const OB_GROUP_PLACE& at, bool create) {
    OB_GroupLoader* loader = ctx->group_loader;
    const GroupPlace place = place_of(ctx, at.library, at.entry);
    const bool names_only = at.load_state == OB_LOAD_REDUCED;
    // From a library that the loader doesn't know, only names can be read and new groups made. In
    // both cases the library becomes known just below.
    if (!create && !names_only && !has_library(loader, place.library))
        return not_there(ctx, OB_ERROR_OPEN);
    add_library(ctx, loader, place.library);
    // Noted before the id is reserved, to tell whether this call made it. With 5 ids known, a new
    // entry gets id 5, which can be given back on failure; an entry that already had id 3 keeps
    // it.
    const uint32_t first_free = loader->ids->count();
    const uint32_t id = loader->ids->reserve(place, at.lock_state == OB_LOCK_SYSTEM);
    if (id == OB_NO_GROUP)
        return not_there(ctx, OB_ERROR_NO_GROUP);
    const bool whole = !names_only && ctx->mode != OB_MODE_REPORT_OBJECT;
    OB_GROUP* group = find_group(ctx, id, at.lock_state, whole);
    if (!group)
        group = read_group(ctx, id, at.lock_state, whole);
    if (group)
        return group;

    // Only a missing entry leads to a new group. After any other error the answer is null, even if
    // the caller wanted one created.
    if (ctx->last_error == OB_ERROR_NO_ENTRY && create)
        return new_group(ctx, at);
    if (ctx->last_error == OB_ERROR_FORMAT) // the slot stands for an object without compiled form
        ob_bind_group_slot(ctx, reference_at(loader, id), OB_LOCK_NONE);
    // A group that was read and then discarded keeps its slot, and may have brought others along.
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    if (id == first_free && !(slot && slot->entry_name))
        loader->ids->shrink(id);
    return nullptr;
}

} // namespace

// --- The session's loader ----------------------------------------------------------------------------------

const char16_t* ob_engine_library(const COB_THIS* ctx) {
    // The session's own module goes first, then that of the system types opened first, and the
    // fixed name last. In the second case the pointer leads into the factory's records, which last
    // until ob_destroy_group_loader_factory clears them.
    if (ctx->engine_module)
        return ctx->engine_module;
    const std::lock_guard lock(factory.lock);
    return factory.first_in_use ? factory.first_in_use->place.library.c_str() : SYSTEM_MODULE;
}

namespace {

// The place of the library's state; null when the loader doesn't have it.
ShrLibState* known_file(OB_GroupLoader* loader, const char16_t* library) {
    for (size_t i = 0; loader && i < loader->files.size(); ++i) {
        // States begin with the second library, so the engine's place has none. For it, as for a
        // null loader, the answer is null.
        if (shr_names_equal(loader->libraries[i + 1], library))
            return &loader->files[i];
    }
    return nullptr;
}

// The engine's library is the same for all sessions, whatever has become of its file. Who keeps the groups of
// a loader goes on knowing its files as they were.
std::vector<ShrLibState> files_of(std::span<const std::u16string> libraries, OB_GroupLoader* kept = nullptr) {
    std::vector<ShrLibState> files;
    // Skips the engine's name, so the list must have at least that one.
    for (const std::u16string& library : libraries.subspan(1)) {
        const ShrLibState* known = known_file(kept, library.c_str());
        files.push_back(known ? *known : shr_lib_state(library.c_str()));
    }
    return files;
}

OB_GroupLoader* make_loader(const COB_THIS* ctx, const std::vector<std::u16string>& libraries,
                            bool open_to_others, std::shared_ptr<GroupIds> ids,
                            OB_GroupLoader* kept = nullptr) {
    auto* loader = new OB_GroupLoader{libraries, ctx->code_kind,           open_to_others, std::move(ids),
                                      0,         files_of(libraries, kept)};
    // The new loader has no sessions yet. The caller has to pass it to use(), which counts the
    // session; without that nothing would ever end the loader.
    factory.loaders.push_back(loader);
    kx_log(ctx, OB_LOG_LISTS, u"GroupLoader Created : 0x%08x NumLibs : %d ObThis : 0x%08x\n", loader,
           loader->libraries.size(), ctx);
    for (const std::u16string& library : loader->libraries)
        kx_log(ctx, OB_LOG_LISTS, u"Library Added (0x%08x) %s\n", loader, library.c_str());
    return loader;
}

// A session that starts after a library has changed gets its classes as they are now. Those of an application
// all stay with what it was when it started.
OB_GroupLoader* find_loader(const COB_THIS* ctx, const std::vector<std::u16string>& libraries) {
    const std::vector<ShrLibState> files = files_of(libraries);
    // Names are compared place by place, so the lists A, B and B, A need two loaders, as do
    // different code kinds.
    const auto serves = [&](const OB_GroupLoader* loader) {
        return loader->open_to_others && loader->code_kind == ctx->code_kind &&
               std::ranges::equal(loader->libraries, libraries, shr_names_equal) &&
               (!loader->ids->executable.empty() || loader->files == files);
    };
    const auto found = std::ranges::find_if(factory.loaders, serves);
    return found == factory.loaders.end() ? nullptr : *found;
}

// Instances that are left over, as when one ends its own session, still need the types of their ancestors.
void free_system_types(COB_THIS* ctx) {
    factory.first_in_use = nullptr;
    // The groups stay while any slot of any session is bound, but first_in_use has been reset
    // already. ob_release_group_reference doesn't delete groups with a system lock, so this is
    // where they are given up.
    if (factory.bound_slots)
        return;
    for (SystemTypes& types : factory.system_types) {
        if (OB_GROUP* group = std::exchange(types.group, nullptr))
            ob_del_group_structure(ctx, group);
    }
}

void leave(COB_THIS* ctx, OB_GroupLoader* loader) {
    if (!loader || --loader->sessions)
        return;
    // References that slots still have outlive the loader and lose their pointer to it here; the
    // rest are deleted.
    for (OB_GroupReference* reference : loader->references) {
        if (reference)
            drop(reference);
    }
    std::erase(factory.loaders, loader);
    delete loader;
    if (factory.loaders.empty())
        free_system_types(ctx);
}

void use(COB_THIS* ctx, OB_GroupLoader* loader) {
    // Counted before the old loader is left: if both are the same, its count goes from 1 to 2 and
    // back to 1 instead of touching 0, which would delete it.
    ++loader->sessions;
    leave(ctx, std::exchange(ctx->group_loader, loader));
}

// Whether the session would lose something if the group were read anew. Instances of a class that inherits
// from its own wouldn't be known as the new one's.
bool is_needed(const COB_THIS* ctx, const OB_GROUP_SLOT* slot) {
    // The slot must have a reference with a group, which is used unchecked.
    return slot->lock_state != OB_LOCK_NONE || slot->instances.live ||
           slot->reference->group.load()->holders > 1 || ob_is_group_running(ctx, slot->reference->id) ||
           (slot->shared && slot->shared->lookup && slot->shared->lookup->used);
}

// The first library is the engine's.
void note_versions(COB_THIS* ctx) {
    // The engine's library is counted too: with one more the size is 2 and gives OB_ONE_FILE, with
    // two more it is 3 and gives OB_SEVERAL_FILES. In development the setting is left alone.
    if (!ob_in_development(ctx))
        ctx->clear_new_data = ctx->group_loader->libraries.size() > 2 ? OB_SEVERAL_FILES : OB_ONE_FILE;
}

// What the new list doesn't have is looked up anew when it is needed, also where other groups of its library
// stay.
void forget_lost_references(const COB_THIS* ctx, const OB_GroupLoader* loader, const OB_GROUP* group) {
    for (OB_GLBSYM_ENTRY& symbol : std::span(group->globals->entries, group->globals->used)) {
        if (symbol.scope() != OB_GLBSYM_REFERENCE || !symbol.is_resolved())
            continue;
        const GroupPlace* place = loader->ids->at(symbol.group);
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx, symbol.group);
        // Only the flags are reset. The old group and id stay in the entry until
        // ob_resolve_external_reference writes new ones.
        if (!place || !has_library(loader, place->library) || !slot || !slot->entry_name)
            symbol.flags &= ~OB_GLBSYM_RESOLUTION;
    }
}

// The session's groups follow it to its new loader. Those that other sessions use stay behind.
void take_groups_along(COB_THIS* ctx, OB_GroupLoader* loader) {
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
        OB_GroupReference* reference = slot->reference;
        // System types don't move with the session; ob_use_loader reserves their place among the
        // new loader's ids instead.
        if (!reference || reference->lock_state == OB_LOCK_SYSTEM)
            continue;
        // Other sessions are bound too, so the reference stays with its loader. If this session
        // would lose nothing, it lets go and gets the group anew through the new loader; otherwise
        // its slot stays bound to the old group.
        if (reference->count > 1) {
            if (!is_needed(ctx, slot)) {
                ob_free_slot_variables(ctx, slot);
                ob_unbind_group_slot(ctx, slot);
            }
            continue;
        }
        if (reference->loader != loader && reference->load_state != OB_LOAD_REDUCED) {
            // A reference belongs to one loader at a time, since drop() clears its place through
            // reference->loader. One that has been dropped before has no old place to clear. Names
            // alone stay the session's own and never get a loader.
            if (reference->loader)
                reference->loader->references[id] = nullptr;
            reference->loader = loader;
            place_in(loader, id) = reference;
        }
        forget_lost_references(ctx, loader, reference->group);
    }
}

// Makes sure that no other session uses the session's loader or its ids.
OB_GroupLoader* own_loader(COB_THIS* ctx) {
    OB_GroupLoader* loader = ctx->group_loader;
    // Copied even when the session is the loader's only one, since another loader may use the same
    // ids after ob_use_loader. The caller must hold the loader lock.
    auto ids = std::make_shared<GroupIds>(*loader->ids);
    if (loader->sessions > 1) {
        use(ctx, make_loader(ctx, loader->libraries, false, std::move(ids), loader));
    } else {
        loader->ids = std::move(ids);
        loader->open_to_others = false;
    }
    return ctx->group_loader;
}

} // namespace

void ob_use_loader(COB_THIS* ctx, const char16_t* const* names, uint32_t count, bool keep_groups) {
    std::vector<std::u16string> libraries = {ob_engine_library(ctx)};
    libraries.insert(libraries.end(), names, names + count);
    const std::lock_guard lock(factory.lock);
    OB_GroupLoader* const old = ctx->group_loader;
    // When nothing is kept, an open loader with the same libraries will do, or a new open one is
    // made. With groups to keep, a loader that no other session uses is changed in place;
    // otherwise the session gets a closed one of its own that goes on with the old ids.
    if (!keep_groups) {
        OB_GroupLoader* loader = find_loader(ctx, libraries);
        use(ctx, loader ? loader : make_loader(ctx, libraries, true, std::make_shared<GroupIds>()));
    } else if (!old || old->sessions > 1) {
        use(ctx, make_loader(ctx, libraries, false, old ? old->ids : std::make_shared<GroupIds>(), old));
    } else {
        // Must come before the libraries are replaced: files_of looks up the states already known
        // through the old list of names.
        old->files = files_of(libraries, old);
        old->libraries = std::move(libraries);
        old->open_to_others = false;
    }
    note_versions(ctx);
    kx_log(ctx, OB_LOG_LISTS, u"SetLibList:Loader-New 0x%08x Old 0x%08x ObThis 0x%08x\n", ctx->group_loader,
           old, ctx);
    if (keep_groups)
        take_groups_along(ctx, ctx->group_loader);
    // A loader that was found or newly made may not know the system types' place. It is reserved
    // here, so that the group keeps its id there.
    const OB_GROUP_SLOT* system = ob_group_slot(ctx, OB_SYSTEM_GROUP);
    if (system && system->reference && system->library)
        ctx->group_loader->ids->reserve({system->library->name, system->entry_name}, true);
}

bool ob_loader_knows_file(const COB_THIS* ctx, const char16_t* library) {
    const std::lock_guard lock(factory.lock);
    const ShrLibState* known = known_file(ctx->group_loader, library);
    // False also for a library that the loader has no state of, such as the engine's.
    return known && *known == shr_lib_state(library);
}

void ob_loader_note_file(const COB_THIS* ctx, const char16_t* library) {
    const std::lock_guard lock(factory.lock);
    // find_loader compares with this state, so after a noted change the loader can still serve
    // sessions that start later.
    if (ShrLibState* known = known_file(ctx->group_loader, library))
        *known = shr_lib_state(library);
}

void ob_leave_loader(COB_THIS* ctx) {
    const std::lock_guard lock(factory.lock);
    leave(ctx, std::exchange(ctx->group_loader, nullptr));
}

bool ob_loader_add_library(COB_THIS* ctx, const char16_t* name) {
    OB_GroupLoader* loader = ctx->group_loader;
    if (!loader)
        return false;
    const std::lock_guard lock(factory.lock);
    add_library(ctx, loader, name);
    // The added library may turn one file into several, which switches on the type check in
    // oblink.cpp and the care for heirs in obliblist.cpp.
    note_versions(ctx);
    return true;
}

// --- Groups ------------------------------------------------------------------------------------------------

OB_GROUP* ob_loader_load(COB_THIS* ctx, uint32_t id) {
    if (!ctx->group_loader)
        return nullptr;
    return under_lock(ctx, [&]() -> OB_GROUP* {
        if (OB_GROUP* group = find_group(ctx, id, OB_LOCK_NONE, true))
            return group;
        // Comes before read_group, which uses the place unchecked; for an entry known only by name
        // this also settles its library.
        if (!find_library(ctx, id))
            return not_there(ctx, OB_ERROR_NO_ENTRY);
        return read_group(ctx, id, OB_LOCK_NONE, true);
    });
}

OB_GROUP* ob_loader_find_or_load(COB_THIS* ctx, const OB_GROUP_PLACE& place, bool create) {
    return ctx->group_loader ? under_lock(ctx, [&] { return find_or_load(ctx, place, create); }) : nullptr;
}

OB_GROUP* ob_loader_find_by_name(COB_THIS* ctx, const char16_t* entry) {
    if (!ctx->group_loader)
        return nullptr;
    return under_lock(ctx, [&]() -> OB_GROUP* {
        const GroupIds& ids = *ctx->group_loader->ids;
        // Goes by rising id, so if two libraries have the entry, the lower id that is loaded wins.
        // Names alone will do, and nothing is read from a library.
        for (uint32_t id = 0; id < ids.count(); ++id) {
            OB_GROUP* group = ids.at(id) && shr_names_equal(ids.at(id)->entry, entry)
                                  ? find_group(ctx, id, OB_LOCK_NONE, false)
                                  : nullptr;
            if (group)
                return group;
        }
        return nullptr;
    });
}

// Whether another group can take the place. What the session has there goes first, with its instances: that
// runs scripts, so it is done before the lock is taken.
static bool make_room(COB_THIS* ctx, const OB_GROUP_PLACE& place, const OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, ob_is_group_in_memory(ctx, place.library, place.entry));
    OB_GROUP* old = slot && slot->reference ? slot->reference->group.load() : nullptr;
    // Nothing has to go when the place is free or the same group is registered there again.
    if (!old || old == group)
        return true;
    ob_remove_group(ctx, old);
    // ob_remove_group leaves a group alone that can't go yet, and the slot's reference tells
    // whether it did.
    return !slot->reference;
}

OB_GROUP* ob_loader_new_group(COB_THIS* ctx, const OB_GROUP_PLACE& place) {
    if (!ctx->group_loader || !make_room(ctx, place, nullptr))
        return not_there(ctx, OB_ERROR_NO_GROUP);
    return under_lock(ctx, [&] { return new_group(ctx, place); });
}

uint32_t ob_loader_register(COB_THIS* ctx, OB_GROUP* group, const OB_GROUP_PLACE& place) {
    if (!ctx->group_loader || !make_room(ctx, place, group))
        return OB_NO_GROUP;
    return under_lock(ctx, [&] { return register_group(ctx, group, place); });
}

OB_GROUP* ob_loader_take_group(COB_THIS* ctx, uint32_t id) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    // Instances go before the lock is taken, since their destructor events run scripts. If the
    // group is then refused because another session has it or it is a system type, they are gone
    // all the same.
    if (!slot || !slot->reference || !ob_destroy_group_instances(ctx, slot))
        return nullptr;
    OB_GROUP* group;
    {
        const std::lock_guard lock(factory.lock);
        OB_GroupReference* reference = slot->reference;
        if (reference->count > 1 || reference->lock_state == OB_LOCK_SYSTEM)
            return nullptr;
        group = reference->group;
        // Emptied first, so that unbinding doesn't delete the group: from here on it is the
        // caller's.
        set_group(reference, nullptr, OB_LOAD_NONE);
        ob_unbind_group_slot(ctx, slot);
    }
    // Done without the lock, as freeing the values can run scripts too.
    ob_free_slot_variables(ctx, slot);
    return group;
}

uint32_t ob_loader_reserve_id(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    const std::lock_guard lock(factory.lock);
    return ctx->group_loader->ids->reserve(place_of(ctx, library, entry), false);
}

// The ids, the group, its reference and the slot all carry the place and change together under one
// lock. The library becomes known first, or find_library would refuse the id later.
void ob_loader_move(COB_THIS* ctx, uint32_t id, const char16_t* library, const char16_t* entry) {
    const std::lock_guard lock(factory.lock);
    const GroupPlace place = place_of(ctx, library, entry);
    add_library(ctx, ctx->group_loader, place.library);
    ctx->group_loader->ids->move(id, place);
    if (OB_GroupReference* reference = find_reference(ctx, id, false); reference && reference->group) {
        set_place(ctx, reference->group, id, place.entry);
        // set_place may have made a new string, so the reference's pointer is taken anew.
        reference->entry_name = const_cast<char16_t*>(reference->group.load()->entry_name);
    }
    ob_move_group_slot(ctx, id, place.library.c_str(), entry);
}

void ob_copy_shared_symbols_to_slot(COB_THIS* ctx, OB_GROUP* group, bool initialise) {
    under_lock(ctx, [&] {
        copy_variables(ctx, group, initialise);
        return true;
    });
}

void ob_copy_group_shrsym_data(COB_THIS* ctx, OB_GROUP* group) {
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    const bool has_values = slot && slot->shared && slot->shared->lookup;
    if (OB_LOOKUP* values = has_values ? ob_storable_variables(ctx, group, slot->shared) : nullptr)
        ob_set_group_variables(ctx, group, values);
}

// Takes over the values: the group owns them from now on, and its former lookup and symbol table
// are deleted.
void ob_set_group_variables(COB_THIS* ctx, OB_GROUP* group, OB_LOOKUP* values) {
    const std::lock_guard lock(factory.lock);
    ob_del_symtab(ctx, group->shared.symtab.exchange(nullptr));
    ob_del_lookup(ctx, std::exchange(group->shared.lookup, values));
    group->shared_copied = true;
}

void ob_release_group_reference(COB_THIS* ctx, OB_GroupReference* reference) {
    const std::lock_guard lock(factory.lock);
    --factory.bound_slots;
    // The last slot to let go ends the group, except for system types, which belong to the
    // factory. A reference that a loader still knows stays behind empty, for the next load; one
    // without a loader is deleted.
    if (--reference->count)
        return;
    if (reference->lock_state != OB_LOCK_SYSTEM) {
        OB_GROUP* group = reference->group;
        set_group(reference, nullptr, OB_LOAD_NONE);
        if (group)
            ob_del_group_structure(ctx, group);
    }
    if (!reference->loader)
        delete reference;
}

void ob_unbind_group_slot(COB_THIS* ctx, OB_GROUP_SLOT* slot) {
    OB_GroupReference* reference = slot->reference;
    // The slot forgets the pointer first, as the release may delete the reference. The slot must
    // be bound when this is called.
    ob_set_slot_reference(slot, nullptr);
    ob_release_group_reference(ctx, reference);
}

bool ob_loader_has_sources(const OB_GroupReference* reference) {
    const std::lock_guard lock(factory.lock);
    return reference->sources_loaded;
}

void ob_loader_note_sources(OB_GROUP_SLOT* slot) {
    const std::lock_guard lock(factory.lock);
    // Noted in both places: a session that binds its slot later takes the mark from the shared
    // reference.
    slot->sources_loaded = slot->reference->sources_loaded = true;
}

// --- For the builders --------------------------------------------------------------------------------------

void ob_loader_release_slots(COB_THIS* ctx, uint32_t kept_id, bool keep_locked) {
    uint32_t count = OB_SYSTEM_GROUP + 1;
    for (uint32_t id = count; id < ctx->group_slots->count; ++id) {
        const bool keep = id == kept_id || (keep_locked && ob_is_group_locked(ctx, id));
        // Ends one above the highest id that stays. If that is 7 and the table goes up to 9, the
        // count is 8: ids 8 and 9 are given back, while freed ones below 7 remain as gaps. The
        // lock comes after this loop because freeing slots runs scripts.
        if (keep || !ob_free_group_slot(ctx, id))
            count = id + 1;
    }
    const std::lock_guard lock(factory.lock);
    GroupIds& ids = *own_loader(ctx)->ids;
    ids.shrink(count);
    ids.executable.clear();
}

void ob_loader_init_session_table(COB_THIS* ctx, const char16_t* const* entries, uint32_t count) {
    ob_loader_release_slots(ctx, OB_NO_GROUP, false);
    const std::lock_guard lock(factory.lock);
    GroupIds& ids = *ctx->group_loader->ids;
    for (uint32_t id = 0; id < count; ++id) {
        if (!entries[id][0])
            continue;
        const bool system = id == OB_SYSTEM_GROUP && entries[id][0] == u'_';
        // Except for the system types, the library stays empty until find_library looks the entry
        // up at its first load. Entries without a name were skipped above and leave a gap, so the
        // other ids keep their index in the table.
        ids.move(id, {system ? ob_engine_library(ctx) : u"", entries[id]});
        ob_fill_group_slot(ctx, id, ids.at(id)->library.c_str(), entries[id], OB_LOCK_NONE);
    }
    ids.executable = ctx->module_path ? ctx->module_path : u"";
    // Releasing the slots has closed the loader; it is opened again only now that the ids are
    // filled in.
    ctx->group_loader->open_to_others = true; // the application's other sessions
}

// --- The process -------------------------------------------------------------------------------------------

uint32_t ob_loader_open_typedef(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    if (!ctx->group_loader)
        return 0;
    OB_GROUP* group = under_lock(ctx, [&]() -> OB_GROUP* {
        const OB_GROUP_PLACE at = {library, entry, OB_LOCK_SYSTEM};
        const GroupPlace place = place_of(ctx, library, entry);
        auto types = std::ranges::find_if(factory.system_types, [&](const SystemTypes& known) {
            return known.code_kind == ctx->code_kind && known.place == place;
        });
        // Inserting at the end leaves the other elements of a deque where they are, so
        // first_in_use stays good.
        if (types == factory.system_types.end())
            types = factory.system_types.insert(types, {ctx->code_kind, place, nullptr});
        // The first session reads the group from the library. Later ones, also those with other
        // loaders, only register the same group with their own loader.
        if (!types->group)
            types->group = find_or_load(ctx, at, false);
        else if (register_group(ctx, types->group, at) == OB_NO_GROUP)
            return nullptr;
        if (types->group && !factory.first_in_use)
            factory.first_in_use = &*types;
        return types->group;
    });
    if (!group)
        return 0;
    // read_whole sets these as well, but a session that only registers a known group doesn't pass
    // through there.
    ctx->sys_group = group;
    ctx->sys_group_id = group->id;
    ob_push_current_group(ctx, group);
    return 1;
}

ShrHeap* ob_group_heap() {
    if (ShrHeap* heap = factory.heap.load(std::memory_order_acquire))
        return heap;
    const std::lock_guard lock(factory.lock);
    // Looked at again under the lock, since another thread may have made the heap after the first
    // look. So only one is made.
    if (!factory.heap)
        factory.heap = shr_heap_create_shared(0x10000);
    return factory.heap;
}

void ob_destroy_group_loader_factory() {
    const std::lock_guard lock(factory.lock);
    // While any loader is left, everything stays, the heap included. When the last one went,
    // free_system_types reset first_in_use, so nothing points into the records cleared below.
    if (!factory.loaders.empty())
        return;
    factory.system_types.clear();
    shr_heap_destroy(factory.heap.exchange(nullptr));
}
