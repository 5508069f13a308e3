/*
 * Maintains a group's table of global symbols: variables, functions and classes, each either
 * declared or referred to, with names held as offsets in the group's constant pool. Additions
 * first look for an entry of the same name, kind and scope and update it, so repeated calls give
 * the same index. Entries are appended and the array may move as it grows, so an index can be kept
 * across additions but an entry pointer can't. Reading and writing use the open library entry,
 * where a 16-bit count precedes the records; the older, narrower records are widened on reading.
 */
#include "core/symbols/obglbsym.h"

#include "core/symbols/obconst.h"
#include "groups/storage/obentry.h"
#include "kx_group.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>

namespace {

constexpr uint16_t ACCESS = 0x0380; // bits 7-9

// The older record has the same fields in the same order, but only 16 bits for the name's offset.
// Its size is the stride in the file.
struct OldEntry {
    uint16_t name;
    uint16_t group;
    uint16_t type;
    uint16_t id;
    uint16_t flags;
};
static_assert(sizeof(OldEntry) == 10);

void set_access(OB_GLBSYM_ENTRY* entry, uint32_t access) {
    // The shift binds before the mask: access 3 becomes 0x0180. Bits above the third are dropped,
    // so they can't spill into neighbouring flags.
    entry->flags = static_cast<uint16_t>((entry->flags & ~ACCESS) | (access << 7 & ACCESS));
}

OB_GLBSYM_ENTRY* find(const OB_GROUP* group, std::u16string_view name, OB_GLBSYM_KIND kind,
                      OB_GLBSYM_SCOPE scope) {
    for (OB_GLBSYM_ENTRY& entry : std::span(group->globals->entries, group->globals->used)) {
        // Kind and scope are compared before the name, which has to be fetched from the pool and
        // checked.
        const OB_GLBSYM_ENTRY state = ob_glbsym_state(entry);
        if (state.kind() == kind && state.scope() == scope &&
            shr_names_equal(ob_glbsym_name(group, &entry), name))
            return &entry;
    }
    return nullptr;
}

// The table's next entry, all zero and not yet counted; null when it can't grow.
OB_GLBSYM_ENTRY* next_entry(COB_THIS* ctx, OB_GLBSYM_TABLE* table) {
    // The next index would be OB_NO_ID, which callers take for failure.
    if (table->used == OB_NO_ID)
        return nullptr;
    if (table->used == table->capacity) {
        // With capacity 10 and growth 5, entries 10 to 14 are new and get cleared here, since
        // declare relies on unused entries being zero.
        const uint32_t capacity = table->capacity + table->growth;
        void* entries = shr_subpool_realloc(ctx->heap, table->entries, capacity * sizeof(OB_GLBSYM_ENTRY),
                                            table->subpool);
        if (!entries)
            return nullptr;
        table->entries = static_cast<OB_GLBSYM_ENTRY*>(entries);
        std::fill_n(table->entries + table->capacity, table->growth, OB_GLBSYM_ENTRY{});
        table->capacity = capacity;
    }
    return &table->entries[table->used];
}

// The entry of that name, kind and scope, added when there is none; null when the name can't be stored.
OB_GLBSYM_ENTRY* declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_KIND kind,
                         OB_GLBSYM_SCOPE scope, uint32_t access) {
    // The access given is not applied to an entry that exists already; ob_add_glbsym_class does
    // that itself.
    if (OB_GLBSYM_ENTRY* entry = find(group, name, kind, scope))
        return entry;
    OB_GLBSYM_ENTRY* entry = next_entry(ctx, group->globals);
    // If the name can't be stored, the entry has not been touched or counted, and the next call
    // gets the same one.
    const uint32_t stored = entry ? ob_add_const_text(ctx, group->pool, name) : OB_NO_CONST;
    if (stored == OB_NO_CONST)
        return nullptr;
    entry->name = stored;
    // Kind lies in the lowest three bits with scope above it: kind 2 and scope 1 would give 10.
    // This overwrites all flags, so the access must be set afterwards.
    entry->flags = static_cast<uint16_t>(kind | scope << 3);
    set_access(entry, access);
    ++group->globals->used;
    return entry;
}

