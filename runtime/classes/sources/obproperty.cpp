/*
 * Keeps a group's properties as a tree: a chain of classes, each with chains of routines and
 * fields, and routines with chains of arguments. The find and create functions get the set from
 * ob_group_properties, which on first use reads the stored entry through read_set and publishes
 * the result in the group. From there both walk the chains by id, and creating adds what is
 * missing on the way down. Reading and writing follow the same Level tables, so they agree on id
 * sizes and order. Pairs are references into the set's one pool, which is therefore stored ahead
 * of the chains.
 */
#include "classes/sources/obproperty.h"

#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obentry.h"
#include "kx_errors.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

namespace {

constexpr uint32_t GROWTH = 10;
constexpr uint32_t LOG_PROPERTIES = 54;

using Chain = OB_PROPERTY_ENTRY* OB_PROPERTY_ENTRY::*;

// The link that leads to the entry with that id; without one, the empty link at the end of the chain.
OB_PROPERTY_ENTRY** find_link(OB_PROPERTY_ENTRY** link, uint32_t id) {
    while (*link && (*link)->id != id)
        link = &(*link)->next;
    // Handing out the link instead of the entry lets provide append with one assignment, also to
    // an empty chain, where the link is the owner's own field.
    return link;
}

// A null owner gives null, so the lookups can be nested: an argument of a routine without an entry
// is simply not found.
OB_PROPERTY_ENTRY* find_member(OB_PROPERTY_ENTRY* owner, Chain chain, uint32_t id) {
    return owner ? *find_link(&(owner->*chain), id) : nullptr;
}

// The caller links the entry into its chain. The entry's own links are not set here: every walk
// ends at a null link and so counts on a new record starting with null ones. The list's ctx is
// left to provide.
OB_PROPERTY_ENTRY* new_entry(COB_THIS* ctx, OB_CONPOOL* pool, OB_PROPERTY_ENTRY* owner, uint32_t id) {
    auto* entry = shr_new_record<OB_PROPERTY_ENTRY>(ctx->heap, pool->subpool);
    if (!entry)
        return nullptr;
    entry->owner = owner;
    entry->id = id;
    entry->properties.pool = pool;
    shr_array_init(&entry->properties.stored_pairs, ob_group_heap(), pool->subpool, GROWTH,
                   sizeof(OB_PROPERTY_LIST::Pair));
    return entry;
}

// The recursion goes only down the levels, from classes to routines or fields and on to arguments;
// neighbours are taken by the loop, so a long chain needs no deeper stack.
void free_chain(COB_THIS* ctx, OB_PROPERTY_ENTRY* entry) {
    while (entry) {
        for (OB_PROPERTY_ENTRY* members : {entry->routines, entry->fields, entry->arguments})
            free_chain(ctx, members);
        shr_array_clear(&entry->properties.stored_pairs);
        // The exchange moves on to the next entry before the old record is freed; afterwards its
        // link could no longer be read.
        shr_subpool_free(ctx->heap, std::exchange(entry, entry->next));
    }
}

// Only for a set that was never published, since other sessions use a published one without a
// lock. The pool is null when there was no stored entry or its pool couldn't be read.
void free_set(COB_THIS* ctx, OB_PROPERTY_SET* set) {
    free_chain(ctx, set->classes);
    if (set->pool)
        ob_del_conpool(ctx, set->pool);
    shr_subpool_free(ctx->heap, set);
}

// --- Stored form -------------------------------------------------------------------------------------------
// The pool, then the chain of the classes. A chain is a u32 count and its entries; an entry is its id, a u32
// count and its pairs, and the chains of its members.

struct Level {
    // Bytes of the id as stored: 2 for class handles and vtable ids, 4 for fields and arguments.
    // Changing a size, or the order of the levels in a table, changes the format, and entries
    // already stored no longer fit.
    uint32_t id_size;
    const char16_t* entry_line; // for the log
    const char16_t* chain_line;
    Chain chain; // in the owner
    std::span<const Level> members;
};
constexpr Level OF_ROUTINE[] = {{4,
                                 u"%s routine arg properties (arg id:%d)",
                                 u"%s routine arg properties (vtableID:%d) : %d arg properties",
                                 &OB_PROPERTY_ENTRY::arguments,
                                 {}}};
constexpr Level OF_CLASS[] = {{2, u"%s routine properties (vtableID:%d)",
                               u"%s routine properties (class id:%d) : %d routine props",
                               &OB_PROPERTY_ENTRY::routines, OF_ROUTINE},
                              {4,
                               u"%s field properties (field id:%d)",
                               u"%s field properties   (class id:%d) : %d field props",
                               &OB_PROPERTY_ENTRY::fields,
                               {}}};
// The top level has no owner, so its chain and chain line are null. They are used only for levels
// reached through members; the callers pass the start of the class chain themselves.
constexpr Level CLASSES = {2, u"%s class properties (class id:%d)", nullptr, nullptr, OF_CLASS};

uint32_t length_of(const OB_PROPERTY_ENTRY* chain) {
    uint32_t count = 0;
    for (; chain; chain = chain->next)
        ++count;
    return count;
}

void log_pairs(const COB_THIS* ctx, const char16_t* verb, const OB_PROPERTY_LIST& list) {
    for (const OB_PROPERTY_LIST::Pair& pair : list.pairs())
        kx_log(ctx, LOG_PROPERTIES, u"%s property: '%s' = '%s'", verb, list.text(pair.name),
               list.text(pair.value));
}

// Writes the first bytes of the number in memory, which on a little-endian machine are the low
// ones: with size 2, 0x8003 goes out as 03 80, and anything above 16 bits is dropped.
bool write_number(COB_THIS* ctx, uint32_t number, uint32_t size) {
    return ob_write(ctx, &number, size) == OB_ERROR_NONE;
}

// A class with one pair and no members takes 22 bytes: 2 for the id, 4 for the pair count, 8 for
// the pair and 4 for each of the two empty member chains. The count of the class chain itself adds
// 4 in front.
bool write_chain(COB_THIS* ctx, const Level& level, const OB_PROPERTY_ENTRY* entry) {
    if (!write_number(ctx, length_of(entry), 4))
        return false;
    for (; entry; entry = entry->next) {
        kx_log(ctx, LOG_PROPERTIES, level.entry_line, u"Write", entry->id);
        log_pairs(ctx, u"Write", entry->properties);
        const std::span pairs = entry->properties.pairs();
        // The pairs go out as one block, which read_pairs takes back number by number; that works
        // because a Pair is two u32 without padding.
        if (!write_number(ctx, entry->id, level.id_size) ||
            !write_number(ctx, static_cast<uint32_t>(pairs.size()), 4) ||
            (!pairs.empty() && ob_write(ctx, pairs.data(), static_cast<uint32_t>(pairs.size_bytes()))))
            return false;
        for (const Level& members : level.members) {
            const OB_PROPERTY_ENTRY* first = entry->*members.chain;
            kx_log(ctx, LOG_PROPERTIES, members.chain_line, u"Write", entry->id, length_of(first));
            if (!write_chain(ctx, members, first))
                return false;
        }
    }
    return true;
}

bool read_number(COB_THIS* ctx, uint32_t* number, uint32_t size) {
    const uint8_t* bytes = ob_entry_take(ctx, size, OB_SECTION_GROUP);
    *number = 0;
    // Only size bytes are overwritten, so the zero stored before supplies the upper half of a
    // two-byte id.
    if (bytes)
        __builtin_memcpy(number, bytes, size);
    return bytes;
}

bool read_pairs(COB_THIS* ctx, OB_PROPERTY_LIST* list) {
    uint32_t count;
    if (!read_number(ctx, &count, 4))
        return false;
    // One reference that fails the check against the pool fails the whole set. Skipping the pair
    // instead would lose it for good at the next save.
    for (OB_PROPERTY_LIST::Pair pair; count; --count) {
        if (!read_number(ctx, &pair.name, 4) || !read_number(ctx, &pair.value, 4) ||
            !ob_checked_text(list->pool, pair.name) || !ob_checked_text(list->pool, pair.value) ||
            shr_array_append(&list->stored_pairs, &pair) == SHR_ARRAY_FULL)
            return false;
    }
    log_pairs(ctx, u"Read", *list);
    return true;
}

bool read_entries(COB_THIS* ctx, const Level& level, uint32_t count, OB_CONPOOL* pool,
                  OB_PROPERTY_ENTRY* owner, OB_PROPERTY_ENTRY** link) {
    for (uint32_t id; count; --count, link = &(*link)->next) {
        // The entry is linked before its pairs and members are read, so that after a failure
        // free_set still reaches everything made so far.
        OB_PROPERTY_ENTRY* entry = *link =
            read_number(ctx, &id, level.id_size) ? new_entry(ctx, pool, owner, id) : nullptr;
        if (!entry)
            return false;
        kx_log(ctx, LOG_PROPERTIES, level.entry_line, u"Read", id);
        if (!read_pairs(ctx, &entry->properties))
            return false;
        for (const Level& members : level.members) {
            uint32_t member_count;
            if (!read_number(ctx, &member_count, 4))
                return false;
            kx_log(ctx, LOG_PROPERTIES, members.chain_line, u"Read", id, member_count);
            if (!read_entries(ctx, members, member_count, pool, entry, &(entry->*members.chain)))
                return false;
        }
    }
    return true;
}

bool read_set(COB_THIS* ctx, const OB_GROUP* group, OB_PROPERTY_SET* set) {
    const char16_t* library = ob_get_group_lib(ctx, group->id);
    // Without a library there is nothing to read: this succeeds with an empty set, whose pool is
    // still null.
    if (!library)
        return true;
    const EntryReader reader(ctx, library, ob_property_entry_name(group).c_str());
    if (reader.library_error)
        kx_log(ctx, OB_LOG_ERRORS, u"Error %d opening library %s\n", reader.library_error, library);
    // A missing entry is the normal case of a group without properties. Any other error must fail,
    // or an unreadable set would pass for an empty one.
    if (reader.entry_error)
        return reader.entry_error == OB_ERROR_NO_ENTRY;
    // The pool comes first in the entry, and read_pairs needs it to check the references.
    set->pool = ob_const_read(ctx, GROWTH, group->subpool);
    uint32_t count;
    if (!set->pool || !read_number(ctx, &count, 4))
        return false;
    kx_log(ctx, LOG_PROPERTIES, u"Read group properties (%s) : %d entries", group->name_text(), count);
    return read_entries(ctx, CLASSES, count, set->pool, nullptr, &set->classes);
}

// --- Creating ----------------------------------------------------------------------------------------------

OB_PROPERTY_ENTRY* provide(COB_THIS* ctx, OB_CONPOOL* pool, OB_PROPERTY_ENTRY* owner,
                           OB_PROPERTY_ENTRY** chain, uint32_t id) {
    // A reference to the link itself, so the assignment below also appends the new entry. If that
    // fails, the link stays null and the chain is as it was.
    OB_PROPERTY_ENTRY*& entry = *find_link(chain, id);
    if (!entry)
        entry = new_entry(ctx, pool, owner, id);
    // Set on every request, also for entries that were read from the library, because add works
    // with this ctx and reading doesn't set it.
    if (entry)
        entry->properties.ctx = ctx;
    return entry;
}

OB_PROPERTY_ENTRY* provide_member(COB_THIS* ctx, OB_PROPERTY_ENTRY* owner, Chain chain, uint32_t id) {
    return owner ? provide(ctx, owner->properties.pool, owner, &(owner->*chain), id) : nullptr;
}

} // namespace

