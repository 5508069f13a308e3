// Looksym tables: symbol table, lookup table and pool as one.
#include "core/symbols/obsymtab.h"

#include "core/symbols/obconst.h"
#include "core/values/otcells.h"
#include "engine/calls/rtargs.h"
#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <utility>

namespace {

// Holds names and their cells in three parts that share ids: the pool has the texts, the lookup
// table has the entries by id, and the symbol table finds an id by its name. A declaration goes
// through the symbol table first and then defines the entry of the id it got. The symbol table
// isn't stored but built from the entries when it is first needed. The stored form is a header,
// the pool and the entries, in this order, since the entries are checked against the pool.
struct StoredHeader {
    uint16_t lookup_growth;
    uint16_t pool_growth;
    uint16_t buckets;
};
// The record is written as it lies in memory and skipped by its size, so padding would shift
// whatever follows it.
static_assert(sizeof(StoredHeader) == 6);

// Several sessions may ask at once for the first name in a shared table.
std::mutex building;

// The load without the lock is the usual way. Its acquire pairs with the release store below, so
// whoever sees the pointer sees a filled table too. A failed build stores null, and the next
// caller tries again.
OB_SYMTAB* symtab_of(COB_THIS* ctx, LookSymTable* table) {
    if (OB_SYMTAB* built = table->symtab.load(std::memory_order_acquire))
        return built;
    if (!table->lookup)
        return nullptr;
    const std::lock_guard lock(building);
    // Another session may have built the table while this one waited. Relaxed is enough here,
    // since the lock already orders the two.
    OB_SYMTAB* symtab = table->symtab.load(std::memory_order_relaxed);
    if (!symtab) {
        symtab = ob_build_symtab(ctx, table->buckets, table->lookup);
        table->symtab.store(symtab, std::memory_order_release);
    }
    return symtab;
}

OB_SYMBOL symbol_at(const LookSymTable* table, uint32_t id) {
    return {table->lookup->entries[id].name, static_cast<uint16_t>(id)};
}

// A new id 4 in a table of 4 entries raises `used` to 5. The id of a name that is already there
// finds its entry defined and leaves the cell and `extra` alone.
void define(OB_LOOKUP* lookup, OB_SYMBOL symbol) {
    lookup->used = std::max(lookup->used, symbol.id + 1u);
    OB_LOOKUP_ENTRY& entry = lookup->entries[symbol.id];
    if (entry.is_defined())
        return;
    entry.name = symbol.name;
    entry.extra = OB_NO_CONST;
    entry.node.flags = OB_DEFINED;
    entry.node.type = OB_NO_CLASS;
}

using DeclareSymbol = OB_SYMBOL (*)(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, uint32_t* error);

uint32_t declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint32_t* error,
                 DeclareSymbol declare_symbol) {
    uint32_t unwanted;
    if (!error)
        error = &unwanted;
    OB_SYMTAB* symtab = table ? symtab_of(ctx, table) : nullptr;
    if (!symtab) {
        *error = OB_SYMBOL_MISSING;
        return OB_NO_ID;
    }
    // Room comes before the name, or a failed allocation would leave a symbol whose id has no
    // entry. next_id is the highest id this declaration can give.
    if (!ob_lookup_reserve(ctx, table->lookup, symtab->next_id)) {
        *error = OB_SYMBOL_REFUSED;
        return OB_NO_ID;
    }
    const OB_SYMBOL symbol = declare_symbol(ctx, symtab, name, error);
    if (symbol.id != OB_NO_ID)
        define(table->lookup, symbol);
    return symbol.id;
}

// Whether the variable's cell has data of its own, not a reference to another's.
bool owns_data(const OBDATA& node) {
    // The answer decides whether rtDataFree runs, so a value isn't freed through a cell that
    // merely refers to it.
    switch (node.flags & OB_REFERENCE) {
    case OB_REF_PLAIN: return true;
    case OB_REF_READONLY:
        return node.is_object() || (!node.is_array() && (node.type == OB_DOUBLE || node.type == OB_DEC ||
                                                         node.type == OB_LONGLONG));
    default: return false;
    }
}

} // namespace