uint32_t index_of(const OB_GROUP* group, const OB_GLBSYM_ENTRY* entry) {
    // Valid only for a pointer obtained since the table last grew. Null, the mark of a failed
    // addition, becomes OB_NO_ID.
    return entry ? static_cast<uint32_t>(entry - group->globals->entries) : OB_NO_ID;
}

uint32_t add_member(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_KIND kind,
                    OB_GLBSYM_SCOPE scope, uint16_t type, uint16_t id) {
    OB_GLBSYM_ENTRY* entry = declare(ctx, group, name, kind, scope, 0);
    if (entry) {
        entry->type = type;
        entry->id = id; // so what the entry was resolved to is gone
        entry->flags &= ~OB_GLBSYM_RESOLUTION;
    }
    return index_of(group, entry);
}

// A table with room for the entries that follow in the library entry, `size` bytes each; these are left in
// `bytes`.
OB_GLBSYM_TABLE* read_table(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool, uint32_t size,
                            const uint8_t** bytes) {
    uint16_t count;
    if (!ob_entry_read(ctx, &count, OB_SECTION_GLOBALS))
        return nullptr;
    *bytes = ob_entry_take(ctx, uint64_t{count} * size, OB_SECTION_GLOBALS);
    // The bytes are claimed before anything is allocated, so a count larger than what is left of
    // the entry fails without leaving a table behind.
    OB_GLBSYM_TABLE* table = *bytes ? ob_init_glbsym(ctx, growth, subpool) : nullptr;
    // An empty table has no array; next_entry allocates one at the first addition.
    if (!table || count == 0)
        return table;
    table->entries = shr_alloc_array<OB_GLBSYM_ENTRY>(ctx->heap, count, subpool);
    if (!table->entries) {
        shr_subpool_free(ctx->heap, table);
        return nullptr;
    }
    // The entries count as used although they are still to be filled, which the two callers do
    // from `bytes`. Without spare capacity, the first addition grows the array.
    table->used = table->capacity = count;
    return table;
}

} // namespace

OB_GLBSYM_TABLE* ob_init_glbsym(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_init_glbsym");
    auto* table = shr_new_record<OB_GLBSYM_TABLE>(ctx->heap, subpool);
    if (table) {
        // With a growth of 0, next_entry would hand out an entry beyond the end of the array.
        table->growth = std::max(growth, 1u);
        table->subpool = subpool;
    }
    return table;
}

uint32_t ob_add_glbsym_var(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_SCOPE scope,
                           uint16_t type, uint16_t id) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_add_glbsym_var");
    // Gives the entry's index, or OB_NO_ID when the entry or its name finds no room. An existing
    // entry takes the new type and id.
    return add_member(ctx, group, name, OB_GLBSYM_VAR, scope, type, id);
}

uint32_t ob_add_glbsym_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_SCOPE scope,
                             uint32_t access, uint16_t defining_group, uint16_t handle,
                             uint16_t system_ancestor) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_add_glbsym_class");
    OB_GLBSYM_ENTRY* entry = declare(ctx, group, name, OB_GLBSYM_CLASS, scope, access);
    if (entry) {
        entry->group = defining_group;
        entry->type = system_ancestor;
        entry->id = handle;
        // Access only goes down here: an entry with 2 becomes 1 when declared again with 1, but
        // stays at 2 when declared with 3. A new entry already has the value.
        if (access < entry->access())
            set_access(entry, access);
    }
    return index_of(group, entry);
}

uint32_t ob_add_glbsym_func(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_GLBSYM_SCOPE scope,
                            uint16_t type, uint16_t id) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_add_glbsym_func");
    return add_member(ctx, group, name, OB_GLBSYM_FUNC, scope, type, id);
}

void ob_glbsym_update_access(COB_THIS*, OB_GLBSYM_TABLE* table, uint32_t index, uint32_t access,
                             bool lowered) {
    OB_GLBSYM_ENTRY* entry = ob_glbsym_entry(table, index);
    // An index outside the table is ignored. The lowered flag changes only together with the
    // access, so a call that doesn't reduce it leaves the flag alone as well.
    if (!entry || access >= entry->access())
        return;
    set_access(entry, access);
    entry->flags = static_cast<uint16_t>((entry->flags & ~OB_GLBSYM_ACCESS_LOWERED) |
                                         (lowered ? OB_GLBSYM_ACCESS_LOWERED : 0));
}