// --- Lists -------------------------------------------------------------------------------------------------

int32_t OB_PROPERTY_LIST::add(const char16_t* name, const char16_t* value) {
    // Both texts go into the pool before the pair is appended. On failure the list is unchanged,
    // though a text may stay in the pool without a pair.
    const Pair pair = {ob_add_const_text(ctx, pool, name), ob_add_const_text(ctx, pool, value)};
    const bool added = pair.name != OB_NO_CONST && pair.value != OB_NO_CONST &&
                       shr_array_append(&stored_pairs, &pair) != SHR_ARRAY_FULL;
    return added ? KX_OK : KX_OUT_OF_MEMORY;
}

const char16_t* OB_PROPERTY_LIST::find(const char16_t* name) const {
    for (const Pair& pair : pairs()) {
        if (shr_compare_units(text(pair.name), name) == 0)
            return text(pair.value);
    }
    return nullptr;
}

std::span<const OB_PROPERTY_LIST::Pair> OB_PROPERTY_LIST::pairs() const {
    // A view with the count of this moment; take it again after an add.
    return {reinterpret_cast<const Pair*>(stored_pairs.data), stored_pairs.count};
}

// --- Asking ------------------------------------------------------------------------------------------------

OB_PROPERTY_ENTRY* ob_find_class_properties(COB_THIS* ctx, const OB_CLASS_REF& type) {
    // The first question may read the library. A set that can't be read gives null here, just like
    // a class without properties.
    OB_PROPERTY_SET* set = type.group ? ob_group_properties(ctx, type.group) : nullptr;
    return set ? *find_link(&set->classes, type.handle) : nullptr;
}