bool ob_init_looksym(COB_THIS* ctx, LookSymTable* table, uint32_t buckets, uint32_t lookup_growth,
                     uint32_t pool_growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_init_looksym");
    // The stored header has 16 bits for each growth, so 70000 is kept as 65535. The tables made
    // below still get the full number; ob_looksym_reset works with the kept one.
    table->lookup_growth = static_cast<uint16_t>(std::min(lookup_growth, 0xFFFFu));
    table->pool_growth = static_cast<uint16_t>(std::min(pool_growth, 0xFFFFu));
    table->buckets = buckets;
    // Set without freeing, so a record in use must go through ob_del_looksym first.
    table->symtab = nullptr;
    table->pool = ob_init_conpool(ctx, pool_growth, subpool);
    table->lookup = table->pool ? ob_init_lookup(ctx, lookup_growth, table->pool, subpool) : nullptr;
    if (!table->lookup)
        ob_del_looksym(ctx, table);
    return table->lookup;
}

void ob_del_looksym(COB_THIS* ctx, LookSymTable* table) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_del_looksym");
    // The pool goes last, as both other tables refer to it. The sizes in the record stay.
    ob_del_symtab(ctx, table->symtab.exchange(nullptr));
    ob_del_lookup(ctx, std::exchange(table->lookup, nullptr));
    ob_del_conpool(ctx, std::exchange(table->pool, nullptr));
}

bool ob_looksym_reset(COB_THIS* ctx, LookSymTable* table) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_reset");
    LookSymTable fresh;
    // The new tables are made before the old ones go, so a failure leaves the table as it was. The
    // lookup table must exist, since its subpool is used again.
    if (!ob_init_looksym(ctx, &fresh, table->buckets, table->lookup_growth, table->pool_growth,
                         table->lookup->subpool))
        return false;
    ob_del_looksym(ctx, table);
    table->lookup = fresh.lookup;
    table->pool = fresh.pool;
    return true;
}

uint32_t ob_looksym_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_declare");
    return declare(ctx, table, name, error, ob_sym_declare);
}

uint32_t ob_dup_looksym_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_dup_looksym_declare");
    return declare(ctx, table, name, error, ob_dup_sym_declare);
}

uint32_t ob_looksym_reference(COB_THIS* ctx, LookSymTable* table, const char16_t* name) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_reference");
    const OB_SYMTAB* symtab = symtab_of(ctx, table);
    return symtab ? ob_sym_reference(ctx, symtab, name) : OB_NO_ID;
}

uint32_t ob_looksym_next_reference(COB_THIS* ctx, LookSymTable* table, uint32_t id) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_next_reference");
    OB_SYMTAB* symtab = symtab_of(ctx, table);
    return symtab && id < table->lookup->used ? ob_sym_next_reference(ctx, symtab, symbol_at(table, id))
                                              : OB_NO_ID;
}

uint32_t ob_looksym_rename(COB_THIS* ctx, LookSymTable* table, const char16_t* name,
                           const char16_t* new_name) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_rename");
    OB_SYMTAB* symtab = symtab_of(ctx, table);
    if (!symtab)
        return OB_SYMBOL_MISSING;
    uint32_t error;
    const OB_SYMBOL renamed = ob_sym_rename(ctx, symtab, name, new_name, &error);
    // A refused rename returns OB_NO_ID, which is no entry's id, and changes nothing here.
    // Otherwise the entry must follow, because symbol_at and a later build take the name from it.
    if (renamed.id < table->lookup->used)
        table->lookup->entries[renamed.id].name = renamed.name;
    return error;
}

void ob_looksym_delete(COB_THIS* ctx, LookSymTable* table, uint32_t id) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_delete");
    if (!table->lookup || id >= table->lookup->used)
        return;
    // A symbol table that isn't built yet isn't built for this. A later build leaves undefined
    // entries out only in OB_MODE_MINIMUM.
    if (OB_SYMTAB* symtab = table->symtab.load(std::memory_order_acquire))
        ob_sym_delete(ctx, symtab, symbol_at(table, id));
    // The entry keeps its place and `used` doesn't shrink, so later ids stay valid and this one
    // isn't given again.
    table->lookup->entries[id].node.flags &= ~OB_DEFINED;
}