OB_GLBSYM_ENTRY* ob_glbsym_entry(const OB_GLBSYM_TABLE* table, uint32_t index) {
    // OB_NO_ID also gives null, as the number of entries never exceeds it.
    return index < table->used ? &table->entries[index] : nullptr;
}

const char16_t* ob_glbsym_name(const OB_GROUP* group, const OB_GLBSYM_ENTRY* entry) {
    // The offset may come from a file, so it is checked. A bad one reads as an empty name, and
    // callers needn't test for null.
    const char16_t* name = ob_checked_text(group->pool, entry->name);
    return name ? name : u"";
}

OB_GLBSYM_ENTRY* ob_glbsym_decl_search(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                       OB_GLBSYM_KIND kind) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_glbsym_decl_search");
    const std::u16string_view qualified = name;
    // Drops everything up to the last colon: "w_main::of_open" is searched as "of_open". Without a
    // colon, rfind gives npos, and adding 1 wraps it to 0, which keeps the whole name.
    return find(group, qualified.substr(qualified.rfind(u':') + 1), kind, OB_GLBSYM_DECLARATION);
}

OB_GLBSYM_ENTRY* ob_next_glbsym_ref(COB_THIS* ctx, OB_GLBSYM_TABLE* table, uint32_t* cursor) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_next_glbsym_ref");
    while (OB_GLBSYM_ENTRY* entry = ob_glbsym_entry(table, *cursor)) {
        // Moved on before the test, so the next call resumes behind the entry returned. Start with
        // a cursor of 0; as it is an index, the table may grow between calls.
        ++*cursor;
        if (ob_glbsym_state(*entry).scope() == OB_GLBSYM_REFERENCE)
            return entry;
    }
    return nullptr;
}

OB_GLBSYM_ENTRY* ob_glbsym_dup_entries(COB_THIS* ctx, const OB_GLBSYM_TABLE* table, ShrSubpool subpool) {
    // One more than the table holds: the last entry has no name, group, class or id and marks the
    // end, so the copy can be walked without a count. An empty table gives just that mark.
    auto* copy = shr_alloc_array<OB_GLBSYM_ENTRY>(ctx->heap, table->used + 1, subpool);
    if (copy)
        *std::copy_n(table->entries, table->used, copy) = {OB_NO_CONST, OB_NO_GROUP, OB_NO_CLASS, OB_NO_ID,
                                                           0};
    return copy;
}

uint32_t ob_glbsym_write(COB_THIS* ctx, const OB_GLBSYM_TABLE* table) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_glbsym_write");
    const auto count = static_cast<uint16_t>(table->used);
    const uint32_t error = ob_write(ctx, &count, sizeof count);
    // The records go out exactly as they lie in memory, so the layout of OB_GLBSYM_ENTRY is also
    // the file format.
    return error || count == 0 ? error : ob_write(ctx, table->entries, count * sizeof(OB_GLBSYM_ENTRY));
}

OB_GLBSYM_TABLE* ob_glbsym_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_glbsym_read");
    const uint8_t* bytes;
    OB_GLBSYM_TABLE* table = read_table(ctx, growth, subpool, sizeof(OB_GLBSYM_ENTRY), &bytes);
    // An empty table has no array to copy into.
    if (table && table->used)
        __builtin_memcpy(table->entries, bytes, table->used * sizeof(OB_GLBSYM_ENTRY));
    return table;
}

OB_GLBSYM_TABLE* ob_old_glbsym_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_old_glbsym_read");
    const uint8_t* bytes;
    OB_GLBSYM_TABLE* table = read_table(ctx, growth, subpool, sizeof(OldEntry), &bytes);
    // Tests the table on each pass because read_table can fail before it has set `bytes`.
    for (uint32_t i = 0; table && i < table->used; ++i) {
        OldEntry old;
        // Copied out rather than accessed in place, since the record may lie at any address within
        // the entry.
        __builtin_memcpy(&old, bytes + i * sizeof old, sizeof old);
        table->entries[i] = {old.name, old.group, old.type, old.id, old.flags};
    }
    return table;
}