OB_PROPERTY_ENTRY* ob_find_field_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t field) {
    return find_member(ob_find_class_properties(ctx, type), &OB_PROPERTY_ENTRY::fields, field);
}

OB_PROPERTY_ENTRY* ob_find_routine_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id) {
    return find_member(ob_find_class_properties(ctx, type), &OB_PROPERTY_ENTRY::routines, vtable_id);
}

OB_PROPERTY_ENTRY* ob_find_routine_arg_properties(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id,
                                                  uint32_t argument) {
    return find_member(ob_find_routine_properties(ctx, type, vtable_id), &OB_PROPERTY_ENTRY::arguments,
                       argument);
}

// --- Creating ----------------------------------------------------------------------------------------------

OB_PROPERTY_ENTRY* ob_create_class_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    OB_PROPERTY_SET* set = ob_group_properties(ctx, group);
    // A set that was read from an entry has its pool already; an empty one gets it here, before
    // the first entry that needs it.
    if (set && !set->pool)
        set->pool = ob_init_conpool(ctx, GROWTH, group->subpool);
    return set && set->pool ? provide(ctx, set->pool, nullptr, &set->classes, handle) : nullptr;
}

OB_PROPERTY_ENTRY* ob_create_field_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                              uint32_t field) {
    return provide_member(ctx, ob_create_class_properties(ctx, group, handle), &OB_PROPERTY_ENTRY::fields,
                          field);
}

