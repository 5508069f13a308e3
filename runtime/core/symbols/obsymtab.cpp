// Symbol tables: from a name to its ids.
#include "core/symbols/obsymtab.h"

#include "core/symbols/obconst.h"
#include "kx_log.h"

#include <mutex>

namespace {

// Finds ids by name in a hash table whose entries are the symbols themselves, packed into a
// pointer's 64 bits. The hash table gets an entry's name through name_of, which looks it up in the
// pool, so the pool must outlive the table. A new name is first added to the pool, then inserted,
// and only then is its id used up. The entries of the lookup table aren't touched here: the
// looksym functions keep them in step.
constexpr OB_SYMBOL NO_SYMBOL = {OB_NO_CONST, OB_NO_ID};

// A symbol needs no memory beside the hash table, since it is the entry itself: never null, as ids count from
// 1 here.
void* entry_of(OB_SYMBOL symbol) {
    // The name 0x40 with id 2 becomes 0x300000040. Even name 0 with id 0 gives 0x100000000 and not
    // null. The mark is dropped, so a symbol packs to the same word with or without it.
    return reinterpret_cast<void*>((symbol.id + uint64_t{1}) << 32 | (symbol.name & ~OB_GROUP_CONST));
}
OB_SYMBOL symbol_of(const void* entry) {
    const auto word = reinterpret_cast<uint64_t>(entry);
    // Undoes entry_of: the upper half 3 gives id 2 again. The name comes back without
    // OB_GROUP_CONST.
    return entry ? OB_SYMBOL{static_cast<uint32_t>(word), static_cast<uint16_t>((word >> 32) - 1)}
                 : NO_SYMBOL;
}
ShrKey name_of(const void* entry, const void* pool) {
    return shr_text_key(ob_pool_text(static_cast<const OB_CONPOOL*>(pool), symbol_of(entry).name));
}

OB_SYMBOL find(const OB_SYMTAB* table, const char16_t* name) {
    return symbol_of(shr_hash_lookup(table->symbols, shr_text_key(name)));
}

OB_SYMBOL refuse(uint32_t* error, OB_SYMBOL_ERROR reason) {
    *error = reason;
    return NO_SYMBOL;
}

// A hash table remembers one find for all who continue from it.
std::mutex walking;

} // namespace

OB_SYMTAB* ob_init_symtab(COB_THIS* ctx, uint32_t buckets, OB_CONPOOL* pool, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_init_symtab");
    auto* table = shr_new_record<OB_SYMTAB>(ctx->heap, subpool);
    if (!table)
        return nullptr;
    table->symbols = shr_hash_create(ctx->heap, subpool, buckets, name_of, pool);
    table->pool = pool;
    if (!table->symbols) {
        ob_del_symtab(ctx, table);
        return nullptr;
    }
    return table;
}

void ob_del_symtab(COB_THIS* ctx, OB_SYMTAB* table) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_del_symtab");
    if (!table)
        return;
    // The pool is only borrowed and stays.
    shr_hash_destroy(table->symbols);
    shr_subpool_free(ctx->heap, table);
}

bool ob_sym_insert(OB_SYMTAB* table, OB_SYMBOL symbol) {
    return shr_hash_insert_dup(table->symbols, entry_of(symbol)) != SHR_HASH_FULL;
}

OB_SYMBOL ob_sym_declare(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_sym_declare");
    const OB_SYMBOL present = find(table, name);
    if (present.id == OB_NO_ID)
        return ob_dup_sym_declare(ctx, table, name, error);
    // With dup_sym_error off, declaring a present name simply gives its first symbol again.
    if (ctx->dup_sym_error)
        return refuse(error, OB_SYMBOL_EXISTS);
    *error = OB_SYMBOL_OK;
    return present;
}

OB_SYMBOL ob_dup_sym_declare(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_dup_sym_declare");
    // The last id given is the one before OB_NO_ID, which would read as no symbol.
    if (table->next_id == OB_NO_ID)
        return refuse(error, OB_SYMBOL_REFUSED);
    const OB_SYMBOL symbol = {ob_add_const_text(ctx, table->pool, name),
                              static_cast<uint16_t>(table->next_id)};
    if (symbol.name == OB_NO_CONST || !ob_sym_insert(table, symbol))
        return refuse(error, OB_SYMBOL_REFUSED);
    // Counted only after the insertion, so a refused name uses up no id.
    ++table->next_id;
    *error = OB_SYMBOL_OK;
    return symbol;
}

uint32_t ob_sym_reference(COB_THIS* ctx, const OB_SYMTAB* table, const char16_t* name) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_sym_reference");
    return find(table, name).id;
}

uint32_t ob_sym_next_reference(COB_THIS* ctx, OB_SYMTAB* table, OB_SYMBOL symbol) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_sym_next_reference");
    // The whole word is compared, so the symbol must have the very name reference it was inserted
    // with, not just an equal text.
    const void* const given = entry_of(symbol);
    // Held over the entire walk, since another find in between would move the position from which
    // the next step continues.
    const std::lock_guard lock(walking);
    const void* entry = shr_hash_find(table->symbols, name_of(given, table->pool));
    while (entry && entry != given)
        entry = shr_hash_find_next(table->symbols);
    return entry ? symbol_of(shr_hash_find_next(table->symbols)).id : OB_NO_ID;
}

OB_SYMBOL ob_sym_rename(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, const char16_t* new_name,
                        uint32_t* error) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_sym_rename");
    const OB_SYMBOL present = find(table, name);
    if (present.id == OB_NO_ID)
        return refuse(error, OB_SYMBOL_MISSING);
    if (ctx->dup_sym_error && find(table, new_name).id != OB_NO_ID)
        return refuse(error, OB_SYMBOL_EXISTS);
    // The id stays, so whoever holds it still reaches the same entry.
    const OB_SYMBOL renamed = {ob_add_const_text(ctx, table->pool, new_name), present.id};
    if (renamed.name == OB_NO_CONST || !ob_sym_insert(table, renamed))
        return refuse(error, OB_SYMBOL_REFUSED);
    // The old symbol goes last, so a refused rename leaves it to be found as before.
    ob_sym_delete(ctx, table, present);
    *error = OB_SYMBOL_OK;
    return renamed;
}

void ob_sym_delete(COB_THIS* ctx, OB_SYMTAB* table, OB_SYMBOL symbol) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_sym_delete");
    // Removes this one word; other symbols of the same name stay, and so does the text in the
    // pool.
    shr_hash_remove(table->symbols, entry_of(symbol));
}
