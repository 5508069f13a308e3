// Lookup tables: the entries behind the ids, and their stored form.
#include "core/symbols/obsymtab.h"

#include "core/context/objapi.h"
#include "core/symbols/obconst.h"
#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>

namespace {

// A table with room for `allocated` entries, none of them defined.
OB_LOOKUP* make_lookup(COB_THIS* ctx, uint32_t allocated, uint32_t growth, OB_CONPOOL* pool,
                       ShrSubpool subpool) {
    auto* lookup = shr_new_record<OB_LOOKUP>(ctx->heap, subpool);
    if (!lookup)
        return nullptr;
    lookup->entries = shr_alloc_array<OB_LOOKUP_ENTRY>(ctx->heap, allocated, subpool);
    if (!lookup->entries) {
        shr_subpool_free(ctx->heap, lookup);
        return nullptr;
    }
    // Entries beyond `used` must read as undefined, since a declaration tests that before it fills
    // one.
    std::fill_n(lookup->entries, allocated, OB_LOOKUP_ENTRY{});
    lookup->allocated = allocated;
    // A stored growth can be 0. It counts as 1, as half of a one-entry table is 0 too.
    lookup->growth = std::max(growth, 1u);
    lookup->pool = pool;
    lookup->subpool = subpool;
    return lookup;
}

bool is_arraydef(const OB_CONPOOL* pool, uint32_t reference) {
    // Two steps, since the number of dimensions can be read only once the fixed part is known to
    // lie in the pool. The second test covers the bounds as well.
    const uint8_t* bytes = ob_checked_const(pool, reference, sizeof(OB_ARRAYDEF));
    // The definition is used in place through a cast, so it must be aligned for its bounds.
    if (!bytes || reference % alignof(OB_BOUNDS) != 0)
        return false;
    const uint32_t dimensions = reinterpret_cast<const OB_ARRAYDEF*>(bytes)->dimensions();
    return ob_checked_const(pool, reference, sizeof(OB_ARRAYDEF) + dimensions * sizeof(OB_BOUNDS));
}

// Whether the name, and an array's definition, lie in the pool; from here on they are followed without tests.
bool is_sound(const OB_STORED_LOOKUP_ENTRY& entry, const OB_CONPOOL* pool, uint32_t texts_end) {
    // The mark isn't part of the position. With texts_end at 100, a name at 98 passes, 99 is odd
    // and 100 lies behind the texts.
    const uint32_t name = entry.name & ~OB_GROUP_CONST;
    if (name % sizeof(char16_t) != 0 || name >= texts_end)
        return false;
    // An array declared without bounds has OB_NO_CONST here and passes.
    return !(entry.node.flags & OB_IS_ARRAY) || entry.extra == OB_NO_CONST || is_arraydef(pool, entry.extra);
}

} // namespace

OB_LOOKUP* ob_init_lookup(COB_THIS* ctx, uint32_t growth, OB_CONPOOL* pool, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_init_lookup");
    // The one entry is the spare, so the first declaration already makes the table grow.
    return make_lookup(ctx, 1, growth, pool, subpool);
}

void ob_free_lookup_entries(COB_THIS* ctx, OB_LOOKUP* lookup) {
    // Entries right behind the table are part of its block and can't be freed by themselves.
    if (lookup->entries != ob_lookup_own_entries(lookup))
        shr_subpool_free(ctx->heap, lookup->entries);
}

void ob_del_lookup(COB_THIS* ctx, OB_LOOKUP* lookup) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_del_lookup");
    if (!lookup)
        return;
    ob_free_lookup_entries(ctx, lookup);
    shr_subpool_free(ctx->heap, lookup);
}

OB_LOOKUP* ob_lookup_copy(COB_THIS* ctx, const OB_LOOKUP* lookup, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_lookup_copy");
    // One more than `used`, for the spare entry. Deleted entries are copied too, so ids mean the
    // same in both tables.
    OB_LOOKUP* copy = make_lookup(ctx, lookup->used + 1, lookup->growth, lookup->pool, subpool);
    if (copy) {
        std::copy_n(lookup->entries, lookup->used, copy->entries);
        copy->used = lookup->used;
    }
    return copy;
}