OB_PROPERTY_ENTRY* ob_create_routine_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                uint32_t vtable_id) {
    return provide_member(ctx, ob_create_class_properties(ctx, group, handle), &OB_PROPERTY_ENTRY::routines,
                          vtable_id);
}

// Missing entries of the class and the routine are made on the way. They stay, without pairs, even
// if the argument's own entry then fails, and are stored like the others.
OB_PROPERTY_ENTRY* ob_create_routine_arg_properties(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                                    uint32_t vtable_id, uint32_t argument) {
    return provide_member(ctx, ob_create_routine_properties(ctx, group, handle, vtable_id),
                          &OB_PROPERTY_ENTRY::arguments, argument);
}

// --- The set of a group ------------------------------------------------------------------------------------

std::u16string ob_property_entry_name(const OB_GROUP* group) {
    return std::u16string(ob_object_name_of(group->entry_name)) + u".prp";
}

// Sessions that ask at once all read it, and the first one's set stays.
OB_PROPERTY_SET* ob_group_properties(COB_THIS* ctx, OB_GROUP* group) {
    OB_PROPERTY_SET* known = group->properties;
    if (known)
        return known;
    auto* set = shr_new_record<OB_PROPERTY_SET>(ctx->heap, group->subpool);
    // Only the first session finds the null that known still holds and publishes its set. For a
    // later one the failed exchange puts the winner's set into known, which is returned after its
    // own is freed. When reading fails, known is still null: nothing is published, and the next
    // question tries again.
    if (!set || (read_set(ctx, group, set) && group->properties.compare_exchange_strong(known, set)))
        return set;
    free_set(ctx, set);
    return known;
}

bool ob_group_properties_start(COB_THIS* ctx, OB_GROUP* group) {
    // The set is empty but not null, and that is what keeps ob_group_properties from reading the
    // library.
    group->properties = shr_new_record<OB_PROPERTY_SET>(ctx->heap, group->subpool);
    return group->properties;
}

uint32_t ob_group_properties_write(COB_THIS* ctx, const OB_GROUP* group) {
    const OB_PROPERTY_SET* set = group->properties;
    kx_log(ctx, LOG_PROPERTIES, u"Write group properties (%s) : %d class entries", group->name_text(),
           length_of(set->classes));
    // The pool goes first, as read_set expects it. Both the set and its pool must exist here.
    if (const uint32_t error = ob_const_write(ctx, set->pool))
        return error;
    return write_chain(ctx, CLASSES, set->classes) ? OB_ERROR_NONE : OB_ERROR_WRITE;
}