uint32_t ob_looksym_write(COB_THIS* ctx, const LookSymTable* table) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_looksym_write");
    // ob_lookup_write keeps the size in bytes in 16 bits, which a larger table would overflow.
    if (!table->lookup || table->lookup->used > OB_LOOKUP_MAX_STORED)
        return ob_refuse_write(ctx);
    const StoredHeader header = {table->lookup_growth, table->pool_growth,
                                 static_cast<uint16_t>(table->buckets)};
    uint32_t error = ob_write(ctx, &header, sizeof header);
    if (!error)
        error = ob_const_write(ctx, table->pool);
    if (!error)
        error = ob_lookup_write(ctx, table->lookup);
    return error;
}

uint32_t ob_looksym_read(COB_THIS* ctx, LookSymTable* table, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_looksym_read");
    StoredHeader header = {};
    const bool begun = ob_entry_read(ctx, &header, OB_SECTION_SYMBOLS);
    table->lookup_growth = header.lookup_growth;
    table->pool_growth = header.pool_growth;
    table->buckets = header.buckets;
    table->symtab = nullptr;
    table->pool = begun ? ob_const_read(ctx, header.pool_growth, subpool) : nullptr;
    // The pool must be read by now, since names and array definitions are tested against it.
    table->lookup = table->pool ? ob_lookup_read(ctx, header.lookup_growth, table->pool, subpool) : nullptr;
    if (table->lookup)
        return 0;
    ob_del_looksym(ctx, table);
    return 1;
}

bool ob_looksym_skip(COB_THIS* ctx) {
    uint16_t size;
    // Follows the order of ob_looksym_write: header, pool, a 16-bit size, then that many bytes of
    // entries. Every step moves the reading position, so none can be left out or swapped.
    return ob_entry_take(ctx, sizeof(StoredHeader), OB_SECTION_SYMBOLS) && ob_const_skip(ctx) &&
           ob_entry_read(ctx, &size, OB_SECTION_SYMBOLS) && ob_entry_take(ctx, size, OB_SECTION_SYMBOLS);
}

void ob_looksym_free_var_data(COB_THIS* ctx, LookSymTable* table) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_looksym_free_var_data");
    if (!table->lookup)
        return;
    // To be called before ob_del_looksym, which frees the entries but not what their cells own.
    for (OB_LOOKUP_ENTRY& entry : std::span(table->lookup->entries, table->lookup->used)) {
        if (owns_data(entry.node))
            rtDataFree(ctx, &entry.node);
    }
}

uint32_t ob_var_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t flags,
                        uint16_t declaration, uint16_t type, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_var_declare");
    const uint32_t id = ob_looksym_declare(ctx, table, name, error);
    if (id == OB_NO_ID)
        return id;
    // Taken only now, as declaring can move the entries.
    OB_LOOKUP_ENTRY& entry = table->lookup->entries[id];
    ot_init_data_node(ctx, &entry.node, type, flags | OB_DEFINED);
    entry.declaration = declaration;
    return id;
}

uint32_t ob_array_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t flags,
                          uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                          uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_array_declare");
    const uint32_t id = ob_looksym_declare(ctx, table, name, error);
    if (id == OB_NO_ID)
        return id;
    // The bounds lie right behind the definition, one for each dimension: two dimensions add two
    // OB_BOUNDS.
    const uint32_t size = sizeof(OB_ARRAYDEF) + definition->dimensions() * sizeof(OB_BOUNDS);
    const uint32_t stored = ob_add_const_data(ctx, table->pool, definition, OB_CONST_ARRAYDEF, 1, size);
    if (stored == OB_NO_CONST) {
        // The name is declared by now, so it is taken back rather than left without its
        // definition.
        ob_looksym_delete(ctx, table, id);
        if (error)
            *error = OB_SYMBOL_REFUSED;
        return OB_NO_ID;
    }
    reinterpret_cast<OB_ARRAYDEF*>(ob_pool_data(table->pool, stored))->flags = flags & ~OB_IS_ARRAY;

    OB_LOOKUP_ENTRY& entry = table->lookup->entries[id];
    entry.extra = stored;
    entry.declaration = declaration;
    // The cell starts with a null pointer. ob_init_variable makes the array later, from the
    // definition in `extra`.
    entry.node = ob_node(uint64_t{0}, ob_with_storage(flags | OB_DEFINED, OB_KIND_POINTER), element_type);
    return id;
}