bool ob_lookup_reserve(COB_THIS* ctx, OB_LOOKUP* lookup, uint32_t id) {
    const uint32_t needed = id + 2; // with the spare entry
    if (needed <= lookup->allocated)
        return true;
    // It grows by half at least, so that a large table isn't copied for every few names.
    const uint32_t grown = lookup->allocated + std::max(lookup->growth, lookup->allocated / 2);
    // With 100 allocated, a growth of 10 and id 99, 101 are needed, but 100 + 50 = 150 are made. A
    // far higher id gets just what it needs.
    const uint32_t allocated = std::max(needed, grown);
    auto* entries = shr_alloc_array<OB_LOOKUP_ENTRY>(ctx->heap, allocated, lookup->subpool);
    if (!entries)
        return false;
    std::copy_n(lookup->entries, lookup->allocated, entries);
    std::fill(entries + lookup->allocated, entries + allocated, OB_LOOKUP_ENTRY{});

    // An instance knows the address of the cell that holds it. It must learn the new one before
    // the old entries are freed, or it would point into freed memory. Pointers to entries that a
    // caller took earlier are void after this.
    for (uint32_t i = 0; i < lookup->used; ++i) {
        OBDATA& from = lookup->entries[i].node;
        const bool is_elsewhere =
            (from.flags & OB_REFERENCE) == OB_REF_GLOBAL; // its word is a symbol's index
        if (from.is_object() && from.instance && !is_elsewhere)
            ob_update_back_reference(ctx, from.instance, &from.instance, &entries[i].node.instance);
    }
    ob_free_lookup_entries(ctx, lookup);
    lookup->entries = entries;
    lookup->allocated = allocated;
    return true;
}

uint32_t ob_lookup_write(COB_THIS* ctx, const OB_LOOKUP* lookup) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_lookup_write");
    // The size counts bytes and leaves out the spare entry. It fits only because ob_looksym_write
    // refuses larger tables beforehand.
    const auto size = static_cast<uint16_t>(lookup->used * sizeof(OB_STORED_LOOKUP_ENTRY));
    uint32_t error = ob_write(ctx, &size, sizeof size);
    for (uint32_t i = 0; i < lookup->used && !error; ++i) {
        const OB_LOOKUP_ENTRY& entry = lookup->entries[i];
        // Undefined entries are written as well, since an entry's position is its id.
        const OB_STORED_LOOKUP_ENTRY stored = {entry.declaration, entry.reserved, entry.extra, entry.name,
                                               ob_store_node(entry.node)};
        error = ob_write(ctx, &stored, sizeof stored);
    }
    return error;
}

OB_LOOKUP* ob_lookup_read(COB_THIS* ctx, uint32_t growth, OB_CONPOOL* pool, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_lookup_read");
    uint16_t size;
    // A size that isn't a whole number of entries means damage.
    if (!ob_entry_read(ctx, &size, OB_SECTION_SYMBOLS) || size % sizeof(OB_STORED_LOOKUP_ENTRY) != 0)
        return nullptr;
    const uint32_t count = size / sizeof(OB_STORED_LOOKUP_ENTRY);
    const uint8_t* bytes = ob_entry_take(ctx, size, OB_SECTION_SYMBOLS);
    OB_LOOKUP* lookup = bytes ? make_lookup(ctx, count + 1, growth, pool, subpool) : nullptr;
    if (!lookup)
        return nullptr;

    const uint32_t texts_end = ob_texts_end(pool);
    // `used` is the loop's counter, so at a failure the table holds just the entries that passed.
    // The bytes are copied out because they needn't be aligned. The pool stays the caller's to
    // free.
    for (; lookup->used < count; ++lookup->used) {
        OB_STORED_LOOKUP_ENTRY stored;
        __builtin_memcpy(&stored, bytes + lookup->used * sizeof stored, sizeof stored);
        if (!is_sound(stored, pool, texts_end)) {
            ob_del_lookup(ctx, lookup);
            return nullptr;
        }
        lookup->entries[lookup->used] = {stored.declaration, stored.reserved, stored.extra, stored.name,
                                         ob_load_node(stored.node)};
    }
    return lookup;
}

OB_SYMTAB* ob_build_symtab(COB_THIS* ctx, uint32_t buckets, const OB_LOOKUP* lookup) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_build_symtab");
    // At least one bucket per entry: 300 entries with 64 asked for get 300.
    OB_SYMTAB* symtab = ob_init_symtab(ctx, std::max(buckets, lookup->used), lookup->pool, lookup->subpool);
    if (!symtab)
        return nullptr;
    // Going up by id keeps entries of one name in the order of their declaration.
    for (uint32_t id = 0; id < lookup->used; ++id) {
        const OB_LOOKUP_ENTRY& entry = lookup->entries[id];
        if (ctx->mode == OB_MODE_MINIMUM && !entry.is_defined())
            continue;
        if (!ob_sym_insert(symtab, {entry.name, static_cast<uint16_t>(id)})) {
            ob_del_symtab(ctx, symtab);
            return nullptr;
        }
    }
    // Counts undefined entries too, so a deleted id isn't given to a new name.
    symtab->next_id = lookup->used;
    return symtab;
}
